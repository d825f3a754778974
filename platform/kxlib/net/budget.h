#pragma once
// How much of this machine strangers may use. Each thing has one budget for the whole process, and every way in asks
// here. Whoever would exceed it waits shortly and is then refused; the work of others goes on. Any thread may call.

#include <chrono>
#include <cstddef>
#include <memory>
#include <string>

struct KXPEER;

// So much at once, and then so much an hour. Used by one thread at a time.
class PACE {
public:
    PACE(double at_once, double an_hour) : at_once_(at_once), an_hour_(an_hour), left_(at_once) {}
    bool take();  // false: nothing is left for now
    bool empty() const { return now() < 1; }
    bool full() const { return now() >= at_once_; }

private:
    using CLOCK = std::chrono::steady_clock;
    double now() const;
    double at_once_, an_hour_, left_;  // `left_` at the time `counted_`
    CLOCK::time_point counted_ = CLOCK::now();
};

// ---- Connections. The ceiling for all listeners lies well below the limit of descriptors, so that jobs can still open
// their files, and neither one address nor one of its programs can take all places.

class ADMISSION;  // a connection's place, which is free again when the last owner lets go

// For a connection that was accepted on that port. Null: there is no place, and the connection has been reset.
std::shared_ptr<ADMISSION> admitConnection(KXPEER& peer, unsigned port);

// ---- Memory of requests that arrive or are worked on, and of answers that nobody has read yet.

// What one connection holds of it. A little is free, so small requests go on while others have used up the budget.
class REQUESTMEMORY {
public:
    explicit REQUESTMEMORY(std::string address) : address_(std::move(address)) {}
    REQUESTMEMORY(const REQUESTMEMORY&) = delete;
    ~REQUESTMEMORY() { release(); }

    bool take(std::size_t bytes);  // so many more; false: no room came within five seconds
    void release();                // all of it

private:
    const std::string address_;
    std::size_t held_ = 0, counted_ = 0;
};

// ---- Passwords.

// False: there were too many wrong ones for that account from that address, and none is tried for now.
bool mayTryPassword(const std::string& address, const std::string& account);
void countWrongPassword(const std::string& address, const std::string& account);

// ---- What jobs that came without a login leave behind, and the log.

bool mayMailOfStrangersJob();
constexpr std::size_t most_failed_jobs = 200;      // that are kept; then the oldest of the busiest sender goes
constexpr double most_failed_share = 0.05;         // of the spool's disk that their files may take
constexpr std::size_t largest_log = 100 << 20;     // bytes of the file; then its older half goes
constexpr std::size_t largest_backlog = 16 << 20;  // bytes of the latest messages in memory
// Messages that belong to no job, of each place in the program that logs.
struct LOGPACE : PACE {
    LOGPACE() : PACE(1000, 36000) {}
};
