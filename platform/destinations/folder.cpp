// Puts print files into a folder.

#include "print_file.h"

#include "kxlib/files/allowed.h"
#include "kxlib/files/drives.h"
#include "kxlib/files/files.h"
#include "kxlib/files/held_path.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/log/step.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <deque>
#include <fcntl.h>
#include <filesystem>
#include <span>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

enum : unsigned { FOLDER = 1 };
constexpr OPTIONROW options[] = {{.kind = UG_TEXT, .id = FOLDER, .label = "Folder"}};

std::string folderOf(const DESTINATION& destination)
{
    const std::optional<USERGUI> settings = KXGetDBFileUsingKey<TYPE_USERGUI>(destination.settings_key);
    return settings ? optionText(&*settings, FOLDER) : std::string();
}

std::string whyNotThere(const std::string& folder)
{
    const std::string drive = KXMissingDriveOf(folder);
    return drive.empty() ? "" : "Cannot deliver to folder " + folder + ": the drive of " + drive + " isn't mounted";
}

std::string endingOf(const PAGEFILE& file) { return fs::path(file.path).extension(); }

// The same for a repeated delivery, which thereby replaces its own files. Files of one ending are told apart by their
// place.
std::string nameOfCopy(const KXJOB& job, const std::vector<PAGEFILE>& files, std::size_t place)
{
    std::string name = nameForAnyDisk(MakeValidFilename(job.name)).append("_").append(std::to_string(job.id));
    if (job.copies_printed > 0) name.append("_").append(std::to_string(job.copies_printed + 1));
    const std::string ending = endingOf(files[place]);
    if (std::ranges::count(std::span(files).first(place), ending, endingOf) > 0)
        name.append("-").append(std::to_string(place + 1));
    return name + ending;
}

// A copy of a print file, for a folder from which others take whatever they see. So it gets a name there once it is
// whole and on the disk. Who has it then must not get it again.
class COPY {
public:
    COPY(const std::string& source, const std::string& folder, const std::string& name)
        : source_(source), folder_(folder + "/"), name_(folder_ + name), own_(source + ".part"),
          hidden_(folder_ + "." + name + ".part")
    {
    }
    COPY(const COPY&) = delete;
    ~COPY()
    {
        if (!first_name_.empty()) ::unlink(first_name_.c_str());
    }

    bool write()
    {
        const UniqueFd from(::open(source_.c_str(), O_RDONLY | O_CLOEXEC));
        return from && make() && KXCopyContent(from.get(), file_.get()) == 0 &&
               (::fsync(file_.get()) == 0 || errno == EINVAL);  // some file systems have nothing to sync
    }

    // The file is renamed, since many wait for that, and a repeated delivery replaces its own file.
    bool publish()
    {
        const bool nameless = first_name_.empty();
        if (nameless && !link(own_) && !link(hidden_)) return false;
        file_.reset();  // some take only what nobody has open
        const bool renamed = std::rename(first_name_.c_str(), name_.c_str()) == 0;
        // Some see hidden files, too. One that had no name before was whole when they took it.
        if (!renamed && !(errno == ENOENT && nameless && first_name_ == hidden_)) return false;
        first_name_.clear();
        return true;
    }

private:
    // It is made in the folder, whose group and rights it gets, and has no name if the file system can do that. Network
    // drives may be unable to name it later. A file with a name is written beside its source, if that is the same disk.
    bool make()
    {
        ::unlink(hidden_.c_str());  // others may have put a link there
        if (!isPathOnNetworkDrive(folder_))
            file_.reset(::open(folder_.c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, 0660));
        if (file_) return true;
        file_.reset(::open(hidden_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0660));
        if (!file_) return false;
        first_name_ = std::rename(hidden_.c_str(), own_.c_str()) == 0 ? own_ : hidden_;
        return true;
    }

    bool link(const std::string& name)
    {
        const std::string file = "/proc/self/fd/" + std::to_string(file_.get());
        if (::linkat(AT_FDCWD, file.c_str(), AT_FDCWD, name.c_str(), AT_SYMLINK_FOLLOW) != 0) return false;
        first_name_ = name;
        return true;
    }

