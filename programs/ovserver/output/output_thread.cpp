#include "programs/ovserver/output/output_thread.h"

#include "kxlib/draw/checkchart.h"
#include "kxlib/files/drives.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/pools.h"
#include "kxlib/log/filter.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/table.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/device_time.h"
#include "kxlib/threads/guarded.h"
#include "libs/libovserver/network.h"
#include "libs/libovserver/status_monitor.h"
#include "libs/libovserver/users.h"
#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/output/chart_print.h"
#include "programs/ovserver/output/driver_page.h"
#include "programs/ovserver/output/exchanged_printer.h"
#include "programs/ovserver/output/former_paper.h"
#include "programs/ovserver/output/render_again.h"
#include "programs/ovserver/output/status_monitor.h"
#include "programs/ovserver/queues/failed_job.h"
#include "programs/ovserver/reactions.h"
#include "programs/ovserver/scheduler/pool_jobs.h"
#include "programs/ovserver/web/sqldb_jobstats.h"
#include "shared/render/hosts/plugin_entry.h"
#include "shared/render/job/process.h"
#include "shared/render/steps/render_job.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <memory>

namespace {

constexpr std::chrono::seconds retry(30), between_looks(10);
// REFUSED: at once, so perhaps for a moment only. UNREADABLE: the disk of the pages is away. LEFT: the job is somebody
// else's by now.
enum OUTCOME { DELIVERED, FAILED, STOPPED, LATER, REFUSED, UNREADABLE, BROKEN_OFF, LEFT };

// What a printer's last tries have come to.
struct TRIES {
    unsigned refused = 0;  // in a row
    unsigned unreadable_job = 0;
    // How many times it has broken off this copy, whatever lay between. Each time may have cost paper.
    unsigned job_id = 0, copies_printed = 0, breaks = 0;
};
constexpr unsigned most_breaks = 3;

// The module that delivers a job, loaded for as long as the object lives.
struct DELIVERY {
    PLUGIN module;
    decltype(DestinationPrintJob)* print = nullptr;
    std::optional<DESTINATION> destination;  // none: the driver knows where to
    bool by_driver = true;
};

template <class Info> bool load(DELIVERY& delivery, const PLUGINTABLE<Info>& table, const std::string& file_name)
{
    delivery.module.reset(KXDllOpen(table, file_name));
    if (delivery.module)
        delivery.print = KXDllSymbol<decltype(DestinationPrintJob)>(delivery.module.get(), "DestinationPrintJob");
    if (!delivery.print) KXLOG(LOG_LEVEL_ERROR, "Cannot get dll address for DestinationPrintJob");
    return delivery.print != nullptr;
}

bool chooseDelivery(const PRINTER& printer, const std::optional<DESTINATION>& destination, const KXJOB& job,
                    DELIVERY& delivery)
{
    const OUTPUTDRIVERINFO* const driver = GetOutputDriverInfoByDllname(printer.driver_file_name);
    if (driver && driver->flags & OUTPUTDRIVER_DELIVERS_PRINT) return load(delivery, kxdrivers, driver->file_name);

    if (!destination) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot find destination for printer");
        return false;
    }
    delivery.destination = destination;
    const RIPJOBPAGE* const chart = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
    if (driver && driver->flags & OUTPUTDRIVER_MEASURES_CHARTS && chart && chart->flags & PAGEFLAG_MEASURED_BY_PRINTER)
        return load(delivery, kxdrivers, driver->file_name);
    delivery.by_driver = false;
    return load(delivery, kxdestinations, delivery.destination->plugin_file_name);
}

std::string ownerOf(const KXJOB& job)
{
    const int uid = job.ownership.value_or(OWNERSHIP()).uid;
    const std::string name = userName(uid);
    return name.empty() ? std::to_string(uid) : name;
}

