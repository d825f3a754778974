#pragma once

#include "kxlib/items/packet.h"

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

enum KXDBMODE : int { KXDB_READER = 0, KXDB_OWNER = 1 };           // server manager; daemon and render slave
struct KXDBCALLBACKS { std::function<void(int id, unsigned storage_class)> added, changed, removed, renamed; };
int  KXInitDB(const std::string& base_path, KXDBMODE mode, KXDBCALLBACKS callbacks);
void KXCloseDB();
void KXDBFlushCache();

// reading; ids are above 0, C is the storage class
template <unsigned C> std::optional<ItemOf<C>> KXGetDBFileUsingId(int id);
template <unsigned C> std::optional<ItemOf<C>> KXGetDBFileUsingKey(KXKEYTO<C> key);   // C comes from the field's type
template <unsigned C> std::shared_ptr<const ItemOf<C>> KXPeekDBFile(int id);          // no copy: for checks made for every row
std::optional<PACKETITEM> KXGetDBFile(int id);
std::vector<DBASEFILEINFO> KXGetDBListNonPacket(unsigned storage_class);              // by id
std::optional<DBASEFILEINFO> KXGetDBFINFO(int id);
int  KXGetFirstDBFileId(unsigned storage_class);                   // 0 = none
int  KXDBFindIdFromKey(KXKEY_ELEMENT key, unsigned storage_class = 0, std::string* name = nullptr);   // 0 = none
int  KXDBFindIdFromName(unsigned storage_class, const std::string& name);   // file-name options
KXKEY_ELEMENT KXDBFindKeyFromId(int id);
bool KXDBFileExists(KXKEY_ELEMENT key, unsigned storage_class);
unsigned KXGetPackettypeFromId(int id);                            // 0 = none
unsigned KXGetPackettypeFromKey(KXKEY_ELEMENT key);

// writing; each has a form for PACKETITEM. 0, or -1: not stored, or no such item
template <unsigned C> std::optional<DBASEFILEINFO> KXPutNewDBFile(const std::string& name, const ItemOf<C>& item, const OWNERSHIP& owner = {});
template <unsigned C> int KXPutDBFileUsingId(int id, const ItemOf<C>& item);
template <unsigned C> int KXPutDBFileUsingKey(KXKEYTO<C> key, const ItemOf<C>& item);
int  KXRenameDBFile(int id, const std::string& name);
int  KXSetDBFileOwnership(int id, const OWNERSHIP& owner);
int  KXDeleteDBFile(int id);
int  KXDeleteDBFileUsingKey(KXKEY_ELEMENT key, unsigned storage_class);
int  KXSetJ4DBFile(int id, bool j4);
bool isJ4DBFile(int id);

// the render slave's use counts
template <unsigned C> int KXPutNewDBFileWithKey(const std::string& name, const ItemOf<C>& item, KXKEYTO<C> key);
template <unsigned C> std::optional<ItemOf<C>> KXGetDBFileUsingKeyAddingReference(KXKEYTO<C> key);
