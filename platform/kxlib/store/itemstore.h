#pragma once
// The open item store, for the files of this folder.

#include "kxlib/items/packet.h"
#include "kxlib/store/sqlite.h"
#include "kxlib/store/store.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <vector>

inline constexpr const char* store_copy = "lib/backups/items.sqlite";                // made once a day
inline constexpr const char* latest_store_copy = "lib/backups/items-latest.sqlite";  // made after changes

// Renews the latest copy now. With the rolling backup off, as in safe mode, it renews only a copy that exists.
void copyStoreAtOnce();

struct DEFAULTITEM {
    KXKEY_ELEMENT key;
    std::string name;
    PACKETITEM item;
};
// of "lib/defaults/items.json", with fresh keys; what is wrong there is logged
std::vector<DEFAULTITEM> defaultItems();

// Job lists, poll caches and book lists are not: they are fetched again.
inline bool isBackedUp(unsigned storage_class)
{
    return storage_class != TYPE_POLLEDJOB && storage_class != TYPE_POLLCACHEENTRY && storage_class != TYPE_BOOK;
}

// A store that came back from a copy without the last change of these might let anybody in.
inline bool guardsAccess(unsigned storage_class)
{
    return storage_class == TYPE_USERACCOUNT || storage_class == TYPE_USERGROUP || storage_class == TYPE_HOSTTOUSER ||
           storage_class == TYPE_SYSTEMSETTINGS;
}

KXKEY_ELEMENT newKey();
inline std::int64_t keyNumber(KXKEY_ELEMENT key)
{
    return static_cast<std::int64_t>(std::uint64_t{key.high} << 32 | key.low);
}

// By "integrity_check" or "quick_check": empty when the database is sound, else what is wrong.
std::string checkDatabase(SQLCONNECTION& connection, const char* check);

// Everything that is known of the rows is in memory, and the records that were asked for. Two locks: `database` is held
// for each use of the connection, `index` for a moment. A cached read takes the second one alone, shared.
class ITEMSTORE {
public:
    struct ROW {
        DBASEFILEINFO info;
        std::shared_ptr<const PACKETITEM> item;  // null until it is asked for
        std::size_t size = 0;                    // of its bytes
    };
    struct INDEX {
        std::unordered_map<int, ROW> rows;
        std::unordered_map<std::int64_t, int> keys;              // ids
        std::unordered_map<unsigned, std::vector<int>> classes;  // ids, ascending

        const ROW* row(int id, unsigned storage_class = 0) const;  // or null
        const ROW* row(KXKEY_ELEMENT key, unsigned storage_class = 0) const;
        void insert(ROW row);
        void erase(int id);
    };
    enum EVENT { NOTHING, ADDED, CHANGED, REMOVED, RENAMED };
    struct DONE {  // info.id 0: it failed, or there is no such item
        EVENT event = NOTHING;
        DBASEFILEINFO info = {};
    };

    int open(const std::string& base_path, KXDBMODE mode, KXDBCALLBACKS callbacks);
    void close();

    template <class Read> auto look(const Read& read)  // read(index) under the shared lock
    {
        refresh();
        const std::shared_lock lock(index_lock_);
        return read(static_cast<const INDEX&>(index_));
    }
    template <class Id> std::shared_ptr<const PACKETITEM> item(Id id, unsigned storage_class)  // id or key
    {
        int missing = 0;
        auto cached = look([&](const INDEX& index) {
            const ROW* row = index.row(id, storage_class);
            if (row && !row->item) missing = row->info.id;
            return row ? row->item : nullptr;
        });
        return missing ? fetch(missing) : cached;
    }

    struct SQL {
        explicit SQL(SQLCONNECTION& connection);
        SQLCONNECTION& on;
        SQLSTATEMENT begin, commit, data_version, one, find, record, insert, update, keep, unkeep, bury, remove, uses,
            rename, own, mark;
    };
    // One transaction that changes one item. change(sql) says what it did; then the index follows, and the callback
    // runs.
    template <class Change> std::optional<DBASEFILEINFO> write(const Change& change)
    {
        DONE done;
        std::shared_ptr<const KXDBCALLBACKS> callbacks;
        {
            const std::lock_guard lock(database_);
            done = transaction(change);
            callbacks = callbacks_;
        }
        if (!done.info.id) return std::nullopt;
        noteWrite();
        tell(done, *callbacks);
        if (guardsAccess(done.info.storage_class)) copyStoreAtOnce();
        return std::move(done.info);
    }
    // For `change`.
    DONE done(SQL& sql, int id, EVENT event);                       // the row as it is now
    DONE run(SQL& sql, SQLSTATEMENT& change, int id, EVENT event);  // the statement, and the row as it is then
    DONE replace(SQL& sql, int id, const PACKETITEM& item);
    // its id
    int insert(SQL& sql, KXKEY_ELEMENT key, const std::string& name, const PACKETITEM& item,
               const OWNERSHIP& owner = {});
    DONE remove(SQL& sql, int id);
    bool keep(SQL& sql, int id, bool deleted);  // the row as it is, into the rolling backup
    std::int64_t nextVersion();

    void skipIds(int highest);
    int syncOwnWrites();  // KXSyncOwnItems

    bool isOpen() const { return next_look_ != INT64_MAX; }
    std::string path() const;  // of the database; empty without an open store

    std::atomic<bool> backup = false, trim = false;

private:
    template <class Change> DONE transaction(const Change& change)
    {
        const SQLROLLBACK unless_committed(connection_);
        if (!sql_ || sql_->begin.run() != SQLITE_DONE) return {};
        DONE done = change(*sql_);
        // The backup has what the row holds now, too: a row that is damaged or lost comes back with its last change.
        if (!done.info.id || !keep(*sql_, done.info.id, false) || sql_->commit.run() != SQLITE_DONE) return {};
        follow(done);
        return done;
    }
    enum STATE { SOUND, DAMAGED, UNUSABLE };
    enum IFEMPTY { MAKE, REFUSE };
    STATE openDatabase(IFEMPTY if_empty);
    STATE replaceDamaged();
    bool moveAside();
    void closeLocked();
    int make();
    void renewProduct();
    bool load();  // false: the rows can't be read, and what is known stays
    void refresh();
    std::shared_ptr<const PACKETITEM> fetch(int id);
    void follow(const DONE& done);
    void noteWrite();  // of this thread
    static void tell(const DONE& done, const KXDBCALLBACKS& callbacks);
    void remember(ROW& row, std::shared_ptr<const PACKETITEM> item, std::size_t size);

    mutable std::mutex database_;
    std::string path_, header_;
    KXDBMODE mode_ = KXDB_READER;
    SQLCONNECTION connection_;
    std::optional<SQL> sql_;  // set while the store is open
    std::int64_t seen_ = 0;   // data_version: changes by other connections
    SQLLOGSYNC log_;
    std::int64_t last_version_ = 0;
    std::shared_ptr<const KXDBCALLBACKS> callbacks_;

    std::shared_mutex index_lock_;
    INDEX index_;
    std::size_t cached_ = 0;                          // bytes of the records in memory
    std::atomic<std::int64_t> next_look_{INT64_MAX};  // for changes of others, in nanoseconds of the steady clock
};
ITEMSTORE& itemStore();
DBASEFILEINFO storedInfo(const SQLSTATEMENT& row);  // id, class, key, name, flags, uid, gid, mask, version
