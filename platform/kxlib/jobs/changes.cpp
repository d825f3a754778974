/*
 * Carries out changes to the job queues, in memory and in the queue's file. Functions that change
 * jobs pass their work to change(), which admits one at a time under q.changing; changeOf and
 * entering prepare rows and records there, and commit writes them and shows them in q.jobs. What
 * listeners are to hear gathers in q.news and is told once the lock is free. Progress takes a
 * shorter way: it alters the entry under q.mutex and is told without being written.
 */
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/queue.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <filesystem>

namespace fs = std::filesystem;
using namespace jobqueue;

namespace {

void tell(const NEWS& news)
{
    if (news.wake) KXJOBNotifyQueueListeners();
    // The shared pointer keeps the callbacks alive while they run without q.mutex, even if others
    // are set meanwhile.
    std::shared_ptr<const KXJOBCALLBACKS> callbacks;
    {
        const std::lock_guard lock(q.mutex);
        callbacks = q.callbacks;
    }
    if (!callbacks) return;
    if (callbacks->queue_changed)
        for (const auto& [queue, printer] : news.lists) callbacks->queue_changed(queue, printer);
    if (news.jobs.size() == 1 && callbacks->job_changed) {
        callbacks->job_changed(news.jobs[0].id, &news.jobs[0].owner, news.jobs[0].flags);
    } else if (news.jobs.size() > 1 && callbacks->jobs_changed) {
        std::vector<unsigned> ids;
        for (const NEWS::JOB& job : news.jobs) ids.push_back(job.id);
        callbacks->jobs_changed(ids);
    }
}

void takeOver(JOBROW& row, const KXJOB& job)
{
    row.status = job.status;
    row.printer = KXJobPrinterId(job);
    row.flags = job.flags;
    row.owner = job.ownership.value_or(OWNERSHIP{});
    row.done = job.done_time;
    row.received = receivedFile(job).path;
    row.page = job.document_page;
    row.pages = pagesOf(job);
}

// Nobody knows any more what a rescued document was to be printed with, so it waits for somebody who says it.
void holdUntilItHasPagesetup(KXJOB& job)
{
    if (!isRescued(job) || job.pagesetup_key.isSet()) return;
    job.status = JOBSTATUS_HELD;
    job.waits_for = "the queue had lost this document: move it to a page set-up to print it, or cancel it";
}

// A record for the queue to keep. It shows what the row says.
std::shared_ptr<const KXJOB> ownRecord(KXJOB job, const JOBROW& row)
{
    job.id = row.id;
    job.queue = row.queue;
    job.status = row.status;
    job.document = row.document;
    q.file.share(job);
    return std::shared_ptr<const KXJOB>(new KXJOB(std::move(job)));
}

// Those in front stand in the order of their numbers.
std::int64_t placeFor(const JOBROW& row, bool in_front)
{
    // Jobs 7 and 9 stand as 7, 9 even if 9 was put in front first, since the place comes from the
    // number.
    constexpr std::int64_t before_others = before_all_jobs / 2;
    if (in_front) return before_others + row.id;
    if (row.queue != QUEUE_PRINT) return ++q.last;
    const std::lock_guard lock(q.mutex);
    return placeToPrint(row);
}

// What is on disk now. With `mutex` held.
void show(unsigned id, JOBCHANGE change, ABORTFLAG* worker)
{
    const auto changed = [](const JOBROW& row) {
        q.news.lists.insert({row.queue, belongsToPrinters(row.queue) ? row.printer : 0});
        q.news.wake = true;
    };
    const auto [found, is_new] = q.jobs.try_emplace(id);
    ENTRY& entry = found->second;
    const JOBROW before = entry.row;
    if (!is_new) unlist(before);
    if (!change.row) {
        q.jobs.erase(found);
        changed(before);
        return;
    }
    entry.row = std::move(*change.row);
    list(entry.row);
    keepWorker(entry, worker);
    if (change.record) {
        ++entry.version;
        entry.percent.reset();
        entry.process_time.reset();
    }
    const bool moved = !is_new && before.queue != entry.row.queue;
    if (moved && !isFinished(entry.row.queue)) entry.percent = 0;
    // The kept record then lacks something that the entry knows: the new row if no record came
    // with it, or the 0 percent that a move has just set.
    entry.outdated = !change.record || moved;
    keep(entry, change.record ? change.record : entry.lent.lock());
    if (moved) changed(before);
    if (is_new || moved || before.status != entry.row.status) changed(entry.row);
    q.news.jobs.push_back({id, entry.row.owner, entry.row.flags});
}

// A page that was put on sheets finishes with the last one that is to be printed.
void finishPagesOfSheets(CHANGES& changes)
{
    const std::lock_guard lock(q.mutex);
    for (const auto& [id, change] : changes) {
        const ENTRY* const sheet = entryOf(id);
        const bool stays = change.row && !isFinished(change.row->queue);
        if (!sheet || isFinished(sheet->row.queue) || stays) continue;
        for (const unsigned page_id : sheet->row.pages) {
            const ENTRY* const page = entryOf(page_id);
            // The count still includes this sheet, as commit shows the change only later. With
            // page 7 on sheets 20 and 21 it is 2 when 20 finishes, and 7 is left alone; when 21
            // finishes it is 1, and 7 gets its new place and time.
            if (!page || !isFinished(page->row.queue) || q.on_sheets.at(page_id) > 1) continue;
            const auto [finished, is_new] = changes.try_emplace(page_id, JOBCHANGE{.row = page->row});
            if (!is_new) continue;  // it goes elsewhere
            finished->second.row->position = ++q.last;
            finished->second.row->done = std::time(nullptr);
        }
    }
}

// A document that nobody has printed was deleted.
void noteRemoval(const fs::path& document)
{
    std::error_code error;
    // The deletion may have taken emptied folders along, so the nearest folder that still exists
    // is the one to sync.
    fs::path folder = document.parent_path();
    while (folder.has_parent_path() && !fs::exists(folder, error)) folder = folder.parent_path();
    const std::lock_guard lock(q.mutex);
    if (!folder.empty()) q.emptied.insert(folder);
}

// False: they may not outlive a power cut. Documents first: a start would rescue one whose job alone has gone.
bool syncChanges()
{
    std::set<std::string> folders;
    {
        const std::lock_guard lock(q.mutex);
        folders.swap(q.emptied);
    }
    const bool documents_gone = std::ranges::all_of(folders, syncToDisk);
    return q.file.sync() && documents_gone;
}

// Takes q.mutex but not q.changing and writes nothing to the queue's file, so frequent progress
// costs no disk access. Nothing is told if the job is gone or `change` returns false.
template <class Change> void changeProgress(unsigned id, Change change)
{
    NEWS news;
    {
        const std::lock_guard lock(q.mutex);
        ENTRY* const entry = entryOf(id);
        if (!entry || !change(*entry)) return;
        entry->outdated = true;
        news.jobs.push_back({id, entry->row.owner, entry->row.flags});
    }
    tell(news);
}

}  // namespace

