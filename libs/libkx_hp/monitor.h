#pragma once

#include "kxlib/plugins/output_driver.h"
#include "libs/libovserver/status_monitor.h"

#include <functional>
#include <optional>
#include <string>

namespace hpraster {

// Gives the library's name of the printer's model, and is told what the printer calls itself. No media are fetched
// while the name is empty, or nothing comes back: then the printer is of another model than its media set-up, which is
// logged. It runs on the monitor's task.
using UNILIBMODEL = std::function<std::optional<std::string>(const std::string& told)>;

// Asks a printer's web server for its status, and once a day the printer for its media. The result is null for a
// printer that isn't on the network.
std::unique_ptr<STATUSMONITOR> hpStatusMonitorCreate(int printer_id, PRINTERSTATUSCALLBACK callback,
                                                     UNILIBMODEL unilib_model);

}  // namespace hpraster
