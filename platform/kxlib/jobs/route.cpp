/*
 * Works out where a job goes once a step is through with it, and tells how printers stand so that
 * the choice suits them. KXJobPushNextQueue asks for the move, alongRoute picks the next queue and
 * edits the record, and for a job of a pool memberFor first picks a member by readiness and load.
 * What is known of printers lies in q under q.mutex; functions that change who is passed over or
 * out of reach let go of it before they wake the queue listeners.
 */
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/pools.h"
#include "kxlib/jobs/queue.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/device_time.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <tuple>

using namespace jobqueue;

namespace {

constexpr KXQUEUE for_printers[] = {QUEUE_AUTODETECT, QUEUE_ASSET, QUEUE_IMAGE, QUEUE_RENDER,
                                    QUEUE_PRINT,      QUEUE_NEST,  QUEUE_DUPLEX};

// What waits for the printer or is in work for it. With `mutex` held.
std::vector<const JOBROW*> jobsFor(int printer)
{
    // These point into q.jobs, so they may be used only while the caller still holds the mutex.
    std::vector<const JOBROW*> jobs;
    for (const KXQUEUE queue : for_printers)
        for (const unsigned id : q.all.ids(queue, printer))
            if (const JOBROW& row = q.jobs.at(id).row; row.status <= JOBSTATUS_WAITING) jobs.push_back(&row);
    return jobs;
}

// The order matters: memberFor compares these values and takes the smaller one for the better.
enum READINESS { CAN_PRINT, SILENT_OR_IN_ERROR, SWITCHED_OFF };
READINESS readinessOf(int printer_id)
{
    // Takes the mutex itself, which is why memberFor asks before it locks. A printer whose record
    // is missing counts as switched off.
    const auto printer = KXPeekDBFile<TYPE_PRINTER>(printer_id);
    if (!printer || !(printer->flags & PRINTER_ENABLED)) return SWITCHED_OFF;
    const std::lock_guard lock(q.mutex);
    const bool passed_over = q.passed_over.contains(printer_id) || q.out_of_reach.contains(printer_id);
    return passed_over ? SILENT_OR_IN_ERROR : CAN_PRINT;
}

// The member of the pool whose printer is readiest and has the least to do. A media set-up that was chosen for the job
// prints only with its own driver.
KXKEY_ELEMENT memberFor(const PAGESETUPPOOL& pool, KXKEYTO<TYPE_MEDIASETUP> chosen_media)
{
    const auto media = KXPeekDBFile<TYPE_MEDIASETUP>(KXDBFindIdFromKey(chosen_media, TYPE_MEDIASETUP));
    const std::string driver = media ? media->driver_file_name : "";
    KXKEY_ELEMENT best;
    // Tuples compare from left to right: {false, SWITCHED_OFF, 5} beats {true, CAN_PRINT, 0}, and
    // among fitting members {false, CAN_PRINT, 9} beats {false, SILENT_OR_IN_ERROR, 0}. The start
    // is the worst there is, so even a lone misfit that is switched off gets chosen.
    std::tuple least{true, SWITCHED_OFF, std::numeric_limits<std::size_t>::max()};  // misfit, readiness, jobs
    for (const PAGESETUPREF& member : pool.members) {
        const std::optional<PAGESETUPREF> ref = findPagesetupRef(member.key);
        // A member whose page set-up can't be found is skipped; if that holds for all of them, the
        // key returned is unset.
        if (!ref) continue;
        const bool misfit = !driver.empty() && ref->driver_file_name != driver;
        const READINESS readiness = readinessOf(ref->printer_id);
        const std::lock_guard lock(q.mutex);
        const std::tuple load{misfit, readiness, jobsFor(ref->printer_id).size()};
        // Strictly less, so of two equal members the one listed first in the pool wins.
        if (load < least) {
            least = load;
            best = member.key;
        }
    }
    return best;
}

KXQUEUE nextQueue(const KXJOB& job)
{
    const auto has = [&job](RIPJOBPAGETYPE type) { return KXFindRipJobPageOfType(job.output_pages, type) != nullptr; };
    switch (job.queue) {
    case QUEUE_SPOOL: return QUEUE_AUTODETECT;
    case QUEUE_AUTODETECT: return job.flags & JOB_ASSET || !job.pagesetup_key.isSet() ? QUEUE_ASSET : QUEUE_IMAGE;
    case QUEUE_IMAGE: return QUEUE_RENDER;
    case QUEUE_RENDER:
        // A page for printing wins over the others: with both PAGE_PRINT and PAGE_NEST among the
        // output pages the job goes to QUEUE_PRINT. With none of the three it is done.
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

// What the job's next step writes at most, as a rule.
std::uint64_t bytesNeeded(const KXJOB& job)
{
    // In QUEUE_IMAGE a job of 1 GB asks for 500 MB, and one of 10 MB for the minimum of
    // 209,715,200 bytes. Elsewhere it is twice the size, 2 GB for 1 GB.
    return job.queue == QUEUE_IMAGE ? std::max<std::uint64_t>(job.size / 2, 200 << 20) : 2 * job.size;
}

}  // namespace

// Returns the queue to go to and leaves what has to change in record. That stays empty when the
// job moves on as it is; if the caller has filled it already, the edits are added to it.
KXQUEUE jobqueue::alongRoute(const KXJOB& job, std::optional<KXJOB>& record)
{
    const auto changed = [&]() -> KXJOB& { return record ? *record : record.emplace(job); };
    if (job.queue == QUEUE_SPOOL)
        if (const auto pool = KXGetDBFileUsingKey<TYPE_PAGESETUPPOOL>(job.pagesetup_key)) {
            const KXKEY_ELEMENT member = memberFor(*pool, job.media_key);
            // A media set-up that somebody has chosen for the job may not fit the others. Without members the pool
            // keeps the job until there is one.
            if (!job.media_key.isSet() || !member.isSet()) changed().pool_key = job.pagesetup_key;
            if (member.isSet()) {
                changed().pagesetup_key = member;
                changed().flags |= KXGetJobFlagsForPagesetup(member);
                changed().flags2 |= KXGetJobFlags2ForPagesetup(member);
            }
        }
    const bool is_imaged = job.queue == QUEUE_IMAGE || job.queue == QUEUE_ASSET;
    if (is_imaged && !job.document_name.empty()) {  // it is a page of its own now
        changed().document_name.clear();
        changed().document_page = std::max(1u, job.document_page);
    }
    if (is_imaged && job.flags2 & JOB2_COPIES_TO_COME) changed().flags2 &= ~unsigned(JOB2_COPIES_TO_COME);
    const KXQUEUE next = nextQueue(record ? *record : job);
    // Rendering has found that the page doesn't fit on its paper.
    const bool is_spoilt = job.queue == QUEUE_RENDER && !(record ? *record : job).waits_for.empty();
    if (is_spoilt && belongsToPrinters(next)) changed().status = JOBSTATUS_WAITING_MEDIA;
    return next;
}

// After a stop, and when others needed the room, a document that has begun goes on first.
bool jobqueue::goesInFront(const KXJOB& job, KXQUEUE queue) { return queue == QUEUE_IMAGE && job.document_page > 0; }

void KXJobPassOverPrinters(std::set<int> printers)
{
    {
        const std::lock_guard lock(q.mutex);
        if (q.passed_over == printers) return;
        q.passed_over = std::move(printers);
    }
    KXJOBNotifyQueueListeners();
}

void KXNotePrinterInReach(int printer_id, bool in_reach)
{
    {
        const std::lock_guard lock(q.mutex);
        // erase and insert tell whether the set really changed; news that is already known wakes
        // nobody.
        const bool changed = in_reach ? q.out_of_reach.erase(printer_id) > 0 : q.out_of_reach.insert(printer_id).second;
        if (!changed) return;
    }
    KXJOBNotifyQueueListeners();
}

bool KXPrinterIsInReach(int printer_id)
{
    const std::lock_guard lock(q.mutex);
    return !q.out_of_reach.contains(printer_id);
}

void KXNoteDataTaken(int printer_id)
{
    const std::lock_guard lock(q.mutex);
    // Starts or restarts the clock that KXPrinterStandsSince reads. KXNoteSendingEnds has to
    // remove the entry, or a printer that is through with its data would seem to stand still a
    // minute later.
    q.taking[printer_id] = std::time(nullptr);
}

void KXNoteSendingEnds(int printer_id)
{
    const std::lock_guard lock(q.mutex);
    q.taking.erase(printer_id);
}

std::int64_t KXPrinterStandsSince(int printer_id)
{
    const std::lock_guard lock(q.mutex);
    const auto found = q.taking.find(printer_id);
    // With a minute as the limit, a printer that last took data at second 1000 gives 0 at 1030 and
    // 1000 at 1065. One that is being sent nothing gives 0 too.
    const bool stands = found != q.taking.end() &&
                        std::chrono::seconds(std::time(nullptr) - found->second) >= deviceTime(std::chrono::minutes(1));
    return stands ? found->second : 0;
}

bool KXPrinterCanPrint(int printer_id) { return readinessOf(printer_id) == CAN_PRINT; }

bool KXPrinterHasNothingToPrint(int printer_id)
{
    const std::lock_guard lock(q.mutex);
    return q.waiting.first(QUEUE_PRINT, printer_id) == 0 &&
           std::ranges::none_of(q.all.ids(QUEUE_RENDER, printer_id),
                                [](unsigned id) { return q.jobs.at(id).row.status <= JOBSTATUS_WAITING; });
}

std::set<int> KXPrintersWithJobs()
{
    std::set<int> printers;
    const std::lock_guard lock(q.mutex);
    for (const KXQUEUE queue : for_printers)
        for (const int printer : q.all.printers(queue)) printers.insert(printer);
    return printers;
}

std::map<unsigned, KXDOCUMENTJOBS> KXJobsOfPrinter(int printer_id)
{
    std::map<unsigned, KXDOCUMENTJOBS> documents;
    const std::lock_guard lock(q.mutex);
    // Only this pass creates documents. The two below add to those it found, so a document without
    // a job from jobsFor doesn't appear.
    for (const JOBROW* const row : jobsFor(printer_id)) {
        const bool is_for_sheet =
            (row->queue == QUEUE_NEST || row->queue == QUEUE_DUPLEX) && row->status == JOBSTATUS_WAITING;
        // Begins as true and stays so only if each job passes the test: one page in QUEUE_NEST and
        // another in QUEUE_RENDER make it false.
        KXDOCUMENTJOBS& jobs =
            documents.try_emplace(row->document, KXDOCUMENTJOBS{.waits_for_sheet = true}).first->second;
        jobs.ids.push_back(row->id);
        jobs.waits_for_sheet = jobs.waits_for_sheet && is_for_sheet;
    }
    for (const KXQUEUE queue : for_printers)
        for (const unsigned id : q.all.ids(queue, printer_id)) {
            const JOBROW& row = q.jobs.at(id).row;
            const auto document = documents.find(row.document);
            if (document != documents.end() && (row.status == JOBSTATUS_HELD || row.status == JOBSTATUS_WAITING_MEDIA))
                document->second.is_held_in_part = true;
        }
    // A page of theirs that is about to be laid out on a template. Other assets are kept for good, and are no work.
    for (const unsigned id : q.all.ids(QUEUE_ASSET, printer_id))
        if (const JOBROW& row = q.jobs.at(id).row; row.status == JOBSTATUS_AVAILABLE)
            if (const auto document = documents.find(row.document); document != documents.end())
                document->second.ids.push_back(id);
    return documents;
}

static std::set<int> printersOf(int pool_id)
{
    // Empty when the pool is gone or none of its members leads to a printer; hasLeft takes that as
    // no answer rather than as a departure.
    std::set<int> printers;
    const auto pool = KXPeekDBFile<TYPE_PAGESETUPPOOL>(pool_id);
    for (const PAGESETUPREF& member : pool ? pool->members : std::vector<PAGESETUPREF>())
        if (const std::optional<PAGESETUPREF> ref = findPagesetupRef(member.key); ref && ref->printer_id)
            printers.insert(ref->printer_id);
    return printers;
}

static bool hasLeft(int printer_id, const std::set<int>& printers)
{
    return !printers.empty() && !printers.contains(printer_id);
}

bool KXHasLeftPool(int printer_id, KXKEY_ELEMENT pool)
{
    return pool.isSet() && hasLeft(printer_id, printersOf(KXDBFindIdFromKey(pool, TYPE_PAGESETUPPOOL)));
}

std::set<KXKEY_ELEMENT> jobqueue::poolsThatSpare(int printer_id)
{
    std::set<KXKEY_ELEMENT> pools;
    const bool can_print = KXPrinterCanPrint(printer_id);
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PAGESETUPPOOL)) {
        const std::set<int> printers = printersOf(item.id);
        // Either the pool no longer includes the printer, or the printer can't print while another
        // of the pool can. A pool that still has it and no other that can print is left out.
        if (hasLeft(printer_id, printers) || (!can_print && std::ranges::any_of(printers, KXPrinterCanPrint)))
            pools.insert(item.key);
    }
    return pools;
}

