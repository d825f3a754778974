// Runs a calibration check over one printer connection: print the chart, have it measured, and
// print a label if one is wanted. printAndMeasure prepares the measure job, puts the printer into
// spectro mode and then sends the jobs one after the other, with followJob waiting for each to end
// before the next is sent. The steps share the CPCA2INFO, whose state, reason and job fields the
// waiting loops test and whose buffer delivers the measurements.
#define KX_LOG_SOURCE "spectro"
#include "libs/libkx_canon/spectro/job.h"

#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "libs/libkx_canon/cpca2/admin.h"
#include "libs/libkx_canon/spectro/measure_job.h"
#include "libs/libkx_canon/spectro/measurements.h"

using namespace std::chrono_literals;

// The steps answer false after a failure and after an abort alike; canonSpectroPrintJob tells the two apart.
namespace canon {

namespace {

constexpr unsigned job_state_finished = 9;
// The two reasons with which a printer or a job reports that all is well.
constexpr unsigned reason_working = '#', reason_normal = '%';
// A printer takes data only as fast as it prints, and none while it waits for paper.
constexpr auto longest_send = 24h;

bool isWell(unsigned reason) { return reason == reason_working || reason == reason_normal; }

bool send(CPCA2INFO& printer, const void* data, std::size_t size)
{
    return KX_send(printer.spectroSocket.get(), data, size, longest_send, printer.abort) == 0;
}

// Waits first for a printer that is ready and then for the mode to be free, and only then switches
// it on. Both waits have no time limit here; they end when a pause function returns false.
bool enterSpectroMode(CPCA2INFO& printer)
{
    while (!isReadyToMeasure(printer))
        if (!pauseAndAskAgain(printer)) return false;
    while (canonSpectromodeIsOn(printer) != 0)  // somebody else is measuring
        if (!pauseBetweenQueries(printer)) return false;
    if (canonSpectromodeOn(printer) != 0) {
        if (!printer.aborted())
            KXLOG(LOG_LEVEL_ERROR, "Could not enable spectro mode for printer at address %s", printer.host.c_str());
        return false;
    }
    return true;
}

// Waits until the printer has begun the job that it was sent, and then until it has finished it.
bool followJob(CPCA2INFO& printer)
{
    // Left at 9 from the chart's print, this would let the second loop end at once for the measure
    // job, before it had finished.
    printer.jobState = 0;  // it is still that of the job before
    if (canonGetPrinterStatus(printer) != 0) return false;
    for (;;) {
        canonCurrentJobStatus(printer);
        // The job counts as begun only when the printer is processing and also names a current
        // job, as the second loop needs that id for its queries.
        if (printer.printerState == CPCA2_STATE_PROCESSING && printer.currentJobId != 0) break;
        if (!isWell(printer.printerReason)) {
            KXLOG(LOG_LEVEL_ERROR, "Job failed to start measuring, reason = %02x, state = %02x, statuscode = %08x",
                  printer.printerReason, printer.printerState, printer.statusCode2);
            return false;
        }
        if (!pauseAndAskAgain(printer)) return false;
    }
    while (printer.jobState != job_state_finished) {
        if (!isWell(printer.jobReason)) {
            KXLOG(LOG_LEVEL_ERROR, "Job failed to print, reason = %02x, state = %02x, statuscode = %08x",
                  printer.jobReason, printer.jobState, printer.jobStatusCode);
            return false;
        }
        if (!pauseAndAskAgain(printer)) return false;
        // An idle printer with a normal reason also ends the wait, even if the job was never seen
        // in state 9. The test precedes the job query, so a failing query can't turn this case
        // into an error.
        if (printer.printerState == CPCA2_STATE_IDLE && printer.printerReason == reason_normal) break;
        if (canonJobStatus(printer, printer.currentJobId) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "Could not retrieve status for job %08x", printer.currentJobId);
            return false;
        }
    }
    return true;
}

bool canonPrintJob(CPCA2INFO& printer, const std::string& path)
{
    const KXFILE file = KX_fopen(path, "rb");
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open file %s for read", path.c_str());
        return false;
    }
    char block[1 << 16];
    // fread returns 0 at the end of the file as well as on a read error, hence the ferror test
    // after the loop.
    while (const std::size_t size = std::fread(block, 1, sizeof block, file.get())) {
        if (send(printer, block, size)) continue;
        if (!printer.aborted()) KXLOG(LOG_LEVEL_ERROR, "Error writing to socket");
        return false;
    }
    if (std::ferror(file.get())) {
        KXLOG(LOG_LEVEL_ERROR, "Error reading from file %s", path.c_str());
        return false;
    }
    return followJob(printer);
}

