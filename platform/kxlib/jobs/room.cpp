// Finished jobs stay as long as there is room. A busy server therefore runs with its disks at their limit, and each new
// page comes through here: it must cost little however many jobs there are.
#include "kxlib/jobs/room.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <atomic>
#include <ctime>
#include <sys/stat.h>

namespace {

// For the spool and the print disk: no finished job up to this position has a file there.
std::atomic<std::int64_t> spool_searched = before_all_jobs, print_searched = before_all_jobs;

double bytesKeptFree(const std::string& directory)
{
    const double gigabytes = KXGetVariables()->free_space_reserve;
    return gigabytes >= 0 ? gigabytes * 1e9 : std::min(0.05 * static_cast<double>(GetTotalDiskSpace(directory)), 20e9);
}

// A received file counts though other jobs name it too: it goes only when all of them have gone.
bool hasFilesOn(const KXJOB& job, dev_t disk)
{
    return std::ranges::any_of(deletableFiles(job, true), [disk](const std::string& path) {
        struct stat file;
        return ::stat(path.c_str(), &file) == 0 && file.st_dev == disk && file.st_size > 0;
    });
}

void makeRoomOn(const std::string& directory, std::uint64_t bytes, std::atomic<std::int64_t>& searched)
{
    struct stat disk;
    if (::stat(directory.c_str(), &disk) != 0) return;
    const double wanted = static_cast<double>(bytes) + bytesKeptFree(directory);
    while (static_cast<double>(GetFreeDiskSpace(directory)) < wanted) {
        const std::optional<FINISHEDJOB> oldest = nextFinishedJob(searched);
        if (!oldest) return;
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(oldest->id);
        if (job && hasFilesOn(*job, disk.st_dev) && removeFinishedJob(oldest->id))
            KXLOG(LOG_LEVEL_SERVER, "Removed finished job %s to free disk space", job->name.c_str());
        searched = oldest->position;
    }
}

void removeOlderThan(unsigned days)
{
    for (const unsigned id : jobsFinishedBefore(std::time(nullptr) - std::int64_t{86400} * days)) {
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(id);
        if (job && removeFinishedJob(id))
            KXLOG(LOG_LEVEL_SERVER, "Removed finished job %s after %u days", job->name.c_str(), days);
    }
}

}  // namespace

void KXJobMakeRoom(std::uint64_t bytes)
{
    const SERVERVARIABLES& variables = *KXGetVariables();
    // the main loop's call
    if (variables.keep_finished_days > 0 && bytes == 0) removeOlderThan(variables.keep_finished_days);
    const auto makeRoom = [&] {
        makeRoomOn(variables.spool_dir, bytes, spool_searched);
        makeRoomOn(variables.print_dir, bytes, print_searched);
    };
    makeRoom();
    catchUpAfterFullDisk();
    makeRoom();  // that may have taken some of it
}

void forgetSearchForRoom() { spool_searched = print_searched = before_all_jobs; }
