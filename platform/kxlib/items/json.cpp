/*
 * Turns an item into JSON and back without code for any single record: each record lists its own
 * fields through T::fields, and the functors here are called with them. toJson and fromJson look
 * the type number up in a table of function pointers, which leads to the templates written and
 * READER::read; these pick a branch by the kind of the C++ type and recurse into lists and
 * records. The two must stay mirror images, since what one leaves out or turns into text the other
 * has to restore. Nested readers share one error text, to which a failing value adds its path on
 * the way out.
 */
#include "kxlib/items/json.h"

#include "kxlib/items/codec.h"
#include "kxlib/items/records.h"

#include <QJsonArray>
#include <QJsonObject>
#include <algorithm>
#include <charconv>
#include <cmath>

namespace {

constexpr double largest_whole = 9007199254740992;  // 2^53: up to here a JSON number is exact

QString text(const std::string& text) { return QString::fromStdString(text); }

// Forgets the types of the fields, so whoever reads a place must cast it back by position. That
// works because T::fields visits the fields of one record type in the same order for any visitor.
struct FIELDS {  // where a record's fields lie
    std::vector<const void*> places;
    template <class T> void operator()(const char*, const T& field) { places.push_back(&field); }
};

template <class T> QJsonValue written(const T& value, const JSONSTYLE& style);

template <unsigned Class> std::string nameOf(const KXKEYTO<Class>& key, const JSONSTYLE& style)
{
    return style.name_of && key.isSet() ? style.name_of(Class, key) : std::string();
}
std::string nameOf(const KXKEY_ELEMENT&, const JSONSTYLE&) { return {}; }  // it may be of any class

struct WRITER {
    const FIELDS& defaults;
    const JSONSTYLE& style;
    QJsonObject object = {};
    std::size_t at = 0;

    template <class T> void operator()(const char* name, const T& field)
    {
        // The index moves on even for a field that is then left out; otherwise the following
        // fields would be compared with the wrong defaults and cast to the wrong type.
        const bool usual = field == *static_cast<const T*>(defaults.places[at++]);
        if (!usual || style.all_fields) object.insert(QLatin1String(name), written(field, style));
    }
};

template <class T> QJsonValue written(const T& value, const JSONSTYLE& style)
{
    if constexpr (codec::isKey<T>) {
        const std::string name = nameOf(value, style);
        // An unset key or an empty name ends up here. With high 0x2 and low 0x1a the text is
        // "000000020000001a", zero-padded because the reader takes exactly 16 digits for a key.
        return name.empty() ? QString::asprintf("%08x%08x", value.high, value.low) : text(name);
    } else if constexpr (codec::isText<T>) {
        return text(value);
    } else if constexpr (codec::isBytes<T>) {
        return QString::fromLatin1(
            QByteArray(reinterpret_cast<const char*>(value.data()), static_cast<int>(value.size())).toBase64());
    } else if constexpr (codec::isVector<T> || codec::isArray<T>) {
        QJsonArray list;
        for (const auto& element : value) list.append(written(element, style));
        return list;
    } else if constexpr (codec::isOptional<T> || codec::isAttached<T>) {
        // Nothing held becomes null, which the reader turns back into nothing held.
        return value ? written(*value, style) : QJsonValue();
    } else if constexpr (std::is_same_v<T, bool> || std::is_same_v<T, double>) {
        return value;
    } else if constexpr (std::is_enum_v<T>) {
        // By way of 32 unsigned bits, as the reader does it, so a negative enumerator comes out as
        // a large positive number.
        return static_cast<double>(static_cast<std::uint32_t>(value));
    } else if constexpr (std::is_integral_v<T>) {
        // The limit itself already goes out as text: 2^53 + 1 rounds to 2^53 as a double, so the
        // two could not be told apart. 9007199254740991 is still a number.
        if (std::abs(static_cast<double>(value)) >= largest_whole) return text(std::to_string(value));
        return static_cast<double>(value);
    } else {
        // Static, because FIELDS keeps addresses into it, and one default record per type is
        // enough to compare with.
        static const T fresh{};
        FIELDS defaults;
        T::fields(fresh, defaults);
        WRITER writer{defaults, style};
        T::fields(value, writer);
        return writer.object;
    }
}

// The 256 tones of a curve that is given in percent: what is printed where 0 %, 100 % and even steps between them are
// wanted. Empty when the list is no such curve.
std::vector<std::uint8_t> tableOf(const QJsonArray& percents)
{
    // The default of -1 makes anything that is not a number fail the test, instead of counting as
    // 0 %.
    const auto is_percent = [](const QJsonValue& value) { return value.toDouble(-1) >= 0 && value.toDouble() <= 100; };
    if (percents.size() < 2 || !std::ranges::all_of(percents, is_percent)) return {};
    std::vector<std::uint8_t> table;
    for (int tone = 0; tone < 256; ++tone) {
        // Spreads the tones over the gaps between the entries. For [0, 45, 100] tone 64 lies at
        // 0.502, so 22.6 % and table value 58; tone 128 lies at 1.004, so 45.2 % and 115.
        const double place = tone / 255. * (percents.size() - 1);
        // Tone 255 lies exactly on the last entry. Held at the last gap, it takes that gap's far
        // end, and step + 1 stays inside the list.
        const int step = std::min(static_cast<int>(place), percents.size() - 2);
        const double percent = std::lerp(percents[step].toDouble(), percents[step + 1].toDouble(), place - step);
        table.push_back(static_cast<std::uint8_t>(std::lround(percent * 2.55)));
    }
    return table;
}

using KEYOF = std::function<KXKEY_ELEMENT(unsigned, const std::string&)>;

// Each step answers whether it went well. The error grows from the value outwards: "[2]", ".name[2]".
struct READER {
    const KEYOF& key_of;
    std::string& error;
    const QJsonObject* object = nullptr;
    bool is_curve = false;
    // Counts the JSON fields that the record has asked for, to notice those it doesn't know.
    int used = 0;
    bool good = true;

