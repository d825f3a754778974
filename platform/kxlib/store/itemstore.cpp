/*
 * Keeps items as rows of an SQLite database and answers reads from an index of all rows in memory,
 * which also caches decoded records. Opening takes the header's lock, checks or makes the
 * database, falls back on a copy if an owner finds it damaged, and loads the index. Reads go
 * through refresh, which notices other programs' writes, and fetch, which decodes a record.
 * Changes run as prepared statements that yield a DONE; follow brings the index in line with it
 * and tell calls the listener. Where both locks are needed, database_ is taken before index_lock_.
 */
#include "kxlib/store/itemstore.h"

#include "kxlib/files/files.h"
#include "kxlib/files/membuf.h"
#include "kxlib/files/unique_fd.h"
#include "kxlib/items/input.h"
#include "kxlib/items/json.h"
#include "kxlib/items/server.h"
#include "kxlib/log/log.h"
#include "kxlib/system/random.h"
#include "kxlib/system/text.h"

#include <QFile>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <algorithm>
#include <chrono>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <map>
#include <sys/file.h>
#include <unistd.h>

namespace {

constexpr int format = 1;                                   // of the header and of the tables
constexpr std::size_t cache_limit = std::size_t{32} << 20;  // bytes as stored; records take more
constexpr std::int64_t look_interval = 100'000'000;         // nanoseconds

constexpr const char* tables = R"(
CREATE TABLE items (
  id      INTEGER PRIMARY KEY AUTOINCREMENT,     -- never used twice
  class   INTEGER NOT NULL,
  key     INTEGER NOT NULL UNIQUE,               -- high half * 2^32 + low half, as a signed number
  name    TEXT    NOT NULL,
  flags   INTEGER NOT NULL DEFAULT 0,            -- DBFILE_
  uid     INTEGER NOT NULL DEFAULT 0,
  gid     INTEGER NOT NULL DEFAULT 0,
  mask    INTEGER NOT NULL DEFAULT 508,          -- 0774
  uses    INTEGER NOT NULL DEFAULT 1,
  version INTEGER NOT NULL,                      -- microseconds since 1970, always above the last one given
  record  BLOB    NOT NULL                       -- binary form; list classes: the vector
) STRICT;
CREATE INDEX items_class ON items (class, id);
CREATE TABLE versions (                          -- rolling backup: what each row holds, and held before it changed or went
  key INTEGER NOT NULL, version INTEGER NOT NULL, id INTEGER NOT NULL, class INTEGER NOT NULL, name TEXT NOT NULL,
  flags INTEGER NOT NULL, uid INTEGER NOT NULL, gid INTEGER NOT NULL, mask INTEGER NOT NULL,
  deleted INTEGER NOT NULL, record BLOB NOT NULL, PRIMARY KEY (key, version)
) STRICT, WITHOUT ROWID;
CREATE TABLE profiles (                          -- ICC profiles: path below lib/icc, file name in lib/backups/icc
  path TEXT NOT NULL, version INTEGER NOT NULL, file TEXT NOT NULL, deleted INTEGER NOT NULL, PRIMARY KEY (path, version)
) STRICT, WITHOUT ROWID;
PRAGMA user_version = 1;
)";

std::int64_t steadyNow() { return std::chrono::steady_clock::now().time_since_epoch().count(); }

// The form in which a record is stored. As replace compares these bytes, an item that encodes
// alike counts as unchanged.
std::vector<std::uint8_t> bytesOf(const PACKETITEM& item)
{
    KXMEMBUF bytes;
    MakePacketDataFromItem(item, bytes);
    return {bytes.ptr(), bytes.ptr() + bytes.size()};
}

// Polling notes its time every minute; that is no change worth a version.
template <unsigned Class> bool samePolled(const PACKETITEM& stored, const PACKETITEM& item)
{
    // The copy of the stored item gets the new poll time, so that any difference still left lies
    // in another field.
    auto before = *stored.get<Class>();
    before.last_poll = item.get<Class>()->last_poll;
    return before == *item.get<Class>();
}
// A stored record that cannot be decoded gives false, so that its replacement is treated as a real
// change.
bool onlyPollTime(std::span<const std::uint8_t> stored, const PACKETITEM& item)
{
    if (item.type() != TYPE_INPUTFILTER && item.type() != TYPE_BOOKFILTER) return false;
    const auto before = MakeItemFromPacketData(item.type(), stored);
    return before && (item.type() == TYPE_INPUTFILTER ? samePolled<TYPE_INPUTFILTER>(*before, item)
                                                      : samePolled<TYPE_BOOKFILTER>(*before, item));
}

