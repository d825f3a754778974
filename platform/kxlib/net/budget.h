#pragma once
// How much of this machine strangers may use beside their connections (connection.h). Each thing has one budget for the
// whole process, and every way in asks here. A sender is the address of a connection (KXSenderOf), never what he says
// of himself. Whoever would exceed a budget waits shortly and is then refused; the work of others goes on. Any thread
// may call.

#include <algorithm>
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

// What somebody has of a thing that all share, what all of his network have (KXNetworkOf), and what everybody has.
struct KXSHARE {
    std::uint64_t own = 0, network = 0, all = 0;

    // However many send, there is room for the next one: a sender gets `part` times what he leaves free, and his
    // network twice that and once more. So with 1, half of `most` goes to one sender and three quarters to one network.
    bool mayGrowBy(std::uint64_t more, std::uint64_t most, unsigned part = 1) const
    {
        const std::uint64_t free = most - std::min(most, all + more);
        return own + more <= part * free && network + more <= (2 * part + 1) * free;
    }
};

// ---- Passwords.

// False: there were too many wrong ones for that account from that address, and none is tried for now.
bool mayTryPassword(const std::string& address, const std::string& account);
void countWrongPassword(const std::string& address, const std::string& account);

// ---- Documents that come in without a login.
//
// 1. A sender's share of the spool's disk is asked for only while such documents take more than half of what other
//    files leave there, and never for a small document of somebody who has next to nothing there. Who is refused hears
//    it within seconds. Finished jobs and drawn pages count as free room, since they go for others. The bytes that came
//    count from their arrival until the document is printed or deleted, whatever has become of it since. An asset that
//    is done stays, with its drawn pages. Both count for further assets alone, or a large library would keep documents
//    out.
// 2. Failed documents slow their sender down, but never shut him out. From the 50th on, his next one moves on when the
//    ones before have been looked at, and from the 200th on some seconds after the last one has failed. A network of
//    which many computers have failed documents counts as one sender: they may be one.
// 3. Nothing that was accepted goes for a budget.

// One document or file while it arrives. It counts until this goes, and by then the queue knows it.
class KXARRIVAL {
public:
    enum KIND {
        DOCUMENT,
        ASSET,           // a document that is kept. Those that were kept before count for it, too
        FILE_FOR_NO_JOB  // in the print directory; all of them take an eighth of the disk at most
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
    bool isRefused() const { return refused_; }

private:
    bool count(std::uint64_t had, std::uint64_t to_come);
    bool refuse(const char* why);
    friend struct SENDERS;
    const std::string address_, sender_, network_;
    const KIND kind_;  // an asset is a document, too
    const bool is_asset_;
    std::uint64_t taken_ = 0, bytes_ = 0;  // what has come, and what is counted: up to an eighth more
    bool is_counted_ = false, moved_on_ = false, refused_ = false;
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
