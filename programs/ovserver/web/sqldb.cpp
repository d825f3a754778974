/*
 * Keeps tables in SQLite files and writes to them even when a file can't be used for a while. An
 * SqlDB holds its file's mutex for its whole life; open() makes or upgrades the table, and
 * change() wraps steps in one transaction. writeHistory() runs its steps at once through run() or
 * puts them in a queue that writeKeptHistory() works off later. The codes that open() and change()
 * leave in failure_ decide whether a write is dropped, repeated on a new file or kept.
 */
#include "programs/ovserver/web/sqldb.h"

#include "kxlib/files/membuf.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <QByteArray>
#include <QString>
#include <algorithm>
#include <ctime>
#include <deque>
#include <filesystem>
#include <map>
#include <set>

namespace fs = std::filesystem;

namespace {

// The inner mutex guards the lookup alone. A std::map doesn't move its entries, so the reference
// stays good while other files are added, and the caller can lock it after this function has let
// go of the map.
std::mutex& mutexOf(const std::string& file)
{
    static std::mutex mutex;
    static std::map<std::string, std::mutex> mutexes;
    const std::lock_guard lock(mutex);
    return mutexes[file];
}

std::string joined(std::span<const std::string> parts)
{
    std::string all;
    for (const std::string& part : parts) all += (all.empty() ? "" : ",") + part;
    return all;
}

std::string definitions(std::span<const SQLCOLUMN> columns)
{
    std::vector<std::string> parts;
    for (const SQLCOLUMN& column : columns) parts.push_back(std::string(column.name) + ' ' + column.type);
    return joined(parts);
}

constexpr SQLCOLUMN version_columns[] = {{"id", "INTEGER PRIMARY KEY NOT NULL"},
                                         {"table_name", "TEXT NOT NULL"},
                                         {"version", "REAL NOT NULL"},
                                         {"flags", "INTEGER NOT NULL"}};

std::string indexName(const SQLTABLE& table) { return std::string(table.name) + "_searched"; }

std::string makeIndex(const SQLTABLE& table)
{
    return "create index if not exists " + indexName(table) + " on " + table.name + '(' + table.searched + ");";
}

}  // namespace

static fs::path pathOf(const SQLTABLE& table)
{
    return fs::path(KXGetVariables()->root) / "lib/databases" / table.file;
}

// Waits here until no other object of the same file is left, also one of another table in it. As
// file_ is declared before database_, it is destroyed after it: the connection goes before the
// next thread gets the file.
SqlDB::SqlDB(const SQLTABLE& table) : table_(table), file_(mutexOf(table.file)) {}

bool SqlDB::open()
{
    const fs::path path = pathOf(table_), directory = path.parent_path();
    std::error_code failed;
    fs::create_directories(directory, failed);
    if (failed) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot mkpath %s", directory.c_str());
        return false;
    }
    // A journal that goes with each change, so that those who may only read need nothing beside the file. Were it back
    // after a power cut, it would undo the change.
    failure_ = database_.open(path, "PRAGMA journal_mode = DELETE; PRAGMA synchronous = EXTRA");
    if (failure_ != SQLITE_OK) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s: %s", path.c_str(), database_.error());
        return false;
    }
    constexpr auto readable = fs::perms(0664);
    // The mode is set just where it differs, and the result is not looked at: a file that belongs
    // to another user can't be changed here but may still be usable.
    if (fs::status(path, failed).permissions() != readable) fs::permissions(path, readable, failed);

    if (!exists(table_.name)) return makeTable();
    // A table without a recorded version counts as version 0, so it is upgraded to any version
    // above that.
    if (storedVersion() < table_.version) upgradeTable();
    // files of older servers have none
    else if (!exists(indexName(table_))) run(makeIndex(table_), "Error creating index");
    return true;
}

