/*
 * Provides the calibration chart that a job prints, either as the job itself or beside its pages.
 * chartOf picks and completes the chart, and listChart enters it among the job's output pages with
 * its place on the sheet. DEVICECHART draws a chart line by line in the device's colours: open
 * sets up reader and colour conversion, after which readLine can be called. Both it and other
 * callers get their conversion from createColoursOf, which decides whose inks the patches are
 * mixed of.
 */
#include "shared/render/colour/check_chart.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/log/log.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/store/store.h"

std::optional<CALCHECKCHART> chartOf(const KXJOB& job, const PAGESETUP& pagesetup)
{
    const bool alone = isCalcheckChart(job), chosen = pagesetup.chart_key.isSet();
    // The set-up's own chart goes before the default one. A chosen chart that can't be loaded is
    // an error and isn't replaced by the default.
    std::optional<CALCHECKCHART> chart = chosen ? KXGetDBFileUsingKey(pagesetup.chart_key) : getDefaultCheckchart();
    if (!chart) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to load requested Calcheck chart");
        return {};
    }
    if (chosen) KXDBFindIdFromKey(pagesetup.chart_key, TYPE_CALCHECKCHART, &chart->name);
    // A chart without a row length gets 16 patches per row.
    if (!chart->patches_per_row) chart->patches_per_row = 16;
    if (alone) return chart;
    chart->job_id = job.id;
    // Spot colours are added only if the set-up asks for them. If that fails, no chart is returned
    // at all rather than one that lacks the job's spots.
    if (!(pagesetup.options3 & OPTION3_CHART_JOB_SPOTS) || !CheckchartAppendSpotsFromKXJOB(*chart, job, pagesetup))
        return chart;
    KXLOG(LOG_LEVEL_ERROR, "Failed to update Calcheck chart with job spot colours");
    return {};
}

void listChart(KXJOB& job, const PAGESETUP& pagesetup, const RENDEROBJECT& stage, CALCHECKCHART chart, CHARTPLACE place)
{
    const CUTSHEET sheet = cutSheetOf(job);
    // The chart must fit below its starting line: one of 300 lines placed at 100 needs room for
    // 400. Room is counted at the stage's resolution, as the place is.
    const bool has_room = place.width <= sheet.across.room(stage.x_resolution) &&
                          place.y + place.height <= sheet.down.room(stage.y_resolution);
    if (!has_room)
        KXLOG(LOG_LEVEL_WARNING, "The calibration chart of job %s has no room on its sheet and is cut off",
              job.name.c_str());
    // The page is listed even when the chart is cut off, but then it isn't marked for measuring by
    // the printer.
    RIPJOBPAGE& page = job.output_pages.emplace_back(pageOfStage(stage, PAGE_CALCHECK));
    page.page_number = stage.page_sequence;
    page.y_position = static_cast<int>(place.y);
    page.width = place.width;
    page.height = place.height;
    if (has_room && pagesetup.measuring_file_name == "printer.so") page.flags |= PAGEFLAG_MEASURED_BY_PRINTER;
    page.calcheck_chart = std::move(chart);
}

std::unique_ptr<COLOURSPACEOBJECT> createColoursOf(RENDEROBJECT& stage, const RENDEROBJECT& producer, const KXJOB& job,
                                                   PAGESETUP& pagesetup)
{
    // The patches of an N-colour chart are mixed of the press's inks, or of the printer's.
    const bool printer_inks = isCalcheckChart(job) && producer.colourspace == CS_SEPARATIONS &&
                              producer.colour_channels != numChannelsICCProfile(pagesetup.press_profile);
    if (!printer_inks) return CreateColourSpaceObject(stage, producer, job, pagesetup);
    // Reached when, say, a chart of 7 inks meets a press profile of 4 channels. The flag is set on
    // a copy, so the caller's job keeps its own flags.
    KXJOB target = job;
    target.flags |= JOB_ICC_TARGET;
    return CreateColourSpaceObject(stage, producer, target, pagesetup);
}

std::unique_ptr<DEVICECHART> DEVICECHART::open(const RENDEROBJECT& page, KXJOB& job, PAGESETUP pagesetup)
{
    auto chart = std::make_unique<DEVICECHART>();
    InputFilterObject object;
    RIPJOBPAGE description;
    chart->reader_ =
        calcheckChart_InputFilterOpen(job, pagesetup, nullptr, object, page.x_resolution, page.y_resolution);
    // On every failure from here on the destructor closes the reader, since the chart already owns
    // it.
    if (!chart->reader_ ||
        calcheckChart_InputFilterGetNextPageInfo(chart->reader_, job, pagesetup, object, description) != 0)
        return nullptr;

    RENDEROBJECT& source = chart->source_;
    source.colourspace = canonicalServerColourspace(description.files.at(0));
    source.colours = KXPageToColourList(description);
    source.channels = source.colour_channels = static_cast<unsigned>(description.bits.size());
    source.width = description.width;
    source.height = description.height;
    source.x_resolution = page.x_resolution;
    source.y_resolution = page.y_resolution;
    // The line format takes its bit depth from the page and the rest from the chart.
    source.output = {
        .width = source.width, .bits = page.input.bits, .channels = source.channels, .colourspace = source.colourspace};
    RENDEROBJECT target;
    CopyRenderPipelineParameters(target, source);
    KXJOB alone = job;
    alone.flags2 |= JOB2_CALCHECK_CHART;
    chart->colours_ = createColoursOf(target, source, alone, pagesetup);
    // The tables must be made before readLine converts anything; if they fail, the caller gets
    // null.
    return chart->colours_ && ColourSpaceMakeTables(*chart->colours_) == 0 ? std::move(chart) : nullptr;
}

DEVICECHART::~DEVICECHART()
{
    if (reader_) calcheckChart_InputFilterClose(reader_);
}

// The reader draws into an 8-bit line, which is copied into one of the page's bit depth and then
// converted into the caller's buffer. The steps are chained with ||, so the first that fails skips
// the rest and gives -1.
int DEVICECHART::readLine(SCANLINEBUF& to, unsigned line) const
{
    SCRATCH scratch;
    SCANLINEBUF drawn = source_.output, input = source_.output;
    drawn.bits = 8;
    drawn.pixels = scratch.bytes(drawn.bytes_per_line());
    input.pixels = scratch.bytes(input.bytes_per_line());
    // A second view of the same pixels with its flags cleared, used as the source when the
    // caller's buffer has an alpha channel to fill.
    SCANLINEBUF opaque = to;
    opaque.flags = 0;
    return calcheckChart_InputFilterReadScanline(reader_, drawn, line) || scanlinebufCopy(input, drawn) ||
                   colours_->convert(*colours_, input, to, line) ||
                   (scanlinebufHaveAlpha(to) && scanlinebufCopyAlpha(to, opaque))
               ? -1
               : 0;
}
