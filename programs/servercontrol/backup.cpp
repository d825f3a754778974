#include "programs/servercontrol/backup.h"

#include "kxapp/files.h"
#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"
#include "libs/libovserver/database.h"
#include "libs/libovserver/server_lock.h"

#include <QScopeGuard>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <unistd.h>

namespace manager {

namespace {

const std::vector<std::string> items{"lib/icc",       "lib/defaultkx.dbd", "lib/defaultkx.dbh",
                                     "lib/databases", "lib/postinstall",   "lib/media",
                                     "etc/serverid",  "etc/jobid.seq",     "etc/mktmp.seq"};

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
    const UniqueFd directory(::open(".", O_RDONLY | O_CLOEXEC));
    return ::syncfs(directory.get()) == 0;
}

}  // namespace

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

    paxFile archive;
    if (archive.openForWrite(plain) != 0) return BACKUPRESULT::FAILED;
    for (std::size_t i = 0; i < items.size(); ++i) {
        if (!exists(items[i])) continue;
        if (!proceed(static_cast<int>(i), items[i])) return BACKUPRESULT::CANCELLED;
        if (archive.add(items[i]) != 0) return BACKUPRESULT::FAILED;
    }
    if (archive.finish() != 0) return BACKUPRESULT::FAILED;
    if (!proceed(compression_step, {})) return BACKUPRESULT::CANCELLED;
    // Without room for the compressed copy the plain archive is the backup.
    const std::string& complete = gzipFile::zipFile(compressed, plain) == 0 ? compressed : plain;
    if (!proceed(compression_step, {})) return BACKUPRESULT::CANCELLED;
    if (std::rename(complete.c_str(), file.c_str()) == 0) return BACKUPRESULT::WRITTEN;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write %s: %s", file.c_str(), std::strerror(errno));
    return BACKUPRESULT::FAILED;
}

RESTORERESULT restoreBackup(const std::string& file)
{
    const LOCKEDINSTALLATION installation;
    if (!installation.locked) return RESTORERESULT::SERVER_RUNS;
    const std::string unzipped = KXFileInfo::scratchfile();
    const auto tidy = qScopeGuard([&] { std::remove(unzipped.c_str()); });
    const bool is_compressed = gzipFile::isGzipFile(file);
    if (is_compressed && gzipFile::unzipFile(unzipped, file) != 0) return RESTORERESULT::FAILED;

    if (createSnapshotBackup(items) != 0) return RESTORERESULT::NO_SNAPSHOT;
    if (paxFile::extract(is_compressed ? unzipped : file, ".", items) == 0 && flushInstallation()) {
        removeSnapshotBackup(items);
        if (!exists("snapshot")) return RESTORERESULT::RESTORED;
    }
    return restoreSnapshotBackup(items) == 0 ? RESTORERESULT::FAILED : RESTORERESULT::NOT_REVERTED;
}

void undoUnfinishedRestore()
{
    if (!exists("snapshot")) return;
    const LOCKEDINSTALLATION installation;
    if (installation.locked && restoreSnapshotBackup(items) == 0)
        KXLOG(LOG_LEVEL_WARNING, "A restore broke off; the server has been reverted to its last state");
}

}  // namespace manager
