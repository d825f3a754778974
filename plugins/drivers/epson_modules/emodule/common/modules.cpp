#include "plugins/drivers/epson_modules/emodule/common/modules.h"

#include "plugins/drivers/epson_modules/emodule/common/binding.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;
using epson_modules::makePluginPath;

namespace emodule {

std::optional<MODULEPATHS> setupHTMPluginPaths(const MODEL& model, const SETTINGS& settings, bool rgb,
                                               const std::string& address, bool log)
{
    std::error_code error;
    const fs::path installation = fs::current_path(error);
    if (error) {
        if (log) KXLOG(LOG_LEVEL_ERROR, "Cannot get current directory");
        return std::nullopt;
    }
    const MODULES& modules = model.modules[std::size_t(settings[model.modules_by])].of(rgb);
    const std::string folder = makePluginPath(std::string(model.folder) + '/' + modules.folder);
    MODULEPATHS paths{.modules = {folder}, .address = address};
    for (std::size_t i = 0; i < modules.names.size(); ++i)
        if (modules.names[i]) paths.modules[i] = folder + modules.names[i] + ".plugin";
    if (model.media_folder) {
        paths.tool = folder + "ISVTool.bundle";
        paths.media_folder = installation / "lib/media/epson" / model.folder;
        if (!address.empty()) paths.media_folder += '/' + address;
        fs::create_directories(paths.media_folder, error);  // a module that needs it fails without it
    }

    constexpr std::size_t required = 3;
    for (const std::string& path : std::span(paths.modules).first(required)) {
        if (path.empty()) continue;
        if (!(log ? epson_modules::requireModuleFile(path) : fs::exists(path, error))) return std::nullopt;
    }
    return paths;
}

int fetchCalibrationData(const MODEL& model, const std::string& address)
{
    if (!model.media_folder || addressAsFileName(address).empty()) return -1;
    const std::optional<MODULEPATHS> paths = setupHTMPluginPaths(model, SETTINGS(), true, address, false);
    if (!paths) return -1;
    const std::string marker = paths->media_folder + "/calibdata_ok";
    std::error_code error;
    if (fs::exists(marker, error)) return 0;
    CSallyDLL module;
    if (module.Load(paths->modules.front()) != 0) return -1;

    const std::lock_guard lock(epson_modules::epsonhtm_mutex);
    if (fs::exists(marker, error)) return 0;  // another thread was quicker
    tag_CalibDataReq_1 request{.one = 1,
                               .tool = paths->tool.c_str(),
                               .one2 = 1,
                               .address = address.c_str(),
                               .folder = paths->media_folder.c_str()};
    if (const int status = module.GetCalibData(request, makePluginPath("xio/64bit/XIOP.plugin")); status != 0)
        return status;
    return std::ofstream(marker) ? 0 : -1;
}

}  // namespace emodule
