#include "kxlib/jobs/disk_room.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <initializer_list>
#include <map>
#include <mutex>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

constexpr unsigned most_tries = 4;
constexpr auto longest_turn = 10min;  // of a page that gets the disk to itself: then others begin beside it

struct LATEPAGE {  // it ran out of room
    KXQUEUE queue = {};
    unsigned tries = 0;    // that had the disk to themselves
    std::int64_t had = 0;  // bytes; too few, and others may still leave more
    CLOCK::time_point since;
    bool active = false;  // at its next try
};

struct {
    std::mutex mutex;
    unsigned writing = 0, begun = 0;  // steps
    std::map<unsigned, LATEPAGE> late;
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
bool hasRoomToImage()
{
    const std::shared_ptr<const KXJOB> imaged = KXJobGetNextJob(QUEUE_RENDER);
    return hasRoom(imaged ? 3 * static_cast<std::int64_t>(imaged->size) : 0);
}

bool isImaged(KXQUEUE queue) { return queue == QUEUE_IMAGE || queue == QUEUE_ASSET; }

// Whether jobs that are further on will be printed and then give way.
bool othersWillLeave(KXQUEUE queue)
{
    const auto hasWork = [](KXQUEUE further) {
        return KXJobWaiting(further, 0) || std::ranges::any_of(KXJobGetGenericQueue(further), [](const auto& job) {
                   return job->status <= JOBSTATUS_WAITING;
               });
    };
    const bool sheet = queue == QUEUE_NEST || queue == QUEUE_DUPLEX;
    return hasWork(QUEUE_PRINT) || (!sheet && (hasWork(QUEUE_NEST) || hasWork(QUEUE_DUPLEX))) ||
           (queue == QUEUE_IMAGE && hasWork(QUEUE_RENDER));
}

bool hasRoomAgain(const LATEPAGE& page)
{
    const std::string& directory = KXGetVariables()->print_dir;
    if (GetFreeDiskSpace(directory) <= page.had) KXJobMakeRoom(static_cast<std::uint64_t>(page.had + 1));
    const bool full = !hasRoom(0);
    if (full && isImaged(page.queue)) return false;  // the others may use the reserve
    return GetFreeDiskSpace(directory) > page.had || (!full && !othersWillLeave(page.queue));
}

bool itsTurnIsOver(const LATEPAGE& page) { return CLOCK::now() - page.since > longest_turn; }

bool nobodyWrites()
{
    const std::lock_guard lock(pages.mutex);
    return pages.writing == 0;
}

// The pages that ran out of room and still wait for their next try, or are at it.
std::map<unsigned, LATEPAGE> latePages()
{
    std::unique_lock lock(pages.mutex);
    std::map<unsigned, LATEPAGE> late = pages.late;
    lock.unlock();
    for (auto entry = late.begin(); entry != late.end();) {
        auto& [id, page] = *entry;
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
        if (job && job->queue == page.queue && job->status <= JOBSTATUS_WAITING) {
            page.active = job->status == JOBSTATUS_ACTIVE;
            ++entry;
        } else {
            const std::lock_guard again(pages.mutex);
            pages.late.erase(id);
            entry = late.erase(entry);
        }
    }
    return late;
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

bool KXRoomForStep(const KXJOB& job)
{
    std::map<unsigned, LATEPAGE> late = latePages();
    const auto own = late.extract(job.id);
    // Rendering doesn't wait for imaging, and may use the reserve: what it makes can be printed, and then gives way.
    if (!isImaged(job.queue)) std::erase_if(late, [](const auto& entry) { return isImaged(entry.second.queue); });
    const auto hasItsTurn = [&](const auto& entry) {
        const LATEPAGE& page = entry.second;
        const bool goes_first = !own || (isImaged(job.queue) && !isImaged(page.queue));
        return !itsTurnIsOver(page) && (page.active || (goes_first && hasRoomAgain(page)));
    };
    if (std::ranges::any_of(late, hasItsTurn)) return false;
    if (own) return (nobodyWrites() || itsTurnIsOver(own.mapped())) && hasRoomAgain(own.mapped());
    return isImaged(job.queue) ? hasRoomToImage() : late.empty() || hasRoom(0);
}

void KXRanOutOfRoom(const KXJOB& job)
{
    const std::lock_guard lock(pages.mutex);
    // it needs no turn of its own: its next results are no pages that are written here
    pages.late[job.id] = {.queue = job.queue, .since = CLOCK::now() - 2 * longest_turn};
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

void KXPAGEWRITER::waitForNextPage(const ABORTFLAG& abort)
{
    static const KXJOB another_page{.queue = QUEUE_IMAGE};
    end();
    while (!KXRoomForStep(another_page) && !KX_sleepCancelAllowed(500ms, &abort)) {}
    begin();
}

bool KXPAGEWRITER::mayTryAgain(const KXJOB& job)
{
    const std::int64_t free = GetFreeDiskSpace(KXGetVariables()->print_dir);
    const bool full = fullDirectory(0), others_will_leave = othersWillLeave(job.queue);
    bool alone;
    {
        const std::lock_guard lock(pages.mutex);
        alone = began_alone_ && pages.begun == number_;
        LATEPAGE& page = pages.late[job.id];
        const bool counts = alone && !full && !others_will_leave;
        if (counts && ++page.tries == most_tries) {
            pages.late.erase(job.id);
            return false;
        }
        page.queue = job.queue;
        page.had = alone && !counts ? free_ : 0;
        page.since = CLOCK::now();
    }
    // What one page had to itself was too little. Several may each find enough when they come one after the other.
    KXJobMakeRoom(static_cast<std::uint64_t>(alone ? 2 * free : KXDiskReserve(KXGetVariables()->print_dir)));
    return true;
}
