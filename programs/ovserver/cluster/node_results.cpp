/*
 * Turns what a node has made into changes of the queue. takeImagedPage() moves a single page of a
 * document on while the node images the next, and takeNodeResults() settles the rest when the node
 * is done. Both begin with the queued job and the items that the node was given, and enter the
 * node's results into a copy. Files are kept only after the queue has taken a record that names
 * them; until then they go with the NODECALLS object.
 */
#include "programs/ovserver/cluster/node_results.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/earlier_items.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "programs/ovserver/queues/failed_job.h"
#include "shared/daemon/job_results.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/job/job_step.h"
#include "shared/render/steps/image_job.h"
#include "shared/render/steps/split_job.h"

#include <algorithm>
#include <ctime>
#include <utility>

namespace {

// As the node has read it, though the stored items may have changed or gone since.
std::optional<PAGESETUP> givenPagesetup(KXJOB job, const NODECALLS& calls)
{
    // Not used by name, but it must live until the loads below are through: while it does, they
    // see the items that the node was given.
    const KXEARLIERITEMS as_given(calls.givenItems());
    // Changes only this function's copy of the job; the queued record keeps its media.
    if (job.queue == QUEUE_RENDER) dropFormerMedia(job);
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

// The job as it stands here, with what the step has made.
KXJOB resultOf(const KXJOB& made, unsigned id, const KXJOB& queued, const PAGESETUP& given, const NODECALLS& calls)
{
    // The queued record is the base, so the node has a say only in what enterResults() and
    // addMessages() take from it.
    KXJOB job = queued;
    job.id = id;
    job.status = JOBSTATUS_ACTIVE;
    job.node_name.clear();
    job.waits_for.clear();

    PAGESETUP used = given;
    enterResults(made, job, used);
    job.done_time = std::time(nullptr);  // by our clock: the node's may be wrong
    // Needs the process time, so it follows enterResults(). Done at 1000 after 40 seconds gives
    // 960.
    job.submit_time = job.done_time - job.process_time;
    addMessages(job, made.log);
    forgetErrors(job);

    // Without a printer of its own the job keeps the one of the page set-up. `used` is a copy, as
    // `given` serves for the parts of the job, too.
    if (queued.printer_id) used.printer_key = KXDBFindKeyFromId(queued.printer_id);
    const KXEARLIERITEMS as_given(calls.givenItems());
    attachPagesetupAndMediaToKXJOB(job, used);
    return job;
}

// The node's name comes from the queued job, because resultOf() has cleared it in the page.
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
        const KXJOB page = resultOf(calls.report().results.front(), queued.id, queued, pagesetup, calls);
        if (writeJobBack(page)) return 0;  // removed meanwhile
        // Only now does a stored record name the files. It must come before `calls` goes, which
        // would remove them.
        calls.keepFilesOf(page);
        if (KXJobPushNextQueue(queued.id) == 0) logImagingTime(page, queued);
        return 0;
    }
    // A document that still stands at its first page has brought nothing, which is a failure. One
    // that stands at page 4 has moved on before, so it simply ends.
    if (queued.document_page < 2) return -1;
    endDocument(queued);
    return 0;
}

// The page moves on. If the node has split it, its parts are rendered next.
int takeRendered(const KXJOB& queued, const PAGESETUP& pagesetup, NODECALLS& calls)
{
    const std::vector<KXJOB>& results = calls.report().results;
    const auto own = std::ranges::find(results, queued.id, &KXJOB::id);
    // The page itself must be among the results. It may be without anything to print only when
    // parts came with it.
    if (own == results.end() || (results.size() == 1 && std::ranges::none_of(own->output_pages, isToPrint))) {
        KXLOG(LOG_LEVEL_ERROR, "Node %s has rendered nothing", queued.node_name.c_str());
        return -1;
    }
    // The page set-up or its printer may have changed before the node read them.
    if (!own->driver_file_name.empty() && own->driver_file_name != queued.driver_file_name) {
        KXLOG(LOG_LEVEL_SERVER, "Job %s is rendered again: its printer has another driver now", queued.name.c_str());
        // The job is dealt with, hence the 0. Nothing of the node's work is kept, and its files
        // are removed with `calls`.
        KXJobSetStatus(queued.id, JOBSTATUS_WAITING);
        return 0;
    }
    KXJOB job = resultOf(*own, queued.id, queued, pagesetup, calls);
    job.imaged_preview = queued.imaged_preview;
    std::vector<KXJOB> parts;
    for (const KXJOB& made : results) {
        if (made.id == queued.id) continue;
        // The node's numbers for parts mean nothing in this queue, so each part gets a new one.
        parts.push_back(resultOf(made, AllocateJobNo(), queued, pagesetup, calls));
        // resultOf() has made it active, but nobody works on it yet.
        parts.back().status = JOBSTATUS_WAITING;
        parts.back().origin_id = originOfParts(queued);
    }
    const auto rendered = [&job](KXJOB& page) { replaceJob(page, job); };
    // The page's move and its new parts go in with one call, and no file is kept before it has
    // succeeded.
    if (KXJobsChange({{.id = queued.id, .to = along_its_route, .edit = rendered}}, parts)) return 0;  // it is gone
    calls.keepFilesOf(job);
    for (const KXJOB& part : parts) calls.keepFilesOf(part);
    KXLOG(LOG_LEVEL_JOB, "Rendering time: %s for job %s on node %s", ElapsedTime(job.render_time).c_str(),
          job.name.c_str(), queued.node_name.c_str());
    tellIfItWaitsForMedia(job.id);
    return 0;
}

}  // namespace

int takeNodeResults(unsigned job_id, NODECALLS& calls)
{
    // Looked up afresh, since the job may have been changed or removed while the node was at work.
    const std::shared_ptr<const KXJOB> queued = KXJobFindByJobIDReadonly(job_id);
    if (!queued) return 0;  // removed meanwhile; the files go with `calls`
    const std::optional<PAGESETUP> pagesetup = givenPagesetup(*queued, calls);
    if (!pagesetup) return -1;
    return queued->queue == QUEUE_RENDER ? takeRendered(*queued, *pagesetup, calls)
                                         : endImaging(*queued, *pagesetup, calls);
}

int takeImagedPage(unsigned job_id, const KXJOB& page, const KXJOB& next, NODECALLS& calls)
{
    const std::shared_ptr<const KXJOB> queued = KXJobFindByJobIDReadonly(job_id);
    const std::optional<PAGESETUP> pagesetup = queued ? givenPagesetup(*queued, calls) : std::nullopt;
    if (!pagesetup) return -1;
    KXJOB result = resultOf(page, job_id, *queued, *pagesetup, calls);
    // The record keeps the document's copies until the page moves on, and then the page gets its
    // own. With 5 queued and 2 in the result, 5 is written back and 2 is set during the push.
    const unsigned copies = std::exchange(result.copies, queued->copies);
    if (writeJobBack(result)) return -1;
    // Stands between the two changes: if the push fails, the record written above still names
    // these files, so they must stay.
    calls.keepFilesOf(result);
    if (KXJobPushNextQueue(job_id, next, [=](KXJOB& imaged) { imaged.copies = copies; })) return -1;
    logImagingTime(result, *queued);
    return 0;
}
