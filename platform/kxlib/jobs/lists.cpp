#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/queue.h"
#include "kxlib/log/log.h"
#include "kxlib/output/cut_sheet.h"
#include "kxlib/threads/device_time.h"

#include <algorithm>

using namespace jobqueue;

namespace {

constexpr std::size_t most_asked_of_a_printer = 1000, no_limit = std::numeric_limits<std::size_t>::max();

// A page by itself, or a sheet of several, which has no page number and so comes before those that are still drawn.
bool isOnItsWay(const JOBROW& row)
{
    return row.status <= JOBSTATUS_WAITING &&
           (row.queue == QUEUE_IMAGE || row.queue == QUEUE_RENDER || row.queue == QUEUE_PRINT);
}

// A page that is about to be laid out on a template, or waits for the others of its sheet.
bool isToJoin(const JOBROW& row)
{
    return (row.queue == QUEUE_ASSET && row.status == JOBSTATUS_AVAILABLE) ||
           (row.queue == QUEUE_NEST && row.status <= JOBSTATUS_WAITING);
}

// Drawn, rendered or joined with its other side. A page that is to be nested may wait for others for minutes.
bool isComing(const JOBROW& row)
{
    return row.status <= JOBSTATUS_WAITING &&
           (row.queue == QUEUE_IMAGE || row.queue == QUEUE_RENDER || row.queue == QUEUE_DUPLEX);
}

// With `mutex` held. Null: the record must be read.
std::shared_ptr<const KXJOB> shown(ENTRY& entry)
{
    std::shared_ptr<const KXJOB> record = entry.lent.lock();
    if (!record || !entry.outdated) return record;
    const std::shared_ptr<KXJOB> copy(new KXJOB(*record));
    copy->id = entry.row.id;
    copy->queue = entry.row.queue;
    copy->document = entry.row.document;
    copy->status = entry.row.status;
    copy->flags = entry.row.flags;
    copy->done_time = entry.row.done;
    copy->percent = entry.percent.value_or(copy->percent);
    copy->process_time = entry.process_time.value_or(copy->process_time);
    entry.outdated = false;
    keep(entry, copy);
    return copy;
}

std::vector<std::shared_ptr<const KXJOB>> recordsOf(const std::vector<unsigned>& ids)
{
    std::vector<std::shared_ptr<const KXJOB>> records;
    records.reserve(ids.size());
    for (const unsigned id : ids)
        if (auto record = recordOf(id)) records.push_back(std::move(record));
    return records;
}

std::vector<std::shared_ptr<const KXJOB>> recordsOf(KXQUEUE queue, int printer)
{
    std::vector<unsigned> ids;
    {
        const std::lock_guard lock(q.mutex);
        ids = q.all.ids(queue, printer);
    }
    return recordsOf(ids);
}

// The first waiting job that `wanted` takes, of so many at the most. It is asked without a lock.
template <class Wanted>
std::shared_ptr<const KXJOB> firstWantedJob(KXQUEUE queue, int printer_id, Wanted wanted,
                                            std::size_t most_asked = no_limit)
{
    // Plot files go to it at once, and its driver has a say in the other two.
    const bool needs_printer = queue == QUEUE_AUTODETECT || queue == QUEUE_IMAGE || queue == QUEUE_RENDER;
    std::int64_t from = before_all_jobs;
    unsigned id = 0;
    for (std::size_t asked = 0; asked < most_asked;) {
        {
            const std::lock_guard lock(q.mutex);
            id = isQueue(queue) && !q.stopped[queue] ? q.waiting.first(queue, printer_id, from, id + 1) : 0;
            if (id == 0) return nullptr;
            const JOBROW& row = q.jobs.at(id).row;
            from = row.position;
            if (anotherSuspectRuns(row)) continue;
        }
        auto job = recordOf(id);
        const bool still_waits = job && job->queue == queue && job->status == JOBSTATUS_WAITING;
        if (!still_waits || (needs_printer && KXJobLacksPrinter(*job))) continue;
        if (wanted(*job)) return job;
        ++asked;
    }
    return nullptr;
}

// An earlier page of its document is on its way to the same printer.
bool mustWaitForEarlierPage(unsigned id)
{
    const std::lock_guard lock(q.mutex);
    const ENTRY* const entry = entryOf(id);
    if (!entry || !isOnItsWay(entry->row)) return false;
    const auto first = q.to_print.lower_bound(PAGEAGE({.document = entry->row.document}));
    return std::any_of(first, q.to_print.find(PAGEAGE(entry->row)), [&](const PAGEAGE& earlier) {
        const ENTRY& other = q.jobs.at(earlier.id);
        // That may need the room of a template's sheet, which can't give way to it as pages do.
        const bool lacks_room =  // a job of an earlier version says it without the "no"
            other.record && other.record->waits_for.ends_with("room on the disk");
        if (lacks_room && entry->row.received.empty()) return false;
        // While a document is being moved, its former printer takes no page from the middle.
        return other.row.queue != QUEUE_PRINT || other.row.printer == entry->row.printer;
    });
}

// A page for both sides that waits for others of its document, of which one is held or has failed. With `mutex` held.
bool isHeldUp(const JOBROW& page)
{
    const auto isStopped = [&](unsigned id) {
        const JOBROW& other = q.jobs.at(id).row;
        return other.document == page.document && other.status > JOBSTATUS_WAITING;
    };
    return page.queue == QUEUE_DUPLEX &&
           std::ranges::any_of(std::array{QUEUE_IMAGE, QUEUE_RENDER, QUEUE_DUPLEX}, [&](KXQUEUE queue) {
               return std::ranges::any_of(q.all.ids(queue, page.printer), isStopped);
           });
}

// What the search for the next job to print has found of one sender.
struct EARLIERDOCUMENTS {
    unsigned seen_before = 0;  // this document
    bool awaited = false;
};

// An earlier document of its sender is still coming to the same printer, which may stand still for it until then. The
// time counts for all that others have overtaken, so the printer doesn't stand still for one after the other.
bool mustWaitForEarlierDocument(const KXJOB& ready, std::chrono::steady_clock::time_point stands_until,
                                EARLIERDOCUMENTS& earlier)
{
    const std::lock_guard lock(q.mutex);
    const ENTRY* const entry = entryOf(ready.id);
    if (!entry || ready.source.empty()) return false;
    const std::set<PAGEAGE>& coming = q.coming[entry->row.printer];
    const std::int64_t position = entry->row.position;
    auto page = coming.lower_bound(PAGEAGE({.document = earlier.seen_before}));
    while (page != coming.end() && page->document < position) {
        const ENTRY& other = q.jobs.at(page->id);
        const bool is_of_sender = other.record && other.record->source == ready.source;
        // One that waits for room on the disk may need that of what is ready.
        if (!is_of_sender || !other.record->waits_for.empty() || q.stopped[other.row.queue]) {
            ++page;
            continue;
        }
        auto& documents = q.awaited_until[entry->row.printer];
        auto& awaited_until = documents.try_emplace(page->document, stands_until).first->second;
        awaited_until = std::min(awaited_until, stands_until);
        if (std::chrono::steady_clock::now() < awaited_until) {
            if (isHeldUp(other.row)) awaited_until = {};
            else earlier.awaited = true;
        }
        page = coming.lower_bound(PAGEAGE({.document = page->document + 1}));
    }
    if (position > earlier.seen_before) earlier.seen_before = static_cast<unsigned>(position);
    return earlier.awaited;
}

// Of the document that the printer has begun, on its way there. Null: there is none, or nothing is to wait for it.
std::shared_ptr<const KXJOB> nextPageOfBegun(int printer_id)
{
    unsigned id = 0;
    {
        const std::lock_guard lock(q.mutex);
        const auto begun = q.begun.find(printer_id);
        if (begun == q.begun.end()) return nullptr;
        // A cleaning or nozzle check stands in front, since the next page is to profit from it.
        const unsigned first = q.waiting.first(QUEUE_PRINT, printer_id);
        if (first != 0 && q.jobs.at(first).row.position < 0) return nullptr;
        const auto& [document, waits_until] = begun->second;
        for (const auto* const pages : {&q.to_print, &q.to_join}) {
            auto page = pages->lower_bound(PAGEAGE({.document = document}));
            for (; page != pages->end() && page->document == document && id == 0; ++page) {
                const JOBROW& row = q.jobs.at(page->id).row;
                if (row.printer != printer_id) continue;
                const bool is_late = row.queue != QUEUE_PRINT && std::chrono::steady_clock::now() >= waits_until;
                if (is_late || q.stopped[row.queue] || anotherSuspectRuns(row)) return nullptr;
                id = row.id;
            }
        }
    }
    return recordOf(id);
}

void countFile(std::unordered_map<std::string, unsigned>& files, const std::string& path)
{
    if (!path.empty()) ++files[path];
}

void uncountFile(std::unordered_map<std::string, unsigned>& files, const std::string& path)
{
    const auto named = files.find(path);
    if (named != files.end() && --named->second == 0) files.erase(named);
}

}  // namespace