// "<base>.dbh", locked while a store is opened: one program at a time makes or repairs it.
class HEADER {
public:
    // The lock lasts as long as the object, because closing the descriptor releases it. Whoever
    // needs the store to hold still must keep the HEADER until done.
    explicit HEADER(const std::string& path) : file_(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0660))
    {
        if (!file_) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot open %s: %s", path.c_str(), std::strerror(errno));
            return;
        }
        // Waits for the other program for as long as it takes; a signal that interrupts the wait
        // only starts it again.
        while (::flock(file_.get(), LOCK_EX) != 0 && errno == EINTR) {}
        char text[64] = {};
        int number = 0;
        // One byte less than the buffer is read, so the text stays terminated for sscanf. "kxdb 1
        // ..." gives 1 and is usable with format 1; "kxdb 2 ..." is refused.
        if (::pread(file_.get(), text, sizeof text - 1, 0) > 0 && std::sscanf(text, "kxdb %d", &number) == 1) {
            usable_ = number <= format;
            if (!usable_) KXLOG(LOG_LEVEL_ERROR, "%s was made by a newer version", path.c_str());
            return;
        }
        // An empty file, or one without a readable number, gets a new header. A write that fails
        // is logged but doesn't stop the opening.
        usable_ = true;
        const std::string line = "kxdb " + std::to_string(format) + " " + KXHex64(KX_random64()) + "\n";
        if (::ftruncate(file_.get(), 0) != 0 ||
            ::pwrite(file_.get(), line.data(), line.size(), 0) != static_cast<ssize_t>(line.size()))
            KXLOG(LOG_LEVEL_ERROR, "Error writing to %s: %s", path.c_str(), std::strerror(errno));
    }
    bool usable() const { return usable_; }

private:
    const UniqueFd file_;
    bool usable_ = false;
};

}  // namespace

ITEMSTORE& itemStore()
{
    static ITEMSTORE* const store = new ITEMSTORE;  // never destroyed: threads may read until the process is gone
    return *store;
}

// Empty means sound. Otherwise it is the first problem found, as the (1) ends the check there, or
// the connection's error if no row came at all.
std::string checkDatabase(SQLCONNECTION& connection, const char* check)
{
    SQLSTATEMENT statement = connection.prepare((std::string("PRAGMA ") + check + "(1)").c_str());
    const std::string found = statement.row() ? statement.text(0) : connection.error();
    return found == "ok" ? "" : found;
}

// The columns must come in the order of the SELECT in load and of the statement "one": id, class,
// key, name, flags, uid, gid, mask, version.
DBASEFILEINFO storedInfo(const SQLSTATEMENT& row)
{
    // Taken as unsigned before it is split, so that the shift brings in no sign bits. The number
    // 21474836487, which is 5 * 2^32 + 7, gives the halves 7 and 5.
    const auto key = static_cast<std::uint64_t>(row.number(2));
    return {
        .ownership = OWNERSHIP{static_cast<int>(row.number(5)), static_cast<int>(row.number(6)),
                               static_cast<unsigned>(row.number(7))},
        .storage_class = static_cast<unsigned>(row.number(1)),
        .flags = static_cast<unsigned>(row.number(4)),
        .id = static_cast<int>(row.number(0)),
        .name = row.text(3),
        .key = {static_cast<unsigned>(key), static_cast<unsigned>(key >> 32)},
        .version = static_cast<std::uint64_t>(row.number(8)),
    };
}

// Draws again until the key counts as set, since an unset one stands for no item and is never
// found in the index.
KXKEY_ELEMENT newKey()
{
    KXKEY_ELEMENT key;
    while (!key.isSet()) key = {KX_random32(), KX_random32()};
    return key;
}

