/*
 * Keeps earlier states of stored items and ICC profiles and brings them back. Items have their old
 * records in the `versions` table of the store, and whole copies of the store stand behind that;
 * profiles are copied as files, with a row in `profiles` for each. KXDBFlushCache is the periodic
 * path: it refreshes the copies and once a day trims what is too old. The restore functions choose
 * the best readable state, and changes to items go through the item store's own write. Functions
 * here work on a connection of their own.
 */
#include "kxlib/store/backup.h"

#include "kxlib/files/files.h"
#include "kxlib/files/membuf.h"
#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/store/itemstore.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <mutex>

namespace fs = std::filesystem;

namespace {

constexpr const char* icc_directory = "lib/icc";
// Lies outside the directory of the profiles, so the walk over that one does not back up its own
// copies.
constexpr const char* icc_copies = "lib/backups/icc";
constexpr std::int64_t day = 86'400'000'000;  // microseconds, as versions are

std::int64_t now()
{
    const auto time = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::microseconds>(time).count();
}

// A connection of its own, so that long work holds up no reader.
bool open(SQLCONNECTION& connection)
{
    // An empty path means there is no store to open, and callers then give up quietly.
    const std::string path = itemStore().path();
    return !path.empty() && connection.open(path) == SQLITE_OK;
}

// "lib/icc/printers/x.icc" is "printers/x.icc"; empty when it lies elsewhere.
std::string belowIcc(const std::string& path)
{
    // Works on the text of the path alone. The directory itself gives ".", a path beside it starts
    // with "..", and an absolute path has no relation to the relative directory; all of these
    // become empty.
    const fs::path below = fs::path(path).lexically_relative(icc_directory);
    return below.empty() || below == "." || *below.begin() == ".." ? "" : below.string();
}

// A copy has the time of its file, so that a start reads only the profiles that were touched.
bool isCopyOf(const std::string& copy, const std::string& path)
{
    // The cheap tests come first: size, then time, then the bytes. Equal size and time are
    // accepted without reading.
    std::error_code error;
    const std::uintmax_t size = fs::file_size(copy, error);
    if (error || size != fs::file_size(path, error)) return false;
    const fs::file_time_type time = fs::last_write_time(path, error);
    if (time == fs::last_write_time(copy, error)) return true;
    std::ifstream first(copy, std::ios::binary), second(path, std::ios::binary);
    if (!std::equal(std::istreambuf_iterator<char>(first), {}, std::istreambuf_iterator<char>(second), {}))
        return false;
    // Same bytes with another time: the copy takes over the file's time, so the next call ends
    // before the reading.
    fs::last_write_time(copy, time, error);
    return true;
}

void saveProfile(SQLCONNECTION& connection, const std::string& below, bool deleted)
{
    const std::string path = std::string(icc_directory) + "/" + below;
    if (!isWholeICCProfile(path)) return;  // it must not take the place of a good copy
    SQLSTATEMENT newest =
        connection.prepare("SELECT version, file FROM profiles WHERE path = ? ORDER BY version DESC LIMIT 1");
    const std::int64_t version = newest.with(below).row() ? newest.number(0) : 0;
    std::string file = version ? newest.text(1) : "";
    // Ends the read before the files are handled. In WAL mode SQLite refuses to write from a
    // snapshot that another connection has meanwhile outdated.
    newest.reset();
    if (version && isCopyOf(std::string(icc_copies) + "/" + file, path)) {
        // The content is known already, so just the newest row changes. A deletion moves its
        // version to the present, from which backupfs_trim counts the 90 days; a profile that is
        // there again loses the mark and keeps its version.
        connection
            .prepare(
                "UPDATE profiles SET deleted = ?3, version = iif(?3, ?4, version) WHERE path = ?1 AND version = ?2")
            .with(below, version, deleted, now())
            .run();
        return;
    }
    // Versions of a path keep rising even when the clock was set back: after version 1000 a clock
    // at 900 gives 1001.
    const std::int64_t time = std::max(now(), version + 1);
    std::error_code error;
    fs::create_directories(icc_copies, error);
    std::string copy;
    do {
        file = KXHex64(static_cast<std::uint64_t>(time)) + "_" + std::to_string(AllocateUniqueNumber()) +
               fs::path(below).extension().string();
        copy = std::string(icc_copies) + "/" + file;
    } while (fs::exists(copy, error));
    // Read before the copying: if the profile changes meanwhile, its time differs from that of the
    // copy, and the next run compares the bytes.
    const fs::file_time_type written = fs::last_write_time(path, error);
    if (KX_CopyFile(path, copy) != 0) return;
    fs::last_write_time(copy, written, error);
    // The row follows the file, so an interruption leaves a spare file and not a row that points
    // nowhere.
    if (connection.prepare("INSERT INTO profiles VALUES (?, ?, ?, ?)").with(below, time, file, deleted).run() !=
        SQLITE_DONE) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot back up ICC profile %s: %s", path.c_str(), connection.error());
        fs::remove(copy, error);
    }
}

