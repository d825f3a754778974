#pragma once
// Epson's modules are bundles below lib/epson/plugins, which arrive as download extras.

#include <mutex>
#include <string>

namespace epson_modules {

// Each plug-in has one. It is held while a module starts a job or makes an instance.
extern std::mutex epsonhtm_mutex;

// The path of something below lib/epson/plugins, from the installation's directory: what a download extra names.
std::string pluginPath(const std::string& name);

// The same as an absolute path; empty when the current directory can't be read.
std::string makePluginPath(const std::string& name);

// The answer is false, after logging, when there is no such file or directory.
bool requireModuleFile(const std::string& path);

// Holds the code of one bundle in the process. Objects that load the same real path share the code; another directory
// with an equal bundle name is another module. A subclass binds its entry points in LoadInterface.
class CPluginIf {
public:
    CPluginIf() = default;
    CPluginIf(const CPluginIf&) = delete;
    CPluginIf& operator=(const CPluginIf&) = delete;
    virtual ~CPluginIf();

    // This is called once. The result is 0 or, after logging, -1: the bundle has no code for this machine, can't be
    // loaded or lacks an entry point. No entry point may be called then.
    int Load(const std::string& path);

protected:
    // The result is 0 when all required entry points are there.
    virtual int LoadInterface() = 0;

    // Fills the slot with the exported function of that name. Without one the slot is null and the answer false.
    template <class Function> bool bind(Function*& slot, const char* name) const
    {
        slot = reinterpret_cast<Function*>(FindFunction(name));
        return slot != nullptr;
    }

private:
    void* FindFunction(const char* name) const;
    void unload();

    void* handle_ = nullptr;
};

}  // namespace epson_modules
