/*
 * Allocates, clears and transforms planar scanlines of 1, 8 or 16 bits, singly or in blocks. The
 * public functions walk a block line by line, find the planes from the format and pass them to
 * small loops chosen by depth, so the inner loops need no test for it. Two rules run through the
 * code: spare bits behind a 1-bit line must stay 0, and alpha is the last plane and is treated
 * apart from the colours. Premultiplying and its reverse change the pixels and the block's flag
 * together, and composing reads that flag to pick its formula.
 */
#include "kxlib/raster/scanlinebuf.h"

#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <new>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

// The bits of the last byte that belong to pixels: width 10 leaves two, so 0xC0. A width that
// fills its last byte gives 0xFF, not 0.
u8 lastByteMask(unsigned width) { return width % 8 ? static_cast<u8>(0xFF00 >> (width % 8)) : 0xFF; }

// 16 x 16 ordered pattern of 0 to 256, but 128: what is added before an exact division by 257.
constexpr std::array<std::array<u16, 16>, 16> makeDither()
{
    std::array<std::array<u16, 16>, 16> pattern{};
    for (unsigned y = 0; y < 16; ++y)
        for (unsigned x = 0; x < 16; ++x) {
            // The lowest bits of column and row become the highest bits of the rank, so
            // neighbouring pixels get thresholds that lie far apart. The ranks are 0 to 255, each
            // once.
            unsigned rank = 0;
            for (unsigned bit = 0; bit < 4; ++bit) {
                const unsigned a = (x >> bit) & 1, b = (y >> bit) & 1;
                rank |= ((a ^ b) << 1 | b) << (2 * (3 - bit));
            }
            // Skipping 128 leaves 128 entries below it and 128 above. A sample exactly half a step
            // up, such as 100 * 257 + 128, therefore becomes 101 in half of the places and 100 in
            // the others.
            pattern[y][x] = static_cast<u16>(rank + (rank >= 128));
        }
    return pattern;
}
constexpr auto dither = makeDither();

void reduceDithered(const u16* __restrict from, u8* __restrict to, unsigned width, const u16* __restrict pattern)
{
    // Runs of 16 match one row of the pattern, which gives the inner loop a fixed length; the loop
    // behind it does the rest with the pattern starting at its first column again.
    unsigned x = 0;
    for (; x + 16 <= width; x += 16)
        for (unsigned i = 0; i < 16; ++i) {
            // The two lines divide by 257 without a division, rounding down. A whole step v * 257
            // plus at most 256 still gives v, so 0 and full scale come through undithered: 65535 +
            // 256 = 65791, less 256, shifted by 8, is 255.
            const u32 sample = from[x + i] + u32{pattern[i]};
            to[x + i] = static_cast<u8>((sample - (sample >> 8)) >> 8);
        }
    for (unsigned i = 0; x + i < width; ++i) {
        const u32 sample = from[x + i] + u32{pattern[i]};
        to[x + i] = static_cast<u8>((sample - (sample >> 8)) >> 8);
    }
}
void reduce(const u16* __restrict from, u8* __restrict to, unsigned width)
{
    for (unsigned x = 0; x < width; ++x) to[x] = to8bit(from[x]);
}
void widen(const u8* __restrict from, u16* __restrict to, unsigned width)
{
    for (unsigned x = 0; x < width; ++x) to[x] = static_cast<u16>(from[x] * 257);
}
// The eight samples of each byte of dots.
template <class Sample>
constexpr auto dots = [] {
    std::array<std::array<Sample, 8>, 256> table{};
    // Negating a set bit gives all ones, which the cast cuts down to full scale of either sample
    // type; a clear bit stays 0.
    for (unsigned byte = 0; byte < 256; ++byte)
        for (unsigned i = 0; i < 8; ++i) table[byte][i] = static_cast<Sample>(-(byte >> (7 - i) & 1));
    return table;
}();
template <class Sample> void fromBits(const u8* __restrict from, Sample* __restrict to, unsigned width)
{
    for (; width >= 8; width -= 8, to += 8) std::memcpy(to, dots<Sample>[*from++].data(), 8 * sizeof(Sample));
    // Copies just the samples that are left, so nothing is written behind the line, and a width
    // divisible by 8 reads no further source byte.
    if (width) std::memcpy(to, dots<Sample>[*from].data(), width * sizeof(Sample));
}
// Set from half scale on.
template <class Sample> void toBits(const Sample* __restrict from, u8* __restrict to, unsigned width)
{
    // The top bit of a sample alone decides: 128 and above sets the dot, 127 and below does not.
    constexpr unsigned top = sizeof(Sample) * 8 - 1;
    for (unsigned x = 0; x < width; x += 8) {
        const unsigned count = std::min(8U, width - x);
        unsigned byte = 0;
        for (unsigned i = 0; i < count; ++i) byte |= unsigned{from[x + i]} >> top << (7 - i);
        // When fewer than eight samples are left, the low bits of the byte keep what the
        // destination had, so a narrower source leaves the pixels behind it alone.
        to[x / 8] = static_cast<u8>(byte | (to[x / 8] & (0xFF >> count)));
    }
}
void copyBits(const u8* from, u8* to, unsigned width)
{
    // Whole bytes first, then the pixels of a partly used last byte are merged into what is there.
    // Source and destination may be the same plane, hence memmove.
    std::memmove(to, from, width / 8);
    if (const u8 mask = lastByteMask(width); mask != 0xFF)
        to[width / 8] = static_cast<u8>((from[width / 8] & mask) | (to[width / 8] & ~mask));
}