// Only a sound one: it takes the store's place when that is damaged.
void copyStore(SQLCONNECTION& from, const char* target)
{
    if (runningAsSlave()) return;  // a node has a store of its own, and these are the copies of the server's
    // Shared by both targets, so two threads never work on the same ".part" file.
    static std::mutex copying;
    const std::lock_guard one_at_a_time(copying);
    const auto begun = fs::file_time_type::clock::now();
    SQLCONNECTION to;
    std::error_code error;
    std::string problem;
    // Beside the target and thus on the same file system, where a rename replaces the old copy in
    // one step. Until then the old copy stays as it is.
    const std::string beside = std::string(target) + ".part";
    fs::create_directories(fs::path(target).parent_path(), error);
    fs::remove(beside, error);
    // all of it lies in the one file
    if (to.open(beside) == SQLITE_OK && to.run("PRAGMA journal_mode = DELETE") == SQLITE_OK) {
        sqlite3_backup* const backup = sqlite3_backup_init(to.get(), "main", from.get(), "main");
        // -1 copies all pages in one call, so no change by another connection can come between two
        // steps and make the copying start again.
        sqlite3_backup_step(backup, -1);
        problem = sqlite3_backup_finish(backup) == SQLITE_OK ? checkDatabase(to, "quick_check") : to.error();
    } else {
        problem = to.error();
    }
    // Closed before the time is set, since a later write would change it again.
    to.close();
    // What changes meanwhile is newer than the copy, also by the coarse clock of the file system.
    fs::last_write_time(beside, begun - std::chrono::milliseconds(20), error);
    if (problem.empty()) fs::rename(beside, target, error);
    if (problem.empty() && !error) return;
    KXLOG(LOG_LEVEL_ERROR, "Cannot copy the item store to %s: %s", target,
          problem.empty() ? error.message().c_str() : problem.c_str());
    fs::remove(beside, error);
}

// What an item held at some time.
struct VERSION {
    DBASEFILEINFO info;
    PACKETITEM item;
};

// The versions without those that stored items have now.
constexpr const char* old_versions =
    "(SELECT * FROM versions WHERE version IS NOT (SELECT version FROM items WHERE key = versions.key))";

// The newest one of that table that can be read; with a version other than 0 that one alone.
std::optional<VERSION> findVersion(SQLCONNECTION& connection, const std::string& table, KXKEY_ELEMENT key,
                                   unsigned storage_class, std::uint64_t version)
{
    // The third placeholder is the version: 0 is found in (0, version) for any row, another number
    // just in its own.
    const std::string text = "SELECT id, class, key, name, flags, uid, gid, mask, version, record FROM " + table +
                             " WHERE key = ? AND class = ? AND ? IN (0, version) ORDER BY version DESC";
    SQLSTATEMENT rows = connection.prepare(text.c_str());
    // A record that can't be decoded is passed over for the next older one. When a version was
    // named there is no older row to fall back on, and the answer is empty.
    for (rows.with(keyNumber(key), storage_class, version); rows.row();)
        if (auto item = MakeItemFromPacketData(storage_class, rows.bytes(9)))
            return VERSION{storedInfo(rows), std::move(*item)};
    return std::nullopt;
}

// For an item whose versions are damaged too, or that was changed while none were kept.
std::optional<VERSION> findInDailyCopy(KXKEY_ELEMENT key, unsigned storage_class)
{
    SQLCONNECTION copy;
    std::error_code error;
    if (!isBackedUp(storage_class) || !fs::exists(store_copy, error)) return std::nullopt;
    return copy.open(store_copy, "PRAGMA query_only = 1") == SQLITE_OK
               ? findVersion(copy, "items", key, storage_class, 0)
               : std::nullopt;
}