void logPrintedCopy(int printer_id, const KXJOB& job, unsigned copies)
{
    const RIPJOBPAGE none, *const printed = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT),
                                  &page = printed ? *printed : none;
    const auto inches = [](unsigned pixels, double resolution) { return resolution > 0 ? pixels / resolution : 0.0; };
    KXLOG(LOG_LEVEL_JOB, "Printed job %s (%d) copy %u of %u on %s for user %s, %.2f x %.2f inches, %lld bytes",
          job.name.c_str(), static_cast<int>(job.id), job.copies_printed, copies, nameOfItem(printer_id).c_str(),
          ownerOf(job).c_str(), inches(page.width, page.x_resolution), inches(page.height, page.y_resolution),
          static_cast<long long>(page.size));
}

int deliverCopy(int printer_id, KXJOB& job, const DELIVERY& delivery, ABORTFLAG& abort)
{
    const KXEARLIERITEMS as_rendered(renderedSetups(job));  // the driver may print a label beside the page
    const std::shared_ptr<OUTPUTMONITOR> monitor = findStatusMonitor(printer_id);
    if (monitor) monitor->job_start(monitor->handle, job.id);
    const int result = delivery.print(printer_id, job, delivery.destination ? &*delivery.destination : nullptr, abort);
    if (monitor) monitor->job_end(monitor->handle, job.id);
    return result;
}

bool isSwitchedOn(int printer_id)
{
    const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id);
    return printer && printer->flags & PRINTER_ENABLED;
}

// When its printer leaves a job, its copies are in the list of prints, whatever becomes of the job.
void listPrintedCopies(KXJOB& job, const SHEETPAGES& pages)
{
    if (job.copies_printed <= job.copies_listed) return;
    job.done_time = std::time(nullptr);
    job.print_time = static_cast<int>(job.done_time - job.submit_time);
    if (job_stats_on_static) insertJobStats(job, pages);
    job.copies_listed = job.copies_printed;
    KXJobUpdate(job.id, [listed = job.copies_listed](KXJOB& queued) { queued.copies_listed = listed; });
    KXSyncJobs();  // or a power cut would list them twice
}

// Each copy has a chart of its own.
void forgetMeasurement(KXJOB& job)
{
    RIPJOBPAGE* const chart = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
    if (chart && chart->flags & PAGEFLAG_MEASURED_BY_PRINTER) chart->calcheck_results.clear();
}

// The printer's own measurement of the chart. Any other comes from a client, at any time.
void takeMeasurement(KXJOB& queued, const KXJOB& printed)
{
    const RIPJOBPAGE* const measured = KXFindRipJobPageOfType(printed.output_pages, PAGE_CALCHECK);
    RIPJOBPAGE* const chart = KXFindRipJobPageOfType(queued.output_pages, PAGE_CALCHECK);
    if (measured && chart && measured->flags & PAGEFLAG_MEASURED_BY_PRINTER)
        chart->calcheck_results = measured->calcheck_results;
}

// An external disk may drop out, and come back.
bool isDiskOfPagesAway()
{
    const std::string& pages = KXGetVariables()->print_dir;
    return !KXMissingDriveOf(pages).empty() || !KXWhyNotWritable(pages).empty();
}

