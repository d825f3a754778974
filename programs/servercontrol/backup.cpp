#include "programs/servercontrol/backup.h"

#include "kxapp/files.h"
#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"
#include "kxlib/system/start.h"
#include "libs/libovserver/database.h"
#include "libs/libovserver/server_lock.h"
#include "libs/libovserver/unfinished_restore.h"

#include <QScopeGuard>
#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <unistd.h>

namespace fs = std::filesystem;

namespace manager {

namespace {

bool exists(const std::string& path) { return ::access(path.c_str(), F_OK) == 0; }

// A lock file that stays behind would tell of a crash.
struct LOCKEDINSTALLATION {
    ~LOCKEDINSTALLATION() { lock.removeFile(); }

    SERVERLOCK lock;
    const bool locked = lock.take() == SERVERLOCK::TAKEN;
};

// The snapshot may go only when what replaces it would outlast a power cut.
bool flushInstallation()
{
    return std::ranges::all_of(std::array{"etc", "lib"}, [](const char* folder) {  // each may lie on another disk
        const UniqueFd directory(::open(folder, O_RDONLY | O_CLOEXEC));
        return ::syncfs(directory.get()) == 0;
    });
}

// Any archive with a few profiles in it extracts well, and would leave a server without printers and users.
bool hasUsableItemStore(const std::string& backup)
{
    const bool usable = exists("lib/defaultkx.dbd/items.sqlite") && InitialiseDatabase(false, KXDB_READER, {}) == 0;
    KXCloseDB();
    if (!usable) KXLOG(LOG_LEVEL_ERROR, "%s holds no item store that can be used", backup.c_str());
    return usable;
}

unsigned long numberIn(const fs::path& file)
{
    unsigned long number = 0;
    std::ifstream(file) >> number;
    return number;
}

// The queues outlast a restore, so a counter that went back would give new jobs the numbers of those in them.
bool keepHigherCounters()
{
    std::error_code error;
    for (const char* counter : {"etc/jobid.seq", "etc/mktmp.seq"}) {
        const fs::path before = fs::path(snapshot_directory) / counter;
        if (numberIn(before) > numberIn(counter) &&
            !fs::copy_file(before, counter, fs::copy_options::overwrite_existing, error)) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", counter, error.message().c_str());
            return false;
        }
    }
    return true;
}

// Older backups hold no logos. Those of the installation then stay.
bool keepLogosThatTheBackupLacks()
{
    constexpr const char* logos = "lib/logos";
    const fs::path before = fs::path(snapshot_directory) / logos;
    std::error_code error;
    if (exists(logos) || !fs::exists(fs::symlink_status(before, error))) return true;
    fs::rename(before, logos, error);
    if (error) KXLOG(LOG_LEVEL_ERROR, "Cannot put %s back: %s", logos, error.message().c_str());
    return !error;
}

template <unsigned CLASS> bool nameLogosRelatively()
{
    for (const DBASEFILEINFO& entry : KXGetDBListNonPacket(CLASS)) {
        auto item = KXGetDBFileUsingId<CLASS>(entry.id);
        if (!item || !item->logo) continue;
        std::string& path = item->logo->path;
        const std::size_t installation = path.rfind("/lib/logos/");
        if (installation == path.npos || !exists(path.substr(installation + 1))) continue;
        path.erase(0, installation + 1);
        if (KXPutDBFileUsingId<CLASS>(entry.id, *item) != 0) return false;
    }
    return true;
}

// Items may name their logos by absolute paths, and the installation that the backup comes from may lie elsewhere.
bool findLogosHere()
{
    const bool found = InitialiseDatabase(false, KXDB_READER, {}) == 0 && nameLogosRelatively<TYPE_PAGESETUP>() &&
                       nameLogosRelatively<TYPE_JOBTICKET>();
    KXCloseDB();
    return found;
}

}  // namespace

bool backupCoversItemStore()
{
    const SERVERVARIABLES& variables = *KXGetVariables();
    std::error_code error;
    return fs::equivalent(fs::path(variables.root) / (variables.database_path + ".dbd"), "lib/defaultkx.dbd", error);
}

BACKUPRESULT writeBackup(const std::string& file, const std::function<bool(int step, const std::string& item)>& proceed)
{
    const LOCKEDINSTALLATION installation;
    if (!installation.locked) return BACKUPRESULT::SERVER_RUNS;
    // Closing the store's files after copying them would drop the locks that this process holds on them.
    KXCloseDB();
    const std::string plain = file + ".part", compressed = file + ".gz.part";
    const auto tidy = qScopeGuard([&] {
        std::remove(plain.c_str());
        std::remove(compressed.c_str());
        InitialiseDatabase(false, KXDB_READER, {});
    });

    // A damaged store would be of no use when the backup is needed. Only the store's owner repairs it.
    if (InitialiseDatabase(false, KXDB_OWNER, {}) != 0) return BACKUPRESULT::FAILED;
    KXCloseDB();
    paxFile archive;
    if (archive.openForWrite(plain) != 0) return BACKUPRESULT::FAILED;
    bool cancelled = false;
    const auto askAbout = [&](int step, const std::string& item) -> GOON {
        return [&, step, item] {
            cancelled = !proceed(step, item);
            return !cancelled;
        };
    };
    for (std::size_t i = 0; i < backup_items.size(); ++i) {
        const std::string& item = backup_items[i];
        if (exists(item) && archive.add(item, askAbout(static_cast<int>(i), item)) != 0)
            return cancelled ? BACKUPRESULT::CANCELLED : BACKUPRESULT::FAILED;
    }
    if (archive.finish() != 0) return BACKUPRESULT::FAILED;
    const bool is_compressed = gzipFile::zipFile(compressed, plain, askAbout(compression_step, {})) == 0;
    if (cancelled || !proceed(compression_step, {})) return BACKUPRESULT::CANCELLED;
    // Without room for the compressed copy the plain archive is the backup.
    const std::string& complete = is_compressed ? compressed : plain;
    if (std::rename(complete.c_str(), file.c_str()) == 0) return BACKUPRESULT::WRITTEN;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", file.c_str(), std::strerror(errno));
    return BACKUPRESULT::FAILED;
}

RESTORERESULT restoreBackup(const std::string& file)
{
    const LOCKEDINSTALLATION installation;
    if (!installation.locked) return RESTORERESULT::SERVER_RUNS;
    if (createSnapshotBackup(backup_items) != 0) return RESTORERESULT::NO_SNAPSHOT;
    if (paxFile::extract(file, ".", backup_items) == 0 && hasUsableItemStore(file) && keepHigherCounters() &&
        keepLogosThatTheBackupLacks() && findLogosHere() && flushInstallation()) {
        removeSnapshotBackup(backup_items);
        if (!isRestoreUnfinished()) return RESTORERESULT::RESTORED;
    }
    return restoreSnapshotBackup(backup_items) == 0 ? RESTORERESULT::FAILED : RESTORERESULT::NOT_REVERTED;
}

int recoverAndOpenItemStore()
{
    if (!isRestoreUnfinished() && InitialiseDatabase(false, KXDB_READER, {}) == 0) return 0;
    const LOCKEDINSTALLATION installation;
    // Only the store's owner repairs it.
    if (!installation.locked || undoUnfinishedRestore() != 0 || InitialiseDatabase(false, KXDB_OWNER, {}) != 0)
        return -1;
    return InitialiseDatabase(false, KXDB_READER, {});
}

}  // namespace manager
