/*
 * Holds the jobs of the server in memory and on disk, and moves them from queue to queue. A change
 * runs through `change`: it takes `changing`, builds a set of row and record changes with
 * `changeOf` or `entering`, and `commit` writes that set before it shows it in memory. What
 * listeners are to hear is gathered on the way and told once the lock is free. Readers take just
 * `mutex`, for moments, and read records from disk without it. Where both locks are needed,
 * `changing` comes first.
 */
#include "kxlib/items/output.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/interruptions.h"
#include "kxlib/jobs/jobfile.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/missing_item.h"
#include "kxlib/jobs/room.h"
#include "kxlib/log/step.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <condition_variable>
#include <ctime>
#include <filesystem>
#include <limits>
#include <mutex>
#include <ranges>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace {

constexpr std::array finished_queues{QUEUE_DONE, QUEUE_NESTED, QUEUE_DUPLEXED};
constexpr std::array working_queues{QUEUE_AUTODETECT, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_PRINT, QUEUE_NEST, QUEUE_DUPLEX};

bool isFinished(KXQUEUE queue) { return std::ranges::find(finished_queues, queue) != finished_queues.end(); }
// Statuses up to JOBSTATUS_WAITING are those of jobs that still have something to do; held and
// failed ones lie above. `list` and `unlist` both ask this of the row, so its answer must depend
// on nothing but the row, or the counts in `in_work` drift.
bool isInWork(const JOBROW& row)
{
    return row.status <= JOBSTATUS_WAITING && std::ranges::count(working_queues, row.queue) > 0;
}
// A page by itself. Sheets have no received file.
bool isPageToPrint(const JOBROW& row)
{
    return !row.received.empty() && row.status <= JOBSTATUS_WAITING &&
           (row.queue == QUEUE_IMAGE || row.queue == QUEUE_RENDER || row.queue == QUEUE_PRINT);
}
// Also guards the index into `stopped`, which has QUEUE_ASSET + 1 places. Ask it before
// `stopped[queue]` with a queue that a caller gave.
bool isQueue(KXQUEUE queue) { return queue >= QUEUE_SPOOL && queue <= QUEUE_ASSET; }
// In these queues the job keeps the printer stored in its record, and news of them names the
// printer. For the others the news says printer 0.
bool belongsToPrinters(KXQUEUE queue) { return queue == QUEUE_PRINT || queue == QUEUE_NEST || queue == QUEUE_DUPLEX; }

// positions from the first to the second: in front of the other jobs
constexpr std::int64_t before_others = before_all_jobs / 2;

// The row is what counts, and the record is a view of it that is brought up to date when somebody
// asks. Whoever changes the row outside `commit` must set `outdated`, or readers go on seeing the
// old values.
struct ENTRY {
    JOBROW row;
    std::shared_ptr<const KXJOB> record;  // once it was asked for; not for finished jobs
    // Lets a record that somebody still reads be handed out again instead of being read from disk
    // a second time, even when `record` is null.
    std::weak_ptr<const KXJOB> lent;      // the same, as long as anybody holds it
    bool outdated = false;                // the record doesn't show the row or the progress yet
    // Raised by `commit` with a new record, so that `recordOf` notices that what it read without
    // the lock is out of date.
    unsigned version = 0;                 // counts the records on disk
    // Kept in memory and laid over the record by `shown`. A newly written record clears it, since
    // that has the value in it.
    std::optional<unsigned> percent;      // told since the record was written
    std::optional<std::int64_t> process_time;
    // Not owned. It is set while the job is active and cleared by `keepWorker` when the job stops
    // being so; until then the flag must stay alive, because a cancel or a stopped queue calls
    // KXAbort on it.
    ABORTFLAG* worker = nullptr;             // the flag of whoever works on the job
    // Set when a cancel meets a worker: the job can't be removed under his hands, so the wish
    // waits here for `endCancelledJobs`.
    std::optional<KXCANCELSCOPE> cancelled;  // it ends when he lets go of it
};

// Jobs in queue order, those of one printer and those of all.
class ORDER {
public:
    // A job with printer 4 gets two places, one in the list of printer 0, which stands for all,
    // and one in that of printer 4. A job without a printer has just the first.
    void add(const JOBROW& row)
    {
        each(row, [this](const PLACE& place) { places_.insert(place); });
    }
    // Finds the places by queue, printer, position and id, so it needs the row as it was when it
    // was added. Take a job out before its row is altered, or the old places stay behind. A row
    // that isn't listed does no harm.
    void remove(const JOBROW& row)
    {
        each(row, [this](const PLACE& place) { places_.erase(place); });
    }
    // The first job at position `from` or behind it. With jobs at 5 and 9, `from` = 6 gives the
    // one at 9, and `from` = 10 finds a place of another list or the end, and so 0.
    unsigned first(KXQUEUE queue, int printer, std::int64_t from = before_all_jobs) const  // 0 = none
    {
        const auto place = places_.lower_bound({queue, printer, from, 0});
        return place != places_.end() && place->queue == queue && place->printer == printer ? place->id : 0;
    }
    std::vector<unsigned> ids(KXQUEUE queue, int printer) const
    {
        std::vector<unsigned> ids;
        for (auto place = places_.lower_bound({queue, printer, before_all_jobs, 0});
             place != places_.end() && place->queue == queue && place->printer == printer; ++place)
            ids.push_back(place->id);
        return ids;
    }

private:
    // The order of the members is the order of sorting: the jobs of one queue and printer lie side
    // by side, by position, so a list is one stretch of the set.
    struct PLACE {
        KXQUEUE queue;
        int printer;
        std::int64_t position;
        unsigned id;
        auto operator<=>(const PLACE&) const = default;
    };
    template <class Use> static void each(const JOBROW& row, Use use)
    {
        use({row.queue, 0, row.position, row.id});
        if (row.printer != 0) use({row.queue, row.printer, row.position, row.id});
    }
    std::set<PLACE> places_;
};

// Documents in the order in which they came, and their pages in their order. A page may be several jobs.
struct PAGEAGE {
    unsigned document, page, id;
    explicit PAGEAGE(const JOBROW& row) : document(row.document), page(row.page), id(row.id) {}
    auto operator<=>(const PAGEAGE&) const = default;
};

using CHANGES = std::map<unsigned, JOBCHANGE>;

// The members before `mutex` belong to whoever holds `changing`; those after it are guarded by
// `mutex`, and the last three by `looks_mutex`. `keep` also reads `unwritten`, which is why
// `commit` replaces it with both locks held.
struct JOBQUEUE {
    // Held through a whole change, so that memory and disk see the changes in one order. Taken before `mutex`.
    std::mutex changing;
    JOBFILE file;
    bool open = false;
    // Raised before each use, and set at the start to the highest position on disk, so that new
    // jobs stand behind the stored ones. Gaps do no harm, since just the order counts.
    std::int64_t last = 0;  // position given so far, but for those in front
    // Memory already shows these. They are merged into the next write, and until one succeeds,
    // finished jobs keep their records in memory too.
    CHANGES unwritten;      // on a full disk

    // Held for moments, never while a disk works.
    std::mutex mutex;
    std::unordered_map<unsigned, ENTRY> jobs;
    ORDER all, waiting;
    std::unordered_map<std::string, unsigned> received;  // how many jobs name the file
    std::unordered_map<int, std::size_t> in_work;        // how many wait or are active, by printer
    std::set<PAGEAGE> to_print;                          // pages on their way to a printer
    // The position tells whether the job still is at the step where it was suspected: when it
    // moves on it gets another, and `offerSuspects` clears it.
    std::map<unsigned, std::int64_t> suspects;           // jobs that may be what ends the daemon, with their positions
    // Remembered beyond the cancel itself, so that a page which a worker adds later, or lets go of
    // later, is ended as well.
    std::unordered_set<unsigned> cancelled_documents;
    // Filled by `keepWorker` inside a commit and emptied by `endCancelledJobs` at the end of the
    // same change.
    std::set<unsigned> ending;  // cancelled jobs that nobody works on any more
    std::array<bool, QUEUE_ASSET + 1> stopped{};
    std::shared_ptr<const KXJOBCALLBACKS> callbacks;

