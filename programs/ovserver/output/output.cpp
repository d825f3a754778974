/*
 * Keeps one task in the thread pool that goes through the stored printers again and again, and
 * starts an output thread for each that is enabled, has a job to print and isn't printing yet. The
 * set outputinfo.printing, read and changed under its lock, gives a printer one such thread at a
 * time: startPrinting enters the printer, and KXOutputThread takes it out at its end.
 */
#include "programs/ovserver/output/output.h"

#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/output/output_thread.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/scheduler/pool_jobs.h"
#include "shared/render/job/process.h"

#include <chrono>

OUTPUTINFO outputinfo;

namespace {

std::atomic<bool> started = false;  // never in safe mode

void startPrinting(int printer_id)
{
    const std::lock_guard lock(outputinfo.lock);
    // Two threads would print one printer's jobs side by side. If the pool refuses the task, the
    // entry goes again, or the printer would count as printing for good.
    if (!outputinfo.printing.insert(printer_id).second) return;
    if (!threadpoolExecute([printer_id](ABORTFLAG& abort) { KXOutputThread(printer_id, abort); }))
        outputinfo.printing.erase(printer_id);
}

// Then its thread looks for the next job itself.
bool isPrinting(int printer_id)
{
    const std::shared_lock lock(outputinfo.lock);
    return outputinfo.printing.contains(printer_id);
}

void KXOutputQueueManager()
{
    // This comes before the loop, while no output thread is changing the counts of copies yet.
    guarded(noteCopiesBeforeKill);
    using CLOCK = std::chrono::steady_clock;
    CLOCK::time_point next_look_at_pools;
    for (std::uint64_t seen = 0; !server_shutting_down; seen = KXJobsAwait(seen)) {
        if (CLOCK::now() >= next_look_at_pools) {  // thousands may wait for a printer that is off
            shareOutPools();
            next_look_at_pools = CLOCK::now() + std::chrono::milliseconds(250);
        }
        for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PRINTER)) {
            const auto printer = KXPeekDBFile<TYPE_PRINTER>(item.id);
            const bool is_free = printer && printer->flags & PRINTER_ENABLED && !isPrinting(item.id);
            if (is_free && KXJobGetNextToPrint(item.id)) startPrinting(item.id);
        }
        KXDuplexingAndNestingManager();
    }
}

}  // namespace

int KXInitialiseOutputs()
{
    started = true;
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
