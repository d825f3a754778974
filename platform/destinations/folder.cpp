// Puts print files into a folder.

#include "print_file.h"

#include "kxlib/files/files.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/plugins/entry.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <filesystem>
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

// The same for a repeated delivery, which thereby replaces its own file.
std::string nameOfCopy(const KXJOB& job, const std::string& print_file)
{
    std::string name = MakeValidFilename(job.name).append("_").append(std::to_string(job.id));
    if (job.copies_printed > 0) name.append("_").append(std::to_string(job.copies_printed + 1));
    return name + fs::path(print_file).extension().string();
}

int deliver(const KXJOB& job, const DESTINATION* destination)
{
    const std::string file = printFileOf(job), folder = destination ? folderOf(*destination) : std::string();
    if (file.empty()) return -1;
    if (folder.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The destination names no folder");
        return -1;
    }
    std::error_code error;
    if (!fs::exists(file, error)) {
        KXLOG(LOG_LEVEL_ERROR, "Print file %s is gone", file.c_str());
        return -1;
    }
    fs::create_directories(folder, error);
    if (error) KXLOG(LOG_LEVEL_ERROR, "Cannot make folder %s: %s", folder.c_str(), error.message().c_str());
    // A full or unreachable disk comes back: the job waits.
    return !error && KX_CopyFile(file, folder + "/" + nameOfCopy(job, file)) == 0 ? 0 : 1;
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
    return KXOutputDriverPutCustomData(item_id, settings);
}