void copyPlane(const void* from, unsigned from_bits, void* to, unsigned to_bits, unsigned width, const u16* pattern)
{
    const u8* from8 = static_cast<const u8*>(from);
    const u16* from16 = static_cast<const u16*>(from);
    u8* to8 = static_cast<u8*>(to);
    u16* to16 = static_cast<u16*>(to);
    // The order matters: once equal depths are dealt with, each later test may take it that the
    // depths differ. What reaches the last two branches is 16 bits going to 8, the one case where
    // the pattern is used.
    if (from_bits == 1 && to_bits == 1) copyBits(from8, to8, width);
    else if (from_bits == to_bits) std::memmove(to, from, std::size_t{width} * from_bits / 8);
    else if (from_bits == 1) to_bits == 8 ? fromBits(from8, to8, width) : fromBits(from8, to16, width);
    else if (to_bits == 1) from_bits == 8 ? toBits(from8, to8, width) : toBits(from16, to8, width);
    else if (to_bits == 16) widen(from8, to16, width);
    else if (pattern) reduceDithered(from16, to8, width, pattern);
    else reduce(from16, to8, width);
}

template <class Sample> void mirror(const Sample* __restrict from, Sample* __restrict to, unsigned width)
{
    for (unsigned x = 0; x < width; ++x) to[x] = from[width - 1 - x];
}
void mirrorBits(const u8* __restrict from, u8* __restrict to, unsigned width)
{
    // Bytes are taken from the end and each is turned round by swapping halves, pairs and single
    // bits. The spare bits, last in the source, would then come first, so the whole line is moved
    // left by their number.
    const unsigned bytes = (width + 7) / 8, spare = bytes * 8 - width;
    unsigned carry = 0;  // of the turned line, `spare` bits too far to the right
    for (unsigned i = 0; i < bytes; ++i) {
        unsigned byte = from[bytes - 1 - i];
        byte = (byte & 0x0F) << 4 | byte >> 4;
        byte = (byte & 0x33) << 2 | (byte >> 2 & 0x33);
        byte = (byte & 0x55) << 1 | (byte >> 1 & 0x55);
        // Each output byte needs the next turned byte for its low bits, so it is written one round
        // late. For width 10 and source 11010000 01000000, spare is 6: 00000010 << 6 joined with
        // 00001011 >> 2 gives 10000010, and the final byte is 11000000.
        if (i) to[i - 1] = static_cast<u8>(carry << spare | byte >> (8 - spare));
        carry = byte;
    }
    if (bytes) to[bytes - 1] = static_cast<u8>(carry << spare);
}

// a * b / full scale, rounded.
u32 part(u32 a, u8 b)
{
    // Rounded division by 255 with shifts: 100 * 128 + 128 = 12928, plus 50, shifted by 8, is 50;
    // the exact value is 50.2.
    const u32 product = a * b + 128;
    return (product + (product >> 8)) >> 8;
}
u32 part(u32 a, u16 b)
{
    // Even 65535 * 65535 with both additions stays below 2^32, so 32 bits are enough.
    const u32 product = a * b + 32768;
    return (product + (product >> 16)) >> 16;
}

