// The snapshot of a restore.
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/store/backup.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

constexpr const char* snapshot = "snapshot";
constexpr const char* snapshot_list = "snapshot/items";

// A link counts too: one that was moved into the snapshot may lead nowhere from there.
static bool isThere(const fs::path& path)
{
    std::error_code error;
    return fs::exists(fs::symlink_status(path, error));
}

int createSnapshotBackup(std::span<const std::string> items)
{
    KXCloseDB();
    std::error_code error;
    if (fs::exists(snapshot, error) && restoreSnapshotBackup(items) != 0) return -1;
    fs::create_directory(snapshot, error);
    std::vector<std::string> there;
    std::ranges::copy_if(items, std::back_inserter(there), isThere);
    KXREPLACEFILE list(snapshot_list);
    if (!list.stream()) return -1;
    for (const std::string& item : there) std::fprintf(list.stream(), "%s\n", item.c_str());
    if (list.commit() != 0) return -1;
    for (const std::string& item : there) {
        const fs::path aside = fs::path(snapshot) / item;
        fs::create_directories(aside.parent_path(), error);
        fs::rename(item, aside, error);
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
        const fs::path aside = fs::path(snapshot) / item;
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
    const std::string old = std::string(snapshot) + ".old";
    fs::remove_all(old, error);
    fs::rename(snapshot, old, error);
    if (!error) fs::remove_all(old, error);
    return error ? -1 : 0;
}
