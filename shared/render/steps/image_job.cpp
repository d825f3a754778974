#include "shared/render/steps/image_job.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/text.h"
#include "kxlib/threads/guarded.h"
#include "shared/render/job/driver_fit.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/job/process.h"
#include "shared/render/stages/tables.h"

#include <algorithm>
#include <ctime>

namespace {

// Imaging leaves colours and layout to rendering: what only that needs is taken out of the copy.
void prepareForImaging(PAGESETUP& pagesetup, const KXJOB& job)
{
    const auto replace_colours_key = pagesetup.replace_colours_key;
    const auto special_colours_key = pagesetup.special_colours_key;
    clearColourAdjustments(pagesetup);
    pagesetup.imaging_replace_colours_key = replace_colours_key;
    pagesetup.special_colours_key = special_colours_key;  // its colours need plates of their own
    pagesetup.screening_method = 0;
    pagesetup.options2 &= ~OPTION2_COLOUR_MANAGEMENT;
    pagesetup.options3 &= ~(OPTION3_EMBEDDED_ICC | OPTION3_COLOUR_ADJUSTMENT);

    if (job.origin_key.isSet()) {
        setScaling(pagesetup, SCALING_NONE);
        setRotation(pagesetup, ROTATION_NONE);
        clearScales(pagesetup);
    }
    if (job.flags & JOB_ICC_TARGET || isCalcheckChart(job)) {
        pagesetup.x_factor = pagesetup.y_factor = 1;
        setScaling(pagesetup, SCALING_NONE);
        pagesetup.options2 &= ~OPTION2_TRIM;
    }
}

// The page is made to fit its frame on the sheet.
void prepareForFrame(PAGESETUP& pagesetup, DRAXELFRAME& frame)
{
    setScaling(pagesetup, SCALING_DRAXEL);
    turnLikeFrame(pagesetup, frame);
    clearScales(pagesetup);
    pagesetup.x_factor = frame.x_scale;
    pagesetup.y_factor = frame.y_scale;
    if (frame.swap && (frame.rotation == DRAXEL_90 || frame.rotation == DRAXEL_270))
        std::swap(pagesetup.x_factor, pagesetup.y_factor);
    pagesetup.options1 &= ~(OPTION1_LAYOUT_A | OPTION1_LAYOUT_B);
    pagesetup.options2 &= ~(OPTION2_LOGO | OPTION2_TRIM);
}

// The set-up that the job is imaged with, merged and prepared. Empty: it failed.
std::optional<PAGESETUP> imagingPagesetup(KXJOB& job)
{
    const auto failed = [&job](const char* what) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to %s for job %s", what, job.name.c_str());
        return std::nullopt;
    };
    if (imagingSettings().fixed_jobtickets && loadJobticketIntoKXJOB(job)) return failed("resolve jobticket");
    std::optional<PAGESETUP> pagesetup = storedPagesetupOf(job);
    if (!pagesetup) return failed("get pagesetup");
    if (!job.copies) job.copies = std::max(1u, pagesetup->copies);
    if (loadJobticketIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("load jobticket");
    if (job.flags & JOB_ROTATE_90) setRotation(*pagesetup, ROTATION_90);
    if (loadMediaIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("load Media setup");
    if (!fitPagesetupToDriver(*pagesetup, job)) return std::nullopt;
    if (job.publication_name.empty() && pagesetup->options2 & OPTION2_PUBLICATION) {
        job.publication_name = job.name + "_" + std::to_string(AllocateUniqueNumber());
        job.publication_hash = StringHash(job.publication_name);
        updateJobStep(job, 0);
    }
    prepareForImaging(*pagesetup, job);
    if (job.draxel_frame) prepareForFrame(*pagesetup, *job.draxel_frame);
    if (job.draxel_frame && job.flags & JOB_ROTATE_90)
        KXLOG(LOG_LEVEL_WARNING, "%s isn't rotated: its template says how pages lie", job.name.c_str());
    return pagesetup;
}

// Images for layouts keep their own colours and a fixed, low resolution; no set-up of a user counts.
PAGESETUP assetPagesetup()
{
    const SYSTEMSETTINGS settings = KXGetSystemSettings().value_or(SYSTEMSETTINGS());
    PAGESETUP pagesetup;
    pagesetup.x_resolution = pagesetup.y_resolution = 96;
    pagesetup.colourspace = CS_CMYK;
    pagesetup.plain_option = 1;
    pagesetup.intent = pagesetup.intent_rgb = 1;
    nameUsualProfiles(pagesetup.press_profile, pagesetup.rgb_profile, settings);
    pagesetup.output_profile = usualOutputProfile(CS_CMYK, settings);
    pagesetup.options3 = OPTION3_MEDIA_MERGED | OPTION3_ASSET;
    return pagesetup;
}

// The imaged page leaves for the next queue, and the job for the page after it comes in, in one step: nothing is lost
// or done twice. Until then the page has the document's own number of copies, with which a stop would begin it anew.
int moveOn(KXJOB& job, const std::optional<KXJOB>& next, unsigned copies)
{
    updateJobStep(job, 100);
    job.copies = copies;
    if (KXJobPushNextQueue(job.id, next, [=](KXJOB& page) { page.copies = copies; })) return -1;
    return next && render_slave ? std::min(0, render_slave.job_added(job, next->id)) : 0;
}

enum RESULT { DONE, NO_PAGE, NO_ROOM, CANCELLED, FAILED };

// One page: the chain, then times and sizes.
RESULT imagePage(RENDERPIPELINE& pipeline, KXJOB& job, PAGESETUP& pagesetup, JOBSLOT& slot, const KXSTEPLOG& log,
                 unsigned last_page)
{
    const unsigned page = std::max(1u, job.document_page);
    const int made = pipeline.initPage(job, pagesetup);
    if (slot.abort_flag) return CANCELLED;
    if (made > 0) return NO_PAGE;
    if (page > last_page) {
        refuseFurtherPages(job, last_page);
        return FAILED;
    }
    if (made) return FAILED;
    if (slot.has_room_for && !slot.has_room_for(job)) return NO_ROOM;
    if (const unsigned number = pipeline.stages.front()->page_number; number && !job.document_name.empty())
        job.name = nameOfPage(job.document_name, number);
    updateJobStep(job, 0);

    if (const int result = pipeline.runPage(job)) return result > 0 ? CANCELLED : FAILED;
    keepWarnings(job, log);
    recountJobSize(job);
    job.done_time = std::time(nullptr);
    job.image_time = static_cast<int>(job.done_time - job.submit_time);
    // the number tells front from back
    const bool numbered = !job.publication_name.empty() || job.flags2 & JOB2_DUPLEX;
    RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (numbered && imaged && !imaged->page_number) imaged->page_number = page;
    return DONE;
}

// Images the document from its next page on, as long as no page fails.
RESULT imagePages(KXJOB& job, JOBSLOT& slot, KXSTEPLOG& log, PAGESETUP pagesetup, unsigned last_page)
{
    const bool asset = job.queue == QUEUE_ASSET;
    RENDERPIPELINE pipeline(asset ? asset_pipeline : imaging_pipeline, job, pagesetup, slot.abort_flag);
    const bool one_page = isForOnePage(job);
    const bool goes_on = job.document_page > 1 && !one_page;  // where a stop or a failure left it

    const SERVER_COLOURSPACE colourspace = pagesetup.colourspace;
    for (bool is_first = true;; is_first = false) {
        pagesetup.colourspace = colourspace;
        const RESULT result = imagePage(pipeline, job, pagesetup, slot, log, last_page);
        if (result == NO_PAGE && is_first && !goes_on) {
            KXLOG(LOG_LEVEL_ERROR, "Job %s contains no pages", job.name.c_str());
            KXNoteFailureCause(FAILURE_OF_DOCUMENT);
            return FAILED;
        }
        if (result != DONE) return result;

        std::optional<KXJOB> next;
        if (!one_page) next = jobOfNextPage(job, newJobId());
        const std::string elapsed = ElapsedTime(std::time(nullptr) - job.submit_time);
        if (moveOn(job, next, pipeline.stages.front()->copies)) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot add job %s to queue", next ? next->name.c_str() : job.name.c_str());
            return FAILED;
        }
        KXLOG(LOG_LEVEL_JOB, "%s time: %s for job %s ", asset ? "Asset generation" : "Imaging", elapsed.c_str(),
              job.name.c_str());
        if (!next) return DONE;
        job = std::move(*next);
        log.goOnWith(job.id);
    }
}

RESULT imageDocument(KXJOB& job, JOBSLOT& slot, KXSTEPLOG& log)
{
    const std::optional<PAGESETUP> pagesetup = job.queue == QUEUE_ASSET ? assetPagesetup() : imagingPagesetup(job);
    if (!pagesetup) return FAILED;
    beginJobStep(job, *pagesetup);
    if (job.document_name.empty() && job.document_page == 0) job.document_name = job.name;

    // It stays the same when the document goes on after a stop, or behind a page that failed on a node.
    const unsigned pages_before = std::max(1u, job.document_page) - 1;
    const unsigned last_page = (pages_before / slot.most_pages + 1) * slot.most_pages;
    RESULT result;
    do {
        result = guarded(FAILED, [&] { return imagePages(job, slot, log, *pagesetup, last_page); });
        if (result == FAILED) KXNoteFailureCause(FAILURE_OF_PAGE);  // if no other is known
        // What fails on a node is tried once more by its master.
    } while (result == FAILED && !render_slave && passOver(job, log, slot.page_failed));
    return result;
}

}  // namespace