int KXJobPushNextQueue(unsigned id, std::optional<KXJOB> further, const KXJOBEDIT& edit)
{
    const std::shared_ptr<const KXJOB> job_before = recordOf(id);
    const bool has_arrived = job_before && job_before->queue == QUEUE_SPOOL;
    const bool was_fetched = has_arrived && job_before->inputfilter_key.isSet();
    if (has_arrived && !keepReceived(*job_before)) return -1;
    // From here on a start would move it on, too. Nobody works on it yet, so it can still be refused.
    if (has_arrived && !was_fetched && KXSyncJobs() != 0) return -1;
    std::vector<KXJOB> added;
    if (further) added.push_back(std::move(*further));
    if (KXJobsChange({{.id = id, .to = along_its_route, .edit = edit}}, std::move(added)) != 0) return -1;
    if (was_fetched) KXSyncJobs();  // until then a start would fetch it again
    const std::optional<JOBROW> row = runningAsSlave() ? std::nullopt : rowOf(id);
    const bool writes = row && (row->queue == QUEUE_IMAGE || row->queue == QUEUE_RENDER);
    // Without a record needed is 0 and no call is made: KXJobMakeRoom takes 0 for the main loop's
    // call and would also remove jobs by age.
    const std::shared_ptr<const KXJOB> job = writes ? recordOf(id) : nullptr;
    // the main loop would come too late on a busy day
    if (const std::uint64_t needed = job ? bytesNeeded(*job) : 0) KXJobMakeRoom(needed);
    return 0;
}

int KXJobPlotPushToPrintQueue(unsigned id)
{
    const std::shared_ptr<const KXJOB> job = recordOf(id);
    if (!job || receivedFile(*job).path.empty() || KXJobPrinterId(*job) == 0) return -1;
    // The received file itself becomes the page to print, so the job skips imaging and rendering.
    // keepDocument in workers.cpp knows such a page by the equal path and spares the file.
    const auto printAsItCame = [](KXJOB& plot) {
        const PAGEFILE file = receivedFile(plot);
        plot.output_pages.push_back({.type = PAGE_PRINT, .size = file.size, .files = {file}});
    };
    return KXJobsChange({{.id = id, .to = QUEUE_PRINT, .edit = printAsItCame}});
}
