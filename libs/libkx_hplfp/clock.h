#pragma once

#include "kxlib/threads/abort.h"

#include <chrono>

namespace hplfp {

// The time by which the library waits for printers. Tests put a clock in its place on which waiting takes no time.
class CLOCK {
public:
    using TIME = std::chrono::steady_clock::time_point;
    virtual ~CLOCK() = default;
    virtual TIME now() { return std::chrono::steady_clock::now(); }
    // True if the flag is set, which ends the wait at once.
    virtual bool sleep(std::chrono::seconds time, const ABORTFLAG& abort)
    {
        return KX_sleepCancelAllowed(time, &abort);
    }
};

}  // namespace hplfp
