/*
 * Holds the plain forms of the pixel kernels, the table through which they are called, and the
 * public functions on top. Most public functions cast their pointers, go line by line where needed
 * and call through kxKernels, which a constructor fills once with the forms for the processor;
 * bufNegative, allBytesAre and some sample layouts have one form and bypass the table. The faster
 * forms must match the plain ones, so a change to the bytes made here has to be made there as
 * well.
 */
#include "kxlib/raster/kernels.h"

#include "kxlib/raster/kernel_table.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

void threshold(const KXTHRESHOLDS& job, const u8* in, u8* bit_planes, unsigned width)
{
    const std::size_t next_level = job.period + KXTHRESHOLDS::overlap, next_plane = (width + 7) / 8;
    for (unsigned x = 0; x < width; x += 8) {
        // The start is reduced once for eight pixels; the up to seven cells behind it may run past
        // the period, into the overlap.
        const u8* const cells = job.cells + (job.start + x) % job.period;
        unsigned bytes[kx_most_planes] = {};
        for (unsigned i = 0; i < 8 && x + i < width; ++i) {
            // Levels are tried in ascending order and a later one overwrites the code, so the
            // highest whose cell is below the sample wins. A sample of 0 is above no cell and
            // stays 0.
            unsigned code = 0;
            for (unsigned level = 0; level < job.levels; ++level)
                code = in[x + i] > cells[level * next_level + i] ? job.codes[level] : code;
            for (unsigned plane = 0; plane < job.planes; ++plane) bytes[plane] |= (code >> plane & 1) << (7 - i);
        }
        // Bytes are written whole, so the unused low bits of a line's last byte become 0.
        for (unsigned plane = 0; plane < job.planes; ++plane)
            bit_planes[plane * next_plane + x / 8] = static_cast<u8>(bytes[plane]);
    }
}

std::size_t packBits(const u8* at, u8* to, std::size_t length)
{
    constexpr std::size_t longest = 128;
    const u8* const end = at + length;
    u8* out = to;
    u8* literal = nullptr;  // the length byte of the open one
    while (at < end) {
        const std::size_t most = std::min<std::size_t>(longest, static_cast<std::size_t>(end - at));
        std::size_t run = 1;
        while (run < most && at[run] == *at) ++run;
        // A pair inside a literal stays there, because a repeat would save nothing and need a new
        // length byte for what follows: A B B C takes 5 bytes as one literal but 6 when split. A
        // repeat of n is written as 257 - n, so 2 is 0xFF and 128 is 0x81.
        if (run > 2 || (run == 2 && !literal)) {
            *out++ = static_cast<u8>(257 - run);
            *out++ = *at;
            at += run;
            literal = nullptr;
            continue;
        }
        if (!literal) {
            // The length byte starts at 0xFF so that the increment below wraps it to 0, which
            // means one byte; 127 means 128 bytes and closes the literal.
            literal = out++;
            *literal = 0xFF;
        }
        *out++ = *at++;
        if (++*literal == longest - 1) literal = nullptr;
    }
    return static_cast<std::size_t>(out - to);
}

// The bits of a byte, a zero before each.
unsigned widened(unsigned byte)
{
    // Each step moves the upper half of every group up by the group's half width: 0xC0 becomes
    // 0x0C00, 0x3000 and then 0x5000.
    byte = (byte | byte << 4) & 0x0F0F;
    byte = (byte | byte << 2) & 0x3333;
    return (byte | byte << 1) & 0x5555;
}
// The bits of two bytes in turn, those of `high` first.
unsigned woven(unsigned high, unsigned low) { return widened(high) << 1 | widened(low); }

void twoPlanes(const u8* __restrict planes, u8* __restrict pixels, std::size_t bytes)
{
    for (std::size_t i = 0; i < bytes; ++i) {
        // With the bytes 50 and 30 of planes 0 and 1, the bits 0x1100 and 0x0A00 join to 0x1B00,
        // which is the pixels 0, 1, 2, 3 and four times 0.
        const unsigned pixel = woven(planes[bytes + i], planes[i]);
        pixels[2 * i] = static_cast<u8>(pixel >> 8);
        pixels[2 * i + 1] = static_cast<u8>(pixel);
    }
}