    // A lock of its own, so that those who sleep until there is work don't touch the locks of the
    // queue.
    std::mutex looks_mutex;
    std::condition_variable changed;
    std::uint64_t changes = 0;  // that whoever waits for jobs has to look at
};

// Never destroyed: threads may ask for jobs until the process is gone.
JOBQUEUE& queues()
{
    static JOBQUEUE* const all = new JOBQUEUE;
    return *all;
}

// With `mutex` held.
bool anotherSuspectRuns(const JOBQUEUE& q, unsigned id)
{
    return q.suspects.contains(id) && std::ranges::any_of(q.suspects, [&](const auto& other) {
               return other.first != id && q.jobs.at(other.first).row.status == JOBSTATUS_ACTIVE;
           });
}

// What others hear of a change.
struct NEWS {
    struct JOB {
        unsigned id;
        OWNERSHIP owner;
        unsigned flags;
    };
    std::vector<JOB> jobs;
    std::set<std::pair<KXQUEUE, int>> lists;
    bool wake = false;  // those who wait for jobs
};

// Must run without `mutex` and `changing`: it locks `mutex` itself, and a callback may well ask
// the queue something, which would lock the thread against itself.
void tell(const NEWS& news)
{
    JOBQUEUE& q = queues();
    // Before the look at the callbacks, since workers have to wake even when nobody has entered
    // any.
    if (news.wake) KXJOBNotifyQueueListeners();
    std::shared_ptr<const KXJOBCALLBACKS> callbacks;
    {
        const std::lock_guard lock(q.mutex);
        // The shared pointer keeps the callbacks alive while they are called, even if a shutdown
        // resets the queue's own pointer meanwhile.
        callbacks = q.callbacks;
    }
    if (!callbacks) return;
    if (callbacks->queue_changed)
        for (const auto& [queue, printer] : news.lists) callbacks->queue_changed(queue, printer);
    // One changed job is told with its owner and flags, several as a list of ids in one call.
    // Removed jobs aren't among them; they show in the news of the lists.
    if (news.jobs.size() == 1 && callbacks->job_changed) {
        callbacks->job_changed(news.jobs[0].id, &news.jobs[0].owner, news.jobs[0].flags);
    } else if (news.jobs.size() > 1 && callbacks->jobs_changed) {
        std::vector<unsigned> ids;
        for (const NEWS::JOB& job : news.jobs) ids.push_back(job.id);
        callbacks->jobs_changed(ids);
    }
}

void endCancelledJobs(NEWS& news);

// Runs one change and tells of it when the lock is free. -1 also when the queue is shut down.
template <class Change> int change(Change change)
{
    JOBQUEUE& q = queues();
    NEWS news;
    int result = -1;
    {
        const std::lock_guard lock(q.changing);
        if (q.open) result = change(news);
        // Whatever the change did, even if it was refused, jobs whose worker has just let go are
        // ended here, in the same hold of the lock, so nobody can take them in between.
        if (q.open) endCancelledJobs(news);
    }
    tell(news);
    q.file.tidy();
    return result;
}

// The four that follow need `mutex`.
void list(JOBQUEUE& q, const JOBROW& row)
{
    q.all.add(row);
    if (row.status == JOBSTATUS_WAITING) q.waiting.add(row);
    if (isInWork(row)) ++q.in_work[row.printer];
    if (isPageToPrint(row)) q.to_print.insert(PAGEAGE(row));
    if (!row.received.empty()) ++q.received[row.received];
}

// The mirror of `list`, to be called with exactly the row that was listed. To alter a row:
// `unlist`, change it, `list` again.
void unlist(JOBQUEUE& q, const JOBROW& row)
{
    q.all.remove(row);
    q.waiting.remove(row);
    if (isInWork(row)) --q.in_work[row.printer];
    q.to_print.erase(PAGEAGE(row));
    // An empty path was never counted, so it isn't found here. The last job that names a file
    // takes the entry with it, which keeps `received` to files in use.
    const auto named = q.received.find(row.received);
    if (named != q.received.end() && --named->second == 0) q.received.erase(named);
}

void keep(JOBQUEUE& q, ENTRY& entry, const std::shared_ptr<const KXJOB>& record)
{
    entry.lent = record;
    // For a finished job the weak pointer is enough, and its memory goes when the last reader lets
    // go. While something is unwritten the disk may lack the record, so it is held here.
    entry.record = !isFinished(entry.row.queue) || !q.unwritten.empty() ? record : nullptr;
}

// Suspects are tried one at a time, so that only the guilty one fails: while one is active, the others aren't offered.
void offerSuspects(JOBQUEUE& q, NEWS& news)
{
    // A suspect is cleared when its job is gone, has moved to another position, or is neither
    // active nor waiting any more. This comes first, because the `at` below needs the jobs to
    // exist.
    std::erase_if(q.suspects, [&](const auto& suspect) {
        const auto found = q.jobs.find(suspect.first);
        return found == q.jobs.end() || found->second.row.position != suspect.second ||
               found->second.row.status > JOBSTATUS_WAITING;
    });
    for (const auto& [id, position] : q.suspects) {
        const JOBROW& row = q.jobs.at(id).row;
        if (row.status != JOBSTATUS_WAITING) continue;
        if (anotherSuspectRuns(q, id)) {
            // Just `waiting` forgets it; in `all` it stays, so that people still see the job in
            // its queue.
            q.waiting.remove(row);
        } else {
            // Adding it twice changes nothing, as the places are a set. With suspects 7 and 8 both
            // waiting, both are offered; once 7 is active, 8 is withdrawn, and it comes back when
            // 7 is done.
            q.waiting.add(row);
            news.wake = true;
        }
    }
}

std::shared_ptr<const KXJOB> shown(JOBQUEUE& q, ENTRY& entry)  // null: the record must be read
{
    std::shared_ptr<const KXJOB> record = entry.lent.lock();
    if (!record || !entry.outdated) return record;
    // Records that were lent out may be in use by other threads without a lock, so they are never
    // altered: whoever holds the old one keeps it, and later callers get this copy.
    const std::shared_ptr<KXJOB> copy(new KXJOB(*record));
    copy->id = entry.row.id;
    copy->queue = entry.row.queue;
    copy->document = entry.row.document;
    copy->status = entry.row.status;
    copy->flags = entry.row.flags;
    copy->done_time = entry.row.done;
    // Progress told since the last write wins; without any, what the record says stays.
    copy->percent = entry.percent.value_or(copy->percent);
    copy->process_time = entry.process_time.value_or(copy->process_time);
    entry.outdated = false;
    keep(q, entry, copy);
    return copy;
}

