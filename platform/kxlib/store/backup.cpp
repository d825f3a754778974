#include "kxlib/store/backup.h"

#include "kxlib/files/files.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/store/itemstore.h"
#include "kxlib/system/text.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

namespace {

constexpr const char* icc_directory = "lib/icc";
constexpr const char* icc_copies = "lib/backups/icc";
constexpr const char* snapshot = "snapshot";
constexpr const char* snapshot_list = "snapshot/items";
constexpr std::int64_t day = 86'400'000'000;           // microseconds, as versions are

std::int64_t now()
{
    const auto time = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds>(time).count();
}

// A connection of its own, so that long work holds up no reader.
bool open(SQLCONNECTION& connection)
{
    const std::string path = itemStore().path();
    return !path.empty() && connection.open(path) == SQLITE_OK;
}

// "lib/icc/printers/x.icc" is "printers/x.icc"; empty when it lies elsewhere.
std::string belowIcc(const std::string& path)
{
    const fs::path below = fs::path(path).lexically_relative(icc_directory);
    return below.empty() || below == "." || *below.begin() == ".." ? "" : below.string();
}

bool sameContent(const std::string& a, const std::string& b)
{
    std::error_code error;
    if (fs::equivalent(a, b, error)) return true;
    if (error || fs::file_size(a, error) != fs::file_size(b, error)) return false;
    std::ifstream first(a, std::ios::binary), second(b, std::ios::binary);
    return std::equal(std::istreambuf_iterator<char>(first), {}, std::istreambuf_iterator<char>(second));
}

void saveProfile(SQLCONNECTION& connection, const std::string& below, bool deleted)
{
    const std::string path = std::string(icc_directory) + "/" + below;
    SQLSTATEMENT newest = connection.prepare("SELECT version, file FROM profiles WHERE path = ? ORDER BY version DESC LIMIT 1");
    const std::int64_t version = newest.with(below).row() ? newest.number(0) : 0;
    std::string file = version ? newest.text(1) : "";
    newest.reset();
    if (version && sameContent(path, std::string(icc_copies) + "/" + file)) {
        connection.prepare("UPDATE profiles SET deleted = ?3, version = iif(?3, ?4, version) WHERE path = ?1 AND version = ?2")
            .with(below, version, deleted, now()).run();
        return;
    }
    const std::int64_t time = std::max(now(), version + 1);
    std::error_code error;
    fs::create_directories(icc_copies, error);
    std::string copy;
    do {
        file = KXHex64(static_cast<std::uint64_t>(time)) + "_" + std::to_string(AllocateUniqueNumber()) + fs::path(below).extension().string();
        copy = std::string(icc_copies) + "/" + file;
    } while (fs::exists(copy, error));
    fs::create_hard_link(path, copy, error);
    if (error && KX_CopyFile(path, copy) != 0) return;
    if (connection.prepare("INSERT INTO profiles VALUES (?, ?, ?, ?)").with(below, time, file, deleted).run() != SQLITE_DONE) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot back up ICC profile %s: %s", path.c_str(), connection.error());
        fs::remove(copy, error);
    }
}

// Only a sound one: it takes the store's place when that is damaged.
void copyStore(SQLCONNECTION& from)
{
    SQLCONNECTION to;
    std::error_code error;
    std::string problem;
    const std::string beside = std::string(store_copy) + ".part";
    fs::create_directories(fs::path(store_copy).parent_path(), error);
    fs::remove(beside, error);
    if (to.open(beside) == SQLITE_OK && to.run("PRAGMA journal_mode = DELETE") == SQLITE_OK) {   // all of it lies in the one file
        sqlite3_backup* const backup = sqlite3_backup_init(to.get(), "main", from.get(), "main");
        sqlite3_backup_step(backup, -1);
        problem = sqlite3_backup_finish(backup) == SQLITE_OK ? checkDatabase(to, "quick_check") : to.error();
    } else {
        problem = to.error();
    }
    to.close();
    if (problem.empty()) fs::rename(beside, store_copy, error);
    if (problem.empty() && !error) return;
    KXLOG(LOG_LEVEL_ERROR, "Cannot copy the item store to %s: %s", store_copy, problem.empty() ? error.message().c_str() : problem.c_str());
    fs::remove(beside, error);
}

}  // namespace