int restore(const VERSION& old)
{
    // `record` is a view into this buffer, which must therefore outlive the write below.
    KXMEMBUF buffer;
    MakePacketDataFromItem(old.item, buffer);
    const std::span record(buffer.ptr(), buffer.size());
    const DBASEFILEINFO& info = old.info;
    const std::int64_t key = keyNumber(info.key);
    const std::string name = backupfs_nameOnReturn(info);
    const auto restored = itemStore().write([&](ITEMSTORE::SQL& sql) -> ITEMSTORE::DONE {
        // The id of the item that has this key now, or 0. It later decides between CHANGED and
        // ADDED.
        const int there = sql.find.with(key).row() ? static_cast<int>(sql.find.number(0)) : 0;
        sql.find.reset();
        if (!itemStore().keep(sql, there, false)) return {};
        // Another item has its id only when the store was replaced since; then it gets a new one. An item that is there
        // keeps its owner and mask: it may have been closed to others since.
        SQLSTATEMENT put = sql.on.prepare(R"(
            INSERT INTO items (id, class, key, name, flags, uid, gid, mask, version, record)
            VALUES (iif(EXISTS (SELECT * FROM items WHERE id = ?1), NULL, ?1), ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10)
            ON CONFLICT (key) DO UPDATE SET class = ?2, name = ?4, flags = ?5, version = ?9, record = ?10
            RETURNING id)");
        const OWNERSHIP& owner = *info.ownership;
        // The old content gets a new version, so it counts as the latest change and not as a
        // return to an earlier number.
        put.with(info.id, info.storage_class, key, name, info.flags, owner.uid, owner.gid, owner.mask,
                 itemStore().nextVersion(), record);
        const int id = put.row() ? static_cast<int>(put.number(0)) : 0;
        put.reset();
        return itemStore().done(sql, id, there ? ITEMSTORE::CHANGED : ITEMSTORE::ADDED);
    });
    return restored ? 0 : -1;
}

}  // namespace

void copyStoreAtOnce()
{
    std::error_code error;
    SQLCONNECTION connection;
    // Goes on with backups off when there is a copy already: left behind, it would grow old and
    // could still take the place of a damaged store.
    if ((itemStore().backup || fs::exists(latest_store_copy, error)) && open(connection))
        copyStore(connection, latest_store_copy);
}

void KXDBFlushCache()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    // PASSIVE moves what it can from the log into the main file without waiting for readers or
    // writers.
    sqlite3_wal_checkpoint_v2(connection.get(), nullptr, SQLITE_CHECKPOINT_PASSIVE, nullptr, nullptr);
    std::error_code error;  // a missing file has the earliest time
    const std::string store = itemStore().path();
    const auto changed = std::max(fs::last_write_time(store, error), fs::last_write_time(store + "-wal", error));
    // Equal times count as changed, because a write may fall into the same tick of the clock.
    // Without a copy its time is the earliest, and one is made.
    if (changed >= fs::last_write_time(latest_store_copy, error)) copyStore(connection, latest_store_copy);
    const auto last = fs::last_write_time(store_copy, error);
    // A missing daily copy sets `error` and is made at once. Trimming comes after it, so that copy
    // still has the versions that are about to go.
    if (!error && last + std::chrono::hours(24) > fs::file_time_type::clock::now()) return;
    copyStore(connection, store_copy);
    if (itemStore().trim) backupfs_trim();
}

// Consulted by copyStoreAtOnce; KXDBFlushCache copies either way.
void backupfs_setEnabled(bool on) { itemStore().backup = on; }

// Governs the daily trimming in KXDBFlushCache; a direct call of backupfs_trim trims regardless.
void backupfs_setTrimEnabled(bool on) { itemStore().trim = on; }

// Place 1 is the newest version, and `next` is the one that replaced a row. Stored items keep 100
// old versions and whatever was in force within 7 days. For an item that is gone with versions
// from days 0, 10 and a deletion on day 20, day 25 removes the first, as it was replaced before
// day 18. The deletion stays for 90 days, and a last version without that mark stays for good.
void backupfs_trim()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    // A version was in force until the next one came; a deleted item's last one has the time of its deletion.
    connection
        .prepare(R"(
        DELETE FROM versions WHERE (key, version) IN (SELECT key, version FROM (
            SELECT key, version, deleted, row_number() OVER newest AS place, lag(version) OVER newest AS next,
                   (SELECT version FROM items WHERE items.key = versions.key) AS current
            FROM versions WHERE version IS NOT current WINDOW newest AS (PARTITION BY key ORDER BY version DESC))
        WHERE CASE WHEN current IS NOT NULL THEN place > 100 AND coalesce(next, current) < ?1
                   WHEN place > 1 THEN next < ?1
                   ELSE deleted AND version < ?2 END))")
        .with(now() - 7 * day, now() - 90 * day)
        .run();
    // `until` is when a newer copy replaced this one. For the newest it is its own version if
    // deleted and otherwise NULL, which compares as not true, so the copy of a profile in use
    // stays. RETURNING names the files to remove along with the rows.
    SQLSTATEMENT profiles = connection.prepare(R"(
        DELETE FROM profiles WHERE (path, version) IN (SELECT path, version FROM (
            SELECT path, version, lag(version, 1, iif(deleted, version, NULL)) OVER (PARTITION BY path ORDER BY version DESC) AS until FROM profiles)
        WHERE until < ?) RETURNING file)");
    std::error_code error;
    for (profiles.with(now() - 90 * day); profiles.row();)
        fs::remove(std::string(icc_copies) + "/" + profiles.text(0), error);
}

