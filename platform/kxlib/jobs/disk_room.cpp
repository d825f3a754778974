#include "kxlib/jobs/disk_room.h"

#include "kxlib/files/files.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/documents.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/jobs/room.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <sys/stat.h>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

struct LATEPAGE {  // it ran out of room, gave way, or belongs to a document that can't go on
    KXQUEUE queue = {};
    std::int64_t had = 0;                    // bytes that were free when it last failed by itself; 0: it hasn't
    CLOCK::time_point asked = CLOCK::now();  // whether it may begin
};

struct {
    std::mutex mutex;
    unsigned writing = 0, begun = 0;    // steps
    std::map<unsigned, LATEPAGE> late;  // by job
} pages;

void warnOfFullDisk(const std::string& directory)
{
    constexpr std::time_t pause = 600;
    static std::atomic<std::time_t> warned = 0;
    const std::time_t now = std::time(nullptr);
    if (now - warned < pause) return;
    warned = now;
    KXLOG(LOG_LEVEL_WARNING, "The disk of %s is full, jobs wait for room", directory.c_str());
}

// Where pages are written, and where Ghostscript keeps what it has read of them. Null: both have room, the first for so
// many bytes more.
const std::string* fullDirectory(std::int64_t bytes)
{
    const SERVERVARIABLES& server = *KXGetVariables();
    const auto lacks = [](const std::string& directory, std::int64_t wanted) {
        return GetFreeDiskSpace(directory) < KXDiskReserve(directory) + wanted;
    };
    return lacks(server.print_dir, bytes) ? &server.print_dir : lacks(server.temp_dir, 0) ? &server.temp_dir : nullptr;
}

bool hasRoom(std::int64_t bytes)
{
    if (!fullDirectory(bytes)) return true;
    KXJobMakeRoom(static_cast<std::uint64_t>(KXDiskReserve(KXGetVariables()->print_dir) + bytes));
    const std::string* const full = fullDirectory(bytes);
    if (full) warnOfFullDisk(*full);
    return !full;
}

// Imaging leaves room for the page that is rendered next, or a disk full of imaged pages would never empty.
std::int64_t bytesForNextRendering()
{
    const std::shared_ptr<const KXJOB> imaged = KXJobGetNextJob(QUEUE_RENDER);
    return imaged ? 3 * static_cast<std::int64_t>(imaged->size) : 0;
}

bool isImaged(KXQUEUE queue) { return queue == QUEUE_IMAGE || queue == QUEUE_ASSET; }

bool isSheet(KXQUEUE queue) { return queue == QUEUE_NEST || queue == QUEUE_DUPLEX; }

bool nobodyWrites()
{
    const std::lock_guard lock(pages.mutex);
    return pages.writing == 0;
}

std::int64_t freeForPages() { return GetFreeDiskSpace(KXGetVariables()->print_dir); }

// A late page may begin when more is free. Little more than it had would waste a try for each small page that leaves.
std::int64_t bytesTooFewFor(const LATEPAGE& page)
{
    const std::int64_t had = page.had + page.had / 8;
    return isImaged(page.queue) ? std::max(had, KXDiskReserve(KXGetVariables()->print_dir) + bytesForNextRendering())
                                : had;
}

struct LATEJOB {
    std::shared_ptr<const KXJOB> job;
    LATEPAGE page;
};

// The oldest first. Those that have left, or that somebody holds, are late no more.
std::vector<LATEJOB> lateJobs()
{
    const std::lock_guard lock(pages.mutex);
    if (pages.late.empty()) return {};
    std::vector<unsigned> ids;
    for (const auto& [id, page] : pages.late) ids.push_back(id);
    std::vector<LATEJOB> late;
    for (const unsigned id : KXOldestPagesFirst(ids)) {
        const LATEPAGE& page = pages.late.at(id);
        auto job = KXJobFindByJobIDReadonly(id);
        if (job && job->queue == page.queue && job->status <= JOBSTATUS_WAITING) late.push_back({std::move(job), page});
    }
    std::erase_if(pages.late, [&](const auto& entry) {
        return std::ranges::none_of(late, [&](const LATEJOB& each) { return each.job->id == entry.first; });
    });
    return late;
}