template <class Sample> void premultiply(Sample* __restrict colour, const Sample* __restrict alpha, unsigned width)
{
    for (unsigned x = 0; x < width; ++x) colour[x] = static_cast<Sample>(part(u32{colour[x]}, alpha[x]));
}
template <class Sample>
void unpremultiply(Sample* __restrict colour, const Sample* __restrict alpha, unsigned width, Sample fill)
{
    constexpr float full = static_cast<Sample>(~Sample{0});
    for (unsigned x = 0; x < width; ++x) {
        // Computed for clear pixels too, so the divisor is kept at 1 or more and the fill value is
        // chosen afterwards. The upper limit catches a colour greater than its alpha, which would
        // not fit the sample.
        const float value = std::min(colour[x] * full / std::max<float>(alpha[x], 1) + 0.5F, full);
        colour[x] = alpha[x] ? static_cast<Sample>(value) : fill;
    }
}
template <class Sample>
void compose(Sample* __restrict onto, const Sample* __restrict colour, const Sample* __restrict alpha, unsigned width,
             bool premultiplied)
{
    constexpr u32 full = static_cast<Sample>(~Sample{0});
    // Premultiplied colour already holds its share of alpha, so just the background is weighted.
    // The sum is limited because such a colour may exceed its alpha: 200 with alpha 100 over 255
    // would make 355.
    if (premultiplied)
        for (unsigned x = 0; x < width; ++x)
            onto[x] =
                static_cast<Sample>(std::min(colour[x] + part(u32{onto[x]}, static_cast<Sample>(~alpha[x])), full));
    else
        for (unsigned x = 0; x < width; ++x) {
            // Colour 50 with alpha 128 over 255 gives 25 + 127 = 152.
            const u32 both = part(u32{colour[x]}, alpha[x]) + part(u32{onto[x]}, static_cast<Sample>(~alpha[x]));
            onto[x] = static_cast<Sample>(std::min(both, full));
        }
}

// Most lines are opaque or clear over long stretches, which needs no reckoning.
template <class Sample>
void composeStretches(Sample* onto, const Sample* colour, const Sample* alpha, unsigned width, bool premultiplied)
{
    constexpr unsigned longest = 512;
    for (unsigned x = 0; x < width; x += longest) {
        const unsigned length = std::min(longest, width - x);
        // Comparing the stretch with itself moved on by one sample tells whether all its alphas
        // are equal; the first one then stands for the rest.
        const bool even = std::memcmp(alpha + x, alpha + x + 1, (length - 1) * sizeof(Sample)) == 0;
        // An opaque stretch is a plain copy in either form. A clear one is skipped only when not
        // premultiplied, since premultiplied colour is added to the background even where alpha is
        // 0.
        if (even && alpha[x] == static_cast<Sample>(~Sample{0}))
            std::memcpy(onto + x, colour + x, length * sizeof(Sample));
        else if (!even || alpha[x] || premultiplied) compose(onto + x, colour + x, alpha + x, length, premultiplied);
    }
}

template <class Sample> Sample* samples(u8* plane) { return reinterpret_cast<Sample*>(plane); }

}  // namespace

std::unique_ptr<SCANLINEBUF> scanlinebufAlloc(SCANLINEBUF format)
{
    // Aligned here: asked for aligned memory, glibc can't give a freed buffer to the next page, and the heap grows with
    // each.
    constexpr std::size_t alignment = 64;
    const std::size_t size = format.bytes_per_line() * format.lines + 64;
    // Replaces whatever memory the passed format referred to, so a format copied from another line
    // gets pixels of its own.
    format.memory = {new u8[size + alignment], [](u8* memory) { delete[] memory; }};
    // Moves up by 0 to 63 bytes to the next multiple of 64; the extra bytes in the allocation make
    // room for that. The deleter still gets the address that new returned.
    format.pixels = format.memory.get() + -reinterpret_cast<std::uintptr_t>(format.memory.get()) % alignment;
    std::memset(format.pixels + size - 64, 0, 64);
    scanlinebufClear(format);
    return std::make_unique<SCANLINEBUF>(std::move(format));
}

void scanlinebufClear(SCANLINEBUF& line)
{
    const std::size_t plane = line.bytes_per_plane_line();
    const unsigned colours = scanlinebufColours(line);
    // A width of 0 has no last byte to mask, so the loop is not entered.
    for (unsigned y = 0; y < line.lines && plane; ++y) {
        u8* at = line.pixels + y * line.bytes_per_line();
        std::memset(at, static_cast<int>(line.fill), plane * colours);
        // The two planes after the first are overwritten with 128, which in 16 bits makes 0x8080,
        // or 128 * 257.
        if (line.colourspace == CS_LAB && colours == 3) std::memset(at + plane, 128, plane * 2);
        // The fill byte 255 has set the spare bits of each colour plane as well; they go back to 0
        // here.
        if (line.bits == 1 && line.fill)
            for (unsigned channel = 1; channel <= colours; ++channel)
                at[channel * plane - 1] &= lastByteMask(line.width);
        if (colours < line.channels) std::memset(at + plane * colours, 0, plane);
    }
}

