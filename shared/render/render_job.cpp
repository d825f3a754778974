/*
 * Takes one job through the render pipeline and settles where it goes afterwards. RenderJob calls
 * render, which has mergePagesetup complete the page set-up, builds the pipeline from it, drops
 * old pages and runs the page. The outcome comes back as DONE, CANCELLED or FAILED, and RenderJob
 * turns it into clean-up, queue moves and a return value. The caller's job record is changed along
 * the way, even when a later step fails.
 */
#include "shared/render/render_job.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "shared/render/printer_driver.h"
#include "shared/render/process.h"
#include "shared/render/tables.h"

#include <algorithm>
#include <ctime>
#include <new>

namespace {

// The old rotation is cleared before the new one goes in from bit 6 up; otherwise the bits of both
// would mix.
void setRotation(PAGESETUP& pagesetup, PAGEROTATION rotation) { pagesetup.options1 = (pagesetup.options1 & ~OPTION1_ROTATION) | rotation << 6; }

// The stored set-up, or the given one, with job ticket and media set-up merged in, at the resolution that the driver chooses.
bool mergePagesetup(KXJOB& job, std::optional<PAGESETUP>& pagesetup)
{
    const auto failed = [&job](const char* what) {
        KXLOG(LOG_LEVEL_ERROR, "Unable to %s for job %s", what, job.name.c_str());
        return false;
    };
    if (!pagesetup) {
        pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key);
        if (!pagesetup) return failed("get pagesetup");
        pagesetup->key = job.pagesetup_key;
        // A stored set-up gets both merges anew, whatever its flags say; one given by the caller
        // keeps its flags and skips the merges it has had.
        pagesetup->options3 &= ~(OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED);
    }
    if (!(pagesetup->options3 & OPTION3_JOBTICKET_MERGED) && loadJobticketIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("load jobticket");
    // Stands after the job ticket so that the ticket's count is seen. A job with 0 copies takes
    // the set-up's, and 0 there becomes 1.
    if (!job.copies) job.copies = std::max(1u, pagesetup->copies);
    if (job.flags & JOB_ROTATE_90) setRotation(*pagesetup, ROTATION_90);
    if (!(pagesetup->options3 & OPTION3_MEDIA_MERGED) && loadMediaIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("load Media setup");

    const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByPagesetupKey(pagesetup->key);
    if (!info) return failed("get printer info");
    if (!(info->flags & OUTPUTDRIVER_PAGE_API)) job.flags2 &= ~JOB2_DUPLEX;
    const bool takes_dots = info->flags & OUTPUTDRIVER_SCREENED;
    // Driver and set-up must agree on who makes the dots; a mismatch either way fails the job
    // before its old pages are dropped.
    if (takes_dots != pagesetupWillScreen(*pagesetup)) {
        KXLOG(LOG_LEVEL_ERROR, takes_dots ? "Media is configured for no screening, however device requires screened output for job %s"
                                          : "Media is configured for screening, however device requires contone output for job %s", job.name.c_str());
        return false;
    }
    return GetResolutionFromOutputDriver(*pagesetup) ? failed("get printer") : true;
}

enum RESULT { DONE, CANCELLED, FAILED };

RESULT render(KXJOB& job, ABORTFLAG& abort, std::optional<PAGESETUP> pagesetup)
{
    if (!mergePagesetup(job, pagesetup)) return FAILED;
    job.submit_time = std::time(nullptr);
    RENDERPIPELINE pipeline(isDraxelNestedKXJOB(job) ? draxel_rendering_pipeline : rendering_pipeline, job, *pagesetup, abort);
    cleanupRenderJobPages(job);
    attachPagesetupAndMediaToKXJOB(job, *pagesetup);
    // Taken again so that render_time leaves out the merging and clean-up above.
    const std::int64_t start = job.submit_time = std::time(nullptr);

    if (pipeline.initPage(job, *pagesetup)) return abort ? CANCELLED : FAILED;
    updateJobStep(job, 0);
    // The sign tells a cancelled run from a failed one; after initPage the abort flag does.
    if (const int result = pipeline.runPage(job)) return result > 0 ? CANCELLED : FAILED;

    recountJobSize(job);
    job.done_time = std::time(nullptr);
    job.render_time = static_cast<int>(job.done_time - start);
    updateJobStep(job, 100);
    if (!render_slave) KXJobPushNextQueue(job.id);
    KXLOG(LOG_LEVEL_JOB, "Rendering time: %s for job %s ", ElapsedTime(job.render_time).c_str(), job.name.c_str());
    return DONE;
}

}   // namespace

int RenderJob(KXJOB& job, ABORTFLAG& abort, std::optional<PAGESETUP> pagesetup)
{
    const KXLOGJOB log(job.id);
    if (job.input_pages.empty()) job.input_pages.emplace_back();
    RESULT result = FAILED;
    try {
        result = render(job, abort, std::move(pagesetup));
    } catch (const std::bad_alloc&) {
        // The result is still FAILED here, so lack of memory takes the path of any other failure.
        KXLOG(LOG_LEVEL_ERROR, "Cannot allocate memory");
    }
    if (result == DONE) return 0;
    if (result == FAILED) {
        cleanupRenderJobPages(job);
        failJobStep(job);
        return -1;
    }
    if (server_shutting_down) {
        cleanupRenderJobPages(job);
        stopJobStep(job);
        return 0;
    }
    KXLOG(LOG_LEVEL_JOB, "Job %s cancelled at user's request", job.name.c_str());
    if (job.flags & JOB_J4) {
        // Returns at once, since the steps below would work on a removed job.
        KXJobRemove(job.id, false);
        return 0;
    }
    cleanupRenderJobPages(job);
    updateJobStep(job, 0);
    KXJobPushToDoneQueue(job.id);
    return 0;
}
