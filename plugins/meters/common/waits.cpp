#include "plugins/meters/common/waits.h"

#include "kxlib/threads/device_time.h"

#include <sys/eventfd.h>

namespace meters {

bool pause(std::chrono::milliseconds time, const ABORTFLAG* cancel)
{
    return !KX_sleepCancelAllowed(deviceTime(time), cancel);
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
