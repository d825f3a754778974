/*
 * Turns an imaged page into print data and hands its job to the next queue. The set-up is first
 * merged with job ticket and media and checked against the driver; then the job is either split
 * into parts that replace it, or its set-up is adjusted for charts, films and templates and run
 * through a pipeline. These steps change the caller's job and one set-up in place, and later ones
 * rely on what earlier ones cleared. If the page isn't finished, RenderJob removes its output and
 * undoes the choice of printer, so that the job can be tried again.
 */
#include "shared/render/steps/render_job.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/guarded.h"
#include "shared/render/job/driver_fit.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/job/process.h"
#include "shared/render/steps/split_job.h"
#include "shared/render/stages/tables.h"

#include <algorithm>
#include <cmath>
#include <ctime>

namespace {

// The stored set-up, or the given one, with job ticket and media set-up merged in, at the resolution that the driver
// chooses.
bool mergePagesetup(KXJOB& job, std::optional<PAGESETUP>& pagesetup)
{
    const auto failed = [&job](const char* what) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to %s for job %s", what, job.name.c_str());
        return false;
    };
    if (!pagesetup) {
        pagesetup = storedPagesetupOf(job);
        if (!pagesetup) return failed("get pagesetup");
    }
    // The driver is looked up further down by the job's driver_file_name, so the printer has to be
    // settled first.
    choosePrinter(job, pagesetup->printer_key);
    dropFormerMedia(job);
    if (loadJobticketIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("load jobticket");
    // A number of copies in the job itself wins. Only 0 takes that of the set-up, after the job
    // ticket was merged, and a 0 there becomes 1.
    if (!job.copies) job.copies = std::max(1u, pagesetup->copies);
    // This comes after the job ticket, so the job's own turn overrides the rotation that was
    // merged.
    if (job.flags & JOB_ROTATE_90) setRotation(*pagesetup, ROTATION_90);
    if (loadMediaIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("load Media setup");

    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByDllname(job.driver_file_name);
    if (!info) return failed("get printer info");
    if (job.flags2 & JOB2_DUPLEX && !(info->flags & OUTPUTDRIVER_PAGE_API)) {
        KXLOG(LOG_LEVEL_WARNING, "Job %s is printed on one side only, since its printer can't turn the sheet",
              job.name.c_str());
        job.flags2 &= ~JOB2_DUPLEX;
    }
    if (pagesetup->options2 & OPTION2_SCREENPRINT) job.flags2 &= ~JOB2_DUPLEX;  // a film has one side
    if (!fitPagesetupToDriver(*pagesetup, job)) return false;
    tellOfEmptyCoatings(*pagesetup, job);
    const bool takes_dots = info->flags & OUTPUTDRIVER_SCREENED;
    // Both ways of a mismatch fail: a method other than 0 for a driver that takes contone, and
    // method 0 for one that takes dots.
    if (takes_dots != (pagesetup->screening_method != 0)) {  // a simulated screen is contone to the driver
        KXLOG(LOG_LEVEL_ERROR,
              takes_dots ? "Media is configured for no screening, however device requires screened output for job %s"
                         : "Media is configured for screening, however device requires contone output for job %s",
              job.name.c_str());
        return false;
    }
    return true;
}

void clearPlacement(PAGESETUP& pagesetup)
{
    pagesetup.options1 &= ~(OPTION1_LAYOUT_A | OPTION1_LAYOUT_B);
    pagesetup.crop_left = pagesetup.crop_top = pagesetup.crop_right = pagesetup.crop_bottom = 0;
    pagesetup.image_x = pagesetup.image_y = pagesetup.image_width = pagesetup.image_height = 0;
}

// Charts, targets, screen printing and sheets print some options otherwise than ordinary pages, or not at all.
void adjustColours(PAGESETUP& pagesetup, const KXJOB& job)
{
    // Without its chart record, or with one that isn't in device colours, the chart needs colour
    // management. The job flags and screen printing come later and switch it off again, so they
    // win.
    if (pagesetup.options2 & OPTION2_CALCHECK_CHART) {
        const auto chart = KXGetDBFileUsingKey(pagesetup.chart_key);
        if (!chart || !(chart->flags & CALCHECK_DEVICE_COLOURS)) pagesetup.options2 |= OPTION2_COLOUR_MANAGEMENT;
    }
    if (job.flags & JOB_NO_COLOUR_ADJUSTMENTS) {
        clearColourAdjustments(pagesetup);
        pagesetup.crop_left = pagesetup.crop_top = pagesetup.crop_right = pagesetup.crop_bottom = 0;
        pagesetup.options1 &= ~OPTION1_RETAIN_BLACK;
    }
    if (job.flags & (JOB_NO_COLOUR_ADJUSTMENTS | JOB_ICC_TARGET)) {
        pagesetup.options2 &= ~OPTION2_COLOUR_MANAGEMENT;
        pagesetup.options3 &= ~OPTION3_EMBEDDED_ICC;
    }
    if (job.flags & JOB_NO_SEPARATION_TABLE1) pagesetup.first_separation_table_key = {};
    if (job.flags & JOB_NO_COLOUR_ADJUSTMENT) pagesetup.colour_adjustment_key = {};
    if (pagesetup.options2 & OPTION2_SCREENPRINT) {
        pagesetup.options1 &= ~OPTION1_RETAIN_BLACK;
        pagesetup.options2 &= ~OPTION2_COLOUR_MANAGEMENT;
        pagesetup.replace_colours_key = pagesetup.imaging_replace_colours_key = {};
        pagesetup.special_colours_key = {};
        pagesetup.icc_tweak_key = {};
    }
    // Targets and charts are printed at their own size, without logo or trimming. Their colour
    // adjustment goes, too, unless the job asks to keep it; one that JOB_NO_COLOUR_ADJUSTMENT has
    // cleared above doesn't come back.
    if (job.flags & JOB_ICC_TARGET || isCalcheckChart(job)) {
        pagesetup.x_factor = pagesetup.y_factor = 1;
        setScaling(pagesetup, SCALING_NONE);
        pagesetup.options2 &= ~(OPTION2_LOGO | OPTION2_TRIM);
        if (!(job.flags & JOB_KEEP_COLOUR_ADJUSTMENT)) pagesetup.colour_adjustment_key = {};
    }
    const PAGESCALING scaling = scalingOf(pagesetup);
    if (scaling == SCALING_FIT_WIDTH || scaling == SCALING_FIT_HEIGHT) setScaling(pagesetup, SCALING_NONE);
}

// Whether the page has to be turned to lie like its frame. `job.draxel_frame` must be set. A
// square page never lies across, and a square frame is treated like an upright one.
bool liesAcrossFrame(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!page) return false;
    // Compares inches without dividing, since the two resolutions may differ. 3000 x 2000 pixels
    // at 600 x 300 dpi give 900000 against 1200000: the page is 5 inches wide and 6.67 high, so it
    // is upright although it has more columns.
    const bool landscape = page->width * page->y_resolution > page->height * page->x_resolution;
    const bool portrait = page->width * page->y_resolution < page->height * page->x_resolution;
    return job.draxel_frame->width > job.draxel_frame->height ? portrait : landscape;
}

void warnOfUnusedSize(const PAGESETUP& pagesetup, const KXJOB& job)
{
    const auto [x, y] = scaleOf(pagesetup);
    // A factor of 1.05 passes silently, 1.2 or 0.8 brings the warning.
    const bool is_scaled = std::max(std::abs(x - 1), std::abs(y - 1)) > 0.1;  // less is for a paper that shrinks
    const bool has_logo = pagesetup.options2 & OPTION2_LOGO && pagesetup.logo;
    if (is_scaled || has_logo ||
        std::max({pagesetup.image_width, pagesetup.image_height, pagesetup.crop_left, pagesetup.crop_top,
                  pagesetup.crop_right, pagesetup.crop_bottom}) > 0)
        KXLOG(LOG_LEVEL_WARNING,
              "Job %s is printed without the size, scale, crop or logo of its page set-up: on a template, only the "
              "\"x_scale\" and \"y_scale\" of its frames count (`bin/kxclient help change`)",
              job.name.c_str());
}

void adjustSheet(PAGESETUP& pagesetup, KXJOB& job)
{
    // A page for a frame and a finished sheet both lose size, place, logo and chart. Other jobs
    // return before that and keep theirs.
    if (job.draxel_frame) {
        turnLikeFrame(pagesetup, *job.draxel_frame);
        if (rotationOf(pagesetup) == ROTATION_FIT)
            setRotation(pagesetup, liesAcrossFrame(job) ? ROTATION_90 : ROTATION_NONE);
        // The page stays contone here, while the branch for the sheet leaves the screening method
        // alone. mergePagesetup has compared the method with the driver before, so clearing it now
        // doesn't make that check fail.
        pagesetup.screening_method = pagesetup.simulated_screening_method = 0;
        pagesetup.options2 &= ~OPTION2_SCREENPRINT;
    } else if (isDraxelNestedKXJOB(job)) {
        // It has to look at scale, crop and logo before they are cleared below.
        warnOfUnusedSize(pagesetup, job);
        setRotation(pagesetup, ROTATION_NONE);
        // Kept aside, since clearing the colour adjustments would lose the tables that films still
        // need.
        const auto first_table = pagesetup.first_separation_table_key,
                   second_table = pagesetup.second_separation_table_key;
        clearColourAdjustments(pagesetup);
        if (pagesetup.options2 & OPTION2_SCREENPRINT) {  // films pass the colour stage after their sheet was made
            pagesetup.first_separation_table_key = first_table;
            pagesetup.second_separation_table_key = second_table;
        }
        pagesetup.options1 &= ~OPTION1_RETAIN_BLACK;
        pagesetup.options2 &= ~OPTION2_COLOUR_MANAGEMENT;
        pagesetup.options3 = (pagesetup.options3 & ~OPTION3_NESTING) | OPTION3_EMBEDDED_ICC;
    } else {
        return;
    }
    setScaling(pagesetup, SCALING_NONE);
    clearScales(pagesetup);
    clearPlacement(pagesetup);
    if (pagesetup.options2 & OPTION2_CALCHECK_CHART && !job.draxel_frame)
        KXLOG(LOG_LEVEL_WARNING,
              "Job %s is printed without its calibration chart: a template's sheet has no place for it",
              job.name.c_str());
    pagesetup.options2 &= ~(OPTION2_LOGO | OPTION2_TRIM | OPTION2_CALCHECK_CHART);
}

// Whether the page is printed by itself.
void setNesting(PAGESETUP& pagesetup, KXJOB& job)
{
    // A chart that the printer measures itself keeps the page out of a nest, even if the set-up or
    // the job asks for one. On a template's sheet adjustSheet has already removed the chart, so
    // this has to run after it.
    const bool measured = pagesetup.options2 & OPTION2_CALCHECK_CHART && pagesetup.measuring_file_name == "printer.so";
    if (pagesetup.options3 & OPTION3_NESTING) job.flags |= JOB_NEST;
    if (measured) job.flags &= ~JOB_NEST;
    if (isDraxelNestedKXJOB(job)) {
        job.flags &= ~(JOB_NEST | JOB_MANUAL_NEST);
        pagesetup.options2 &= ~OPTION2_RENDER_EFFECTS;
    }
}

enum RESULT { DONE, CANCELLED, FAILED };

// `start` is where the time counts from: the submit time for a job that was split, the start of
// the pipeline for one that was rendered.
void finish(KXJOB& job, const KXSTEPLOG& log, std::int64_t start)
{
    job.done_time = std::time(nullptr);
    job.render_time = static_cast<int>(job.done_time - start);
    keepWarnings(job, log);
    updateJobStep(job, 100);
    KXLOG(LOG_LEVEL_JOB, "Rendering time: %s for job %s ", ElapsedTime(job.render_time).c_str(), job.name.c_str());
}

RESULT render(KXJOB& job, ABORTFLAG& abort, const KXSTEPLOG& log, std::optional<PAGESETUP> pagesetup)
{
    if (!mergePagesetup(job, pagesetup)) return FAILED;
    const unsigned plain_chart = JOB_ICC_TARGET | JOB_NO_COLOUR_ADJUSTMENTS;
    // The chart survives on a film only if the job has both flags of `plain_chart`; one of them
    // alone isn't enough.
    if (pagesetup->options2 & OPTION2_CALCHECK_CHART && pagesetup->options2 & OPTION2_SCREENPRINT &&
        (job.flags & plain_chart) != plain_chart) {
        KXLOG(LOG_LEVEL_WARNING, "Calcheck charts are not supported in screenprinting mode. Disabling chart");
        pagesetup->options2 &= ~OPTION2_CALCHECK_CHART;
    }
    // Set anew on each try, since the job may still carry the flag from an earlier one with
    // another set-up.
    job.flags2 &= ~JOB2_DRAXEL_SCREENPRINT;
    if (pagesetup->options2 & OPTION2_SCREENPRINT && isDraxelKXJOB(job)) job.flags2 |= JOB2_DRAXEL_SCREENPRINT;
    job.submit_time = std::time(nullptr);
    if (!isCalcheckChart(job) && !isDraxelScreenprintSJOB(job) &&
        !(job.flags & (JOB_NO_SEPARATIONS | JOB_ICC_TARGET))) {
        // No value means that splitting failed or was aborted, and the abort flag tells which. An
        // empty list means that there is nothing to split and the job goes on as it is. The set-up
        // is handed over before the adjustments below.
        auto parts = splitJob(job, *pagesetup, abort);
        if (!parts) return abort ? CANCELLED : FAILED;
        if (!parts->empty()) {
            // Times and warnings are written while the job still exists; then its parts take its
            // place.
            finish(job, log, job.submit_time);
            return replaceByParts(job, std::move(*parts)) ? FAILED : DONE;
        }
    }
    // The order counts: adjustSheet overrides colour options that adjustColours has set, and
    // clears the nesting and chart options that setNesting reads.
    adjustColours(*pagesetup, job);
    adjustSheet(*pagesetup, job);
    setNesting(*pagesetup, job);

    RENDERPIPELINE pipeline(isDraxelNestedKXJOB(job) ? draxel_rendering_pipeline : rendering_pipeline, job, *pagesetup,
                            abort);
    // An earlier try may have left rendered pages, which would otherwise stand beside the new
    // ones.
    cleanupRenderJobPages(job);
    beginJobStep(job, *pagesetup);
    const std::int64_t start = std::time(nullptr);

    // Any result but 0 ends the job. In imaging a positive one means that the document has no
    // further page, but here the page has to exist.
    if (pipeline.initPage(job, *pagesetup)) return abort ? CANCELLED : FAILED;
    updateJobStep(job, 0);
    if (const int result = pipeline.runPage(job)) return result > 0 ? CANCELLED : FAILED;

    recountJobSize(job);
    finish(job, log, start);
    // Comes last, when sizes, times and warnings are in the job, since the next queue may take it
    // at once.
    KXJobPushNextQueue(job.id);
    return DONE;
}

}  // namespace