bool lieOnOneDisk(const std::string& a, const std::string& b)
{
    struct stat one, other;
    return ::stat(a.c_str(), &one) == 0 && ::stat(b.c_str(), &other) == 0 && one.st_dev == other.st_dev;
}

std::set<int> enabledPrinters()
{
    std::set<int> printers;
    for (const DBASEFILEINFO& item : KXGetDBListNonPacket(TYPE_PRINTER))
        if (const auto printer = KXPeekDBFile<TYPE_PRINTER>(item.id); printer && printer->flags & PRINTER_ENABLED)
            printers.insert(item.id);
    return printers;
}

// What becomes of what lies on the disk beside a page that finds no room.
enum OTHERS {
    OTHERS_STAY,     // there is nothing, or it waits for room as well
    OTHERS_FOREIGN,  // files that aren't ours fill the disk
    OTHERS_KEPT,     // until somebody releases or cancels them, or switches their printer on
    OTHERS_PARTLY,   // sheets can be printed before the pages that they wait for, which don't fit beside them
    OTHERS_LEAVE
};

OTHERS othersBeside(const KXJOB& job)
{
    const SERVERVARIABLES& server = *KXGetVariables();
    const std::int64_t free = freeForPages();
    std::set<unsigned> stuck{job.id};
    std::map<unsigned, unsigned> incomplete{{job.document, firstPageOfSheet(job)}};  // and the sheet it lacks
    for (const auto& [late, page] : lateJobs())
        if (free <= bytesTooFewFor(page)) {
            stuck.insert(late->id);
            incomplete.emplace(late->document, firstPageOfSheet(*late));
        }
    const std::set<int> printers = enabledPrinters();
    const bool documents_count = lieOnOneDisk(server.spool_dir, server.print_dir);
    std::int64_t ours = 0;
    OTHERS others = OTHERS_STAY;
    for (const KXQUEUE queue : {QUEUE_PRINT, QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_IMAGE})
        for (const auto& other : KXJobGetGenericQueue(queue)) {
            if (queue != QUEUE_IMAGE) ours += static_cast<std::int64_t>(other->size);
            else if (other->status != JOBSTATUS_ACTIVE && (!documents_count || other->document == job.document))
                continue;
            // what the same printer gets after a sheet waits behind it, or is a part of it
            const bool behind = isSheet(queue) && queue == job.queue && KXJobPrinterId(*other) == KXJobPrinterId(job);
            if (behind || stuck.contains(other->id)) continue;
            const bool goes_on = other->status == JOBSTATUS_ACTIVE ||
                                 (other->status == JOBSTATUS_WAITING && printers.contains(KXJobPrinterId(*other)));
            const auto document = queue == QUEUE_DUPLEX ? incomplete.find(other->document) : incomplete.end();
            if (!goes_on) others = std::max(others, OTHERS_KEPT);
            else if (queue == QUEUE_NEST && other->status == JOBSTATUS_WAITING) others = OTHERS_PARTLY;
            else if (document == incomplete.end()) return OTHERS_LEAVE;
            else if (other->document_page < document->second) others = OTHERS_PARTLY;
        }
    return others == OTHERS_STAY && fullDirectory(-ours) ? OTHERS_FOREIGN : others;
}

bool mayBegin(const KXJOB& job, const LATEPAGE& page)
{
    const std::int64_t too_few = bytesTooFewFor(page);
    if (freeForPages() <= too_few) KXJobMakeRoom(static_cast<std::uint64_t>(too_few + 1));
    std::int64_t free = freeForPages();
    if (free > too_few) return !isImaged(page.queue) || hasRoom(0);
    for (const auto& other : KXPagesThatGiveWay(job)) free += static_cast<std::int64_t>(other->size);
    return free > too_few || othersBeside(job) == OTHERS_STAY;
}

bool findsRoomOnlyAfterSheets(const LATEJOB& late)
{
    return late.job->status == JOBSTATUS_WAITING && nobodyWrites() && !mayBegin(*late.job, late.page) &&
           othersBeside(*late.job) == OTHERS_PARTLY;
}