std::vector<DEFAULTITEM> defaultItems()
{
    constexpr const char* path = "lib/defaults/items.json";
    QFile file(path);
    QJsonParseError damage;
    const QJsonDocument document =
        file.open(QIODevice::ReadOnly) ? QJsonDocument::fromJson(file.readAll(), &damage) : QJsonDocument();
    // A file that cannot be opened leaves an empty document, so both kinds of failure end here.
    // The list is then empty, and a new store is made without default items.
    if (!document.isArray()) {
        KXLOG(LOG_LEVEL_WARNING, "Cannot read %s: %s", path,
              file.isOpen() ? damage.errorString().toUtf8().data() : std::strerror(errno));
        return {};
    }
    // They name each other in any order.
    std::map<std::pair<unsigned, std::string>, KXKEY_ELEMENT> keys;
    const auto place = [](const QJsonValue& entry) {
        return std::pair(storageclassNamed(entry["class"].toString().toStdString()),
                         entry["name"].toString().toStdString());
    };
    const QJsonArray list = document.array();
    // All keys are given out before any item is read, so an item can refer to one further down.
    // Class and name must be unique together: equal entries would share a key, which the table
    // accepts once.
    for (const QJsonValue& entry : list) keys[place(entry)] = newKey();

    std::vector<DEFAULTITEM> items;
    for (const QJsonValue& entry : list) {
        const auto [storage_class, name] = place(entry);
        std::string error;
        // Turns a reference by class and name into the key made above. A name that isn't in the
        // list becomes an unset key.
        auto item = fromJson(storage_class, entry["item"], error, [&](unsigned of, const std::string& other) {
            const auto found = keys.find({of, other});
            return found == keys.end() ? KXKEY_ELEMENT{} : found->second;
        });
        // An item that cannot be read is left out and the others still count.
        if (item) items.push_back({keys[{storage_class, name}], name, std::move(*item)});
        else KXLOG(LOG_LEVEL_ERROR, "%s, item \"%s\": %s", path, name.c_str(), error.c_str());
    }
    return items;
}

// ---- What is known of the rows

const ITEMSTORE::ROW* ITEMSTORE::INDEX::row(int id, unsigned storage_class) const
{
    // Class 0 matches every class. The pointer leads into the map, so it holds only until that row
    // is erased or the index is replaced.
    const auto found = rows.find(id);
    return found == rows.end() || (storage_class && found->second.info.storage_class != storage_class) ? nullptr
                                                                                                       : &found->second;
}

const ITEMSTORE::ROW* ITEMSTORE::INDEX::row(KXKEY_ELEMENT key, unsigned storage_class) const
{
    // An unset key is turned away before the search. The key leads to the id, and the other
    // overload then checks the class.
    const auto found = key.isSet() ? keys.find(keyNumber(key)) : keys.end();
    return found == keys.end() ? nullptr : row(found->second, storage_class);
}

// Adds a row or replaces the one with the same id. The three containers have to agree: rows by id,
// ids by key, and a sorted list of ids for each class.
void ITEMSTORE::INDEX::insert(ROW row)
{
    const int id = row.info.id;
    // a repair
    if (const ROW* const before = this->row(id); before && before->info.storage_class != row.info.storage_class)
        erase(id);
    keys[keyNumber(row.info.key)] = id;
    std::vector<int>& ids = classes[row.info.storage_class];
    // Keeps the list sorted and free of duplicates: with 3 and 7 there, 5 goes between them, and a
    // second 7 adds nothing.
    const auto place = std::lower_bound(ids.begin(), ids.end(), id);
    if (place == ids.end() || *place != id) ids.insert(place, id);
    rows[id] = std::move(row);
}

// The row itself goes last, since its class and key tell where the other two entries are.
void ITEMSTORE::INDEX::erase(int id)
{
    const auto found = rows.find(id);
    if (found == rows.end()) return;
    std::erase(classes[found->second.info.storage_class], id);
    keys.erase(keyNumber(found->second.info.key));
    rows.erase(found);
}

// ---- Opening

