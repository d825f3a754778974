/*
 * Hands jobs to workers, stops them and cleans up after cancelled ones. KXJobTake makes a job
 * active and passes on its worker's abort flag; cancel ends a job without a worker at once, but
 * for one with a worker it notes the scope in the row and aborts the worker. When such a job is no
 * longer active, keepWorker puts it into q.ending, which endCancelledJobs empties. q is read under
 * q.mutex, which is let go before commit; the entry points run their steps inside change.
 */
#include "kxlib/files/files.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/finished_jobs.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/queue.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <algorithm>

using namespace jobqueue;

namespace {

// Jobs stay so that were cancelled from rendering on.
JOBCHANGE asCancelled(const KXJOB& job)
{
    return changeOf(job, QUEUE_DONE, [](KXJOB& cancelled) {
        cancelled.percent = 0;
        cancelled.waits_for.clear();
    });
}

// The jobs that have become a sheet. For a template's, or one of its frames, these are the page and all frames, once
// nothing else of them is to be printed.
std::vector<unsigned> sourcesOf(const KXJOB& sheet)
{
    if (!sheet.draxel_frame && !(sheet.flags2 & JOB2_DRAXEL_NEST)) return pagesOf(sheet);
    std::vector<unsigned> sources;
    const std::lock_guard lock(q.mutex);
    for (const auto& [id, entry] : q.jobs) {
        if (entry.row.document != sheet.document || entry.row.page != sheet.document_page) continue;
        // One job still to be printed empties the list. The sheet itself may be among those looked
        // at, so callers remove or finish it before endPagesOf comes here.
        if (!isFinished(entry.row.queue)) return {};
        sources.push_back(id);
    }
    return sources;
}

void logCancelled(const KXJOB& job) { KXLOG(LOG_LEVEL_JOB, "Job %s cancelled at user's request", job.name.c_str()); }

// Nobody prints the sheet any more. Its pages end with it, unless copies of them stand on others.
void endPagesOf(const KXJOB& sheet)
{
    CHANGES pages;
    // The record of the sheet is from before it was ended. If its queue was a finished one then,
    // its pages stay as they are.
    for (const unsigned id : isFinished(sheet.queue) ? std::vector<unsigned>() : sourcesOf(sheet)) {
        const std::shared_ptr<const KXJOB> page = recordOf(id);
        const bool was_joined =
            page && (page->queue == QUEUE_NESTED || page->queue == QUEUE_DUPLEXED || page->flags & JOB_ASSET);
        if (!was_joined || isOnSheet(id) || page->flags & JOB_J4) continue;
        if (page->name != sheet.name) logCancelled(*page);
        pages[id] = asCancelled(*page);
    }
    if (!pages.empty()) commit(std::move(pages));
}

// A hot folder has moved the document here, and no other job names it. Before a failed or finished one goes, there is
// time to ask its user; what may cost paper ends at once.
bool hasOnlyCopy(const KXJOB& job)
{
    return job.source.ends_with(" DropFolder") && job.queue != QUEUE_SPOOL && !isFinished(job.queue) &&
           job.status != JOBSTATUS_FAILED && !(job.flags & JOB_J4) && jobsThatName(receivedFile(job).path) == 1;
}

// With the job, until others need the room. What was drawn of it goes. The job may be that of a later page.
int keepDocument(const KXJOB& job)
{
    // The work is done on a copy: a page that is the received file itself leaves it first, so that
    // deletableFiles doesn't offer the document for deletion.
    KXJOB document = job;
    std::erase_if(document.output_pages, [&](const RIPJOBPAGE& page) {  // a plot file is printed as it came
        return !page.files.empty() && page.files[0].path == receivedFile(job).path;
    });
    deleteFiles(deletableFiles(document, false));
    forgetPages(document);
    // nameOfPage with an empty name gives just the ending, which is cut off since the job now
    // stands for the whole document.
    const std::string page = nameOfPage("", job.document_page);
    if (job.document_page > 1 && job.name.ends_with(page)) document.name.resize(job.name.size() - page.size());
    return commit({{job.id, asCancelled(document)}});
}

// A cancelled job that nobody works on goes. The next page of its document may take its place.
int end(const KXJOB& job, KXCANCELSCOPE scope)
{
    const bool rest_failed = job.status == JOBSTATUS_FAILED && job.flags2 & JOB2_REST_FAILED;
    const bool is_page = job.queue == QUEUE_IMAGE && job.document_page > 1 && !isForOnePage(job) && !rest_failed;
    const bool is_at_source = job.queue == QUEUE_SPOOL && job.inputfilter_key.isSet();
    const bool next_page_comes = is_page && scope == CANCEL_PAGE;
    if (!next_page_comes && hasOnlyCopy(job)) return keepDocument(job);
    rememberEnd(job);
    if (!next_page_comes) {
        const int result = remove(job.id, !is_at_source);
        endPagesOf(job);
        return result;
    }
    KXJOB next = jobOfNextPage(job, AllocateJobNo());
    // A held job passes that on; after a failed one the next page waits like others.
    next.status = job.status == JOBSTATUS_HELD ? JOBSTATUS_HELD : JOBSTATUS_WAITING;
    // Read now, because next is moved from within the commit.
    const unsigned next_id = next.id;
    deleteFiles(deletableFiles(job, false));
    return commit({{job.id, {}}, {next_id, entering(std::move(next), true)}});
}

}  // namespace