static std::array<int, 2> listsOf(const JOBROW& row) { return {all_printers, printerListOf(row)}; }

void jobqueue::JOBORDER::add(const JOBROW& row)
{
    for (const int printer : listsOf(row)) places_.insert({row.queue, printer, row.position, row.id});
}

void jobqueue::JOBORDER::remove(const JOBROW& row)
{
    for (const int printer : listsOf(row)) places_.erase({row.queue, printer, row.position, row.id});
}

unsigned jobqueue::JOBORDER::first(KXQUEUE queue, int printer, std::int64_t from, unsigned from_id) const
{
    const auto place = places_.lower_bound({queue, printer, from, from_id});
    return place != places_.end() && place->queue == queue && place->printer == printer ? place->id : 0;
}

std::vector<unsigned> jobqueue::JOBORDER::ids(KXQUEUE queue, int printer) const
{
    std::vector<unsigned> ids;
    for (auto place = places_.lower_bound({queue, printer, before_all_jobs, 0});
         place != places_.end() && place->queue == queue && place->printer == printer; ++place)
        ids.push_back(place->id);
    return ids;
}

std::vector<int> jobqueue::JOBORDER::printers(KXQUEUE queue) const
{
    constexpr auto behind_all_jobs = std::numeric_limits<std::int64_t>::max();
    std::vector<int> printers;
    for (auto place = places_.lower_bound({queue, no_printer, before_all_jobs, 0});
         place != places_.end() && place->queue == queue;
         place = places_.lower_bound({queue, place->printer, behind_all_jobs, 0}))
        if (place->printer != all_printers) printers.push_back(place->printer);
    return printers;
}