ITEMSTORE::SQL::SQL(SQLCONNECTION& connection)
    : on(connection), begin(on.prepare("BEGIN IMMEDIATE")), commit(on.prepare("COMMIT")),
      data_version(on.prepare("PRAGMA data_version")),
      one(on.prepare("SELECT id, class, key, name, flags, uid, gid, mask, version FROM items WHERE id = ?")),
      find(on.prepare("SELECT id, class, uses FROM items WHERE key = ?")),
      record(on.prepare("SELECT class, version, record FROM items WHERE id = ?")),
      insert(on.prepare(
          "INSERT INTO items (class, key, name, uid, gid, mask, version, record) VALUES (?, ?, ?, ?, ?, ?, ?, ?) RETURNING id")),
      update(on.prepare("UPDATE items SET record = ?2, version = max(?3, version + 1) WHERE id = ?1")),
      // A version's record is written once, so a row that is damaged later doesn't pass that on.
      keep(on.prepare(
          "INSERT INTO versions SELECT key, iif(?2, ?3, version), id, class, name, flags, uid, gid, mask, ?2, record FROM items "
          "WHERE id = ?1 AND class NOT IN (3, 24, 86) "  // see isBackedUp
          "ON CONFLICT DO UPDATE SET name = excluded.name, flags = excluded.flags, uid = excluded.uid, gid = excluded.gid, mask = excluded.mask")),
      unkeep(on.prepare("DELETE FROM versions WHERE (key, version) IN (SELECT key, version FROM items WHERE id = ?)")),
      bury(on.prepare("UPDATE versions SET deleted = 1 WHERE key IN (SELECT key FROM items WHERE id = ?)")),
      remove(on.prepare("DELETE FROM items WHERE id = ?")),
      uses(on.prepare("UPDATE items SET uses = uses + ?2 WHERE id = ?1")),
      rename(on.prepare("UPDATE items SET name = ?2 WHERE id = ?1")),
      own(on.prepare("UPDATE items SET uid = ?2, gid = ?3, mask = ?4 WHERE id = ?1")),
      mark(on.prepare("UPDATE items SET flags = (flags & ~?3) | ?2 WHERE id = ?1"))
{
}

// Returns 0 with a loaded index, or -1 with the store closed. A store that was open before is
// closed in either case.
int ITEMSTORE::open(const std::string& base_path, KXDBMODE mode, KXDBCALLBACKS callbacks)
{
    close();
    const std::lock_guard lock(database_);
    header_ = base_path + ".dbh";
    // Held until open returns, so another program that opens this store waits until it has been
    // made, checked or replaced.
    const HEADER header(header_);
    if (!header.usable()) return -1;
    const std::string directory = base_path + ".dbd";
    std::error_code error;
    // True only if the directory was made just now; one that was there keeps its permissions. It
    // also tells a first start from a store that has lost its file.
    const bool is_new = std::filesystem::create_directories(directory, error);
    if (is_new) std::filesystem::permissions(directory, std::filesystem::perms(0770), error);
    path_ = directory + "/items.sqlite";
    mode_ = mode;
    callbacks_ = std::make_shared<const KXDBCALLBACKS>(std::move(callbacks));

    // A store whose file is gone or empty isn't a new one: the default items would soon replace the daily copy too.
    const bool copied = std::filesystem::exists(store_copy, error) || std::filesystem::exists(latest_store_copy, error);
    // With REFUSE an empty database counts as damaged, which leads an owner to the copies below
    // instead of to the default items.
    STATE state = openDatabase(!is_new && copied ? REFUSE : MAKE);
    // Only an owner may put another file in place. A reader that meets damage gets -1 and leaves
    // the files as they are.
    if (state == DAMAGED && mode == KXDB_OWNER) state = replaceDamaged();
    if (state == DAMAGED) KXLOG(LOG_LEVEL_ERROR, "The item store %s is damaged", path_.c_str());
    if (state != SOUND) {
        closeLocked();
        return -1;
    }
    if (mode == KXDB_OWNER) renewProduct();
    // Zero makes the next refresh look at once, and ends the rest that closeLocked had set.
    next_look_ = 0;
    return 0;
}

// An update of the installation can change it.
void ITEMSTORE::renewProduct()
{
    for (const DEFAULTITEM& product : defaultItems()) {
        if (product.item.type() != TYPE_OEMINFO) continue;
        const auto there = index_.classes.find(TYPE_OEMINFO);
        // The oldest row of the class is the one renewed. Zero means there is none, as ids start
        // at 1.
        const int known = there == index_.classes.end() || there->second.empty() ? 0 : there->second.front();
        transaction([&](SQL& sql) {
            // After an insert, replace finds equal bytes and merely returns the row's info. If the
            // insert fails, the id is 0, no row is found and the DONE comes back empty.
            const int id = known ? known : insert(sql, product.key, product.name, product.item);
            return replace(sql, id, product.item);
        });
    }
}

