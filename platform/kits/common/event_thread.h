#pragma once

#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

namespace standin {

// The thread from which a stand-in calls back. Any thread may call it, an event too; events run without a lock.
class EVENTTHREAD {
public:
    ~EVENTTHREAD();

    // Events run in the order of posting, each that long after the one before it has ended.
    void post(std::chrono::milliseconds delay, std::function<void()> event);

    // Drops the events that wait, and those that the running one still posts. Unless an event calls it, it returns
    // when none runs any more. Events may be posted again afterwards.
    void clear();

private:
    struct EVENT {
        std::chrono::milliseconds delay;
        std::function<void()> run;
    };
    void loop();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<EVENT> events_;
    unsigned clears_ = 0;
    unsigned clearing_ = 0;  // threads that wait for the running event
    bool running_ = false;
    bool ending_ = false;
    std::thread thread_;
};

}  // namespace standin
