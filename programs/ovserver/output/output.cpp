#include "programs/ovserver/output/output.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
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
    KXEVENT changed;
    const int listener = KXJOBAddQueueListener(QUEUE_PRINT, changed);
    if (listener <= 0) {
        KXLOG(LOG_LEVEL_ERROR, "Could not add queue listener, jobs will not print");
        return;
    }
    // A page that fails, is held or is cancelled there lets the later ones go.
    const int render_listener = KXJOBAddQueueListener(QUEUE_RENDER, changed);
    while (!server_shutting_down) {
        for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PRINTER)) {
            const auto printer = KXPeekDBFile<TYPE_PRINTER>(item.id);
            if (printer && printer->flags & PRINTER_ENABLED && KXJobGetNextToPrint(item.id)) startPrinting(item.id);
        }
        startSheets();
        changed.wait();
    }
    KXJOBRemoveQueueListener(render_listener);
    KXJOBRemoveQueueListener(listener);
}

}  // namespace

int KXInitialiseOutputs()
{
    started = true;
    removeUnfinishedSheets();
    KXUpdateStatusMonitors();
    return threadpoolExecute([](ABORTFLAG&) { KXOutputQueueManager(); }) &&
                   threadpoolExecute(KXDuplexingAndNestingManager)
               ? 0
               : -1;
}

// Jobs may have waited for that printer to be switched on again, or restored.
void KXOutputsItemChanged()
{
    if (!started) return;
    KXUpdateStatusMonitors();
    for (const KXQUEUE queue : {QUEUE_PRINT, QUEUE_IMAGE, QUEUE_RENDER}) KXJOBNotifyQueueListeners(queue);
    askForWaitingSheets();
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
