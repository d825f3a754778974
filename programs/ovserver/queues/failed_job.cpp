#include "programs/ovserver/queues/failed_job.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "programs/ovserver/notifications/notify.h"
#include "shared/render/job/job_step.h"

void failJob(KXJOB& job, const KXSTEPLOG& log)
{
    AddErrorMessagesToKXJOBAndUpdate(job, log);
    notifyJobFailed(job);
}
