#include "kxlib/plugins/loader.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"

#include <condition_variable>
#include <cstring>
#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <map>
#include <mutex>
#include <sys/mman.h>

namespace {

// A plug-in that is open. Its init and cleanup run without the lock; who opens it meanwhile waits.
struct MODULE {
    int uses = 0;
    bool changing = false;
};
std::mutex modules_mutex;
std::condition_variable changed;
std::map<void*, MODULE> modules;

// Read from the file: loading would run the module's constructors, and those of another build count on other records.
// True for a file that can't be read, too; the loader says what is wrong with it.
bool mayFit(const std::string& path)
{
    const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!file) return true;
    const auto size = static_cast<std::size_t>(::lseek(file.get(), 0, SEEK_END));
    void* const bytes = ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file.get(), 0);
    if (bytes == MAP_FAILED) return true;
    const bool found = ::memmem(bytes, size, kx_interface, sizeof kx_interface) != nullptr;
    ::munmap(bytes, size);
    return found;
}

// Null after logging. It stays mapped, so that a late thread still finds its code.
void* load(const std::string& path)
{
    if (void* const loaded = dlopen(path.c_str(), RTLD_NOW | RTLD_NOLOAD)) return loaded;
    if (!mayFit(path)) {
        KXLOG(LOG_LEVEL_ERROR, "%s was built for another version", path.c_str());
        return nullptr;
    }
    void* const handle = dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!handle) KXLOG(LOG_LEVEL_ERROR, "Cannot load %s: %s", path.c_str(), dlerror());
    return handle;
}

void finished(MODULE& module)
{
    const std::lock_guard lock(modules_mutex);
    module.changing = false;
    changed.notify_all();
}

}  // namespace

void* KXDllOpenFile(const std::string& path)
{
    void* const handle = load(path);
    if (!handle) return nullptr;

    std::unique_lock lock(modules_mutex);
    MODULE& module = modules[handle];
    changed.wait(lock, [&] { return !module.changing; });
    if (module.uses > 0) {
        ++module.uses;
        return handle;
    }
    module.changing = true;
    lock.unlock();
    const auto init = KXDllSymbol<decltype(KXplugin_init)>(handle, "KXplugin_init");
    const int result = init ? init() : 0;
    if (result < 0) {
        KXLOG(LOG_LEVEL_ERROR, "%s cannot be used here", path.c_str());
        finished(module);
        return nullptr;
    }
    lock.lock();
    module.uses = 1;
    module.changing = false;
    changed.notify_all();
    return handle;
}

void KXDllClose(void* handle)
{
    std::unique_lock lock(modules_mutex);
    const auto found = modules.find(handle);
    if (found == modules.end() || found->second.uses == 0) return;
    MODULE& module = found->second;
    if (--module.uses > 0) return;
    module.changing = true;
    lock.unlock();
    if (const auto cleanup = KXDllSymbol<decltype(KXplugin_cleanup)>(handle, "KXplugin_cleanup")) cleanup();
    finished(module);
}

void* KXDllAddress(void* handle, const char* name)
{
    // dlsym also searches the libraries that the module stands on, and one of those is this library.
    void* const address = dlsym(handle, name);
    link_map *wanted = nullptr, *holder = nullptr;
    Dl_info info;
    if (!address || dlinfo(handle, RTLD_DI_LINKMAP, &wanted) != 0) return nullptr;
    if (!dladdr1(address, &info, reinterpret_cast<void**>(&holder), RTLD_DL_LINKMAP)) return nullptr;
    return holder == wanted ? address : nullptr;
}
