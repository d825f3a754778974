/*
 * Limits what senders and their networks may use up: password attempts, disk space for what they
 * send, and places in the queues after many failures. A KXARRIVAL stands for one transfer. Its
 * `take` is called as bytes come in and checks them against the other arrivals and the queued
 * documents, and `moveOn` then hands the finished document to the queues, at a slower pace if many
 * from there have failed. When the arrival ends, its bytes pass from the list of arrivals to the
 * sums of the queues. Arrivals and sums share the lock in `senders`, while an arrival without an
 * address is free of the limits by sender.
 */
#include "kxlib/net/budget.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/finished_jobs.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/machine.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <array>
#include <ctime>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <unordered_set>
#include <utility>
#include <vector>

namespace {

using CLOCK = std::chrono::steady_clock;

// Attempts left for a pair of sender or network and account. A wrong password counts in both maps,
// so changing the address within a network doesn't bring a fresh start.
struct PASSWORDS {
    using WRONG = std::map<std::pair<std::string, std::string>, PACE>;  // by account
    std::mutex mutex;
    WRONG of_sender, of_network;
};
PASSWORDS& passwords = *new PASSWORDS;
// 360 an hour gives back one attempt every 10 seconds. For a network both numbers are multiplied
// by 5: 100 at once and 1800 an hour.
constexpr double wrong_passwords_at_once = 20, wrong_passwords_an_hour = 360;
constexpr double senders_of_a_network = 5;  // that may try as many

}  // namespace

double PACE::now() const
{
    // What is left grows with the time since `counted_`, up to `at_once_`. With 0 left and 360 an
    // hour, 30 seconds give 3. The steady clock keeps changes of the system time out of this.
    const std::chrono::duration<double, std::ratio<3600>> hours = CLOCK::now() - counted_;
    return std::min(at_once_, left_ + hours.count() * an_hour_);
}

bool PACE::take()
{
    // `now` reckons from the old `counted_`, so it must run before that is set, or the time gone
    // by would be lost. A refused call takes nothing and keeps the fraction: 0.4 stays 0.4 and
    // grows on from there.
    left_ = now();
    counted_ = CLOCK::now();
    if (left_ < 1) return false;
    left_ -= 1;
    return true;
}

bool mayTryPassword(const std::string& address, const std::string& account)
{
    // Only looks and uses up no attempt; that is left to `countWrongPassword`.
    const std::lock_guard lock(passwords.mutex);
    const auto isEmpty = [&](PASSWORDS::WRONG& wrong, const std::string& whose) {
        // An entry that has filled up again says the same as no entry, so dropping it loses
        // nothing and keeps the map from growing with each address ever seen.
        std::erase_if(wrong, [](const auto& one) { return one.second.full(); });
        const auto found = wrong.find({whose, account});
        return found != wrong.end() && found->second.empty();
    };
    return !isEmpty(passwords.of_sender, KXSenderOf(address)) && !isEmpty(passwords.of_network, KXNetworkOf(address));
}

void countWrongPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    const auto count = [&](PASSWORDS::WRONG& wrong, const std::string& whose, double senders) {
        // `try_emplace` leaves an entry that exists as it is, so the full budget is given only to
        // a new one. The result of `take` doesn't matter here, as an empty budget simply stays
        // below 1.
        wrong.try_emplace({whose, account}, senders * wrong_passwords_at_once, senders * wrong_passwords_an_hour)
            .first->second.take();
    };
    count(passwords.of_sender, KXSenderOf(address), 1);
    count(passwords.of_network, KXNetworkOf(address), senders_of_a_network);
}

namespace {

// Up to 49 failures change nothing. From 50 on, the next document must wait until no other of the
// sender's is still to be looked at. From 200 on, 5 seconds must also have passed since the last
// failure: with `last` at 1000, the next may go at 1005.
struct FAILED {  // a sender's documents
    std::size_t count = 0;
    std::int64_t last = 0;  // time of the last failure

    void add(const KXJOB& job)
    {
        ++count;
        last = std::max(last, job.submit_time + job.process_time);
    }