void backupfs_fsck()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    if (const std::string problem = checkDatabase(connection, "integrity_check"); !problem.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "The item store is damaged: %s", problem.c_str());
        // REINDEX rebuilds indexes from their tables, so it helps only when the tables are sound;
        // the second check tells.
        if (connection.run("REINDEX") == SQLITE_OK && checkDatabase(connection, "integrity_check").empty())
            KXLOG(LOG_LEVEL_SERVER, "The indexes of the item store were made again");
    }

    SQLSTATEMENT versions = connection.prepare("SELECT key, version, class, name, record FROM versions");
    SQLSTATEMENT remove = connection.prepare("DELETE FROM versions WHERE key = ? AND version = ?");
    // When the one goes that tells of a deletion, the older ones do.
    SQLSTATEMENT bury = connection.prepare(
        "UPDATE versions SET deleted = 1 WHERE key = ?1 AND version < ?2 AND (SELECT deleted FROM versions WHERE key = ?1 AND version = ?2)");
    // Collected first and removed after the loop: whether a running SELECT still meets rows
    // changed beneath it is undefined in SQLite.
    std::vector<std::pair<std::int64_t, std::int64_t>> damaged;
    while (versions.row()) {
        if (MakeItemFromPacketData(static_cast<unsigned>(versions.number(2)), versions.bytes(4))) continue;
        KXLOG(LOG_LEVEL_WARNING, "Removing a damaged backup of %s", versions.text(3).c_str());
        damaged.emplace_back(versions.number(0), versions.number(1));
    }
    for (const auto& [key, version] : damaged) {
        // Must precede the removal, since it reads the deletion mark of the very row that goes.
        // Without it the next older version would be the last one, and backupfs_getLostDBItems
        // would list a deleted item as lost.
        bury.with(key, version).run();
        remove.with(key, version).run();
    }

    SQLSTATEMENT profiles = connection.prepare("SELECT path, file FROM profiles");
    std::vector<std::string> lost;
    while (profiles.row()) {
        if (isWholeICCProfile(std::string(icc_copies) + "/" + profiles.text(1))) continue;
        KXLOG(LOG_LEVEL_WARNING, "The backup of ICC profile %s is missing or damaged", profiles.text(0).c_str());
        lost.push_back(profiles.text(1));
    }
    // Just the row goes, so that neither a restore nor saveProfile takes this file for the newest
    // copy any longer.
    for (const std::string& file : lost) connection.prepare("DELETE FROM profiles WHERE file = ?").with(file).run();
}

// Oldest first, without the version that is in force. Records are not decoded here, so a listed
// version can still turn out unreadable in backupfs_getDBItem.
std::vector<DBASEFILEINFO> backupfs_getDBItemVersions(KXKEY_ELEMENT key, unsigned storage_class)
{
    std::vector<DBASEFILEINFO> found;
    SQLCONNECTION connection;
    if (!open(connection)) return found;
    const std::string text = std::string("SELECT id, class, key, name, flags, uid, gid, mask, version FROM ") +
                             old_versions + " WHERE key = ? AND class = ? ORDER BY version";
    SQLSTATEMENT versions = connection.prepare(text.c_str());
    for (versions.with(keyNumber(key), storage_class); versions.row();) found.push_back(storedInfo(versions));
    return found;
}

// Items that vanished without being deleted: no row in `items` has their key, and their newest
// version has no deletion mark.
std::vector<DBASEFILEINFO> backupfs_getLostDBItems()
{
    std::vector<DBASEFILEINFO> lost;
    SQLCONNECTION connection;
    if (!open(connection)) return lost;
    // Beside max() SQLite takes the other columns from the row that has it.
    SQLSTATEMENT last =
        connection.prepare("SELECT id, class, key, name, flags, uid, gid, mask, max(version), deleted FROM versions "
                           "WHERE key NOT IN (SELECT key FROM items) GROUP BY key");
    while (last.row())
        if (!last.number(9)) lost.push_back(storedInfo(last));
    return lost;
}

