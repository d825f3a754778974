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
#include <initializer_list>
#include <map>
#include <mutex>
#include <set>
#include <sys/stat.h>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

constexpr unsigned most_tries = 4;
constexpr auto longest_turn = 10min;  // of a page that gets the disk to itself: then others begin beside it
constexpr auto until_printed = 1min;  // as long a page waits for one that is being printed, before others give way

struct LATEPAGE {  // it ran out of room
    KXQUEUE queue = {};
    unsigned tries = 0;    // that had the disk to themselves
    std::int64_t had = 0;  // bytes; too few, and others may still leave more
    CLOCK::time_point since;
    unsigned gave_way_to = 0;    // the job that begins before it
    bool between_pages = false;  // of its document: it waits in its slot
    bool active = false;         // at its next try
};
using LATEPAGES = std::map<unsigned, LATEPAGE>;  // by job

struct {
    std::mutex mutex;
    unsigned writing = 0, begun = 0;  // steps
    LATEPAGES late;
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

// The pages that ran out of room and still wait for their next try, or are at it.
LATEPAGES latePages()
{
    std::unique_lock lock(pages.mutex);
    LATEPAGES late = pages.late;
    lock.unlock();
    for (auto entry = late.begin(); entry != late.end();) {
        auto& [id, page] = *entry;
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
        if (job && job->queue == page.queue && job->status <= JOBSTATUS_WAITING) {
            page.active = job->status == JOBSTATUS_ACTIVE && !page.between_pages;
            ++entry;
        } else {
            const std::lock_guard again(pages.mutex);
            pages.late.erase(id);
            entry = late.erase(entry);
        }
    }
    return late;
}

// The page may begin when more than that is free. What rendering makes can be printed, and then gives way, so it may
// use the reserve.
std::int64_t bytesTooFewFor(const LATEPAGE& page)
{
    return isImaged(page.queue) ? std::max(page.had, KXDiskReserve(KXGetVariables()->print_dir) - 1) : page.had;
}

// Late pages that can't begin, or gave way to one that hasn't left.
std::set<unsigned> stuckPages()
{
    const std::int64_t free = GetFreeDiskSpace(KXGetVariables()->print_dir);
    const LATEPAGES late = latePages();
    std::set<unsigned> stuck;
    for (const auto& [id, page] : late)
        if (!page.active && (free <= bytesTooFewFor(page) || late.contains(page.gave_way_to))) stuck.insert(id);
    return stuck;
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

// What becomes of the jobs that lie on the disk beside one that found no room.
enum OTHERS {
    OTHERS_STAY,    // there are none, or each of them waits for room as well
    OTHERS_KEPT,    // until somebody releases or cancels them, or switches their printer on
    OTHERS_PARTLY,  // whole sheets of a document can be printed before its other pages, which don't fit beside them
    OTHERS_LEAVE
};

OTHERS othersBeside(const KXJOB& job)
{
    const SERVERVARIABLES& server = *KXGetVariables();
    const std::set<unsigned> stuck = stuckPages();
    const std::set<int> printers = enabledPrinters();
    const int own_printer = KXJobPrinterId(job);
    const std::string own_document = documentOf(job);
    OTHERS others = OTHERS_STAY;
    const auto leaves = [&](const JOBROW& row) {
        // what the same printer gets after a sheet waits behind it, or is a part of it
        const bool behind = isSheet(job.queue) && row.queue == job.queue && row.printer == own_printer;
        if (row.id == job.id || behind || stuck.contains(row.id)) return false;
        if (row.status == JOBSTATUS_ACTIVE) return true;
        if (row.status == JOBSTATUS_WAITING && printers.contains(row.printer)) return true;
        others = OTHERS_KEPT;
        return false;
    };
    if (anyJob(QUEUE_PRINT, leaves) || anyJob(QUEUE_NEST, leaves) || anyJob(QUEUE_RENDER, leaves)) return OTHERS_LEAVE;
    // Documents that wait take room, too.
    const auto isOtherDocument = [&](const JOBROW& row) { return row.received != own_document && leaves(row); };
    if (isImaged(job.queue) && lieOnOneDisk(server.spool_dir, server.print_dir) && anyJob(QUEUE_IMAGE, isOtherDocument))
        return OTHERS_LEAVE;

    if (!anyJob(QUEUE_DUPLEX, leaves)) return others;
    const MISSINGPAGES missing = missingPages();
    std::set<unsigned> waiting;  // for a page that finds no room
    for (const auto& side : KXJobGetGenericQueue(QUEUE_DUPLEX)) {
        const auto next = missing.coming.find(documentOf(*side));
        if (next == missing.coming.end() || (next->second->id != job.id && !stuck.contains(next->second->id))) continue;
        waiting.insert(side->id);
        if (side->document_page < firstPageOfSheet(*next->second)) others = OTHERS_PARTLY;
    }
    const auto isComplete = [&](const JOBROW& row) { return !waiting.contains(row.id) && leaves(row); };
    return anyJob(QUEUE_DUPLEX, isComplete) ? OTHERS_LEAVE : others;
}

// The disk would be full without our pages, too.
bool isFullOfOtherData()
{
    if (!fullDirectory(0)) return false;
    std::int64_t ours = 0;
    for (const KXQUEUE queue : {QUEUE_RENDER, QUEUE_NEST, QUEUE_DUPLEX, QUEUE_PRINT})
        for (const auto& job : KXJobGetGenericQueue(queue)) ours += static_cast<std::int64_t>(job->size);
    return fullDirectory(-ours) != nullptr;
}

// Nobody will leave more room than there is. Others give way to late pages of older documents, which then leave.
bool hasAllRoomThatItCanGet(const KXJOB& job)
{
    const auto goesFirst = [&](const auto& late) { return KXBelongsToOlderDocument(late.first, job.id); };
    return othersBeside(job) == OTHERS_STAY && KXJobThatGivesWay(job, true) == 0 &&
           std::ranges::none_of(latePages(), goesFirst) && !isFullOfOtherData();
}

bool hasRoomAgain(unsigned id, const LATEPAGE& page)
{
    const std::string& directory = KXGetVariables()->print_dir;
    const std::int64_t too_few = bytesTooFewFor(page);
    if (GetFreeDiskSpace(directory) <= too_few) KXJobMakeRoom(static_cast<std::uint64_t>(too_few + 1));
    if (GetFreeDiskSpace(directory) > too_few && (!isImaged(page.queue) || hasRoom(0))) return true;
    const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
    return job && hasAllRoomThatItCanGet(*job);
}

bool itsTurnIsOver(const LATEPAGE& page) { return CLOCK::now() - page.since > longest_turn; }

bool nobodyWrites()
{
    const std::lock_guard lock(pages.mutex);
    return pages.writing == 0;
}

// It had the disk to itself, and has no more of it now.
void letOthersGiveWay(unsigned id, const LATEPAGE& page)
{
    const std::string& directory = KXGetVariables()->print_dir;
    const std::int64_t too_few = bytesTooFewFor(page);
    if (page.active || too_few == 0 || !nobodyWrites()) return;
    const bool printing = anyJob(QUEUE_PRINT, [](const JOBROW& job) { return job.status == JOBSTATUS_ACTIVE; });
    if (printing && CLOCK::now() - page.since < until_printed) return;
    while (GetFreeDiskSpace(directory) <= too_few) {
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
        const unsigned other = job ? KXJobThatGivesWay(*job, othersBeside(*job) < OTHERS_PARTLY) : 0;
        const std::shared_ptr<const KXJOB> giving = KXJobFindByJobIDReadonly(other);
        if (!giving || KXJobGiveWay(other) != 0) return;
        KXLOG(LOG_LEVEL_JOB, "Job %s gives way to job %s on the full disk and is imaged again", giving->name.c_str(),
              job->name.c_str());
        const std::lock_guard lock(pages.mutex);
        pages.late[other] = {.queue = QUEUE_IMAGE, .since = CLOCK::now(), .gave_way_to = id};
    }
}

// One pass over a queue.
class PASS {
public:
    explicit PASS(KXQUEUE queue) : queue_(queue), late_(latePages())
    {
        // Sheets wait for this, too: pages that may give way to them are taken by this thread alone.
        for (const auto& [id, page] : late_)
            if (queue == QUEUE_RENDER || (page.queue == queue && !isSheet(queue))) letOthersGiveWay(id, page);
        // Rendering doesn't wait for imaging, and may use the reserve: what it makes can be printed, and then gives
        // way.
        if (!isImaged(queue)) std::erase_if(late_, [](const auto& entry) { return isImaged(entry.second.queue); });
    }

    bool hasRoomFor(const KXJOB& job)
    {
        const auto own = late_.find(job.id);
        if (own != late_.end()) return !othersTurn(job.id) && itsTurn(job.id, own->second);
        if (!others_turn_) others_turn_ = othersTurn(0);
        if (*others_turn_) return false;
        if (!room_) room_ = isImaged(queue_) ? hasRoom(bytesForNextRendering()) : late_.empty() || hasRoom(0);
        // What can't give way to the late ones takes what there is, or all might wait for each other.
        return *room_ || isSheet(queue_) || (queue_ == QUEUE_RENDER && !KXCanGiveWay(job));
    }

private:
    static bool itsTurn(unsigned id, const LATEPAGE& page)
    {
        return (nobodyWrites() || itsTurnIsOver(page)) && hasRoomAgain(id, page);
    }

    // Of another late page than this one; 0: of any.
    bool othersTurn(unsigned own) const
    {
        const unsigned gave_way_to = own ? late_.at(own).gave_way_to : 0;
        return std::ranges::any_of(late_, [&](const auto& entry) {
            const auto& [id, page] = entry;
            if (id == own || page.between_pages || itsTurnIsOver(page)) return false;
            const bool goes_first = !own || id == gave_way_to || (isImaged(queue_) && !isImaged(page.queue));
            return page.active || (goes_first && hasRoomAgain(id, page));
        });
    }

    const KXQUEUE queue_;
    LATEPAGES late_;
    std::optional<bool> others_turn_, room_;  // for those that aren't late
};

bool hasLessRoom(const std::string& a, const std::string& b) { return GetFreeDiskSpace(a) < GetFreeDiskSpace(b); }

// After a try for which so many bytes were free.
bool mayBeginAgain(const KXJOB& job, bool alone, std::int64_t free)
{
    const bool counts = alone && hasAllRoomThatItCanGet(job);
    {
        const std::lock_guard lock(pages.mutex);
        LATEPAGE& page = pages.late[job.id];
        if (counts && ++page.tries == most_tries) {
            pages.late.erase(job.id);
            const SERVERVARIABLES& server = *KXGetVariables();
            const std::string& directory = std::min(server.print_dir, server.temp_dir, hasLessRoom);
            KXLOG(LOG_LEVEL_ERROR, "Job %s needs more room than the disk of %s can give it, which is %.0f MB",
                  job.name.c_str(), directory.c_str(), static_cast<double>(GetFreeDiskSpace(directory)) / 1e6);
            return false;
        }
        page.queue = job.queue;
        page.had = alone && !counts ? free : 0;
        page.since = CLOCK::now();
    }
    // What one page had to itself was too little. Several may each find enough when they come one after the other.
    KXJobMakeRoom(static_cast<std::uint64_t>(alone ? 2 * free : KXDiskReserve(KXGetVariables()->print_dir)));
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

bool KXRoomForStep(const KXJOB& job) { return PASS(job.queue).hasRoomFor(job); }

bool KXPrintsInParts(const KXJOB& missing)
{
    const auto isPartThatWaits = [&](const auto& entry) {
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(entry.first);
        return entry.second.queue == QUEUE_DUPLEX && job && documentOf(*job) == documentOf(missing);
    };
    return std::ranges::any_of(latePages(), isPartThatWaits) ||
           (nobodyWrites() && stuckPages().contains(missing.id) && othersBeside(missing) == OTHERS_PARTLY);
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
    free_ = GetFreeDiskSpace(KXGetVariables()->print_dir);
    const std::lock_guard lock(pages.mutex);
    began_alone_ = pages.writing++ == 0;
    number_ = ++pages.begun;
}

void KXPAGEWRITER::end()
{
    const std::lock_guard lock(pages.mutex);
    --pages.writing;
}

void KXPAGEWRITER::waitForNextPage(unsigned job_id, const ABORTFLAG& abort)
{
    static const KXJOB another_page{.queue = QUEUE_IMAGE};
    const auto tell = [job_id](const char* what) { KXJobUpdate(job_id, [what](KXJOB& job) { job.waits_for = what; }); };
    end();
    if (!KXRoomForStep(another_page)) {
        tell(room_on_the_disk);
        LATEPAGE page{.queue = QUEUE_IMAGE, .since = CLOCK::now(), .between_pages = true};
        do {
            page.had = KXDiskReserve(KXGetVariables()->print_dir) + bytesForNextRendering();
            const std::lock_guard lock(pages.mutex);
            pages.late[job_id] = page;
        } while (!KX_sleepCancelAllowed(500ms, &abort) && !KXRoomForStep(another_page) &&
                 !(nobodyWrites() && hasRoomAgain(job_id, page)));
        {
            const std::lock_guard lock(pages.mutex);
            pages.late.erase(job_id);
        }
        tell("");
    }
    begin();
}

bool KXWaitsBetweenPages(unsigned job_id)
{
    const std::lock_guard lock(pages.mutex);
    const auto page = pages.late.find(job_id);
    return page != pages.late.end() && page->second.between_pages;
}

bool KXPAGEWRITER::mayTryAgain(const KXJOB& job)
{
    const bool alone = [this] {
        const std::lock_guard lock(pages.mutex);
        return began_alone_ && pages.begun == number_;
    }();
    return mayBeginAgain(job, alone, free_);
}

bool KXRanOutOfRoom(const KXJOB& job)
{
    const bool may_try_again = mayBeginAgain(job, nobodyWrites(), GetFreeDiskSpace(KXGetVariables()->print_dir));
    const std::lock_guard lock(pages.mutex);
    // it needs no turn of its own: its next results are no pages that are written here
    if (const auto page = pages.late.find(job.id); page != pages.late.end()) page->second.since -= 2 * longest_turn;
    return may_try_again;
}