bool SqlDB::run(const std::string& statement, const char* message)
{
    if (database_.run(statement.c_str()) == SQLITE_OK) return true;
    KXLOG(LOG_LEVEL_ERROR, "%s: sql[%s] - error[%s]", message, statement.c_str(), database_.error());
    // Autocommit is off between begin and commit. SQLite ends the transaction by itself after some
    // errors, such as a full disk, and then there is nothing left to roll back.
    if (!sqlite3_get_autocommit(database_.get())) {
        KXLOG(LOG_LEVEL_ERROR, "Errored: rollback...");
        database_.run("rollback");
    }
    return false;
}

bool SqlDB::failed() const
{
    // After a step the code is SQLITE_ROW or SQLITE_DONE when all went well, so SQLITE_OK isn't
    // the one good answer.
    const int code = sqlite3_errcode(database_.get());
    return code != SQLITE_OK && code != SQLITE_ROW && code != SQLITE_DONE;
}

bool SqlDB::exists(const std::string& name)
{
    return database_.prepare("select 1 from sqlite_master where name=?").with(name).row();
}

double SqlDB::storedVersion()
{
    SQLSTATEMENT version = database_.prepare("select version from table_versions where table_name=?");
    return version.with(table_.name).row() ? version.real(0) : 0;
}

// Deleting before inserting leaves one row for each table, and the null lets SQLite choose the id.
// The text has no transaction of its own: both callers run it inside theirs, so that the version
// and the columns change together.
static std::string recordVersion(const SQLTABLE& table)
{
    char version[40];
    std::snprintf(version, sizeof version, "%g", table.version);
    const std::string name = '\'' + std::string(table.name) + '\'';
    return "create table if not exists table_versions (" + definitions(version_columns) +
           ");"
           "delete from table_versions where table_name=" +
           name +
           ";"
           "insert into table_versions values(null," +
           name + ',' + version + ",0);";
}

bool SqlDB::makeTable()
{
    const std::string name = table_.name;
    // "immediate" takes the write lock at the start. Another process may have made the table since
    // open() looked for it, which "if not exists" allows for.
    if (!run("begin immediate;", "Error beginning transaction") ||
        !run("create table if not exists " + name + " (" + definitions(table_.columns) + ");" + makeIndex(table_),
             "Error creating table") ||
        !run(recordVersion(table_), "Error setting created table version") ||
        !run("commit;", "Error committing transaction"))
        return false;
    KXLOG(LOG_LEVEL_SERVER, "Successfully create table \"%s\" of version: %f", table_.name, storedVersion());
    return true;
}

// Rebuilds the table by copying its rows into a new one. Each new column is filled from the stored
// column of its name, else from one it was renamed from, else from a default. Stored columns that
// the definition doesn't use go with the old table.
void SqlDB::upgradeTable()
{
    const std::string name = table_.name, old = name + "_trash";
    std::vector<std::string> stored, from, to;
    // Field 1 of a table_info row is the column's name.
    for (SQLSTATEMENT column = database_.prepare(("pragma table_info(" + name + ')').c_str()); column.row();)
        stored.push_back(column.text(1));
    const auto had = [&](const char* column) { return std::ranges::find(stored, column) != stored.end(); };
    for (const SQLCOLUMN& column : table_.columns) {
        const auto renamed = std::ranges::find_if(table_.renamed, [&](const SQLRENAMED& one) {
            return one.now == std::string_view(column.name) && had(one.before);
        });
        const std::string_view type = column.type;
        // The present name goes before a former one, should the table have both. A new column that
        // may be NULL is left out of both lists, and the insert then fills it with NULL.
        if (had(column.name)) from.push_back(column.name);
        else if (renamed != table_.renamed.end()) from.push_back(renamed->before);
        else if (!type.ends_with("NOT NULL")) continue;
        // older rows don't know it
        else from.push_back(type.starts_with("TEXT") ? "''" : type.starts_with("BLOB") ? "x''" : "0");
        // Both lists grow together, as the select's values go to the insert's columns by position:
        // with a stored dc_cyan, "dc_cyan" in one stands where "dCh_cyan" stands in the other.
        to.push_back(column.name);
    }
    // The steps from begin to commit are one transaction, so a failure brings back the old table
    // with its name, index and rows. SQLite refuses to vacuum inside a transaction, so that comes
    // last; if it fails, the upgrade is already committed.
    const std::string steps[] = {"begin immediate;",
                                 "drop index if exists " + indexName(table_) + ';',
                                 "alter table " + name + " rename to " + old + ';',
                                 "create table " + name + " (" + definitions(table_.columns) + ");",
                                 "insert into " + name + " (" + joined(to) + ") select " + joined(from) + " from " +
                                     old + ';',
                                 "drop table " + old + ';',
                                 makeIndex(table_) + recordVersion(table_),
                                 "commit;",
                                 "vacuum;"};
    for (const std::string& step : steps)
        if (!run(step, "Error")) return;
    KXLOG(LOG_LEVEL_SERVER, "Successfully upgraded table \"%s\" to version: %f", table_.name, storedVersion());
}