OUTCOME deliver(int printer_id, const PRINTER& printer, KXJOB& job, ABORTFLAG& abort)
{
    const std::optional<DESTINATION> destination = KXGetDBFileUsingKey(printer.destination_key);
    if (!destination && printer.destination_key.isSet()) {
        KXLOG(LOG_LEVEL_ERROR, "The destination of printer %s was deleted", nameOfItem(printer_id).c_str());
        return LATER;
    }
    DELIVERY delivery;
    if (refuseFormerDriver(job) || !chooseDelivery(printer, destination, job, delivery)) return FAILED;
    const std::string taker = delivery.destination ? hotFolderTakingFrom(*delivery.destination) : "";
    if (!taker.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The destination's folder belongs to the hot folder of %s, which would print it again",
              taker.c_str());
        return LATER;
    }
    const std::string queue = std::filesystem::absolute(KXGetVariables()->database_path).parent_path();
    const unsigned copies = std::max(job.copies, 1u);
    const bool is_for_former_paper = isForFormerPaper(job);  // and can't be rendered anew, or it wouldn't come here
    while (job.copies_printed < copies) {
        if (abort || !isSwitchedOn(printer_id) || (!is_for_former_paper && isForFormerPaper(job))) return STOPPED;
        if (const std::string why_not = KXWhyNotWritable(queue); !why_not.empty()) {
            KXLOG(LOG_LEVEL_ERROR, "%s", why_not.c_str());
            return LATER;  // the next start wouldn't know of the copy, and print it again
        }
        const unsigned before = job.copies_printed;
        const auto begun = std::chrono::steady_clock::now();
        forgetMeasurement(job);
        const int result = deliverCopy(printer_id, job, delivery, abort);
        const bool at_once = std::chrono::steady_clock::now() - begun < std::chrono::seconds(1);
        if (result != DELIVERY_NOT_BEGUN) job.pool_key = {};
        if (delivery.destination && !abort) KXNotePrinterInReach(printer_id, result != DELIVERY_NOT_BEGUN);
        // Drivers also answer 0 when they were stopped. A destination's 0 holds, and so does a copy that was noted: the
        // printer has it and must not get it again.
        const bool has_copy = result == 0 && (!delivery.by_driver || job.copies_printed > before);
        if (abort && !has_copy) return STOPPED;
        if (result != 0 && job.copies_printed > before) {  // its chart can't be measured, so it is printed again
            job.copies_printed = before;
            KXJobUpdate(job.id, [=](KXJOB& queued) { queued.copies_printed = before; });
        }
        if (result == -1) return isDiskOfPagesAway() ? UNREADABLE : FAILED;
        if (result != 0 && !isSwitchedOn(printer_id)) return STOPPED;
        if (result != 0) return result == DELIVERY_BROKEN_OFF ? BROKEN_OFF : at_once ? REFUSED : LATER;
        job.copies_printed = before + 1;  // which the destination may have noted already
        job.percent = static_cast<unsigned>(job.copies_printed * std::uint64_t{100} / copies);
        const auto printed = [&](KXJOB& queued) {
            queued.copies_printed = job.copies_printed;
            queued.percent = job.percent;
            takeMeasurement(queued, job);
        };
        const bool gone = KXJobUpdate(job.id, printed) != 0;
        if (log_printed_jobs_enabled) logPrintedCopy(printer_id, job, copies);
        if (const auto use = insertMediaUse(job)) notifyMediaUse(mediaKeyOfJob(job), use->before, use->after);
        job.done_time = std::time(nullptr);  // which the record of its chart tells
        judgeChart(printer_id, job);
        if (gone) return LEFT;
    }
    if (is_for_former_paper)
        KXLOG(LOG_LEVEL_WARNING, "The paper has changed since job %s was rendered, and it can't be rendered anew",
              job.name.c_str());
    return DELIVERED;
}

// A printer that is off is tried every 30 seconds, and the server's log tells only once why the job waits.
OUTCOME deliverWithNews(int printer_id, const PRINTER& printer, KXJOB& job, ABORTFLAG& abort)
{
    const KXLOGFILTER news([known = job.waits_for](const LOGMESSAGE& message) { return message.text != known; });
    return deliver(printer_id, printer, job, abort);
}

// The reason stays with the job through the next tries, until it is delivered or fails.
void letWait(unsigned id, const KXSTEPLOG& log, JOBSTATUS status = JOBSTATUS_WAITING)
{
    const std::vector<LOGMESSAGE> reasons = log.messages();
    if (!reasons.empty()) KXJobUpdate(id, [&](KXJOB& job) { job.waits_for = reasons.back().text; });
    KXJobSetStatus(id, status);
}

