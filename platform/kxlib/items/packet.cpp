#include "kxlib/items/packet.h"

#include "kxlib/items/records.h"
#include "kxlib/items/codec.h"

#include <algorithm>

namespace {

// What is done with an item whose type is known only by its number.
struct TYPEENTRY {
    void* (*copy)(const void*) = nullptr;              // null: no such type
    void (*destroy)(void*) = nullptr;
    bool (*equal)(const void*, const void*) = nullptr;
    void (*encode)(const void*, KXMEMBUF&) = nullptr;
    void* (*decode)(std::span<const unsigned char>) = nullptr;   // null: damaged
    void (*references)(const void*, std::vector<PACKETREFERENCE>&) = nullptr;
    bool list = false;
};

struct REFERENCES {
    std::vector<PACKETREFERENCE>& found;

    template <class T> void operator()(const char*, const T& field) const { visit(field); }
    template <unsigned Class> void visit(const KXKEYTO<Class>& key) const
    {
        if (key.isSet()) found.push_back({.type = Class, .key = key, .file = {}});
    }
    void visit(const ICCFILE& file) const
    {
        if (!file.empty()) found.push_back({.type = TYPE_ICCPROFILEDATA, .key = {}, .file = file});
    }
    template <class T> void visit(const std::vector<T>& list) const
    {
        if constexpr (codec::RECORD<T>)
            for (const T& record : list) visit(record);
    }
    template <class T, std::size_t N> void visit(const std::array<T, N>& list) const
    {
        if constexpr (codec::RECORD<T>)
            for (const T& record : list) visit(record);
    }
    template <class T> void visit(const T& value) const
    {
        if constexpr (codec::RECORD<T>) T::fields(value, *this);
    }
};

template <std::size_t Type> constexpr TYPEENTRY entryOf()
{
    if constexpr (requires { typename ITEMTYPE<Type>::type; }) {
        using ITEM = ItemOf<Type>;
        return {
            .copy = [](const void* from) -> void* { return new ITEM(*static_cast<const ITEM*>(from)); },
            .destroy = [](void* old) { delete static_cast<ITEM*>(old); },
            .equal = [](const void* a, const void* b) { return *static_cast<const ITEM*>(a) == *static_cast<const ITEM*>(b); },
            .encode = [](const void* from, KXMEMBUF& out) { encode(*static_cast<const ITEM*>(from), out); },
            .decode = [](std::span<const unsigned char> bytes) -> void* {
                auto read = std::make_unique<ITEM>();
                return decode(bytes, *read) == 0 ? read.release() : nullptr;
            },
            .references = [](const void* in, std::vector<PACKETREFERENCE>& found) { REFERENCES{found}.visit(*static_cast<const ITEM*>(in)); },
            .list = codec::isVector<ITEM>,
        };
    } else {
        return {};
    }
}

constexpr auto entries = []<std::size_t... Type>(std::index_sequence<Type...>) {
    return std::array{entryOf<Type>()...};
}(std::make_index_sequence<TYPE_CONNECTEDCLIENT + 1>());

const TYPEENTRY& entry(unsigned type)
{
    return entries[type < entries.size() ? type : 0];
}

constexpr struct { unsigned storage_class; const char* name; } names[] = {
    {TYPE_POLLEDJOB, "Polled job list"},
    {TYPE_PAGESETUP, "Pagesetup"},
    {TYPE_PRINTER, "Output"},
    {TYPE_DESTINATION, "Output destination"},
    {TYPE_KXCOMBOCOLOUR, "Colour list"},
    {TYPE_INPUTFILTER, "Input filter"},
    {TYPE_PRODUCTINFO, "Cluster configuration"},
    {TYPE_POLLCACHEENTRY, "Poll cache"},
    {TYPE_USERGUI, "Plug-in settings"},
    {TYPE_SYSTEMSETTINGS, "System settings"},
    {TYPE_REPLACECOLOURS, "Replace-colour set"},
    {TYPE_SEPARATIONTABLE, "Separation table"},
    {TYPE_COLOURADJUSTMENT, "Colour adjustment"},
    {TYPE_OEMINFO, "Product information"},
    {TYPE_PAGESETUPPOOL, "Pagesetup pool"},
    {TYPE_STORED46, "Item of type 46"},
    {TYPE_ICCPROFILEDATA, "ICC profile"},
    {TYPE_ICCTWEAKSET, "ICC tweak set"},
    {TYPE_PAPERPROFILE, "Paper profile"},
    {TYPE_KXDOTGAINCURVE, "Dot-gain curve"},
    {TYPE_STORED64, "Item of type 64"},
    {TYPE_DRAXELFRAME, "Draxel template"},
    {TYPE_STORED73, "Item of type 73"},
    {TYPE_CALCHECKCHART, "Calcheck chart"},
    {TYPE_MEDIASETUP, "Media"},
    {TYPE_USERACCOUNT, "Users"},
    {TYPE_USERGROUP, "Groups"},
    {TYPE_BOOKFILTER, "Book filter"},
    {TYPE_BOOK, "Book list"},
    {TYPE_HOSTTOUSER, "Host-to-user map"},
    {TYPE_STORED92, "Item of type 92"},
    {TYPE_JOBTICKET, "Job ticket"},
};

}  // namespace

PACKETITEM::PACKETITEM(const PACKETITEM& other) : type_(other.type_), item_(other.item_ ? entry(type_).copy(other.item_) : nullptr) {}

PACKETITEM::~PACKETITEM()
{
    if (item_) entry(type_).destroy(item_);
}

bool PACKETITEM::operator==(const PACKETITEM& other) const
{
    return type_ == other.type_ && (!item_ || entry(type_).equal(item_, other.item_));
}

std::vector<PACKETREFERENCE> PACKETITEM::references() const
{
    std::vector<PACKETREFERENCE> found;
    if (item_) entry(type_).references(item_, found);
    return found;
}

void MakePacketDataFromItem(const PACKETITEM& item, KXMEMBUF& out)
{
    if (item.item_) entry(item.type_).encode(item.item_, out);
}

std::optional<PACKETITEM> MakeItemFromPacketData(unsigned type, std::span<const unsigned char> bytes)
{
    if (!entry(type).decode) return std::nullopt;
    void* const item = entry(type).decode(bytes);
    if (!item) return std::nullopt;
    return PACKETITEM(type, item);
}

unsigned storageclassFlags(unsigned storage_class)
{
    return entry(storage_class).list ? unsigned{CLASS_LIST} : 0;
}

const char* storageclassHumanReadableName(unsigned storage_class)
{
    const auto found = std::ranges::find(names, storage_class, &std::decay_t<decltype(*names)>::storage_class);
    return found == std::end(names) ? "" : found->name;
}
