#include "programs/ovserver/queues/failed_job.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/notifications/notify.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <deque>
#include <map>
#include <mutex>
#include <new>

namespace {

// Of "anna on desk", where anybody may call himself anna.
std::string hostOf(const std::string& source)
{
    const std::size_t on = source.rfind(" on ");
    return on == source.npos ? source : source.substr(on + 4);
}

// Removes failed jobs that came in without a login while there are too many beside the newest: the oldest ones of the
// sender who has the most.
void limitFailedJobs(unsigned newest)
{
    static std::mutex one_at_a_time;
    const std::lock_guard lock(one_at_a_time);
    struct SENDER {
        std::uint64_t bytes = 0;
        std::deque<std::shared_ptr<const KXJOB>> jobs;  // the oldest first
    };
    std::map<std::string, SENDER> senders;
    std::size_t count = 0;
    std::uint64_t bytes = 0;
    for (unsigned queue = QUEUE_SPOOL; queue <= QUEUE_ASSET; ++queue) {
        if (queue == QUEUE_DONE || queue == QUEUE_NESTED || queue == QUEUE_DUPLEXED) continue;
        for (const auto& job : KXJobGetGenericQueue(static_cast<KXQUEUE>(queue))) {
            if (job->status != JOBSTATUS_FAILED || job->id == newest || !(job->flags2 & JOB2_WITHOUT_LOGIN)) continue;
            SENDER& sender = senders[hostOf(job->source)];
            sender.jobs.push_back(job);
            sender.bytes += job->size;
            bytes += job->size;
            ++count;
        }
    }
    for (auto& [source, sender] : senders) std::ranges::sort(sender.jobs, {}, [](const auto& job) { return job->id; });

    const double disk = static_cast<double>(GetTotalDiskSpace(KXGetVariables()->spool_dir));
    const auto tooLarge = [&] { return disk > 0 && static_cast<double>(bytes) > most_failed_share * disk; };
    while (count >= most_failed_jobs || tooLarge()) {
        const bool too_many = count >= most_failed_jobs;
        SENDER& busiest = std::ranges::max_element(senders, {}, [too_many](const auto& one) {
                              return too_many ? one.second.jobs.size() : one.second.bytes;
                          })->second;
        const std::shared_ptr<const KXJOB> oldest = busiest.jobs.front();
        busiest.jobs.pop_front();
        busiest.bytes -= oldest->size;
        bytes -= oldest->size;
        --count;
        const std::shared_ptr<const KXJOB> now = KXJobFindByJobIDReadonly(oldest->id);
        if (!now || now->status != JOBSTATUS_FAILED) continue;  // somebody has released it
        KXLOG(LOG_LEVEL_SERVER, "Removed failed job %s of %s, which has too many", oldest->name.c_str(),
              oldest->source.c_str());
        KXJobRemove(oldest->id);
    }
}

}  // namespace

void failJob(KXJOB& job, const KXSTEPLOG& log)
{
    AddErrorMessagesToKXJOBAndUpdate(job, log);
    tellOfFailedJob(job);
}

void tellOfFailedJob(const KXJOB& job)
{
    notifyJobFailed(job);
    if (job.flags2 & JOB2_WITHOUT_LOGIN) limitFailedJobs(job.id);
}

bool guardStep(const std::function<void()>& body)
{
    try {
        body();
        return true;
    } catch (const std::bad_alloc&) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate memory");
    } catch (const std::exception& error) {
        KXLOG(LOG_LEVEL_ERROR, "%s", error.what());
    }
    return false;
}
