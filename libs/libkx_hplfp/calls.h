#pragma once

#include "kxlib/threads/abort.h"

#include <functional>
#include <memory>

namespace hplfp {

// Calls to the SDK that may never return, as nothing ends a call from outside. They run one after the other, each on a
// thread of its own.
class SDKCALLS : public std::enable_shared_from_this<SDKCALLS> {
public:
    virtual ~SDKCALLS() = default;

    // Begins a call, which owns what it uses. Should it end after it was left behind, `undo` follows.
    struct CALL;
    std::shared_ptr<CALL> begin(std::function<void()> call, std::function<void()> undo = {});

    // Waits once for the end of a call. False: that took longer than the time limit, or the caller was stopped. The
    // call is left behind then.
    bool wait(CALL& call, std::chrono::milliseconds limit, const ABORTFLAG* stop);

    // For what ends the use of the SDK. It is waited for only if no earlier call hangs, and not for long.
    void finish(std::function<void()> call);

    // Tells whether a call that was left behind still waits. Another one would wait behind it.
    bool hangs() const { return left_behind_ > 0; }

private:
    std::mutex mutex_;  // guards the next three
    std::condition_variable next_turn_;
    unsigned begun_ = 0, ended_ = 0;
    std::atomic<int> left_behind_ = 0;
};

}  // namespace hplfp