void KXDBFlushCache()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    sqlite3_wal_checkpoint_v2(connection.get(), nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
    std::error_code error;
    const auto last = fs::last_write_time(store_copy, error);
    if (!error && last + std::chrono::hours(24) > fs::file_time_type::clock::now()) return;
    copyStore(connection);
    if (itemStore().trim) backupfs_trim();
}

void backupfs_setEnabled(bool on)
{
    itemStore().backup = on;
}

void backupfs_setTrimEnabled(bool on)
{
    itemStore().trim = on;
}

void backupfs_trim()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    // A version was in force until the next one came; a deleted item's last one has the time of its deletion.
    connection.prepare(R"(
        DELETE FROM versions WHERE (key, version) IN (SELECT key, version FROM (
            SELECT key, version, row_number() OVER newest AS place, lag(version) OVER newest AS next,
                   (SELECT version FROM items WHERE items.key = versions.key) AS current
            FROM versions WINDOW newest AS (PARTITION BY key ORDER BY version DESC))
        WHERE CASE WHEN current IS NOT NULL THEN place > 10 AND coalesce(next, current) < ?1
                   WHEN place > 1 THEN next < ?1
                   ELSE version < ?2 END))")
        .with(now() - 7 * day, now() - 90 * day).run();
    SQLSTATEMENT profiles = connection.prepare(R"(
        DELETE FROM profiles WHERE (path, version) IN (SELECT path, version FROM (
            SELECT path, version, lag(version, 1, iif(deleted, version, NULL)) OVER (PARTITION BY path ORDER BY version DESC) AS until FROM profiles)
        WHERE until < ?) RETURNING file)");
    std::error_code error;
    for (profiles.with(now() - 90 * day); profiles.row();) fs::remove(std::string(icc_copies) + "/" + profiles.text(0), error);
}

void backupfs_fsck()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    if (const std::string problem = checkDatabase(connection, "integrity_check"); !problem.empty())
        KXLOG(LOG_LEVEL_ERROR, "The item store is damaged: %s", problem.c_str());

    SQLSTATEMENT versions = connection.prepare("SELECT key, version, class, name, record FROM versions");
    SQLSTATEMENT remove = connection.prepare("DELETE FROM versions WHERE key = ? AND version = ?");
    std::vector<std::pair<std::int64_t, std::int64_t>> damaged;
    while (versions.row()) {
        if (MakeItemFromPacketData(static_cast<unsigned>(versions.number(2)), versions.bytes(4))) continue;
        KXLOG(LOG_LEVEL_WARNING, "Removing a damaged backup of %s", versions.text(3).c_str());
        damaged.emplace_back(versions.number(0), versions.number(1));
    }
    for (const auto& [key, version] : damaged) remove.with(key, version).run();

    SQLSTATEMENT profiles = connection.prepare("SELECT path, file FROM profiles");
    std::vector<std::string> lost;
    std::error_code error;
    while (profiles.row()) {
        if (fs::exists(std::string(icc_copies) + "/" + profiles.text(1), error)) continue;
        KXLOG(LOG_LEVEL_WARNING, "The backup of ICC profile %s is missing", profiles.text(0).c_str());
        lost.push_back(profiles.text(1));
    }
    for (const std::string& file : lost) connection.prepare("DELETE FROM profiles WHERE file = ?").with(file).run();
}

