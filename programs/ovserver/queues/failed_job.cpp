#include "programs/ovserver/queues/failed_job.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/scheduler/pool_jobs.h"
#include "shared/render/job/job_step.h"

#include <algorithm>

void failJob(KXJOB& job, const KXSTEPLOG& log)
{
    KXJOB failed = job;
    failed.status = JOBSTATUS_FAILED;
    takeErrors(failed, log);
    if (log.cause() == FAILURE_OF_ITS_OWN && goToOtherPrinter(job.id, whyJobStands(failed))) return;
    AddErrorMessagesToKXJOBAndUpdate(job, log);
    notifyJobFailed(job);
}

void tellIfItWaitsForMedia(unsigned job_id)
{
    const auto job = KXJobFindByJobIDReadonly(job_id);
    if (!job || job->status != JOBSTATUS_WAITING_MEDIA) return;
    const auto was_told = [&](const auto& other) {
        return other->document == job->document && other->id < job_id && other->status == JOBSTATUS_WAITING_MEDIA;
    };
    if (std::ranges::none_of(KXJobGetGenericQueue(job->queue), was_told)) notifyJobFailed(*job);
}
