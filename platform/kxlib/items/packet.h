#pragma once
// Items as bytes: what the item store, the job queue and every wire hold.

#include "kxlib/items/keys.h"
#include "kxlib/items/types.h"

#include <memory>
#include <optional>
#include <span>
#include <vector>

class KXMEMBUF;                                        // files/membuf.h

class PACKETITEM {                                     // an item whose type is known only at run time; a value
public:
    template <unsigned Type> static PACKETITEM make(ItemOf<Type> item);
    unsigned type() const;                             // 0 = holds nothing
    template <unsigned Type> ItemOf<Type>* get();      // null when it is of another type
    template <unsigned Type> const ItemOf<Type>* get() const;
    std::vector<PACKETREFERENCE> references() const;   // set keys (KXKEYTO) and profile names (ICCFILE)
    bool operator==(const PACKETITEM&) const;
};
void MakePacketDataFromItem(const PACKETITEM& item, KXMEMBUF& out);
std::optional<PACKETITEM> MakeItemFromPacketData(unsigned type, std::span<const unsigned char> bytes);
template <class Record> void encode(const Record& record, KXMEMBUF& out);
template <class Record> int  decode(std::span<const unsigned char> bytes, Record& record);   // -1: damaged

unsigned    storageclassFlags(unsigned storage_class);             // CLASS_LIST or 0
const char* storageclassHumanReadableName(unsigned storage_class);