// Never destroyed: threads may ask for jobs until the process is gone.
JOBQUEUE& jobqueue::q = *new JOBQUEUE;

ENTRY* jobqueue::entryOf(unsigned id)
{
    const auto found = q.jobs.find(id);
    return found == q.jobs.end() ? nullptr : &found->second;
}

void jobqueue::list(const JOBROW& row)
{
    q.all.add(row);
    if (row.status == JOBSTATUS_WAITING) q.waiting.add(row);
    if (row.status == JOBSTATUS_FAILED) q.failed.insert(row.id);
    if (isOnItsWay(row)) q.to_print.insert(PAGEAGE(row));
    if (isToJoin(row)) q.to_join.insert(PAGEAGE(row));
    if (isComing(row)) q.coming[row.printer].insert(PAGEAGE(row));
    countFile(q.received, row.received);
    if (isFinished(row.queue)) return;
    countFile(q.unprinted, row.received);
    for (const unsigned page : row.pages) ++q.on_sheets[page];
}

void jobqueue::unlist(const JOBROW& row)
{
    q.all.remove(row);
    q.waiting.remove(row);
    q.failed.erase(row.id);
    q.to_print.erase(PAGEAGE(row));
    q.to_join.erase(PAGEAGE(row));
    q.coming[row.printer].erase(PAGEAGE(row));
    uncountFile(q.received, row.received);
    if (isFinished(row.queue)) return;
    uncountFile(q.unprinted, row.received);
    for (const unsigned page : row.pages)
        if (--q.on_sheets[page] == 0) q.on_sheets.erase(page);
}

