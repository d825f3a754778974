#include "programs/ovserver/inputs/drop_folder.h"

#include "kxapp/folderwatch.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/setups.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/filename_options.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "shared/render/process.h"

#include <cerrno>
#include <charconv>
#include <cstring>
#include <filesystem>
#include <mutex>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr auto rest = 9s;                      // unchanged for longer than this
constexpr std::int64_t empty_folder_stays = 20;
constexpr auto scan_without_events = 15s;      // network drives tell of no changes
constexpr std::string_view taken_prefix = ".taken-";

struct SERVED {                                // folders that have a task, so that no two work on one
    std::mutex mutex;
    std::map<std::string, int> folders;        // with the id of the item whose it is
} served;

bool isLitter(const std::string& name)         // what desktops leave behind
{
    return name.starts_with("._") || name == ".DS_Store" || strncasecmp(name.c_str(), "Thumbs.db", 9) == 0;
}

bool isFree(const std::string& path)           // nobody has it open
{
    const int descriptor = kxopen_excl(path);
    if (descriptor >= 0) ::close(descriptor);
    return descriptor >= 0;
}

void serve(const std::shared_ptr<const KXINPUT>& input, const std::string& folder, ABORTFLAG& abort)
{
    DROPFOLDER files(input, folder, abort);
    files.putBackInterrupted();
    const auto watch = isPathOnNetworkDrive(folder) ? nullptr : FolderWatch::open(folder);
    while (!abort) {
        auto next = files.pass(DROPFOLDER::CLOCK::now());
        if (!watch) next = std::min(next, DROPFOLDER::CLOCK::now() + scan_without_events);
        const bool for_ever = next == DROPFOLDER::CLOCK::time_point::max();
        const auto time = for_ever ? std::chrono::hours(24 * 365) : std::max(0ms, std::chrono::ceil<std::chrono::milliseconds>(next - DROPFOLDER::CLOCK::now()));
        if (watch) watch->wait(time, &abort);
        else KX_sleepCancelAllowed(time, &abort);
    }
}

}  // namespace

std::string dropFolderPath(const KXINPUT& input)
{
    return input.drop_folder.empty() ? KXGetVariables()->drop_dir + '/' + MakeValidFilename(input.name) : input.drop_folder;
}

bool isDropFolderServed(const KXINPUT& input)
{
    std::error_code error;
    const std::string real = fs::canonical(dropFolderPath(input), error).string();
    const std::lock_guard lock(served.mutex);
    const auto folder = served.folders.find(real);
    return folder != served.folders.end() && folder->second == input.item_id;
}

int DropFolderAdd(const std::shared_ptr<KXINPUT>& input)
{
    const std::string folder = dropFolderPath(*input);
    std::error_code error;
    if (!fs::is_directory(folder, error)) {
        fs::create_directories(folder, error);
        if (!error) fs::permissions(folder, fs::perms::all, error);   // everybody may drop files
        if (error) {
            KXLOG(LOG_LEVEL_ERROR, "Could not create folder %s for pagesetup %s: %s", folder.c_str(), input->name.c_str(), error.message().c_str());
            return -1;
        }
    }
    const std::string real = fs::canonical(folder, error).string();
    {
        const std::lock_guard lock(served.mutex);
        if (!served.folders.emplace(real, input->item_id).second) {
            KXLOG(LOG_LEVEL_WARNING, "Folder %s belongs to another input, %s gets no files from it", folder.c_str(), input->name.c_str());
            return -1;
        }
    }
    const auto done = [real] {
        const std::lock_guard lock(served.mutex);
        served.folders.erase(real);
    };
    input->task = threadpoolExecute([input = std::shared_ptr<const KXINPUT>(input), folder, done](ABORTFLAG& abort) {
        try {
            serve(input, folder, abort);
        } catch (...) {
            done();
            throw;
        }
        done();
    });
    if (input->task) return 0;
    done();
    KXLOG(LOG_LEVEL_ERROR, "Cannot serve folder %s", folder.c_str());
    return -1;
}

void DropFolderTidy(const KXINPUT& input)
{
    if (!input.drop_folder.empty()) return;
    const std::string folder = dropFolderPath(input);
    std::error_code error;
    const std::string real = fs::canonical(folder, error).string();
    const std::lock_guard lock(served.mutex);
    if (!served.folders.contains(real)) ::rmdir(folder.c_str());   // only when it is empty
}

void DROPFOLDER::putBackInterrupted()
{
    std::error_code error;
    std::vector<fs::path> interrupted;
    for (fs::recursive_directory_iterator entry(folder_, error), end; !error && entry != end; entry.increment(error))
        if (entry->path().filename().string().starts_with(taken_prefix) && entry->is_directory()) interrupted.push_back(entry->path());
    for (const fs::path& taken : interrupted) {
        const std::string number = taken.filename().string().substr(taken_prefix.size());
        unsigned id = 0;
        std::from_chars(number.data(), number.data() + number.size(), id);
        if (!KXJobFindByJobIDReadonly(id))
            for (const DIRENTRY& entry : KXGetDirList(taken.string())) {
                fs::path back = taken.parent_path() / entry.name;
                if (fs::exists(back, error)) back = taken.parent_path() / (number + '_' + entry.name);   // dropped again since
                fs::rename(taken / entry.name, back, error);
                if (error) KXLOG(LOG_LEVEL_ERROR, "Cannot put %s back: %s", back.c_str(), error.message().c_str());
                if (error) return;
            }
        fs::remove_all(taken, error);
    }
}