// Null for an unknown id. It takes `mutex` twice and reads the disk between, so the caller mustn't
// hold it. `changing` may be held.
std::shared_ptr<const KXJOB> recordOf(unsigned id)
{
    JOBQUEUE& q = queues();
    for (;;) {
        unsigned version;
        {
            const std::lock_guard lock(q.mutex);
            const auto found = q.jobs.find(id);
            if (found == q.jobs.end()) return nullptr;
            if (auto record = shown(q, found->second)) return record;
            // Remembered for the check after reading: the disk works without the lock, and a
            // commit may replace the record in the meantime.
            version = found->second.version;
        }
        std::shared_ptr<KXJOB> record = q.file.read(id);
        const std::lock_guard lock(q.mutex);
        const auto found = q.jobs.find(id);
        if (found == q.jobs.end()) return nullptr;
        ENTRY& entry = found->second;
        if (entry.version != version) continue;  // changed meanwhile
        // Another thread was faster. Its copy is used, so that the readers share one record.
        if (auto other = shown(q, entry)) return other;
        if (!record) {
            KXLOG(LOG_LEVEL_ERROR, "The record of job %u is damaged", id);
            record.reset(new KXJOB{.name = "Job " + std::to_string(id)});
            // Taken out and put back around the new status, because `waiting`, `in_work` and
            // `to_print` depend on it. The job now counts as failed in memory, so it isn't offered
            // again and the searches for work get past it.
            unlist(q, entry.row);
            entry.row.status = JOBSTATUS_FAILED;
            list(q, entry.row);
        }
        entry.outdated = true;
        // The local pointer keeps the record alive until `shown` has made its copy with the values
        // of the row.
        entry.lent = record;
        return shown(q, entry);
    }
}

std::optional<JOBROW> rowOf(unsigned id)
{
    JOBQUEUE& q = queues();
    const std::lock_guard lock(q.mutex);
    const auto found = q.jobs.find(id);
    return found == q.jobs.end() ? std::nullopt : std::optional(found->second.row);
}

// The functions below run with `changing` held.

void takeOver(JOBROW& row, const KXJOB& job)
{
    row.status = job.status;
    row.printer = KXJobPrinterId(job);
    row.flags = job.flags;
    row.owner = job.ownership.value_or(OWNERSHIP{});
    row.done = job.done_time;
    row.received = receivedFile(job).path;
    row.page = job.document_page;
}

// Enters who works on the job, and notices when he has let go of one that was cancelled. With `mutex` held.
void keepWorker(JOBQUEUE& q, ENTRY& entry, ABORTFLAG* worker)
{
    if (entry.row.status == JOBSTATUS_ACTIVE) {
        if (worker) entry.worker = worker;
        return;
    }
    entry.worker = nullptr;
    // A job that reached a finished queue before its cancel took hold stays as it is. One that
    // would go on, be it back to waiting or to its next queue, is marked to be ended.
    if (isFinished(entry.row.queue)) entry.cancelled.reset();
    else if (entry.cancelled || q.cancelled_documents.contains(entry.row.document)) q.ending.insert(entry.row.id);
}

// Writes the changes, then shows them. Active jobs among them get that worker. With `must_fit` nothing happens when
// there is no room: -1.
int commit(CHANGES changes, NEWS& news, bool must_fit = false, ABORTFLAG* worker = nullptr)
{
    JOBQUEUE& q = queues();
    // What a full disk has left over goes first, and the new changes are laid on top, so the disk
    // catches up in the right order.
    CHANGES all = q.unwritten;
    for (const auto& [id, change] : changes) {
        JOBCHANGE& whole = all[id];
        whole.row = change.row;
        // If job 7 has an unwritten record and now just its status changes, the new row joins the
        // older record. A removal drops that record, for there is nothing left to write it for.
        if (change.record || !change.row) whole.record = change.record;
    }
    const bool written = q.file.write(all, !must_fit);
    // Before memory is touched, so a refused job leaves no trace.
    if (!written && must_fit) return -1;
    if (written) all.clear();

    const std::lock_guard lock(q.mutex);
    // Has to come before the loop, since `keep` decides by `unwritten` whether finished jobs hold
    // on to their records.
    q.unwritten = std::move(all);
    const auto changed = [&news](const JOBROW& row) {
        news.lists.insert({row.queue, belongsToPrinters(row.queue) ? row.printer : 0});
        news.wake = true;
    };
    for (auto& [id, change] : changes) {
        const auto found = q.jobs.find(id);
        const bool is_new = found == q.jobs.end();
        if (!change.row) {
            changed(found->second.row);
            unlist(q, found->second.row);
            q.jobs.erase(found);
            continue;
        }
        ENTRY& entry = q.jobs[id];
        // A copy, because the row is overwritten next, and both `unlist` and the comparison at the
        // end need the old one.
        const JOBROW before = entry.row;
        if (!is_new) unlist(q, before);
        entry.row = std::move(*change.row);
        list(q, entry.row);
        keepWorker(q, entry, worker);
        if (change.record) {
            ++entry.version;
            entry.percent.reset();
            entry.process_time.reset();
        }
        const bool moved = !is_new && before.queue != entry.row.queue;
        // The progress belonged to the former step; the next one begins at 0.
        if (moved && !isFinished(entry.row.queue)) entry.percent = 0;
        // A new record of a job that stayed in its queue is shown as it is. Otherwise the status,
        // the queue or the progress must first be laid over it.
        entry.outdated = !change.record || moved;
        keep(q, entry, change.record ? change.record : entry.lent.lock());
        if (moved) changed(before);
        if (is_new || moved || before.status != entry.row.status) changed(entry.row);
        news.jobs.push_back({id, entry.row.owner, entry.row.flags});
    }
    // After all rows are in place, as it looks at the status of other jobs, and as `list` has put
    // waiting suspects back on offer.
    if (!q.suspects.empty()) offerSuspects(q, news);
    return 0;
}

// A record for the queue to keep. It shows what the row says.
std::shared_ptr<const KXJOB> ownRecord(KXJOB job, const JOBROW& row)
{
    job.id = row.id;
    job.queue = row.queue;
    job.document = row.document;
    queues().file.share(job);
    return std::shared_ptr<const KXJOB>(new KXJOB(std::move(job)));
}

// Those in front stand in the order of their numbers.
std::int64_t placeFor(unsigned id, bool in_front) { return in_front ? before_others + id : ++queues().last; }

// After a stop, and when others needed the room, a document that has begun goes on first.
bool goesInFront(const KXJOB& job, KXQUEUE queue) { return queue == QUEUE_IMAGE && job.document_page > 0; }

// For jobs that are new to the queue. The row is filled before the record is moved away. A job
// without a document is the first of its own, and so the document has its number.
JOBCHANGE entering(KXJOB job, bool in_front)
{
    JOBROW row{.id = job.id, .queue = job.queue, .position = placeFor(job.id, in_front)};
    row.document = job.document ? job.document : job.id;
    takeOver(row, job);
    std::shared_ptr<const KXJOB> record = ownRecord(std::move(job), row);
    return {.row = std::move(row), .record = std::move(record)};
}

// The member of the pool whose printer is enabled and has the least to do.
KXKEY_ELEMENT memberFor(const PAGESETUPPOOL& pool)
{
    JOBQUEUE& q = queues();
    KXKEY_ELEMENT best;
    std::pair<bool, std::size_t> least{true, std::numeric_limits<std::size_t>::max()};  // disabled, jobs
    for (const PAGESETUPREF& member : pool.members) {
        const std::optional<PAGESETUPREF> ref = findPagesetupRef(member.key);
        if (!ref) continue;
        const auto printer = KXPeekDBFile<TYPE_PRINTER>(ref->printer_id);
        const std::lock_guard lock(q.mutex);
        // Pairs compare from the left, so an enabled printer beats a disabled one however busy it
        // is. With A disabled and idle, B enabled with 5 jobs and C enabled with 3, the loads are
        // {true, 0}, {false, 5} and {false, 3}, and C is taken. If none is enabled, the least busy
        // of the disabled ones is.
        const std::pair load{!printer || !(printer->flags & PRINTER_ENABLED), q.in_work[ref->printer_id]};
        // Strictly less, so among equals the member that the pool names first wins.
        if (load < least) {
            least = load;
            best = member.key;
        }
    }
    return best;
}

