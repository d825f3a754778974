#include "kxlib/net/budget.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/machine.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <mutex>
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

struct DOCUMENTS {
    std::int64_t number = 0;
    std::uint64_t bytes = 0;
    void add(std::uint64_t size)
    {
        ++number;
        bytes += size;
    }
};

// What counts of one sender, and of all with him.
struct HELD {
    DOCUMENTS own, all;
    std::int64_t busy_until = 0;  // when his latest one failed; now, while one is still to be looked at

    void add(bool is_own, std::uint64_t size, std::int64_t until)
    {
        all.add(size);
        if (!is_own) return;
        own.add(size);
        busy_until = std::max(busy_until, until);
    }

    // By the second rule. The seconds that the next document has to wait; 0: it may come in.
    std::int64_t pause() const
    {
        constexpr std::int64_t most = 400, always_free = 20, failed_a_second = 40;
        if (own.number < std::max(always_free, most - all.number)) return 0;
        return std::max<std::int64_t>(0, busy_until + all.number / failed_a_second - std::time(nullptr));
    }

    // By the first rule, and with so many bytes more.
    bool fits(std::uint64_t more, std::uint64_t share) const { return own.bytes + all.bytes + 2 * more <= share; }
};

// A page that fails after it was imaged isn't its sender's fault.
bool failedAsDocument(const KXJOB& job)
{
    return job.queue == QUEUE_SPOOL || job.queue == QUEUE_AUTODETECT || job.queue == QUEUE_IMAGE;
}

std::int64_t endOfStep(const KXJOB& job) { return job.submit_time + job.process_time; }

constexpr std::chrono::milliseconds patience = std::chrono::seconds(10), between_looks{500};

}  // namespace

struct SENDERS {
    std::mutex mutex;
    std::vector<const KXARRIVAL*> arriving;

    // With the lock held, as the next one. What the queue knows of is counted from there.
    HELD heldBy(const KXARRIVAL& arrival) const
    {
        HELD held;
        const std::int64_t now = std::time(nullptr);
        for (const KXARRIVAL* const other : arriving)
            if (other->kind_ == arrival.kind_) held.add(other->sender_ == arrival.sender_, other->bytes_, now);
        if (arrival.kind_ == KXARRIVAL::FILE_FOR_NO_JOB) return held;
        const auto add = [&](const KXJOB& job, std::int64_t until) {
            if (!job.sender.empty()) held.add(KXSenderOf(job.sender) == arrival.sender_, job.size, until);
        };
        for (const KXQUEUE queue : {QUEUE_SPOOL, QUEUE_AUTODETECT})
            for (const auto& job : KXJobGetGenericQueue(queue)) {
                const bool is_arriving = queue == QUEUE_SPOOL && job->status == JOBSTATUS_ACTIVE;
                if (!is_arriving && job->status <= JOBSTATUS_WAITING) add(*job, now);
            }
        for (const auto& job : KXJobGetFailedJobs())
            if (failedAsDocument(*job)) add(*job, endOfStep(*job));
        return held;
    }

    // Why the next bytes can't be taken now; empty: they are counted.
    std::string count(KXARRIVAL& arrival, std::uint64_t bytes, std::uint64_t still_to_come)
    {
        const bool is_document = arrival.kind_ == KXARRIVAL::DOCUMENT;
        const SERVERVARIABLES& server = *KXGetVariables();
        const auto disk =
            static_cast<std::uint64_t>(GetTotalDiskSpace(is_document ? server.spool_dir : server.print_dir));
        const std::lock_guard lock(mutex);
        const HELD held = heldBy(arrival);
        if (!held.fits(std::max(bytes, still_to_come), disk / (is_document ? 2 : 8)))
            return is_document
                       ? "Together with failed ones from there it would take too much. Delete or release those first"
                       : "Its sender has too many files here that belong to no job";
        if (const std::int64_t pause = is_document && !arrival.is_counted_ ? held.pause() : 0; pause > 0)
            return "Too many from there have failed or are still to be looked at. The next one can come in " +
                   std::to_string(pause) + " s";
        if (!arrival.is_counted_) arriving.push_back(&arrival);
        arrival.is_counted_ = true;
        arrival.bytes_ += bytes;
        return {};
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

bool KXARRIVAL::take(std::uint64_t bytes, std::uint64_t still_to_come)
{
    const char* const what = kind_ == DOCUMENT ? "document" : "file";
    const auto end = CLOCK::now() + patience;
    const std::uint64_t had = std::exchange(taken_, taken_ + bytes);
    while (!address_.empty() && (!is_counted_ || taken_ > bytes_)) {
        const std::string why_not = senders.count(*this, std::max(taken_ - bytes_, had / 8), still_to_come);
        if (why_not.empty()) break;
        if (CLOCK::now() < end && !KX_sleepCancelAllowed(between_looks, threadpoolOwnAbortFlag())) continue;
        KXLOG(LOG_LEVEL_ERROR, "A %s from %s is refused. %s", what, address_.c_str(), why_not.c_str());
        return false;
    }
    const SERVERVARIABLES& server = *KXGetVariables();
    if (KXRoomToReceive(kind_ == DOCUMENT ? server.spool_dir : server.print_dir, bytes, still_to_come)) return true;
    KXLOG(LOG_LEVEL_ERROR, "No room on the disk for a %s from %s", what, address_.c_str());
    return false;
}

bool KXMayTakeFromFolder(const std::string& source)
{
    HELD held;
    for (const auto& job : KXJobGetFailedJobs())
        if (job->sender.empty() && job->source == source && failedAsDocument(*job))
            held.add(true, job->size, endOfStep(*job));
    return held.pause() == 0;
}

bool KXMoveDocumentOn(unsigned job_id) { return KXJobPushNextQueue(job_id) == 0 || !KXJobFindByJobIDReadonly(job_id); }

bool mayMailOfStrangersJob()
{
    static std::mutex mutex;
    static PACE mails(300, 300);
    const std::lock_guard lock(mutex);
    return mails.take();
}
