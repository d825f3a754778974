#include "programs/ovserver/cluster/node_results.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/output/output.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"
#include "shared/render/steps/image_job.h"

#include <algorithm>

namespace {

std::optional<PAGESETUP> mergedPagesetup(const KXJOB& job)
{
    const auto failed = [&](const char* what) {
        KXLOG(LOG_LEVEL_ERROR, "Could not load %s for job %s", what, job.name.c_str());
        return std::nullopt;
    };
    std::optional<PAGESETUP> pagesetup = storedPagesetupOf(job);
    if (!pagesetup) return failed("pagetup");
    if (loadJobticketIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("jobticket setup");
    if (loadMediaIntoPagesetupUsingKXJOB(*pagesetup, job)) return failed("media");
    return pagesetup;
}

// The node's record, with all that the node has no say in. Its page set-up is the one that the step has worked with,
// since nesting and duplexing go on with that.
KXJOB resultOf(KXJOB made, unsigned id, const KXJOB& queued, const PAGESETUP& ours)
{
    made.id = id;
    made.status = JOBSTATUS_ACTIVE;
    made.queue = queued.queue;
    made.ownership = queued.ownership;
    made.source = queued.source;
    made.input_pages = queued.input_pages;
    made.pagesetup_key = queued.pagesetup_key;
    made.inputfilter_key = queued.inputfilter_key;
    made.media_key = queued.media_key;
    made.jobticket_key = queued.jobticket_key;
    made.jobticket = queued.jobticket;
    made.printer_id = queued.printer_id;
    made.driver_file_name = queued.driver_file_name;
    made.waits_for.clear();
    made.flags = (made.flags & ~JOB_DELETE_INPUT_FILES) | (queued.flags & JOB_DELETE_INPUT_FILES);
    made.node_name.clear();
    addMessages(made, queued.log);
    forgetErrors(made);
    PAGESETUP used = made.pagesetup ? *made.pagesetup : ours;
    used.key = ours.key;
    used.printer_key = ours.printer_key;
    if (queued.printer_id) used.printer_key = KXDBFindKeyFromId(queued.printer_id);
    used.media_key = ours.media_key;
    used.logo = ours.logo;
    const KXATTACHED<MEDIASETUP> as_rendered = made.media;
    attachPagesetupAndMediaToKXJOB(made, used);
    if (as_rendered) made.media = as_rendered;  // the stored one may have changed since
    return made;
}

void logImagingTime(const KXJOB& page, const KXJOB& queued)
{
    KXLOG(LOG_LEVEL_JOB, "Imaging time: %s for job %s on node %s", ElapsedTime(page.image_time).c_str(),
          page.name.c_str(), queued.node_name.c_str());
}

// The document's pages have moved on, and the job was made for one that did not come. Or it is for one page.
int endImaging(const KXJOB& queued, const PAGESETUP& pagesetup, NODECALLS& calls)
{
    if (isForOnePage(queued)) {
        if (calls.report().results.empty()) return -1;
        const KXJOB page = resultOf(calls.report().results.front(), queued.id, queued, pagesetup);
        if (writeJobBack(page)) return 0;  // removed meanwhile
        calls.keepFilesOf(page);
        if (KXJobPushNextQueue(queued.id) == 0) logImagingTime(page, queued);
        return 0;
    }
    if (queued.document_page < 2) return -1;
    endDocument(queued);
    return 0;
}

// The jobs into which the node has split this one are rendered next: all of them, or none.
int takeParts(const KXJOB& queued, const PAGESETUP& pagesetup, NODECALLS& calls)
{
    std::vector<unsigned> added;
    for (const KXJOB& made : calls.report().results) {
        if (made.id == queued.id) continue;
        KXJOB part = resultOf(made, AllocateJobNo(), queued, pagesetup);
        part.status = JOBSTATUS_WAITING;
        if (KXJobAddToQueue(part)) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot add job to queue");
            for (const unsigned id : added) KXJobRemove(id, false);
            return -1;
        }
        calls.keepFilesOf(part);
        added.push_back(part.id);
    }
    return 0;
}

int takeRendered(const KXJOB& queued, const PAGESETUP& pagesetup, NODECALLS& calls)
{
    const std::vector<KXJOB>& results = calls.report().results;
    if (results.empty() || takeParts(queued, pagesetup, calls)) return -1;
    const auto own = std::ranges::find(results, queued.id, &KXJOB::id);
    if (own == results.end()) {
        KXJobRemove(queued.id);  // its parts stand for it
        return 0;
    }
    // The page set-up or its printer may have changed before the node read them.
    if (!own->driver_file_name.empty() && own->driver_file_name != queued.driver_file_name) {
        KXLOG(LOG_LEVEL_SERVER, "Job %s is rendered again: its printer has another driver now", queued.name.c_str());
        KXJobSetStatus(queued.id, JOBSTATUS_WAITING);
        return 0;
    }
    KXJOB job = resultOf(*own, queued.id, queued, pagesetup);
    job.imaged_preview = queued.imaged_preview;
    if (writeJobBack(job)) return 0;  // removed meanwhile
    calls.keepFilesOf(job);
    KXLOG(LOG_LEVEL_JOB, "Rendering time: %s for job %s on node %s", ElapsedTime(job.render_time).c_str(),
          job.name.c_str(), queued.node_name.c_str());
    const bool prints = std::ranges::any_of(job.output_pages, [](const RIPJOBPAGE& page) {
        return page.type == PAGE_PRINT || page.type == PAGE_NEST || page.type == PAGE_DUPLEX;
    });
    prints ? KXJobPushNextQueue(job.id) : KXJobPushToDoneQueue(job.id);
    KXOutputJobRendered(job.id);
    return 0;
}

}  // namespace

int takeNodeResults(unsigned job_id, NODECALLS& calls)
{
    const std::shared_ptr<const KXJOB> queued = KXJobFindByJobIDReadonly(job_id);
    if (!queued) return 0;  // removed meanwhile; the files go with `calls`
    const std::optional<PAGESETUP> pagesetup = mergedPagesetup(*queued);
    if (!pagesetup) return -1;
    return queued->queue == QUEUE_RENDER ? takeRendered(*queued, *pagesetup, calls)
                                         : endImaging(*queued, *pagesetup, calls);
}

int takeImagedPage(unsigned job_id, const KXJOB& page, const KXJOB& next, NODECALLS& calls)
{
    const std::shared_ptr<const KXJOB> queued = KXJobFindByJobIDReadonly(job_id);
    const std::optional<PAGESETUP> pagesetup = queued ? mergedPagesetup(*queued) : std::nullopt;
    if (!pagesetup) return -1;
    const KXJOB result = resultOf(page, job_id, *queued, *pagesetup);
    if (writeJobBack(result)) return -1;
    calls.keepFilesOf(result);
    if (KXJobPushNextQueue(job_id, next)) return -1;
    logImagingTime(result, *queued);
    return 0;
}
