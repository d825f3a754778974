#pragma once
// Items as bytes: what the item store, the job queue and every wire hold. An item knows its type by the number, so this
// header needs no record; who reads an item includes the record's header.

#include "kxlib/items/keys.h"
#include "kxlib/items/types.h"

#include <functional>
#include <optional>
#include <span>
#include <utility>
#include <vector>

class KXMEMBUF;  // files/membuf.h

class PACKETITEM {  // an item whose type is known only at run time; a value
public:
    PACKETITEM() = default;
    PACKETITEM(const PACKETITEM& other);
    PACKETITEM(PACKETITEM&& other)
    noexcept : type_(std::exchange(other.type_, 0)), item_(std::exchange(other.item_, nullptr))
    {
    }
    PACKETITEM& operator=(PACKETITEM other) noexcept
    {
        std::swap(type_, other.type_);
        std::swap(item_, other.item_);
        return *this;
    }
    ~PACKETITEM();

    template <unsigned Type> static PACKETITEM make(ItemOf<Type> item)
    {
        return {Type, new ItemOf<Type>(std::move(item))};
    }
    unsigned type() const { return type_; }  // 0 = holds nothing
    template <unsigned Type> ItemOf<Type>* get() { return type_ == Type ? static_cast<ItemOf<Type>*>(item_) : nullptr; }
    template <unsigned Type> const ItemOf<Type>* get() const
    {
        return type_ == Type ? static_cast<const ItemOf<Type>*>(item_) : nullptr;
    }
    // set keys (KXKEYTO) and profile names (ICCFILE); not those of attached copies
    std::vector<PACKETREFERENCE> references() const;
    // Calls `change` with each of those keys, which it may replace by that of another item of the class.
    void changeKeys(const std::function<void(unsigned storage_class, KXKEY_ELEMENT& key)>& change);
    bool operator==(const PACKETITEM& other) const;

private:
    friend void MakePacketDataFromItem(const PACKETITEM& item, KXMEMBUF& out);
    PACKETITEM(unsigned type, void* item) : type_(type), item_(item) {}
    unsigned type_ = 0;
    void* item_ = nullptr;
};
void MakePacketDataFromItem(const PACKETITEM& item, KXMEMBUF& out);
// empty: damaged, or no such type
std::optional<PACKETITEM> MakeItemFromPacketData(unsigned type, std::span<const unsigned char> bytes);

unsigned storageclassFlags(unsigned storage_class);                 // CLASS_LIST or 0
const char* storageclassHumanReadableName(unsigned storage_class);  // "" for a type that is not stored
