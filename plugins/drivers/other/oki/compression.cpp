#include "plugins/drivers/other/oki/compression.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace oki {
namespace {

constexpr unsigned MOST_LITERALS = 8;
constexpr std::size_t LONG_RUN = 31;  // from here on, further bytes hold the rest of a run's length

std::uint64_t eightBytes(const std::uint8_t* bytes)
{
    std::uint64_t word;
    std::memcpy(&word, bytes, sizeof word);
    return word;
}

// The first column from `column` on at which `difference`, of eight bytes, isn't 0; or one shortly before `end`.
template <class Difference> std::size_t skipEqual(std::size_t column, std::size_t end, const Difference& difference)
{
    static_assert(std::endian::native == std::endian::little);
    for (; column + 8 <= end; column += 8)
        if (const std::uint64_t bits = difference(column)) return column + unsigned(std::countr_zero(bits)) / 8;
    return column;
}

// What was learnt is kept apart for the columns of one period of the printer's screen.
template <unsigned Period> class ENCODER {
public:
    explicit ENCODER(std::uint8_t* out) : out_(out) {}
    std::uint8_t* end() const { return out_; }

    void encodeRow(const std::uint8_t* row, const std::uint8_t* above, std::size_t length)
    {
        const std::size_t last = length - 1;  // always a literal, so no group spans rows
        unsigned literals = MOST_LITERALS;    // of the open group; full: there is none
        std::uint8_t* command = nullptr;
        for (std::size_t column = 0; column < length; ++column) {
            const std::size_t first = column;
            column = use_above_ ? skipLikeAbove(row, above, column, last) : skipLearnt(row, above, column, last);
            if (column > first || literals == MOST_LITERALS) {
                command = beginGroup(column - first);
                literals = 0;
            } else {
                *command += 1 << 5;
            }
            ++literals;
            *out_++ = row[column];
            learn(row[column], above[column], column);
        }
    }

private:
    static std::size_t context(unsigned nibble, std::size_t column) { return 16 * (column % Period) + nibble; }
    std::uint8_t learnt(std::uint8_t above, std::size_t column) const
    {
        return high_[context(above >> 4, column)] | low_[context(above & 15, column)];
    }

    void learn(std::uint8_t byte, std::uint8_t above, std::size_t column)
    {
        use_above_ = byte != learnt(above, column) && (use_above_ || byte == above);
        high_[context(above >> 4, column)] = byte & 0xF0;
        low_[context(above & 15, column)] = byte & 0x0F;
    }

    static std::size_t skipLikeAbove(const std::uint8_t* row, const std::uint8_t* above, std::size_t column,
                                     std::size_t end)
    {
        column = skipEqual(column, end, [=](std::size_t at) { return eightBytes(row + at) ^ eightBytes(above + at); });
        while (column < end && row[column] == above[column]) ++column;
        return column;
    }

    // Once a whole period was predicted, so is all that repeats it in both rows.
    std::size_t skipLearnt(const std::uint8_t* row, const std::uint8_t* above, std::size_t column,
                           std::size_t end) const
    {
        const auto change = [=](std::size_t at) {
            return (eightBytes(row + at) ^ eightBytes(row + at - Period)) |
                   (eightBytes(above + at) ^ eightBytes(above + at - Period));
        };
        const std::size_t after_period = column + Period;
        while (column < end && row[column] == learnt(above[column], column))
            if (++column >= after_period) column = skipEqual(column, end, change);
        return column;
    }

    // Writes the run, and answers the command byte, which counts the literals after the first.
    std::uint8_t* beginGroup(std::size_t run)
    {
        std::uint8_t* const command = out_++;
        *command = std::uint8_t(std::min(run, LONG_RUN));
        if (run < LONG_RUN) return command;
        for (run -= LONG_RUN; run >= 255; run -= 255) *out_++ = 255;
        *out_++ = std::uint8_t(run);
        return command;
    }

    std::array<std::uint8_t, 16 * Period> high_{}, low_{};
    bool use_above_ = false;
    std::uint8_t* out_;
};

template <unsigned Period>
std::uint8_t* encode(std::span<const std::uint8_t> band, std::span<const std::uint8_t> blank_row, std::uint8_t* out)
{
    ENCODER<Period> encoder(out);
    const std::size_t length = blank_row.size();
    for (std::size_t at = 0; at < band.size(); at += length)
        encoder.encodeRow(&band[at], at ? &band[at - length] : blank_row.data(), length);
    return encoder.end();
}

}  // namespace

COMPRESSOR::COMPRESSOR(std::size_t bytes_per_bit_plane, unsigned bits, unsigned rows)
    : bits_(bits), blank_row_(bytes_per_bit_plane)
{
    // A row of four bits a pixel is encoded as four rows. At worst all bytes are literals.
    const std::size_t encoded_rows = std::size_t(rows) * bits, raw = encoded_rows * bytes_per_bit_plane;
    compressed_.resize(raw + raw / MOST_LITERALS + encoded_rows + 16);
}

std::span<const std::uint8_t> COMPRESSOR::compress(std::span<const std::uint8_t> band)
{
    return {compressed_.data(), (bits_ == 1 ? encode<1> : encode<15>)(band, blank_row_, compressed_.data())};
}

}  // namespace oki