// Holds q.changing throughout, so that no other change comes between the checks of the given
// function and its commit. That function must not call change() again: an inner call would clear
// the news gathered so far. Gives its result, or -1 while the queue isn't open.
int jobqueue::change(const std::function<int()>& change)
{
    NEWS news;
    int result = -1;
    {
        const std::lock_guard lock(q.changing);
        if (!q.open) return -1;
        q.news = {};
        result = change();
        endCancelledJobs();
        news = std::move(q.news);
    }
    // Syncing and callbacks come after the lock is released, as both may take long. A change that
    // must last is synced before listeners hear of it.
    if (news.must_last) syncChanges();
    for (const std::string& document : news.printed) markAsPrinted(document);
    tell(news);
    q.file.tidy();
    return result;
}

// Holding comes first, since takeOver copies the status into the row; the record comes last, since
// it copies from the row. Job 12 with document 0 becomes its own document, 12.
JOBCHANGE jobqueue::entering(KXJOB job, bool in_front)
{
    holdUntilItHasPagesetup(job);
    JOBROW row{.id = job.id, .queue = job.queue};
    row.document = job.document ? job.document : job.id;
    takeOver(row, job);
    row.position = placeFor(row, in_front);
    std::shared_ptr<const KXJOB> record = ownRecord(std::move(job), row);
    return {.row = std::move(row), .record = std::move(record)};
}