// Finished jobs and those in QUEUE_ASSET have no next queue and get their own back, which
// `changeOf` takes as staying where they are.
KXQUEUE nextQueue(const KXJOB& job)
{
    const auto has = [&job](RIPJOBPAGETYPE type) { return KXFindRipJobPageOfType(job.output_pages, type) != nullptr; };
    switch (job.queue) {
    case QUEUE_SPOOL: return QUEUE_AUTODETECT;
    case QUEUE_AUTODETECT: return job.flags & JOB_ASSET || !job.pagesetup_key.isSet() ? QUEUE_ASSET : QUEUE_IMAGE;
    case QUEUE_IMAGE: return QUEUE_RENDER;
    case QUEUE_RENDER:
        // The order decides for a job with several kinds: one that has both a page to nest and one
        // to join with its other side goes to QUEUE_NEST.
        return has(PAGE_PRINT)    ? QUEUE_PRINT
               : has(PAGE_NEST)   ? QUEUE_NEST
               : has(PAGE_DUPLEX) ? QUEUE_DUPLEX
                                  : QUEUE_DONE;
    case QUEUE_PRINT: return QUEUE_DONE;
    case QUEUE_NEST: return QUEUE_NESTED;
    case QUEUE_DUPLEX: return QUEUE_DUPLEXED;
    default: return job.queue;
    }
}

// What its next step writes at most, as a rule.
std::uint64_t bytesNeeded(const KXJOB& job)
{
    // At least 200 MiB for drawing, since a small file can become large pages: a job of 100 MiB
    // asks for 200, one of 1 GiB for 512. From there on it is twice the size of the job.
    return job.queue == QUEUE_IMAGE ? std::max<std::uint64_t>(job.size / 2, 200 << 20) : 2 * job.size;
}

// The next queue of the job's route, and what its record needs there.
KXQUEUE alongRoute(const KXJOB& job, std::optional<KXJOB>& record)
{
    // Makes the copy when something first has to be altered. While `record` stays empty,
    // `changeOf` writes just the row.
    const auto changed = [&]() -> KXJOB& { return record ? *record : record.emplace(job); };
    // The page set-up may be a pool. The member is chosen on leaving this queue, so the load of
    // the printers at that moment counts, and the key in the record becomes that of the member.
    if (job.queue == QUEUE_SPOOL)
        if (const auto pool = KXGetDBFileUsingKey<TYPE_PAGESETUPPOOL>(job.pagesetup_key))
            if (const KXKEY_ELEMENT member = memberFor(*pool); member.isSet()) changed().pagesetup_key = member;
    if (job.queue == QUEUE_IMAGE && !job.document_name.empty()) {  // it is a page of its own now
        changed().document_name.clear();
        // The first page may still have number 0. With at least 1, it counts as a page of a
        // document in `goesInFront` and `canBeImagedAgain`.
        changed().document_page = std::max(1u, job.document_page);
    }
    return nextQueue(record ? *record : job);
}

// The record is written only when it has changed.
JOBCHANGE changeOf(const KXJOB& job, KXQUEUE to, const KXJOBEDIT& edit = {})
{
    if (to == out_of_the_queues) return {};
    std::optional<KXJOB> record;
    if (edit) edit(record.emplace(job));
    if (runningAsSlave()) to = {};
    else if (to == along_its_route) to = alongRoute(job, record);
    // Stores the printer with the job, so that a later change of the page set-up doesn't send a
    // job that already waits for one printer to another.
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
        // A move gives a new position, at the end of the queue unless the job goes in front.
        row.position = placeFor(job.id, goesInFront(record ? *record : job, to));
        // The step that was active is over, and the job waits for the next one. A finished job is
        // WAITING too, whatever it was. A held or failed job that moves to an unfinished queue
        // keeps its status, unless `edit` changed it.
        if (row.status == JOBSTATUS_ACTIVE || isFinished(to)) row.status = JOBSTATUS_WAITING;
        // A time that the job already has is kept, so a second move among the finished queues
        // doesn't make it younger.
        if (isFinished(to) && row.done == 0) row.done = std::time(nullptr);
    }
    if (record) change.record = ownRecord(std::move(*record), row);
    return change;
}

ABORTFLAG* workerOf(unsigned id)
{
    JOBQUEUE& q = queues();
    const std::lock_guard lock(q.mutex);
    const auto found = q.jobs.find(id);
    return found == q.jobs.end() ? nullptr : found->second.worker;
}

// With `input_files` the received file goes too, but not while another job names it: of three
// pages from one file, the first two to be removed leave it, and the third deletes it. The count
// is below 2 when this job is the only one.
int remove(unsigned id, bool input_files, NEWS& news)
{
    const std::shared_ptr<const KXJOB> job = recordOf(id);
    const std::optional<JOBROW> row = rowOf(id);
    if (!job || !row) return -1;
    // Files first: on a full disk that gives the room to write, and after a kill the job can be removed again.
    deleteFiles(deletableFiles(*job, input_files && jobsThatName(row->received) < 2));
    return commit({{id, {}}}, news);
}

// A cancelled job that nobody works on goes. The next page of its document may take its place.
int end(const KXJOB& job, KXCANCELSCOPE scope, NEWS& news)
{
    const bool is_page = job.queue == QUEUE_IMAGE && job.document_page > 1 && !isForOnePage(job);
    // An input filter fetched it, so its files at the source stay.
    const bool is_at_source = job.queue == QUEUE_SPOOL && job.inputfilter_key.isSet();
    if (!is_page || scope != CANCEL_PAGE) return remove(job.id, !is_at_source, news);
    KXJOB next = jobOfNextPage(job, AllocateJobNo());
    next.status = JOBSTATUS_WAITING;
    const unsigned next_id = next.id;
    // Without the received file, which the next page is drawn from.
    deleteFiles(deletableFiles(job, false));
    // The old job goes and the new one comes in one write, so a crash can't leave the document
    // without a job to go on with. It stands in front, as the document has begun.
    return commit({{job.id, {}}, {next_id, entering(std::move(next), true)}}, news);
}

// Their workers have let go of them.
void endCancelledJobs(NEWS& news)
{
    JOBQUEUE& q = queues();
    // Ending one job commits, and that may mark further ones, so the loop asks the set afresh. A
    // job that is kept moves to a finished queue, which `keepWorker` doesn't mark again.
    while (!q.ending.empty()) {
        const unsigned id = q.ending.extract(q.ending.begin()).value();
        const std::shared_ptr<const KXJOB> job = recordOf(id);
        if (!job) continue;
        const KXCANCELSCOPE scope = [&] {
            const std::lock_guard lock(q.mutex);
            // A job without a wish of its own is here because its whole document was cancelled.
            return q.jobs.at(id).cancelled.value_or(CANCEL_DOCUMENT);
        }();
        KXLOG(LOG_LEVEL_JOB, "Job %s cancelled at user's request", job->name.c_str());
        // What has got as far as rendering or a printer stays as a finished job. Earlier ones, and
        // those with JOB_J4, go altogether.
        const bool is_kept = (job->queue == QUEUE_RENDER || belongsToPrinters(job->queue)) && !(job->flags & JOB_J4);
        if (!is_kept) {
            end(*job, scope, news);
            continue;
        }
        const auto forget_progress = [](KXJOB& cancelled) {
            cancelled.percent = 0;
            cancelled.waits_for.clear();
        };
        commit({{job->id, changeOf(*job, QUEUE_DONE, forget_progress)}}, news);
    }
}