void fourPlanes(const u8* __restrict planes, u8* __restrict pixels, std::size_t bytes)
{
    for (std::size_t i = 0; i < bytes; ++i) {
        // Planes 3 and 1 are woven, as are 2 and 0; weaving the two results gives each pixel its
        // bits in the order 3, 2, 1, 0. The upper byte of each result holds the four leftmost
        // pixels.
        const unsigned odd = woven(planes[3 * bytes + i], planes[bytes + i]),
                       even = woven(planes[2 * bytes + i], planes[i]);
        const unsigned first = woven(odd >> 8, even >> 8), second = woven(odd & 0xFF, even & 0xFF);
        pixels[4 * i] = static_cast<u8>(first >> 8);
        pixels[4 * i + 1] = static_cast<u8>(first);
        pixels[4 * i + 2] = static_cast<u8>(second >> 8);
        pixels[4 * i + 3] = static_cast<u8>(second);
    }
}

// Planes to pixels of `Count` samples; what has no plane is 0.
template <class Sample, unsigned Planes, unsigned Count>
void gather(const Sample* __restrict planes, Sample* __restrict pixels, std::size_t width)
{
    for (std::size_t x = 0; x < width; ++x)
        for (unsigned i = 0; i < Count; ++i) pixels[x * Count + i] = i < Planes ? planes[i * width + x] : 0;
}
template <class Sample, unsigned Count>
void spread(const Sample* __restrict pixels, Sample* __restrict planes, std::size_t width)
{
    for (std::size_t x = 0; x < width; ++x)
        for (unsigned i = 0; i < Count; ++i) planes[i * width + x] = pixels[x * Count + i];
}

std::uint64_t countBits(const u8* bytes, std::size_t count)
{
    std::uint64_t bits = 0;
    for (; count >= 8; bytes += 8, count -= 8) {
        std::uint64_t eight;
        std::memcpy(&eight, bytes, 8);
        bits += static_cast<unsigned>(__builtin_popcountll(eight));
    }
    for (; count; --count) bits += static_cast<unsigned>(__builtin_popcount(*bytes++));
    return bits;
}

template <class Sample> std::uint64_t sum(const Sample* __restrict samples, std::size_t count)
{
    std::uint64_t all = 0;
    // 65536 words of 65535 add up to 4294901760, just under 2^32, so a part cannot overflow before
    // it goes into the 64-bit total.
    for (std::size_t at = 0; at < count; at += 65536) {  // 32 bits hold the sum of so many
        std::uint32_t part = 0;
        for (std::size_t i = at; i < std::min(count, at + 65536); ++i) part += samples[i];
        all += part;
    }
    return all;
}

// Weights that add up to 256 keep a sum at 255 x 256 = 65280 at most, so 16 bits hold it. The
// first line must be set and not added, as that replaces what the sums held before.
template <bool Add> void weighted(const u8* __restrict samples, u16 weight, u16* __restrict sums, std::size_t count)
{
    for (std::size_t x = 0; x < count; ++x) sums[x] = static_cast<u16>((Add ? sums[x] : 0) + samples[x] * weight);
}

void halve(const u8* __restrict above, const u8* __restrict below, u8* __restrict means, std::size_t count)
{
    // The 2 rounds to nearest with halves upwards: a total of 2 gives 1, a total of 1 gives 0.
    for (std::size_t x = 0; x < count; ++x)
        means[x] = static_cast<u8>((above[2 * x] + above[2 * x + 1] + below[2 * x] + below[2 * x + 1] + 2) / 4);
}

void weigh(const u16* sums, const KXWEIGHTS& job, u8* samples, std::size_t count)
{
    for (std::size_t x = 0; x < count; ++x) {
        // Half of 65536 for rounding, as sums and weights each carry a factor of 256: a constant
        // 200 gives 200 x 65536 + 32768, and the shift brings back 200. Unsigned arithmetic lets a
        // partial total go below 0 with negative weights and return.
        std::uint32_t sum = 32768;
        for (unsigned i = 0; i < job.taps; ++i)
            sum += static_cast<std::uint32_t>(sums[job.first[x] + i] * job.weights[x * job.taps + i]);
        samples[x] = static_cast<u8>(sum >> 16);
    }
}