void jobqueue::keepWorker(ENTRY& entry, ABORTFLAG* worker)
{
    // A null worker leaves the present one in place, as when cancel only writes its scope into the
    // row of an active job.
    if (entry.row.status == JOBSTATUS_ACTIVE) {
        if (worker) entry.worker = worker;
        return;
    }
    entry.worker = nullptr;
    // A job counts as cancelled through its document too, so that pages which came after the
    // cancel end as well.
    const bool cancelled = entry.row.cancelled || q.cancelled_documents.contains(entry.row.document);
    if (cancelled && !isFinished(entry.row.queue)) q.ending.insert(entry.row.id);
}

bool jobqueue::anotherSuspectRuns(const JOBROW& row, const ABORTFLAG* worker)
{
    const auto isSuspect = [](const JOBROW& job) {
        // A suspect counts only at the position noted for it; once the job has moved, it is an
        // ordinary one again.
        const auto found = q.suspects.find(job.id);
        return found != q.suspects.end() && found->second == job.position;
    };
    return isSuspect(row) && std::ranges::any_of(q.suspects, [&](const auto& suspect) {
               const auto other = q.jobs.find(suspect.first);
               return suspect.first != row.id && other != q.jobs.end() && isSuspect(other->second.row) &&
                      other->second.row.status == JOBSTATUS_ACTIVE && other->second.worker != worker;
           });
}

ABORTFLAG* jobqueue::workerOf(unsigned id)
{
    const std::lock_guard lock(q.mutex);
    const ENTRY* const entry = entryOf(id);
    return entry ? entry->worker : nullptr;
}

std::optional<KXCANCELSCOPE> jobqueue::cancelOfWhatFollows(const KXJOB& job)
{
    const std::lock_guard lock(q.mutex);
    const ENTRY* const entry = entryOf(job.id);
    const std::optional<KXCANCELSCOPE> cancelled = entry->row.cancelled;
    // Cancelling just a page in QUEUE_IMAGE doesn't take down what follows, while a wider scope
    // does. In QUEUE_RENDER any scope passes on.
    const bool counts = job.queue == QUEUE_RENDER || (job.queue == QUEUE_IMAGE && cancelled != CANCEL_PAGE);
    return counts ? cancelled : std::nullopt;
}

int jobqueue::cancel(unsigned id, KXCANCELSCOPE scope)
{
    std::optional<JOBROW> row = rowOf(id);
    if (!row) return -1;
    ABORTFLAG* const worker = workerOf(id);
    if (!worker) {
        const std::shared_ptr<const KXJOB> job = recordOf(id);
        if (!isFinished(job->queue)) logCancelled(*job);
        return end(*job, scope);
    }
    row->cancelled = scope;
    // The scope must be in the row before the worker stops, or keepWorker could find the job idle
    // and not cancelled.
    commit({{id, {std::move(row), nullptr}}});
    KXAbort(*worker);
    return 0;
}