// Adds the owner's three columns to its own copy of the row, so the caller must not name them
// among the fields. The id isn't named either and is given by SQLite.
bool SqlDB::insert(SQLROW row)
{
    std::vector<SQLFIELD>& fields = row.fields;
    const OWNERSHIP owner = row.ownership.value_or(OWNERSHIP());
    fields.insert(fields.end(), {{"uid", owner.uid}, {"gid", owner.gid}, {"pmask", owner.mask}});
    std::vector<std::string> columns, places;
    for (const SQLFIELD& field : fields) {
        columns.push_back(field.column);
        places.push_back("?");
    }
    SQLSTATEMENT statement = database_.prepare(
        ("insert into " + std::string(table_.name) + '(' + joined(columns) + ") values(" + joined(places) + ')')
            .c_str());
    // Sized before the loop, so that no text moves after it has been bound.
    std::vector<std::string> texts(fields.size());  // SQLite reads them until the statement has run
    for (std::size_t i = 0; i < fields.size(); ++i)
        std::visit(
            [&](const auto& value) {
                using Value = std::decay_t<decltype(value)>;
                // SQLite counts places from 1. A std::monostate binds nothing, and a place without
                // a value is NULL.
                const int place = static_cast<int>(i) + 1;
                if constexpr (std::is_same_v<Value, std::string>) statement.bind(place, texts[i] = validText(value));
                else if constexpr (!std::is_same_v<Value, std::monostate>) statement.bind(place, value);
            },
            fields[i].value);
    return statement.run() == SQLITE_DONE;
}

// Both texts go into the SQL as they are, so a condition can end in "order by", and values belong
// in it as "?" to be bound by the caller. A statement that can't be prepared is logged and still
// returned.
SQLSTATEMENT SqlDB::select(const std::string& columns, const std::string& condition)
{
    const std::string statement =
        "select " + columns + " from " + table_.name + (condition.empty() ? "" : " where " + condition);
    SQLSTATEMENT prepared = database_.prepare(statement.c_str());
    if (sqlite3_errcode(database_.get()) != SQLITE_OK) KXLOG(LOG_LEVEL_ERROR, "[%s]", database_.error());
    return prepared;
}

std::string SqlDB::change(const std::function<bool()>& steps)
{
    const SQLROLLBACK rollback(database_);
    // Each part runs when the one before has succeeded: without the write lock no step is tried,
    // and after a failed step nothing is committed.
    const bool done = database_.run("begin immediate") == SQLITE_OK && steps() && database_.run("commit") == SQLITE_OK;
    // Read before `rollback` goes out of scope, as a further statement on the connection would
    // replace the code and its text.
    failure_ = sqlite3_errcode(database_.get());
    return done ? "" : error();
}

bool SqlDB::refused() const
{
    // An extended code has its primary code in the low byte: 1299, a NOT NULL constraint, is
    // 0x513, and 0x13 is 19, SQLITE_CONSTRAINT.
    const int reason = failure_ & 0xff;
    return reason == SQLITE_ERROR || reason == SQLITE_CONSTRAINT;
}

