// Puts print files into a folder.

#include "print_file.h"

#include "kxlib/files/allowed.h"
#include "kxlib/files/files.h"
#include "kxlib/files/held_path.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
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

std::string endingOf(const PAGEFILE& file) { return fs::path(file.path).extension(); }

// The same for a repeated delivery, which thereby replaces its own files. Files of one ending are told apart by their
// place.
std::string nameOfCopy(const KXJOB& job, const std::vector<PAGEFILE>& files, std::size_t place)
{
    std::string name = MakeValidFilename(job.name).append("_").append(std::to_string(job.id));
    if (job.copies_printed > 0) name.append("_").append(std::to_string(job.copies_printed + 1));
    const std::string ending = endingOf(files[place]);
    if (std::ranges::count(std::span(files).first(place), ending, endingOf) > 0)
        name.append("-").append(std::to_string(place + 1));
    return name + ending;
}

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
    fs::create_directories(folder, error);
    if (error) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot make folder %s: %s", folder.c_str(), error.message().c_str());
        return 1;
    }
    const HELDPATH held(folder);
    if (held && allowedPath(held.real()).empty()) return -1;
    // The data stream comes last: whoever watches the folder for it finds the other files there. He may take each as
    // soon as it has its name, so it is on the disk by then.
    bool delivered = true;
    for (std::size_t place = files.size(); delivered && place-- > 0;)
        delivered = KX_CopyFile(files[place].path, held.path() + "/" + nameOfCopy(job, files, place), true) == 0;
    if (delivered) {
        syncToDisk(held.path() + "/.");
        return 0;
    }
    KXLOG(LOG_LEVEL_ERROR, "Cannot deliver to folder %s: %s", folder.c_str(), std::strerror(errno));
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
