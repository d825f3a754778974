/*
 * Checks that items come back unchanged from their binary and JSON forms, and that damaged or
 * oversized input is refused. One test goes through the type numbers, fills a random record for
 * each type there is, and has holds send it through bytes, cut and altered bytes and JSON; grows
 * then reads it with fewer and with more fields. Random values come from one shared engine, so
 * what a type gets depends on the draws before it. The other tests use fixed input for single
 * rules: memory and nesting limits, finite numbers, references, JSON errors and attached copies.
 */
#include "kxlib/items/codec.h"
#include "kxlib/items/json.h"
#include "kxlib/items/packet.h"
#include "kxlib/items/records.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <gtest/gtest.h>
#include <limits>
#include <random>

namespace {

std::mt19937 engine(7);
// The highest value is included: upTo(2) gives 0, 1 or 2. The largest unsigned value must not be
// passed, since adding 1 wraps it to 0 and the remainder would divide by zero.
unsigned upTo(unsigned highest) { return static_cast<unsigned>(engine() % (highest + 1)); }

// Fills every field; lists hold one to three elements, but few levels of them.
struct FILL {
    // Rises for list elements, optionals and attached copies, not for arrays or plain nested
    // records. From 4 on lists stay empty, which ends a type that holds lists of itself, such as
    // DRAXELFRAME.
    unsigned depth = 0;

    template <class T> void operator()(const char*, T& field) const { fill(field); }
    template <class T> void fill(T& value) const
    {
        if constexpr (codec::isText<T>) {
            const char* const texts[] = {"", "Grün & weiß", "a\"b\\c\n", "0123456789abcdef", "plain"};
            value = T(texts[upTo(4)]);
        } else if constexpr (codec::isBytes<T>) {
            value.resize(upTo(40));
            for (auto& byte : value) byte = static_cast<std::uint8_t>(engine());
        } else if constexpr (codec::isVector<T>) {
            value.resize(depth < 4 ? 1 + upTo(2) : 0);
            for (auto& element : value) FILL{depth + 1}.fill(element);
        } else if constexpr (codec::isArray<T>) {
            for (auto& element : value) fill(element);
        } else if constexpr (codec::isOptional<T>) {
            if (upTo(3)) FILL{depth + 1}.fill(value.emplace());
        } else if constexpr (codec::isAttached<T>) {
            std::remove_const_t<typename std::remove_reference_t<decltype(value.shared())>::element_type> inside{};
            FILL{depth + 1}.fill(inside);
            value = T(std::move(inside));
        } else if constexpr (codec::isKey<T>) {
            value = T(KXKEY_ELEMENT{upTo(3), static_cast<unsigned>(engine())});
        } else if constexpr (std::is_same_v<T, double>) {
            value = (static_cast<double>(engine()) - 2e9) / 1024;
        } else if constexpr (std::is_same_v<T, bool>) {
            value = upTo(1);
        } else if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) {
            // Shifting by up to 32 bits reaches the upper half of 64-bit fields; narrower ones
            // keep the lowest bits. An enum may get a number that has no name, and that must come
            // back too.
            value = static_cast<T>(std::uint64_t{engine()} << upTo(32) ^ engine());
        } else {
            T::fields(value, *this);
        }
    }
};

// Fields are put one by one, so no record length stands in front of them; withLength adds one that
// fits the part kept.
struct FIELDENDS {  // where each field ends in the bytes
    codec::ENCODER<codec::INSIDE>& encoder;
    std::vector<std::size_t>& ends;
    template <class T> void operator()(const char*, const T& field) const
    {
        encoder.put(field);
        ends.push_back(encoder.bytes().size());
    }
};
struct PLACES {
    std::vector<void*>& places;
    template <class T> void operator()(const char*, T& field) const { places.push_back(&field); }
};
// Fields are paired by position alone, so the cast holds only for defaults that PLACES gathered
// from the same record type.
struct DEFAULTSFROM {  // gives the fields from that one on their defaults
    std::size_t first;
    const std::vector<void*>& defaults;
    std::size_t& at;
    template <class T> void operator()(const char*, T& field) const
    {
        if (at >= first) field = *static_cast<T*>(defaults[at]);
        ++at;
    }
};

std::vector<std::uint8_t> withLength(std::vector<std::uint8_t> fields)
{
    KXMEMBUF record;
    record.putULong(static_cast<std::uint32_t>(fields.size()));
    record.append(fields.data(), fields.size());
    return {record.ptr(), record.ptr() + record.size()};
}

