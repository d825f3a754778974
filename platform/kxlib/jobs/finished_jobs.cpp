// A busy server runs with its disks at their limit, and each new page comes through here: it must cost little however
// many jobs there are.
#include "kxlib/jobs/finished_jobs.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/image_again.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <chrono>
#include <ctime>
#include <deque>
#include <filesystem>
#include <linux/magic.h>
#include <map>
#include <mutex>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <thread>
#include <unordered_set>

using namespace std::chrono_literals;
using CLOCK = std::chrono::steady_clock;

namespace {

// The finished jobs with files on one disk, the oldest first, as far as anybody has looked for them.
struct FOUNDJOBS {
    struct JOB {
        unsigned id;
        std::uint64_t bytes;
    };
    std::deque<JOB> jobs;
    std::unordered_set<unsigned> ids;  // of all of them
    std::uint64_t bytes = 0;
    std::int64_t searched = before_all_jobs;
    std::uint64_t removed = 0;  // bytes whose room may not show yet
    CLOCK::time_point last_removal{};

    void add(const JOB& job)
    {
        jobs.push_back(job);
        ids.insert(job.id);
        bytes += job.bytes;
    }
    void noteRemoved(std::uint64_t size)
    {
        removed += size;
        last_removal = CLOCK::now();
    }
    JOB takeOldest()
    {
        const JOB oldest = jobs.front();
        jobs.pop_front();
        ids.erase(oldest.id);
        bytes -= oldest.bytes;
        return oldest;
    }
};
std::mutex mutex;
std::map<dev_t, FOUNDJOBS> found_jobs;

std::uint64_t bytesKeptFree(const std::string& directory)
{
    const double gigabytes = KXGetVariables()->free_space_reserve;
    const double usual = std::min(0.05 * static_cast<double>(GetTotalDiskSpace(directory)), 20e9);
    return static_cast<std::uint64_t>(gigabytes >= 0 ? gigabytes * 1e9 : usual);
}

std::uint64_t bytesOn(dev_t disk, const std::vector<std::string>& paths)
{
    std::uint64_t bytes = 0;
    for (const std::string& path : paths) {
        // Where a disk has layers, as in some containers, only its folders have its number.
        struct stat file, folder;
        if (::stat(path.c_str(), &file) == 0 &&
            ::stat(std::filesystem::path(path).parent_path().c_str(), &folder) == 0 && folder.st_dev == disk)
            bytes += static_cast<std::uint64_t>(file.st_size);
    }
    return bytes;
}

// ZFS shows the room of removed files some 5 seconds later. Btrfs takes up to 30, unless KXFreeAfterRemovals has asked.
std::uint64_t yetToShow(const std::string& directory, FOUNDJOBS& found, bool has_asked)
{
    constexpr unsigned zfs = 0x2fc12fc1;
    struct statfs disk;
    const unsigned type = ::statfs(directory.c_str(), &disk) == 0 ? static_cast<unsigned>(disk.f_type) : 0;
    const auto shows_after = type == zfs ? 10s : type == BTRFS_SUPER_MAGIC && !has_asked ? 35s : 0s;
    if (CLOCK::now() - found.last_removal >= shows_after) found.removed = 0;
    return found.removed;
}

// What the disk gains by the job's removal. Of a received file each job that names it has a share.
std::uint64_t bytesOn(dev_t disk, const KXJOB& job)
{
    const std::uint64_t own = bytesOn(disk, deletableFiles(job, false)), all = bytesOn(disk, deletableFiles(job, true));
    if (isOnSheet(job.id)) return canBeImagedAgain(job) ? own : 0;
    return own + (all - own) / std::max<std::uint64_t>(1, jobsThatName(receivedFile(job).path));
}

void findMore(FOUNDJOBS& found, dev_t disk, std::uint64_t wanted)
{
    while (found.bytes < wanted) {
        const std::optional<FINISHEDJOB> next = nextFinishedJob(found.searched);
        if (!next) return;
        found.searched = next->position;
        if (found.ids.contains(next->id)) continue;  // a page whose sheet has finished since
        const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(next->id);
        const std::uint64_t bytes = job ? bytesOn(disk, *job) : 0;
        if (bytes > 0) found.add({next->id, bytes});
    }
}

// Of a page on a sheet. Should it leave that, it is imaged again.
void removeWhatWasMade(const std::shared_ptr<const KXJOB>& page)
{
    if (!canBeImagedAgain(*page) || KXJobsChange({{.id = page->id, .edit = forgetPages, .seen = page}}) != 0) return;
    deleteFiles(deletableFiles(*page, false));
}

std::uint64_t removeOldest(FOUNDJOBS& found)  // gives its size
{
    const auto [oldest, size] = found.takeOldest();
    found.noteRemoved(size);
    const std::shared_ptr<const KXJOB> job = KXJobFindByJobIDReadonly(oldest);
    if (job && isOnSheet(oldest)) removeWhatWasMade(job);
    else if (job && removeFinishedJob(oldest))
        KXLOG(LOG_LEVEL_SERVER, "Removed finished job %s to free disk space", job->name.c_str());
    return size;
}

bool removeFinishedJobs(const std::string& directory, std::uint64_t bytes, std::uint64_t in_all)
{
    struct stat disk;
    if (::stat(directory.c_str(), &disk) != 0 || !KXWhyNotWritable(directory).empty()) return false;
    const std::uint64_t wanted = bytes + bytesKeptFree(directory), needed = std::max(bytes, in_all),
                        most_wanted = std::max(wanted, in_all);
    std::unique_lock lock(mutex);
    FOUNDJOBS& found = found_jobs[disk.st_dev];
    for (;;) {
        // Btrfs first stores all changes, which takes too long to ask for what is kept free beyond the need.
        const auto free = static_cast<std::uint64_t>(KXFreeAfterRemovals(directory, needed));
        if (free >= most_wanted) return true;
        const std::uint64_t coming = yetToShow(directory, found, free < needed);
        findMore(found, disk.st_dev, most_wanted - free);
        if (free + coming + found.bytes < needed) return false;
        if (free + coming >= wanted || found.jobs.empty()) {
            if (free >= bytes || coming == 0) return free >= bytes;
            lock.unlock();
            std::this_thread::sleep_for(100ms);
            lock.lock();
            continue;
        }
        // Btrfs takes a moment for each look at what is free now.
        for (std::uint64_t soon = free + coming; soon < wanted && !found.jobs.empty();) soon += removeOldest(found);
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

bool makeRoomIn(const std::string& directory, std::uint64_t bytes, std::uint64_t in_all)
{
    removeFinishedJobs(directory, bytes, in_all);
    catchUpAfterFullDisk();
    return removeFinishedJobs(directory, bytes, in_all);  // that may have taken some of it
}

std::uint64_t freeBesideFinishedJobs(const std::string& directory, std::uint64_t enough)
{
    struct stat disk;
    if (::stat(directory.c_str(), &disk) != 0) return 0;
    const std::lock_guard lock(mutex);
    FOUNDJOBS& found = found_jobs[disk.st_dev];
    while (!found.jobs.empty() && !KXJobFindByJobIDReadonly(found.jobs.front().id))
        found.takeOldest();  // somebody has deleted it
    const std::uint64_t free =
        static_cast<std::uint64_t>(GetFreeDiskSpace(directory)) + yetToShow(directory, found, false);
    if (free < enough) findMore(found, disk.st_dev, enough - free);
    return free + found.bytes;
}

void KXJobMakeRoom(std::uint64_t bytes)
{
    const SERVERVARIABLES& variables = *KXGetVariables();
    // the main loop's call
    if (variables.keep_finished_days > 0 && bytes == 0) removeOlderThan(variables.keep_finished_days);
    makeRoomIn(variables.spool_dir, bytes);
    makeRoomIn(variables.print_dir, bytes);
}

void noteRemovedBytes(const std::string& directory, std::uint64_t bytes)
{
    struct stat disk;
    if (::stat(directory.c_str(), &disk) != 0) return;
    const std::lock_guard lock(mutex);
    found_jobs[disk.st_dev].noteRemoved(bytes);
}

void forgetSearchForRoom()
{
    const std::lock_guard lock(mutex);
    found_jobs.clear();
}
