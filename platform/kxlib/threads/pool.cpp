/*
 * Runs each task on a thread of its own and keeps account of them, so that all can be aborted or
 * waited for together. threadpoolExecute starts the thread and enters its state in the one
 * KXTASKLIST. When the body is done, the thread hands over its own handle, leaves the list and
 * then reports that it has ended. As a thread can't join itself, the next caller that starts,
 * joins or waits does so. The list's mutex and a state's are never held together.
 */
#include "kxlib/threads/pool.h"

#include "kxlib/log/log.h"

#include <list>
#include <new>
#include <stdexcept>
#include <system_error>
#include <thread>
#include <vector>

struct KXTASK::STATE {
    ABORTFLAG abort = 0;
    std::mutex mutex;
    std::condition_variable condition;
    bool running = true;
    std::thread thread;
};

// Never destroyed: a task may outlast main when nobody waited for it.
struct KXTASKLIST {
    std::mutex mutex;
    std::condition_variable condition;
    std::list<std::shared_ptr<KXTASK::STATE>> tasks;  // that run
    std::vector<std::thread> ended;                   // their threads, still to be joined
    bool aborting = false;  // until the last task has ended: one that starts meanwhile is aborted too

    static KXTASKLIST& get()
    {
        static KXTASKLIST* const list = new KXTASKLIST;
        return *list;
    }
    void joinEnded()
    {
        // Taken out under the lock but joined without it, so that other tasks can start and end
        // meanwhile.
        std::vector<std::thread> threads;
        {
            const std::lock_guard lock(mutex);
            threads.swap(ended);
        }
        for (std::thread& thread : threads) thread.join();
    }
    void end(const std::shared_ptr<KXTASK::STATE>& state)
    {
        {
            const std::lock_guard lock(mutex);
            // Comes before `running` turns false: a join() that sees the task ended goes on to
            // joinEnded() and must find the thread here, unless another caller has already taken
            // it.
            ended.push_back(std::move(state->thread));
            tasks.remove(state);
            if (tasks.empty()) aborting = false;
            condition.notify_all();
        }
        const std::lock_guard lock(state->mutex);
        state->running = false;
        state->condition.notify_all();
    }
};

static thread_local const ABORTFLAG* own_abort_flag = nullptr;

const ABORTFLAG* threadpoolOwnAbortFlag() { return own_abort_flag; }

static void runBody(std::function<void(ABORTFLAG&)>& body, ABORTFLAG& abort)
{
    own_abort_flag = &abort;
    try {
        body(abort);
    } catch (const std::bad_alloc&) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate memory");
    } catch (const std::exception& error) {
        KXLOG(LOG_LEVEL_ERROR, "Task ended by an error: %s", error.what());
    } catch (...) {
        KXLOG(LOG_LEVEL_ERROR, "Task ended by an unknown error");
    }
    // Frees the captures before end() lets a join() return.
    body = nullptr;
}

std::optional<KXTASK> threadpoolExecute(std::function<void(ABORTFLAG& abort)> body)
{
    KXTASK task;
    task.state_ = std::make_shared<KXTASK::STATE>();
    KXTASKLIST& list = KXTASKLIST::get();
    list.joinEnded();
    const std::lock_guard lock(list.mutex);  // a task that ends at once finds its thread in place
    // The caller may itself be a task that is being aborted. The thread doesn't exist yet, so
    // there is nobody to wake.
    if (list.aborting) task.state_->abort = -1;
    try {
        task.state_->thread =
            std::thread([state = task.state_, job = KXLOGJOB::current(), body = std::move(body)]() mutable {
                {
                    const KXLOGJOB log(job);
                    runBody(body, state->abort);
                }
                KXTASKLIST::get().end(state);
            });
    } catch (const std::system_error& error) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot start a thread: %s", error.what());
        return std::nullopt;
    }
    list.tasks.push_back(task.state_);
    return task;
}

void KXTASK::abort() { KXAbort(state_->abort, -1); }

bool KXTASK::running() const
{
    const std::lock_guard lock(state_->mutex);
    return state_->running;
}

// A task must not join itself: `running` turns false only after its body has returned.
void KXTASK::join()
{
    {
        std::unique_lock lock(state_->mutex);
        state_->condition.wait(lock, [this] { return !state_->running; });
    }
    KXTASKLIST::get().joinEnded();
}

void threadpoolAbort()
{
    KXTASKLIST& list = KXTASKLIST::get();
    const std::lock_guard lock(list.mutex);
    // With an empty list it would stay set and abort the next task to start.
    list.aborting = !list.tasks.empty();
    for (const auto& task : list.tasks) KXAbort(task->abort, -1);
}

bool threadpoolWait(std::chrono::milliseconds atMost)
{
    KXTASKLIST& list = KXTASKLIST::get();
    {
        std::unique_lock lock(list.mutex);
        if (!list.condition.wait_for(lock, atMost, [&] { return list.tasks.empty(); })) return false;
    }
    list.joinEnded();
    return true;
}