int scanlinebufCopy(SCANLINEBUF& to, const SCANLINEBUF& from, unsigned line)
{
    if (to.channels != from.channels) return -1;
    const unsigned width = std::min(to.width, from.width), lines = std::min(to.lines, from.lines);
    const bool dithered = from.bits == 16 && to.bits == 8 && imagingSettings().dither;
    // Equal depth and width mean equal line and plane sizes, so the block goes in one move. With
    // another width the planes start elsewhere, and the copy must go plane by plane.
    if (to.bits == from.bits && to.width == from.width) {
        std::memmove(to.pixels, from.pixels, to.bytes_per_line() * lines);
        return 0;
    }
    for (unsigned y = 0; y < lines; ++y) {
        const SCANLINEBUF source = from.line(y), destination = to.line(y);
        // The row of the pattern follows the line's number on the page, not its place in the
        // block. Each further plane is moved on by 5 rows so that the planes don't step up at the
        // same pixels.
        for (unsigned channel = 0; channel < to.channels; ++channel)
            copyPlane(source.plane(channel), from.bits, destination.plane(channel), to.bits, width,
                      dithered ? dither[(line + y + channel * 5) % 16].data() : nullptr);
    }
    return 0;
}

int scanlinebufCopyAlpha(SCANLINEBUF& to, const SCANLINEBUF& from)
{
    if (!scanlinebufHaveAlpha(to)) return -1;
    const unsigned width = std::min(to.width, from.width);
    for (unsigned y = 0; y < std::min(to.lines, from.lines); ++y) {
        u8* destination = to.line(y).plane(to.channels - 1);
        if (scanlinebufHaveAlpha(from)) {
            // No pattern for alpha: 16 bits are rounded to 8 the same way everywhere.
            copyPlane(from.line(y).plane(from.channels - 1), from.bits, destination, to.bits, width, nullptr);
        } else if (to.bits == 1) {
            // Without alpha in the source the whole width of the destination becomes opaque, even
            // where the source is narrower.
            std::memset(destination, 0xFF, to.bytes_per_plane_line());
            destination[to.bytes_per_plane_line() - 1] &= lastByteMask(to.width);
        } else {
            std::memset(destination, 0xFF, to.bytes_per_plane_line());
        }
    }
    return 0;
}

void scanlinebufNegativeTo_KeepAlpha(SCANLINEBUF& to, const SCANLINEBUF& from)
{
    const std::size_t plane = from.bytes_per_plane_line();
    const unsigned colours = scanlinebufColours(from);
    for (unsigned y = 0; y < std::min(to.lines, from.lines) && plane; ++y) {
        const u8* source = from.pixels + y * from.bytes_per_line();
        u8* destination = to.pixels + y * to.bytes_per_line();
        // The colour planes lie together and are inverted in one run, which also sets their spare
        // bits; the masks below clear them again.
        bufNegative(source, destination, plane * colours);
        if (from.bits == 1)
            for (unsigned channel = 1; channel <= colours; ++channel)
                destination[channel * plane - 1] &= lastByteMask(from.width);
        // In place the alpha is there already, and memcpy must not be given one buffer as both
        // ends.
        if (colours < from.channels && source != destination)
            std::memcpy(destination + plane * colours, source + plane * colours, plane);
    }
}

void scanlinebufMirrorTo(SCANLINEBUF& to, const SCANLINEBUF& from)
{
    SCRATCH scratch;
    const std::size_t plane = from.bytes_per_plane_line();
    // In place, the loops would overwrite samples they have yet to read, so each plane is first
    // copied aside. One plane of scratch serves all lines and channels.
    u8* copy = to.pixels == from.pixels ? scratch.bytes(plane) : nullptr;
    for (unsigned y = 0; y < std::min(to.lines, from.lines); ++y)
        for (unsigned channel = 0; channel < from.channels; ++channel) {
            u8* source = from.line(y).plane(channel);
            u8* destination = to.line(y).plane(channel);
            if (copy) source = static_cast<u8*>(std::memcpy(copy, source, plane));
            if (from.bits == 1) mirrorBits(source, destination, from.width);
            else if (from.bits == 8) mirror(source, destination, from.width);
            else mirror(samples<u16>(source), samples<u16>(destination), from.width);
        }
}

