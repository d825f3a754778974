/*
 * Opens a kit's module and fills its table of functions under a lock, so that concurrent first
 * calls load it once. A module that lacks a function is closed again and counts as not loaded, and
 * a later call tries afresh.
 */
#include "kits/binding.h"

#include "kits/bundle.h"
#include "kxlib/log/log.h"

#include <dlfcn.h>

namespace kits {

void* EXPORTS::find(const char* name)
{
    const std::string symbol = prefix_ + std::string(name);
    void* const function = ::dlsym(handle, symbol.c_str());
    if (!function && missing.empty()) missing = symbol;
    return function;
}

bool MODULE::load()
{
    const std::lock_guard lock(mutex_);
    if (loaded_) return true;

    // Holds the file's path until the module is open, then the missing symbol, so the log names
    // whichever failed.
    std::string missing = pathInInstallation(path_);
    if (void* const handle = ::dlopen(missing.c_str(), RTLD_NOW | RTLD_LOCAL)) {
        EXPORTS exports(handle, prefix_);
        fill(exports);
        missing = exports.missing;
        loaded_ = missing.empty();
        if (loaded_) return true;
        ::dlclose(handle);
    }
    if (!logged_) KXLOG(LOG_LEVEL_ERROR, "Cannot load %s", missing.c_str());
    logged_ = true;
    return false;
}

}  // namespace kits
