#include "programs/ovserver/queues/queues.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/output/draxel.h"
#include "programs/ovserver/queues/autodetect.h"
#include "programs/ovserver/queues/spool.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "shared/render/job/process.h"

namespace {

struct MANAGER {
    KXQUEUE queue;
    int (*next)(KXQUEUE queue);  // 1: it took a job
    const char* failure;
};

// clang-format off
const MANAGER managers[] = {
    {QUEUE_IMAGE,      KXScheduleNextJob, "Could not add queue listener, jobs will not image"},
    {QUEUE_RENDER,     KXScheduleNextJob, "Could not add queue listener, jobs will not render"},
    {QUEUE_ASSET,      KXScheduleNextJob, "Could not add queue listener, assets will not be generated"},
    {QUEUE_ASSET,      layOutNextAsset,   "Could not add queue listener, jobs will not be laid out"},
    {QUEUE_AUTODETECT, autodetectNextJob, "Could not add queue listener, jobs will not autodetect"},
    {QUEUE_SPOOL,      spoolNextJob,      "Could not add queue listener, jobs will not spool"},
};
// clang-format on

void serve(const MANAGER& manager)
{
    KXEVENT changed;
    const int listener = KXJOBAddQueueListener(manager.queue, changed);
    if (listener <= 0) {
        KXLOG(LOG_LEVEL_ERROR, "%s", manager.failure);
        return;
    }
    // a disk that has room again tells nobody
    while (!server_shutting_down)
        if (manager.next(manager.queue) != 1) changed.wait(std::chrono::seconds(2));
    KXJOBRemoveQueueListener(listener);
}

}  // namespace

int KXStartQueueManagers()
{
    for (const MANAGER& manager : managers)
        if (!threadpoolExecute([&manager](ABORTFLAG&) { serve(manager); })) return -1;
    return 0;
}
