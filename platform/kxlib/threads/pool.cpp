#include "kxlib/threads/pool.h"

#include "kxlib/log/log.h"

#include <list>
#include <new>
#include <stdexcept>
#include <system_error>
#include <thread>

struct KXTASK::STATE {
    ABORTFLAG abort = 0;
    std::mutex mutex;
    std::condition_variable condition;
    bool running = true;
};

// All tasks that may still run. Never destroyed: detached threads may outlive main.
struct KXTASKLIST {
    std::mutex mutex;
    std::list<std::shared_ptr<KXTASK::STATE>> tasks;

    static KXTASKLIST& get()
    {
        static KXTASKLIST* const list = new KXTASKLIST;
        return *list;
    }
};

static void runBody(std::function<void(ABORTFLAG&)>& body, ABORTFLAG& abort)
{
    try {
        body(abort);
        body = nullptr;
        return;
    } catch (const std::bad_alloc&) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate memory");
    } catch (const std::exception& error) {
        KXLOG(LOG_LEVEL_ERROR, "Task ended by an error: %s", error.what());
    }
    body = nullptr;
}

std::optional<KXTASK> threadpoolExecute(std::function<void(ABORTFLAG& abort)> body)
{
    KXTASK task;
    task.state_ = std::make_shared<KXTASK::STATE>();
    KXTASKLIST& list = KXTASKLIST::get();
    std::list<std::shared_ptr<KXTASK::STATE>>::iterator place;
    {
        const std::lock_guard lock(list.mutex);
        place = list.tasks.insert(list.tasks.end(), task.state_);
    }
    try {
        std::thread([state = task.state_, place, job = KXLOGJOB::current(), body = std::move(body)]() mutable {
            {
                const KXLOGJOB log(job);
                runBody(body, state->abort);
            }
            KXTASKLIST& tasks = KXTASKLIST::get();
            const std::lock_guard lock(tasks.mutex);
            const std::lock_guard ending(state->mutex);
            state->running = false;
            tasks.tasks.erase(place);
            state->condition.notify_all();             // here `state` still holds the condition
        }).detach();
    } catch (const std::system_error& error) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot start a thread: %s", error.what());
        const std::lock_guard lock(list.mutex);
        list.tasks.erase(place);
        return std::nullopt;
    }
    return task;
}

void KXTASK::abort()
{
    KXAbort(state_->abort, -1);
}

bool KXTASK::running() const
{
    const std::lock_guard lock(state_->mutex);
    return state_->running;
}

void KXTASK::join()
{
    std::unique_lock lock(state_->mutex);
    state_->condition.wait(lock, [this] { return !state_->running; });
}

void threadpoolAbort()
{
    KXTASKLIST& list = KXTASKLIST::get();
    const std::lock_guard lock(list.mutex);
    for (const auto& task : list.tasks) KXAbort(task->abort, -1);
}

bool threadpoolWait(std::chrono::milliseconds atMost)
{
    const auto end = std::chrono::steady_clock::now() + atMost;
    KXTASKLIST& list = KXTASKLIST::get();
    for (;;) {
        decltype(list.tasks)::value_type task;
        {
            const std::lock_guard lock(list.mutex);
            if (list.tasks.empty()) return true;
            task = list.tasks.front();
        }
        std::unique_lock lock(task->mutex);
        if (!task->condition.wait_until(lock, end, [&] { return !task->running; })) return false;
    }
}
