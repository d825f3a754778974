#include "programs/ovserver/inputs/file_taker.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/filter.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/notifications/notify.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <fstream>
#include <iomanip>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// File numbers wouldn't do, since they change on some network drives.
template <class Taken> bool isUnchanged(const struct stat& now, const Taken& file)
{
    return now.st_size == file.size && now.st_mtim.tv_sec == file.seconds && now.st_mtim.tv_nsec == file.nanoseconds;
}

template <class Taken> bool isGone(const fs::path& path, const Taken& file)  // false: perhaps its drive is away
{
    struct stat now;
    return ::lstat(path.c_str(), &now) == 0 ? !isUnchanged(now, file) : errno == ENOENT;
}

bool hasDocument(unsigned job_id, std::int64_t size)
{
    const auto job = KXJobFindByJobIDReadonly(job_id);
    struct stat document;
    return job && ::stat(receivedFile(*job).path.c_str(), &document) == 0 && document.st_size == size;
}

bool moveToSpool(const fs::path& path, const std::string& spool_path)
{
    std::error_code error;
    return std::rename(path.c_str(), spool_path.c_str()) == 0 &&
           fs::is_regular_file(fs::symlink_status(spool_path, error));  // else a link took its place at the last moment
}

// Nobody finds the file by its old path any more. So who doesn't have it open now can't change it later.
template <class Taken> bool isSavedAgain(const UniqueFd& opened, const std::string& spool_path, const Taken& file)
{
    struct stat now;
    return KXFileUse(opened) == FILE_IN_USE || (::stat(spool_path.c_str(), &now) == 0 && !isUnchanged(now, file));
}

// Unless another file has its name by now.
bool moveBack(const std::string& spool_path, const fs::path& path)
{
    if (::renameat2(AT_FDCWD, spool_path.c_str(), AT_FDCWD, path.c_str(), RENAME_NOREPLACE) == 0) return true;
    return errno == EINVAL && std::rename(spool_path.c_str(), path.c_str()) == 0;  // some network drives can't tell
}

}  // namespace

FILETAKER::FILETAKER(std::shared_ptr<const KXINPUT> input)
    : source(input->name + " DropFolder"), input_(std::move(input)),
      list_("etc/taken-files-" + std::to_string(input_->item_id))
{
    std::ifstream list(list_);
    TAKEN file;
    unsigned job_id;
    for (std::string name; list >> file.size >> file.seconds >> file.nanoseconds >> job_id >> std::quoted(name);) {
        file.to_remove = job_id != 0;
        if (!file.to_remove || hasDocument(job_id, file.size)) taken_[name] = file;
    }
    writeList();
}

FILETAKER::REMOVAL FILETAKER::remove(const fs::path& path, const TAKEN& taken)
{
    struct stat now;
    if (::lstat(path.c_str(), &now) == 0) {
        if (!isUnchanged(now, taken)) return IS_GONE;
        if (::unlink(path.c_str()) == 0) return REMOVED;
    }
    if (errno == ENOENT) return IS_GONE;
    return errno == EACCES || errno == EPERM || errno == EROFS ? MUST_STAY : OUT_OF_REACH;
}

bool FILETAKER::writeList() const
{
    if (taken_.empty()) return ::unlink(list_.c_str()) == 0 || errno == ENOENT;
    std::ostringstream lines;
    for (const auto& [name, file] : taken_)
        lines << file.size << ' ' << file.seconds << ' ' << file.nanoseconds << ' ' << file.job_id << ' '
              << std::quoted(name) << '\n';
    KXREPLACEFILE list(list_);
    return list.stream() && std::fputs(lines.str().c_str(), list.stream()) >= 0 && list.commit() == 0;
}

std::string FILETAKER::copy(const UniqueFd& opened, const fs::path& path, const std::string& name, const TAKEN& file,
                            const std::string& spool_path)
{
    taken_[name] = file;
    bool stays = false;
    const auto copyAndRemove = [&]() -> std::string {
        struct stat now;
        if (!writeList() || !syncToDisk(fs::path(list_).parent_path()))
            return "The list of taken files can't be stored";
        if (KX_CopyFile("/proc/self/fd/" + std::to_string(opened.get()), spool_path) != 0)
            return std::string("Cannot copy it to the spool directory: ") + std::strerror(errno);
        if (const auto copied = KXJobFindByJobIDReadonly(file.job_id); copied && !keepReceived(*copied))
            return "The copy in the spool directory can't be stored";
        if (::fstat(opened.get(), &now) != 0 || !isUnchanged(now, file) || KXFileUse(opened) == FILE_IN_USE)
            return "It was changed while it was copied";
        const REMOVAL removal = remove(path, file);
        // It would be printed again under its new name.
        if (removal == IS_GONE && ::fstat(opened.get(), &now) == 0 && now.st_nlink > 0)
            return "It was renamed while it was copied";
        if (removal == REMOVED) syncToDisk(path.parent_path());  // before the list forgets it
        stays = removal == MUST_STAY || removal == OUT_OF_REACH;
        taken_[name].to_remove = removal == OUT_OF_REACH;
        if (stays) device_ = now.st_dev;
        return {};
    };
    const std::string why_not = copyAndRemove();
    if (stays) taken_[name].job_id = 0;
    else taken_.erase(name);
    writeList();
    return why_not;
}