void jobqueue::keep(ENTRY& entry, const std::shared_ptr<const KXJOB>& record)
{
    entry.lent = record;
    entry.record = !isFinished(entry.row.queue) || !q.unwritten.empty() ? record : nullptr;
}

// What is ready to be printed stands in the order in which the documents came, since some take longer to draw than
// others. A sheet of several documents has a number of its own, and comes with the first of them.
std::int64_t jobqueue::placeToPrint(const JOBROW& row)
{
    const ENTRY* const first = row.pages.empty() ? nullptr : entryOf(row.pages.front());
    return first ? first->row.document : row.document;
}

std::optional<JOBROW> jobqueue::rowOf(unsigned id)
{
    const std::lock_guard lock(q.mutex);
    const ENTRY* const entry = entryOf(id);
    return entry ? std::optional(entry->row) : std::nullopt;
}

std::shared_ptr<const KXJOB> jobqueue::recordOf(unsigned id)
{
    for (;;) {
        unsigned version;
        {
            const std::lock_guard lock(q.mutex);
            ENTRY* const entry = entryOf(id);
            if (!entry) return nullptr;
            if (auto record = shown(*entry)) return record;
            version = entry->version;
        }
        std::shared_ptr<KXJOB> record = q.file.read(id);
        const std::lock_guard lock(q.mutex);
        ENTRY* const entry = entryOf(id);
        if (!entry) return nullptr;
        if (entry->version != version) continue;  // changed meanwhile
        if (auto other = shown(*entry)) return other;
        if (!record) {
            KXLOG(LOG_LEVEL_ERROR, "The record of job %u is damaged", id);
            record.reset(new KXJOB{.name = "Job " + std::to_string(id)});
            unlist(entry->row);
            entry->row.status = JOBSTATUS_FAILED;
            list(entry->row);
        }
        entry->outdated = true;
        entry->lent = record;
        return shown(*entry);
    }
}

std::vector<unsigned> jobqueue::pagesOf(const KXJOB& sheet)
{
    std::vector<unsigned> pages;
    for (const RIPJOBPAGE& entry : sheet.output_pages)  // a page that is still to be put on a sheet has its own file
        if ((entry.type == PAGE_NEST || entry.type == PAGE_DUPLEX) && entry.files.empty())
            pages.push_back(entry.page_number);
    return pages;
}

// Without what makes a record large: it takes about 1500 bytes.
void jobqueue::rememberEnd(const KXJOB& job)
{
    constexpr std::size_t most = 10'000;
    constexpr RIPJOBPAGETYPE kept[] = {PAGE_PRINT, PAGE_NEST, PAGE_DUPLEX};
    const std::shared_ptr<KXJOB> ended(new KXJOB{.ownership = job.ownership,
                                                 .name = job.name,
                                                 .id = job.id,
                                                 .status = job.status,
                                                 .queue = job.queue,
                                                 .percent = job.percent,
                                                 .copies = job.copies,
                                                 .flags = job.flags,
                                                 .log = job.log,
                                                 .copies_printed = job.copies_printed,
                                                 .printer_id = job.printer_id,
                                                 .document = job.document});
    for (const RIPJOBPAGE& page : job.output_pages)
        if (std::ranges::count(kept, page.type) > 0)
            ended->output_pages.push_back({.type = page.type, .page_number = page.page_number, .files = page.files});
    const std::lock_guard lock(q.mutex);
    q.gone.push_back(ended);
    if (q.gone.size() > most) q.gone.pop_front();
}

std::shared_ptr<const KXJOB> KXJobGetNextJob(KXQUEUE queue, int printer_id)
{
    return firstWantedJob(queue, printer_id, [](const KXJOB&) { return true; });
}

