/*
 * The constructor works out the sizes of a plane before and after conversion and, for 10 and 12
 * bits, a table from sample to printer level. `convert` then picks one way by the two depths:
 * rearranging bit planes, passing the plane through, cutting to 8 bits, or looking up levels and
 * packing them without gaps.
 */
#include "plugins/drivers/canon/common/plane_format.h"

#include "kxlib/raster/kernels.h"

#include <algorithm>

namespace canon {
namespace {

// A group is the fewest samples that fill whole bytes: four in five bytes at 10 bits, two in three bytes at 12.
constexpr unsigned groupSamples(unsigned bits) { return bits == 10 ? 4 : 2; }
constexpr unsigned groupBytes(unsigned bits) { return groupSamples(bits) * bits / 8; }

// The last group of a row is filled up with this sample, whatever the depth of the line.
constexpr unsigned padding_sample = 255;

// The levels are joined with the first one on top and written from the highest byte down, whatever
// the machine's byte order. At 12 bits the levels 0xABC and 0xDEF become AB CD EF.
template <unsigned Bits, class Sample>
void packGroup(const Sample* __restrict samples, const std::uint16_t* __restrict levels, std::uint8_t* __restrict to)
{
    std::uint64_t group = 0;
    for (unsigned i = 0; i < groupSamples(Bits); ++i) group = group << Bits | levels[samples[i]];
    for (unsigned i = 0; i < groupBytes(Bits); ++i) to[i] = std::uint8_t(group >> 8 * (groupBytes(Bits) - 1 - i));
}

template <unsigned Bits, class Sample>
void packLevels(const Sample* samples, std::size_t count, const std::uint16_t* levels, std::uint8_t* to)
{
    constexpr unsigned group = groupSamples(Bits);
    for (; count >= group; count -= group, samples += group, to += groupBytes(Bits))
        packGroup<Bits>(samples, levels, to);
    if (count == 0) return;
    // The rest is copied so that packGroup doesn't read behind the row. Five samples at 10 bits
    // give one full group, then a group of one sample and three paddings. The paddings go through
    // `levels` too: 255 becomes 1023 from 8 bits, but 4 from 16.
    Sample last[group];
    for (unsigned i = 0; i < group; ++i) last[i] = i < count ? samples[i] : Sample(padding_sample);
    packGroup<Bits>(last, levels, to);
}

}  // namespace

// Below 8 bits a line holds one bit plane per bit: 100 bytes at 2 bits make 200. From 8 bits on
// the count is in samples, so 100 make 100 bytes, or 200 at 16 bits.
PLANEFORMAT::PLANEFORMAT(unsigned line_bits, unsigned printer_bits, std::size_t bytes_per_plane_line)
    : line_bits_(line_bits), printer_bits_(printer_bits), count_(bytes_per_plane_line),
      line_bytes_(count_ * (line_bits < 8 ? line_bits : line_bits / 8)),
      printer_bytes_(line_bits < 8 ? line_bytes_ : count_)
{
    if (printer_bits <= 8) return;
    // This rounds up to whole groups: 5 samples at 10 bits take 2 groups, so 10 bytes.
    const std::size_t groups = (count_ + groupSamples(printer_bits) - 1) / groupSamples(printer_bits);
    printer_bytes_ = groups * groupBytes(printer_bits);

    const unsigned top_sample = (1u << line_bits) - 1, top_level = (1u << printer_bits) - 1;
    // Adding 0.5 rounds to the nearest level. From 8 to 10 bits, sample 128 gives 513.5 and
    // becomes 514.
    for (unsigned sample = 0; sample <= top_sample; ++sample)
        levels_.push_back(std::uint16_t(double(sample) * top_level / top_sample + 0.5));
}

template <class Sample> void PLANEFORMAT::widen(const Sample* samples, std::uint8_t* to) const
{
    if (printer_bits_ == 10) packLevels<10>(samples, count_, levels_.data(), to);
    else packLevels<12>(samples, count_, levels_.data(), to);
}

const std::uint8_t* PLANEFORMAT::convert(const std::uint8_t* plane, std::uint8_t* scratch) const
{
    const auto* const deep = reinterpret_cast<const std::uint16_t*>(plane);
    // Two bits are tested before equal depths, because their planes need rearranging even when the
    // printer takes 2 bits as well. `deep` is read only for lines of 16 bits.
    if (line_bits_ == 2) bitShuffleLineToPixel2bpp(plane, scratch, count_);
    else if (line_bits_ == printer_bits_) return plane;
    else if (printer_bits_ == 8)
        std::transform(deep, deep + count_, scratch, [](auto sample) { return to8bit(sample); });
    else if (line_bits_ == 16) widen(deep, scratch);
    else widen(plane, scratch);
    return scratch;
}

}  // namespace canon
