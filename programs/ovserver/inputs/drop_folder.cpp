#include "programs/ovserver/inputs/drop_folder.h"

#include "kxlib/files/allowed.h"
#include "kxlib/files/files.h"
#include "kxlib/files/held_path.h"
#include "kxlib/files/stream.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/log/step.h"
#include "kxlib/net/budget.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"
#include "kxlib/usergui/usergui.h"
#include "programs/ovserver/inputs/incoming_job.h"
#include "programs/ovserver/notifications/notify.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <mutex>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr auto rest = 9s;  // unchanged for longer than this
// The same where nobody can tell whether a file's writer has finished, and where its end is missing besides.
constexpr std::chrono::seconds rest_of_unknown = 1min, rest_without_end = 10min;
constexpr std::int64_t empty_folder_stays = 20;
constexpr auto scan_without_events = 15s;  // network drives tell of no changes
constexpr auto after_failed_listing = 5s;
constexpr int deepest = 32;  // subfolders in subfolders
constexpr std::string_view taken_prefix = ".taken-";

struct SERVED {  // folders that have a task, so that no two work on one
    std::mutex mutex;
    std::map<std::string, int> folders;  // with the id of the item whose it is
} served;

bool isLitter(const std::string& name)  // what desktops leave behind
{
    return name.starts_with("._") || name.starts_with(".DS_Store") || strncasecmp(name.c_str(), "Thumbs.db", 9) == 0;
}

