#include "programs/ovserver/cluster/node_results.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/output/output.h"
#include "shared/render/job/job_step.h"

#include <algorithm>

namespace {

std::optional<PAGESETUP> mergedPagesetup(const KXJOB& job)
{
    const auto failed = [&](const char* what) {
        KXLOG(LOG_LEVEL_ERROR, "Could not load %s for job %s", what, job.name.c_str());
        return std::nullopt;
    };
    std::optional<PAGESETUP> pagesetup = KXGetDBFileUsingKey<TYPE_PAGESETUP>(job.pagesetup_key);
    if (!pagesetup) return failed("pagetup");
    pagesetup->key = job.pagesetup_key;
    pagesetup->options3 &= ~(OPTION3_JOBTICKET_MERGED | OPTION3_MEDIA_MERGED);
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

KXJOB jobWaitingForPage(KXJOB document, const KXJOB& page)
{
    document.id = AllocateJobNo();
    document.name = page.name;
    document.document_name = page.document_name;
    document.document_page = page.document_page;
    return document;
}

// Page by page, as imaging here does it: the job for the page after it comes in with the same step by which a page
// leaves, so a kill in between loses and doubles nothing.
int takePages(const KXJOB& queued, const PAGESETUP& pagesetup, NODECALLS& calls)
{
    const std::vector<KXJOB>& pages = calls.report().results;
    if (pages.empty() && queued.document_page < 2) return -1;
    unsigned id = queued.id;
    for (std::size_t i = 0; i < pages.size(); ++i) {
        const KXJOB page = resultOf(pages[i], id, queued, pagesetup);
        std::optional<KXJOB> next;
        if (i + 1 < pages.size()) next = jobWaitingForPage(queued, pages[i + 1]);
        if (KXJobUpdate(id, page)) return 0;  // removed meanwhile, and the rest of the document with it
        calls.keepFilesOf(page);
        if (KXJobPushNextQueue(id, next)) return 0;
        KXLOG(LOG_LEVEL_JOB, "Imaging time: %s for job %s on node %s", ElapsedTime(page.image_time).c_str(),
              page.name.c_str(), queued.node_name.c_str());
        if (next) id = next->id;
    }
    // the job of a frame takes one page, and other frames take the same
    const bool document_ended = !queued.draxel_frame;
    if (document_ended && queued.inputfilter_key.isSet() && queued.flags & JOB_DELETE_INPUT_FILES) {
        std::vector<RIPJOBPAGE> input = queued.input_pages;
        KXJobPageRemoveFilesForDeleteJob(input);
    }
    if (pages.empty()) KXJobRemove(queued.id);  // it was made for a page that did not come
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
    if (KXJobUpdate(job.id, job)) return 0;  // removed meanwhile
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
                                         : takePages(*queued, *pagesetup, calls);
}