std::shared_ptr<const KXJOB> KXJobGetNextWantedJob(KXQUEUE queue, const std::function<bool(const KXJOB& job)>& wanted)
{
    struct NEXT {
        std::uint64_t last_turn;
        std::int64_t position;
        int printer;
        auto operator<=>(const NEXT&) const = default;
    };
    std::set<NEXT> next;
    {
        const std::lock_guard lock(q.mutex);
        for (const int printer : q.waiting.printers(queue)) {
            const auto turn = q.last_turns.find({queue, printer});
            next.insert({turn == q.last_turns.end() ? 0 : turn->second,
                         q.jobs.at(q.waiting.first(queue, printer)).row.position, printer});
        }
    }
    for (const NEXT& each : next)
        if (auto job = firstWantedJob(queue, each.printer, wanted, most_asked_of_a_printer)) return job;
    return nullptr;
}

// Null with `stands_still`: something may be ready, but waits for what comes before it.
static std::shared_ptr<const KXJOB> nextToPrint(int printer_id, std::chrono::steady_clock::time_point stands_until,
                                                bool& stands_still)
{
    const std::set<KXKEY_ELEMENT> sparing = poolsThatSpare(printer_id);
    const auto wanted = [&](const KXJOB& job) {
        return !sparing.contains(job.pool_key) && !mustWaitForEarlierPage(job.id);
    };
    if (const auto page = nextPageOfBegun(printer_id)) {
        // One that waits for room on the disk may need that of the pages which are ready.
        const bool is_coming = page->queue != QUEUE_PRINT;
        stands_still = is_coming && page->waits_for.empty() && !KXJobLacksPrinter(*page);
        if (stands_still) return nullptr;
        if (!is_coming && page->status == JOBSTATUS_WAITING && wanted(*page)) return page;
    }
    std::map<std::string, EARLIERDOCUMENTS> earlier;  // by sender
    const auto wanted_now = [&](const KXJOB& job) {
        if (!wanted(job)) return false;
        const bool waits = mustWaitForEarlierDocument(job, stands_until, earlier[job.source]);
        stands_still = stands_still || waits;
        return !waits;
    };
    return firstWantedJob(QUEUE_PRINT, printer_id, wanted_now,
                          sparing.empty() || KXPrinterCanPrint(printer_id) ? no_limit : most_asked_of_a_printer);
}

std::shared_ptr<const KXJOB> KXJobGetNextToPrint(int printer_id)
{
    std::unique_lock lock(q.mutex);
    const auto latest = std::chrono::steady_clock::now() + deviceTime(std::chrono::seconds(30));
    const auto stands_until = q.standing.try_emplace(printer_id, latest).first->second;
    std::erase_if(q.awaited_until[printer_id], [&coming = q.coming[printer_id]](const auto& awaited) {
        const auto page = coming.lower_bound(PAGEAGE({.document = awaited.first}));
        return page == coming.end() || page->document != awaited.first;
    });
    lock.unlock();
    bool stands_still = false;
    auto next = nextToPrint(printer_id, stands_until, stands_still);
    lock.lock();
    if (next || !stands_still) q.standing.erase(printer_id);
    return next;
}

void KXJobFinishFirst(const KXJOB& printed)
{
    if (printed.copies_printed == 0 || !printed.media) return;  // a cleaning has no media set-up, and ends no document
    const CUTSHEET sheet = cutSheetOf(printed);
    const auto patience = deviceTime(std::chrono::seconds(sheet.isKnown() && !sheet.shared ? 30 : 0));
    const std::lock_guard lock(q.mutex);
    q.begun[printed.printer_id] = {printed.document, std::chrono::steady_clock::now() + patience};
}

std::shared_ptr<const KXJOB> KXJobFindByJobIDReadonly(unsigned id) { return recordOf(id); }

std::vector<std::shared_ptr<const KXJOB>> KXJobGetGenericQueue(KXQUEUE queue, int printer_id)
{
    return recordsOf(queue, printer_id);
}

std::vector<std::shared_ptr<const KXJOB>> KXJobGetPrintQueue(int printer_id)
{
    return recordsOf(QUEUE_PRINT, printer_id);
}

