#include "kxlib/threads/parallel.h"

#include "kxlib/log/log.h"

#include <atomic>
#include <condition_variable>
#include <deque>
#include <exception>
#include <mutex>
#include <oneapi/tbb/blocked_range.h>
#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/parallel_for.h>
#include <oneapi/tbb/parallel_pipeline.h>
#include <oneapi/tbb/task_arena.h>
#include <utility>

// The thread sanitizer doesn't see what Debian's oneTBB orders, so that is announced here. This file itself is compiled without it:
// oneTBB's headers read a task before the task can announce anything.
#ifdef KX_ANNOUNCE_ORDER
extern "C" void __tsan_acquire(void* address);
extern "C" void __tsan_release(void* address);
static void released(const void* at) { __tsan_release(const_cast<void*>(at)); }
static void acquired(const void* at) { __tsan_acquire(const_cast<void*>(at)); }
#else
static void released(const void*) {}
static void acquired(const void*) {}
#endif

void KXParallelForRange(std::size_t count, std::size_t grain, const std::function<void(std::size_t, std::size_t)>& body)
{
    char start = 0, end = 0;               // addresses that stand for the beginning and the end of the loop
    const unsigned job = KXLOGJOB::current();
    released(&start);
    tbb::this_task_arena::isolate([&] {
        tbb::parallel_for(tbb::blocked_range<std::size_t>(0, count, grain ? grain : 1), [&](const auto& range) {
            acquired(&start);
            const KXLOGJOB log(job);
            body(range.begin(), range.end());
            released(&end);
        });
    });
    acquired(&end);
}

// Who waits for a group runs its tasks too. So a group ends even when every other thread waits for one of its own.
struct KXTASKGROUP::STATE {
    std::mutex mutex;
    std::condition_variable changed;
    std::deque<std::function<void()>> waiting;
    unsigned running = 0;
    std::exception_ptr error;              // the first one

    bool runOne()                          // false: no task waits
    {
        std::unique_lock lock(mutex);
        if (waiting.empty()) return false;
        std::function<void()> task = std::move(waiting.front());
        waiting.pop_front();
        ++running;
        lock.unlock();
        std::exception_ptr failure;
        try {
            task();
        } catch (...) {
            failure = std::current_exception();
        }
        task = nullptr;                    // what it captured goes before the group counts as ended
        lock.lock();
        if (!error) error = failure;
        if (--running == 0) changed.notify_all();
        return true;
    }
};

KXTASKGROUP::KXTASKGROUP() : state_(new STATE, [](STATE* state) { acquired(state); delete state; }) {}

KXTASKGROUP::~KXTASKGROUP()
{
    try {
        wait();
    } catch (const std::exception& error) {
        KXLOG(LOG_LEVEL_ERROR, "Task ended by an error: %s", error.what());
    }
    released(state_.get());
}

void KXTASKGROUP::run(std::function<void()> task)
{
    {
        const std::lock_guard lock(state_->mutex);
        state_->waiting.push_back([job = KXLOGJOB::current(), task = std::move(task)] {
            const KXLOGJOB log(job);
            task();
        });
    }
    state_->changed.notify_all();
    released(state_.get());
    tbb::this_task_arena::enqueue([state = state_] {
        acquired(state.get());
        state->runOne();
        released(state.get());
    });
}

void KXTASKGROUP::wait()
{
    std::unique_lock lock(state_->mutex);
    while (state_->running || !state_->waiting.empty()) {
        lock.unlock();
        while (state_->runOne()) {}
        lock.lock();
        state_->changed.wait(lock, [this] { return state_->running == 0 || !state_->waiting.empty(); });
    }
    if (const std::exception_ptr error = std::exchange(state_->error, nullptr)) std::rethrow_exception(error);
}

int KXRunPipeline(std::size_t blocks, const std::function<bool(std::size_t)>& fill, std::span<const KXRAWSTEP> steps)
{
    std::atomic<int> result = 0;
    std::mutex mutex;                      // over the blocks that wait to be filled
    std::vector<std::size_t> waiting(blocks);
    for (std::size_t i = 0; i < blocks; ++i) waiting[i] = blocks - 1 - i;
    std::vector<char> marks(blocks + steps.size() + 1);
    const unsigned job = KXLOGJOB::current();

    tbb::filter<void, std::size_t> source(tbb::filter_mode::serial_in_order, [&](tbb::flow_control& control) -> std::size_t {
        acquired(&marks[blocks]);
        std::size_t block;
        {
            const std::lock_guard lock(mutex);
            block = waiting.back();
            waiting.pop_back();
        }
        const KXLOGJOB log(job);
        const bool filled = result == 0 && fill(block);
        released(&marks[blocks]);
        if (!filled) control.stop();
        released(&marks[block]);
        return block;
    });
    tbb::filter<std::size_t, std::size_t> chain(tbb::filter_mode::parallel, [](std::size_t block) { return block; });
    for (std::size_t i = 0; i < steps.size(); ++i) {
        const KXRAWSTEP& step = steps[i];
        tbb::filter<std::size_t, std::size_t> next(
            step.ordered ? tbb::filter_mode::serial_in_order : tbb::filter_mode::parallel, [&, i](std::size_t block) {
                if (result != 0) return block;
                const KXLOGJOB log(job);
                acquired(&marks[block]);
                if (step.ordered) acquired(&marks[blocks + 1 + i]);
                const int answer = step.run(block);
                if (step.ordered) released(&marks[blocks + 1 + i]);
                released(&marks[block]);
                int none = 0;
                if (answer != 0) result.compare_exchange_strong(none, answer);
                return block;
            });
        chain = i == 0 ? next : chain & next;
    }
    tbb::filter<std::size_t, void> sink(tbb::filter_mode::parallel, [&](std::size_t block) {
        const std::lock_guard lock(mutex);
        waiting.push_back(block);
    });
    for (const char& mark : marks) released(&mark);
    tbb::this_task_arena::isolate([&] { tbb::parallel_pipeline(blocks, source & chain & sink); });
    for (const char& mark : marks) acquired(&mark);
    const std::lock_guard lock(mutex);     // after the last block came back
    return result;
}

struct KXCORELIMIT::STATE {
    tbb::global_control control;
};

KXCORELIMIT::KXCORELIMIT(unsigned cores) : state_(new STATE{{tbb::global_control::max_allowed_parallelism, cores}}) {}

KXCORELIMIT::~KXCORELIMIT() = default;
