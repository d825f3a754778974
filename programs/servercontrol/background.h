#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

namespace manager {

// A thread that does what it is given, one after the other. Its end waits for all of it. Qt has a class for that, but
// its locks are unknown to the thread sanitizer.
class BACKGROUND {
public:
    ~BACKGROUND() { waitForDone(); }

    void start(std::function<void()> work)
    {
        const std::lock_guard lock(mutex_);
        waiting_.push_back(std::move(work));
        changed_.notify_all();
    }

    void waitForDone()
    {
        std::unique_lock lock(mutex_);
        changed_.wait(lock, [this] { return waiting_.empty(); });
    }

private:
    void run(std::stop_token stop)
    {
        std::unique_lock lock(mutex_);
        while (changed_.wait(lock, stop, [this] { return !waiting_.empty(); })) {
            const std::function<void()>& work = waiting_.front();
            lock.unlock();
            work();
            lock.lock();
            waiting_.pop_front();
            changed_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable_any changed_;
    std::deque<std::function<void()>> waiting_;  // the first is in work
    std::jthread thread_{[this](std::stop_token stop) { run(stop); }};
};

}  // namespace manager
