#include "programs/ovserver/queues/failed_job.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "programs/ovserver/notifications/notify.h"
#include "shared/render/job/job_step.h"

#include <new>

void failJob(KXJOB& job, const KXSTEPLOG& log)
{
    AddErrorMessagesToKXJOBAndUpdate(job, log);
    notifyJobFailed(job);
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
