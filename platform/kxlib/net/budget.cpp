#include "kxlib/net/budget.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/machine.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <ctime>
#include <map>
#include <mutex>
#include <optional>
#include <utility>
#include <vector>

namespace {

using CLOCK = std::chrono::steady_clock;

struct PASSWORDS {
    std::mutex mutex;
    std::map<std::pair<std::string, std::string>, PACE> wrong;  // by sender and account
};
PASSWORDS& passwords = *new PASSWORDS;
constexpr double wrong_passwords_at_once = 20, wrong_passwords_an_hour = 360;

}  // namespace

double PACE::now() const
{
    const std::chrono::duration<double, std::ratio<3600>> hours = CLOCK::now() - counted_;
    return std::min(at_once_, left_ + hours.count() * an_hour_);
}

bool PACE::take()
{
    left_ = now();
    counted_ = CLOCK::now();
    if (left_ < 1) return false;
    left_ -= 1;
    return true;
}

bool mayTryPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    std::erase_if(passwords.wrong, [](const auto& one) { return one.second.full(); });
    const auto wrong = passwords.wrong.find({KXSenderOf(address), account});
    return wrong == passwords.wrong.end() || !wrong->second.empty();
}

void countWrongPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    passwords.wrong.try_emplace({KXSenderOf(address), account}, wrong_passwords_at_once, wrong_passwords_an_hour)
        .first->second.take();
}

namespace {

// What counts of one sender, and of all with him.
struct HELD {
    std::uint64_t own_bytes = 0, all_bytes = 0;
    std::int64_t own_failed = 0, all_failed = 0;
    std::int64_t last_failure = 0;  // of his own
    bool waits = false;             // one of his documents is still to be looked at

    void add(bool is_own, std::uint64_t bytes)
    {
        all_bytes += bytes;
        if (is_own) own_bytes += bytes;
    }
    void addFailed(bool is_own, const KXJOB& job)
    {
        add(is_own, job.size);
        ++all_failed;
        if (!is_own) return;
        ++own_failed;
        last_failure = std::max(last_failure, job.submit_time + job.process_time);
    }

    // By the first rule, and with so many bytes more.
    bool fits(std::uint64_t more, std::uint64_t share) const { return own_bytes + all_bytes + 2 * more <= share; }

    // By the second rule.
    bool mayNextMoveOn() const
    {
        constexpr std::int64_t most = 400, always_free = 50, failed_a_second = 40;
        if (own_failed < always_free) return true;
        if (waits) return false;
        return own_failed < most - all_failed || std::time(nullptr) >= last_failure + all_failed / failed_a_second;
    }
};

// A page that fails after it was imaged isn't its sender's fault.
bool failedAsDocument(const KXJOB& job)
{
    return job.queue == QUEUE_SPOOL || job.queue == QUEUE_AUTODETECT || job.queue == QUEUE_IMAGE;
}

// Who waits keeps his connection and its thread meanwhile, so a crowd is refused at once.
class WAITING {
public:
    WAITING() : place_(number_++) {}
    WAITING(const WAITING&) = delete;
    ~WAITING() { --number_; }
    bool isAllowed() const { return place_ < most; }

private:
    static constexpr int most = 200;
    static inline std::atomic<int> number_ = 0;
    const int place_;
};

constexpr std::chrono::milliseconds patience = std::chrono::seconds(10), between_looks{100};

}  // namespace

struct SENDERS {
    std::mutex mutex;
    std::vector<const KXARRIVAL*> arriving;

    // With the lock held. Documents that have moved on are counted in the queue.
    HELD heldBy(const KXARRIVAL& arrival) const
    {
        HELD held;
        for (const KXARRIVAL* const other : arriving)
            if (other->kind_ == arrival.kind_) held.add(other->sender_ == arrival.sender_, other->bytes_);
        if (arrival.kind_ == KXARRIVAL::FILE_FOR_NO_JOB) return held;
        const auto isOwn = [&](const KXJOB& job) { return KXSenderOf(job.sender) == arrival.sender_; };
        for (const KXQUEUE queue : {QUEUE_SPOOL, QUEUE_AUTODETECT})
            for (const auto& job : KXJobGetGenericQueue(queue)) {
                const bool is_arriving = queue == QUEUE_SPOOL && job->status == JOBSTATUS_ACTIVE;
                if (is_arriving || job->status > JOBSTATUS_WAITING || job->sender.empty()) continue;
                held.add(isOwn(*job), job->size);
                held.waits = held.waits || isOwn(*job);
            }
        for (const auto& job : KXJobGetFailedJobs())
            if (failedAsDocument(*job) && !job->sender.empty()) held.addFailed(isOwn(*job), *job);
        return held;
    }