bool passOver(KXJOB& job, KXSTEPLOG& log, const std::function<void(const KXJOB& page)>& page_failed)
{
    if (isForOnePage(job) || log.cause() != FAILURE_OF_PAGE || KXJobLacksPrinter(job)) return false;
    KXLOG(LOG_LEVEL_ERROR, job.queue == QUEUE_ASSET ? "Job %s failed to generate asset" : "Job %s failed to image",
          job.name.c_str());
    takeErrors(job, log);
    cleanupImageJobPages(job);
    if (job.document_name.empty()) job.document_name = job.name;  // a node has failed at its first page
    KXJOB next = jobOfNextPage(job, newJobId()), failed = job;
    failed.status = JOBSTATUS_FAILED;
    failed.percent = 0;
    failed.document_page = std::max(1u, job.document_page);
    if (const unsigned number = firstPageNumber(job) + failed.document_page - 1; number > 1)
        failed.name = nameOfPage(job.document_name, number);
    failed.document_name.clear();
    failed.flags2 |= JOB2_COPIES_TO_COME;
    if (KXJobsChange({{.id = job.id, .edit = [&](KXJOB& queued) { replaceJob(queued, failed); }}}, {next}))
        return false;
    if (page_failed) page_failed(failed);
    job = std::move(next);
    log.goOnWith(job.id);
    return true;
}

