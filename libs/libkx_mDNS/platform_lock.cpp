/*
 * A recursive lock for the whole process, made of a plain mutex, its owner's thread id and a depth
 * count. PLATFORMLOCK holds it for a scope. waitUntil gives it up at whatever depth, sleeps until
 * wakeWaiters or the deadline, and restores the depth.
 */
#include "libs/libkx_mDNS/platform_lock.h"

#include "libs/libkx_mDNS/kx_mdns.h"

#include <atomic>
#include <condition_variable>
#include <cstdio>
#include <mutex>
#include <unistd.h>
#include <utility>

namespace {

std::mutex mutex;
std::condition_variable round_ended;
std::atomic<pid_t> mutex_lock_thread = 0;  // 0 = free
unsigned mutex_lock_count = 0;

}  // namespace

void mDNSPlatformLock(const KXMDNS*)
{
    // Only a thread itself stores its own id, so this test is reliable without the mutex.
    if (mutex_lock_thread != ::gettid()) {
        mutex.lock();
        mutex_lock_thread = ::gettid();
    }
    ++mutex_lock_count;
}

void mDNSPlatformUnlock(const KXMDNS*)
{
    if (mutex_lock_thread != ::gettid()) {
        std::printf("platform unlock from different thread %ld\n", static_cast<long>(::gettid()));
    } else if (--mutex_lock_count == 0) {
        mutex_lock_thread = 0;
        mutex.unlock();
    }
}

PLATFORMLOCK::PLATFORMLOCK() { mDNSPlatformLock(nullptr); }
PLATFORMLOCK::~PLATFORMLOCK() { mDNSPlatformUnlock(nullptr); }

bool PLATFORMLOCK::waitUntil(std::chrono::steady_clock::time_point end, const std::function<bool()>& done) const
{
    // The mutex is locked once however deep the nesting, so the count is set aside: 3 before the
    // wait is 3 after it.
    const unsigned count = std::exchange(mutex_lock_count, 0);
    mutex_lock_thread = 0;
    std::unique_lock lock(mutex, std::adopt_lock);
    const bool result = round_ended.wait_until(lock, end, done);
    // The mutex stays locked for the caller; the destructor of `lock` would open it.
    lock.release();
    mutex_lock_thread = ::gettid();
    mutex_lock_count = count;
    return result;
}

void PLATFORMLOCK::wakeWaiters() const { round_ended.notify_all(); }