// 0 for a job in work means that its worker was told to stop; it ends later, when he changes its
// status or queue. One that nobody works on ends at once.
int cancel(unsigned id, KXCANCELSCOPE scope, NEWS& news)
{
    JOBQUEUE& q = queues();
    {
        const std::lock_guard lock(q.mutex);
        const auto found = q.jobs.find(id);
        if (found == q.jobs.end()) return -1;
        ENTRY& entry = found->second;
        if (entry.worker) {
            entry.cancelled = scope;
            KXAbort(*entry.worker);
            return 0;
        }
    }
    // Outside the block, since `end` needs `mutex` itself. The record is there: `changing` is
    // held, so the job can't have gone.
    return end(*recordOf(id), scope, news);
}

// The job stays in its queue with status FAILED, and the messages go into its log.
void fail(unsigned id, const std::string& why, NEWS& news)
{
    const KXSTEPLOG log(id);
    KXLOG(LOG_LEVEL_ERROR, "%s", why.c_str());
    // Taken after the line above, so that the reason is among the messages.
    const auto failed = [messages = log.messages()](KXJOB& job) {
        job.status = JOBSTATUS_FAILED;
        job.log = messages;
    };
    commit({{id, changeOf(*recordOf(id), {}, failed)}}, news);
}

// After three crashes in a row an active job may be what ends the daemon. It fails and is taken out. When there are
// several, they are first tried one at a time.
void failSuspects(CHANGES& active, NEWS& news)
{
    constexpr unsigned most_starts = 3;
    std::vector<ACTIVEJOB> jobs;
    for (const auto& [id, change] : active) jobs.push_back({id, change.row->position, recordOf(id)->copies_printed});
    std::map<ACTIVEJOB, unsigned> suspects = countInterruptions(jobs);
    // Those below three starts are left in `active` and go on as usual.
    std::erase_if(suspects, [](const auto& entry) { return entry.second < most_starts; });
    for (const auto& [found, starts] : suspects) {
        // Two jobs with three starts each both become suspects, and neither fails yet. If one has
        // four and the other three, the first fails and the second becomes a suspect. A single one
        // with three fails at once.
        if (starts == most_starts && suspects.size() > 1) {
            const std::lock_guard lock(queues().mutex);
            queues().suspects[found.id] = found.position;
            continue;
        }
        const std::shared_ptr<const KXJOB> job = recordOf(found.id);
        fail(job->id,
             "The server ended " + std::to_string(starts) + " times in a row while it worked on job " + job->name +
                 " (" + std::to_string(job->id) + "), which may be the cause. Release the job to try again",
             news);
        // Otherwise `resume` would set it back to waiting along with the rest.
        active.erase(found.id);
    }
}

// What a stop or a crash interrupted goes on where it was. True: a step was under way.
bool resume(const std::vector<JOBROW>& rows, NEWS& news)
{
    CHANGES again;
    for (const JOBROW& row : rows) {
        if (row.queue != QUEUE_SPOOL) {
            if (row.status == JOBSTATUS_ACTIVE) again[row.id].row = row;
            continue;
        }
        const std::shared_ptr<const KXJOB> job = recordOf(row.id);
        if (job->inputfilter_key.isSet()) {  // its files are fetched again
            if (row.status == JOBSTATUS_ACTIVE) again[row.id].row = row;
            continue;
        }
        const PAGEFILE& file = receivedFile(*job);
        std::error_code error;
        // A job that was being received is complete when the file has the size that was announced.
        // If just its last step was missing, it goes on; a file that is shorter or longer makes
        // the job fail, and an empty or missing one removes it.
        const std::uintmax_t size = std::filesystem::file_size(file.path, error);
        if (error || size == 0) remove(row.id, true, news);  // whoever sent it still has it
        else if (row.status != JOBSTATUS_ACTIVE) continue;
        else if (size == file.size) commit({{row.id, changeOf(*job, along_its_route)}}, news);
        else fail(row.id, "Receiving job " + job->name + " was interrupted", news);
    }
    // Asked before `failSuspects` takes jobs out: a failed step may have left files too.
    const bool interrupted = !again.empty();
    failSuspects(again, news);
    for (auto& [id, change] : again) change.row->status = JOBSTATUS_WAITING;
    if (!again.empty()) commit(std::move(again), news);
    return interrupted;
}

// Names of all files that jobs name. Every record is read for them.
std::unordered_set<std::string> namesOfFiles()
{
    std::unordered_set<std::string> names;
    queues().file.readAll([&](const KXJOB& job) { addFileNames(job, names); });
    return names;
}

// Names of the files that jobs received, and of the directories that these lie in.
std::unordered_set<std::string> namesInUse()
{
    JOBQUEUE& q = queues();
    std::unordered_set<std::string> names;
    const std::lock_guard lock(q.mutex);
    names.reserve(q.received.size());
    for (const auto& [path, jobs] : q.received)
        for (const auto& part : std::views::split(path, '/')) names.emplace(part.begin(), part.end());
    return names;
}

// Progress stays in memory: it doesn't take `changing` and writes nothing, so a worker can tell it
// often without waiting for a disk. If `change` says that nothing is new, nobody is told.
template <class Change> void changeProgress(unsigned id, Change change)
{
    JOBQUEUE& q = queues();
    NEWS news;
    {
        const std::lock_guard lock(q.mutex);
        const auto found = q.jobs.find(id);
        if (found == q.jobs.end() || !change(found->second)) return;
        found->second.outdated = true;
        news.jobs.push_back({id, found->second.row.owner, found->second.row.flags});
    }
    tell(news);
}

// The ids are a snapshot, and the records are fetched after the lock is free, since that may read
// from disk. Jobs that go in between are left out.
std::vector<std::shared_ptr<const KXJOB>> recordsOf(KXQUEUE queue, int printer)
{
    JOBQUEUE& q = queues();
    std::vector<unsigned> ids;
    {
        const std::lock_guard lock(q.mutex);
        ids = q.all.ids(queue, printer);
    }
    std::vector<std::shared_ptr<const KXJOB>> records;
    records.reserve(ids.size());
    for (const unsigned id : ids)
        if (auto record = recordOf(id)) records.push_back(std::move(record));
    return records;
}

}  // namespace

// -1 if it is open already or the file can't be opened. The callbacks are entered last, so
// listeners hear nothing of the jobs that are sorted out here.
int KXInitialiseJobQueue(KXJOBCALLBACKS callbacks)
{
    JOBQUEUE& q = queues();
    NEWS news;
    const std::lock_guard lock(q.changing);
    std::vector<JOBROW> rows;
    if (q.open || q.file.open(KXGetVariables()->database_path + ".jobs", rows) != 0) return -1;
    {
        const std::lock_guard inner(q.mutex);
        q.jobs.reserve(rows.size());
        for (const JOBROW& row : rows) {
            q.jobs[row.id].row = row;
            list(q, row);
            // Makes the next position follow the highest one stored; those in front don't raise
            // it.
            q.last = std::max(q.last, row.position);
        }
        q.stopped.fill(false);
    }
    q.open = true;
    forgetSearchForRoom();
    const bool was_killed = !lastStopWasOrderly();
    // `resume` stands on the left so that it runs in any case; behind a true `was_killed` it would
    // be skipped. The search for unnamed files reads each record, so it is done just when
    // something was broken off.
    if (resume(rows, news) || was_killed) removeUnnamedFiles(namesOfFiles());
    std::unordered_set<std::string> names;
    removeLeftovers([&](const std::string& name) {
        // Collected at the first name that is asked about, so a start without leftovers doesn't
        // pay for it.
        if (names.empty()) names = namesInUse();
        return names.contains(name);
    });
    const std::lock_guard inner(q.mutex);
    q.callbacks = std::make_shared<const KXJOBCALLBACKS>(std::move(callbacks));
    return 0;
}