template <class Sample> void toPixels(const Sample* planes, Sample* pixels, std::size_t width, unsigned count)
{
    if (count == 1) std::memcpy(pixels, planes, width * sizeof(Sample));
    else if (count == 3 && sizeof(Sample) == 1)
        kxKernels.threeToPixels(reinterpret_cast<const u8*>(planes), reinterpret_cast<u8*>(pixels), width);
    else if (count == 3) gather<Sample, 3, 3>(planes, pixels, width);
    else if (count == 4) gather<Sample, 4, 4>(planes, pixels, width);
    else
        for (unsigned i = 0; i < count; ++i)
            for (std::size_t x = 0; x < width; ++x) pixels[x * count + i] = planes[i * width + x];
}
template <class Sample> void toPlanes(const Sample* pixels, Sample* planes, std::size_t width, unsigned count)
{
    if (count == 1) std::memcpy(planes, pixels, width * sizeof(Sample));
    else if (count == 3 && sizeof(Sample) == 1)
        kxKernels.pixelsToThree(reinterpret_cast<const u8*>(pixels), reinterpret_cast<u8*>(planes), width);
    else if (count == 4 && sizeof(Sample) == 1)
        kxKernels.pixelsToFour(reinterpret_cast<const u8*>(pixels), reinterpret_cast<u8*>(planes), width);
    else if (count == 3) spread<Sample, 3>(pixels, planes, width);
    else if (count == 4) spread<Sample, 4>(pixels, planes, width);
    else
        for (unsigned i = 0; i < count; ++i)
            for (std::size_t x = 0; x < width; ++x) planes[i * width + x] = pixels[x * count + i];
}

// Calls line(from, to) for each line, with samples of that depth.
template <class Line>
void eachLine(const void* from, void* to, unsigned lines, std::size_t from_samples, std::size_t to_samples,
              unsigned bits, Line line)
{
    // Steps are in samples, so the cast must come before the addition. Depths other than 16 are
    // taken as 8 bits.
    for (unsigned y = 0; y < lines; ++y)
        if (bits == 16) line(static_cast<const u16*>(from) + y * from_samples, static_cast<u16*>(to) + y * to_samples);
        else line(static_cast<const u8*>(from) + y * from_samples, static_cast<u8*>(to) + y * to_samples);
}

constexpr KXKERNELS plain{.threshold = threshold,
                          .packBits = packBits,
                          .twoPlanes = twoPlanes,
                          .fourPlanes = fourPlanes,
                          .threeToPixels = gather<u8, 3, 3>,
                          .pixelsToThree = spread<u8, 3>,
                          .pixelsToFour = spread<u8, 4>,
                          .diffuse = kxDiffuse,
                          .countBits = countBits,
                          .sumBytes = sum<u8>,
                          .sumWords = sum<u16>,
                          .setWeighted = weighted<false>,
                          .addWeighted = weighted<true>,
                          .weigh = weigh,
                          .halve = halve};

}  // namespace

constinit const KXKERNELS kxPlainKernels = plain;
// Both tables are complete before any constructor runs, so a call made earlier than chooseKernels
// gets the plain forms and not a null pointer.
constinit KXKERNELS kxKernels = plain;

KXPROCESSOR kxProcessor()
{
#ifdef __x86_64__
    // Needed because chooseKernels may run before the constructor that otherwise fills in the
    // processor's features.
    __builtin_cpu_init();
    if (__builtin_cpu_supports("avx2"))
        return __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vl") ? KX_AVX512 : KX_AVX2;
#endif
    return KX_PLAIN;
}