// The late page for which the others wait: it can begin, or has begun. Null, as a rule: there is none.
std::optional<LATEJOB> pageInTurn(KXQUEUE queue)
{
    constexpr auto patience = 10s;  // perhaps no machine is free to take it
    for (const LATEJOB& late : lateJobs()) {
        const auto& [job, page] = late;
        if (isImaged(page.queue) && !isImaged(queue)) continue;  // what is imaged can be printed, and then leaves
        const bool is_tried_here = job->status == JOBSTATUS_ACTIVE && job->node_name.empty();
        const bool waits = job->status == JOBSTATUS_WAITING && CLOCK::now() - page.asked < patience;
        if (is_tried_here || (waits && mayBegin(*job, page))) return late;
    }
    return {};
}

void letOthersGiveWay(const LATEJOB& late)
{
    const std::int64_t too_few = bytesTooFewFor(late.page);
    if (freeForPages() > too_few) return;
    for (const auto& other : KXPagesThatGiveWay(*late.job)) {
        if (KXJobGiveWay(other->id) != 0) continue;
        KXLOG(LOG_LEVEL_JOB, "Job %s gives way to job %s on the full disk and is imaged again", other->name.c_str(),
              late.job->name.c_str());
        {
            const std::lock_guard lock(pages.mutex);
            pages.late[other->id] = {.queue = QUEUE_IMAGE};
        }
        if (freeForPages() > too_few) return;
    }
}

// One pass over a queue.
class PASS {
public:
    explicit PASS(KXQUEUE queue) : queue_(queue), in_turn_(pageInTurn(queue)) {}

    bool hasRoomFor(const KXJOB& job)
    {
        const bool late = isAsked(job.id);
        if (in_turn_) {
            if (in_turn_->job->id != job.id || !nobodyWrites()) return false;
            letOthersGiveWay(*in_turn_);
            return true;
        }
        if (late) return false;
        if (!isImaged(queue_)) return true;
        if (!room_) room_ = hasRoom(bytesForNextRendering());
        if (!*room_) makeLate(job);
        return *room_;
    }

private:
    static bool isAsked(unsigned id)  // of late ones
    {
        const std::lock_guard lock(pages.mutex);
        const auto page = pages.late.find(id);
        if (page == pages.late.end()) return false;
        page->second.asked = CLOCK::now();
        return true;
    }

    // Others give way to a document that can't go on, and to the first that can't begin.
    static void makeLate(const KXJOB& job)
    {
        const std::lock_guard lock(pages.mutex);
        if (job.document_page > 0 || pages.late.empty()) pages.late[job.id] = {.queue = job.queue};
    }

    const KXQUEUE queue_;
    const std::optional<LATEJOB> in_turn_;
    std::optional<bool> room_;  // for those that aren't late
};

bool hasLessRoom(const std::string& a, const std::string& b) { return GetFreeDiskSpace(a) < GetFreeDiskSpace(b); }

// After a try for which so many bytes were free.
bool mayBeginAgain(const KXJOB& job, bool alone, std::int64_t free)
{
    const bool nobody_leaves = alone && othersBeside(job) == OTHERS_STAY;
    const std::lock_guard lock(pages.mutex);
    const auto last_try = pages.late.find(job.id);
    if (nobody_leaves && last_try != pages.late.end() && last_try->second.had > 0 &&
        free <= bytesTooFewFor(last_try->second)) {
        pages.late.erase(last_try);
        const SERVERVARIABLES& server = *KXGetVariables();
        const std::string& directory = std::min(server.print_dir, server.temp_dir, hasLessRoom);
        KXLOG(LOG_LEVEL_ERROR, "Job %s needs more room than the disk of %s can give it, which is %.0f MB",
              job.name.c_str(), directory.c_str(), static_cast<double>(GetFreeDiskSpace(directory)) / 1e6);
        return false;
    }
    // Of several that ran out of room together each may find enough by itself.
    pages.late[job.id] = {.queue = job.queue, .had = alone ? std::max<std::int64_t>(free, 1) : 0};
    return true;
}

}  // namespace