    bool fail(const std::string& reason)
    {
        error = ": " + reason;
        return false;
    }

    template <class T> void operator()(const char* name, T& field)
    {
        // T::fields can't be stopped halfway, so the remaining fields are skipped here and the
        // first error survives.
        if (!good) return;
        const auto found = object->find(QLatin1String(name));
        // An absent field keeps the value it has, normally its default. This is the counterpart of
        // WRITER leaving defaults out.
        if (found == object->end()) return;
        ++used;
        good = read(*found, field);
        if (!good) error = "." + (name + error);
    }

    // Expects `to` to have room for the whole list already; the callers resize it or check its
    // size first.
    template <class List> bool elements(const QJsonArray& list, List& to)
    {
        for (int i = 0; i < list.size(); ++i)
            if (!read(list[i], to[static_cast<std::size_t>(i)])) {
                error = "[" + std::to_string(i) + "]" + error;
                return false;
            }
        return true;
    }

    template <unsigned Class> bool named(const std::string& name, KXKEYTO<Class>& key)
    {
        // Without a lookup function a name can't be resolved, and the unset key leads to the same
        // error as an unknown name.
        key = key_of ? key_of(Class, name) : KXKEY_ELEMENT{};
        return key.isSet() ||
               fail(std::string("there is no ") + storageclassHumanReadableName(Class) + " \"" + name + "\"");
    }
    bool named(const std::string&, KXKEY_ELEMENT&) { return fail("not a key of 16 hexadecimal digits"); }

