#pragma once

#include "kxlib/plugins/output_driver.h"
#include "libs/libovserver/status_monitor.h"

#include <functional>
#include <string>

namespace hpraster {

// Asks a printer's web server for its status, and once a day the printer for its media. `unilib_model` runs on the
// monitor's task and gives the library's name of the model; while that is empty, no media are fetched. The result is
// null for a printer that isn't on the network.
std::unique_ptr<STATUSMONITOR> hpStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                     std::function<std::string()> unilib_model);

}  // namespace hpraster
