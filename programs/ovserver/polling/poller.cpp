/*
 * Keeps a list of poll requests and hands them to the thread pool. One manager task loops through
 * addAutomaticRequests() and startRequests(), then sleeps on changed_ until something is posted or
 * the next source falls due. Client requests, finished polls, look() and unlock() wake it through
 * that event. mutex_ guards the list, which poll tasks also change when they end; the lock holder
 * and look_ are atomics.
 */
#include "programs/ovserver/polling/poller.h"

#include "kxlib/items/input.h"
#include "kxlib/log/log.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/guarded.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <chrono>
#include <ctime>

using namespace std::chrono_literals;

// Seconds. A poll that lies ahead was made before the clock was set back.
static std::int64_t untilDue(std::int64_t last_poll, unsigned interval)
{
    // Seconds left, zero or less when due: with an interval of 60, a poll 20 seconds ago gives 40
    // and one 100 seconds ago gives -40.
    const std::int64_t now = std::time(nullptr);
    return last_poll > now ? 0 : last_poll + interval - now;
}

bool isPollDue(std::int64_t last_poll, unsigned stored_interval, unsigned flags)
{
    return flags & POLL_MANUAL || untilDue(last_poll, pollInterval(stored_interval)) <= 0;
}

bool POLLER::unlock(int connection)
{
    int locked_by = locked_by_;
    // If another connection takes the lock after locked_by was read, the exchange fails and that
    // newer lock stays.
    if (locked_by == 0 || (connection != 0 && connection != locked_by) ||
        !locked_by_.compare_exchange_strong(locked_by, 0))
        return false;
    look();
    return true;
}

int POLLER::start()
{
    const auto manage = [this](ABORTFLAG& abort) {
        using CLOCK = std::chrono::steady_clock;
        CLOCK::time_point next{};  // A source whose poll fails isn't due again before its interval is over.
        while (abort == 0 && !server_shutting_down) {
            if (!locked()) {
                // While polling is locked this isn't reached, so look_ stays set and the sources
                // are gone through right after the unlock.
                if (look_.exchange(false) || CLOCK::now() >= next) next = CLOCK::now() + addAutomaticRequests();
                startRequests();
            }
            // Rounded up so that the wait doesn't end a fraction of a millisecond before next. The
            // floor of one second keeps an overdue pass from spinning.
            const auto left = std::chrono::ceil<std::chrono::milliseconds>(next - CLOCK::now());
            changed_.wait(locked() ? 1h : std::max<std::chrono::milliseconds>(1s, left));
        }
    };
    return threadpoolExecute(manage) ? 0 : -1;
}

void POLLER::addRequest(int id, unsigned flags)
{
    if (!enqueue(id, flags)) return;
    if (flags & POLL_MANUAL) logRequests();
    changed_.post();
}

bool POLLER::enqueue(int id, unsigned flags)
{
    const std::lock_guard lock(mutex_);
    const auto is_same = [&](const REQUEST& request) { return request.id == id && request.flags == flags; };
    // Running requests count too, and manual and automatic ones are counted apart because the
    // flags must match.
    if (std::ranges::count_if(requests_, is_same) >= 3) return false;
    requests_.push_back({id, flags, std::time(nullptr)});
    return true;
}

void POLLER::logRequests()
{
    const std::vector<POLLEDSOURCE> sources = kind_.sources();
    const std::lock_guard lock(mutex_);
    KXLOG(LOG_LEVEL_JOB, "Dump of %s polling queue:", kind_.queue);
    for (const REQUEST& request : requests_) {
        const auto source = std::ranges::find(sources, request.id, &POLLEDSOURCE::id);
        KXLOG(LOG_LEVEL_JOB, "%s: %s %s poll %s. Added : %s", kind_.source,
              source == sources.end() || source->name.empty() ? "<NULL NAME>" : source->name.c_str(),
              request.flags & POLL_MANUAL ? "Manual" : "Automatic", request.running ? "Running" : "Waiting",
              KX_ctime(request.added).c_str());
    }
}

std::chrono::seconds POLLER::addAutomaticRequests()
{
    std::chrono::seconds next = 1h;
    for (const POLLEDSOURCE& source : kind_.sources()) {
        const std::chrono::seconds left(untilDue(source.last_poll, source.interval));
        // A source that is due counts with its full interval, since it is dealt with below: one
        // due at interval 60 and another 25 seconds away give 25 seconds.
        next = std::min(next, left > 0s ? left : std::chrono::seconds(source.interval));
        if (left > 0s) continue;
        const auto hasRequest = [&](bool running) {
            const std::lock_guard lock(mutex_);
            return std::ranges::any_of(requests_,
                                       [&](const REQUEST& r) { return r.id == source.id && r.running == running; });
        };
        if (hasRequest(false)) continue;
        const bool again = hasRequest(true);  // the source may have changed since that poll began
        enqueue(source.id, 0);
        for (int i = 0; source.extra_polls && !again && i < 2; ++i) enqueue(source.id, POLL_MANUAL);
    }
    return next;
}

void POLLER::startRequests()
{
    const std::lock_guard lock(mutex_);
    if (locked()) return;  // it may have been locked while the sources were looked at
    for (auto request = requests_.begin(); request != requests_.end(); ++request) {
        const auto blocks = [&](const REQUEST& other) {
            return other.running && (kind_.one_at_a_time || other.id == request->id);
        };
        if (std::any_of(requests_.begin(), requests_.end(), blocks)) continue;
        // Marked before the pool gets the task, so the next iteration already sees it as a
        // blocker. The task erases its own element later; other erasures leave its list iterator
        // valid.
        request->running = true;
        const auto poll = [this, request, id = request->id, flags = request->flags](ABORTFLAG&) {
            guarded([&] { kind_.poll(id, flags); });
            {
                const std::lock_guard changing(mutex_);
                requests_.erase(request);
            }
            changed_.post();
        };
        if (!threadpoolExecute(poll)) request->running = false;
    }
}
