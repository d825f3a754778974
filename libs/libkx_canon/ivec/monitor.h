#pragma once
// Follows an IVEC printer's status over HTTP, and keeps its media library and profiles up to date.

#include "kxlib/plugins/output_driver.h"
#include "libs/libovserver/status_monitor.h"

namespace canon {

// The capacity, in millilitres, is that of an ink for which the printer reports none. The result is null, without a
// message, for a printer that isn't on the network.
std::unique_ptr<STATUSMONITOR> ivecStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                       double default_ink_capacity);

}  // namespace canon
