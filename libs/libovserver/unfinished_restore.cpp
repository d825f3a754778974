/*
 * Takes the existence of the snapshot directory as the sign of a broken restore, and puts the old
 * data back.
 */
#include "libs/libovserver/unfinished_restore.h"

#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"

#include <unistd.h>

bool isRestoreUnfinished() { return ::access(snapshot_directory, F_OK) == 0; }

int undoUnfinishedRestore()
{
    if (!isRestoreUnfinished()) return 0;
    restoreSnapshotBackup(backup_items);
    // Success is judged by whether the directory has gone.
    if (isRestoreUnfinished()) {
        KXLOG(LOG_LEVEL_ERROR, "A restore broke off, and the files in the directory \"snapshot\" cannot be put back");
        return -1;
    }
    KXLOG(LOG_LEVEL_WARNING, "A restore broke off; the server has been reverted to its last state");
    return 0;
}
