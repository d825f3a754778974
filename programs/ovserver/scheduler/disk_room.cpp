#include "programs/ovserver/scheduler/disk_room.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <map>
#include <mutex>

namespace {

constexpr std::int64_t reserve = 150 << 20;  // bytes; with less a disk counts as full
constexpr unsigned most_tries = 4;           // on a disk that isn't full afterwards: the page is too large for it

std::atomic<bool> rendering_ran_out = false;
std::atomic<std::time_t> warned = 0;
std::mutex tries_mutex;
std::map<unsigned, unsigned> tries;  // by job

// Where pages are written, and where Ghostscript keeps what it has read of them. Null: both have that room.
const std::string* directoryWithLessThan(std::int64_t bytes)
{
    const SERVERVARIABLES& server = *KXGetVariables();
    if (GetFreeDiskSpace(server.print_dir) < bytes) return &server.print_dir;
    return GetFreeDiskSpace(server.temp_dir) < reserve && GetTotalDiskSpace(server.temp_dir) > 2 * reserve
               ? &server.temp_dir
               : nullptr;
}

bool hasRoom(std::int64_t bytes)
{
    if (!directoryWithLessThan(bytes)) return true;
    KXJobMakeRoom(static_cast<std::uint64_t>(bytes));
    const std::string* const full = directoryWithLessThan(bytes);
    if (const std::time_t now = std::time(nullptr); full && now - warned >= 600) {
        warned = now;
        KXLOG(LOG_LEVEL_WARNING, "The disk of %s is full, jobs wait for room", full->c_str());
    }
    return !full;
}

// Imaging leaves room for the page that is rendered next, or a disk full of imaged pages would never empty.
bool hasRoomToImage()
{
    const std::shared_ptr<const KXJOB> imaged = KXJobGetNextJob(QUEUE_RENDER);
    return hasRoom(reserve + (imaged ? 3 * static_cast<std::int64_t>(imaged->size) : 0));
}

bool tellsOfFullDisk(const LOGMESSAGE& message)
{
    const auto holds = [&](const char* words) { return message.text.find(words) != std::string::npos; };
    return holds("Disk full?") || holds(std::strerror(ENOSPC)) || holds(std::strerror(EDQUOT));
}

}  // namespace

bool hasRoomForStep(KXQUEUE queue)
{
    if (queue != QUEUE_RENDER) return hasRoomToImage();
    // Rendering may use the reserve: what it makes can be printed, and then gives way.
    if (rendering_ran_out && !hasRoom(reserve)) return false;
    rendering_ran_out = false;
    return true;
}

void waitForRoomToImage(const ABORTFLAG& abort)
{
    while (!hasRoomToImage() && !KX_sleepCancelAllowed(std::chrono::milliseconds(500), &abort)) {}
}

bool ranOutOfRoom(const KXJOB& job, bool failed, std::int64_t start)
{
    const bool full = failed && directoryWithLessThan(reserve);
    const bool was_full =
        failed &&
        std::ranges::any_of(GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, std::time(nullptr) - start + 1, job.id),
                            tellsOfFullDisk);
    {
        const std::lock_guard lock(tries_mutex);
        if (!full && (!was_full || ++tries[job.id] >= most_tries)) {
            tries.erase(job.id);
            return false;
        }
    }
    // what is free now was too little
    KXJobMakeRoom(2 * static_cast<std::uint64_t>(GetFreeDiskSpace(KXGetVariables()->print_dir)));
    if (job.queue == QUEUE_RENDER) rendering_ran_out = true;
    return true;
}