KXKERNELS kxKernelsFor([[maybe_unused]] KXPROCESSOR processor)
{
    // Starts from the plain forms, and the AVX-512 set goes over the AVX2 one, so the order of the
    // two calls matters. On other platforms the argument is ignored.
    KXKERNELS kernels = plain;
#ifdef __x86_64__
    if (processor >= KX_AVX2) kxAddAvx2(kernels);
    if (processor >= KX_AVX512) kxAddAvx512(kernels);
#endif
    return kernels;
}

// Before any other code of the library runs, so that the choice is never seen half made.
[[gnu::constructor(101)]] static void chooseKernels() { kxKernels = kxKernelsFor(kxProcessor()); }

bool allBytesAre(u8 value, const u8* bytes, std::size_t count)
{
    // Comparing the block with itself one byte further on shows that each byte equals the next;
    // with the first byte known, all are. Zero bytes count as a match.
    return count == 0 || (bytes[0] == value && std::memcmp(bytes, bytes + 1, count - 1) == 0);
}

void bufNegative(const void* from, void* to, std::size_t bytes)
{
    const u8* source = static_cast<const u8*>(from);
    u8* destination = static_cast<u8*>(to);
    for (std::size_t i = 0; i < bytes; ++i) destination[i] = static_cast<u8>(~source[i]);
}

void KX_interleavedLineToPixel(const void* planes, void* pixels, unsigned width, unsigned lines, unsigned count,
                               unsigned bits)
{
    eachLine(planes, pixels, lines, std::size_t{width} * count, std::size_t{width} * count, bits,
             [&](auto* from, auto* to) { toPixels(from, to, width, count); });
}

void KX_pixelToInterleavedLine(const void* pixels, void* planes, unsigned width, unsigned lines, unsigned count,
                               unsigned bits)
{
    eachLine(pixels, planes, lines, std::size_t{width} * count, std::size_t{width} * count, bits,
             [&](auto* from, auto* to) { toPlanes(from, to, width, count); });
}

void KX_interleavedLineToRGBA(const void* planes, void* pixels, unsigned width, unsigned lines, unsigned bits)
{
    eachLine(planes, pixels, lines, std::size_t{width} * 3, std::size_t{width} * 4, bits,
             [&]<class Sample>(const Sample* from, Sample* to) { gather<Sample, 3, 4>(from, to, width); });
}

void bitShuffleLineToPixel2bpp(const void* planes, void* pixels, std::size_t bytes_per_bit_plane)
{
    kxKernels.twoPlanes(static_cast<const u8*>(planes), static_cast<u8*>(pixels), bytes_per_bit_plane);
}

void bitShuffleLineToPixel4bpp(const void* planes, void* pixels, std::size_t bytes_per_bit_plane)
{
    kxKernels.fourPlanes(static_cast<const u8*>(planes), static_cast<u8*>(pixels), bytes_per_bit_plane);
}

std::size_t KXPackbits_Compress(const void* row, void* to, std::size_t length)
{
    return kxKernels.packBits(static_cast<const u8*>(row), static_cast<u8*>(to), length);
}

void thresholdLine(const u8* in, u8* out, unsigned width, const u8* thresholds, unsigned row_length)
{
    SCRATCH scratch;
    // Whole rows until at least 64 cells are there: a row of 24 gives 72, one of 100 stays 100.
    // The row needs at least one threshold.
    KXTHRESHOLDS job{.period = (KXTHRESHOLDS::overlap + row_length - 1) / row_length * row_length};
    const unsigned count = job.period + KXTHRESHOLDS::overlap;
    u8* const cells = scratch.bytes(count);  // "at least" the threshold is above the one before
    // The kernel asks for "above", so a threshold of 128 becomes 127 and a sample of 128 passes. A
    // threshold of 0 counts as 1, which keeps samples of 0 blank.
    for (unsigned i = 0; i < row_length; ++i) cells[i] = static_cast<u8>(std::max<u8>(thresholds[i], 1) - 1);
    // Copies from one row back, so the overlap behind the period is filled by the same loop.
    for (unsigned i = row_length; i < count; ++i) cells[i] = cells[i - row_length];
    job.cells = cells;
    kxKernels.threshold(job, in, out, width);
}
