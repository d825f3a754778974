/*
 * Keeps local copies of the masters' profiles and logos, shared by the jobs of this process.
 * KEPTFILES::use asks the master for a file's digest, builds the local name from it, and lets
 * fetchOnce wait for a running transfer or make one. The table of files, under one mutex, holds
 * the state and the number of uses; a file can be dropped once its uses are back at 0 and it has
 * been idle long enough.
 */
#include "programs/ovslave/kept_files.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/threads/guarded.h"

#include <condition_variable>
#include <filesystem>
#include <map>
#include <mutex>

namespace fs = std::filesystem;

namespace {

const fs::path profiles = "lib/icc", directory = "_slave_icc_dir_";

struct KEPTFILE {
    enum { MISSING, COMING, HERE } state = MISSING;
    unsigned uses = 0;
    std::chrono::steady_clock::time_point last_use;
};
std::mutex slave_file_reference_mutex;
std::condition_variable transfer_ended;
std::map<std::string, KEPTFILE> slave_file_reference;  // by name below lib/icc

// The copy is what its name says, or there is none.
int fetch(MASTER& master, const std::string& master_path, const fs::path& copy, const std::string& digest)
{
    std::error_code error;
    fs::create_directories(copy.parent_path(), error);
    if (error) KXLOG(LOG_LEVEL_ERROR, "Failed to create directory %s", copy.parent_path().c_str());
    if (error || master.getFile(master_path, copy)) return -1;
    // The digest was asked for before the file was sent, so the file may have changed in between.
    // Such a copy must not stay under this name.
    if (digestOfFile(copy) == digest) return 0;
    KXLOG(LOG_LEVEL_ERROR, "File %s has changed while it was sent", master_path.c_str());
    fs::remove(copy, error);
    return -1;
}

}  // namespace

KEPTFILES::~KEPTFILES()
{
    const std::lock_guard lock(slave_file_reference_mutex);
    // A name stands in the list once for each use, so the counts come out even. The entry is
    // there, as none with uses is dropped.
    for (const std::string& name : used_) {
        KEPTFILE& file = slave_file_reference.at(name);
        --file.uses;
        file.last_use = std::chrono::steady_clock::now();
    }
}

std::string KEPTFILES::use(MASTER& master, const std::string& master_path)
{
    const std::string file_name =
        MakeValidFilename(master_path.starts_with("lib/icc/") ? master_path.substr(8) : master_path);
    // The second try asks for the digest anew, which helps when the file changed during the first.
    for (int tries = 0; tries < 2 && master.reachable(); ++tries) {
        const std::optional<std::string> digest = master.fileDigest(master_path);
        // No digest over a working connection means that the master refused, and the name leads to
        // no file. Without a connection it is a failure.
        if (!digest) return master.reachable() ? directory / ("missing_" + file_name) : "";
        const std::string name = directory / (MakeValidFilename(digest->substr(0, 32)) + '_' + file_name);
        if (fetchOnce(master, master_path, name, *digest) == 0) return name;
    }
    return {};
}

// Of the jobs that want a file one fetches it, and when that fails, the next. A transfer ends with its connection, so
// does the wait.
int KEPTFILES::fetchOnce(MASTER& master, const std::string& master_path, const std::string& name,
                         const std::string& digest)
{
    std::unique_lock lock(slave_file_reference_mutex);
    KEPTFILE& file = slave_file_reference[name];
    used_.push_back(name);
    // Counted before the wait and before the lock is released: this keeps dropKeptFiles from
    // erasing the entry to which the reference points.
    ++file.uses;
    transfer_ended.wait(lock, [&] { return file.state != KEPTFILE::COMING; });
    std::error_code error;
    // The disk is asked as well, so a copy that was deleted meanwhile is fetched again.
    if (file.state == KEPTFILE::HERE && fs::exists(profiles / name, error)) return 0;
    file.state = KEPTFILE::COMING;
    // Other files can be fetched, or found, during the transfer.
    lock.unlock();

    const int result = guarded(-1, [&] { return fetch(master, master_path, profiles / name, digest); });
    lock.lock();
    // The state has to leave COMING however the transfer ended, or the waiting jobs would never go
    // on. After MISSING the first to wake fetches, and the others wait again.
    file.state = result == 0 ? KEPTFILE::HERE : KEPTFILE::MISSING;
    transfer_ended.notify_all();
    return result;
}

void dropKeptFiles(std::chrono::seconds unused_for)
{
    const auto oldest = std::chrono::steady_clock::now() - unused_for;
    // Held while files are removed, so no job can take one up at that moment.
    const std::lock_guard lock(slave_file_reference_mutex);
    std::erase_if(slave_file_reference, [&](const auto& entry) {
        const auto& [name, file] = entry;
        if (file.uses > 0 || file.last_use > oldest) return false;
        std::error_code ignored;
        fs::remove(profiles / name, ignored);
        return true;
    });
}

void dropAllKeptFiles()
{
    std::error_code ignored;
    // The table is left as it is; the check on the disk in fetchOnce copes with entries whose file
    // is gone.
    fs::remove_all(profiles / directory, ignored);
}
