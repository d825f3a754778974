#pragma once
// Where a printer's modules and its calibration data lie.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

#include "kxlib/threads/abort.h"

#include <functional>
#include <optional>

namespace emodule {

// Paths are absolute, and empty for what the printer doesn't have.
struct MODULEPATHS {
    std::array<std::string, 5> modules;
    std::string tool;
    std::string media_folder;  // with the printer's address as its last component, when that is known
    std::string address;
};

// The folder of a printer's calibration data, from the installation's root. The address is empty or fit to be the name
// of a directory.
std::string mediaFolder(const MODEL& model, const std::string& address);

// Makes the media folder. The answer is empty, after logging, when one of the first three modules is missing.
// `address` is empty or fit to be the name of a directory.
std::optional<MODULEPATHS> setupHTMPluginPaths(const MODEL& model, const SETTINGS& settings, bool rgb,
                                               const std::string& address);

// Has the module fetch the calibration data of the printer at that address into its media folder, whose former data
// stay until then. The result is 0 when they are there, and else -1 after logging why. It may take minutes and holds up
// no job. Every second of them it asks whether it goes on. Any thread may call.
int fetchCalibrationData(const MODEL& model, const std::string& address, const ABORTFLAG& stop,
                         const std::function<bool()>& goes_on);

}  // namespace emodule