void ITEMSTORE::close()
{
    const std::lock_guard lock(database_);
    closeLocked();
}

// The caller holds database_. The furthest possible time keeps refresh from looking at a closed
// store, and the statements go before the connection they belong to.
void ITEMSTORE::closeLocked()
{
    next_look_ = INT64_MAX;
    sql_.reset();
    connection_.close();
    path_.clear();
    const std::unique_lock index(index_lock_);
    index_ = {};
    cached_ = 0;
}

// SOUND leaves the statements prepared and the index loaded. DAMAGED is for contents that a copy
// could replace; UNUSABLE is for what a copy wouldn't mend, such as a newer format or a file that
// cannot be opened. The caller holds database_.
ITEMSTORE::STATE ITEMSTORE::openDatabase(IFEMPTY if_empty)
{
    sql_.reset();
    const int opened = connection_.open(path_);
    // The low byte is SQLite's primary result code; extended codes add detail above it. 267, a
    // special case of corruption, gives 11, which is SQLITE_CORRUPT.
    if ((opened & 0xff) == SQLITE_CORRUPT || (opened & 0xff) == SQLITE_NOTADB) return DAMAGED;
    std::int64_t version = -1;
    if (opened == SQLITE_OK) {
        SQLSTATEMENT statement = connection_.prepare("PRAGMA user_version");
        if (statement.row()) version = statement.number(0);
    }
    if (version < 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s: %s", path_.c_str(), connection_.error());
        return UNUSABLE;
    }
    if (version > format) {
        KXLOG(LOG_LEVEL_ERROR, "%s was made by a newer version", path_.c_str());
        return UNUSABLE;
    }
    // The check reads through the whole database, so readers, which open it again after each
    // replacement, are spared it.
    if (version > 0 && mode_ == KXDB_OWNER && !checkDatabase(connection_, "quick_check").empty()) return DAMAGED;
    // SQLite reports version 0 for an empty file, since the number is set only together with the
    // tables.
    if (version == 0 && if_empty == REFUSE) return DAMAGED;
    if (version == 0 && make() != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot make %s: %s", path_.c_str(), connection_.error());
        return UNUSABLE;
    }
    sql_.emplace(connection_);
    // The index shows that the items can be read; the query without rows shows that the two backup
    // tables exist with it.
    return load() && connection_.run("SELECT * FROM versions, profiles LIMIT 0") == SQLITE_OK ? SOUND : DAMAGED;
}

// Tables, version number and default items go into one transaction, so the version stays 0 until
// everything is there.
int ITEMSTORE::make()
{
    // After a failure the connection is closed, which takes all back.
    if (connection_.run("BEGIN IMMEDIATE") != SQLITE_OK || connection_.run(tables) != SQLITE_OK) return -1;
    // A set of statements of its own: they can be prepared only now that the tables exist, and
    // sql_ is filled after make has succeeded.
    SQL sql(connection_);
    for (const DEFAULTITEM& item : defaultItems())
        if (const int id = insert(sql, item.key, item.name, item.item); !id || !keep(sql, id, false)) return -1;
    return connection_.run("COMMIT") == SQLITE_OK ? 0 : -1;
}

// The damaged files stay, for whoever wants to get more out of them.
bool ITEMSTORE::moveAside()
{
    // Statements and connection are closed first, so that nothing still works on the files while
    // they are renamed.
    sql_.reset();
    connection_.close();
    std::string aside;
    std::error_code error;
    // Starts from the present second and counts up to a free name: if the one ending in 1000 is
    // taken, 1001 is tried. Files from earlier damage are not overwritten.
    for (std::int64_t number = std::time(nullptr); aside.empty() || std::filesystem::exists(aside, error); ++number)
        aside = path_ + ".damaged-" + std::to_string(number);
    // Left behind, the log would be taken for that of the next database at this path. Either file
    // may be missing; the rename of the database sets the error anew.
    for (const char* companion : {"-wal", "-shm"}) std::filesystem::rename(path_ + companion, aside + companion, error);
    std::filesystem::rename(path_, aside, error);
    if (error)
        KXLOG(LOG_LEVEL_ERROR, "Cannot move the damaged item store %s: %s", path_.c_str(), error.message().c_str());
    else KXLOG(LOG_LEVEL_ERROR, "The item store is damaged. It was moved to %s", aside.c_str());
    return !error;
}

