/*
 * Prints calibration charts and judges them once the printer has measured them. KXPrintChart
 * renders a chart in a pool task with a page set-up that exists in memory alone, so a chart whose
 * rendering was broken off can't be taken up again: it is removed, and its stored chart with it.
 * removeInterruptedCharts does the same for those that an ended server left behind. judgeChart
 * records a result, warns if it fails, and for an automatic check switches the printer off and
 * sends the mail.
 */
#include "programs/ovserver/output/chart_print.h"

#include "kxlib/draw/checkchart.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/job_names.h"
#include "programs/ovserver/notifications/notify.h"
#include "programs/ovserver/queues/failed_job.h"
#include "programs/ovserver/web/sqldb_calcheck.h"
#include "shared/render/job/job_step.h"
#include "shared/render/job/process.h"
#include "shared/render/steps/render_job.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <memory>

namespace {

void ServerPrintCalcheckChartClose(const KXJOB& job)
{
    if (job.origin_key.isSet()) KXDeleteDBFileUsingKey(job.origin_key, TYPE_CALCHECKCHART);
}

// Writes a warning to the log and to the job.
void warn(unsigned job_id, const std::string& text)
{
    // The text holds names that users choose, so it goes in as an argument and not as the format.
    KXLOG(LOG_LEVEL_WARNING, "%s", text.c_str());
    KXJobUpdate(job_id, [&](KXJOB& job) {
        job.log.push_back({.module = "calcheck",
                           .text = text,
                           .time = std::time(nullptr),
                           .level = LOG_LEVEL_WARNING,
                           .job_id = job_id});
    });
}

void takeOffline(int printer_id, const KXJOB& check)
{
    auto printer = KXGetDBFileUsingId<TYPE_PRINTER>(printer_id);
    // A printer that was deleted in the meantime needs no switching off, and nobody is told.
    if (!printer) return;
    // One bit is cleared and one set; the printer's other flags stay as they are.
    printer->flags = (printer->flags & ~unsigned(PRINTER_ENABLED)) | PRINTER_FAILED_CHECK;
    KXPutDBFileUsingId<TYPE_PRINTER>(printer_id, *printer);
    warn(check.id, "The printer " + nameOfItem(printer_id) +
                       " was switched off, since its automatic calibration check " + check.name + " has failed");
    notifyCalcheckFailed(check);
}

void ServerPrintCalcheckChartThread(CHARTPRINT& print)
{
    const unsigned id = print.job.id;
    const KXSTEPLOG log(id);
    ABORTFLAG abort = 0;
    const std::shared_ptr<const KXJOB> taken = KXJobTake(print.job, abort);
    int result = 0;  // also when it was cancelled at once
    if (taken) {
        // From here on the job as it was taken counts, not the copy that came with the request.
        print.job = *taken;
        result = guarded(-1, [&] { return RenderJob(print.job, abort, log, std::move(print.pagesetup)); });
    }
    if (result < 0) {
        KXLOG(LOG_LEVEL_ERROR, "Job %s failed to render", print.job.name.c_str());
        failJob(print.job, log);
    }
    // Its page set-up is gone with this thread, so a later start couldn't render it.
    const auto left = KXJobFindByJobIDReadonly(id);
    if (result < 0 || (left && left->queue == QUEUE_RENDER)) KXJobRemove(id);
    ServerPrintCalcheckChartClose(print.job);
}

}  // namespace

void judgeChart(int printer_id, const KXJOB& job)
{
    const RIPJOBPAGE* const check = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
    // Without a chart that the printer itself measures there is nothing to judge.
    if (!check || !(check->flags & PAGEFLAG_MEASURED_BY_PRINTER) || !check->calcheck_chart) return;
    const bool is_below_a_page = !isCalcheckChart(job);
    const std::string chart = (is_below_a_page ? "chart below the page of job " : "chart ") + job.name;
    if (check->calcheck_results.empty()) {
        warn(job.id, "The printer has not measured the " + chart);
        return;
    }
    const CALCHECKRESULTS& results = check->calcheck_results.front();
    // Recorded before the verdict, so that passed checks are kept as well as failed ones.
    SQLDBInsertCalcheckForKXJob(job);
    if (!is_below_a_page) insertCalcheckForMedia(mediaKeyOfJob(job), *check->calcheck_chart, results);
    if (calcheckPasses(results)) return;
    warn(job.id,
         "The " + chart + " has failed its tolerances, with a score of " + std::to_string(std::lround(results.score)));
    // Other failed charts end with the warning, and the printer goes on.
    if (job.flags2 & JOB2_AUTOMATIC_CHECK) takeOffline(printer_id, job);
}

int KXPrintChart(CHARTPRINT print)
{
    // Shared, since both the task and the failure branch below need it.
    const auto shared = std::make_shared<CHARTPRINT>(std::move(print));
    if (threadpoolExecute([shared](ABORTFLAG&) { ServerPrintCalcheckChartThread(*shared); })) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Job %s failed to render", shared->job.name.c_str());
    // The task that would have cleaned up never runs, so it is done here.
    KXJobRemove(shared->job.id);
    ServerPrintCalcheckChartClose(shared->job);
    return -1;
}

void removeInterruptedCharts()
{
    for (const auto& job : KXJobGetGenericQueue(QUEUE_RENDER)) {
        // A chart that already has its imaged page doesn't need the lost page set-up any more.
        if (!isCalcheckChart(*job) || imagedPageOf(*job)) continue;  // a client's document can be rendered again
        // The page set-up that asks for the chart is gone. With the stored one the page would be empty.
        KXLOG(LOG_LEVEL_ERROR, "The chart %s isn't printed: the server ended while it was rendered", job->name.c_str());
        ServerPrintCalcheckChartClose(*job);
        KXJobRemove(job->id);
    }
}
