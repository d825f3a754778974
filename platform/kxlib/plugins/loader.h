#pragma once

#include <string>

#define KX_PLUGIN extern "C" __attribute__((visibility("default")))
KX_PLUGIN int  KXplugin_init();          // optional; before any other call; negative: not usable (some drivers answer 1)
KX_PLUGIN void KXplugin_cleanup();       // optional; after the last call
KX_PLUGIN const char kx_interface[65];   // digest of the platform's headers, made by the build and linked into every plug-in
void* KXDllOpen(const std::string& path);    // null after logging. Opening a file again shares the module; init runs for the first, cleanup before the last close
void  KXDllClose(void* handle);

template <class F> F* KXDllSymbol(void* handle, const char* name);     // null when not exported
