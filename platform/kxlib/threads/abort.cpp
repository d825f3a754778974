/*
 * Lets a thread sleep in poll and still be woken by a flag. KXPoll adds its thread's eventfd to
 * the caller's descriptors and lists it under the flag; KXAbort sets the flag, then writes to the
 * eventfds listed for it. For flags set by a plain store, one detached thread looks through the
 * lists every 250 ms. KXEVENT stands apart, with a mutex and condition of its own.
 */
#include "kxlib/threads/abort.h"

#include "kxlib/files/unique_fd.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdint>
#include <optional>
#include <sys/eventfd.h>
#include <system_error>
#include <thread>
#include <unistd.h>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto unheard = 250ms;  // how late a plain store into a flag may be seen

// Which threads wait on which flag. Split, so that unrelated waits rarely meet.
struct WAITERS {
    struct ENTRY {
        const ABORTFLAG* flag;
        int descriptor;
        bool posted = false;
    };
    std::mutex mutex;
    std::vector<ENTRY> entries;
};

std::array<WAITERS, 16>& allWaiters()
{
    // never destroyed: threads may outlive main
    static std::array<WAITERS, 16>* const all = new std::array<WAITERS, 16>;
    return *all;
}

WAITERS& waitersOf(const ABORTFLAG* flag)
{
    // Flags within the same 64 bytes share a list: address 0x1040 gives 0x41 % 16 = 1.
    return allWaiters()[(reinterpret_cast<std::uintptr_t>(flag) >> 6) % allWaiters().size()];
}

// The caller holds the list's mutex, so the entry can't be taken off meanwhile.
void wake(WAITERS::ENTRY& entry)
{
    entry.posted = true;
    const std::uint64_t one = 1;
    if (::write(entry.descriptor, &one, sizeof one) < 0) {}  // full means that it is awake already
}

// A plain store into a flag wakes nobody. One thread looks at the flags, so that those who wait on them can sleep.
void watchFlags()
{
    for (;;) {
        std::this_thread::sleep_for(unheard);
        for (WAITERS& waiters : allWaiters()) {
            const std::lock_guard lock(waiters.mutex);
            for (WAITERS::ENTRY& entry : waiters.entries)
                if (entry.flag->load() != 0) wake(entry);
        }
    }
}

bool startWatching()
{
    try {
        std::thread(watchFlags).detach();
        return true;
    } catch (const std::system_error&) {  // there are too many threads; each looks at its own flag then
        return false;
    }
}

void forgetPosts(int descriptor)
{
    std::uint64_t posts;
    if (::read(descriptor, &posts, sizeof posts) < 0) {}  // there were none
}

class LISTED {
public:
    LISTED(const ABORTFLAG* flag, int descriptor) : waiters_(waitersOf(flag)), flag_(flag), descriptor_(descriptor)
    {
        const std::lock_guard lock(waiters_.mutex);
        waiters_.entries.push_back({flag, descriptor});
    }
    ~LISTED()
    {
        bool posted = false;
        {
            const std::lock_guard lock(waiters_.mutex);
            // Searched anew, since whoever leaves moves the last entry into the gap.
            const auto own = std::find_if(waiters_.entries.begin(), waiters_.entries.end(), [this](const auto& e) {
                return e.flag == flag_ && e.descriptor == descriptor_;
            });
            posted = own->posted;
            *own = waiters_.entries.back();
            waiters_.entries.pop_back();
        }
        // Off the list, the descriptor gets no more posts for this wait. Reading the old ones now
        // keeps them from waking the thread's next wait.
        if (posted) forgetPosts(descriptor_);
    }

private:
    WAITERS& waiters_;
    const ABORTFLAG* flag_;
    int descriptor_;
};

}  // namespace

void KXAbort(ABORTFLAG& flag, int value)
{
    // Stored before the list is locked: a waiter is either listed by now and gets woken, or lists
    // itself later and then sees the flag.
    flag.store(value);
    WAITERS& waiters = waitersOf(&flag);
    const std::lock_guard lock(waiters.mutex);
    for (auto& entry : waiters.entries)
        if (entry.flag == &flag) wake(entry);
}

int KXPoll(std::span<pollfd> descriptors, std::chrono::milliseconds atMost, const ABORTFLAG* abort)
{
    // A year or more counts as endless, because now plus milliseconds::max() would overflow.
    const bool forever = atMost >= std::chrono::hours(24 * 365);
    const Clock::time_point end = forever ? Clock::time_point::max() : Clock::now() + atMost;
    static thread_local const UniqueFd waker(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK));  // wakes this thread
    std::vector<pollfd> many;
    std::array<pollfd, 8> few;
    pollfd* all = few.data();
    if (descriptors.size() + 1 > few.size()) {
        many.resize(descriptors.size() + 1);
        all = many.data();
    }
    // Listed before the first look at the flag; the other way round, an abort in between would
    // wake nobody.
    const std::optional<LISTED> listed =
        abort ? std::optional<LISTED>(std::in_place, abort, waker.get()) : std::nullopt;
    for (;;) {
        if (abort && abort->load() != 0) return -1;
        std::copy(descriptors.begin(), descriptors.end(), all);
        all[descriptors.size()] = {waker.get(), POLLIN, 0};
        // Rounded up, or the last fraction of a millisecond would become 0 and the loop would
        // spin.
        auto left =
            forever ? std::chrono::milliseconds(1h) : std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
        // Shorter waits look at the flag soon enough themselves. The static starts the watching
        // thread once in a process.
        if (abort && left > unheard) {
            static const bool watched = startWatching();
            if (!watched) left = unheard;
        }
        // A negative time would make poll wait without end. Longer waits go in rounds of an hour.
        left = std::clamp<std::chrono::milliseconds>(left, 0ms, 1h);
        const int ready = ::poll(all, descriptors.size() + 1, static_cast<int>(left.count()));
        // The flag goes before ready descriptors; the caller's revents then stay as they were.
        if (abort && abort->load() != 0) return -1;
        if (ready > 0 && all[descriptors.size()].revents) forgetPosts(waker.get());  // the flag was cleared again
        int own = 0;
        for (std::size_t i = 0; i < descriptors.size(); ++i) {
            descriptors[i].revents = ready > 0 ? all[i].revents : 0;
            own += descriptors[i].revents != 0;
        }
        if (own > 0) return own;
        if (ready < 0 && errno != EINTR) return 0;
        // A round may also end by a signal, a cleared flag or the hour's limit; the loop then goes
        // on with the time that is left.
        if (!forever && Clock::now() >= end) return 0;
    }
}

bool KX_sleepCancelAllowed(std::chrono::milliseconds time, const ABORTFLAG* abort)
{
    return KXPoll({}, time, abort) < 0;
}

void KXEVENT::post()
{
    const std::lock_guard lock(mutex_);  // to the end: a waiter that has seen the post may destroy the event
    posted_ = true;
    condition_.notify_one();
}

bool KXEVENT::wait(std::chrono::milliseconds atMost)
{
    std::unique_lock lock(mutex_);
    const auto posted = [this] { return posted_; };
    if (atMost >= std::chrono::hours(24 * 365)) condition_.wait(lock, posted);
    else if (!condition_.wait_for(lock, atMost, posted)) return false;
    // Taken back under the lock, so that the next wait needs a new post.
    posted_ = false;
    return true;
}