// A subfolder, reached without following a link and held open. Everybody may write in a drop folder, and so could put a
// link in the place of a subfolder between a scan and what follows from it.
class SUBFOLDER {
public:
    SUBFOLDER(const std::string& folder, const fs::path& below)
        : folder_(::open(folder.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC))
    {
        for (const fs::path& name : below)
            folder_ = UniqueFd(::openat(folder_.get(), name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    }

    // leads nowhere when it can't be opened
    fs::path path() const { return "/proc/self/fd/" + std::to_string(folder_.get()); }

private:
    UniqueFd folder_;
};

// Documents of these kinds have a known end, which a part of one lacks.
bool lacksItsEnd(const UniqueFd& file, std::uint64_t size)
{
    constexpr struct {
        std::string_view beginning, end;
    } kinds[] = {{"%PDF-", "%%EOF"}, {"%!PS-Adobe", "%%EOF"}, {"\xff\xd8\xff", "\xff\xd9"}, {"\x89PNG", "IEND"}};
    char first[16], last[1024];
    const off_t tail = size > sizeof last ? static_cast<off_t>(size - sizeof last) : 0;
    const ssize_t got_first = ::pread(file.get(), first, sizeof first, 0),
                  got_last = ::pread(file.get(), last, sizeof last, tail);
    if (got_first < 0 || got_last < 0) return true;
    const std::string_view beginning(first, got_first), end(last, got_last);
    return std::ranges::any_of(kinds, [&](const auto& kind) {
        return beginning.starts_with(kind.beginning) && end.find(kind.end) == end.npos;
    });
}

bool liesOnOtherDisk(const fs::path& path)
{
    struct stat file, spool;
    return ::stat(path.c_str(), &file) == 0 && ::stat(KXGetVariables()->spool_dir.c_str(), &spool) == 0 &&
           file.st_dev != spool.st_dev;
}

// Out of the scans' sight first, so that a kill while it is copied can't queue it a second time.
std::error_code moveToOtherDisk(const fs::path& path, const std::string& spool_path, unsigned job_id)
{
    const fs::path name = std::string(taken_prefix) + std::to_string(job_id), directory = path.parent_path() / name;
    if (::mkdir(directory.c_str(), 0700) != 0) return {errno, std::generic_category()};
    const SUBFOLDER taken(path.parent_path(), name);
    const fs::path held = taken.path() / path.filename();
    std::error_code error, ignored;
    fs::rename(path, held, error);
    if (!error && (!fs::is_regular_file(fs::symlink_status(held, ignored)) || KX_CopyFile(held, spool_path) != 0)) {
        fs::rename(held, path, ignored);
        error = std::make_error_code(std::errc::io_error);
    }
    if (!error) fs::remove(held, ignored);
    ::rmdir(directory.c_str());
    return error;
}

// The server may read what lies in the folder, but not take it away.
bool mayNotMove(std::error_code error)
{
    return error == std::errc::permission_denied || error == std::errc::operation_not_permitted ||
           error == std::errc::read_only_file_system;
}

std::error_code moveToSpool(const fs::path& path, const std::string& spool_path, unsigned job_id)
{
    std::error_code error;
    fs::rename(path, spool_path, error);
    if (error == std::errc::cross_device_link) return moveToOtherDisk(path, spool_path, job_id);
    if (error || fs::is_regular_file(fs::symlink_status(spool_path, error))) return error;
    fs::remove_all(spool_path, error);  // a link took the file's place at the last moment
    return std::make_error_code(std::errc::too_many_symbolic_link_levels);
}

// The folders that etc/kx.conf names need no test.
bool isAllowed(const KXINPUT& input, const std::string& folder)
{
    return input.drop_folder.empty() || input.key == ASSETDROP_KEY || !allowedPath(folder).empty();
}

fs::path resolved(const std::string& path)
{
    std::error_code error;
    const fs::path real = fs::weakly_canonical(fs::absolute(path, error), error);
    return real.has_filename() ? real : real.parent_path();
}

bool holds(const fs::path& folder, const fs::path& other)  // or is the same
{
    return std::mismatch(folder.begin(), folder.end(), other.begin(), other.end()).first == folder.end();
}

// Where a destination may put print files: whatever its options name as a whole path or one below the installation.
std::vector<fs::path> foldersOf(const DBASEFILEINFO& info)
{
    std::vector<fs::path> folders;
    const auto destination = KXPeekDBFile<TYPE_DESTINATION>(info.id);
    const std::optional<USERGUI> settings =
        destination ? KXGetDBFileUsingKey<TYPE_USERGUI>(destination->settings_key) : std::nullopt;
    if (settings)
        for (const auto& gadget : settings->gadgets)
            if (gadget.kind == UG_TEXT && !gadget.text_value.empty()) folders.push_back(resolved(gadget.text_value));
    return folders;
}

void serve(const std::shared_ptr<const KXINPUT>& input, const std::string& folder, ABORTFLAG& abort)
{
    const auto watch = FolderWatch::open(folder);
    DROPFOLDER files(input, folder, abort, watch.get());
    files.putBackInterrupted();
    while (!abort && isAllowed(*input, folder)) {  // a link may have taken its place
        auto next = files.pass(DROPFOLDER::CLOCK::now());
        if (!watch || isPathOnNetworkDrive(folder))
            next = std::min(next, DROPFOLDER::CLOCK::now() + scan_without_events);
        const bool for_ever = next == DROPFOLDER::CLOCK::time_point::max();
        const auto time =
            for_ever ? std::chrono::hours(24 * 365)
                     : std::max(0ms, std::chrono::ceil<std::chrono::milliseconds>(next - DROPFOLDER::CLOCK::now()));
        if (watch) watch->wait(time, &abort);
        else KX_sleepCancelAllowed(time, &abort);
    }
}

}  // namespace

std::string dropFolderPath(const KXINPUT& input)
{
    return input.drop_folder.empty() ? KXGetVariables()->drop_dir + '/' + MakeValidFilename(input.name)
                                     : input.drop_folder;
}

bool wouldTakeFilesOfOthers(const KXINPUT& input, const std::vector<std::shared_ptr<KXINPUT>>& inputs)
{
    if (input.drop_folder.empty() || input.key == ASSETDROP_KEY) return false;  // its place is not a user's choice
    const fs::path own = resolved(input.drop_folder);
    const auto refuse = [&](const std::string& whose) {
        KXLOG(LOG_LEVEL_ERROR, "%s can't have the hot folder %s, which would take files of %s", input.name.c_str(),
              input.drop_folder.c_str(), whose.c_str());
        return true;
    };
    for (const std::string& shared : {KXGetVariables()->drop_dir, std::string("prints"), std::string("lib/logos")})
        if (holds(own, resolved(shared))) return refuse("all in " + shared);
    for (const auto& other : inputs) {
        if (other->kind != INPUT_DROP_FOLDER || other->key == input.key) continue;
        const fs::path folder = resolved(dropFolderPath(*other));
        // Of two that were both chosen, the one of the older item stays.
        const bool stays = other->drop_folder.empty() || other->item_id < input.item_id;
        if (stays && (holds(own, folder) || holds(folder, own))) return refuse(other->name);
    }
    for (const DBASEFILEINFO& destination : KXGetDBListNonPacket(TYPE_DESTINATION))
        for (const fs::path& folder : foldersOf(destination))
            if (holds(own, folder) || holds(folder, own)) return refuse(destination.name);
    return false;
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
    if (!isAllowed(*input, folder)) return -1;
    std::error_code error;
    if (!fs::is_directory(folder, error)) {
        fs::create_directories(folder, error);
        if (!error) fs::permissions(folder, fs::perms::all, error);  // everybody may drop files
        if (error) {
            KXLOG(LOG_LEVEL_ERROR, "Could not create folder %s for pagesetup %s: %s", folder.c_str(),
                  input->name.c_str(), error.message().c_str());
            return -1;
        }
    }
    const std::string real = fs::canonical(folder, error).string();
    {
        const std::lock_guard lock(served.mutex);
        if (!served.folders.emplace(real, input->item_id).second) {
            KXLOG(LOG_LEVEL_WARNING, "Folder %s belongs to another input, %s gets no files from it", folder.c_str(),
                  input->name.c_str());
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
    if (!served.folders.contains(real)) ::rmdir(folder.c_str());  // only when it is empty
}

DROPFOLDER::DROPFOLDER(std::shared_ptr<const KXINPUT> input, std::string folder, const ABORTFLAG& abort,
                       const FolderWatch* watch)
    : input_(std::move(input)), folder_(std::move(folder)), abort_(abort), watch_(watch)
{
    recallCopied();
}

void DROPFOLDER::putBackInterrupted()
{
    const HELDPATH top(folder_);
    if (!top || !isAllowed(*input_, top.real())) return;
    std::error_code error;
    std::vector<fs::path> interrupted;
    for (fs::recursive_directory_iterator entry(top.path(), fs::directory_options::skip_permission_denied, error), end;
         !error && entry != end; entry.increment(error))
        if (entry->path().filename().string().starts_with(taken_prefix))
            interrupted.push_back(entry->path().lexically_relative(top.path()));
    for (const fs::path& name : interrupted) {
        const SUBFOLDER taken(top.path(), name), parent(top.path(), name.parent_path());
        const std::string number = name.filename().string().substr(taken_prefix.size());
        unsigned id = 0;
        std::from_chars(number.data(), number.data() + number.size(), id);
        for (const DIRENTRY& entry : KXGetDirList(taken.path())) {
            fs::path back = parent.path() / entry.name;
            if (fs::exists(back, error)) back = parent.path() / (number + '_' + entry.name);  // dropped again since
            if (KXJobFindByJobIDReadonly(id)) fs::remove(taken.path() / entry.name, error);
            else fs::rename(taken.path() / entry.name, back, error);
            if (error)
                KXLOG(LOG_LEVEL_ERROR, "Cannot put %s/%s/%s back: %s", folder_.c_str(), name.c_str(),
                      entry.name.c_str(), error.message().c_str());
        }
        ::rmdir((parent.path() / name.filename()).c_str());
    }
}

// All files are looked at before any is taken, which may last: `now` must be the time at which they were seen.
DROPFOLDER::CLOCK::time_point DROPFOLDER::pass(CLOCK::time_point now)
{
    const HELDPATH top(folder_);
    if (top && !isAllowed(*input_, top.real())) return now + after_failed_listing;
    struct stat status {};
    device_ = ::stat(top.path().c_str(), &status) == 0 ? status.st_dev : 0;
    ++pass_;
    refused_ = false;
    listed_all_ = true;
    next_ = CLOCK::time_point::max();
    scan(top.path(), "", now);
    forgetMissing();
    for (auto place = files_.begin(); place != files_.end();) {
        auto& [name, file] = *place;
        if (!file.copied && now > file.next_try) {
            file.next_try = now + rest;
            if (!refused_ && !abort_ && take(top.path(), name, file, now)) {
                if (name.find('/') != name.npos) due(now + 1s);  // the subfolder may be empty now
                place = files_.erase(place);
                continue;
            }
        }
        if (file.size && !file.copied) due(file.next_try + 1ms);
        ++place;
    }
    return next_;
}

void DROPFOLDER::scan(const std::string& top, const std::string& prefix, CLOCK::time_point now)
{
    const SUBFOLDER here(top, fs::path(prefix).parent_path());
    const std::string folder = top + '/' + prefix;
    const std::vector<DIRENTRY> entries = KXGetDirList(here.path());
    if (std::error_code error; entries.empty() && !fs::is_empty(here.path(), error)) {
        if (error == std::errc::permission_denied) refuse(prefix, "Cannot read the folder: " + error.message());
        listed_all_ = false;
        due(now + after_failed_listing);  // no event need follow
        return;
    }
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
        const fs::path path = here.path() / entry.name;
        std::error_code error;
        if (isLitter(entry.name) && !S_ISDIR(entry.mode)) fs::remove(path, error);
        else if (entry.name.starts_with(".AppleDouble")) fs::remove_all(path, error);
        else if (entry.name.starts_with('.')) continue;
        else if (S_ISDIR(entry.mode) && std::ranges::count(name, '/') < deepest) scan(top, name + '/', now);
        else if (S_ISREG(entry.mode)) look(name, entry, now);
    }
}

void DROPFOLDER::look(const std::string& name, const DIRENTRY& entry, CLOCK::time_point now)
{
    const auto [place, is_new] = files_.try_emplace(name);
    TRACKED& file = place->second;
    file.pass = pass_;
    file.device = device_;
    const bool changed = entry.size != file.size || entry.modified_time != file.modified_time;
    if (is_new || (changed && std::exchange(file.copied, false))) file.first_seen = now;
    if (is_new || entry.size == 0 || changed) {
        file.size = entry.size;
        file.modified_time = entry.modified_time;
        file.last_change = now;
        file.next_try = now + rest;
    }
}

void DROPFOLDER::forgetMissing()
{
    bool forgot_copied = false;
    std::erase_if(files_, [&](const auto& entry) {
        const TRACKED& file = entry.second;
        // What was copied from a share is still known when that is mounted again.
        if (file.pass == pass_ || (file.copied && (!listed_all_ || file.device != device_))) return false;
        forgot_copied |= file.copied;
        return true;
    });
    std::erase_if(refusals_,
                  [this](const std::string& name) { return ::access((folder_ + '/' + name).c_str(), F_OK) != 0; });
    if (!forgot_copied) return;
    ::unlink(copiedList().c_str());
    for (const auto& [name, file] : files_)
        if (file.copied) recordCopied(name, file);
}

void DROPFOLDER::refuse(const std::string& name, const std::string& cause)
{
    if (refusals_.insert(name).second)
        KXLOG(LOG_LEVEL_ERROR, "%s/%s isn't printed: %s", folder_.c_str(), name.c_str(), cause.c_str());
}

std::string DROPFOLDER::copiedList() const { return "etc/copied-files-" + std::to_string(input_->item_id); }

void DROPFOLDER::recallCopied()
{
    std::ifstream list(copiedList());
    TRACKED file{.copied = true};
    for (std::string name; list >> file.size >> file.modified_time >> std::quoted(name);) files_[name] = file;
}

void DROPFOLDER::recordCopied(const std::string& name, const TRACKED& file) const
{
    std::ofstream(copiedList(), std::ios::app)
        << file.size << ' ' << file.modified_time << ' ' << std::quoted(name) << '\n';
}

// The file, when it is still the one that the scan saw and its writer has finished with it.
UniqueFd DROPFOLDER::openRested(const std::string& path, const std::string& name, const TRACKED& file,
                                CLOCK::time_point now)
{
    UniqueFd opened;
    const FILEUSE use = kxopen_excl(path, opened);
    if (use == FILE_NOT_ALLOWED) refuse(name, "Cannot read it: " + std::generic_category().message(EACCES));
    if (use == FILE_NOT_ALLOWED || use == FILE_IN_USE) return {};
    struct stat status;
    if (::fstat(opened.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
        static_cast<std::uint64_t>(status.st_size) != file.size || status.st_mtime != file.modified_time)
        return {};
    if (use == FILE_FREE) return opened;
    const auto writer = watch_ ? watch_->writerOf(folder_ + '/' + name) : FolderWatch::UNKNOWN;
    const auto needed = writer == FolderWatch::CLOSED    ? CLOCK::duration(rest)
                        : lacksItsEnd(opened, file.size) ? CLOCK::duration(rest_without_end)
                                                         : CLOCK::duration(rest_of_unknown);
    return writer != FolderWatch::WRITING && now - file.last_change > needed ? std::move(opened) : UniqueFd();
}

// True: the file is gone from the folder, and its job is on its way or failed for a reason that it carries. A file that
// must stay there is marked as copied.
bool DROPFOLDER::take(const std::string& top, const std::string& name, TRACKED& file, CLOCK::time_point now)
{
    const SUBFOLDER parent(top, fs::path(name).parent_path());
    const fs::path path = parent.path() / fs::path(name).filename();
    const UniqueFd opened = openRested(path, name, file, now);
    if (!opened) return false;
    const std::string source = input_->name + " DropFolder";
    const std::uint64_t most = KXLargestDocumentFrom(source);
    if (file.size > most) {
        refused_ = most == 0;
        refuse(name, failed_documents_take_too_much);
        return false;
    }
    refused_ = liesOnOtherDisk(path) && !KXRoomToReceive(KXGetVariables()->spool_dir, file.size);
    if (refused_) return false;
    const std::string spool_path =
        GetScratchFile(KXGetVariables()->spool_dir + "/drop/file", spoolEndingFor(name, ".drp"));
    refused_ = spool_path.empty();
    if (refused_) return false;

    KXJOB job = makeIncomingJob(*input_, StripTrailingFileExtensions(fs::path(name).filename().string()), source,
                                spool_path, file.size);
    const KXSTEPLOG log(job.id);
    job.receive_time = std::chrono::duration_cast<std::chrono::seconds>(file.last_change - file.first_seen).count();
    const int result = takeOptionsAndTicket(job);
    job.log = log.messages();
    if (result != 0) job.status = JOBSTATUS_FAILED;
    const unsigned id = job.id;
    if (KXJobAddToQueue(std::move(job)) != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to add job to queue");
        refused_ = true;
        ::unlink(spool_path.c_str());
        return false;
    }

    const std::error_code error = moveToSpool(path, spool_path, id);
    file.copied = mayNotMove(error) && KX_CopyFile("/proc/self/fd/" + std::to_string(opened.get()), spool_path) == 0;
    if (error && !file.copied) {
        refuse(name, "Cannot move it to " + spool_path + ": " + error.message());
        KXJobRemove(id);
        return false;
    }
    if (file.copied) recordCopied(name, file);
    if (const auto failed = result != 0 ? KXJobFindByJobIDReadonly(id) : nullptr) notifyJobFailed(*failed);
    // cancelled meanwhile
    if (result == 0 && KXJobPushNextQueue(id) != 0 && !KXJobFindByJobIDReadonly(id)) ::unlink(spool_path.c_str());
    return !file.copied;
}
