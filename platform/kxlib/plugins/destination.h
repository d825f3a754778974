#pragma once
// The interface of destinations.

#include "kxlib/items/job.h"
#include "kxlib/items/output.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/threads/abort.h"

#include <optional>
#include <string>

KX_PLUGIN std::optional<DESTINATIONINFO> DestinationGetInfo();

// What DestinationPrintJob answers besides 0 and, for a job that fails, -1. Both kinds of job wait and are tried again;
// one that the printer keeps breaking off is held in the end.
enum DELIVERYRESULT : int { DELIVERY_NOT_BEGUN = 1, DELIVERY_BROKEN_OFF = 2 };
KX_PLUGIN int DestinationPrintJob(int printer_id, KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort);
// optional; equal for destinations that reach the same printer
KX_PLUGIN std::string DestinationKey(const DESTINATION& destination);
// 0, or a text that says what is wrong
KX_PLUGIN int DestinationTest(const DESTINATION& destination, std::string& message);
KX_PLUGIN std::optional<USERGUI> DestinationGetCustomData(int item_id);
KX_PLUGIN std::optional<USERGUI> DestinationGetNewCustomData();
KX_PLUGIN int DestinationPutCustomData(int item_id, const USERGUI& settings);