// A printer that has just printed may refuse the next page for a moment only. One that has broken off isn't hurried.
// Nor is a silent one: while that is tried, nobody can move the job to another.
std::chrono::seconds pauseAfter(unsigned refused)
{
    return refused > 0 && refused < 5 ? std::chrono::seconds(1 << refused) : retry;
}

// As long as that job is the next one for the printer; 0: as long as there is none.
void pauseBeforeRetry(int printer_id, unsigned id, std::chrono::seconds pause)
{
    using CLOCK = std::chrono::steady_clock;
    const auto end = CLOCK::now() + deviceTime(pause);
    for (std::uint64_t seen = 0; !server_shutting_down && CLOCK::now() < end; seen = KXJobsAwait(seen)) {
        const auto next = KXJobGetNextToPrint(printer_id);
        if ((next ? next->id : 0) != id) return;
    }
}

// Its pools give it no jobs, which would show that it can be reached again.
void lookForPrinter(int printer_id, const PRINTER& printer, TRIES& tries)
{
    pauseBeforeRetry(printer_id, 0, std::min(between_looks, pauseAfter(tries.refused)));
    if (tries.refused > 0) ++tries.refused;  // a look is a try, too
    const auto destination = KXGetDBFileUsingKey(printer.destination_key);
    if (!destination || !testDestination(*destination).value_or("").empty()) return;
    std::string address;
    if (extractTCPIPAddressFromDestination(*destination, address) == 0) STATUSMONITOR::askNow(address);
    KX_sleepCancelAllowed(deviceTime(std::chrono::seconds(2)),
                          &server_shutting_down);  // it may refuse after a look, too
    KXNotePrinterInReach(printer_id, true);
}

void printJob(int printer_id, const PRINTER& printer, KXJOB& job, const KXSTEPLOG& log, TRIES& tries, ABORTFLAG& abort)
{
    const unsigned id = job.id;
    job.submit_time = std::time(nullptr);
    forgetErrors(job);
    const bool rendered = job.pagesetup && job.pagesetup->options3 & OPTION3_MEDIA_MERGED;
    if (!rendered && job.pagesetup_key.isSet())
        if (const auto pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key))
            attachPagesetupAndMediaToKXJOB(job, *pagesetup);
    KXJobUpdate(id, [&](KXJOB& queued) {
        queued.submit_time = job.submit_time;
        queued.log = job.log;
        queued.pagesetup = job.pagesetup;
        queued.media = job.media;
        queued.pool_key = {};  // another printer mustn't get what this one may have begun with
    });

    const unsigned printed_before = job.copies_printed;
    const SHEETPAGES pages = pagesOfSheet(job);
    // Until the disk is back, each try might print the beginning of a page again.
    const bool is_away = tries.unreadable_job == id && isDiskOfPagesAway();
    const OUTCOME outcome = is_away ? UNREADABLE : deliverWithNews(printer_id, printer, job, abort);
    tries.unreadable_job = outcome == UNREADABLE ? id : 0;
    listPrintedCopies(job, pages);
    if (job.pool_key.isSet()) KXJobUpdate(id, [&](KXJOB& queued) { queued.pool_key = job.pool_key; });
    else keepDocumentTogether(job);
    if (job.copies_printed > printed_before) tries.refused = 0;
    tries.refused = outcome == REFUSED ? tries.refused + 1 : 0;
    switch (outcome) {
    case DELIVERED:
        job.done_time = std::time(nullptr);
        job.print_time = static_cast<int>(job.done_time - job.submit_time);
        job.percent = 100;
        job.waits_for.clear();
        warnOfExchangedPrinter(job);
        keepWarnings(job, log);
        KXJobUpdate(id, [&](KXJOB& queued) {
            queued.done_time = job.done_time;
            queued.print_time = job.print_time;
            queued.percent = job.percent;
            queued.waits_for = job.waits_for;
            queued.log = job.log;
            queued.kept_pagesetup.reset();  // thousands of printed jobs may stay for days
        });
        KXJobPushNextQueue(id);
        KXSyncJobs();  // or it would end once more after a power cut
        notifyJobDone(job);
        break;
    case FAILED: failJob(job, log); break;
    case STOPPED: KXJobSetStatus(id, JOBSTATUS_WAITING); break;
    case BROKEN_OFF:
        if (tries.job_id != id || tries.copies_printed != job.copies_printed)
            tries = {.job_id = id, .copies_printed = job.copies_printed};
        if (++tries.breaks == most_breaks) {
            tries = {};
            KXLOG(LOG_LEVEL_WARNING, "Job %s is held: %s has broken it off %u times", job.name.c_str(),
                  nameOfItem(printer_id).c_str(), most_breaks);
            // Somebody has decided that it may be cut off. Held with this, it would wait for that once more.
            KXJobUpdate(id, [](KXJOB& queued) { queued.flags2 &= ~unsigned(JOB2_CUT_OFF); });
            letWait(id, log, JOBSTATUS_HELD);
            job.log = log.messages();
            notifyJobFailed(job);
            break;
        }
        [[fallthrough]];
    case REFUSED:
    case UNREADABLE:
    case LATER:  // the next try reads printer, destination and queue afresh
        letWait(id, log);
        pauseBeforeRetry(printer_id, id, pauseAfter(tries.refused));
        break;
    case LEFT: break;
    }
}

