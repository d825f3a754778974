/*
 * Gives PACKETITEM, which holds a bare pointer and a type number, the behaviour of a value. A
 * table built at compile time has, for each number with an item type, functions that cast the
 * pointer back and copy, destroy, compare, encode, decode or walk the item. All of them rely on
 * number and pointer belonging together, which make guarantees. A second table holds the names of
 * the stored classes.
 */
#include "kxlib/items/packet.h"

#include "kxlib/items/codec.h"
#include "kxlib/items/json.h"
#include "kxlib/items/records.h"

#include <algorithm>

namespace {

// What is done with each reference of an item.
struct REFERENCEVISITOR {
    // The key is passed by reference, so that one walk serves both for listing keys and for
    // replacing them.
    std::function<void(unsigned storage_class, KXKEY_ELEMENT& key)> key;
    std::function<void(const ICCFILE& file)> file;
};

// What is done with an item whose type is known only by its number.
struct TYPEENTRY {
    void* (*copy)(const void*) = nullptr;  // null: no such type
    void (*destroy)(void*) = nullptr;
    bool (*equal)(const void*, const void*) = nullptr;
    void (*encode)(const void*, KXMEMBUF&) = nullptr;
    std::optional<PACKETITEM> (*decode)(std::span<const unsigned char>, KXDECODEROOM&) = nullptr;
    void (*visit)(void*, const REFERENCEVISITOR&) = nullptr;
    bool list = false;
};

// Walks an item down to its keys and profile names: T::fields calls the operator with each field,
// overload resolution picks the fitting visit, and records lead back into T::fields. A plain
// KXKEY_ELEMENT lands in the general visit and is not reported, as its type tells no class.
struct REFERENCES {
    const REFERENCEVISITOR& found;

    template <class T> void operator()(const char*, T& field) const { visit(field); }
    template <unsigned Class> void visit(KXKEYTO<Class>& key) const
    {
        // Unset keys are passed over, so changeKeys can't fill in a key that was missing.
        if (key.isSet()) found.key(Class, key);
    }
    void visit(ICCFILE& file) const
    {
        if (!file.empty()) found.file(file);
    }
    template <class T> void visit(std::vector<T>& list) const
    {
        // Elements that are no records, such as bytes, are not looked at one by one.
        if constexpr (codec::RECORD<T>)
            for (T& record : list) visit(record);
    }
    template <class T, std::size_t N> void visit(std::array<T, N>& list) const
    {
        if constexpr (codec::RECORD<T>)
            for (T& record : list) visit(record);
    }
    template <class T> void visit(T& value) const
    {
        // The recursion ends here for numbers, texts and other values without fields.
        if constexpr (codec::RECORD<T>) T::fields(value, *this);
    }
};

template <std::size_t Type> constexpr TYPEENTRY entryOf()
{
    if constexpr (requires { typename ITEMTYPE<Type>::type; }) {
        using ITEM = ItemOf<Type>;
        // The lambdas capture nothing and so convert to plain function pointers. Their casts are
        // unchecked: the pointer must come from an item of this very type.
        return {
            .copy = [](const void* from) -> void* { return new ITEM(*static_cast<const ITEM*>(from)); },
            .destroy = [](void* old) { delete static_cast<ITEM*>(old); },
            .equal = [](const void* a,
                        const void* b) { return *static_cast<const ITEM*>(a) == *static_cast<const ITEM*>(b); },
            .encode = [](const void* from, KXMEMBUF& out) { encode(*static_cast<const ITEM*>(from), out); },
            .decode =
                [](std::span<const unsigned char> bytes, KXDECODEROOM& room) {
                    // Decodes in place into a default item. If getWhole refuses the bytes, the
                    // item is dropped, so a caller never gets a half-filled one.
                    std::optional item = PACKETITEM::make<Type>({});
                    codec::INSIDE inside;
                    if (!codec::DECODER(bytes, inside, room).getWhole(*item->template get<Type>())) item.reset();
                    return item;
                },
            .visit = [](void* in, const REFERENCEVISITOR& found) { REFERENCES{found}.visit(*static_cast<ITEM*>(in)); },
            .list = codec::isVector<ITEM>,
        };
    } else {
        return {};
    }
}

constexpr auto entries = []<std::size_t... Type>(std::index_sequence<Type...>)
{
    return std::array{entryOf<Type>()...};
}
(std::make_index_sequence<TYPE_CONNECTEDCLIENT + 1>());

// A number past the end is led to entry 0, the type of an item that holds nothing, so the index
// stays inside the table. The pointers of an entry may still be null.
const TYPEENTRY& entry(unsigned type) { return entries[type < entries.size() ? type : 0]; }

// STORED(PRINTER, "Output") becomes {TYPE_PRINTER, "PRINTER", "Output"}: the second is what
// storageclassNamed looks for, the third what people see.
#define STORED(NAME, SHOWN)       \
    {                             \
        TYPE_##NAME, #NAME, SHOWN \
    }
constexpr struct {
    unsigned storage_class;
    const char* name;
    const char* shown;
} names[] = {
    STORED(POLLEDJOB, "Polled job list"),
    STORED(PAGESETUP, "Pagesetup"),
    STORED(PRINTER, "Output"),
    STORED(DESTINATION, "Output destination"),
    STORED(KXCOMBOCOLOUR, "Colour list"),
    STORED(INPUTFILTER, "Input filter"),
    STORED(PRODUCTINFO, "Cluster configuration"),
    STORED(POLLCACHEENTRY, "Poll cache"),
    STORED(USERGUI, "Plug-in settings"),
    STORED(SYSTEMSETTINGS, "System settings"),
    STORED(REPLACECOLOURS, "Replace-colour set"),
    STORED(SEPARATIONTABLE, "Separation table"),
    STORED(COLOURADJUSTMENT, "Colour adjustment"),
    STORED(OEMINFO, "Product information"),
    STORED(PAGESETUPPOOL, "Pagesetup pool"),
    STORED(STORED46, "Item of type 46"),
    STORED(ICCPROFILEDATA, "ICC profile"),
    STORED(ICCTWEAKSET, "ICC tweak set"),
    STORED(PAPERPROFILE, "Paper profile"),
    STORED(KXDOTGAINCURVE, "Dot-gain curve"),
    STORED(STORED64, "Item of type 64"),
    STORED(DRAXELFRAME, "Draxel template"),
    STORED(STORED73, "Item of type 73"),
    STORED(CALCHECKCHART, "Calcheck chart"),
    STORED(MEDIASETUP, "Media"),
    STORED(USERACCOUNT, "Users"),
    STORED(USERGROUP, "Groups"),
    STORED(BOOKFILTER, "Book filter"),
    STORED(BOOK, "Book list"),
    STORED(HOSTTOUSER, "Host-to-user map"),
    STORED(STORED92, "Item of type 92"),
    STORED(JOBTICKET, "Job ticket"),
};

}  // namespace

