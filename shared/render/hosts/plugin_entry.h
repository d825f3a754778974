#pragma once

#include "kxlib/log/log.h"
#include "kxlib/plugins/loader.h"

#include <memory>
#include <type_traits>

// The owner of a loaded plug-in.
struct CLOSEPLUGIN {
    void operator()(void* plugin) const { KXDllClose(plugin); }
};
using PLUGIN = std::unique_ptr<void, CLOSEPLUGIN>;

// False after logging: the plug-in lacks that entry point.
template <class Function> bool bindEntry(void* plugin, Function& to, const char* name)
{
    to = KXDllSymbol<std::remove_pointer_t<Function>>(plugin, name);
    if (!to) KXLOG(LOG_LEVEL_ERROR, "Cannot get dll address for %s", name);
    return to != nullptr;
}