    template <class T> bool read(const QJsonValue& json, T& value)
    {
        if constexpr (codec::isKey<T>) {
            if (!json.isString()) return fail("not a key");
            const std::string digits = json.toString().toStdString();
            std::uint64_t number = 0;
            const auto end = std::from_chars(digits.data(), digits.data() + digits.size(), number, 16);
            // Anything but 16 hexadecimal digits throughout is tried as a name, so "1a" is a name
            // too. Sixteen zeros are accepted and give an unset key, as WRITER prints one when all
            // fields are wanted.
            if (digits.size() != 16 || end.ptr != digits.data() + 16) return named(digits, value);
            value = T(KXKEY_ELEMENT{static_cast<unsigned>(number), static_cast<unsigned>(number >> 32)});
            return true;
        } else if constexpr (codec::isText<T>) {
            value = T(json.toString().toStdString());
            return json.isString() || fail("not a text");
        } else if constexpr (codec::isBytes<T>) {
            // The flag belongs to the reader of one KXDOTGAINCURVE's fields. A record nested in it
            // gets a reader of its own, with the flag decided anew.
            if (is_curve && json.isArray()) {
                value = tableOf(json.toArray());
                return !value.empty() || fail("not two or more numbers from 0 to 100, as in [0, 45, 100]");
            }
            const auto bytes =
                QByteArray::fromBase64Encoding(json.toString().toLatin1(), QByteArray::AbortOnBase64DecodingErrors);
            value.assign(bytes.decoded.begin(), bytes.decoded.end());
            return (json.isString() && bytes) || fail("not Base64");
        } else if constexpr (codec::isVector<T>) {
            value.resize(static_cast<std::size_t>(json.toArray().size()));
            return json.isArray() ? elements(json.toArray(), value) : fail("not a list");
        } else if constexpr (codec::isArray<T>) {
            // A shorter list is accepted, and the elements after its end keep their values.
            return json.isArray() && json.toArray().size() <= static_cast<int>(value.size())
                       ? elements(json.toArray(), value)
                       : fail("not a list of " + std::to_string(value.size()));
        } else if constexpr (codec::isOptional<T>) {
            if (!json.isNull()) return read(json, value.emplace());
            value.reset();
            return true;
        } else if constexpr (codec::isAttached<T>) {
            // Without its const the content can be filled here first, and is then moved into the
            // new T.
            std::remove_const_t<typename std::remove_reference_t<decltype(value.shared())>::element_type> inside{};
            if (!json.isNull() && !read(json, inside)) return false;
            value = json.isNull() ? T() : T(std::move(inside));
            return true;
        } else if constexpr (std::is_same_v<T, bool>) {
            value = json.toBool();
            return json.isBool() || fail("not true or false");
        } else if constexpr (std::is_same_v<T, double>) {
            value = json.toDouble();
            return json.isDouble() || fail("not a number");
        } else if constexpr (std::is_enum_v<T>) {
            // The range of 32 bits is checked, but not whether the number is one of the
            // enumerators.
            std::uint32_t number = 0;
            const bool good = read(json, number);
            value = static_cast<T>(number);
            return good;
        } else if constexpr (std::is_integral_v<T>) {
            // Whole numbers below 2^53 and texts take the same path through digits, so from_chars
            // checks the range of the field's own type: -1 fails for an unsigned field, 5000000000
            // for one of 32 bits. 1.5 leaves the digits empty and fails as well.
            std::string digits = json.toString().toStdString();
            if (json.isDouble() && std::abs(json.toDouble()) < largest_whole &&
                std::trunc(json.toDouble()) == json.toDouble())
                digits = std::to_string(static_cast<std::int64_t>(json.toDouble()));
            const auto end = std::from_chars(digits.data(), digits.data() + digits.size(), value);
            return (end.ec == std::errc() && end.ptr == digits.data() + digits.size()) ||
                   fail("not a whole number in its range");
        } else {
            if (!json.isObject()) return fail("not an object");
            const QJsonObject fields = json.toObject();
            // The inner reader writes into the same error, so the outer one can put its field name
            // in front.
            READER inner{key_of, error, &fields, std::is_same_v<T, KXDOTGAINCURVE>};
            T::fields(value, inner);
            // Names are unique in a JSON object, so equal counts mean that no field is left over.
            // The names are collected only when the counts differ.
            if (!inner.good || inner.used == fields.size()) return inner.good;
            FIELDNAMES known;
            T::fields(value, known);
            for (const QString& name : fields.keys())
                if (!known.names.contains(name)) error = "." + name.toStdString() + ": there is no such field";
            return false;
        }
    }

    struct FIELDNAMES {
        QStringList names;
        template <class T> void operator()(const char* name, const T&) { names.append(QLatin1String(name)); }
    };
};

// Both pointers are null for a number that has no item type.
struct JSONENTRY {
    QJsonValue (*write)(const PACKETITEM&, const JSONSTYLE&) = nullptr;
    std::optional<PACKETITEM> (*read)(const QJsonValue&, READER&) = nullptr;
};

template <std::size_t Type> constexpr JSONENTRY entryOf()
{
    if constexpr (requires { typename ITEMTYPE<Type>::type; }) {
        return {
            .write = [](const PACKETITEM& item, const JSONSTYLE& style) { return written(*item.get<Type>(), style); },
            .read = [](const QJsonValue& json, READER& reader) -> std::optional<PACKETITEM> {
                // Value-initialised, so fields missing from the JSON end up at their defaults.
                ItemOf<Type> item{};
                if (!reader.read(json, item)) return std::nullopt;
                return PACKETITEM::make<Type>(std::move(item));
            },
        };
    } else {
        return {};
    }
}

// The position in the array is the type number. A type numbered above TYPE_CONNECTEDCLIENT gets no
// entry unless this bound is raised, here and in packet.cpp.
constexpr auto entries = []<std::size_t... Type>(std::index_sequence<Type...>)
{
    return std::array{entryOf<Type>()...};
}
(std::make_index_sequence<TYPE_CONNECTEDCLIENT + 1>());

}  // namespace

QJsonValue toJson(const PACKETITEM& item, const JSONSTYLE& style)
{
    return item.type() ? entries[item.type()].write(item, style) : QJsonValue();
}

std::optional<PACKETITEM> fromJson(unsigned type, const QJsonValue& json, std::string& error, const KEYOF& key_of)
{
    if (type >= entries.size() || !entries[type].read) {
        error = "there is no type " + std::to_string(type);
        return std::nullopt;
    }
    READER reader{key_of, error};
    auto item = entries[type].read(json, reader);
    // Drops the separators that have nothing in front of them: ".name[2]: not a number" becomes
    // "name[2]: not a number", and ": not an object" becomes "not an object". On success the
    // caller's text stays as it was.
    if (!item) error.erase(0, error.find_first_not_of(".: "));
    return item;
}