    // `waits`: one of his documents is still to be looked at.
    bool mayNextMoveOn(bool waits) const
    {
        constexpr std::size_t always_free = 50, most_at_once = 200;
        constexpr std::int64_t pause = 5;  // seconds
        if (count < always_free) return true;
        return !waits && (count < most_at_once || std::time(nullptr) >= last + pause);
    }
};

// A page that fails after it was imaged isn't its sender's fault.
bool failedAsDocument(const KXJOB& job)
{
    return job.queue == QUEUE_SPOOL || job.queue == QUEUE_AUTODETECT || job.queue == QUEUE_IMAGE;
}

// By the second rule.
bool mayNextMoveOn(const std::string& sender, const std::string& network)
{
    constexpr std::size_t most_computers = 16;  // of a network that each count by themselves
    std::vector<std::shared_ptr<const KXJOB>> jobs = KXJobGetFailedJobs();
    std::erase_if(jobs, [](const auto& job) { return !failedAsDocument(*job) || job->sender.empty(); });
    std::set<std::string> computers;
    // If more than 16 computers of a network have failed documents, the network counts as one
    // sender. 17 computers with 3 failures each then make 51 and are slowed down, while 16 with 3
    // each are all below 50.
    for (const auto& job : jobs)
        if (KXNetworkOf(job->sender) == network) computers.insert(KXSenderOf(job->sender));
    const auto isOwn = [&](const KXJOB& job) {
        return computers.size() > most_computers ? KXNetworkOf(job.sender) == network
                                                 : KXSenderOf(job.sender) == sender;
    };
    FAILED failed;
    for (const auto& job : jobs)
        if (isOwn(*job)) failed.add(*job);
    const auto waits = [&](const auto& job) {
        // A job that is active in the spool queue is still coming in. If it counted as waiting,
        // two documents arriving together would hold each other up.
        const bool is_arriving = job->queue == QUEUE_SPOOL && job->status == JOBSTATUS_ACTIVE;
        return !is_arriving && job->status <= JOBSTATUS_WAITING && !job->sender.empty() && isOwn(*job) &&
               !KXJobLacksPrinter(*job);
    };
    return failed.mayNextMoveOn(std::ranges::any_of(KXJobGetGenericQueue(QUEUE_SPOOL), waits) ||
                                std::ranges::any_of(KXJobGetGenericQueue(QUEUE_AUTODETECT), waits));
}

// Who waits keeps his connection and its thread meanwhile, so a crowd is refused at once.
class WAITING {
public:
    WAITING(const std::string& sender, const std::string& network) : sender_(sender), network_(network)
    {
        constexpr std::uint64_t most = 400;  // half of them for one sender
        const std::lock_guard lock(mutex_);
        // The shares are taken before this one is added. It is added even if it isn't allowed, so
        // the destructor can take out one entry in either case.
        is_allowed_ = KXSHARE{senders_.count(sender), networks_.count(network), senders_.size()}.mayGrowBy(1, most);
        senders_.insert(sender);
        networks_.insert(network);
    }
    // A copy would take the same entry out a second time.
    WAITING(const WAITING&) = delete;
    ~WAITING()
    {
        const std::lock_guard lock(mutex_);
        // Erasing by iterator removes one entry. Erasing by value would remove those of all others
        // who wait under the same sender.
        senders_.erase(senders_.find(sender_));
        networks_.erase(networks_.find(network_));
    }
    bool isAllowed() const { return is_allowed_; }

private:
    static inline std::mutex& mutex_ = *new std::mutex;
    static inline std::multiset<std::string>&senders_ = *new std::multiset<std::string>,
                  &networks_ = *new std::multiset<std::string>;
    const std::string sender_, network_;
    bool is_allowed_ = false;
};

// What the documents in the queues have brought; with assets that are done, also what was made of them.
class QUEUED {
public:
    explicit QUEUED(bool with_assets) : with_assets_(with_assets) {}

