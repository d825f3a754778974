#pragma once
// One in each process: a maker's library and its plug-ins are separate modules.

#include <mutex>

std::mutex& hpRasterlibMutex();
std::mutex& hpLFPSDKlibMutex();
std::mutex& canonlibMutex();
