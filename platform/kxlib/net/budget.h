#pragma once
// How much of this machine strangers may use beside their connections (connection.h). Each thing has one budget for the
// whole process, and every way in asks here. Whoever would exceed it waits shortly and is then refused; the work of
// others goes on. Any thread may call.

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

// ---- Documents that come in without a login. Failed ones are kept until somebody deletes or releases them.

// How many bytes a document may have from this sender, who is named as in KXJOB::source. 0: with as many failed ones as
// he has, none is taken.
std::uint64_t KXLargestDocumentFrom(const std::string& source);
// The document of that job has arrived whole from such a sender, and the job moves on. Those of one host go one after
// the other, and once many of its documents have failed, each waits until the one before was looked at: a flood gets in
// no faster than it fails. False after logging: it is refused, and the job is gone.
bool KXMoveDocumentOn(unsigned job_id);
inline constexpr const char* failed_documents_take_too_much =
    "Together with failed ones from there it would take too much. Delete or release those first";

// ---- Mails about them, and the log.

bool mayMailOfStrangersJob();
constexpr std::size_t largest_log = 100 << 20;     // bytes of the file; then its older half goes
constexpr std::size_t largest_backlog = 16 << 20;  // bytes of the latest messages in memory
// Messages that belong to no job, of each place in the program that logs.
struct LOGPACE : PACE {
    LOGPACE() : PACE(1000, 36000) {}
};
