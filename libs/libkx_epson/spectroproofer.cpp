/*
 * Prints a chart on a SpectroProofer, collects its measurements and turns the outcome into a
 * delivery result. printAndMeasure() calls run(), which takes one ACCELSESSION through its steps:
 * open, print the chart, fetch and store the measurement, print the label if wanted, finish. A
 * step that isn't DONE ends the run, and its STEP is translated at the end. downloadExtras()
 * stands apart and looks through the page set-ups for one that measures with this library.
 */
#include "libs/libkx_epson/spectroproofer.h"

#include "libs/libkx_epson/accel_session.h"
#include "libs/libovserver/network.h"

#include "kxlib/colour/measure.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/pools.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/store/store.h"

namespace epson {
namespace {

STEP storeResults(const std::string& cgats, const CHARTLAYOUT& layout, RIPJOBPAGE& page)
{
    const CALCHECKCHART& chart = *page.calcheck_chart;
    // The instrument is told of whole rows only, so it may also measure the bare paper behind the last patch.
    const unsigned places = layout.rows() * chart.patches_per_row;
    std::vector<KXCOMBOCOLOUR> measured = CgatsToKXCOMBOCOLOUR(cgats, places);
    // With 25 patches in rows of 10 there are 30 places, and 30 readings lose their last 5. Other
    // counts are left alone, so that missing readings aren't filled up with empty ones.
    if (measured.size() == places) measured.resize(chart.patches.size());
    const std::optional<CALCHECKRESULTS> results =
        calcheckResults(chart, measured, INSTRUMENT_NAME, layout.illumination());
    if (!results) {
        KXLOG(LOG_LEVEL_ERROR, "Expected %lu measurements but only received %lu", chart.patches.size(),
              measured.size());
        return STEP::FAILED;
    }
    page.calcheck_results = {*results};
    return STEP::DONE;
}

STEP printLabel(ACCELSESSION& session, const CHARTLAYOUT& layout, const LABELDRIVER& driver, const KXJOB& job,
                const RIPJOBPAGE& chart_page)
{
    std::optional<INLINELABEL> label = INLINELABEL::make(job, chart_page);
    if (!label) return STEP::FAILED;
    // The place depends on the label's height, so the label has to be made first.
    const LABELPLACE place = layout.labelPlace(label->height());
    const std::string path = label->print(driver, place.x, place.blank_lines);
    return path.empty() ? STEP::FAILED : session.printLabel(path, place.top);
}

STEP run(const SPECTROPROOFER& printer, const MEASURINGOPTIONS& options, const LABELDRIVER& driver, KXJOB& job,
         const DESTINATION* destination, const ABORTFLAG& abort)
{
    const std::optional<CHARTPAGES> pages = findChartPages(job);
    if (!pages) return STEP::FAILED;
    std::string address;
    if (!destination || extractTCPIPAddressFromDestination(*destination, address) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Only network connected SpectroProofers are currently supported");
        return STEP::FAILED;
    }

    const CHARTLAYOUT layout(printer, options, job, *pages);
    const int printer_id = KXJobPrinterId(job);
    ACCELSESSION session(printer_id, abort);
    STEP step = session.open(printer.printer_name, address);
    if (step != STEP::DONE) return step;
    KXNotePrinterInReach(printer_id, true);  // not only when it has measured, which may take a day
    step = session.printChart(layout, pages->print.files.front(), job);
    if (step != STEP::DONE) return step;

    // Without a measurement, step is still DONE from printChart(), so finish() decides the result.
    if (const std::optional<std::string> cgats = session.measurement()) {
        step = storeResults(*cgats, layout, pages->chart);
        if (step == STEP::DONE && layout.printsLabel()) step = printLabel(session, layout, driver, job, pages->chart);
        // storeResults() never answers STOPPED, so here it comes from the label. The results are
        // stored by then, and the job counts as delivered. With abort set the step is passed on,
        // and printAndMeasure() makes it 0.
        if (step == STEP::STOPPED && !abort) {
            KXLOG(LOG_LEVEL_WARNING, "The printer was switched off; the chart stays without its label");
            return STEP::DONE;
        }
    } else {
        KXLOG(LOG_LEVEL_WARNING, "The printer has ended job %s without measuring its chart", job.name.c_str());
    }
    return step == STEP::DONE ? session.finish() : step;
}

}  // namespace

std::vector<std::string> downloadExtras()
{
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUP)) {
        const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(item.id);
        if (pagesetup && pagesetup->measuring_file_name == "printer.so") return {"lib/epson/plugins/ACCEL_SDK"};
    }
    return {};
}

int printAndMeasure(const SPECTROPROOFER& printer, const MEASURINGOPTIONS& options, const LABELDRIVER& driver,
                    KXJOB& job, const DESTINATION* destination, const ABORTFLAG& abort)
{
    if (job.output_pages.empty()) return 0;
    const STEP step = run(printer, options, driver, job, destination, abort);
    // A stop comes before the failures, so a step that fails after it gives 0 as well. What is
    // neither FAILED nor NOT_BEGUN, such as STOPPED for a printer switched off, ends as
    // DELIVERY_BROKEN_OFF.
    if (step == STEP::DONE || abort) return 0;
    if (step == STEP::FAILED) return -1;
    return step == STEP::NOT_BEGUN ? DELIVERY_NOT_BEGUN : DELIVERY_BROKEN_OFF;
}

}  // namespace epson
