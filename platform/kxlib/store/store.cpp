/*
 * Answers the store's public calls by handing a small function to itemStore(). Reads by id, key,
 * name or class run inside look() on its index, or fetch the shared item. Changes run inside
 * write() with the prepared statements, and the DONE they return decides between success and
 * failure. KXInitDB comes first, since the other calls work on the store it opens. The calls that
 * count uses look the key up through SQL within the write, not in the index.
 */
#include "kxlib/store/store.h"

#include "kxlib/store/earlier_items.h"
#include "kxlib/store/itemstore.h"
#include "kxlib/store/sync.h"

namespace {

using DONE = ITEMSTORE::DONE;
using INDEX = ITEMSTORE::INDEX;
using SQL = ITEMSTORE::SQL;

template <class Change> int write(const Change& change) { return itemStore().write(change) ? 0 : -1; }

// An id of 0 means that the key wasn't found; `uses` is then 0 as well.
struct FOUND {
    int id = 0;
    std::int64_t uses = 0;
};
FOUND find(SQL& sql, KXKEY_ELEMENT key, unsigned storage_class)
{
    FOUND found;
    // The class must match exactly, so 0 doesn't stand for any class here, unlike in
    // KXDBFindIdFromKey. The columns are copied before the reset, which ends the read and makes
    // them invalid.
    if (key.isSet() && sql.find.with(keyNumber(key)).row() && sql.find.number(1) == storage_class)
        found = {static_cast<int>(sql.find.number(0)), sql.find.number(2)};
    sql.find.reset();
    return found;
}

int replace(int id, KXKEY_ELEMENT key, const PACKETITEM& item)
{
    // An id that is given wins; the key is looked up just for id 0. The lookup runs inside the
    // write, so it and the replacement share one set of statements.
    return write([&](SQL& sql) { return itemStore().replace(sql, id ? id : find(sql, key, item.type()).id, item); });
}

}  // namespace

int KXInitDB(const std::string& base_path, KXDBMODE mode, KXDBCALLBACKS callbacks)
{
    return itemStore().open(base_path, mode, std::move(callbacks));
}

void KXCloseDB() { itemStore().close(); }

std::vector<DBASEFILEINFO> KXGetDBListNonPacket(unsigned storage_class)
{
    return itemStore().look([&](const INDEX& index) {
        std::vector<DBASEFILEINFO> list;
        const auto ids = index.classes.find(storage_class);
        if (ids == index.classes.end()) return list;
        list.reserve(ids->second.size());
        // The infos are copied inside look(), so the caller's list doesn't follow later changes.
        for (const int id : ids->second) list.push_back(index.rows.at(id).info);
        return list;
    });
}

std::optional<DBASEFILEINFO> KXGetDBFINFO(int id)
{
    return itemStore().look([&](const INDEX& index) {
        const auto* row = index.row(id);
        return row ? std::optional(row->info) : std::nullopt;
    });
}

int KXGetFirstDBFileId(unsigned storage_class)
{
    return itemStore().look([&](const INDEX& index) {
        const auto ids = index.classes.find(storage_class);
        return ids == index.classes.end() || ids->second.empty() ? 0 : ids->second.front();
    });
}

int KXDBFindIdFromKey(KXKEY_ELEMENT key, unsigned storage_class, std::string* name)
{
    return itemStore().look([&](const INDEX& index) {
        const auto* row = index.row(key, storage_class);
        // The name is left as it was when nothing is found.
        if (row && name) *name = row->info.name;
        return row ? row->info.id : 0;
    });
}

int KXDBFindIdFromName(unsigned storage_class, const std::string& name)
{
    return itemStore().look([&](const INDEX& index) {
        // Goes through the names of the class one by one; the ids ascend, so the first match is
        // the lowest.
        if (const auto ids = index.classes.find(storage_class); ids != index.classes.end())
            for (const int id : ids->second)
                if (index.rows.at(id).info.name == name) return id;
        return 0;
    });
}

KXKEY_ELEMENT KXDBFindKeyFromId(int id)
{
    return itemStore().look([&](const INDEX& index) {
        const auto* row = index.row(id);
        return row ? row->info.key : KXKEY_ELEMENT{};
    });
}

bool KXDBFileExists(KXKEY_ELEMENT key, unsigned storage_class) { return KXDBFindIdFromKey(key, storage_class) != 0; }

unsigned KXGetPackettypeFromId(int id)
{
    return itemStore().look([&](const INDEX& index) {
        const auto* row = index.row(id);
        return row ? row->info.storage_class : 0;
    });
}

// These are two separate looks. If the item is deleted in between, the answer is 0 and not another
// item's class, because ids aren't used twice.
unsigned KXGetPackettypeFromKey(KXKEY_ELEMENT key) { return KXGetPackettypeFromId(KXDBFindIdFromKey(key)); }