void refuseFurtherPages(const KXJOB& job, unsigned last_page)
{
    KXLOG(LOG_LEVEL_ERROR, "Document %s has more than %u pages. The next ones are printed when this job is released",
          job.document_name.c_str(), last_page);
    KXNoteFailureCause(FAILURE_OF_DOCUMENT);
}

void endDocument(KXJOB job)
{
    // an asset that is to be printed is on its way to a template, whose frames are imaged from the document
    const bool imaged_again = job.queue == QUEUE_ASSET && job.pagesetup_key.isSet();
    // a failed page that is released, or one that is drawn otherwise for another printer
    const bool has_other_pages = std::ranges::any_of(KXJobGetGenericQueue(job.queue), [&](const auto& other) {
        return other->id != job.id && other->document == job.document;
    });
    if (job.inputfilter_key.isSet() && job.flags & JOB_DELETE_INPUT_FILES && !imaged_again && !has_other_pages)
        KXJobPageRemoveFilesForDeleteJob(job.input_pages);
    KXJobEndDocument(job.id);
}

int ImageJob(KXJOB& job, JOBSLOT& slot, KXSTEPLOG& log)
{
    const RESULT result = guarded(FAILED, [&] { return imageDocument(job, slot, log); });
    if (result == DONE) return 0;
    if (result == NO_PAGE) {
        endDocument(job);
        return 0;
    }
    cleanupImageJobPages(job);
    const bool lost_printer = job.queue == QUEUE_IMAGE && !render_slave && KXJobLacksPrinter(job);  // a moment ago
    if (result != FAILED || lost_printer) {
        stopJobStep(job);
        return 0;
    }
    writeJobBack(job);
    return -1;
}
