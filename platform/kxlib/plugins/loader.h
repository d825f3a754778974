#pragma once
// Loads plug-ins. Hosts open them with KXDllOpen (table.h), by a name that the installation's table holds.

#include <string>

#define KX_PLUGIN extern "C" __attribute__((visibility("default")))
KX_PLUGIN int KXplugin_init();      // optional; before any other call; negative: not usable (some drivers answer 1)
KX_PLUGIN void KXplugin_cleanup();  // optional; after the last call
// digest of the platform's headers, made by the build and linked into every plug-in
KX_PLUGIN const char kx_interface[65];

// Whatever lies at that path runs in this process, so this is only for files that the installation itself names, and
// for tests. Null after logging; also for a module that was built from other headers, since records cross by value.
// Opening a file again shares the module; init runs for the first, cleanup before the last close. Code stays mapped.
void* KXDllOpenFile(const std::string& path);
void KXDllClose(void* handle);

void* KXDllAddress(void* handle, const char* name);  // null when the module itself doesn't export it
template <class F> F* KXDllSymbol(void* handle, const char* name)
{
    return reinterpret_cast<F*>(KXDllAddress(handle, name));
}
