#include "programs/ovserver/output/output.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/output/output_thread.h"
#include "programs/ovserver/output/status_monitor.h"
#include "shared/render/job/process.h"

#include <algorithm>

OUTPUTINFO outputinfo;

namespace {

std::atomic<bool> started = false;  // never in safe mode

void startPrinting(int printer_id)
{
    const std::lock_guard lock(outputinfo.lock);
    if (server_shutting_down) return;  // the running threads have been told already
    if (std::ranges::any_of(outputinfo.printing, [=](const OUTPUTTHREAD& t) { return t.printer_id == printer_id; }))
        return;
    OUTPUTTHREAD& thread = outputinfo.printing.emplace_back();
    thread.printer_id = printer_id;
    thread.task = threadpoolExecute([&thread](ABORTFLAG& abort) { KXOutputThread(thread, abort); });
    if (!thread.task) outputinfo.printing.pop_back();
}

void KXOutputQueueManager()
{
    for (std::uint64_t seen = 0; !server_shutting_down; seen = KXJobsAwait(seen)) {
        for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PRINTER)) {
            const auto printer = KXPeekDBFile<TYPE_PRINTER>(item.id);
            if (printer && printer->flags & PRINTER_ENABLED && KXJobGetNextToPrint(item.id)) startPrinting(item.id);
        }
        KXDuplexingAndNestingManager();
    }
}

}  // namespace

int KXInitialiseOutputs()
{
    started = true;
    removeUnfinishedSheets();
    KXUpdateStatusMonitors();
    return threadpoolExecute([](ABORTFLAG&) { KXOutputQueueManager(); }) ? 0 : -1;
}

// Jobs may have waited for that printer to be switched on again, or restored.
void KXOutputsItemChanged()
{
    if (!started) return;
    KXUpdateStatusMonitors();
    KXJOBNotifyQueueListeners();
}

bool KXCancelPrintingJob(unsigned job_id)
{
    const std::lock_guard lock(outputinfo.lock);
    if (cancelSheetOf(job_id)) return true;
    const auto thread =
        std::ranges::find_if(outputinfo.printing, [=](const OUTPUTTHREAD& t) { return t.job_id == job_id; });
    if (thread == outputinfo.printing.end()) return false;
    const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(job_id);
    // its thread is done with it
    if (job && (job->queue != QUEUE_PRINT || job->status == JOBSTATUS_FAILED)) return false;
    thread->task->abort();
    return true;
}

void KXStopOutputs()
{
    const std::shared_lock lock(outputinfo.lock);
    for (OUTPUTTHREAD& thread : outputinfo.printing) thread.task->abort();
    stopSheets();
}
