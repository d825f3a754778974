/*
 * Starts one pool task for each pairing of a queue with a function that takes its next job. A task
 * calls that function again as long as it takes jobs, otherwise waits for the job queue to change,
 * and ends when the server shuts down.
 */
#include "programs/ovserver/queues/queues.h"

#include "kxlib/jobs/jobs.h"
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
};

// clang-format off
const MANAGER managers[] = {
    {QUEUE_IMAGE,      KXScheduleNextJob},
    {QUEUE_RENDER,     KXScheduleNextJob},
    {QUEUE_ASSET,      KXScheduleNextJob},
    {QUEUE_ASSET,      layOutNextAsset},
    {QUEUE_AUTODETECT, autodetectNextJob},
    {QUEUE_SPOOL,      spoolNextJob},
};
// clang-format on

void serve(const MANAGER& manager)
{
    for (std::uint64_t seen = 0; !server_shutting_down;)
        if (manager.next(manager.queue) != 1) seen = KXJobsAwait(seen);
}

}  // namespace

int KXStartQueueManagers()
{
    // The tasks keep a reference to their entry, which lives as long as the process.
    for (const MANAGER& manager : managers)
        if (!threadpoolExecute([&manager](ABORTFLAG&) { serve(manager); })) return -1;
    return 0;
}
