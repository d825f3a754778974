#pragma once
// A server's configuration and history in one file: a pax archive, compressed with gzip. The working directory is the
// installation. Each function holds the installation's lock, so no daemon runs meanwhile. Failures are logged.

#include <functional>
#include <string>

namespace manager {

// A backup's steps are its items, counted from 0, and then the compression.
inline constexpr int compression_step = 10;

enum class BACKUPRESULT { WRITTEN, CANCELLED, FAILED, SERVER_RUNS };
// `proceed` is asked before each step, with the item that is next, and once more after the compression; false cancels.
// A file that has the name already is replaced only by a complete backup.
BACKUPRESULT writeBackup(const std::string& file,
                         const std::function<bool(int step, const std::string& item)>& proceed);

enum class RESTORERESULT { RESTORED, FAILED, NO_SNAPSHOT, NOT_REVERTED, SERVER_RUNS };
// Takes an uncompressed archive too. It leaves the item store closed. After a failure the installation is as it was,
// except for NOT_REVERTED: then the next start puts it back.
RESTORERESULT restoreBackup(const std::string& file);

// Puts back what a restore had moved aside when it broke off. For the start, before the item store is opened.
void undoUnfinishedRestore();

}  // namespace manager
