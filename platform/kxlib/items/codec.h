#pragma once
// The binary form of records, written once over their field lists. It is slow to compile, so most callers go through
// the table of types (packet.h). The job queue and tests have records become bytes without that.
//
// Numbers are in network byte order. A record is the length of the rest and its fields in order, so a record that ends
// early leaves the last fields at their defaults, and what a newer program added is passed over. Equal records give
// equal bytes.

#include "kxlib/files/membuf.h"
#include "kxlib/items/attached.h"
#include "kxlib/items/decode_room.h"
#include "kxlib/items/keys.h"

#include <array>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <type_traits>
#include <vector>

using KXDIGEST = std::array<std::uint8_t, 32>;

namespace codec {

struct NOVISIT {
    template <class T> void operator()(const char*, T&) const {}
};
template <class T>
concept RECORD = requires(T& record, NOVISIT visit)
{
    T::fields(record, visit);
};

template <class T> constexpr bool isVector = false;
template <class T> constexpr bool isVector<std::vector<T>> = true;
template <class T> constexpr bool isArray = false;
template <class T, std::size_t N> constexpr bool isArray<std::array<T, N>> = true;
template <class T> constexpr bool isOptional = false;
template <class T> constexpr bool isOptional<std::optional<T>> = true;
template <class T> constexpr bool isAttached = false;
template <class T> constexpr bool isAttached<KXATTACHED<T>> = true;
template <class T> constexpr bool isBytes = std::is_same_v<T, std::vector<std::uint8_t>>;
template <class T> constexpr bool isText = std::is_base_of_v<std::string, T>;
template <class T> constexpr bool isKey = std::is_base_of_v<KXKEY_ELEMENT, T>;

struct INSIDE {};  // attached copies are written where they stand

template <class Digest> class ENCODER {
public:
    explicit ENCODER(Digest& digest) : digest_(digest) {}
    const std::vector<std::uint8_t>& bytes() const { return bytes_; }

    template <class T> void operator()(const char*, const T& field) { put(field); }

    template <class T> void put(const T& value)
    {
        if constexpr (isKey<T>) {
            number(value.high);
            number(value.low);
        } else if constexpr (isText<T> || isBytes<T>) {
            number(static_cast<std::uint32_t>(value.size()));
            append(value.data(), value.size());
        } else if constexpr (isVector<T> || isArray<T>) {
            number(static_cast<std::uint32_t>(value.size()));
            for (const auto& element : value) put(element);
        } else if constexpr (isOptional<T>) {
            number(std::uint8_t{value.has_value()});
            if (value) put(*value);
        } else if constexpr (isAttached<T>) {
            number(std::uint8_t{static_cast<bool>(value)});
            if (!value) return;
            if constexpr (std::is_same_v<Digest, INSIDE>) {
                put(*value);
            } else {
                const KXDIGEST digest = digest_(value);
                append(digest.data(), digest.size());
            }
        } else if constexpr (std::is_enum_v<T>) {
            number(static_cast<std::uint32_t>(value));
        } else if constexpr (std::is_same_v<T, double>) {
            number(std::bit_cast<std::uint64_t>(value));
        } else if constexpr (std::is_integral_v<T>) {
            number(value);
        } else {
            static_assert(RECORD<T>, "a record lists its fields with KX_FIELDS");
            const std::size_t start = bytes_.size();
            number(std::uint32_t{0});
            T::fields(value, *this);
            const std::size_t length = bytes_.size() - start - 4;
            for (unsigned i = 0; i < 4; ++i) bytes_[start + i] = static_cast<std::uint8_t>(length >> (24 - 8 * i));
        }
    }

private:
    void append(const void* data, std::size_t size)
    {
        const auto* from = static_cast<const std::uint8_t*>(data);
        bytes_.insert(bytes_.end(), from, from + size);
    }
    template <class Number> void number(Number value)
    {
        std::uint8_t bytes[sizeof value];
        for (std::size_t i = 0; i < sizeof value; ++i)
            bytes[i] = static_cast<std::uint8_t>(static_cast<std::uint64_t>(value) >> (8 * (sizeof value - 1 - i)));
        append(bytes, sizeof value);
    }

    std::vector<std::uint8_t> bytes_;
    Digest& digest_;
};

template <class Find> class DECODER {
public:
    DECODER(std::span<const std::uint8_t> bytes, Find& find, KXDECODEROOM& room)
        : at_(bytes.data()), end_(at_ + bytes.size()), room_(room), find_(find)
    {
        room.grant(bytes.size());
    }
    template <class T> bool getWhole(T& value)  // false: damaged
    {
        if (take(sizeof value)) get(value);
        return !damaged_ && at_ == end_;
    }

    template <class T> void operator()(const char*, T& field)
    {
        if (at_ != end_ && !damaged_) get(field);  // a record of an older program ends early
    }

    template <class T> void get(T& value)
    {
        if constexpr (isKey<T>) {
            number(value.high);
            number(value.low);
        } else if constexpr (isText<T> || isBytes<T>) {
            const std::size_t size = count();
            value.assign(at_, at_ + size);
            at_ += size;
        } else if constexpr (isVector<T>) {
            using ELEMENT = typename T::value_type;
            const std::size_t size = count();
            if (!take(size * sizeof(ELEMENT))) return;
            value.resize(size);
            for (std::size_t i = 0; i < size && !damaged_; ++i) get(value[i]);
        } else if constexpr (isArray<T>) {
            const std::size_t size = count();
            typename T::value_type further{};
            for (std::size_t i = 0; i < size && !damaged_; ++i) get(i < value.size() ? value[i] : further);
        } else if constexpr (isOptional<T>) {
            if (flag()) get(value.emplace());
        } else if constexpr (isAttached<T>) {
            if (!flag()) return;
            if constexpr (std::is_same_v<Find, INSIDE>) {
                std::remove_const_t<typename std::remove_reference_t<decltype(value.shared())>::element_type> inside{};
                if (!take(sizeof inside)) return;
                get(inside);
                value = T(std::move(inside));
            } else {
                KXDIGEST digest{};
                if (left() < digest.size()) return fail();
                std::memcpy(digest.data(), at_, digest.size());
                at_ += digest.size();
                if (!find_(digest, value)) fail();
            }
        } else if constexpr (std::is_enum_v<T>) {
            std::uint32_t bits = 0;
            number(bits);
            value = static_cast<T>(bits);
        } else if constexpr (std::is_same_v<T, double>) {
            std::uint64_t bits = 0;
            number(bits);
            value = std::bit_cast<double>(bits);
            if (!std::isfinite(value))
                fail();  // no setting or size is one of these, and arithmetic isn't ready for them
        } else if constexpr (std::is_same_v<T, bool>) {
            value = flag();
        } else if constexpr (std::is_integral_v<T>) {
            number(value);
        } else {
            static_assert(RECORD<T>, "a record lists its fields with KX_FIELDS");
            const std::size_t size = count();
            if (++depth_ > 16) return fail();
            const std::uint8_t* const outer = std::exchange(end_, at_ + size);
            T::fields(value, *this);
            if (!damaged_) at_ = end_;  // fields that this program doesn't know
            end_ = outer;
            --depth_;
        }
    }

private:
    std::size_t left() const { return static_cast<std::size_t>(end_ - at_); }
    void fail()
    {
        damaged_ = true;
        at_ = end_;
    }
    template <class Number> void number(Number& value)
    {
        if (left() < sizeof value) return fail();
        std::uint64_t bits = 0;
        for (std::size_t i = 0; i < sizeof value; ++i) bits = bits << 8 | at_[i];
        value = static_cast<Number>(bits);
        at_ += sizeof value;
    }
    bool flag()
    {
        std::uint8_t value = 0;
        number(value);
        if (value > 1) fail();
        return value == 1;
    }
    // A length or count; each byte and each element takes at least one byte.
    std::size_t count()
    {
        std::uint32_t value = 0;
        number(value);
        if (value > left()) fail();
        return damaged_ ? 0 : value;
    }
    bool take(std::size_t size)
    {
        if (!room_.take(size)) fail();
        return !damaged_;
    }

    const std::uint8_t* at_;
    const std::uint8_t* end_;
    KXDECODEROOM& room_;
    Find& find_;
    unsigned depth_ = 0;
    bool damaged_ = false;
};

}  // namespace codec

// For the job queue, which stores equal attached copies once. KXDIGEST digest(const KXATTACHED<T>&) gives what stands
// for a copy; bool find(const KXDIGEST&, KXATTACHED<T>&) fetches it, false: it is gone, and the record counts as
// damaged.
template <class Record, class Digest> void encode(const Record& record, KXMEMBUF& out, Digest&& digest)
{
    codec::ENCODER<std::remove_reference_t<Digest>> encoder(digest);
    encoder.put(record);
    out.append(encoder.bytes().data(), encoder.bytes().size());
}
template <class Record, class Find> int decode(std::span<const unsigned char> bytes, Record& record, Find&& find)
{
    KXDECODEROOM room;
    Record read{};
    if (!codec::DECODER(bytes, find, room).getWhole(read)) return -1;
    record = std::move(read);
    return 0;
}

// -1: damaged, and the record stays as it was. Nothing is allocated beyond what the bytes can hold.
template <class Record> void encode(const Record& record, KXMEMBUF& out) { encode(record, out, codec::INSIDE{}); }
template <class Record> int decode(std::span<const unsigned char> bytes, Record& record)
{
    return decode(bytes, record, codec::INSIDE{});
}
