/*
 * Runs SDK calls strictly one after the other, each on a detached thread, so that a caller can
 * stop waiting for one that hangs. begin() hands out turns; wait() either sees the call over or
 * marks it as left behind, and its thread then runs the undo itself.
 */
#include "libs/libkx_hplfp/calls.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/log/log.h"
#include "kxlib/threads/guarded.h"

#include <cstdio>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace hplfp {
namespace {

constexpr auto grace_after_stop = 200ms;  // a call that is about to end needn't be left behind

std::atomic<int> all_left_behind = 0;

// The SDK can't be torn down while a call is in it, so the process ends without that.
void endAtOnce(int exitcode, void*)
{
    if (all_left_behind == 0) return;
    // _exit() doesn't flush the streams of stdio.
    std::fflush(nullptr);
    ::_exit(exitcode);
}

}  // namespace

struct SDKCALLS::CALL {
    UniqueFd ended{::eventfd(0, EFD_CLOEXEC)};
    std::mutex mutex;
    bool over = false, left_behind = false;
};

std::shared_ptr<SDKCALLS::CALL> SDKCALLS::begin(std::function<void()> call, std::function<void()> undo)
{
    const auto state = std::make_shared<CALL>();
    const std::lock_guard lock(mutex_);
    // `self` keeps the object alive until the thread ends, even if its owner has let go. The turn
    // is the count before this call: the first gets 0 and starts at once.
    std::thread([self = shared_from_this(), state, turn = begun_, job = KXLOGJOB::current(), call = std::move(call),
                 undo = std::move(undo)]() mutable {
        const KXLOGJOB log(job);
        const auto guard = [](const std::function<void()>& work) {
            guarded(0, [&] {
                work();
                return 0;
            });
        };
        {
            std::unique_lock lock(self->mutex_);
            self->next_turn_.wait(lock, [&] { return self->ended_ == turn; });
        }
        guard(call);
        {
            const std::lock_guard lock(state->mutex);
            state->over = true;
        }
        // Read without the mutex: once `over` is set, wait() no longer changes it.
        if (state->left_behind && undo) guard(undo);
        call = undo = nullptr;  // whoever waits finds all released that they owned
        if (state->left_behind) {
            --self->left_behind_;
            --all_left_behind;
        }
        {
            // The turn passes on only after the undo and the release, so the next call never
            // overlaps them.
            const std::lock_guard lock(self->mutex_);
            ++self->ended_;
            self->next_turn_.notify_all();
        }
        ::eventfd_write(state->ended.get(), 1);
    }).detach();
    ++begun_;
    return state;
}

bool SDKCALLS::wait(CALL& call, std::chrono::milliseconds limit, const ABORTFLAG* stop)
{
    pollfd ended{call.ended.get(), POLLIN, 0};
    if (KXPoll({&ended, 1}, limit, stop) <= 0 && stop && *stop) KXPoll({&ended, 1}, grace_after_stop, nullptr);
    // The flag decides, not the poll, so a call that ended just after the limit still counts as
    // over.
    const std::lock_guard lock(call.mutex);
    if (call.over) return true;
    call.left_behind = true;
    ++left_behind_;
    if (all_left_behind++ == 0) {
        static std::once_flag once;
        std::call_once(once, [] { ::on_exit(endAtOnce, nullptr); });
    }
    return false;
}

void SDKCALLS::finish(std::function<void()> call)
{
    constexpr auto longest_end = 1s;
    // Asked before begin(). Behind a hanging call this one can't start, so waiting would be in
    // vain.
    const bool waits_behind_another = hangs();
    wait(*begin(std::move(call)), waits_behind_another ? 0ms : longest_end, nullptr);
}

}  // namespace hplfp
