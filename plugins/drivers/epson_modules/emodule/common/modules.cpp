/*
 * Turns a printer model, its settings and an address into the paths of its modules, tool and media
 * folder, and runs a child process that fetches calibration data into that folder.
 * setupHTMPluginPaths picks the module set by a setting and by colour, and makes the media folder
 * before it checks the module files. fetchCalibrationData takes its paths from there and then
 * polls the child until it ends, is stopped or runs out of time.
 */
#include "plugins/drivers/epson_modules/emodule/common/modules.h"

#include "plugins/drivers/epson_modules/common/bundle.h"

#include "kits/bundle.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/system/process.h"

#include <filesystem>

namespace fs = std::filesystem;
using epson_modules::makePluginPath;

namespace emodule {

std::string mediaFolder(const MODEL& model, const std::string& address)
{
    const std::string folder = std::string("lib/media/epson/") + model.folder;
    return address.empty() ? folder : folder + '/' + address;
}

std::optional<MODULEPATHS> setupHTMPluginPaths(const MODEL& model, const SETTINGS& settings, bool rgb,
                                               const std::string& address)
{
    std::error_code error;
    const fs::path installation = fs::current_path(error);
    if (error) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot get current directory");
        return std::nullopt;
    }
    const MODULES& modules = model.modules[std::size_t(settings[model.modules_by])].of(rgb);
    const std::string folder = makePluginPath(std::string(model.folder) + '/' + modules.folder);
    // The first path starts as the bare folder and stays so if the set names no first module; the
    // others start empty.
    MODULEPATHS paths{.modules = {folder}, .address = address};
    for (std::size_t i = 0; i < modules.names.size(); ++i)
        if (modules.names[i]) paths.modules[i] = folder + modules.names[i] + ".plugin";
    if (model.media_folder) {
        paths.tool = folder + "ISVTool.bundle";
        paths.media_folder = installation / KXPageDataPath(mediaFolder(model, address));
        fs::create_directories(paths.media_folder, error);  // a module that needs it fails without it
    }

    constexpr std::size_t required = 3;
    // An empty path passes, so a set that names only its first module is complete.
    for (const std::string& path : std::span(paths.modules).first(required))
        if (!path.empty() && !epson_modules::requireModuleFile(path)) return std::nullopt;
    return paths;
}

int fetchCalibrationData(const MODEL& model, const std::string& address, const ABORTFLAG& stop,
                         const std::function<bool()>& goes_on)
{
    constexpr bool rgb = true;
    // The address becomes the last directory of the media folder, so one that yields no file name
    // is turned away before a process starts.
    if (!model.media_folder || addressAsFileName(address).empty()) return -1;
    const std::optional<MODULEPATHS> paths = setupHTMPluginPaths(model, SETTINGS(), rgb, address);
    if (!paths) return -1;
    const auto fetching = KXCHILD::start({.path = pathInInstallation("bin/epson_calibration"),
                                          .arguments = {paths->modules.front(), makePluginPath("xio/64bit/XIOP.plugin"),
                                                        paths->tool, address, paths->media_folder}});
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(5);
    std::optional<int> result;
    // Each wait is given one second, so that goes_on is asked about that often. A child that
    // didn't start skips the loop and leaves the result empty, which fails below like a result
    // other than 0.
    while (fetching && !result && !stop && goes_on() && std::chrono::steady_clock::now() < end)
        result = fetching->wait(std::chrono::seconds(1), &stop);
    if (result == 0) return 0;
    if (!stop)
        KXLOG(LOG_LEVEL_ERROR, "%s could not fetch the calibration data of the printer at address %s",
              paths->modules.front().c_str(), address.c_str());
    return -1;
}

}  // namespace emodule
