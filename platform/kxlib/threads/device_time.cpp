/*
 * Scales times by an adjustable second: with 10 ms for it, 3000 ms become 3000 * 10 / 1000 = 30
 * ms.
 */
#include "kxlib/threads/device_time.h"

#include <atomic>

using namespace std::chrono_literals;

namespace {

std::atomic<std::chrono::milliseconds> second = 1000ms;

}  // namespace

std::chrono::milliseconds deviceTime(std::chrono::milliseconds usual) { return usual * second.load().count() / 1000; }

void setDeviceSecond(std::chrono::milliseconds length) { second = length; }