void jobqueue::endCancelledJobs()
{
    // Ending one job may put others into the set, so one is taken out at a time.
    while (!q.ending.empty()) {
        const unsigned id = q.ending.extract(q.ending.begin()).value();
        const std::shared_ptr<const KXJOB> job = recordOf(id);
        if (!job) continue;
        const KXCANCELSCOPE scope = [&] {
            const std::lock_guard lock(q.mutex);
            // Without a scope of its own the job was cancelled with its document.
            return q.jobs.at(id).row.cancelled.value_or(CANCEL_DOCUMENT);
        }();
        logCancelled(*job);
        const bool is_kept = (job->queue == QUEUE_RENDER || belongsToPrinters(job->queue)) && !(job->flags & JOB_J4);
        if (!is_kept) {
            end(*job, scope);
            continue;
        }
        commit({{job->id, asCancelled(*job)}});
        endPagesOf(*job);
    }
}

std::shared_ptr<const KXJOB> KXJobTake(const KXJOB& seen, ABORTFLAG& abort, int printer_id)
{
    std::shared_ptr<const KXJOB> taken;
    change([&] {
        JOBROW row;
        {
            const std::lock_guard lock(q.mutex);
            const ENTRY* const entry = entryOf(seen.id);
            // The caller chose from what it saw earlier; if somebody else took, moved or changed
            // the job since, it gets null.
            if (!entry || entry->worker || anotherSuspectRuns(entry->row, &abort)) return -1;
            row = entry->row;
            if (row.queue != seen.queue || row.status != seen.status || row.status > JOBSTATUS_WAITING) return -1;
            if (q.stopped[row.queue] || (printer_id != 0 && row.printer != printer_id)) return -1;
            // Numbers the turns, so that it can be seen which queue and list was served least
            // recently.
            q.last_turns[{row.queue, printerListOf(row)}] = ++q.turns;
        }
        row.status = JOBSTATUS_ACTIVE;
        commit({{seen.id, {std::move(row), nullptr}}}, false, &abort);
        taken = recordOf(seen.id);
        return 0;
    });
    return taken;
}

int KXJobCancel(unsigned id, KXCANCELSCOPE scope)
{
    return change([&] {
        if (scope != CANCEL_DOCUMENT) return cancel(id, scope);
        const std::optional<JOBROW> row = rowOf(id);
        if (!row) return -1;
        std::vector<unsigned> ids;
        {
            const std::lock_guard lock(q.mutex);
            q.cancelled_documents.insert(row->document);
            for (const auto& [other, entry] : q.jobs)
                if (entry.row.document == row->document && !isFinished(entry.row.queue)) ids.push_back(other);
            // The last one may stay with the document, but not if it has failed.
            std::ranges::sort(ids, {},
                              [&](unsigned other) { return std::pair(!q.failed.contains(other), other == id); });
        }
        // Sorted by {not failed, is the given one}: with 4 failed, 5 given and 6 waiting the order
        // is 4, 6, 5. hasOnlyCopy is true only once a single job names the file, so it is the last
        // that can keep the document.
        for (const unsigned other : ids) cancel(other, scope);
        return 0;
    });
}

int KXJobEndDocument(unsigned id)
{
    return change([&] {
        const std::shared_ptr<const KXJOB> job = recordOf(id);
        return job && !runningAsSlave() && hasOnlyCopy(*job) ? keepDocument(*job) : remove(id, true);
    });
}

void KXJobSetQueueState(KXQUEUE queue, bool running)
{
    change([&] {
        const std::lock_guard lock(q.mutex);
        q.stopped.at(queue) = !running;
        // Nobody is marked as cancelled, so the aborted jobs aren't ended by this; KXJobTake
        // refuses the queue until it runs again.
        for (const unsigned id : running ? std::vector<unsigned>() : q.all.ids(queue, 0))
            if (ABORTFLAG* const worker = q.jobs.at(id).worker) KXAbort(*worker);
        q.news.wake = true;
        return 0;
    });
}
