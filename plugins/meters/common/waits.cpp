#include "plugins/meters/common/waits.h"

#include <cstdlib>
#include <sys/eventfd.h>

namespace meters {

std::chrono::milliseconds instrumentTime(std::chrono::milliseconds time)
{
    const char* const second = std::getenv("KX_METER_SECOND");
    return second ? time * std::atoi(second) / 1000 : time;
}

bool pause(std::chrono::milliseconds time, const ABORTFLAG* cancel)
{
    return !KX_sleepCancelAllowed(instrumentTime(time), cancel);
}

WAKEUP::WAKEUP() : descriptor_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

void WAKEUP::post() { ::eventfd_write(descriptor_.get(), 1); }

bool WAKEUP::wait(const ABORTFLAG* cancel, Clock::time_point end)
{
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
    pollfd posted{descriptor_.get(), POLLIN, 0};
    if (left <= 0ms || KXPoll({&posted, 1}, left, cancel) < 0) return false;
    eventfd_t posts;
    ::eventfd_read(descriptor_.get(), &posts);
    return true;
}

}  // namespace meters
