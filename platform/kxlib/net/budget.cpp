#include "kxlib/net/budget.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <array>
#include <map>
#include <mutex>
#include <utility>

namespace {

using CLOCK = std::chrono::steady_clock;

struct PASSWORDS {
    std::mutex mutex;
    std::map<std::pair<std::string, std::string>, PACE> wrong;  // by address and account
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
    const auto wrong = passwords.wrong.find({address, account});
    return wrong == passwords.wrong.end() || !wrong->second.empty();
}

void countWrongPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    passwords.wrong.try_emplace({address, account}, wrong_passwords_at_once, wrong_passwords_an_hour)
        .first->second.take();
}

// Of "anna on desk" or "anna on desk: poster.pdf". Anybody may call himself anna.
static std::string hostOf(const std::string& source)
{
    const std::string sender = source.substr(0, source.find(": "));
    const std::size_t on = sender.rfind(" on ");
    return on == sender.npos ? sender : sender.substr(on + 4);
}

struct FAILEDJOBS {
    std::uint64_t jobs = 0, bytes = 0;
};

static std::map<std::string, FAILEDJOBS> failedJobsByHost()
{
    std::map<std::string, FAILEDJOBS> hosts;
    for (const auto& job : KXJobGetFailedJobs()) {
        FAILEDJOBS& failed = hosts[hostOf(job->source)];
        ++failed.jobs;
        failed.bytes += job->size;
    }
    return hosts;
}

std::uint64_t KXLargestDocumentFrom(const std::string& source)
{
    constexpr unsigned most_failed_jobs = 200, part_of_disk = 4;
    const std::string host = hostOf(source);
    const std::map<std::string, FAILEDJOBS> hosts = failedJobsByHost();
    const std::uint64_t most =
        static_cast<std::uint64_t>(GetTotalDiskSpace(KXGetVariables()->spool_dir)) / part_of_disk;
    const auto own = hosts.find(host);
    if (own == hosts.end()) return most;
    FAILEDJOBS all;
    for (const auto& [name, failed] : hosts) {
        all.jobs += failed.jobs;
        all.bytes += failed.bytes;
    }
    // Only who has no less than the others on average is refused.
    if (all.jobs >= most_failed_jobs && own->second.jobs * hosts.size() >= all.jobs) return 0;
    return own->second.bytes * hosts.size() >= all.bytes ? most - std::min(most, all.bytes) : most;
}

static void waitUntilDocumentsAreIdentified()
{
    constexpr auto between_looks = std::chrono::milliseconds(20);
    constexpr int most_looks = 250;
    for (int looks = 0; looks < most_looks && KXJobGetNextJob(QUEUE_AUTODETECT); ++looks)
        if (KX_sleepCancelAllowed(between_looks, threadpoolOwnAbortFlag())) return;
}

bool KXMoveDocumentOn(unsigned job_id)
{
    constexpr unsigned many_failed_jobs = 50;
    static std::array<std::mutex, 64> turns;  // hosts may share one
    const auto job = KXJobFindByJobIDReadonly(job_id);
    if (!job) return true;  // cancelled meanwhile
    const std::string host = hostOf(job->source);
    const std::lock_guard turn(turns[StringHash(host) % turns.size()]);
    if (failedJobsByHost()[host].jobs >= many_failed_jobs) waitUntilDocumentsAreIdentified();
    if (KXLargestDocumentFrom(job->source) == 0) {
        KXLOG(LOG_LEVEL_ERROR, "A document from %s is refused. %s", job->source.c_str(),
              failed_documents_take_too_much);
        KXJobRemove(job_id);
        return false;
    }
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
