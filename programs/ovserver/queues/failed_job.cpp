#include "programs/ovserver/queues/failed_job.h"

#include "kxlib/log/log.h"
#include "programs/ovserver/notifications/notify.h"
#include "shared/render/steps/render_job.h"

#include <new>

void failJob(KXJOB& job, std::int64_t start)
{
    failJobStep(job, start);
    reportFailedJob(job, start);
}

void reportFailedJob(KXJOB& job, std::int64_t start)
{
    AddErrorMessagesToKXJOBAndUpdate(job, start);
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
