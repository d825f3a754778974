#pragma once
// Follows a network printer through the SDK: its inks, its activity and its alerts. It also keeps the media library of
// the printer's model up to date.

#include "kxlib/plugins/output_driver.h"
#include "libs/libovserver/status_monitor.h"

#include <functional>

namespace hplfp {

// The monitor calls `model` before each poll, since a printer is set up before its model is chosen; until then the
// answer is empty. The result is null, without a message, for a printer that isn't on the network.
std::unique_ptr<STATUSMONITOR> HPLFPSDKlibStatusMonitorCreate(std::function<std::string()> model, int printer_id,
                                                              PRINTERSTATUSCALLBACK callback);

}  // namespace hplfp
