/*
 * Puts frame jobs in the place of a page whose ticket asks for a template. jobConvertToDraxelJob
 * marks a job as an asset and sends it on; later layOutNextAsset picks one from the queue it is
 * given, and layOut swaps it for its frame jobs. Both steps read the template anew through
 * draxelFramesFor, so one that was spoiled in between makes the asset fail. Nothing is kept here
 * between the calls.
 */
#include "programs/ovserver/output/draxel.h"

#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/guarded.h"
#include "programs/ovserver/queues/failed_job.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <ctime>
#include <functional>
#include <set>

namespace {

bool holdsJob(const DRAXELFRAME& frame)
{
    return !(frame.flags & DRAXEL_SKIPPED) &&
           (frame.content.empty() || !(frame.content.front().flags & DRAXEL_SKIPPED));
}

bool spoilsTemplate(const DRAXELFRAME& frame)
{
    // The frame's own flag counts even if the frame is skipped; the content of a skipped frame
    // isn't looked at.
    if (frame.flags & DRAXEL_INVALID) return true;
    return !(frame.flags & DRAXEL_SKIPPED) && !frame.content.empty() && frame.content.front().flags & DRAXEL_INVALID;
}

// Assets that tools hand in have no page set-up.
bool waitsForLayout(const KXJOB& asset)
{
    return asset.status == JOBSTATUS_AVAILABLE && asset.pagesetup_key.isSet() && asset.jobticket &&
           asksForDraxelTemplate(*asset.jobticket);
}

KXJOB frameJob(const KXJOB& asset, const DRAXELFRAME& frame)
{
    KXJOB job = asset;  // its document, and the page to begin with
    job.id = newJobId();
    // By this the frame jobs of one page are gathered again for their sheet.
    job.origin_id = asset.id;
    job.queue = QUEUE_IMAGE;
    job.status = JOBSTATUS_WAITING;
    job.flags = (job.flags & ~JOB_ASSET) | JOB_NEST;
    job.draxel_frame = frame;
    job.submit_time = std::time(nullptr);
    job.percent = 0;
    job.process_time = job.done_time = 0;
    job.output_pages.clear();
    job.imaged_preview.clear();
    job.pagesetup.reset();
    return job;
}

int layOut(const KXJOB& asset)
{
    std::vector<KXJOB> jobs;
    for (const DRAXELFRAME& frame : draxelFramesFor(asset, *asset.jobticket))
        if (std::ranges::none_of(jobs, [&](const KXJOB& job) { return showPageAlike(*job.draxel_frame, frame); }))
            jobs.push_back(frameJob(asset, frame));
    // One call takes the asset out and puts its frame jobs in. Without frames the asset stays
    // where it is, and the caller fails it.
    return jobs.empty() ? -1 : KXJobsChange({{.id = asset.id, .to = QUEUE_DONE}}, std::move(jobs));
}

}  // namespace

bool asksForDraxelTemplate(const JOBTICKET& ticket)
{
    return ticket.flags & JOBTICKET_DRAXEL && ticket.draxel_template_key.isSet();
}

std::vector<DRAXELFRAME> draxelFramesFor(const KXJOB& job, const JOBTICKET& ticket)
{
    std::vector<DRAXELFRAME> frames =
        KXGetDBFileUsingKey(ticket.draxel_template_key).value_or(std::vector<DRAXELFRAME>());
    // Before the skipped frames go: one of them may bear the invalid flag, and a single such frame
    // spoils the whole template.
    if (std::ranges::any_of(frames, spoilsTemplate)) frames.clear();
    std::erase_if(frames, std::not_fn(holdsJob));
    if (frames.empty())
        KXLOG(LOG_LEVEL_ERROR, "Selected Draxel Template contains invalid frame types for job %s", job.name.c_str());
    return frames;
}

bool showPageAlike(DRAXELFRAME a, DRAXELFRAME b)
{
    nameRightAngle(a);
    nameRightAngle(b);
    if (a.rotation != b.rotation || a.x_scale != b.x_scale || a.y_scale != b.y_scale || a.swap != b.swap) return false;
    // For a fitted page only the frame's orientation matters: frames of 4 x 2 and 8 x 4 share a
    // job, one of 2 x 4 needs its own. A square goes with the upright ones.
    if (a.rotation == DRAXEL_FIT) return (a.width > a.height) == (b.width > b.height);
    return a.rotation != DRAXEL_FREE || a.angle == b.angle;
}

int jobConvertToDraxelJob(KXJOB& job)
{
    if (draxelFramesFor(job, *job.jobticket).empty()) return -1;
    job.flags |= JOB_ASSET;
    if (!job.copies)  // an asset is imaged without the page set-up
        if (const auto pagesetup = storedPagesetupOf(job)) job.copies = pagesetup->copies;
    // The push gets only the id, so the flag and the copies have to be stored first.
    writeJobBack(job);
    KXJobPushNextQueue(job.id);
    return 0;
}

int layOutNextAsset(KXQUEUE queue)
{
    std::set<unsigned> begun;  // documents of which an earlier page is still to be drawn, as when they were moved here
    for (const auto& asset : KXJobGetGenericQueue(queue)) {
        // With page 1 of a document waiting and page 2 available behind it, page 2 is passed over,
        // but a page of another document can still be taken.
        if (asset->status <= JOBSTATUS_WAITING) begun.insert(asset->document);
        if (!waitsForLayout(*asset) || begun.contains(asset->document)) continue;
        const KXSTEPLOG log(asset->id);
        if (guarded(-1, [&] { return layOut(*asset); }) != 0) {
            KXJOB failed = *asset;
            failJob(failed, log);
        }
        // Also after a failure: one asset is dealt with in each call.
        return 1;
    }
    return 0;
}