std::optional<PACKETITEM> backupfs_getDBItem(KXKEY_ELEMENT key, unsigned storage_class, std::uint64_t version)
{
    SQLCONNECTION connection;
    if (!open(connection)) return std::nullopt;
    std::optional<VERSION> found = findVersion(connection, old_versions, key, storage_class, version);
    return found ? std::optional(std::move(found->item)) : std::nullopt;
}

std::string backupfs_nameOnReturn(const DBASEFILEINFO& version)
{
    std::string name = version.name;
    if (KXDBFindIdFromKey(version.key, 0, &name)) return name;
    // Another item may have taken the name: "Map" then becomes "Map (restored)", and with that
    // taken too, "Map (restored) (restored)".
    if (version.storage_class != TYPE_PRODUCTINFO)  // the list of nodes is found by its name
        while (KXDBFindIdFromName(version.storage_class, name)) name += " (restored)";
    return name;
}

int backupfs_restoreDBItemAll(KXKEY_ELEMENT key, unsigned storage_class, std::uint64_t version)
{
    SQLCONNECTION connection;
    if (!open(connection)) return -1;
    // A named version, or an item that can still be read: the source is an old version, and 0
    // means the newest before the present one. Otherwise the item is gone or unreadable, and the
    // latest state that can be read is wanted.
    if (version != 0 || KXPeekDBItemUsingKey(key, storage_class)) {
        std::optional<VERSION> chosen = findVersion(connection, old_versions, key, storage_class, version);
        if (!chosen) return -1;
        // A removed item may have been closed to others after that version, too.
        if (const auto newest = findVersion(connection, old_versions, key, storage_class, 0))
            chosen->info.ownership = newest->info.ownership;
        return restore(*chosen);
    }
    // Searches the whole table and not `old_versions`: when the stored record is unreadable, its
    // twin with the same version is the best replacement.
    std::optional<VERSION> old = findVersion(connection, "versions", key, storage_class, 0);
    std::optional<VERSION> copied = findInDailyCopy(key, storage_class);
    // The daily copy wins only with a higher version; when both are equal the store's own table is
    // used.
    if (copied && (!old || copied->info.version > old->info.version)) old = std::move(copied);
    if (!old) return -1;
    return KXDBFileExists(key, storage_class) ? KXPutDBFileUsingKey(key, old->item) : restore(*old);
}

void backupfs_backupICCProfiles()
{
    SQLCONNECTION connection;
    if (!open(connection)) return;
    std::error_code error;
    fs::recursive_directory_iterator entry(icc_directory, fs::directory_options::skip_permission_denied, error);
    // Errors end the walk or skip the entry instead of throwing. Passing false also takes the
    // deletion mark from profiles that are back.
    for (; entry != fs::end(entry); entry.increment(error))
        if (entry->is_regular_file(error)) saveProfile(connection, belowIcc(entry->path()), false);
}

// For a deletion call it while the profile still exists: saveProfile reads the file and does
// nothing when it finds no whole profile.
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
    // The deletion mark is not asked about, so a deleted profile comes back as well.
    SQLSTATEMENT newest = connection.prepare("SELECT file FROM profiles WHERE path = ? ORDER BY version DESC LIMIT 1");
    if (!newest.with(below).row()) return -1;
    const std::string to = std::string(icc_directory) + "/" + below;
    std::error_code error;
    fs::create_directories(fs::path(to).parent_path(), error);
    const std::string copy = std::string(icc_copies) + "/" + newest.text(0);
    // What is there now is set aside before it is overwritten. It gets no row in `profiles`, so it
    // never counts as a version.
    if (fs::exists(to, error))
        KX_CopyFile(to, std::string(icc_copies) + "/" + fs::path(to).filename().string() + ".damaged");
    return KX_CopyFile(copy, to);
}

bool isWholeICCProfile(const std::string& path)
{
    // The header begins with the profile's size and has its signature at byte 36.
    unsigned char header[128];
    std::error_code error;
    const std::uintmax_t size = fs::file_size(path, error);
    const KXFILE file = error ? nullptr : KX_fopen(path, "rb");
    // A file shorter than the 128 bytes of the header fails here.
    if (!file || std::fread(header, sizeof header, 1, file.get()) != 1) return false;
    // The size is stored with the highest byte first: 0, 0, 12, 72 is 12 * 256 + 72 = 3144. A file
    // cut short has fewer bytes than stated and is refused; extra bytes at the end are accepted.
    const std::uint32_t stated = std::uint32_t{header[0]} << 24 | header[1] << 16 | header[2] << 8 | header[3];
    return stated <= size && std::memcmp(header + 36, "acsp", 4) == 0;
}
