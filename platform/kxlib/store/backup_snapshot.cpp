// The snapshot of a restore.
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

static const fs::path snapshot = "snapshot", snapshot_list = "snapshot/items", removed_snapshot = "snapshot.old";

// A link counts too: one that was moved into the snapshot may lead nowhere from there.
static bool isThere(const fs::path& path)
{
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

// Makes the place of an item in the snapshot: beside the item, so that a rename reaches it also where that folder lies
// on another disk.
static fs::path placeAside(const fs::path& item)
{
    std::error_code error;
    const fs::path folder = item.parent_path();
    fs::create_directory(folder / snapshot, error);
    fs::create_directory_symlink(".." / folder / snapshot, snapshot / folder, error);
    return snapshot / item;
}

static void removeWithPlacesAside(const fs::path& old)
{
    std::error_code error;
    for (const fs::directory_entry& entry : fs::directory_iterator(old, error))
        if (entry.is_symlink(error)) fs::remove_all(fs::canonical(entry, error), error);
    fs::remove_all(old, error);
}

int createSnapshotBackup(std::span<const std::string> items)
{
    KXCloseDB();
    std::error_code error;
    if (fs::exists(snapshot, error) && restoreSnapshotBackup(items) != 0) return -1;
    removeWithPlacesAside(removed_snapshot);
    fs::create_directory(snapshot, error);
    std::vector<std::string> there;
    std::ranges::copy_if(items, std::back_inserter(there), isThere);
    KXREPLACEFILE list(snapshot_list);
    if (!list.stream()) return -1;
    for (const std::string& item : there) std::fprintf(list.stream(), "%s\n", item.c_str());
    if (list.commit() != 0) return -1;
    for (const std::string& item : there) {
        fs::rename(item, placeAside(item), error);
        if (!error) continue;
        KXLOG(LOG_LEVEL_ERROR, "Cannot move %s to the snapshot: %s", item.c_str(), error.message().c_str());
        restoreSnapshotBackup(items);
        return -1;
    }
    return 0;
}

int restoreSnapshotBackup(std::span<const std::string> items)
{
    std::error_code error;
    if (!fs::exists(snapshot, error)) return -1;
    std::vector<std::string> there;
    std::ifstream list(snapshot_list);
    for (std::string line; std::getline(list, line);) there.push_back(line);
    if (!list.is_open()) return removeSnapshotBackup(items);  // it broke off before anything was moved
    for (const std::string& item : items) {
        const fs::path aside = snapshot / item;
        const bool listed = std::ranges::find(there, item) != there.end();
        if (listed && !isThere(aside)) continue;  // it never went, or is back
        fs::remove_all(item, error);
        if (listed) fs::rename(aside, item, error);
        if (!error) continue;
        KXLOG(LOG_LEVEL_ERROR, "Cannot put %s back from the snapshot: %s", item.c_str(), error.message().c_str());
        return -1;
    }
    return removeSnapshotBackup(items);
}

int removeSnapshotBackup(std::span<const std::string>)
{
    // Renamed first: a removal that breaks off leaves nothing that looks like an unfinished restore.
    std::error_code error;
    removeWithPlacesAside(removed_snapshot);
    fs::rename(snapshot, removed_snapshot, error);
    if (error) return -1;
    removeWithPlacesAside(removed_snapshot);
    return 0;
}
