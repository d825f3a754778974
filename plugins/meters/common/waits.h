#pragma once
// Waits for an instrument. A cancel ends each of them at once.

#include "kxlib/files/unique_fd.h"
#include "kxlib/threads/abort.h"
#include "kxlib/threads/device_time.h"

#include <chrono>
#include <mutex>
#include <optional>

namespace meters {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// This answers false when the pause was cancelled.
bool pause(std::chrono::milliseconds time, const ABORTFLAG* cancel = nullptr);

// One thread wakes another that also has to hear a cancel.
class WAKEUP {
public:
    WAKEUP();
    void post();
    // This answers false after a cancel, and when the end has come.
    bool wait(const ABORTFLAG* cancel, Clock::time_point end);

private:
    UniqueFd descriptor_;
};

// What an instrument has reported. Any thread may change it; one thread at a time waits for it.
template <class STATE> class REPORTED {
public:
    template <class CHANGE> void change(CHANGE change)
    {
        const std::lock_guard lock(mutex_);
        change(state_);
        wakeup_.post();
    }

    template <class VALUE> void set(VALUE STATE::*field, VALUE value)
    {
        change([&](STATE& state) { state.*field = value; });
    }

    void reset()
    {
        change([](STATE& state) { state = {}; });
    }

    STATE now() const
    {
        const std::lock_guard lock(mutex_);
        return state_;
    }

    // This answers the first state that meets the condition, and nothing after a cancel or when the time is over.
    template <class CONDITION>
    std::optional<STATE> waitFor(CONDITION condition, const ABORTFLAG* cancel,
                                 std::optional<std::chrono::milliseconds> limit = {})
    {
        const Clock::time_point end = limit ? Clock::now() + deviceTime(*limit) : Clock::time_point::max();
        do {
            if (cancel && *cancel) break;
            const STATE state = now();
            if (condition(state)) return state;
        } while (wakeup_.wait(cancel, end));
        return std::nullopt;
    }

private:
    mutable std::mutex mutex_;
    STATE state_{};
    WAKEUP wakeup_;
};

}  // namespace meters