void KXShutdownJobQueue()
{
    JOBQUEUE& q = queues();
    const std::lock_guard lock(q.changing);
    if (!q.open) return;
    // The last try for what a full disk has kept back, as the list is cleared below.
    if (!q.unwritten.empty()) q.file.write(q.unwritten, true);
    // From here on `change` refuses with -1. Callers that are waiting for `changing` now find the
    // queue closed.
    q.open = false;
    forgetInterruptions();
    leaveWorkDirectories();
    const std::lock_guard inner(q.mutex);
    q.file.close();
    q.unwritten.clear();
    q.jobs.clear();
    q.received.clear();
    q.in_work.clear();
    q.to_print.clear();
    q.suspects.clear();
    q.cancelled_documents.clear();
    q.all = q.waiting = {};
    q.callbacks.reset();
}

// -1 for id 0, an id in use, or a queue that doesn't exist.
int KXJobAddToQueue(KXJOB job, bool front)
{
    if (job.id == 0 || !isQueue(job.queue)) return -1;
    return change([&](NEWS& news) {
        if (rowOf(job.id)) return -1;
        const unsigned id = job.id;
        // With `must_fit`: on a full disk the sender is refused, rather than told that a job was
        // stored which a crash would lose.
        return commit({{id, entering(std::move(job), front)}}, news, true);
    });
}

// All or nothing: the checks come before the commit, so one refusal leaves the others unchanged
// too. If an id comes twice, the later change replaces the earlier one, as both start from the
// stored record.
int KXJobsChange(const std::vector<KXJOBCHANGE>& changes, std::vector<KXJOB> further)
{
    return change([&](NEWS& news) {
        CHANGES all;
        ABORTFLAG* worker = nullptr;
        for (const KXJOBCHANGE& each : changes) {
            const std::shared_ptr<const KXJOB> job = recordOf(each.id);
            if (!job) return -1;
            // With `seen` the change applies just if the job is still in that queue and nobody has
            // begun on it since the caller looked.
            if (each.seen && (job->queue != each.seen->queue || job->status == JOBSTATUS_ACTIVE)) return -1;
            // The first worker found is entered for whichever of these jobs are active afterwards,
            // so a job that he adds as active can be cancelled through the same flag.
            if (!worker) worker = workerOf(each.id);
            all[each.id] = changeOf(*job, each.to, each.edit);
        }
        for (KXJOB& job : further) {
            const unsigned id = job.id;
            // Asks for the id first, as `job` is moved away below.
            if (id == 0 || !isQueue(job.queue) || rowOf(id)) return -1;
            const bool in_front = goesInFront(job, job.queue);
            all[id] = entering(std::move(job), in_front);
        }
        return commit(std::move(all), news, false, worker);
    });
}

int KXJobUpdate(unsigned id, const KXJOBEDIT& edit) { return KXJobsChange({{.id = id, .edit = edit}}); }

// Null if somebody else has it or it has changed since it was seen; the caller then looks for
// another. `abort` is kept by address until the job stops being active, so it must live that long.
std::shared_ptr<const KXJOB> KXJobTake(const KXJOB& seen, ABORTFLAG& abort)
{
    std::shared_ptr<const KXJOB> taken;
    change([&](NEWS& news) {
        JOBQUEUE& q = queues();
        std::optional<JOBROW> row;
        {
            const std::lock_guard lock(q.mutex);
            const auto found = q.jobs.find(seen.id);
            // Checked and committed in one hold of `changing`, so of two threads that saw the same
            // waiting job, the second finds a worker entered and gets nothing.
            if (found == q.jobs.end() || found->second.worker || anotherSuspectRuns(q, seen.id)) return -1;
            row = found->second.row;
            if (row->queue != seen.queue || row->status != seen.status || q.stopped[row->queue]) return -1;
        }
        if (row->status > JOBSTATUS_WAITING) return -1;
        row->status = JOBSTATUS_ACTIVE;
        commit({{seen.id, {std::move(row), nullptr}}}, news, false, &abort);
        taken = recordOf(seen.id);
        return 0;
    });
    return taken;
}

int KXJobCancel(unsigned id, KXCANCELSCOPE scope)
{
    return change([&](NEWS& news) {
        const std::optional<JOBROW> row = rowOf(id);
        if (!row) return -1;
        if (scope != CANCEL_DOCUMENT) return cancel(id, scope, news);
        JOBQUEUE& q = queues();
        std::vector<unsigned> ids;
        {
            const std::lock_guard lock(q.mutex);
            // Before the jobs are gone through: an active page may still add others, and
            // `keepWorker` knows them by this.
            q.cancelled_documents.insert(row->document);
            // Collected first and cancelled afterwards, since cancelling erases from `jobs` and
            // takes `mutex` itself.
            for (const auto& [other, entry] : q.jobs)
                if (entry.row.document == row->document && !isFinished(entry.row.queue)) ids.push_back(other);
        }
        for (const unsigned other : ids) cancel(other, scope, news);
        return 0;
    });
}

// Setting an active job to another status also lets go of it: its worker is forgotten, and if it
// was cancelled meanwhile, it ends within this change.
int KXJobSetStatus(unsigned id, JOBSTATUS status)
{
    return change([&](NEWS& news) {
        std::optional<JOBROW> row = rowOf(id);
        if (!row) return -1;
        if (row->status == status) return 0;
        row->status = status;
        return commit({{id, {std::move(row), nullptr}}}, news);
    });
}

void KXJobSetPercentage(unsigned id, double percent)
{
    // Cut to a whole number from 0 to 100: 99.9 gives 99, 130 gives 100, and a negative value or
    // one that is not a number gives 0.
    const unsigned whole = percent > 0 ? static_cast<unsigned>(std::min(percent, 100.0)) : 0;
    // `exchange` returns the former value, so listeners hear of a step from 41 to 42 but not of 41
    // told twice.
    changeProgress(id, [whole](ENTRY& entry) { return std::exchange(entry.percent, whole) != whole; });
}

void KXJobSetPercentageProcessTimeAndFlags(unsigned id, unsigned percent, std::int64_t process_time, unsigned flags)
{
    changeProgress(id, [&](ENTRY& entry) {
        entry.percent = std::min(percent, 100u);
        entry.process_time = process_time;
        // Just in memory for now; the row takes it to disk with the job's next change.
        entry.row.flags = flags;
        return true;
    });
}

// `further` enters the queue in the same write in which the job moves on, so that a crash leaves
// both or neither.
int KXJobPushNextQueue(unsigned id, std::optional<KXJOB> further)
{
    std::vector<KXJOB> added;
    if (further) added.push_back(std::move(*further));
    if (KXJobsChange({{.id = id, .to = along_its_route}}, std::move(added)) != 0) return -1;
    const std::optional<JOBROW> row = runningAsSlave() ? std::nullopt : rowOf(id);
    // Asks for the queue that the job is in now, after the move, as the room is for its next step.
    // Just drawing and rendering count here.
    const bool writes = row && (row->queue == QUEUE_IMAGE || row->queue == QUEUE_RENDER);
    const std::shared_ptr<const KXJOB> job = writes ? recordOf(id) : nullptr;
    // the main loop would come too late on a busy day
    if (const std::uint64_t needed = job ? bytesNeeded(*job) : 0) KXJobMakeRoom(needed);
    return 0;
}

int KXJobPushToDoneQueue(unsigned id) { return KXJobsChange({{.id = id, .to = QUEUE_DONE}}); }