// Returns 0 if the job is done, was split, cancelled, or lost its printer, and -1 if it failed. In
// that case the job is written back for the caller to deal with.
int RenderJob(KXJOB& job, ABORTFLAG& abort, const KXSTEPLOG& log, std::optional<PAGESETUP> pagesetup)
{
    if (job.input_pages.empty()) job.input_pages.emplace_back();
    // setNesting may set or clear this flag. What the job came with is noted here and put back if
    // it doesn't finish.
    const unsigned asked_to_nest = job.flags & JOB_NEST;
    const RESULT result = guarded(FAILED, [&] { return render(job, abort, log, std::move(pagesetup)); });
    if (result == DONE) return 0;
    cleanupRenderJobPages(job);
    // Has to be asked before the printer is cleared below. A job whose printer has gone is stopped
    // instead of failed; on a node it counts as failed.
    const bool lost_printer = result == FAILED && !render_slave && KXJobLacksPrinter(job);
    job.printer_id = 0;  // the next try chooses anew
    job.driver_file_name.clear();
    job.flags = (job.flags & ~unsigned(JOB_NEST)) | asked_to_nest;  // its set-up may no longer nest by then
    if (result != FAILED || lost_printer) {
        stopJobStep(job);
        return 0;
    }
    writeJobBack(job);
    return -1;
}