// Has the printed chart measured, and stores the results on its page.
bool canonMeasureChart(CPCA2INFO& printer, const KXMEMBUF& measure_job, RIPJOBPAGE& page)
{
    if (!send(printer, measure_job.ptr(), measure_job.size())) {
        if (!printer.aborted()) KXLOG(LOG_LEVEL_ERROR, "Error while writing to socket");
        return false;
    }
    if (!followJob(printer)) return false;
    if (canonGetMeasurementData(printer) != 0) {
        if (!printer.aborted())
            KXLOG(LOG_LEVEL_ERROR, "Could not fetch the measurements from printer at address %s", printer.host.c_str());
        return false;
    }
    const std::vector<KXCOMBOCOLOUR> measured = canonMeasurementDataToKXCOMBOCOLOUR(unreadBytes(printer.buffer));
    // There is no result if the measurements don't fit the patches of the chart; nothing is stored
    // on the page then.
    const auto results = calcheckResults(*page.calcheck_chart, measured, "Canon SU-21 Spectro", SPECTRO_NONE);
    if (!results) {
        KXLOG(LOG_LEVEL_ERROR, "Expected %u measurements but only received %u",
              unsigned(page.calcheck_chart->patches.size()), unsigned(measured.size()));
        return false;
    }
    page.calcheck_results = {*results};
    return true;
}

// The page must already hold its results, because the label is made from it. An empty path covers
// both a label that couldn't be made and one that the driver failed to write.
bool canonPrintCalcheckLabel(CPCA2INFO& printer, const LABELDRIVER& driver, const KXJOB& job, const RIPJOBPAGE& page)
{
    std::optional<INLINELABEL> label = INLINELABEL::make(job, page);
    const std::string path = label ? label->print(driver, chartLeft(page), 0) : "";
    return !path.empty() && canonPrintJob(printer, path);
}

bool printAndMeasure(const CANONSPECTROJOBINFO& info, int printer_id, KXJOB& job, const ABORTFLAG& abort)
{
    const std::optional<CHARTPAGES> pages = findChartPages(job);
    if (!pages) return false;
    const bool with_label = info.label && takesInlineLabel(job);
    // Built before the printer is contacted, so a job that can't be measured fails before anything
    // is printed. It has to know about the label in advance, although the label is printed last.
    const auto measure_job =
        job.pagesetup ? makeMeasureJob(info, *job.pagesetup, pages->chart, with_label) : std::nullopt;
    if (!measure_job) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to create chart measure data");
        return false;
    }

    const auto printer = contactPrinter(printer_id, &abort);
    // The order matters: the printer must be in spectro mode before the chart is sent, and ||
    // stops at the first step that fails.
    if (!printer || !enterSpectroMode(*printer) || !canonPrintJob(*printer, pages->print.files.front().path))
        return false;
    // Three steps with a label give 33, 66 and 100; two steps without one give 50 and 100.
    KXJobSetPercentage(job.id, with_label ? 33 : 50);
    if (!canonMeasureChart(*printer, *measure_job, pages->chart)) return false;
    // The results are on the page by now, so a failure from here on makes the answer false but
    // doesn't remove them.
    if (with_label) {
        KXJobSetPercentage(job.id, 66);
        if (!canonPrintCalcheckLabel(*printer, *info.label, job, pages->chart)) return false;
    }
    KXJobSetPercentage(job.id, 100);
    return true;
}

}  // namespace

// The flag is consulted only after a failure. An abort gives 0 just as success does, so a caller
// that needs the difference must look at its own flag.
int canonSpectroPrintJob(const CANONSPECTROJOBINFO& info, int printer_id, KXJOB& job, const ABORTFLAG& abort)
{
    if (printAndMeasure(info, printer_id, job, abort)) return 0;
    return abort ? 0 : -1;
}

}  // namespace canon