// For a file that is printed as it came: the received file becomes the page to print, and the job
// skips drawing and rendering. Without such a file or a printer it is refused.
int KXJobPlotPushToPrintQueue(unsigned id)
{
    const std::shared_ptr<const KXJOB> job = recordOf(id);
    if (!job || receivedFile(*job).path.empty() || KXJobPrinterId(*job) == 0) return -1;
    const auto printAsItCame = [](KXJOB& plot) {
        const PAGEFILE file = receivedFile(plot);
        plot.output_pages.push_back({.type = PAGE_PRINT, .size = file.size, .files = {file}});
    };
    return KXJobsChange({{.id = id, .to = QUEUE_PRINT, .edit = printAsItCame}});
}

int KXJobRemove(unsigned id, bool input_files)
{
    return change([&](NEWS& news) { return remove(id, input_files, news); });
}

// `after` is the position of the last one seen, and the search begins just behind it. After 10,
// with 14 in QUEUE_DONE and 12 in QUEUE_NESTED, it gives the one at 12. Calling it again with each
// result goes through the finished jobs in order.
std::optional<FINISHEDJOB> nextFinishedJob(std::int64_t after)
{
    JOBQUEUE& q = queues();
    std::optional<FINISHEDJOB> oldest;
    const std::lock_guard lock(q.mutex);
    for (const KXQUEUE queue : finished_queues) {
        const unsigned id = q.all.first(queue, 0, after + 1);
        if (id == 0) continue;
        const std::int64_t position = q.jobs[id].row.position;
        if (!oldest || position < oldest->position) oldest = FINISHEDJOB{id, position};
    }
    return oldest;
}

std::size_t jobsThatName(const std::string& received)
{
    JOBQUEUE& q = queues();
    const std::lock_guard lock(q.mutex);
    const auto named = q.received.find(received);
    return named == q.received.end() ? 0 : named->second;
}

std::vector<unsigned> jobsFinishedBefore(std::int64_t time)
{
    JOBQUEUE& q = queues();
    std::vector<unsigned> ids;
    const std::lock_guard lock(q.mutex);
    for (const auto& [id, entry] : q.jobs)
        if (isFinished(entry.row.queue) && entry.row.done < time) ids.push_back(id);
    return ids;
}

// Looks at the queue and removes in one change, so a job that was sent back to be drawn again in
// the meantime isn't deleted.
bool removeFinishedJob(unsigned id)
{
    return change([&](NEWS& news) {
               const std::optional<JOBROW> row = rowOf(id);
               return row && isFinished(row->queue) ? remove(id, true, news) : -1;
           }) == 0;
}

void catchUpAfterFullDisk()
{
    change([](NEWS& news) {
        JOBQUEUE& q = queues();
        // An empty set of changes still writes, since `commit` puts what was left over in front.
        if (!q.unwritten.empty()) commit({}, news);
        if (q.unwritten.empty()) q.file.renewReserve();
        return 0;
    });
}

// Stopping also aborts what is being worked on in that queue. No wish to cancel is entered, so
// this by itself doesn't end those jobs.
void KXJobSetQueueState(KXQUEUE queue, bool running)
{
    change([&](NEWS& news) {
        JOBQUEUE& q = queues();
        const std::lock_guard lock(q.mutex);
        // KXJobTake checks this under `changing`, which is held here as well: a job is either
        // taken before, and found with its worker below, or not taken at all.
        q.stopped.at(queue) = !running;
        for (const unsigned id : running ? std::vector<unsigned>() : q.all.ids(queue, 0))
            if (ABORTFLAG* const worker = q.jobs.at(id).worker) KXAbort(*worker);
        news.wake = true;
        return 0;
    });
}

// The waiting job of that queue whose id `choose` gives with the lock held; null for 0.
template <class Choose> static std::shared_ptr<const KXJOB> waitingJob(KXQUEUE queue, Choose choose)
{
    JOBQUEUE& q = queues();
    // The record is fetched without the lock, and the job may be taken or moved in between; then
    // another is chosen. A damaged record makes its job fail in `recordOf`, which takes it off the
    // waiting list, so it isn't chosen again.
    for (;;) {
        unsigned id = 0;
        {
            const std::lock_guard lock(q.mutex);
            if (isQueue(queue) && !q.stopped[queue]) id = choose(q);
        }
        if (id == 0) return nullptr;
        auto job = recordOf(id);
        if (job && job->queue == queue && job->status == JOBSTATUS_WAITING) return job;
    }
}

// The first waiting job that `wanted` takes, of so many at the most. It is asked without a lock.
template <class Wanted>
static std::shared_ptr<const KXJOB> firstWantedJob(KXQUEUE queue, int printer_id, Wanted wanted, std::size_t most_asked)
{
    // Plot files go to it at once, and its driver has a say in the other two.
    const bool needs_printer = queue == QUEUE_AUTODETECT || queue == QUEUE_IMAGE || queue == QUEUE_RENDER;
    std::int64_t from = before_all_jobs;
    // Jobs that lack their printer are passed over without being counted, so many of them don't
    // use up the number of questions.
    for (std::size_t asked = 0; asked < most_asked;) {
        auto job = waitingJob(queue, [&](JOBQUEUE& q) { return q.waiting.first(queue, printer_id, from); });
        if (!job) return nullptr;
        if (!needs_printer || !KXJobLacksPrinter(*job)) {
            if (wanted(*job)) return job;
            ++asked;
        }
        // If the job is gone by now, `from` stays, and the search finds what stands there instead.
        if (const std::optional<JOBROW> row = rowOf(job->id)) from = row->position + 1;
    }
    return nullptr;
}

std::shared_ptr<const KXJOB> KXJobGetNextJob(KXQUEUE queue, int printer_id)
{
    return firstWantedJob(
        queue, printer_id, [](const KXJOB&) { return true; }, 1);
}

std::shared_ptr<const KXJOB> KXJobGetNextWantedJob(KXQUEUE queue, const std::function<bool(const KXJOB& job)>& wanted)
{
    return firstWantedJob(queue, 0, wanted, 1000);
}

// An earlier page of its document is on its way to the same printer.
static bool mustWaitForEarlierPage(const JOBQUEUE& q, const JOBROW& row)
{
    // `find` below needs the page to be in `to_print`, and this is the same test by which `list`
    // puts it there.
    if (!isPageToPrint(row)) return false;
    const auto first = q.to_print.lower_bound(PAGEAGE({.document = row.document}));
    // Goes from the first page of the document up to this one. If page 2 is still being rendered,
    // page 3 waits, whatever printer page 2 goes to. If page 2 is in the print queue of another
    // printer, page 3 needn't wait. Held and failed pages aren't in the set and hold up nobody.
    return std::any_of(first, q.to_print.find(PAGEAGE(row)), [&](const PAGEAGE& earlier) {
        const JOBROW& other = q.jobs.at(earlier.id).row;
        return other.queue != QUEUE_PRINT || other.printer == row.printer;
    });
}

static unsigned firstPrintableLocked(JOBQUEUE& q, int printer_id)
{
    unsigned id = q.waiting.first(QUEUE_PRINT, printer_id);
    // Goes on behind each page that must wait, so later documents can overtake it. The printer's
    // list runs out in the end, and 0 is returned.
    while (id != 0 && mustWaitForEarlierPage(q, q.jobs.at(id).row))
        id = q.waiting.first(QUEUE_PRINT, printer_id, q.jobs.at(id).row.position + 1);
    return id;
}

std::shared_ptr<const KXJOB> KXJobGetNextToPrint(int printer_id)
{
    return waitingJob(QUEUE_PRINT, [=](JOBQUEUE& q) { return firstPrintableLocked(q, printer_id); });
}