// A deep copy. type_ is declared before item_ and so is set first, which the lookup for item_
// depends on.
PACKETITEM::PACKETITEM(const PACKETITEM& other)
    : type_(other.type_), item_(other.item_ ? entry(type_).copy(other.item_) : nullptr)
{
}

PACKETITEM::~PACKETITEM()
{
    // An item that has been moved from holds a null pointer and has nothing to destroy.
    if (item_) entry(type_).destroy(item_);
}

bool PACKETITEM::operator==(const PACKETITEM& other) const
{
    // The types are compared first, because equal casts both pointers to the same type. With equal
    // types either both hold an item or neither does.
    return type_ == other.type_ && (!item_ || entry(type_).equal(item_, other.item_));
}

std::vector<PACKETREFERENCE> PACKETITEM::references() const
{
    std::vector<PACKETREFERENCE> found;
    const REFERENCEVISITOR list{.key =
                                    [&](unsigned storage_class, KXKEY_ELEMENT& key) {
                                        found.push_back({storage_class, key, {}});
                                    },
                                .file =
                                    [&](const ICCFILE& file) {
                                        found.push_back({TYPE_ICCPROFILEDATA, {}, file});
                                    }};
    // The walk takes a mutable pointer even in this const method; the functions in `list` just
    // copy what they are shown.
    if (item_) entry(type_).visit(item_, list);
    return found;
}

void PACKETITEM::changeKeys(const std::function<void(unsigned storage_class, KXKEY_ELEMENT& key)>& change)
{
    // The file function does nothing but has to be there, as calling an empty std::function
    // throws. For the same reason `change` must not be empty.
    if (item_) entry(type_).visit(item_, {.key = change, .file = [](const ICCFILE&) {}});
}

void MakePacketDataFromItem(const PACKETITEM& item, KXMEMBUF& out)
{
    // An item that holds nothing adds no bytes.
    if (item.item_) entry(item.type_).encode(item.item_, out);
}

std::optional<PACKETITEM> MakeItemFromPacketData(unsigned type, std::span<const unsigned char> bytes)
{
    // A fresh room for this one call; the overload below lets a caller use one room for several.
    KXDECODEROOM room;
    return MakeItemFromPacketData(type, bytes, room);
}

std::optional<PACKETITEM> MakeItemFromPacketData(unsigned type, std::span<const unsigned char> bytes,
                                                 KXDECODEROOM& room)
{
    // Null for numbers without an item type, which therefore give the same empty answer as damaged
    // bytes.
    return entry(type).decode ? entry(type).decode(bytes, room) : std::nullopt;
}

unsigned storageclassFlags(unsigned storage_class) { return entry(storage_class).list ? unsigned{CLASS_LIST} : 0; }

const char* storageclassHumanReadableName(unsigned storage_class)
{
    // The struct of the table has no name, so its type is taken from an element to point at the
    // member.
    const auto found = std::ranges::find(names, storage_class, &std::decay_t<decltype(*names)>::storage_class);
    return found == std::end(names) ? "" : found->shown;
}

unsigned storageclassNamed(const std::string& name)
{
    // Matches the whole name with its case: "PRINTER" is found, "Printer" and the shown "Output"
    // are not.
    const auto found = std::ranges::find_if(names, [&](const auto& entry) { return name == entry.name; });
    return found == std::end(names) ? 0 : found->storage_class;
}