bool isJ4DBFile(int id)
{
    return itemStore().look([&](const INDEX& index) {
        const auto* row = index.row(id);
        return row && (row->info.flags & DBFILE_J4);
    });
}

std::shared_ptr<const PACKETITEM> KXPeekDBItem(int id, unsigned storage_class)
{
    return itemStore().item(id, storage_class);
}

std::shared_ptr<const PACKETITEM> KXPeekDBItemUsingKey(KXKEY_ELEMENT key, unsigned storage_class)
{
    // An earlier item found for this key hides the one that is in the store now.
    if (auto earlier = KXEARLIERITEMS::find(key, storage_class)) return earlier;
    return itemStore().item(key, storage_class);
}

std::optional<PACKETITEM> KXGetDBFile(int id)
{
    const auto item = KXPeekDBItem(id);
    return item ? std::optional(*item) : std::nullopt;
}

std::optional<DBASEFILEINFO> KXPutNewDBFile(const std::string& name, const PACKETITEM& item, const OWNERSHIP& owner)
{
    return itemStore().write([&](SQL& sql) {
        return itemStore().done(sql, itemStore().insert(sql, newKey(), name, item, owner), ITEMSTORE::ADDED);
    });
}

int KXPutDBFileUsingId(int id, const PACKETITEM& item) { return replace(id, {}, item); }

int KXPutDBFileUsingKey(KXKEY_ELEMENT key, const PACKETITEM& item) { return replace(0, key, item); }

int KXPutDBFileIfUnchanged(int id, const PACKETITEM& item, std::uint64_t version)
{
    return write([&](SQL& sql) {
        // The check and the replacement belong to one write. Read at version 5 and still at 5, the
        // item is replaced; at 6 the empty DONE makes the call answer -1.
        const bool unchanged = itemStore().done(sql, id, ITEMSTORE::NOTHING).info.version <= version;
        return unchanged ? itemStore().replace(sql, id, item) : DONE{};
    });
}

int KXRenameDBFile(int id, const std::string& name)
{
    return write([&](SQL& sql) { return itemStore().run(sql, sql.rename.with(id, name), id, ITEMSTORE::RENAMED); });
}

int KXSetDBFileOwnership(int id, const OWNERSHIP& owner)
{
    return write([&](SQL& sql) {
        return itemStore().run(sql, sql.own.with(id, owner.uid, owner.gid, owner.mask), id, ITEMSTORE::CHANGED);
    });
}

int KXSetJ4DBFile(int id, bool j4)
{
    return write([&](SQL& sql) {
        return itemStore().run(sql, sql.mark.with(id, j4 ? DBFILE_J4 : 0u, DBFILE_J4), id, ITEMSTORE::CHANGED);
    });
}

int KXDeleteDBFile(int id)
{
    return write([&](SQL& sql) { return itemStore().remove(sql, id); });
}

void KXSkipDBIds(int highest) { itemStore().skipIds(highest); }

int KXSyncOwnItems() { return itemStore().syncOwnWrites(); }

int KXPutNewDBFileWithKey(const std::string& name, const PACKETITEM& item, KXKEY_ELEMENT key)
{
    if (!key.isSet()) return -1;
    return write([&](SQL& sql) {
        // A first put inserts the item. A later one replaces the content and then adds a use; if
        // the replacement fails, no use is added and the empty DONE reports it.
        const int there = find(sql, key, item.type()).id;
        if (!there) return itemStore().done(sql, itemStore().insert(sql, key, name, item), ITEMSTORE::ADDED);
        const bool replaced = itemStore().replace(sql, there, item).info.id != 0;
        return replaced ? itemStore().run(sql, sql.uses.with(there, 1), there, ITEMSTORE::CHANGED) : DONE{};
    });
}

std::shared_ptr<const PACKETITEM> KXPeekDBItemAddingReference(KXKEY_ELEMENT key, unsigned storage_class)
{
    auto item = KXPeekDBItemUsingKey(key, storage_class);
    // The use is counted after the item was fetched. If that fails, the caller gets null, so
    // nobody holds an item whose use a later delete would take away from someone else.
    const bool counted = item && itemStore().write([&](SQL& sql) {
        const int id = find(sql, key, storage_class).id;
        return itemStore().run(sql, sql.uses.with(id, 1), id, ITEMSTORE::NOTHING);
    });
    return counted ? item : nullptr;
}

int KXDeleteDBFileUsingKey(KXKEY_ELEMENT key, unsigned storage_class)
{
    return write([&](SQL& sql) {
        const FOUND found = find(sql, key, storage_class);
        // With 3 uses, two calls bring the count down to 1 and the third removes the item. A key
        // that isn't found has 0 uses and takes this way too, with id 0.
        if (found.uses <= 1) return itemStore().remove(sql, found.id);
        return itemStore().run(sql, sql.uses.with(found.id, -1), found.id, ITEMSTORE::NOTHING);
    });
}
