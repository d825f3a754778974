/*
 * Finds bundles below the installation and keeps their code loaded for as long as the object that
 * loaded them lives. Load looks up the bundle's binary, opens it and has the subclass bind its
 * entry points through FindFunction; a failure in between closes it again.
 */
#include "plugins/drivers/epson_modules/common/bundle.h"

#include "kits/bundle.h"
#include "kxlib/log/log.h"

#include <dlfcn.h>
#include <filesystem>

namespace epson_modules {

std::mutex epsonhtm_mutex;

std::string pluginPath(const std::string& name) { return "lib/epson/plugins/" + name; }

std::string makePluginPath(const std::string& name)
{
    std::error_code error;
    const std::filesystem::path installation = std::filesystem::current_path(error);
    return error ? std::string() : (installation / pluginPath(name)).string();
}

bool requireModuleFile(const std::string& path)
{
    std::error_code error;
    if (std::filesystem::exists(path, error)) return true;
    KXLOG(LOG_LEVEL_ERROR, "%s does not exist", path.c_str());
    return false;
}

CPluginIf::~CPluginIf() { unload(); }

int CPluginIf::Load(const std::string& path)
{
    const std::string binary = bundleBinary(path);
    if (binary.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Could not init plugin %s", path.c_str());
        return -1;
    }
    // RTLD_NOW makes an unresolved symbol fail here instead of in the middle of a job, and
    // RTLD_LOCAL keeps the symbols of one bundle out of the others.
    handle_ = ::dlopen(binary.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle_) KXLOG(LOG_LEVEL_ERROR, "%s", ::dlerror());
    else if (LoadInterface() == 0) return 0;
    unload();
    KXLOG(LOG_LEVEL_ERROR, "Could not load plugin %s", path.c_str());
    return -1;
}

void* CPluginIf::FindFunction(const char* name) const { return ::dlsym(handle_, name); }

void CPluginIf::unload()
{
    // The handle becomes null afterwards, so the destructor doesn't close it again after a failed
    // Load.
    if (handle_) ::dlclose(handle_);
    handle_ = nullptr;
}

}  // namespace epson_modules