void scanlinebufPremultiplyAlpha(SCANLINEBUF& block)
{
    // The flag makes a second call harmless; multiplying twice would darken the colours.
    if (!scanlinebufHaveAlpha(block) || block.flags & SCANLINE_PREMULTIPLIED) return;
    for (unsigned y = 0; y < block.lines; ++y) {
        const SCANLINEBUF line = block.line(y);
        u8* alpha = line.plane(line.channels - 1);
        for (unsigned channel = 0; channel + 1 < line.channels; ++channel) {
            u8* colour = line.plane(channel);
            if (line.bits == 8) premultiply(colour, alpha, line.width);
            else if (line.bits == 16) premultiply(samples<u16>(colour), samples<u16>(alpha), line.width);
            else
                for (std::size_t i = 0; i < line.bytes_per_plane_line(); ++i) colour[i] &= alpha[i];
        }
    }
    block.flags |= SCANLINE_PREMULTIPLIED;
}

void scanlinebufUnpremultiplyAlpha(SCANLINEBUF& block)
{
    if (!scanlinebufHaveAlpha(block) || !(block.flags & SCANLINE_PREMULTIPLIED)) return;
    const u8 fill = static_cast<u8>(block.fill);
    for (unsigned y = 0; y < block.lines; ++y) {
        const SCANLINEBUF line = block.line(y);
        u8* alpha = line.plane(line.channels - 1);
        for (unsigned channel = 0; channel + 1 < line.channels; ++channel) {
            u8* colour = line.plane(channel);
            if (line.bits == 8) unpremultiply(colour, alpha, line.width, fill);
            else if (line.bits == 16)
                unpremultiply(samples<u16>(colour), samples<u16>(alpha), line.width, static_cast<u16>(fill * 257));
            else {
                // Dots under a set alpha bit keep their colour, the others take the fill. As
                // alpha's spare bits are 0, a fill of 255 sets the colour's spare bits, which the
                // next line clears.
                for (std::size_t i = 0; i < line.bytes_per_plane_line(); ++i)
                    colour[i] = static_cast<u8>((colour[i] & alpha[i]) | (fill & ~alpha[i]));
                colour[line.bytes_per_plane_line() - 1] &= lastByteMask(line.width);
            }
        }
    }
    block.flags &= ~SCANLINE_PREMULTIPLIED;
}

int scanlinebufCompose(SCANLINEBUF& onto, const SCANLINEBUF& from)
{
    // Nothing is converted here: depths must agree, and `from` must have exactly one plane more
    // than `onto`, its alpha.
    if (!scanlinebufHaveAlpha(from) || onto.channels + 1 != from.channels || onto.bits != from.bits) return -1;
    const unsigned width = std::min(onto.width, from.width);
    const bool premultiplied = from.flags & SCANLINE_PREMULTIPLIED;
    for (unsigned y = 0; y < std::min(onto.lines, from.lines); ++y) {
        const SCANLINEBUF source = from.line(y), destination = onto.line(y);
        u8* alpha = source.plane(from.channels - 1);
        for (unsigned channel = 0; channel < onto.channels; ++channel) {
            u8* colour = source.plane(channel);
            u8* to = destination.plane(channel);
            if (from.bits == 8) composeStretches(to, colour, alpha, width, premultiplied);
            else if (from.bits == 16)
                composeStretches(samples<u16>(to), samples<u16>(colour), samples<u16>(alpha), width, premultiplied);
            else
                for (unsigned i = 0; i < (width + 7) / 8; ++i)
                    to[i] = static_cast<u8>((colour[i] & alpha[i]) | (to[i] & ~alpha[i]));
        }
    }
    return 0;
}

bool scanlinebufIsBlank(const SCANLINEBUF& block)
{
    const std::size_t plane = block.bytes_per_plane_line();
    const unsigned colours = scanlinebufColours(block);
    const u8 fill = static_cast<u8>(block.fill);
    for (unsigned y = 0; y < block.lines && plane; ++y) {
        const u8* line = block.pixels + y * block.bytes_per_line();
        // A fill of 0 makes all bytes 0, spare bits included, so every depth can be tested in one
        // run; so can 255 in 8 and 16 bits.
        if (block.bits != 1 || !fill) {
            if (!allBytesAre(fill, line, plane * colours)) return false;
            continue;
        }
        // With 1 bit and a fill of 255, the last byte of each plane differs from the others: at
        // width 10 an empty plane is FF C0. It is compared with the mask instead.
        for (unsigned channel = 0; channel < colours; ++channel)
            if (!allBytesAre(fill, line + channel * plane, plane - 1) ||
                line[(channel + 1) * plane - 1] != lastByteMask(block.width))
                return false;
    }
    return true;
}