DROPFOLDER::CLOCK::time_point DROPFOLDER::pass(CLOCK::time_point now)
{
    ++pass_;
    refused_ = false;
    next_ = CLOCK::time_point::max();
    scan("", now);
    std::erase_if(files_, [this](const auto& file) { return file.second.pass != pass_; });
    return next_;
}

void DROPFOLDER::scan(const std::string& prefix, CLOCK::time_point now)
{
    const std::string folder = folder_ + '/' + prefix;
    const std::vector<DIRENTRY> entries = KXGetDirList(folder);
    if (!prefix.empty() && entries.empty()) {
        struct stat status;
        if (::stat(folder.c_str(), &status) != 0) return;
        const std::int64_t stays = status.st_mtime + empty_folder_stays - std::time(nullptr);
        if (stays > 0) due(now + std::chrono::seconds(stays));
        else ::rmdir(folder.c_str());
        return;
    }
    for (const DIRENTRY& entry : entries) {
        const std::string name = prefix + entry.name;
        const std::string path = folder_ + '/' + name;
        std::error_code error;
        if (isLitter(entry.name) && !S_ISDIR(entry.mode)) fs::remove(path, error);
        else if (entry.name.starts_with(".AppleDouble")) fs::remove_all(path, error);
        else if (entry.name.starts_with('.')) continue;
        else if (S_ISDIR(entry.mode)) scan(name + '/', now);
        else if (S_ISREG(entry.mode)) look(name, entry, now);
    }
}

void DROPFOLDER::look(const std::string& name, const DIRENTRY& entry, CLOCK::time_point now)
{
    const auto [place, is_new] = files_.try_emplace(name);
    TRACKED& file = place->second;
    file.pass = pass_;
    if (is_new) file.first_seen = now;
    if (is_new || entry.size == 0 || entry.size != file.size || entry.modified_time != file.modified_time) {
        file.size = entry.size;
        file.modified_time = entry.modified_time;
        file.last_change = now;
    } else if (now - file.last_change > rest) {
        if (!refused_ && !abort_ && isFree(folder_ + '/' + name) && take(name, file)) {
            files_.erase(place);
            if (name.find('/') != name.npos) due(now + 1s);   // the subfolder may be empty now
            return;
        }
        file.last_change = now;
    }
    if (file.size) due(file.last_change + rest + 1ms);
}

// True: the file is gone from the folder, and its job is on its way or failed for a reason that it carries.
bool DROPFOLDER::take(const std::string& name, const TRACKED& file)
{
    const std::string path = folder_ + '/' + name;
    const std::string spool_path = GetScratchFile(KXGetVariables()->spool_dir + "/drop/file", ".drp");
    refused_ = spool_path.empty();
    if (refused_) return false;

    KXJOB job = makeIncomingJob(*input_, StripTrailingFileExtensions(fs::path(name).filename().string()), input_->name + " DropFolder", spool_path, file.size);
    const KXLOGJOB logging(job.id);
    const std::int64_t start = std::time(nullptr);
    job.receive_time = std::chrono::duration_cast<std::chrono::seconds>(file.last_change - file.first_seen).count();
    int result = 0;
    if (job.pagesetup_key.isSet()) {
        const auto pagesetup = findPagesetupRef(input_->key);
        if (pagesetup && pagesetup->options2 & OPTION2_FILENAME_OPTIONS) result = parseFilenameMetadata(job);
        if (fixJobTicket(job) != 0) result = -1;
    }
    if (result != 0) {
        job.status = JOBSTATUS_FAILED;
        job.log = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, std::time(nullptr) - start + 1, job.id);
    }
    const unsigned id = job.id;
    if (KXJobAddToQueue(std::move(job)) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to add job to queue");
        refused_ = true;
        ::unlink(spool_path.c_str());
        return false;
    }

    std::error_code error;
    fs::rename(path, spool_path, error);
    if (error == std::errc::cross_device_link) {
        // Out of the scans' sight first, so that a kill while it is copied can't queue it a second time.
        const fs::path taken = fs::path(path).parent_path() / (std::string(taken_prefix) + std::to_string(id));
        const fs::path held = taken / fs::path(path).filename();
        fs::create_directory(taken, error);
        if (!error) fs::rename(path, held, error);
        if (!error && KX_CopyFile(held.string(), spool_path) != 0) {
            fs::rename(held, path, error);
            error = std::make_error_code(std::errc::io_error);
        }
        std::error_code ignored;
        if (!error) fs::remove(held, ignored);
        fs::remove(taken, ignored);
    }
    if (error) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to move %s to %s: %s", path.c_str(), spool_path.c_str(), error.message().c_str());
        KXJobRemove(id);
        return false;
    }
    if (result == 0) KXJobPushNextQueue(id);
    return true;
}
