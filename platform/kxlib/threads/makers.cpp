/*
 * Hands out mutexes that each live in a function, built on its first call.
 */
#include "kxlib/threads/makers.h"

std::mutex& hpRasterlibMutex()
{
    static std::mutex mutex;
    return mutex;
}

std::mutex& hpLFPSDKlibMutex()
{
    static std::mutex mutex;
    return mutex;
}

std::mutex& canonlibMutex()
{
    static std::mutex mutex;
    return mutex;
}
