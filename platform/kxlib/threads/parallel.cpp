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
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>
#include <utility>

// The thread sanitizer doesn't see what Debian's oneTBB orders, so that is announced here. This file itself is compiled
// without it: oneTBB's headers read a task before the task can announce anything.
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
    char start = 0, end = 0;  // addresses that stand for the beginning and the end of the loop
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
    std::exception_ptr error;  // the first one

    bool runOne()  // false: no task waits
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
        task = nullptr;  // what it captured goes before the group counts as ended
        lock.lock();
        if (!error) error = failure;
        if (--running == 0) changed.notify_all();
        return true;
    }
};

KXTASKGROUP::KXTASKGROUP()
    : state_(new STATE, [](STATE* state) {
          acquired(state);
          delete state;
      })
{
}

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

namespace {

// The blocks of a pipeline on their way. Whoever has done an ordered step goes on with the next block that waits for it
// and leaves the rest of its own to others. So the slowest ordered step, which sets the speed, doesn't wait for a core
// to come free.
class PIPELINE {
public:
    PIPELINE(std::size_t blocks, const std::function<bool(std::size_t)>& fill, std::span<const KXRAWSTEP> steps)
        : fill_(fill), steps_(steps), numbers_(blocks), marks_(blocks), orders_(steps.size())
    {
        for (std::size_t i = blocks; i--;) free_.push_back(i);
        for (ORDER& order : orders_) order.waiting.assign(blocks, none);
    }

    int run()
    {
        tbb::this_task_arena::isolate([this] {
            start([this] { fillBlocks(); }, 0);
            group_.wait();
        });
        acquired(marks_.data());
        const std::lock_guard lock(mutex_);
        return result_;
    }

private:
    static constexpr std::size_t none = ~std::size_t(0);
    struct ORDER {  // of an ordered step
        std::mutex mutex;
        std::size_t next = 0;  // number of the block whose turn it is
        bool busy = false;
        std::vector<std::size_t> waiting;  // blocks that have arrived, by number
    };

    template <class Task> void start(Task task, std::size_t block)
    {
        released(&marks_[block]);
        group_.run([this, task, block] {
            acquired(&marks_[block]);
            const KXLOGJOB log(job_);
            task();
            released(marks_.data());
        });
    }

    // One thread at a time, as long as there are blocks to fill.
    void fillBlocks()
    {
        while (true) {
            std::size_t block;
            {
                const std::lock_guard lock(mutex_);
                filling_ = !free_.empty() && !ended_;
                if (!filling_) return;
                block = free_.back();
                free_.pop_back();
            }
            if (result_ != 0 || !fill_(block)) {
                const std::lock_guard lock(mutex_);
                ended_ = true;
                return;
            }
            numbers_[block] = filled_++;
            start([this, block] { carry(block, 0); }, block);
        }
    }

    void carry(std::size_t block, std::size_t step)
    {
        for (; step < steps_.size(); ++step) {
            if (!steps_[step].ordered) {
                runStep(step, block);
                continue;
            }
            ORDER& order = orders_[step];
            {
                const std::lock_guard lock(order.mutex);
                order.waiting[numbers_[block] % order.waiting.size()] = block;
                if (order.busy || numbers_[block] != order.next) return;  // whoever has the step takes it along
                order.busy = true;
            }
            while (true) {
                runStep(step, block);
                std::size_t following;
                {
                    const std::lock_guard lock(order.mutex);
                    order.waiting[order.next++ % order.waiting.size()] = none;
                    following = order.waiting[order.next % order.waiting.size()];
                    order.busy = following != none;
                }
                if (following == none) break;
                start([this, block, step] { carry(block, step + 1); }, block);
                block = following;
            }
        }
        {
            const std::lock_guard lock(mutex_);
            free_.push_back(block);
            if (filling_ || ended_) return;
            filling_ = true;
        }
        fillBlocks();
    }

    void runStep(std::size_t step, std::size_t block)
    {
        if (result_ != 0) return;
        int none_yet = 0;
        if (const int answer = steps_[step].run(block)) result_.compare_exchange_strong(none_yet, answer);
    }

    const std::function<bool(std::size_t)>& fill_;
    const std::span<const KXRAWSTEP> steps_;
    const unsigned job_ = KXLOGJOB::current();
    std::atomic<int> result_ = 0;
    std::vector<std::size_t> numbers_;  // of the blocks, in the order in which they were filled
    std::vector<char> marks_;           // addresses that stand for the blocks
    std::vector<ORDER> orders_;
    std::mutex mutex_;  // over the next three
    std::vector<std::size_t> free_;
    bool filling_ = true, ended_ = false;
    std::size_t filled_ = 0;
    tbb::task_group group_;
};

}  // namespace

int KXRunPipeline(std::size_t blocks, const std::function<bool(std::size_t)>& fill, std::span<const KXRAWSTEP> steps)
{
    return blocks ? PIPELINE(blocks, fill, steps).run() : 0;
}

struct KXWORKERS::STATE {
    tbb::task_scheduler_handle scheduler{tbb::attach{}};
};

KXWORKERS::KXWORKERS() : state_(new STATE) {}

KXWORKERS::~KXWORKERS()
{
    tbb::finalize(state_->scheduler, std::nothrow);  // not while a thread that has used them still lives
}

struct KXCORELIMIT::STATE {
    tbb::global_control control;
};

KXCORELIMIT::KXCORELIMIT(unsigned cores) : state_(new STATE{{tbb::global_control::max_allowed_parallelism, cores}}) {}

KXCORELIMIT::~KXCORELIMIT() = default;