// Doesn't look at the order of pages: it can be true while KXJobGetNextToPrint has nothing to
// give, because what waits has an earlier page on its way.
bool KXJobWaiting(KXQUEUE queue, int printer_id)
{
    JOBQUEUE& q = queues();
    const std::lock_guard lock(q.mutex);
    return isQueue(queue) && !q.stopped[queue] && q.waiting.first(queue, printer_id) != 0;
}

std::shared_ptr<const KXJOB> KXJobFindByJobIDReadonly(unsigned id) { return recordOf(id); }

std::vector<std::shared_ptr<const KXJOB>> KXJobGetGenericQueue(KXQUEUE queue) { return recordsOf(queue, 0); }

std::vector<std::shared_ptr<const KXJOB>> KXJobGetPrintQueue(int printer_id)
{
    return recordsOf(QUEUE_PRINT, printer_id);
}

std::vector<unsigned> KXJobGetQueueAsJobids(KXQUEUE queue, bool j4,
                                            const std::function<bool(const OWNERSHIP&)>& allowed)
{
    JOBQUEUE& q = queues();
    std::vector<std::pair<unsigned, OWNERSHIP>> jobs;
    {
        const std::lock_guard lock(q.mutex);
        for (const unsigned id : q.all.ids(queue, 0)) {
            const JOBROW& row = q.jobs[id].row;
            if (((row.flags & JOB_J4) != 0) == j4) jobs.push_back({id, row.owner});
        }
    }
    // `allowed` is asked with the lock free, as it is the caller's code and may take its time or
    // use the queue. Without one, everything is allowed.
    std::vector<unsigned> ids;
    for (const auto& [id, owner] : jobs)
        if (!allowed || allowed(owner)) ids.push_back(id);
    return ids;
}

// The printer stored with the job counts first, then that of its page set-up as it is now, and at
// last that of the copy in the job. 0: none is known.
int KXJobPrinterId(const KXJOB& job)
{
    if (job.printer_id > 0) return job.printer_id;
    const std::optional<PAGESETUPREF> ref = findPagesetupRef(job.pagesetup_key);
    if (ref && ref->printer_id > 0) return ref->printer_id;
    return job.pagesetup ? KXDBFindIdFromKey(job.pagesetup->printer_key, TYPE_PRINTER) : 0;
}

const char* KXMissingItemOf(const KXJOB& job)
{
    // Once the printer is settled, the page set-up may be deleted without harm to the job, so just
    // the printer is looked for.
    const bool chosen = belongsToPrinters(job.queue) || (job.queue == QUEUE_RENDER && job.status == JOBSTATUS_ACTIVE);
    if (chosen && job.printer_id > 0)
        return KXGetPackettypeFromId(job.printer_id) != TYPE_PRINTER ? "printer" : nullptr;
    // A key that was never set is not a loss; one that is set but leads nowhere is.
    const auto isGone = [](KXKEY_ELEMENT key) { return key.isSet() && KXDBFindIdFromKey(key) == 0; };
    if (isGone(job.pagesetup_key)) return "page set-up";
    const auto pagesetup = KXPeekDBFile<TYPE_PAGESETUP>(KXDBFindIdFromKey(job.pagesetup_key, TYPE_PAGESETUP));
    if (!pagesetup) return nullptr;
    if (isGone(pagesetup->printer_key)) return "printer";
    // The job's own media goes before that of its page set-up, so a deleted one in the page set-up
    // doesn't matter to a job that has another.
    return isGone(job.media_key.isSet() ? job.media_key : pagesetup->media_key) ? "media set-up" : nullptr;
}

bool KXJobLacksPrinter(const KXJOB& job) { return KXMissingItemOf(job) != nullptr; }

void KXJobCopyPrinted(KXJOB& job)
{
    // The number is stored rather than added to in the queue, so the caller's job and the queue's
    // agree afterwards.
    const unsigned copies = ++job.copies_printed;
    KXJobUpdate(job.id, [copies](KXJOB& queued) { queued.copies_printed = copies; });
}

// A page without a number can't be found again in its document, and without the received file
// there is nothing to draw it from. If the file can't be looked up, the answer is no.
bool canBeImagedAgain(const KXJOB& job)
{
    std::error_code error;
    return job.document_page > 0 && !(job.flags & JOB_SEPARATED) &&
           std::filesystem::exists(receivedFile(job).path, error);
}

// Gives back the room of a page's output by sending it to be drawn again. The received file stays.
int KXJobGiveWay(unsigned id)
{
    const std::shared_ptr<const KXJOB> job = recordOf(id);
    if (!job || !canBeImagedAgain(*job)) return -1;
    const auto forgetPages = [](KXJOB& page) {
        page.size = receivedFile(page).size;
        page.output_pages.clear();
        page.imaged_preview.clear();
        page.rendered_preview.clear();
        page.pagesetup.reset();
        page.media.reset();
        page.printer_id = 0;
        page.driver_file_name.clear();
        // With 0, the next time it is finished enters a new time.
        page.done_time = 0;
    };
    // With `seen`, so a job that somebody has begun on meanwhile is refused. Its files are deleted
    // after that, for until the change is made the job still needs them; `job` is the old record,
    // which still names them.
    if (KXJobsChange({{.id = id, .to = QUEUE_IMAGE, .edit = forgetPages, .seen = job}}) != 0) return -1;
    deleteFiles(deletableFiles(*job, false));
    return 0;
}

// The caller passes the number that it got last time, before it looked for jobs. If something
// changed since then the numbers differ and it returns at once, so no wake-up is lost. Otherwise
// it returns after two seconds at the latest.
std::uint64_t KXJobsAwait(std::uint64_t seen)
{
    JOBQUEUE& q = queues();
    std::unique_lock lock(q.looks_mutex);
    q.changed.wait_for(lock, std::chrono::seconds(2), [&] { return q.changes != seen; });
    return q.changes;
}

void KXJOBNotifyQueueListeners()
{
    JOBQUEUE& q = queues();
    {
        const std::lock_guard lock(q.looks_mutex);
        // Counted under the lock, so the change can't fall between a waiter's look at the number
        // and its going to sleep.
        ++q.changes;
    }
    q.changed.notify_all();
}

// The first page of that type, or null. The pointer leads into the vector and is good until that
// is changed.
const RIPJOBPAGE* KXFindRipJobPageOfType(const std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type)
{
    const auto page = std::ranges::find(pages, type, &RIPJOBPAGE::type);
    return page == pages.end() ? nullptr : &*page;
}

RIPJOBPAGE* KXFindRipJobPageOfType(std::vector<RIPJOBPAGE>& pages, RIPJOBPAGETYPE type)
{
    // Casting const away is allowed here, since the vector came in as one that may be changed.
    return const_cast<RIPJOBPAGE*>(KXFindRipJobPageOfType(std::as_const(pages), type));
}

// Days are shown when there are any: 93784 seconds are 1 day and 7384 seconds, which gives "01
// days 02:03:04", while 7384 alone gives "02:03:04".
std::string ElapsedTime(std::int64_t seconds)
{
    const std::int64_t days = seconds / 86400, rest = seconds % 86400;
    char text[64];
    const int length = days != 0 ? std::snprintf(text, sizeof text, "%02d days ", static_cast<int>(days)) : 0;
    std::snprintf(text + length, sizeof text - static_cast<std::size_t>(length), "%02d:%02d:%02d",
                  static_cast<int>(rest / 3600), static_cast<int>(rest / 60 % 60), static_cast<int>(rest % 60));
    return text;
}
