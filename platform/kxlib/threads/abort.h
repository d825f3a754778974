#pragma once
// Waits that a stop ends at once.

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <poll.h>
#include <span>

using ABORTFLAG = std::atomic<int>;  // 0 = go on, anything else = stop

// Sets the flag and at once ends every wait on it. A flag that was set by a plain store (a signal handler, a plug-in)
// is noticed within 250 ms.
void KXAbort(ABORTFLAG& flag, int value = 1);
bool KX_sleepCancelAllowed(std::chrono::milliseconds time, const ABORTFLAG* abort);  // true: the flag is set
// ready ones; 0 time is over; -1 aborted
int KXPoll(std::span<pollfd> descriptors, std::chrono::milliseconds atMost, const ABORTFLAG* abort);

class KXEVENT {  // several posts before a wait count once
public:
    void post();
    bool wait(std::chrono::milliseconds atMost = std::chrono::milliseconds::max());  // false: the time is over

private:
    std::mutex mutex_;
    std::condition_variable condition_;
    bool posted_ = false;
};