// Tries the latest copy, then the other one, and makes a new store only if neither serves. A copy
// that turns out damaged or empty is moved aside too, while any state other than DAMAGED ends the
// search.
ITEMSTORE::STATE ITEMSTORE::replaceDamaged()
{
    if (!moveAside()) return UNUSABLE;
    std::error_code error;
    for (const char* const copy : {latest_store_copy, store_copy}) {
        if (!std::filesystem::exists(copy, error) || KX_CopyFile(copy, path_) != 0) continue;
        const STATE state = openDatabase(REFUSE);
        if (state == SOUND) KXLOG(LOG_LEVEL_ERROR, "The item store was restored from its copy %s", copy);
        if (state != DAMAGED || !moveAside()) return state;
    }
    KXLOG(LOG_LEVEL_ERROR, "There is no copy of the item store. A new one is made");
    return openDatabase(MAKE);
}

bool ITEMSTORE::load()
{
    // Read before the rows: a write that slips in between makes the next look load once more. Read
    // afterwards, the number could cover a change that the index lacks.
    const std::int64_t data_version = sql_->data_version.with().row() ? sql_->data_version.number(0) : 0;
    sql_->data_version.reset();
    INDEX index;
    std::size_t cached = 0;
    SQLSTATEMENT all =
        connection_.prepare("SELECT id, class, key, name, flags, uid, gid, mask, version FROM items ORDER BY id");
    int result;
    while ((result = all.step()) == SQLITE_ROW) {
        ROW row{.info = storedInfo(all)};
        // Versions given from here on must lie above every stored one, even if the clock runs
        // behind.
        last_version_ = std::max(last_version_, static_cast<std::int64_t>(row.info.version));
        // An equal version means an equal record, so the decoded item is carried over and only
        // changed rows need reading again.
        if (const ROW* const before = index_.row(row.info.id); before && before->info.version == row.info.version) {
            row.item = before->item;
            row.size = before->size;
            cached += row.size;
        }
        index.insert(std::move(row));
    }
    // Ending in any other way means that rows are missing, so the old index stays in place.
    if (result != SQLITE_DONE) return false;
    seen_ = data_version;
    // The new index was built without this lock, so readers wait just for the swap. The old one is
    // freed after the lock is released.
    const std::unique_lock lock(index_lock_);
    std::swap(index_, index);
    cached_ = cached;
    return true;
}

void ITEMSTORE::refresh()
{
    // Zero means look now, INT64_MAX means closed, and anything else is the time of the next look.
    // It is only a hint read without a lock; the state is checked again below.
    const std::int64_t next = next_look_.load(std::memory_order_relaxed);
    if (next != 0 && steadyNow() < next) return;
    // An owner is alone as a rule, and another thread of it may be writing: the next read will do.
    std::unique_lock lock(database_, std::defer_lock);
    // With zero the caller needs the present state and waits for the lock. Otherwise a busy store
    // is left for a later read.
    if (next == 0) lock.lock();
    else if (!lock.try_lock()) return;
    // The store may have been closed while this thread waited.
    if (path_.empty()) return;
    // An owner looks at most every tenth of a second. A reader gets zero and so looks at every
    // call.
    next_look_ = mode_ == KXDB_OWNER ? steadyNow() + look_interval : 0;

    int moved = 0;  // a restore or a repair has put another file in its place
    if (sql_ && mode_ == KXDB_READER) sqlite3_file_control(connection_.get(), "main", SQLITE_FCNTL_HAS_MOVED, &moved);
    if (!sql_ || moved) {
        const HEADER header(header_);  // waits until that one is complete
        // If it cannot be opened, the empty sql_ makes a later refresh try again.
        if (!header.usable() || openDatabase(REFUSE) != SOUND) sql_.reset();
        return;
    }
    // SQLite changes this number when another connection commits, not for this connection's own
    // writes, so those cause no reload.
    const bool changed = sql_->data_version.with().row() && sql_->data_version.number(0) != seen_;
    sql_->data_version.reset();
    if (changed) load();
}

// ---- Reading