std::string FILETAKER::take(const UniqueFd& opened, const struct stat& rested, const fs::path& path,
                            const std::string& name, std::chrono::seconds receive_time)
{
    const std::string& spool = KXGetVariables()->spool_dir;
    if (::access(spool.c_str(), W_OK) != 0 && errno != ENOENT)
        return std::string("Cannot write to the spool directory: ") + std::strerror(errno);
    // What a computer prints through a share gets a name like "smbprn.aB3xYz" from the SMB server.
    const bool is_printed = name.starts_with("smbprn.");
    const std::string spool_path =
        GetScratchFile(spool + "/drop/file", is_printed ? ".drp" : spoolEndingFor(name, ".drp"));
    if (spool_path.empty()) return "Cannot write to the spool directory";
    KXJOB job = makeIncomingJob(*input_, StripTrailingFileExtensions(fs::path(name).filename()), {source}, spool_path,
                                static_cast<std::uint64_t>(rested.st_size));
    const unsigned id = job.id;
    const KXSTEPLOG log(id);
    job.receive_time = receive_time.count();
    const bool failed = takeOptionsAndTicket(job) != 0;
    if (is_printed) job.name = nameOfDocument("/proc/self/fd/" + std::to_string(opened.get()), input_->name);
    job.log = log.messages();

    std::string why_not;
    {
        const KXLOGFILTER quiet([](const LOGMESSAGE&) { return false; });  // each try would log it again
        // A power cut leaves the file in its folder, or with its job.
        if (KXJobAddToQueue(std::move(job)) != 0 || KXSyncJobs() != 0) why_not = "Its job can't be stored";
        else if (::fsync(opened.get()) != 0 && errno != EINVAL)
            why_not = std::string("It isn't whole on the disk: ") + std::strerror(errno);
        else if (const TAKEN file{rested.st_size, rested.st_mtim.tv_sec, rested.st_mtim.tv_nsec, id};
                 rested.st_nlink > 1 || !moveToSpool(path, spool_path))  // a hard link's original is the user's
            why_not = copy(opened, path, name, file, spool_path);
        // Somebody saves it once more, and would go on writing into the spool. What can't go back is printed, not lost.
        else if (isSavedAgain(opened, spool_path, file) && moveBack(spool_path, path))
            why_not = "It was changed while it was taken";
    }
    if (!why_not.empty()) {
        KXJobRemove(id);
        ::unlink(spool_path.c_str());
        return why_not;
    }

    if ((failed || KXJobPushNextQueue(id) != 0) && KXJobSetStatus(id, JOBSTATUS_FAILED) != 0)
        ::unlink(spool_path.c_str());  // it was cancelled meanwhile
    if (const auto kept = failed ? KXJobFindByJobIDReadonly(id) : nullptr) notifyJobFailed(*kept);
    return {};
}

// Whether it is a file that stays and was renamed or moved. A copy is a new one: its original is still there. And who
// changes the options in a name wants another print.
bool FILETAKER::wasRenamed(const fs::path& folder, const fs::path& path, const std::string& name)
{
    struct stat now;
    // A time in whole seconds comes from an archive or a camera, and other files of that size may have it, too.
    if (::lstat(path.c_str(), &now) != 0 || now.st_mtim.tv_nsec == 0) return false;
    const auto options = [](const std::string& text) { return text.substr(std::min(text.find('#'), text.size())); };
    const auto former = std::ranges::find_if(taken_, [&](const auto& entry) {
        const auto& [former_name, file] = entry;
        return !file.to_remove && isUnchanged(now, file) && options(former_name) == options(name) &&
               isGone(folder / former_name, file);
    });
    if (former == taken_.end()) return false;
    std::swap(taken_[name], former->second);  // both files may have got the other's name
    return true;
}

bool FILETAKER::hasTaken(const fs::path& folder, const fs::path& path, const std::string& name, const DIRENTRY& entry,
                         dev_t device)
{
    const auto found = taken_.find(name);
    const bool is_listed = found != taken_.end() && found->second.size == static_cast<std::int64_t>(entry.size) &&
                           found->second.seconds == entry.modified_time;
    if (!is_listed && !wasRenamed(folder, path, name)) return false;
    TAKEN& file = taken_[name];
    const REMOVAL removal = file.to_remove ? remove(path, file) : MUST_STAY;
    if (removal == REMOVED) syncToDisk(path.parent_path());
    if (removal == REMOVED || removal == IS_GONE) {
        taken_.erase(name);
        writeList();
        return removal == REMOVED;
    }
    file.to_remove = removal == OUT_OF_REACH;
    file.seen = true;
    device_ = device;
    return true;
}

void FILETAKER::forgetMissing(const fs::path& folder, dev_t device)
{
    const auto isMissing = [&](const auto& entry) {
        return !entry.second.seen && isGone(folder / entry.first, entry.second);
    };
    if (device == device_ && std::erase_if(taken_, isMissing) > 0) writeList();
    for (auto& [name, file] : taken_) file.seen = false;
}