    // However many jobs wait, looking through them takes a twentieth of the time at most. What has come since is added.
    void update()
    {
        // The pause is 20 times as long as the look took: after 50 ms of looking, the sums stand
        // for a second. Until then the old sums count, together with what `add` has put on top.
        const CLOCK::time_point begin = CLOCK::now();
        if (begin < next_look_) return;
        of_sender_.clear();
        of_network_.clear();
        all_ = pages_ = 0;
        const bool pages_give_way = KXHasDiskOfPages(KXGetVariables()->spool_dir);
        std::unordered_set<unsigned> documents;  // whose pages are jobs of their own
        for (const KXQUEUE queue : {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX,
                                    QUEUE_PRINT, QUEUE_ASSET})
            for (const auto& job : KXJobGetGenericQueue(queue)) {
                // A finished asset counts with its pages for its sender only if `with_assets_` is
                // set. Otherwise its pages may be among those that give way, and the asset itself
                // is left out below.
                const bool is_asset = job->status == JOBSTATUS_AVAILABLE, pages_stay = is_asset && with_assets_;
                if (!pages_stay && pages_give_way && !job->output_pages.empty() && canBeImagedAgain(*job))
                    pages_ += job->size;
                if (job->sent_size == 0 || (is_asset && !with_assets_)) continue;
                // Jobs for the pages of one document each carry its `sent_size`, so only the first
                // one found counts it: three pages of a 10 MB document add 10 MB, not 30.
                const std::uint64_t came = documents.insert(job->document).second ? job->sent_size : 0;
                add(KXSenderOf(job->sender), KXNetworkOf(job->sender), came + (pages_stay ? job->size : 0));
            }
        // The pages of a sheet have left these queues.
        for (const auto& sheet : KXJobGetGenericQueue(QUEUE_PRINT))
            for (const RIPJOBPAGE& entry : sheet->output_pages) {
                const bool is_page = (entry.type == PAGE_NEST || entry.type == PAGE_DUPLEX) && entry.files.empty();
                const auto page = is_page ? KXJobFindByJobIDReadonly(entry.page_number) : nullptr;
                // `documents` still holds what the first loop has found, so a document with some
                // pages on a sheet and others in a queue isn't counted twice.
                if (page && documents.insert(page->document).second)
                    add(KXSenderOf(page->sender), KXNetworkOf(page->sender), page->sent_size);
            }
        const CLOCK::time_point end = CLOCK::now();
        next_look_ = end + 20 * (end - begin);
    }
    void add(const std::string& sender, const std::string& network, std::uint64_t bytes)
    {
        // The three sums must grow together, since `shareOf` hands them out as parts of one whole.
        // The next full look starts them from zero again.
        of_sender_[sender] += bytes;
        of_network_[network] += bytes;
        all_ += bytes;
    }
    KXSHARE shareOf(const std::string& sender, const std::string& network) const
    {
        const auto bytesOf = [](const auto& sums, const std::string& whose) {
            const auto found = sums.find(whose);
            return found == sums.end() ? 0 : found->second;
        };
        return {bytesOf(of_sender_, sender), bytesOf(of_network_, network), all_};
    }
    std::uint64_t pages() const { return pages_; }

private:
    const bool with_assets_;
    std::map<std::string, std::uint64_t> of_sender_, of_network_;
    std::uint64_t all_ = 0, pages_ = 0;  // `pages_`: what was made of them, and goes for others
    CLOCK::time_point next_look_;
};

}  // namespace

struct SENDERS {
    std::mutex mutex;
    // Not owned. An arrival enters itself in `count` and leaves in its destructor, both with the
    // lock held, so the pointers found under the lock are valid.
    std::vector<const KXARRIVAL*> arriving;
    // Two sets of sums, as finished assets weigh on new assets but not on documents that are to be
    // printed.
    QUEUED queued{false}, queued_with_assets{true};

    QUEUED& queuedFor(const KXARRIVAL& arrival) { return arrival.is_asset_ ? queued_with_assets : queued; }

    // With the lock held: what there is beside this arrival.
    KXSHARE shareBeside(const KXARRIVAL& arrival)
    {
        // Other kinds than documents don't stay in these queues, so for them only the arrivals of
        // the same kind count.
        KXSHARE share;
        if (arrival.kind_ == KXARRIVAL::DOCUMENT) {
            queuedFor(arrival).update();
            share = queuedFor(arrival).shareOf(arrival.sender_, arrival.network_);
        }
        for (const KXARRIVAL* const other : arriving) {
            // The arrival itself is left out because the caller adds its new size as a whole; its
            // earlier bytes would count twice.
            if (other == &arrival || other->kind_ != arrival.kind_) continue;
            share.all += other->bytes_;
            if (other->network_ == arrival.network_) share.network += other->bytes_;
            if (other->sender_ == arrival.sender_) share.own += other->bytes_;
        }
        return share;
    }

