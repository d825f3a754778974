#pragma once
// How much of this machine strangers may use beside their connections (connection.h). Each thing has one budget for the
// whole process, and every way in asks here. A sender is the address of a connection (KXSenderOf), never what he says
// of himself. Whoever would exceed a budget waits shortly and is then refused; the work of others goes on. Any thread
// may call.

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <string>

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

// ---- Passwords.

// False: there were too many wrong ones for that account from that address, and none is tried for now.
bool mayTryPassword(const std::string& address, const std::string& account);
void countWrongPassword(const std::string& address, const std::string& account);

// ---- Documents that come in without a login.
//
// What counts is on its way, waits until the server knows its kind, or has failed and is kept until somebody deletes or
// releases it.
// 1. All of it takes half of the spool's disk at most. A sender may have as much of that as is still free, so one alone
//    gets a quarter of the disk, and there is room for the next one however many send.
// 2. Failed documents slow their sender down, but never shut him out. From the 50th on, his next one moves on when the
//    ones before have been looked at. Once he has as many as are still free of 400, it also waits a second for each 40
//    that there are.
// 3. Nothing that was accepted goes for a budget.

// One document or file while it arrives. It counts until this goes, and by then the queue knows it.
class KXARRIVAL {
public:
    enum KIND {
        DOCUMENT,
        FILE_FOR_NO_JOB  // in the print directory, where rule 1 holds for an eighth of the disk
    };
    // An empty address: somebody has logged in, and there only has to be room on the disk.
    explicit KXARRIVAL(const std::string& address, KIND kind = DOCUMENT);
    KXARRIVAL(const KXARRIVAL&) = delete;
    ~KXARRIVAL();

    // Before each piece is written, and before the first one with no bytes and the size of all, where that is known.
    // False after logging: it is refused.
    bool take(std::uint64_t bytes, std::uint64_t still_to_come = 0);
    // The document is whole, and its job moves on. False after logging: it is refused, and the job is gone.
    bool moveOn(unsigned job_id);

private:
    template <class Try> bool waitFor(Try tries) const;
    friend struct SENDERS;
    const std::string address_, sender_;
    const KIND kind_;
    std::uint64_t taken_ = 0, bytes_ = 0;  // what has come, and what is counted: an eighth more
    bool is_counted_ = false;
};

// Whether a hot folder may take its next file. Only its own failed documents count, by rule 2, and the file stays where
// it is meanwhile. `source`: KXJOB::source of its jobs.
bool KXMayTakeFromFolder(const std::string& source);

// What KXARRIVAL::moveOn ends with: the document of that job has arrived whole, and the job moves on, unless it was
// cancelled meanwhile. False: it can't.
bool KXMoveDocumentOn(unsigned job_id);

// ---- Mails about them, and the log.

bool mayMailOfStrangersJob();
constexpr std::size_t largest_log = 100 << 20;     // bytes of the file; then its older half goes
constexpr std::size_t largest_backlog = 16 << 20;  // bytes of the latest messages in memory
// Messages that belong to no job, of each place in the program that logs.
struct LOGPACE : PACE {
    LOGPACE() : PACE(1000, 36000) {}
};