std::shared_ptr<const PACKETITEM> ITEMSTORE::fetch(int id)
{
    // The prepared statements are shared by all threads, so one record is read at a time.
    const std::lock_guard lock(database_);
    {
        const std::shared_lock index_lock(index_lock_);
        const ROW* const row = index_.row(id);
        if (row && row->item) return row->item;  // another thread has read it meanwhile: a large record is there once
    }
    if (!sql_ || !sql_->record.with(id).row()) return nullptr;
    const auto storage_class = static_cast<unsigned>(sql_->record.number(0));
    const auto version = static_cast<std::uint64_t>(sql_->record.number(1));
    const auto record = sql_->record.bytes(2);
    const std::size_t size = record.size();
    // Decoded before the reset, because SQLite's column data lasts only until then.
    auto read = MakeItemFromPacketData(storage_class, record);
    sql_->record.reset();
    if (!read) return nullptr;
    const auto item = std::make_shared<const PACKETITEM>(std::move(*read));
    const std::unique_lock index_lock(index_lock_);
    const auto row = index_.rows.find(id);
    // Another program may have written since the last refresh. The caller gets the newer item, but
    // it isn't cached beside the older info; the version tells.
    if (row != index_.rows.end() && row->second.info.version == version) remember(row->second, item, size);
    return item;
}

// The caller holds index_lock_ for writing. Beyond the limit all items are dropped at once instead
// of the oldest: with 33000000 bytes cached, 1000000 more pass 33554432, and only the new item
// remains. Items still in use live on through their shared pointers.
void ITEMSTORE::remember(ROW& row, std::shared_ptr<const PACKETITEM> item, std::size_t size)
{
    if (cached_ + size > cache_limit) {
        for (auto& [id, other] : index_.rows) other.item = nullptr;
        cached_ = 0;
    }
    // An item that was there gives back its size: 100 cached, with 40 replaced by 10, makes 70.
    // The unsigned difference may wrap, but the sum comes out right.
    cached_ += size - (row.item ? row.size : 0);
    row.item = std::move(item);
    row.size = size;
}

std::string ITEMSTORE::path() const
{
    const std::lock_guard lock(database_);
    return path_;
}

// ---- Writing

std::int64_t ITEMSTORE::nextVersion()
{
    // The clock gives the version unless it has fallen behind: after 1000, a clock at 900 gives
    // 1001, and one at 5000 gives 5000.
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return last_version_ =
               std::max(last_version_ + 1,
                        static_cast<std::int64_t>(std::chrono::duration_cast<std::chrono::microseconds>(now).count()));
}

// Copies the row as it is now into the versions, so it must run before the row is changed or
// removed. A plain copy takes the row's own version and needs no number; a deletion gets a new
// one. With the backup off it succeeds without doing anything.
bool ITEMSTORE::keep(SQL& sql, int id, bool deleted)
{
    return !backup || sql.keep.with(id, deleted, deleted ? nextVersion() : 0).run() == SQLITE_DONE;
}

// An empty DONE means that the row is missing, has another class or couldn't be written.
ITEMSTORE::DONE ITEMSTORE::replace(SQL& sql, int id, const PACKETITEM& item)
{
    const std::vector<std::uint8_t> bytes = bytesOf(item);
    bool there = sql.record.with(id).row() && sql.record.number(0) == item.type(), same = false, polled = false;
    if (there) {
        const auto stored = sql.record.bytes(2);
        same = std::ranges::equal(stored, bytes);
        polled = !same && onlyPollTime(stored, item);
    }
    sql.record.reset();
    if (!there) return {};
    // Nothing is written and the version stays, so no backup is made either, yet the result is
    // still CHANGED.
    if (same) return done(sql, id, CHANGED);
    // The old contents are kept before the update overwrites them. If only the poll time differs,
    // the present version is taken out of the backup instead, so polling doesn't pile up versions.
    const bool ready = polled ? sql.unkeep.with(id).run() == SQLITE_DONE : keep(sql, id, false);
    // The statement takes the larger of this number and the row's version plus one, as another
    // program may have given the row a higher one.
    return ready ? run(sql, sql.update.with(id, bytes, nextVersion()), id, CHANGED) : DONE{};
}