std::int64_t KXDiskReserve(const std::string& directory)
{
    constexpr std::int64_t usual = 150 << 20;
    return std::min(usual, GetTotalDiskSpace(directory) / 8);
}

bool KXRoomToReceive(const std::string& directory, std::uint64_t bytes)
{
    constexpr std::chrono::milliseconds patience = 10s, between_looks = 500ms;
    // A disk full of documents that can't be imaged would never empty. What nodes have made can be printed.
    const bool documents = directory == KXGetVariables()->spool_dir;
    const std::int64_t stays_free = documents ? 2 * KXDiskReserve(directory) : 0;
    const std::int64_t wanted = static_cast<std::int64_t>(bytes) + stays_free;
    if (GetFreeDiskSpace(directory) >= wanted) return true;
    for (const auto end = CLOCK::now() + patience;;) {
        KXJobMakeRoom(static_cast<std::uint64_t>(wanted));
        if (GetFreeDiskSpace(directory) >= wanted) return true;
        warnOfFullDisk(directory);
        if (CLOCK::now() >= end || KX_sleepCancelAllowed(between_looks, threadpoolOwnAbortFlag())) return false;
    }
}

std::function<bool(const KXJOB&)> KXRoomForSteps(KXQUEUE queue)
{
    return [pass = std::make_shared<PASS>(queue)](const KXJOB& job) { return pass->hasRoomFor(job); };
}

bool KXPrintsUnfilledSheet(const std::vector<std::shared_ptr<const KXJOB>>& pages)
{
    const std::vector<LATEJOB> late = lateJobs();
    if (late.empty()) return false;
    const KXJOB& first = *pages.front();
    if (std::ranges::any_of(late, [&](const LATEJOB& each) { return each.job->id == first.id; })) return true;
    std::int64_t bytes = 0;  // as a rule the sheet takes less; without room for it the pages would fail
    for (const auto& page : pages) bytes += static_cast<std::int64_t>(page->size);
    return freeForPages() > bytes && enabledPrinters().contains(KXJobPrinterId(first)) &&
           std::ranges::any_of(late, findsRoomOnlyAfterSheets);
}

bool KXPrintsInParts(const KXJOB& missing)
{
    const std::vector<LATEJOB> late = lateJobs();
    const auto isPartOfIt = [&](const LATEJOB& each) {
        return each.page.queue == QUEUE_DUPLEX && each.job->document == missing.document;
    };
    if (std::ranges::any_of(late, isPartOfIt)) return true;  // it waits for room itself
    const auto page = std::ranges::find(late, missing.id, [](const LATEJOB& each) { return each.job->id; });
    return page != late.end() && findsRoomOnlyAfterSheets(*page);
}

std::string KXWhyNoRoom(const KXJOB& job)
{
    std::string reason = room_on_the_disk;
    if (othersBeside(job) == OTHERS_KEPT) reason += "; jobs that are held, have failed or lack their printer take some";
    return reason;
}

KXPAGEWRITER::KXPAGEWRITER() { begin(); }
KXPAGEWRITER::~KXPAGEWRITER() { end(); }

void KXPAGEWRITER::begin()
{
    free_ = freeForPages();
    const std::lock_guard lock(pages.mutex);
    began_alone_ = pages.writing++ == 0;
    number_ = ++pages.begun;
}

void KXPAGEWRITER::end()
{
    const std::lock_guard lock(pages.mutex);
    --pages.writing;
}

bool KXPAGEWRITER::mayGoOn(const KXJOB& next_page)
{
    end();
    const bool room = PASS(next_page.queue).hasRoomFor(next_page);
    begin();
    return room;
}

bool KXPAGEWRITER::mayTryAgain(const KXJOB& job)
{
    const bool alone = [this] {
        const std::lock_guard lock(pages.mutex);
        return began_alone_ && pages.begun == number_;
    }();
    return mayBeginAgain(job, alone, free_);
}

bool KXRanOutOfRoom(const KXJOB& job) { return mayBeginAgain(job, nobodyWrites(), freeForPages()); }
