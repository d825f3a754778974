#pragma once
// This library is loaded into Ghostscript 10.0, where its functions take the place of some of the C library's, of
// lcms2's and of libjpeg's. It stands on nothing else of the system.

#include <dlfcn.h>

// The function of that name that would have been called without this library.
#define REPLACED(name)                                                                         \
    ([] {                                                                                      \
        static const auto next = reinterpret_cast<decltype(&name)>(::dlsym(RTLD_NEXT, #name)); \
        return next;                                                                           \
    }())