// Older and newer programs read each other.
template <class Record> void grows(const Record& record)
{
    codec::INSIDE inside;
    codec::ENCODER<codec::INSIDE> encoder(inside);
    std::vector<std::size_t> ends{0};
    Record::fields(record, FIELDENDS{encoder, ends});
    std::vector<std::uint8_t> fields = encoder.bytes();
    Record fresh{};
    std::vector<void*> defaults;
    // The pointers lead into fresh, which must stay alive and unchanged until the loop is done.
    Record::fields(fresh, PLACES{defaults});

    // kept is the number of leading fields that the older program wrote. For PAGEFILETYPE, ends is
    // 0, 4, 8: with kept = 1 the record has 4 bytes, code is read and code2 must be at its
    // default.
    for (std::size_t kept = 0; kept < ends.size(); ++kept) {
        Record expected = record, read{};
        std::size_t at = 0;
        Record::fields(expected, DEFAULTSFROM{kept, defaults, at});
        ASSERT_EQ(decode(withLength({fields.begin(), fields.begin() + static_cast<std::ptrdiff_t>(ends[kept])}), read),
                  0)
            << "field " << kept;
        EXPECT_TRUE(read == expected) << "field " << kept;
    }
    // Three bytes stand for a newer program's field. They are counted in the length, so the
    // decoder has to skip to the record's end instead of finding bytes left over.
    fields.insert(fields.end(), {1, 2, 3});
    Record read{};
    ASSERT_EQ(decode(withLength(fields), read), 0);
    EXPECT_TRUE(read == record);
}

template <unsigned Type> void holds()
{
    SCOPED_TRACE("type " + std::to_string(Type));
    ItemOf<Type> record{};
    FILL{}.fill(record);
    const PACKETITEM item = PACKETITEM::make<Type>(record);
    KXMEMBUF buffer;
    MakePacketDataFromItem(item, buffer);
    const std::vector<std::uint8_t> bytes(buffer.ptr(), buffer.ptr() + buffer.size());

    const auto read = MakeItemFromPacketData(Type, bytes);
    ASSERT_TRUE(read);
    EXPECT_TRUE(*read == item);
    EXPECT_TRUE(*read->template get<Type>() == record);

    for (int i = 0; i < 50; ++i) {
        // The cut drops at least the last byte, so the length or count at the front promises more
        // than is there.
        const std::size_t cut = upTo(static_cast<unsigned>(bytes.size()) - 1);
        EXPECT_FALSE(MakeItemFromPacketData(Type, std::span(bytes).first(cut))) << cut;
        auto changed = bytes;
        // One to four bytes change, perhaps to the value they had, so the result may still decode
        // and refusal can't be demanded.
        for (unsigned changes = 1 + upTo(3); changes > 0; --changes)
            changed[upTo(static_cast<unsigned>(bytes.size()) - 1)] = static_cast<std::uint8_t>(engine());
        if (const auto other = MakeItemFromPacketData(Type, changed)) {  // what is still a record is a usable one
            KXMEMBUF again;
            MakePacketDataFromItem(*other, again);
            EXPECT_TRUE(MakeItemFromPacketData(Type, {again.ptr(), again.size()}));
        }
    }

    std::string error;
    const auto fromText = fromJson(Type, toJson(item), error, {});
    ASSERT_TRUE(fromText) << error;
    EXPECT_TRUE(*fromText == item);

    // For a list type the fields belong to its elements. front() exists because FILL gives a list
    // at depth 0 at least one.
    if constexpr (codec::isVector<ItemOf<Type>>) grows(record.front());
    else grows(record);
}

template <std::size_t Type> void holdsWhenThere()
{
    if constexpr (requires { typename ITEMTYPE<Type>::type; }) holds<Type>();
}

}  // namespace

TEST(Items, everyTypeIsBytesAndBack)
{
    // Numbers without a type are passed over. A type numbered above TYPE_CONNECTEDCLIENT is not
    // tested unless this bound is raised.
    [&]<std::size_t... Type>(std::index_sequence<Type...>) { (holdsWhenThere<Type>(), ...); }
    (std::make_index_sequence<TYPE_CONNECTEDCLIENT + 1>());
    EXPECT_FALSE(MakeItemFromPacketData(10, {}));
    EXPECT_FALSE(MakeItemFromPacketData(0x80000000, {}));
}

TEST(Items, smallInputNeverTakesMuchMemory)
{
    // An empty colour has 4 bytes and takes more than 200.
    KXMEMBUF flat;
    // The count passes the check against the bytes left, 16,000,000. The room is 1 MiB plus 16
    // times the 16,000,004 bytes, about 257 million, while the colours would need over 800
    // million, so they are refused before the list is resized.
    flat.putULong(4'000'000);
    for (int i = 0; i < 4'000'000; ++i) flat.putULong(0);
    EXPECT_FALSE(MakeItemFromPacketData(TYPE_KXCOMBOCOLOUR, {flat.ptr(), flat.size()}));

    std::vector<DRAXELFRAME> frames(1);
    for (unsigned deep = 1; deep <= 17; ++deep) {
        KXMEMBUF bytes;
        encode(frames, bytes);
        EXPECT_EQ(MakeItemFromPacketData(TYPE_DRAXELFRAME, {bytes.ptr(), bytes.size()}).has_value(), deep <= 16)
            << deep;
        // Each pass wraps the last list in one more frame. The decoder counts records inside each
        // other and fails at the 17th.
        std::vector<DRAXELFRAME> outer(1);
        outer[0].content = std::move(frames);
        frames = std::move(outer);
    }
}