// The record is written only when it has changed.
JOBCHANGE jobqueue::changeOf(const KXJOB& job, KXQUEUE to, const KXJOBEDIT& edit)
{
    if (to == out_of_the_queues) return {};
    std::optional<KXJOB> record;
    if (edit) {
        edit(record.emplace(job));
        holdUntilItHasPagesetup(*record);
    }
    if (runningAsSlave()) to = {};
    else if (to == along_its_route) to = alongRoute(job, record);
    if (belongsToPrinters(to) && (record ? *record : job).printer_id == 0) {  // it wasn't rendered
        if (!record) record = job;
        record->printer_id = KXJobPrinterId(*record);
    }
    JOBCHANGE change{.row = rowOf(job.id)};
    JOBROW& row = *change.row;
    if (record) takeOver(row, *record);
    if (to == QUEUE_ASSET && job.queue == QUEUE_ASSET) row.status = JOBSTATUS_AVAILABLE;
    if (to != KXQUEUE() && to != job.queue) {
        row.printer = KXJobPrinterId(record ? *record : job);
        row.queue = to;
        row.position = placeFor(row, goesInFront(record ? *record : job, to));
        // An active job that moves from QUEUE_RENDER to QUEUE_PRINT arrives there waiting; a held
        // one stays held, unless it moves to a finished queue.
        if (row.status == JOBSTATUS_ACTIVE || isFinished(to)) row.status = JOBSTATUS_WAITING;
        if (isFinished(to) && row.done == 0) row.done = std::time(nullptr);
        if (isFinished(to)) row.cancelled.reset();
    }
    if (record) change.record = ownRecord(std::move(*record), row);
    return change;
}

// With must_fit a failed write gives -1 and leaves the jobs in memory as they were. Without it the
// change counts in memory all the same and waits in q.unwritten for the next write, so 0 doesn't
// mean that it is on disk.
int jobqueue::commit(CHANGES changes, bool must_fit, ABORTFLAG* worker)
{
    finishPagesOfSheets(changes);
    CHANGES all = q.unwritten;
    for (const auto& [id, change] : changes) {
        JOBCHANGE& whole = all[id];
        whole.row = change.row;
        // A change of the row alone must not drop a record that still waits: if job 5 has an
        // unwritten record and then changes its status, the new row and that record are written
        // together. A removal clears both.
        if (change.record || !change.row) whole.record = change.record;
    }
    const bool written = q.file.write(all, !must_fit);
    if (!written && must_fit) return -1;
    if (written) all.clear();

    const std::lock_guard lock(q.mutex);
    q.unwritten = std::move(all);
    std::set<std::string> documents;  // that were still to be printed
    for (auto& [id, change] : changes) {
        const ENTRY* const before = entryOf(id);
        // Looked up before show() replaces the entry. A document counts as printed if q.unprinted
        // holds it here but no longer after the loop.
        if (before && q.unprinted.contains(before->row.received)) documents.insert(before->row.received);
        show(id, std::move(change), worker);
    }
    std::ranges::copy_if(documents, std::back_inserter(q.news.printed),
                         [](const std::string& document) { return !q.unprinted.contains(document); });
    return 0;
}

int jobqueue::remove(unsigned id, bool input_files)
{
    const std::shared_ptr<const KXJOB> job = recordOf(id);
    if (!job) return -1;
    // Files first: on a full disk that gives the room to write, and after a kill the job can be removed again.
    const std::string& document = receivedFile(*job).path;
    // This job is itself one of those counted: at 1 nobody else needs the document, at 2 it stays.
    const bool with_document = input_files && jobsThatName(document) < 2;
    deleteFiles(deletableFiles(*job, with_document));
    if (with_document && !isFinished(job->queue)) noteRemoval(document);
    return commit({{id, {}}});
}

int KXJobAddToQueue(KXJOB job, bool front)
{
    if (job.id == 0 || !isQueue(job.queue)) return -1;
    return change([&] {
        if (rowOf(job.id)) return -1;
        const unsigned id = job.id;
        return commit({{id, entering(std::move(job), front)}}, true);
    });
}

// All or nothing: the checks come before the commit, so a missing job, one that is no longer as
// `seen` says, or a further id already in use leaves the jobs unchanged. An id given twice keeps
// its last change alone, since both start from the queued record.
int KXJobsChange(const std::vector<KXJOBCHANGE>& changes, std::vector<KXJOB> further)
{
    return change([&] {
        CHANGES all;
        ABORTFLAG* worker = nullptr;
        std::optional<KXCANCELSCOPE> cancelled;
        bool may_choose_printer = true;
        for (const KXJOBCHANGE& each : changes) {
            const std::shared_ptr<const KXJOB> job = recordOf(each.id);
            if (!job) return -1;
            const auto& seen = each.seen;
            if (seen && (job->queue != seen->queue || job->status == JOBSTATUS_ACTIVE)) return -1;
            if (seen && job->copies_printed != seen->copies_printed) return -1;
            if (seen && job->output_pages.empty() != seen->output_pages.empty()) return -1;  // others needed the room
            if (!worker) worker = workerOf(each.id);
            if (!cancelled) cancelled = cancelOfWhatFollows(*job);
            // One changed job without a pool is enough to take the pool_key from all further jobs.
            may_choose_printer = may_choose_printer && job->pool_key.isSet();
            const JOBCHANGE& change = all[each.id] = changeOf(*job, each.to, each.edit);
            // A printed copy can't be taken back, so the higher count is synced lest a power cut
            // bring back the lower one.
            if (change.record && change.record->copies_printed > job->copies_printed) q.news.must_last = true;
        }
        for (KXJOB& job : further) {
            const unsigned id = job.id;
            if (!may_choose_printer) job.pool_key = {};
            if (id == 0 || !isQueue(job.queue) || rowOf(id)) return -1;
            all[id] = entering(job, goesInFront(job, job.queue));
        }
        commit(std::move(all), false, worker);
        // The further jobs must be in the queue before the cancel can reach them.
        if (cancelled)
            for (const KXJOB& job : further) cancel(job.id, *cancelled);
        return 0;
    });
}

