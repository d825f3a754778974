/*
 * Records that a job has failed and tells its owner, but stays silent where another printer takes
 * the job or another waiting page of the document accounts for the message.
 */
#include "programs/ovserver/queues/failed_job.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/scheduler/pool_jobs.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <mutex>
#include <set>

void failJob(KXJOB& job, const KXSTEPLOG& log)
{
    // A copy carries the failure for whyJobStands(), so `job` is untouched if another printer
    // takes it.
    KXJOB failed = job;
    failed.status = JOBSTATUS_FAILED;
    takeErrors(failed, log);
    if (log.cause() == FAILURE_OF_ITS_OWN && goToOtherPrinter(job.id, whyJobStands(failed))) return;
    AddErrorMessagesToKXJOBAndUpdate(job, log);
    notifyJobFailed(job);
}

void tellIfItWaitsForMedia(unsigned job_id)
{
    const auto waiting = [](unsigned id) {
        const auto job = KXJobFindByJobIDReadonly(id);
        return job && job->status == JOBSTATUS_WAITING_MEDIA ? job : nullptr;
    };
    const auto job = waiting(job_id);
    if (!job) return;
    // Pages are rendered side by side, so a later one may have been told of.
    static std::mutex mutex;
    static std::set<unsigned> told;
    const std::lock_guard lock(mutex);
    // Forgets this page, so that a new rendering can be told of again, and those that no longer
    // wait.
    std::erase_if(told, [&](unsigned id) { return id == job_id || !waiting(id); });
    const auto was_told = [&](const auto& other) {
        return other->document == job->document && other->status == JOBSTATUS_WAITING_MEDIA &&
               (other->id < job_id || told.contains(other->id));
    };
    // If page 12 was told of first, page 11 finds it in told and stays silent.
    if (std::ranges::any_of(KXJobGetGenericQueue(job->queue), was_told)) return;
    told.insert(job_id);
    notifyJobFailed(*job);
}
