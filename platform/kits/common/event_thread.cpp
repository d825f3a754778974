/*
 * One worker thread, started by the first post(), takes events from the queue, waits out each
 * delay and runs the event with the mutex released. The same condition variable wakes the worker
 * and the threads inside clear(), hence notify_all() throughout.
 */
#include "kits/common/event_thread.h"

namespace standin {

EVENTTHREAD::~EVENTTHREAD()
{
    {
        const std::lock_guard lock(mutex_);
        ending_ = true;
        changed_.notify_all();
    }
    if (thread_.joinable()) thread_.join();
}

void EVENTTHREAD::post(std::chrono::milliseconds delay, std::function<void()> event)
{
    const std::lock_guard lock(mutex_);
    // While a clear() waits, what the running event posts is dropped here.
    if (clearing_ || ending_) return;
    events_.push_back({delay, std::move(event)});
    if (!thread_.joinable()) thread_ = std::thread([this] { loop(); });
    changed_.notify_all();
}

void EVENTTHREAD::clear()
{
    std::unique_lock lock(mutex_);
    events_.clear();
    ++clears_;
    changed_.notify_all();
    // An event that clears would otherwise wait for its own end.
    if (std::this_thread::get_id() == thread_.get_id()) return;
    ++clearing_;
    changed_.wait(lock, [&] { return !running_; });
    --clearing_;
}

void EVENTTHREAD::loop()
{
    std::unique_lock lock(mutex_);
    for (;;) {
        changed_.wait(lock, [&] { return ending_ || !events_.empty(); });
        if (ending_) return;
        const EVENT event = std::move(events_.front());
        events_.pop_front();
        const unsigned before = clears_;
        // The event has already left the queue, so a changed clears_ is what tells that clear()
        // dropped it.
        if (changed_.wait_for(lock, event.delay, [&] { return ending_ || clears_ != before; })) continue;

        running_ = true;
        lock.unlock();
        event.run();
        lock.lock();
        running_ = false;
        changed_.notify_all();
    }
}

}  // namespace standin
