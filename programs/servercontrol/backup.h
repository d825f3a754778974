#pragma once
// A server's configuration and history in one file: a pax archive, compressed with gzip. The working directory is the
// installation. Each function holds the installation's lock, so no daemon runs meanwhile. Failures are logged.

#include <functional>
#include <string>

namespace manager {

// False when the configuration has moved the item store: a backup would lack it, and a restore would not replace it.
bool backupCoversItemStore();

// A backup's steps are its items, counted from 0, and then the compression.
inline constexpr int compression_step = 10;

enum class BACKUPRESULT { WRITTEN, CANCELLED, FAILED, SERVER_RUNS };
// `proceed` is asked again and again during each step, with the item that is being archived; false cancels.
// A file that has the name already is replaced only by a complete backup.
BACKUPRESULT writeBackup(const std::string& file,
                         const std::function<bool(int step, const std::string& item)>& proceed);

enum class RESTORERESULT { RESTORED, FAILED, NO_SNAPSHOT, NOT_REVERTED, SERVER_RUNS };
// Takes an uncompressed archive too. It leaves the item store closed. After a failure the installation is as it was,
// except for NOT_REVERTED: then the next start puts it back.
RESTORERESULT restoreBackup(const std::string& file);

// Opens the item store at the program's start. It undoes a restore that broke off and repairs a damaged store, as the
// daemon would, because the user needs the window most of all then. 0, or -1; also -1 while another program restores.
int recoverAndOpenItemStore();

}  // namespace manager