    const std::string source_, folder_, name_;
    const std::string own_, hidden_;  // the names that it may have before
    std::string first_name_;          // which of them it has; empty: none
    UniqueFd file_;
};

// With the names of its files. Once the job is done nobody makes them again after a power cut. Others may have them by
// now, so a folder that can't be synced, such as one that may only be written to, must not get them a second time.
void syncToDisk(const std::string& folder)
{
    const UniqueFd names(::open(folder.c_str(), O_RDONLY | O_CLOEXEC));
    if (names) ::fsync(names.get());
}

int deliver(const KXJOB& job, const DESTINATION* destination)
{
    const std::vector<PAGEFILE> files = printFilesOf(job);
    const std::string named = destination ? folderOf(*destination) : std::string();
    if (files.empty()) return -1;
    if (named.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The destination names no folder");
        return -1;
    }
    const std::string folder = allowedPath(named);
    if (folder.empty()) return -1;
    std::error_code error;
    for (const PAGEFILE& file : files)
        if (!fs::exists(file.path, error)) {
            KXLOG(LOG_LEVEL_ERROR, "Print file %s is gone", file.path.c_str());
            return -1;
        }
    // A full or unreachable disk comes back: the job waits.
    if (const std::string why = whyNotThere(folder); !why.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "%s", why.c_str());
        return 1;
    }
    fs::create_directories(folder, error);
    if (error) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot make folder %s: %s", folder.c_str(), error.message().c_str());
        return 1;
    }
    const HELDPATH held(folder);
    if (held && allowedPath(held.real()).empty()) return -1;
    // The data stream comes last: whoever watches the folder for it finds the other files there. None appears before
    // all are written, or a full disk would bring the first ones again with each try.
    std::deque<COPY> copies;
    bool delivered = true;
    for (std::size_t place = files.size(); delivered && place-- > 0;)
        delivered = copies.emplace_back(files[place].path, held.path(), nameOfCopy(job, files, place)).write();
    for (COPY& copy : copies) delivered = delivered && copy.publish();
    if (delivered) {
        syncToDisk(held.path() + "/.");
        return 0;
    }
    const int reason = errno;
    KXNoteWriteError(reason);
    KXLOG(LOG_LEVEL_ERROR, "Cannot deliver to folder %s: %s", folder.c_str(), std::strerror(reason));
    return 1;
}

}  // namespace

std::optional<DESTINATIONINFO> DestinationGetInfo()
{
    return DESTINATIONINFO{.display_name = "Folder", .version = "1.0"};
}

int DestinationPrintJob(int, KXJOB& job, const DESTINATION* destination, const ABORTFLAG&)
{
    return guarded(-1, [&] { return deliver(job, destination); });
}

int DestinationTest(const DESTINATION& destination, std::string& message)
{
    const std::string folder = folderOf(destination);
    std::error_code error;
    if (folder.empty()) message = "No folder is chosen.";
    else if (allowedPath(folder).empty()) message = notAllowedText(folder) + ".";
    else if (const std::string why = whyNotThere(folder); !why.empty()) message = why + ".";
    else if (!fs::is_directory(folder, error)) message = folder + " is no folder.";
    else if (::access(folder.c_str(), W_OK | X_OK) != 0) message = "Files can't be written to " + folder + ".";
    else return 0;
    return -1;
}

std::optional<USERGUI> DestinationGetNewCustomData() { return buildOptions("Folder", 1, options); }

std::optional<USERGUI> DestinationGetCustomData(int item_id)
{
    const std::optional<USERGUI> stored = KXOutputDriverGetCustomData(item_id);
    return stored ? stored : DestinationGetNewCustomData();
}

int DestinationPutCustomData(int item_id, const USERGUI& settings)
{
    const std::string folder = optionText(&settings, FOLDER);
    if (!folder.empty() && allowedPath(folder).empty()) return -1;
    return KXOutputDriverPutCustomData(item_id, settings);
}
