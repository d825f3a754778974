#include "kxlib/jobs/jobfiles.h"

#include "kxlib/files/allowed.h"
#include "kxlib/files/files.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/system/node_directory.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>
#include <fcntl.h>
#include <dirent.h>
#include <filesystem>
#include <map>
#include <regex>
#include <set>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;

namespace {

constexpr const char* scratch_directory = ".job";  // ending of GetScratchDirectory's names for jobs

std::string inside(const std::string& path)
{
    static const SERVERVARIABLES usual;  // earlier jobs have their files there when other directories were chosen since
    const SERVERVARIABLES& v = *KXGetVariables();
    return KXResolveInside(
        path, std::array{v.spool_dir, v.print_dir, v.temp_dir, v.drop_dir, usual.spool_dir, usual.print_dir});
}

// Also for files that were taken in place.
std::string insideOrAllowed(const std::string& path)
{
    std::string real = inside(path);
    return real.empty() && !path.empty() ? allowedPath(path) : real;
}

bool isMarked(const std::string& name) { return name.find(SCRATCH_MARK) != name.npos; }

// Earlier versions also rescued what others keep in a work directory outside the installation.
bool isOfOthers(const KXJOB& job)
{
    const std::string& document = receivedFile(job).path;
    return isRescued(job) && !isMarked(document) &&
           KXResolveInside(document, std::array{KXGetVariables()->root}).empty();
}

void deleteFile(const std::string& path)
{
    std::error_code error;
    if (!fs::remove(path, error) && error)
        KXLOG(LOG_LEVEL_WARNING, "Cannot remove %s: %s", path.c_str(), error.message().c_str());
}

template <class Take> void eachFile(const RIPJOBPAGE& page, const Take& take)
{
    for (const auto* files : {&page.files, &page.received_files, &page.further_files})
        for (const PAGEFILE& file : *files) take(file.path);
}

void forgetFiles(RIPJOBPAGE& page)
{
    page.files.clear();
    page.received_files.clear();
    page.further_files.clear();
    page.size = 0;
}

std::map<std::string, int> directory_locks;  // descriptors, by path

// False: the daemon of another installation works in that directory too, and what looks left over may be its work. From
// here on others hear the same of us. False the second time, too: several work directories may be one, and the
// documents that were found there stay.
bool mayClean(const std::string& directory)
{
    std::error_code error;
    const auto [entry, is_new] = directory_locks.try_emplace(fs::weakly_canonical(directory, error), -1);
    if (!is_new) return false;
    const int lock = entry->second = ::open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const bool alone = ::flock(lock, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK;
    ::flock(lock, LOCK_SH);
    return alone;
}

// A node that starts has no jobs yet, so all files of its directories are left over.
void emptyNodeDirectory(const std::string& directory)
{
    std::error_code error;
    if (mayClean(directory))
        for (const auto& entry : fs::directory_iterator(directory, error)) fs::remove_all(entry, error);
}

// What a killed node has left in a server's directory.
void removeNodeDirectory(const std::string& directory)
{
    const UniqueFd held(::open((directory + NODE_DIRECTORY).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    std::error_code error;
    if (held && ::flock(held.get(), LOCK_EX | LOCK_NB) == 0) fs::remove_all(directory + NODE_DIRECTORY, error);
}

constexpr mode_t may_write = S_IWUSR | S_IWGRP | S_IWOTH;

bool isToBePrinted(const std::string& path)
{
    struct stat file;
    if (::lstat(path.c_str(), &file) != 0 || !S_ISREG(file.st_mode) || file.st_size == 0) return false;
    // The mode of another user's file can't be changed. It came whole out of a hot folder.
    const bool is_ours = ::geteuid() == 0 || file.st_uid == ::geteuid();
    return !is_ours || !(file.st_mode & may_write);
}

// The path itself, or what a directory holds.
std::vector<std::string> documentsToBePrinted(const std::string& path)
{
    std::vector<std::string> documents;
    if (isToBePrinted(path)) documents.push_back(path);
    std::error_code error;
    for (const auto& entry : fs::recursive_directory_iterator(path, error))
        if (isToBePrinted(entry.path())) documents.push_back(entry.path());
    return documents;
}

struct LEFTOVERS {  // what goes besides half-written files
    bool empty_files = false, scratch_files = false, scratch_directories = false, in_folders = false;
    bool is_shared = false;                         // others may keep files there, too: only names with our mark count
    std::vector<std::string>* documents = nullptr;  // given: those that are still to be printed are added and stay
};

// As GetScratchFile gives them. Earlier versions put no mark before the number, and neither do cameras.
bool isScratchName(const std::string& name)
{
    static const std::regex pattern(R"(.*_\d+(\..*)?)");
    return isMarked(name) || std::regex_match(name, pattern);
}

// These directories hold the files of all finished jobs, so the disk is asked only about the few that might go.
void removeLeftoversIn(const std::string& directory, LEFTOVERS kinds,
                       const std::function<bool(const std::string& name)>& named)
{
    const std::unique_ptr<DIR, int (*)(DIR*)> listing(::opendir(directory.c_str()),
                                                      [](DIR* open) { return ::closedir(open); });
    std::error_code error;
    while (const dirent* const entry = listing ? ::readdir(listing.get()) : nullptr) {
        const std::string name = entry->d_name;
        if (name == "." || name == "..") continue;
        const auto path = [&] { return directory + '/' + name; };
        const bool folder =
            entry->d_type == DT_UNKNOWN ? fs::is_directory(fs::symlink_status(path(), error)) : entry->d_type == DT_DIR;
        const bool scratch = folder && name.ends_with(scratch_directory);
        if (folder && !scratch) {  // of a way in, or of a node that runs
            if (kinds.in_folders && '/' + name != NODE_DIRECTORY && (!kinds.is_shared || name == "drop")) {
                LEFTOVERS inside_it = kinds;
                inside_it.scratch_directories = false;
                removeLeftoversIn(path(), inside_it, named);
            }
            continue;
        }
        if ((kinds.is_shared && !isMarked(name)) || named(name)) continue;
        if (kinds.documents) {
            const std::vector<std::string> documents = documentsToBePrinted(path());
            kinds.documents->insert(kinds.documents->end(), documents.begin(), documents.end());
            if (!documents.empty()) continue;
        }
        const bool left = scratch ? kinds.scratch_directories
                                  : name.ends_with(".part") || (kinds.scratch_files && isScratchName(name)) ||
                                        (kinds.empty_files && fs::file_size(path(), error) == 0);
        if (left) fs::remove_all(path(), error);
    }
}

}  // namespace

const PAGEFILE& receivedFile(const KXJOB& job)
{
    static const PAGEFILE none;
    for (const auto files : {&RIPJOBPAGE::received_files, &RIPJOBPAGE::files, &RIPJOBPAGE::further_files})
        for (const RIPJOBPAGE& page : job.input_pages)
            if (!(page.*files).empty()) return (page.*files).front();
    return none;
}

unsigned firstPageNumber(const KXJOB& job)
{
    const unsigned number = job.input_pages.empty() ? 0 : job.input_pages.front().page_number;
    return std::max(1u, job.flags2 & JOB2_PAGE_RANGE && number >> 16 ? number >> 16 : number);
}

std::vector<std::string> deletableFiles(const KXJOB& job, bool input)
{
    std::vector<std::string> paths;
    const auto add = [&](const std::string& path) {
        std::string real = inside(path);
        if (!real.empty()) paths.push_back(std::move(real));
    };
    add(job.imaged_preview);
    add(job.rendered_preview);
    for (const RIPJOBPAGE& page : job.output_pages) eachFile(page, add);
    if (input && !isOfOthers(job))
        for (const RIPJOBPAGE& page : job.input_pages)
            eachFile(page, [&](const std::string& path) {
                std::string real = job.flags & JOB_DELETE_INPUT_FILES ? insideOrAllowed(path) : inside(path);
                if (!real.empty()) paths.push_back(std::move(real));
            });
    return paths;
}

void deleteFiles(const std::vector<std::string>& paths)
{
    for (const std::string& path : paths) {
        deleteFile(path);
        // Fetched files lie in a directory of the job's own, which goes with the last of them.
        const std::array spool{KXGetVariables()->spool_dir};
        fs::path own, directory = fs::path(path).parent_path();
        for (fs::path above = directory; !KXResolveInside(above, spool).empty(); above = above.parent_path())
            if (above.extension() == scratch_directory) own = above;
        std::error_code error;
        for (; !own.empty() && fs::remove(directory, error) && directory != own; directory = directory.parent_path()) {}
    }
}

void KXJobPageRemoveFiles(RIPJOBPAGE& page)
{
    std::vector<std::string> paths;
    eachFile(page, [&](const std::string& path) { paths.push_back(inside(path)); });
    std::erase(paths, "");
    deleteFiles(paths);
    forgetFiles(page);
}

void KXJobPageRemoveFilesForDeleteJob(std::vector<RIPJOBPAGE>& pages)
{
    std::vector<std::string> paths;
    for (RIPJOBPAGE& page : pages) {
        eachFile(page, [&](const std::string& path) { paths.push_back(insideOrAllowed(path)); });
        forgetFiles(page);
    }
    std::erase(paths, "");
    // These are the originals, so what was made of them is put on the disk first.
    const UniqueFd directory(::open(KXGetVariables()->print_dir.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (::syncfs(directory.get()) == 0 && KXSyncJobs() == 0) deleteFiles(paths);
}

void eachFile(const KXJOB& job, const std::function<void(const std::string& path)>& take)
{
    take(job.imaged_preview);
    take(job.rendered_preview);
    for (const auto* pages : {&job.input_pages, &job.output_pages})
        for (const RIPJOBPAGE& page : *pages) eachFile(page, take);
}

bool syncToDisk(const std::string& path)
{
    const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // Some file systems have nothing to sync for a directory.
    if (file && (::fsync(file.get()) == 0 || errno == EINVAL)) return true;
    KXLOG(LOG_LEVEL_ERROR, "Cannot store %s: %s", path.c_str(), std::strerror(errno));
    return false;
}

bool keepReceived(const KXJOB& job)
{
    std::set<fs::path> folders;
    bool kept = true;
    const auto keep = [&](const std::string& path) {
        const fs::path document = inside(path);  // one that is taken in place isn't touched
        struct stat file;
        if (document.empty() || ::stat(document.c_str(), &file) != 0) return;
        ::chmod(document.c_str(), file.st_mode & ~may_write & 07777);
        kept = kept && syncToDisk(document);
        // Fetched files lie in directories of the job's own.
        fs::path folder = document.parent_path();
        while (folders.insert(folder).second && job.inputfilter_key.isSet() && !inside(folder).empty())
            folder = folder.parent_path();
    };
    for (const RIPJOBPAGE& page : job.input_pages) eachFile(page, keep);
    return kept && std::ranges::all_of(folders, syncToDisk);
}

void markAsPrinted(const std::string& document)
{
    struct stat file;
    if (::stat(document.c_str(), &file) == 0 && !(file.st_mode & may_write) && !inside(document).empty())
        ::chmod(document.c_str(), (file.st_mode | S_IWUSR) & 07777);
}

std::vector<std::string> removeLeftovers(bool of_work, const std::function<bool(const std::string& name)>& named)
{
    const SERVERVARIABLES& v = *KXGetVariables();
    for (const std::string* const directory : {&v.spool_dir, &v.print_dir, &v.temp_dir})
        runningAsSlave() ? emptyNodeDirectory(*directory) : removeNodeDirectory(*directory);
    std::vector<std::string> documents;
    if (runningAsSlave()) return documents;
    struct {
        const std::string& directory;
        LEFTOVERS kinds;
    } places[] = {
        {v.spool_dir,
         {.empty_files = true,
          .scratch_files = of_work,
          .scratch_directories = true,
          .in_folders = true,
          .documents = &documents}},
        {v.print_dir, {.scratch_files = of_work, .in_folders = of_work}},
        {v.temp_dir, {.scratch_directories = true}},
    };
    for (auto& [directory, kinds] : places) {
        kinds.is_shared = KXResolveInside(directory, std::array{v.root}).empty();
        if (mayClean(directory)) removeLeftoversIn(directory, kinds, named);
    }
    return documents;
}

void leaveWorkDirectories()
{
    for (const auto& [path, lock] : std::exchange(directory_locks, {})) ::close(lock);
}