int KXSyncJobs()
{
    // Going through change() waits for one under way. Syncing goes ahead even if some changes
    // remain unwritten, but the answer is then -1.
    const bool all_written = change([] { return q.unwritten.empty() ? 0 : -1; }) == 0;
    return syncChanges() && all_written ? 0 : -1;
}

int KXJobUpdate(unsigned id, const KXJOBEDIT& edit) { return KXJobsChange({{.id = id, .edit = edit}}); }

int KXJobsUpdate(const std::set<unsigned>& ids, const KXJOBEDIT& edit)
{
    return change([&] {
        CHANGES all;
        for (const unsigned id : ids)
            if (const auto job = recordOf(id)) all[id] = changeOf(*job, {}, edit);
        return commit(std::move(all));
    });
}

int KXJobSetStatus(unsigned id, JOBSTATUS status)
{
    return change([&] {
        std::optional<JOBROW> row = rowOf(id);
        if (!row) return -1;
        if (row->status == status) return 0;
        row->status = status;
        // The row alone is written; show() marks the kept record as outdated.
        return commit({{id, {std::move(row), nullptr}}});
    });
}

void KXJobSetPercentage(unsigned id, double percent)
{
    // 99.7 gives 99, 250 gives 100, and -3 or NaN gives 0. The same whole number again is no news.
    const unsigned whole = percent > 0 ? static_cast<unsigned>(std::min(percent, 100.0)) : 0;
    changeProgress(id, [whole](ENTRY& entry) { return std::exchange(entry.percent, whole) != whole; });
}

void KXJobSetPercentageProcessTimeAndFlags(unsigned id, unsigned percent, std::int64_t process_time, unsigned flags)
{
    changeProgress(id, [&](ENTRY& entry) {
        entry.percent = std::min(percent, 100u);
        entry.process_time = process_time;
        entry.row.flags = flags;
        return true;
    });
}

void KXJobCopyPrinted(KXJOB& job)
{
    // The queued count is set, not raised: if the caller's goes from 2 to 3, the queue gets 3
    // whatever it held.
    const unsigned copies = ++job.copies_printed;
    KXJobUpdate(job.id, [copies](KXJOB& queued) { queued.copies_printed = copies; });
}

int KXJobRemove(unsigned id, bool input_files)
{
    return change([&] { return remove(id, input_files); });
}

bool removeFinishedJob(unsigned id)
{
    return change([&] {
               const std::shared_ptr<const KXJOB> job = recordOf(id);
               if (!job || !isFinished(job->queue) || isOnSheet(id)) return -1;
               rememberEnd(*job);
               return remove(id, true);
           }) == 0;
}

void catchUpAfterFullDisk()
{
    change([] {
        // An empty commit tries q.unwritten again. The reserve is renewed only when nothing waits
        // any more, or it would compete for the same room.
        if (!q.unwritten.empty()) commit({});
        if (q.unwritten.empty()) q.file.renewReserve();
        return 0;
    });
}

std::uint64_t KXJobsAwait(std::uint64_t seen)
{
    std::unique_lock lock(q.mutex);
    // A change between two calls isn't missed, as the counter then differs from `seen` at once.
    // After two seconds without one the caller gets `seen` back.
    q.changed.wait_for(lock, std::chrono::seconds(2), [&] { return q.changes != seen; });
    return q.changes;
}

void KXJOBNotifyQueueListeners()
{
    {
        const std::lock_guard lock(q.mutex);
        // Raised under the mutex, so that a waiter can't check the old count and then sleep
        // through the notification.
        ++q.changes;
    }
    q.changed.notify_all();
}
