#pragma once
// Keys of stored items, and what is known of an item without its content.

#include "kxlib/items/fields.h"
#include "kxlib/items/types.h"

#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

struct KXKEY_ELEMENT {  // key of a stored item; printed "%x %x", low half first
    unsigned low = 0;
    unsigned high = 0;
    bool isSet() const { return low != 0 && high != 0; }  // both halves non-zero, else it names no item
    auto operator<=>(const KXKEY_ELEMENT&) const = default;
};

template <unsigned StorageClass> struct KXKEYTO : KXKEY_ELEMENT {  // key of an item of that class
    KXKEYTO() = default;
    KXKEYTO(KXKEY_ELEMENT key) : KXKEY_ELEMENT(key) {}
};

struct ICCFILE : std::string {  // ICC profile file, relative to "lib/icc"
    using std::string::string;
    ICCFILE(std::string name) : std::string(std::move(name)) {}
};

// one triple; "delete" asks for 3
enum : unsigned { PERMISSION_EXECUTE = 1, PERMISSION_WRITE = 2, PERMISSION_READ = 4 };

struct OWNERSHIP {         // a missing one counts as this default
    int uid = 0;           // 0 = superuser
    int gid = 0;           // 0 = superuser group
    unsigned mask = 0774;  // owner bits 8 to 6, group 5 to 3, others 2 to 0
    KX_FIELDS(OWNERSHIP, uid, gid, mask)
};

enum : unsigned { DBFILE_J4 = 0x2 };  // J4 item: the one that J4 clients see

struct OPAQUEITEM {  // a stored item whose content no program reads
    std::vector<unsigned char> data;
    KX_FIELDS(OPAQUEITEM, data)
};

struct DBASEFILEINFO {  // a stored item without its content
    std::optional<OWNERSHIP> ownership;
    unsigned storage_class = 0;
    unsigned flags = 0;  // DBFILE_
    int id = 0;          // database id; below 1 = unknown, find it by key
    std::string name;
    KXKEY_ELEMENT key;
    std::uint64_t version = 0;  // orders the backed-up versions of the item
    KX_FIELDS(DBASEFILEINFO, ownership, storage_class, flags, id, name, key, version)
};

struct DIRENTRY {
    std::string name;   // file name; in a drop folder's subfolder the relative path
    unsigned mode = 0;  // st_mode
    std::uint64_t size = 0;
    std::int64_t modified_time = 0;
    KX_FIELDS(DIRENTRY, name, mode, size, modified_time)
};

struct PACKETREFERENCE {  // what an item refers to; unset keys and empty names are left out
    unsigned type = 0;    // storage class, or TYPE_ICCPROFILEDATA
    KXKEY_ELEMENT key;
    ICCFILE file;  // type 48 only
};