    // With the lock held, whether an arrival may have that size, of which so much isn't on the disk yet.
    bool mayHaveSize(const KXARRIVAL& arrival, std::uint64_t size, std::uint64_t to_come)
    {
        const SERVERVARIABLES& server = *KXGetVariables();
        const bool is_document = arrival.kind_ == KXARRIVAL::DOCUMENT;
        const std::string& directory = is_document ? server.spool_dir : server.print_dir;
        const KXSHARE share = shareBeside(arrival);
        if (!is_document) return share.mayGrowBy(size, static_cast<std::uint64_t>(GetTotalDiskSpace(directory)) / 8);

        // The base is what documents and pages occupy now plus what is still free for them, so it
        // doesn't shrink as documents arrive. `to_come` is part of `size`, which keeps the
        // subtraction from going below zero.
        const std::uint64_t documents = share.all + size, on_disk = documents - to_come + queuedFor(arrival).pages(),
                            eighth = (on_disk + freeBesideFinishedJobs(directory, 2 * documents)) / 8;
        // Up to half of the base nobody's share is looked at. With a base of 80 GiB an eighth is
        // 10 GiB, so this holds up to 40 GiB, and the limits below are 50 and 60 GiB.
        if (documents <= 4 * eighth) return true;
        // Large documents share a further eighth. Small ones may use it up, so that a sender's letters still come in
        // behind his posters, and the next eighth is for those who have next to nothing there.
        const std::uint64_t small = std::min<std::uint64_t>(eighth / 12, 64 << 20);
        // The sender's whole amount has to be small here, not just this document. With an eighth
        // of 10 GiB, `small` is 64 MiB; with 600 MiB it is 50 MiB.
        if (share.own + size <= small) return share.mayGrowBy(size, 6 * eighth, 3);
        return size <= small ? documents <= 5 * eighth : share.mayGrowBy(size, 5 * eighth);
    }
};
static SENDERS& senders = *new SENDERS;  // never destroyed, as connections may end until the process is gone

// An asset is kept as a DOCUMENT with a mark, so that assets and documents weigh on each other
// while they arrive. The mark chooses the sums and the wording of a refusal.
KXARRIVAL::KXARRIVAL(const std::string& address, KIND kind)
    : address_(address), sender_(KXSenderOf(address)), network_(KXNetworkOf(address)),
      kind_(kind == ASSET ? DOCUMENT : kind), is_asset_(kind == ASSET)
{
}

KXARRIVAL::~KXARRIVAL()
{
    if (!is_counted_) return;
    const std::lock_guard lock(senders.mutex);
    // Leaving the list and joining the sums happen under one lock, so no other arrival sees a
    // moment in which these bytes count nowhere. An arrival that hasn't moved on just gives its
    // bytes back.
    std::erase(senders.arriving, this);
    if (!moved_on_) return;
    senders.queued.add(sender_, network_, bytes_);
    senders.queued_with_assets.add(sender_, network_, bytes_);
}

bool KXARRIVAL::refuse(const char* why)
{
    KXLOG(LOG_LEVEL_ERROR, "A %s from %s is refused. %s", kind_ == DOCUMENT ? "document" : "file", address_.c_str(),
          why);
    // The answer is always false, so that callers can return it directly.
    refused_ = true;
    return false;
}

bool KXARRIVAL::count(std::uint64_t had, std::uint64_t to_come)
{
    // `bytes_` is what has been granted, which may be ahead of `taken_`. While the transfer stays
    // within it, neither the lock nor a look at the queues is needed.
    if (address_.empty() || (is_counted_ && taken_ <= bytes_)) return true;
    // A document that has just been printed may still be counted.
    constexpr std::chrono::milliseconds patience{2000}, between_looks{100};
    const auto end = CLOCK::now() + patience;
    do {
        const std::lock_guard lock(senders.mutex);
        // `continue` goes to the loop's condition and ends the lock's scope on the way, so others
        // can get in during the sleep.
        if (!senders.mayHaveSize(*this, had + to_come, to_come)) continue;
        // Entered once only, or other arrivals would count these bytes several times.
        if (!std::exchange(is_counted_, true)) senders.arriving.push_back(this);
        // Grants an eighth of the earlier bytes in advance, so checks become rarer as a transfer
        // grows. With 80 MB before and 1 MB now, 91 MB are granted, and the next check comes when
        // more than that has been taken.
        bytes_ = taken_ + had / 8;
        return true;
    } while (CLOCK::now() < end && !KX_sleepCancelAllowed(between_looks, threadpoolOwnAbortFlag()));
    return false;
}

