#include "programs/ovserver/inputs/drop_folder.h"

#include "kxlib/files/allowed.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/disk_room.h"
#include "kxlib/log/log.h"
#include "kxlib/net/budget.h"
#include "kxlib/system/start.h"
#include "programs/ovserver/inputs/folder_owners.h"
#include "shared/render/job/process.h"

#include <algorithm>
#include <cerrno>
#include <ctime>
#include <filesystem>
#include <limits>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr auto rest = 9s;  // unchanged for longer than this
// The same where nobody can tell whether a file's writer has finished, and where its end is missing besides.
constexpr std::chrono::seconds rest_of_unknown = 1min, rest_without_end = 10min;
constexpr std::int64_t emptied_folder_stays = 20, empty_folder_stays = 24 * 3600;
constexpr auto scan_without_events = 15s;  // network drives tell of no changes
constexpr auto after_failed_listing = 5s;
constexpr int deepest = 32;             // subfolders in subfolders
bool isLitter(const std::string& name)  // what desktops leave behind
{
    return name.starts_with("._") || name.starts_with(".DS_Store") || strncasecmp(name.c_str(), "Thumbs.db", 9) == 0 ||
           strcasecmp(name.c_str(), "desktop.ini") == 0;
}
// Browsers and transfer programs give it its own name when it is complete.
bool isBeingDownloaded(const std::string& name)
{
    constexpr std::string_view endings[] = {".part", ".partial", ".filepart", ".crdownload"};
    return std::ranges::any_of(endings, [&](std::string_view ending) { return name.ends_with(ending); });
}

std::string folderOf(const std::string& name) { return name.substr(0, name.rfind('/') + 1); }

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

// It lies on the spool's disk, and the server may change its folder.
bool canBeMoved(const fs::path& path)
{
    struct stat file, spool;
    return ::stat(path.c_str(), &file) == 0 && ::stat(KXGetVariables()->spool_dir.c_str(), &spool) == 0 &&
           file.st_dev == spool.st_dev && file.st_nlink == 1 && ::access(path.parent_path().c_str(), W_OK) == 0;
}

// The folders that etc/kx.conf names need no test.
bool isAllowed(const KXINPUT& input, const std::string& folder)
{
    return input.drop_folder.empty() || input.key == ASSETDROP_KEY || !allowedPath(folder).empty();
}

// Empty, or why there is none.
std::string makeFolder(const std::string& folder)
{
    std::error_code error;
    if (fs::is_directory(folder, error)) return {};
    if (fs::is_symlink(folder, error)) return "There is no " + fs::read_symlink(folder, error).string();
    fs::create_directories(folder, error);
    if (!error) fs::permissions(folder, fs::perms::all, error);  // everybody may drop files
    return error ? error.message() : "";
}

