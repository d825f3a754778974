#pragma once
// Visits remote sources of one kind, each at its own interval and whenever a client asks for it. One task decides what
// is due, a task of its own runs each poll. Requests that wait while polling is locked stay in the list.

#include "kxlib/threads/pool.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <list>
#include <mutex>
#include <string>
#include <vector>

struct POLLEDSOURCE {
    int id = 0;
    std::string name;
    std::int64_t last_poll = 0;  // 0 = never, which makes it due
    unsigned interval = 60;
    bool extra_polls = false;  // two manual polls with each automatic one
};

inline unsigned pollInterval(unsigned stored) { return stored ? stored : 60; }     // seconds
bool isPollDue(std::int64_t last_poll, unsigned stored_interval, unsigned flags);  // a manual one always is

class POLLER {
public:
    struct KIND {
        const char* queue;  // of its requests, in the log
        const char* source;
        bool one_at_a_time;                      // whatever the source; else one at a time for each
        std::vector<POLLEDSOURCE> (*sources)();  // those that are to be polled
        void (*poll)(int id, unsigned flags);    // POLL_
    };
    explicit POLLER(const KIND& kind) : kind_(kind) {}

    int start();  // 0, or -1: no thread is to be had
    // Has the source polled soon. A fourth request of the same kind for it is dropped.
    void addRequest(int id, unsigned flags);  // POLL_
    // the sources have changed, or a stop has begun
    void look()
    {
        look_ = true;
        changed_.post();
    }

    void lock(int connection) { locked_by_ = connection; }  // for a client, which may go
    bool unlock(int connection = 0);                        // 0: whoever locked it. True: it was locked
    bool locked() const { return locked_by_ != 0; }

private:
    struct REQUEST {
        int id;
        unsigned flags;
        std::int64_t added;
        bool running = false;
    };
    bool enqueue(int id, unsigned flags);  // false: dropped
    void logRequests();
    std::chrono::seconds addAutomaticRequests();  // until the next one is due
    void startRequests();

    const KIND kind_;
    std::atomic<int> locked_by_ = 0;
    std::mutex mutex_;
    std::list<REQUEST> requests_;
    std::atomic<bool> look_ = true;
    KXEVENT changed_;
};
