#pragma once

#include "kxlib/log/log.h"
#include "kxlib/plugins/loader.h"

#include <type_traits>

// False after logging: the plug-in lacks that entry point.
template <class Function> bool bindEntry(void* plugin, Function& to, const char* name)
{
    to = KXDllSymbol<std::remove_pointer_t<Function>>(plugin, name);
    if (!to) KXLOG(LOG_LEVEL_ERROR, "Cannot get dll address for %s", name);
    return to != nullptr;
}