TEST(Items, holdOnlyNumbersThatCanBeReckonedWith)
{
    using LIMITS = std::numeric_limits<double>;
    for (const double angle : {LIMITS::max(), LIMITS::infinity(), -LIMITS::infinity(), LIMITS::quiet_NaN()}) {
        KXMEMBUF bytes;
        MakePacketDataFromItem(PACKETITEM::make<TYPE_PAGESETUP>({.rotation_angle = angle}), bytes);
        EXPECT_EQ(MakeItemFromPacketData(TYPE_PAGESETUP, {bytes.ptr(), bytes.size()}).has_value(),
                  angle == LIMITS::max())
            << angle;
    }
}

TEST(Items, referencesComeFromKeysAndProfiles)
{
    PAGESETUP pagesetup;
    pagesetup.key = KXKEY_ELEMENT{1, 2};
    pagesetup.rgb_profile = "sRGB.icc";
    pagesetup.media_key = KXKEY_ELEMENT{0, 3};  // names nothing
    pagesetup.render_effects = {{.plugin_file_name = "blur.so", .settings_key = KXKEY_ELEMENT{4, 5}}};
    pagesetup.device_spots.resize(1);
    pagesetup.device_spots[0].dotgain_key = KXKEY_ELEMENT{6, 7};
    // Expected in this order: the page set-up's own key, the profile, the effect's settings and
    // the spot's dot-gain curve. media_key is left out.
    const auto found = PACKETITEM::make<TYPE_PAGESETUP>(pagesetup).references();
    ASSERT_EQ(found.size(), 4u);
    EXPECT_EQ(found[0].type, TYPE_PAGESETUP);
    EXPECT_EQ(found[1].file, "sRGB.icc");
    EXPECT_EQ(found[2].type, TYPE_USERGUI);
    EXPECT_EQ(found[3].key, (KXKEY_ELEMENT{6, 7}));
}

TEST(Items, jsonNamesItemsAndItsErrors)
{
    const auto key_of = [](unsigned storage_class, const std::string& name) {
        return storage_class == TYPE_PRINTER && name == "Heron" ? KXKEY_ELEMENT{1, 2} : KXKEY_ELEMENT{};
    };
    const struct {
        const char *json, *error;
    } cases[] = {
        {R"({"printer_key": "Heron", "logo": {"path": "a.png"}, "halftones": [{"ruling": 60}]})", ""},
        {R"({"printer_key": "Egret"})", "printer_key: there is no Output \"Egret\""},
        {R"({"halftones": [{}, {"rulling": 60}]})", "halftones[1].rulling: there is no such field"},
        {R"({"copies": -1})", "copies: not a whole number in its range"},
        {R"({"copies": "many"})", "copies: not a whole number in its range"},
        {R"([])", "not an object"},
    };
    for (const auto& c : cases) {
        std::string error;
        const QJsonDocument document = QJsonDocument::fromJson(c.json);
        // An array is passed as it is, because object() would turn it into an empty object, which
        // is a valid page set-up.
        const auto item = fromJson(
            TYPE_PAGESETUP, document.isArray() ? QJsonValue(document.array()) : document.object(), error, key_of);
        EXPECT_EQ(error, c.error);
        EXPECT_EQ(item.has_value(), error.empty());
        if (item) {
            EXPECT_EQ(item->get<TYPE_PAGESETUP>()->printer_key, (KXKEY_ELEMENT{1, 2}));
        }
    }
    // Fields at their defaults are not written.
    EXPECT_EQ(toJson(PACKETITEM::make<TYPE_PAGESETUP>({})), QJsonValue(QJsonObject()));
}

TEST(Items, jobQueueKeepsAttachedCopiesApart)
{
    KXJOB job;
    job.media = MEDIASETUP{.driver_file_name = "heron.so"};
    KXMEMBUF bytes;
    encode(job, bytes, [](const auto&) { return KXDIGEST{9}; });
    KXJOB read;
    const auto find = [&](const KXDIGEST& digest, auto& attached) {
        // The decoder calls find for every attached type in KXJOB, but job.media can be assigned
        // to only one of them, so the choice is made at compile time.
        if constexpr (std::is_same_v<decltype(attached), KXATTACHED<MEDIASETUP>&>) attached = job.media;
        return digest[0] == 9;
    };
    ASSERT_EQ(decode(std::span(bytes.ptr(), bytes.size()), read, find), 0);
    // Compares the pointers: the job read shares the copy that find supplied.
    EXPECT_EQ(read.media.shared(), job.media.shared());
    EXPECT_EQ(decode(std::span(bytes.ptr(), bytes.size()), read, [](const KXDIGEST&, auto&) { return false; }), -1);
}