std::vector<DBASEFILEINFO> backupfs_getDBItemVersions(KXKEY_ELEMENT key, unsigned storage_class)
{
    std::vector<DBASEFILEINFO> found;
    SQLCONNECTION connection;
    if (!open(connection)) return found;
    SQLSTATEMENT versions = connection.prepare(
        "SELECT id, class, key, name, flags, uid, gid, mask, version FROM versions WHERE key = ? AND class = ? ORDER BY version");
    for (versions.with(keyNumber(key), storage_class); versions.row();) found.push_back(storedInfo(versions));
    return found;
}

int backupfs_restoreDBItemAll(KXKEY_ELEMENT key, unsigned storage_class, std::uint64_t version)
{
    const auto restored = itemStore().write([&](ITEMSTORE::SQL& sql) -> ITEMSTORE::DONE {
        SQLSTATEMENT old = sql.on.prepare("SELECT id, version FROM versions WHERE key = ?1 AND class = ?2 AND ?3 IN (0, version) ORDER BY version DESC LIMIT 1");
        if (!old.with(keyNumber(key), storage_class, version).row()) return {};
        const int id = static_cast<int>(old.number(0));
        const std::int64_t chosen = old.number(1);
        old.reset();
        const bool there = itemStore().done(sql, id, ITEMSTORE::CHANGED).info.id != 0;
        SQLSTATEMENT restore = sql.on.prepare(R"(
            INSERT INTO items (id, class, key, name, flags, uid, gid, mask, version, record)
            SELECT id, class, key, name, flags, uid, gid, mask, ?3, record FROM versions WHERE key = ?1 AND version = ?2
            ON CONFLICT (id) DO UPDATE SET name = excluded.name, flags = excluded.flags, uid = excluded.uid, gid = excluded.gid,
                                           mask = excluded.mask, version = excluded.version, record = excluded.record)");
        const bool done = itemStore().keep(sql, id, false) && restore.with(keyNumber(key), chosen, itemStore().nextVersion()).run() == SQLITE_DONE;
        return done ? itemStore().done(sql, id, there ? ITEMSTORE::CHANGED : ITEMSTORE::ADDED) : ITEMSTORE::DONE{};
    });
    return restored ? 0 : -1;
}

void backupfs_backupICCProfiles()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    std::error_code error;
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(icc_directory, error))
        if (entry.is_regular_file(error)) saveProfile(connection, belowIcc(entry.path()), false);
}

void backupfs_saveICCProfile(const std::string& path, bool deleted)
{
    SQLCONNECTION connection;
    const std::string below = belowIcc(path);
    if (!below.empty() && open(connection)) saveProfile(connection, below, deleted);
}

int backupfs_restoreICCProfile(const std::string& path)
{
    SQLCONNECTION connection;
    const std::string below = belowIcc(path);
    if (below.empty() || !open(connection)) return -1;
    SQLSTATEMENT newest = connection.prepare("SELECT file FROM profiles WHERE path = ? ORDER BY version DESC LIMIT 1");
    if (!newest.with(below).row()) return -1;
    const std::string to = std::string(icc_directory) + "/" + below;
    std::error_code error;
    fs::create_directories(fs::path(to).parent_path(), error);
    return KX_CopyFile(std::string(icc_copies) + "/" + newest.text(0), to);
}

// ---- The snapshot of a restore

int createSnapshotBackup(std::span<const std::string> items)
{
    KXCloseDB();
    std::error_code error;
    if (fs::exists(snapshot, error) && restoreSnapshotBackup(items) != 0) return -1;
    fs::create_directory(snapshot, error);
    std::vector<std::string> there;
    std::ranges::copy_if(items, std::back_inserter(there), [&](const std::string& item) { return fs::exists(item, error); });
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
    if (!list.is_open()) return removeSnapshotBackup(items);             // it broke off before anything was moved
    for (const std::string& item : items) {
        const fs::path aside = fs::path(snapshot) / item;
        const bool listed = std::ranges::find(there, item) != there.end();
        if (listed && !fs::exists(aside, error)) continue;               // it never went, or is back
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
