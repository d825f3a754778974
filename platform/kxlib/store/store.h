#pragma once
// The stored items: named, keyed, each of a class. Several programs may have the store open; a change shows in the
// others with their next read, in the daemon within 100 ms. A change that has been answered survives a killed process
// whole.
//
// Ids are above 0 and never used twice. A key with a half of 0 names nothing; an item of another class isn't found.
// Failed reads and writes log nothing: the caller knows the item's name.

#include "kxlib/items/packet.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

enum KXDBMODE : int { KXDB_READER = 0, KXDB_OWNER = 1 };  // server manager; daemon and render slave

// Called after this process's own changes, on the thread that made them, with no lock held.
struct KXDBCALLBACKS {
    std::function<void(int id, unsigned storage_class)> added, changed, removed, renamed;
};

// Opens "<base_path>.dbd", or makes it with the default items. An owner replaces a damaged store by its latest copy. -1
// with a message: it can't be opened, or a newer program made it. Without an open store reads give nothing and writes
// fail.
int KXInitDB(const std::string& base_path, KXDBMODE mode, KXDBCALLBACKS callbacks);
void KXCloseDB();
void KXDBFlushCache();  // also renews the copies in "lib/backups": the latest after a change, and the daily one

std::vector<DBASEFILEINFO> KXGetDBListNonPacket(unsigned storage_class);  // by id
std::optional<DBASEFILEINFO> KXGetDBFINFO(int id);
int KXGetFirstDBFileId(unsigned storage_class);  // 0 = none
// class 0: any; 0 = none
int KXDBFindIdFromKey(KXKEY_ELEMENT key, unsigned storage_class = 0, std::string* name = nullptr);
// the lowest one, since names repeat; 0 = none
int KXDBFindIdFromName(unsigned storage_class, const std::string& name);
KXKEY_ELEMENT KXDBFindKeyFromId(int id);
bool KXDBFileExists(KXKEY_ELEMENT key, unsigned storage_class);
unsigned KXGetPackettypeFromId(int id);  // 0 = none
unsigned KXGetPackettypeFromKey(KXKEY_ELEMENT key);
bool isJ4DBFile(int id);

// The item as it is in the cache, or null; class 0: any.
std::shared_ptr<const PACKETITEM> KXPeekDBItem(int id, unsigned storage_class = 0);
std::shared_ptr<const PACKETITEM> KXPeekDBItemUsingKey(KXKEY_ELEMENT key, unsigned storage_class);
std::optional<PACKETITEM> KXGetDBFile(int id);

// Writing: 0, or -1 when it isn't stored or there is no such item. The item's type is its class.
std::optional<DBASEFILEINFO> KXPutNewDBFile(const std::string& name, const PACKETITEM& item,
                                            const OWNERSHIP& owner = {});
int KXPutDBFileUsingId(int id, const PACKETITEM& item);
int KXPutDBFileUsingKey(KXKEY_ELEMENT key, const PACKETITEM& item);
// Stores nothing, and answers -1, when the item has been changed since that version (see DBASEFILEINFO): whoever read
// it then would undo the change.
int KXPutDBFileIfUnchanged(int id, const PACKETITEM& item, std::uint64_t version);
int KXRenameDBFile(int id, const std::string& name);
int KXSetDBFileOwnership(int id, const OWNERSHIP& owner);
int KXSetJ4DBFile(int id, bool j4);
int KXDeleteDBFile(int id);
void KXSkipDBIds(int highest);  // no new item gets one up to this

// A render slave counts the uses of an item: putting a key that is there replaces the content and adds a use, deleting
// by key takes one away, and the item goes with the last. Everywhere else an item has one use.
int KXPutNewDBFileWithKey(const std::string& name, const PACKETITEM& item, KXKEY_ELEMENT key);
std::shared_ptr<const PACKETITEM> KXPeekDBItemAddingReference(KXKEY_ELEMENT key, unsigned storage_class);
int KXDeleteDBFileUsingKey(KXKEY_ELEMENT key, unsigned storage_class);

// The same for a record whose class C is known. The shared one never changes and is for checks made for every row.
template <unsigned C> std::shared_ptr<const ItemOf<C>> KXPeekDBFile(int id)
{
    const std::shared_ptr<const PACKETITEM> item = KXPeekDBItem(id, C);
    return item ? std::shared_ptr<const ItemOf<C>>(item, item->get<C>()) : nullptr;
}
template <unsigned C> std::optional<ItemOf<C>> KXCopyOfItem(const std::shared_ptr<const PACKETITEM>& item)
{
    return item ? std::optional<ItemOf<C>>(*item->get<C>()) : std::nullopt;
}
template <unsigned C> std::optional<ItemOf<C>> KXGetDBFileUsingId(int id)
{
    return KXCopyOfItem<C>(KXPeekDBItem(id, C));
}
template <unsigned C> std::optional<ItemOf<C>> KXGetDBFileUsingKey(KXKEYTO<C> key)
{
    return KXCopyOfItem<C>(KXPeekDBItemUsingKey(key, C));
}
template <unsigned C> std::optional<ItemOf<C>> KXGetDBFileUsingKeyAddingReference(KXKEYTO<C> key)
{
    return KXCopyOfItem<C>(KXPeekDBItemAddingReference(key, C));
}
template <unsigned C>
std::optional<DBASEFILEINFO> KXPutNewDBFile(const std::string& name, const ItemOf<C>& item, const OWNERSHIP& owner = {})
{
    return KXPutNewDBFile(name, PACKETITEM::make<C>(item), owner);
}
template <unsigned C> int KXPutDBFileUsingId(int id, const ItemOf<C>& item)
{
    return KXPutDBFileUsingId(id, PACKETITEM::make<C>(item));
}
template <unsigned C> int KXPutDBFileUsingKey(KXKEYTO<C> key, const ItemOf<C>& item)
{
    return KXPutDBFileUsingKey(KXKEY_ELEMENT(key), PACKETITEM::make<C>(item));
}
template <unsigned C> int KXPutNewDBFileWithKey(const std::string& name, const ItemOf<C>& item, KXKEYTO<C> key)
{
    return KXPutNewDBFileWithKey(name, PACKETITEM::make<C>(item), KXKEY_ELEMENT(key));
}
