#pragma once
// The Avahi core knows no threads: whoever touches it holds this lock, the event loop too while it doesn't sleep.

#include <chrono>
#include <functional>

struct PLATFORMLOCK {
    PLATFORMLOCK();
    PLATFORMLOCK(const PLATFORMLOCK&) = delete;
    ~PLATFORMLOCK();

    // The lock is free meanwhile, however often this thread holds it. `done` is asked with it, after each round of an
    // event loop.
    bool waitUntil(std::chrono::steady_clock::time_point end, const std::function<bool()>& done) const;
    void sleepUntil(std::chrono::steady_clock::time_point end) const
    {
        waitUntil(end, [] { return false; });
    }
    void wakeWaiters() const;
};
