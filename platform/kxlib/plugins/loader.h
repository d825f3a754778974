#pragma once
// Loads plug-ins. Hosts load only files that a plug-in table names (table.h), never a path made from an item's text.

#include <string>

#define KX_PLUGIN extern "C" __attribute__((visibility("default")))
KX_PLUGIN int KXplugin_init();      // optional; before any other call; negative: not usable (some drivers answer 1)
KX_PLUGIN void KXplugin_cleanup();  // optional; after the last call
// digest of the platform's headers, made by the build and linked into every plug-in
KX_PLUGIN const char kx_interface[65];

// Null after logging; also for a module that was built from other headers, since records cross by value.
// Opening a file again shares the module; init runs for the first, cleanup before the last close. Code stays mapped.
void* KXDllOpen(const std::string& path);
void KXDllClose(void* handle);

void* KXDllAddress(void* handle, const char* name);  // null when the module itself doesn't export it
template <class F> F* KXDllSymbol(void* handle, const char* name)
{
    return reinterpret_cast<F*>(KXDllAddress(handle, name));
}