std::vector<std::shared_ptr<const KXJOB>> KXJobGetFailedJobs()
{
    std::vector<unsigned> ids;
    {
        const std::lock_guard lock(q.mutex);
        ids.assign(q.failed.begin(), q.failed.end());
    }
    return recordsOf(ids);
}

std::vector<unsigned> KXJobGetQueueAsJobids(KXQUEUE queue, bool j4,
                                            const std::function<bool(const OWNERSHIP&)>& allowed)
{
    std::vector<std::pair<unsigned, OWNERSHIP>> jobs;
    {
        const std::lock_guard lock(q.mutex);
        for (const unsigned id : q.all.ids(queue, 0)) {
            const JOBROW& row = q.jobs[id].row;
            if (((row.flags & JOB_J4) != 0) == j4) jobs.push_back({id, row.owner});
        }
    }
    std::vector<unsigned> ids;
    for (const auto& [id, owner] : jobs)
        if (!allowed || allowed(owner)) ids.push_back(id);
    return ids;
}

std::optional<FINISHEDJOB> nextFinishedJob(std::int64_t after)
{
    std::optional<FINISHEDJOB> oldest;
    const std::lock_guard lock(q.mutex);
    for (const KXQUEUE queue : {QUEUE_DONE, QUEUE_NESTED, QUEUE_DUPLEXED}) {
        const unsigned id = q.all.first(queue, 0, after + 1);
        if (id == 0) continue;
        const std::int64_t position = q.jobs[id].row.position;
        if (!oldest || position < oldest->position) oldest = FINISHEDJOB{id, position};
    }
    return oldest;
}

bool isOnSheet(unsigned id)
{
    const std::lock_guard lock(q.mutex);
    const ENTRY* const page = entryOf(id);
    return page && isFinished(page->row.queue) && q.on_sheets.contains(id);
}

std::vector<unsigned> jobsFinishedBefore(std::int64_t time)
{
    std::vector<unsigned> ids;
    const std::lock_guard lock(q.mutex);
    for (const auto& [id, entry] : q.jobs)
        if (isFinished(entry.row.queue) && entry.row.done < time && !q.on_sheets.contains(id)) ids.push_back(id);
    return ids;
}

std::size_t jobsThatName(const std::string& received)
{
    const std::lock_guard lock(q.mutex);
    const auto named = q.received.find(received);
    return named == q.received.end() ? 0 : named->second;
}

std::vector<std::shared_ptr<const KXJOB>> goneJobsOf(unsigned document)
{
    const std::lock_guard lock(q.mutex);
    std::set<unsigned> pages;
    for (const auto& job : q.gone)
        if (job->document == document) pages.insert(job->id);
    const auto isPage = [&](unsigned id) {  // a sheet may go before its pages
        const ENTRY* const page = entryOf(id);
        return pages.contains(id) || (page && page->row.document == document);
    };
    std::vector<std::shared_ptr<const KXJOB>> gone;
    std::ranges::copy_if(q.gone, std::back_inserter(gone), [&](const auto& job) {
        return job->document == document || std::ranges::any_of(pagesOf(*job), isPage);
    });
    return gone;
}

std::map<unsigned, unsigned> jobsLeftOf(const std::set<unsigned>& ids)
{
    std::unordered_map<unsigned, unsigned> unfinished;  // by document
    std::map<unsigned, unsigned> left;
    const std::lock_guard lock(q.mutex);
    for (const auto& [id, entry] : q.jobs)
        if (!isFinished(entry.row.queue) || q.on_sheets.contains(id)) unfinished[entry.row.document] = id;
    const auto add = [&](unsigned id, unsigned document) {
        const auto other = unfinished.find(document);
        if (other != unfinished.end() && !q.jobs.contains(id)) left[id] = other->second;
    };
    for (const unsigned id : ids) add(id, id);  // a document has its first job's number
    for (const auto& job : q.gone)
        if (ids.contains(job->id)) add(job->id, job->document);
    return left;
}