    // Why the next bytes can't be taken now; empty: they are counted.
    const char* count(KXARRIVAL& arrival, std::uint64_t bytes, std::uint64_t still_to_come)
    {
        const bool is_document = arrival.kind_ == KXARRIVAL::DOCUMENT;
        const SERVERVARIABLES& server = *KXGetVariables();
        const auto disk =
            static_cast<std::uint64_t>(GetTotalDiskSpace(is_document ? server.spool_dir : server.print_dir));
        const std::lock_guard lock(mutex);
        if (!heldBy(arrival).fits(std::max(bytes, still_to_come), disk / (is_document ? 2 : 8)))
            return is_document
                       ? "Together with failed ones from there it would take too much. Delete or release those first"
                       : "Its sender has too many files here that belong to no job";
        if (!arrival.is_counted_) arriving.push_back(&arrival);
        arrival.is_counted_ = true;
        arrival.bytes_ += bytes;
        return "";
    }

    bool mayNextMoveOn(const KXARRIVAL& arrival)
    {
        const std::lock_guard lock(mutex);
        return heldBy(arrival).mayNextMoveOn();
    }
};
static SENDERS& senders = *new SENDERS;  // never destroyed, as connections may end until the process is gone

KXARRIVAL::KXARRIVAL(const std::string& address, KIND kind)
    : address_(address), sender_(KXSenderOf(address)), kind_(kind)
{
}

KXARRIVAL::~KXARRIVAL()
{
    if (!is_counted_) return;
    const std::lock_guard lock(senders.mutex);
    std::erase(senders.arriving, this);
}

// `tries` gives the reason why it must wait, or an empty text. False after logging: it is refused.
template <class Try> bool KXARRIVAL::waitFor(Try tries) const
{
    const auto end = CLOCK::now() + patience;
    std::optional<WAITING> wait;
    for (std::string why_not; !(why_not = tries()).empty();) {
        if (!wait) wait.emplace();
        if (wait->isAllowed() && CLOCK::now() < end && !KX_sleepCancelAllowed(between_looks, threadpoolOwnAbortFlag()))
            continue;
        KXLOG(LOG_LEVEL_ERROR, "A %s from %s is refused. %s", kind_ == DOCUMENT ? "document" : "file", address_.c_str(),
              why_not.c_str());
        return false;
    }
    return true;
}

bool KXARRIVAL::take(std::uint64_t bytes, std::uint64_t still_to_come)
{
    const std::uint64_t had = std::exchange(taken_, taken_ + bytes);
    if (!address_.empty() && (!is_counted_ || taken_ > bytes_) &&
        !waitFor([&] { return senders.count(*this, std::max(taken_ - bytes_, had / 8), still_to_come); }))
        return false;
    const SERVERVARIABLES& server = *KXGetVariables();
    const std::string& directory = kind_ == DOCUMENT ? server.spool_dir : server.print_dir;
    if (KXRoomToReceive(directory, bytes, still_to_come)) return true;
    if (const std::string why = KXWhyNotWritable(directory); !why.empty()) KXLOG(LOG_LEVEL_ERROR, "%s", why.c_str());
    else KXLOG(LOG_LEVEL_ERROR, "No room on the disk for what comes from %s", address_.c_str());
    return false;
}

bool KXARRIVAL::moveOn(unsigned job_id)
{
    if (address_.empty()) return KXMoveDocumentOn(job_id);
    static std::array<std::mutex, 64> turns;  // senders may share one
    bool moved = false;
    const bool may_move = waitFor([&] {
        const std::lock_guard turn(turns[StringHash(sender_) % turns.size()]);
        if (!senders.mayNextMoveOn(*this)) return "Too many from there have failed. The next ones come in slowly";
        moved = KXMoveDocumentOn(job_id);
        return "";
    });
    if (!may_move) KXJobRemove(job_id);
    return moved;
}

bool KXMayTakeFromFolder(const std::string& source)
{
    HELD held;
    for (const auto& job : KXJobGetFailedJobs())
        if (job->sender.empty() && job->source == source && failedAsDocument(*job)) held.addFailed(true, *job);
    return held.mayNextMoveOn();
}

bool KXMoveDocumentOn(unsigned job_id)
{
    if (KXJobPushNextQueue(job_id) == 0 || !KXJobFindByJobIDReadonly(job_id)) return true;
    KXJobRemove(job_id);
    return false;
}

bool mayMailOfStrangersJob()
{
    static std::mutex mutex;
    static PACE mails(300, 300);
    const std::lock_guard lock(mutex);
    return mails.take();
}