bool KXARRIVAL::take(std::uint64_t bytes, std::uint64_t still_to_come)
{
    // `had` is the amount before this piece. The larger of the piece and `still_to_come` is then
    // checked, so a document that announces its size can be refused before all of it has come.
    const std::uint64_t had = std::exchange(taken_, taken_ + bytes);
    if (!count(had, std::max(bytes, still_to_come)))
        return refuse(is_asset_ ? "Together with the other assets and documents from there it would take too much of "
                                  "the disk. Delete some of them first"
                      : kind_ == DOCUMENT
                          ? "Together with what is still to be printed or has failed from there it would take too "
                            "much of the disk. Print or delete some of it first"
                          : "Its sender has too many files here that belong to no job");
    const SERVERVARIABLES& server = *KXGetVariables();
    const std::string& directory = kind_ == DOCUMENT ? server.spool_dir : server.print_dir;
    if (KXRoomToReceive(directory, bytes, still_to_come)) return true;
    // A directory that can't be written to is told apart from a full disk, so the log names the
    // real reason.
    if (const std::string why = KXWhyNotWritable(directory); !why.empty()) KXLOG(LOG_LEVEL_ERROR, "%s", why.c_str());
    else KXLOG(LOG_LEVEL_ERROR, "No room on the disk for what comes from %s", address_.c_str());
    refused_ = true;
    return false;
}

bool KXARRIVAL::moveOn(unsigned job_id)
{
    // Without an address there is no sender to slow down. `moved_on_` stays false, which changes
    // nothing, as such an arrival is never counted.
    if (address_.empty()) return KXMoveDocumentOn(job_id);
    constexpr std::chrono::milliseconds patience = std::chrono::seconds(10), between_looks{100};
    static std::array<std::mutex, 64> turns;  // senders may share one
    const auto end = CLOCK::now() + deviceTime(patience);
    for (std::optional<WAITING> wait;;) {
        // Looking and moving on must be one step for a sender. Otherwise two of his documents
        // could both find nothing waiting and go on together.
        std::unique_lock turn(turns[StringHash(sender_) % turns.size()]);
        if (mayNextMoveOn(sender_, network_)) {
            // Must be set before the job moves on, as the sums of the queues leave out jobs whose
            // `sent_size` is 0.
            KXJobUpdate(job_id, [&](KXJOB& job) { job.sent_size = taken_; });
            return moved_on_ = KXMoveDocumentOn(job_id);
        }
        // Released before the sleep, as other senders may share this lock.
        turn.unlock();
        // Made at the first wait and kept through the rounds, so one connection counts once. It
        // goes when the function returns.
        if (!wait) wait.emplace(sender_, network_);
        if (wait->isAllowed() && CLOCK::now() < end && !KX_sleepCancelAllowed(between_looks, threadpoolOwnAbortFlag()))
            continue;
        KXJobRemove(job_id);
        return refuse("Too many from there have failed. The next ones come in slowly");
    }
}

bool KXMayTakeFromFolder(const std::string& source)
{
    // For jobs without a sender, which are counted by their source instead. As false is passed for
    // `waits`, nothing is held back below 200 failures; from there on the pause of 5 seconds
    // applies.
    FAILED failed;
    for (const auto& job : KXJobGetFailedJobs())
        if (job->sender.empty() && job->source == source && failedAsDocument(*job)) failed.add(*job);
    return failed.mayNextMoveOn(false);
}

bool KXMoveDocumentOn(unsigned job_id)
{
    // A job that no longer exists needs no clearing up and counts as moved on. Only one that
    // couldn't be pushed and is still there is removed and reported as false.
    if (KXJobPushNextQueue(job_id) == 0 || !KXJobFindByJobIDReadonly(job_id)) return true;
    KXJobRemove(job_id);
    return false;
}

bool mayMailOfStrangersJob()
{
    static std::mutex mutex;
    // One budget for all strangers together: 300 mails at once, and a new one every 12 seconds.
    // Asking uses one up, so call this only when a mail is about to be sent. PACE has no lock of
    // its own, hence the mutex.
    static PACE mails(300, 300);
    const std::lock_guard lock(mutex);
    return mails.take();
}