// All that waits at once, so that the first page is printed while the others are rendered. False: that job stays for
// good, so it is printed as it is.
bool renderWaitingForNewPaper(int printer_id, unsigned next)
{
    std::vector<std::shared_ptr<const KXJOB>> waiting = KXJobGetPrintQueue(printer_id);
    std::erase_if(waiting, [](const auto& job) { return job->status != JOBSTATUS_WAITING; });
    std::set<unsigned> busy;
    if (renderForNewPaper(waiting, &busy).contains(next)) return true;
    if (busy.contains(next)) pauseBeforeRetry(printer_id, next, std::chrono::seconds(1));
    return busy.contains(next);
}

}  // namespace

void noteCopiesBeforeKill()
{
    for (const auto& interrupted : KXJobGetGenericQueue(QUEUE_PRINT)) {
        if (interrupted->copies_printed <= interrupted->copies_listed) continue;
        KXJOB job = *interrupted;
        const RIPJOBPAGE* const chart = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
        if (chart && chart->calcheck_results.empty()) judgeChart(KXJobPrinterId(job), job);  // it was still drying
        job.submit_time = std::time(nullptr);  // how long they took isn't known
        listPrintedCopies(job, pagesOfSheet(job));
    }
}

void KXOutputThread(int printer_id, const ABORTFLAG& abort)
{
    TRIES tries;
    while (!abort) {
        const auto printer = KXGetDBFileUsingId<TYPE_PRINTER>(printer_id);
        if (!printer || !(printer->flags & PRINTER_ENABLED)) break;
        const std::shared_ptr<const KXJOB> next = KXJobGetNextToPrint(printer_id);
        if (!next) {
            if (KXPrinterIsInReach(printer_id) || !KXGetFirstDBFileId(TYPE_PAGESETUPPOOL)) break;
            lookForPrinter(printer_id, *printer, tries);
            continue;
        }
        if (isForFormerPaper(*next) && renderWaitingForNewPaper(printer_id, next->id)) continue;
        ABORTFLAG abort_job = 0;
        if (const auto job = KXJobTake(*next, abort_job, printer_id)) {
            const KXSTEPLOG log(job->id);
            KXJOB copy = *job;
            if (!guarded([&] { printJob(printer_id, *printer, copy, log, tries, abort_job); })) failJob(copy, log);
            KXJobFinishFirst(copy);
        }
    }
    KXNotePrinterInReach(printer_id, true);  // or nobody knows any more
    {
        const std::lock_guard lock(outputinfo.lock);
        outputinfo.printing.erase(printer_id);
    }
    KXJOBNotifyQueueListeners();
}
