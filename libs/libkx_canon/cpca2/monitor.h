#pragma once
// Follows a printer's status over CPCA2.

#include "kxlib/plugins/output_driver.h"
#include "libs/libkx_canon/cpca2/connection.h"
#include "libs/libovserver/status_monitor.h"

namespace canon {

// A driver's function, called on the monitor's task after each printer status that has arrived. It asks its further
// questions on the connection and rebuilds the record, which keeps its inks from one poll to the next. The result is
// the printer's serial number; empty if the printer hasn't told it.
using CANONREPLYHANDLER = std::string (*)(CPCA2INFO& connection, PRINTERSTATUS& status);

// Null, without a message, for a printer that isn't on the network.
std::unique_ptr<STATUSMONITOR> canonStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                        CANONREPLYHANDLER handler);

}  // namespace canon