bool SqlDB::replaceDamagedFile()
{
    const int reason = failure_ & 0xff;
    if (reason != SQLITE_CORRUPT && reason != SQLITE_NOTADB) return false;
    // The connection has to let go of the file before it is moved. After true the object has no
    // database until open() is called again.
    database_.close();
    const std::string path = pathOf(table_), damaged = path + ".damaged-" + std::to_string(std::time(nullptr));
    std::error_code failed;
    fs::rename(path + "-journal", damaged + "-journal", failed);  // or SQLite takes it for the new file's
    fs::rename(path, damaged, failed);
    // This is the result of the second rename, which overwrites that of the first. Mostly there is
    // no journal to move, and that is no failure.
    if (failed) return false;
    KXLOG(LOG_LEVEL_ERROR, "%s is damaged. It was moved to %s, and a new one begins", path.c_str(), damaged.c_str());
    return true;
}

// All rows go or none: the first delete that fails ends the loop, and change() takes back those
// before it. An id without a row is no failure, as such a delete also ends with SQLITE_DONE.
bool SqlDB::deleteRowsWithRowIDs(const std::vector<unsigned>& ids)
{
    SQLSTATEMENT row = database_.prepare(("delete from " + std::string(table_.name) + " where id=?").c_str());
    const std::string error = change(
        [&] { return std::ranges::all_of(ids, [&](unsigned id) { return row.with(id).run() == SQLITE_DONE; }); });
    if (!error.empty()) KXLOG(LOG_LEVEL_ERROR, "[%s]", error.c_str());
    return error.empty();
}

// An owner's place in the result is that of its id, also for missing rows, so callers can pair the
// two by index.
std::vector<OWNERSHIP> SqlDB::getOwnershipsForRowIDs(const std::vector<unsigned>& ids)
{
    std::vector<OWNERSHIP> owners;
    SQLSTATEMENT row = select("uid,gid,pmask", "id=?");
    for (const unsigned id : ids) {
        if (!row.with(id).row()) {
            owners.push_back({-1, -1, 0});
            continue;
        }
        const bool number = row.type(2) == SQLITE_INTEGER;
        owners.push_back({static_cast<int>(row.number(0)), static_cast<int>(row.number(1)),
                          number ? static_cast<unsigned>(row.number(2)) : 0774});
    }
    return owners;
}

// Undoes packItem(). As rows can be left out, the result may be shorter than the ids and can't be
// paired with them by index.
std::vector<PACKETITEM> SqlDB::itemsOfRows(const std::vector<unsigned>& ids, const char* column, unsigned type)
{
    std::vector<PACKETITEM> items;
    SQLSTATEMENT row = select(column, "id=?");
    for (const unsigned id : ids) {
        if (!row.with(id).row()) continue;
        const auto packed = row.bytes(0);
        const QByteArray bytes = qUncompress(packed.data(), static_cast<int>(packed.size()));
        if (auto item = MakeItemFromPacketData(
                type, {reinterpret_cast<const std::uint8_t*>(bytes.data()), static_cast<std::size_t>(bytes.size())}))
            items.push_back(std::move(*item));
    }
    return items;
}

namespace {

// A write may run long after its call and on another thread. So the table must outlive it, and the
// steps must own what they use and be able to run more than once.
struct WRITE {
    const SQLTABLE* table;
    std::string what;
    std::function<bool(SqlDB&)> steps;
    // Set when it enters the queue, so that its further failures to get at the file aren't logged
    // each time.
    bool is_kept = false;