// Returns the new id, or 0 if the row was refused, for instance because its key is taken.
int ITEMSTORE::insert(SQL& sql, KXKEY_ELEMENT key, const std::string& name, const PACKETITEM& item,
                      const OWNERSHIP& owner)
{
    const std::vector<std::uint8_t> bytes = bytesOf(item);
    const bool good =
        sql.insert.with(item.type(), keyNumber(key), name, owner.uid, owner.gid, owner.mask, nextVersion(), bytes)
            .row();
    const int id = good ? static_cast<int>(sql.insert.number(0)) : 0;
    // The statement stands at its returned row and counts as a running write until it is reset;
    // SQLite would refuse a COMMIT before that.
    sql.insert.reset();
    return id;
}

// Reads the row back after the change, so that the index gets what the database really holds,
// including a version worked out there.
ITEMSTORE::DONE ITEMSTORE::done(SQL& sql, int id, EVENT event)
{
    DONE done{.event = event};
    if (id && sql.one.with(id).row()) done.info = storedInfo(sql.one);
    sql.one.reset();
    return done;
}

ITEMSTORE::DONE ITEMSTORE::run(SQL& sql, SQLSTATEMENT& change, int id, EVENT event)
{
    return change.run() == SQLITE_DONE ? done(sql, id, event) : DONE{};
}

ITEMSTORE::DONE ITEMSTORE::remove(SQL& sql, int id)
{
    // Read first, since the info for the index and the listeners is gone with the row.
    DONE gone = done(sql, id, REMOVED);
    // Its last version tells that it wasn't lost, also while no new versions are kept.
    const bool noted = backup ? sql.unkeep.with(id).run() == SQLITE_DONE && keep(sql, id, true)
                              : sql.bury.with(id).run() == SQLITE_DONE;
    // The notes above select by the row in items, so it is deleted last.
    return noted && sql.remove.with(id).run() == SQLITE_DONE ? gone : DONE{};
}

void ITEMSTORE::follow(const DONE& done)
{
    const std::unique_lock lock(index_lock_);
    // A rename, a new owner or a mark leaves the version alone, so the decoded item stays. With a
    // new version or a removal it is dropped and its size taken off the cache.
    ROW row{.info = done.info};
    if (const auto before = index_.rows.find(done.info.id); before != index_.rows.end() && before->second.item) {
        if (before->second.info.version == done.info.version && done.event != REMOVED) {
            row.item = before->second.item;
            row.size = before->second.size;
        } else {
            cached_ -= before->second.size;
        }
    }
    if (done.event == REMOVED) index_.erase(done.info.id);
    else index_.insert(std::move(row));
}

void ITEMSTORE::skipIds(int highest)
{
    constexpr int most = 1 << 30;  // a higher one comes from damaged data, and would use up the ids
    const std::lock_guard lock(database_);
    if (!sql_ || highest > most) return;
    // Raises the counter behind AUTOINCREMENT and never lowers it: at 40, a highest id of 57 makes
    // the next one 58, while 30 changes nothing.
    connection_.prepare("UPDATE sqlite_sequence SET seq = ?1 WHERE name = 'items' AND seq < ?1").with(highest).run();
}

static thread_local std::uint64_t own_last_write = 0;  // by its number in the log; 0: it is on the disk

// Each thread remembers just its latest write, which replaces the number of an earlier one.
void ITEMSTORE::noteWrite() { own_last_write = log_.wrote(); }

int ITEMSTORE::syncOwnWrites()
{
    if (own_last_write == 0) return 0;
    const std::string store = path();
    // The number is cleared before the outcome is known, so a failure is reported once and a
    // further call without new writes returns 0.
    if (log_.sync(store, std::exchange(own_last_write, 0))) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot write the item store %s: %s", store.c_str(), std::strerror(errno));
    return -1;
}

void ITEMSTORE::tell(const DONE& done, const KXDBCALLBACKS& callbacks)
{
    // The positions must match the values of EVENT. The first one has no listener, so that event
    // passes in silence.
    const std::function<void(int, unsigned)>* const listeners[] = {nullptr, &callbacks.added, &callbacks.changed,
                                                                   &callbacks.removed, &callbacks.renamed};
    const auto* const listener = listeners[done.event];
    // A callback may have been left empty, and calling an empty std::function would throw.
    if (listener && *listener) (*listener)(done.info.id, done.info.storage_class);
}
