#pragma once
// Jobs that a printer's driver makes for its upkeep. They go to the front of the print queue.

#include "kxlib/items/keys.h"
#include "kxlib/plugins/output_driver.h"

// 0: queued, or one of the same name already waits for the printer, or the driver has told the printer itself. -1: the
// driver has no such job, or failed to make it.
int addPrinterNozzleCheckJob(int printer_id, MAINTENANCEKIND kind, const OWNERSHIP& owner = {});
// index into OUTPUTDRIVERINFO::printer_functions
int addPrinterFunctionJob(int printer_id, unsigned index, const OWNERSHIP& owner = {});