    std::string_view file() const { return table->file; }
};
// The mutex guards the queue and is not held while a write runs, so a slow file doesn't stop other
// threads from adding theirs.
struct KEPTWRITES {
    std::mutex mutex;
    std::deque<WRITE> writes;
};

KEPTWRITES& kept()
{
    static KEPTWRITES writes;
    return writes;
}

// False: it has to wait.
bool run(const WRITE& write)
{
    // Lives through both tries, so no other thread gets at the file between moving a damaged one
    // and making the new one.
    SqlDB history(*write.table);
    const auto change = [&]() -> std::string {
        return history.open() ? history.change([&] { return write.steps(history); }) : "the file can't be used";
    };
    std::string error = change();
    if (!error.empty() && history.replaceDamagedFile()) error = change();
    if (error.empty()) return true;
    // A refused write counts as finished and is dropped after logging. Kept, it would fail each
    // time and hold up those behind it.
    const bool waits = !history.refused();
    if (!waits || !write.is_kept)
        KXLOG(LOG_LEVEL_ERROR, "Error inserting %s [ %s ]%s", write.what.c_str(), error.c_str(),
              waits ? ". It is tried again" : "");
    return !waits;
}

}  // namespace

bool writeHistory(const SQLTABLE& table, const std::string& what, std::function<bool(SqlDB&)> steps)
{
    WRITE write{&table, what, std::move(steps)};
    // A write waits behind others of its file, whatever their table, so that it doesn't overtake
    // them. Those of other files don't matter to it.
    const auto others_wait = [&] {
        const std::lock_guard lock(kept().mutex);
        return std::ranges::any_of(kept().writes, [&](const WRITE& other) { return other.file() == write.file(); });
    };
    if (!others_wait() && run(write)) return true;  // behind others each try would hold up its printer for ten seconds
    write.is_kept = true;
    const std::lock_guard lock(kept().mutex);
    kept().writes.push_back(std::move(write));
    return false;
}

// Goes through the queue from the front, passing over files that have failed in this call. With
// A1, B1, A2 waiting and file A locked, A1 fails, B1 is written, and A2 isn't tried; the next call
// begins with A1 again.
void writeKeptHistory()
{
    std::set<std::string_view> unwritable;  // files
    const auto isInTurn = [&](const WRITE& write) { return !unwritable.contains(write.file()); };
    for (std::unique_lock lock(kept().mutex);;) {
        const auto next = std::ranges::find_if(kept().writes, isInTurn);
        if (next == kept().writes.end()) return;
        // A copy, as the queue may change while the lock is released for the run.
        const WRITE write = *next;
        lock.unlock();
        const bool is_done = run(write);
        lock.lock();
        // Looked for again, as adding to a deque invalidates its iterators. New writes come at the
        // end, so the first in turn is still the one that ran, as long as one thread at a time is
        // in this function.
        if (is_done) kept().writes.erase(std::ranges::find_if(kept().writes, isInTurn));
        else unwritable.insert(write.file());
    }
}

std::vector<std::uint8_t> packItem(const PACKETITEM& item)
{
    KXMEMBUF bytes;
    MakePacketDataFromItem(item, bytes);
    // qCompress() puts the length before the zlib data, so qUncompress() is needed to read it
    // back.
    const QByteArray packed = qCompress(bytes.ptr(), static_cast<int>(bytes.size()));
    return {packed.begin(), packed.end()};
}

SQLVALUE textOrNull(const std::string& text) { return text.empty() ? SQLVALUE() : SQLVALUE(text); }

bool isAscii(std::string_view text)
{
    return std::ranges::none_of(text, [](unsigned char c) { return c >= 0x80; });
}

std::string validText(std::string_view text)
{
    if (isAscii(text)) return std::string(text);
    // fromUtf8() already puts U+FFFD for malformed bytes. U+FFFE and U+FFFF are well-formed UTF-8
    // but not allowed in XML, so they are replaced after it.
    QString decoded = QString::fromUtf8(text.data(), static_cast<int>(text.size()));
    return decoded.replace(QChar(0xfffe), QChar::ReplacementCharacter)
        .replace(QChar(0xffff), QChar::ReplacementCharacter)
        .toStdString();
}
