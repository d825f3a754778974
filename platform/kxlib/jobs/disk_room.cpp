#include "kxlib/jobs/disk_room.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/image_again.h"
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
constexpr auto until_printed = 1min;  // as long a page waits for one that is being printed, before others give way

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

bool isSheet(KXQUEUE queue) { return queue == QUEUE_NEST || queue == QUEUE_DUPLEX; }

// Whether jobs that are further on will be printed and then give way.
bool othersWillLeave(KXQUEUE queue)
{
    const auto hasWork = [](KXQUEUE further) {
        return KXAnyJob(further, [](JOBSTATUS status) { return status <= JOBSTATUS_WAITING; });
    };
    return hasWork(QUEUE_PRINT) || (!isSheet(queue) && (hasWork(QUEUE_NEST) || hasWork(QUEUE_DUPLEX))) ||
           (isImaged(queue) && hasWork(QUEUE_RENDER));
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

// It had the disk to itself, and has no more of it now.
void letOthersGiveWay(unsigned id, const LATEPAGE& page)
{
    const std::string& directory = KXGetVariables()->print_dir;
    if (page.active || page.had == 0 || !nobodyWrites()) return;
    const bool printing = KXAnyJob(QUEUE_PRINT, [](JOBSTATUS status) { return status == JOBSTATUS_ACTIVE; });
    if (printing && CLOCK::now() - page.since < until_printed) return;
    while (GetFreeDiskSpace(directory) <= page.had) {
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
        const unsigned other = job ? KXJobThatGivesWay(*job) : 0;
        const std::shared_ptr<const KXJOB> giving = KXJobFindByJobIDReadonly(other);
        if (!giving || KXJobGiveWay(other) != 0) return;
        KXLOG(LOG_LEVEL_JOB, "Job %s gives way to job %s on the full disk and is imaged again", giving->name.c_str(),
              job->name.c_str());
        const std::lock_guard lock(pages.mutex);
        pages.late[other] = {.queue = QUEUE_IMAGE, .since = CLOCK::now()};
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
        if (own != late_.end()) return !othersTurn(job.id) && itsTurn(own->second);
        if (!others_) others_ = !othersTurn(0) && (isImaged(queue_) ? hasRoomToImage() : late_.empty() || hasRoom(0));
        return *others_;
    }

private:
    bool itsTurn(const LATEPAGE& page) const { return (nobodyWrites() || itsTurnIsOver(page)) && hasRoomAgain(page); }

    // Of another late page than this one; 0: of any.
    bool othersTurn(unsigned own) const
    {
        return std::ranges::any_of(late_, [&](const auto& entry) {
            const auto& [id, page] = entry;
            if (id == own || itsTurnIsOver(page)) return false;
            const bool goes_first = !own || (isImaged(queue_) && !isImaged(page.queue));
            return page.active || (goes_first && hasRoomAgain(page));
        });
    }

    const KXQUEUE queue_;
    std::map<unsigned, LATEPAGE> late_;
    std::optional<bool> others_;  // that aren't late
};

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
    const bool full = fullDirectory(0), others_will_leave = othersWillLeave(job.queue) || KXJobThatGivesWay(job) != 0;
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