void serve(const std::shared_ptr<const KXINPUT>& input, const std::string& folder, bool is_missing, ABORTFLAG& abort)
{
    const auto watch = FolderWatch::open(folder);
    DROPFOLDER files(input, folder, abort, watch.get());
    fs::path place = input->place;
    while (!abort && isAllowed(*input, folder)) {  // a link may have taken its place
        const fs::path former = std::exchange(place, resolvedPath(folder));
        if (std::error_code error; place != former || (is_missing && fs::is_directory(folder, error))) {
            is_missing = false;
            KXRestartInputs();  // nobody misses it any more, and it shows whether it overlaps with another one
        }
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

int DropFolderAdd(const std::shared_ptr<KXINPUT>& input)
{
    const std::string folder = dropFolderPath(*input);
    if (!input->folder_owner.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "%s can't have the hot folder %s, which would take files of %s", input->name.c_str(),
              folder.c_str(), input->folder_owner.c_str());
        return -1;
    }
    if (!isAllowed(*input, folder)) return -1;
    if (input->drop_folder.empty() && !takeOverFolder(*input)) return -1;
    const std::string why_not = makeFolder(folder);
    if (!why_not.empty())
        KXLOG(LOG_LEVEL_WARNING, "Could not create folder %s for pagesetup %s: %s. It is served as soon as it is there",
              folder.c_str(), input->name.c_str(), why_not.c_str());
    input->task =
        threadpoolExecute([input = std::shared_ptr<const KXINPUT>(input), folder, is_missing = !why_not.empty()](
                              ABORTFLAG& abort) { serve(input, folder, is_missing, abort); });
    if (input->task) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot serve folder %s", folder.c_str());
    return -1;
}

void DropFolderRemove(KXINPUT& input)
{
    if (server_shutting_down) return;  // what is saved there meanwhile is printed after the next start
    if (input.drop_folder.empty()) ::rmdir(dropFolderPath(input).c_str());  // only when it is empty
}

DROPFOLDER::DROPFOLDER(std::shared_ptr<const KXINPUT> input, std::string folder, const ABORTFLAG& abort,
                       const FolderWatch* watch)
    : input_(std::move(input)), folder_(std::move(folder)), abort_(abort), watch_(watch), taker_(input_)
{
}

// All files are looked at before any is taken, which may last: `now` must be the time at which they were seen.
DROPFOLDER::CLOCK::time_point DROPFOLDER::pass(CLOCK::time_point now)
{
    const HELDPATH top(folder_);
    if (top && !isAllowed(*input_, top.real())) return now + after_failed_listing;
    struct stat status {};
    device_ = ::stat(top.path().c_str(), &status) == 0 ? status.st_dev : 0;
    ++pass_;
    too_large_ = std::numeric_limits<std::uint64_t>::max();
    next_ = CLOCK::time_point::max();
    scan(top, "", now);
    if (top) taker_.forgetMissing(top.path(), device_);
    std::erase_if(files_, [this](const auto& entry) { return entry.second.pass != pass_; });
    const auto isGone = [this](const std::string& name) { return ::access((folder_ + '/' + name).c_str(), F_OK) != 0; };
    std::erase_if(refusals_, [&](const auto& refusal) { return isGone(refusal.first); });
    std::erase_if(emptied_, isGone);
    for (auto place = files_.begin(); place != files_.end();) {
        auto& [name, file] = *place;
        if (now > file.next_try) {
            file.next_try = now + rest;
            if (!abort_ && take(top, name, file, now)) {
                if (name.find('/') != name.npos) due(now + 1s);  // the subfolder may be empty now
                emptied_.insert(folderOf(name));
                place = files_.erase(place);
                continue;
            }
        }
        if (file.size) due(file.next_try + 1ms);
        ++place;
    }
    return next_;
}

void DROPFOLDER::scan(const HELDPATH& top, const std::string& prefix, CLOCK::time_point now)
{
    const HELDPATH here(top, fs::path(prefix).parent_path());
    const std::string folder = top.path() + '/' + prefix;
    const std::vector<DIRENTRY> entries = KXGetDirList(here.path());
    if (std::error_code error; entries.empty() && !fs::is_empty(here.path(), error)) {
        if (error == std::errc::permission_denied) refuse(prefix, "Cannot read the folder: " + error.message());
        due(now + after_failed_listing);  // no event need follow
        return;
    }
    if (!prefix.empty() && entries.empty()) {
        struct stat status;
        if (::stat(folder.c_str(), &status) != 0) return;
        // Transfer programs make all folders before the files, and give them the times of the originals. One that was
        // emptied and then given such a time is about to be filled again.
        const bool is_done = emptied_.contains(prefix) && status.st_mtime == status.st_ctime;
        const std::int64_t stays =
            status.st_ctime + (is_done ? emptied_folder_stays : empty_folder_stays) - std::time(nullptr);
        if (stays > 0) due(now + std::chrono::seconds(stays));
        else if (::rmdir(folder.c_str()) == 0) emptied_.insert(folderOf(prefix.substr(0, prefix.size() - 1)));
        return;
    }
    for (const DIRENTRY& entry : entries) {
        const std::string name = prefix + entry.name;
        const fs::path path = here.path() + '/' + entry.name;
        std::error_code error;
        if (isLitter(entry.name) && !S_ISDIR(entry.mode)) fs::remove(path, error);
        else if (entry.name.starts_with(".AppleDouble")) fs::remove_all(path, error);
        else if (isPassedOver(entry.name, S_ISDIR(entry.mode))) tellOfPassedOver(name, entry);
        else if (S_ISDIR(entry.mode) && entry.name.ends_with(".download")) continue;  // a browser still fills it
        else if (S_ISDIR(entry.mode) && std::ranges::count(name, '/') < deepest) scan(top, name + '/', now);
        else if (S_ISREG(entry.mode) && !isBeingDownloaded(entry.name)) look(top.path(), path, name, entry, now);
    }
}

void DROPFOLDER::look(const fs::path& top, const fs::path& path, const std::string& name, const DIRENTRY& entry,
                      CLOCK::time_point now)
{
    if (taker_.hasTaken(top, path, name, entry, device_)) return;
    const auto [place, is_new] = files_.try_emplace(name);
    TRACKED& file = place->second;
    file.pass = pass_;
    if (is_new) file.first_seen = now;
    if (is_new || entry.size == 0 || entry.size != file.size || entry.modified_time != file.modified_time) {
        file.size = entry.size;
        file.modified_time = entry.modified_time;
        file.last_change = now;
        file.next_try = now + rest;
    }
}

void DROPFOLDER::refuse(const std::string& name, const std::string& cause)
{
    if (std::exchange(refusals_[name], cause) != cause)
        KXLOG(LOG_LEVEL_ERROR, "%s/%s isn't printed yet: %s", folder_.c_str(), name.c_str(), cause.c_str());
}

// Somebody may have given a folder for documents such a name.
void DROPFOLDER::tellOfPassedOver(const std::string& name, const DIRENTRY& entry)
{
    if (S_ISDIR(entry.mode) && !entry.name.starts_with('.') && refusals_.try_emplace(name).second)
        KXLOG(LOG_LEVEL_SERVER,
              "Nothing in %s/%s is printed: network drives keep deleted files in folders whose names begin like that",
              folder_.c_str(), name.c_str());
}

// The file, when it is still the one that the scan saw and its writer has finished with it.
UniqueFd DROPFOLDER::openRested(const std::string& path, const std::string& name, const TRACKED& file,
                                CLOCK::time_point now, struct stat& status)
{
    UniqueFd opened;
    const FILEUSE use = kxopen_excl(path, opened);
    if (use == FILE_NOT_ALLOWED) refuse(name, "Cannot read it: " + std::generic_category().message(EACCES));
    if (use == FILE_IN_USE && opened && now - file.last_change > rest_of_unknown) refuse(name, "A program has it open");
    if (use == FILE_NOT_ALLOWED || use == FILE_IN_USE) return {};
    if (::fstat(opened.get(), &status) != 0 || !S_ISREG(status.st_mode) ||
        static_cast<std::uint64_t>(status.st_size) != file.size || status.st_mtime != file.modified_time)
        return {};
    const auto writer = use == FILE_FREE ? FolderWatch::CLOSED
                        : watch_         ? watch_->writerOf(folder_ + '/' + name)
                                         : FolderWatch::UNKNOWN;
    // Windows gives a file its length before its content. Where the copying has broken off, the file ends in a hole.
    const bool is_half =
        writer == FolderWatch::CLOSED && ::lseek(opened.get(), off_t(file.size) - 1, SEEK_DATA) < 0 && errno == ENXIO;
    const auto needed = is_half                          ? CLOCK::duration(rest_without_end)
                        : writer == FolderWatch::CLOSED  ? CLOCK::duration(rest)
                        : lacksItsEnd(opened, file.size) ? CLOCK::duration(rest_without_end)
                                                         : CLOCK::duration(rest_of_unknown);
    return writer != FolderWatch::WRITING && now - file.last_change > needed ? std::move(opened) : UniqueFd();
}

// Asked once a pass for files of a size: the answer may take a while.
bool DROPFOLDER::hasRoomFor(std::uint64_t size)
{
    if (size >= too_large_) return false;
    if (KXRoomToReceive(KXGetVariables()->spool_dir, size)) return true;
    too_large_ = size;
    return false;
}

// False: it is to be tried again later.
bool DROPFOLDER::take(const HELDPATH& top, const std::string& name, const TRACKED& file, CLOCK::time_point now)
{
    const HELDPATH parent(top, fs::path(name).parent_path());
    const fs::path path = fs::path(parent.path()) / fs::path(name).filename();
    struct stat rested;
    const UniqueFd opened = openRested(path, name, file, now, rested);
    if (!opened) return false;
    if (!KXMayTakeFromFolder(taker_.source)) {
        refuse("", "Too many of its files have failed. The next ones are taken slowly");
        return false;
    }
    refusals_.erase("");
    const auto received = std::chrono::duration_cast<std::chrono::seconds>(file.last_change - file.first_seen);
    std::string why_not;
    if (canBeMoved(path) || hasRoomFor(file.size)) why_not = taker_.take(opened, rested, path, name, received);
    else if (why_not = KXWhyNotWritable(KXGetVariables()->spool_dir); why_not.empty())
        why_not = "There is no room for it on the disk";
    if (!why_not.empty()) refuse(name, why_not);
    return why_not.empty();
}
