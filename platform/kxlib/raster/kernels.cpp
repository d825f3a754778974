#include "kxlib/raster/kernels.h"

#include "kxlib/raster/kernel_table.h"

#include <algorithm>
#include <cstring>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

// Planes to pixels of `Count` samples, the first `Planes` of them from a plane, the others 0. Count 0: known at run time.
template <class Sample, unsigned Planes, unsigned Count>
void gather(const Sample* __restrict planes, Sample* __restrict pixels, unsigned width, unsigned lines)
{
    for (unsigned y = 0; y < lines; ++y, planes += std::size_t{width} * Planes, pixels += std::size_t{width} * Count)
        for (std::size_t x = 0; x < width; ++x)
            for (unsigned i = 0; i < Count; ++i) pixels[x * Count + i] = i < Planes ? planes[std::size_t{i} * width + x] : 0;
}
template <class Sample> void gatherAny(const Sample* __restrict planes, Sample* __restrict pixels, unsigned width, unsigned lines, unsigned count)
{
    for (unsigned y = 0; y < lines; ++y, pixels += std::size_t{width} * count)
        for (unsigned i = 0; i < count; ++i, planes += width)
            for (std::size_t x = 0; x < width; ++x) pixels[x * count + i] = planes[x];
}
template <class Sample> void spread(const Sample* __restrict pixels, Sample* __restrict planes, unsigned width, unsigned lines, unsigned count)
{
    for (unsigned y = 0; y < lines; ++y, pixels += std::size_t{width} * count)
        for (unsigned i = 0; i < count; ++i, planes += width)
            for (std::size_t x = 0; x < width; ++x) planes[x] = pixels[x * count + i];
}

template <class Sample> void planesToPixels(const void* from, void* to, unsigned width, unsigned lines, unsigned count)
{
    const Sample* planes = static_cast<const Sample*>(from);
    Sample* pixels = static_cast<Sample*>(to);
    switch (count) {
    case 1: std::memcpy(pixels, planes, std::size_t{width} * lines * sizeof(Sample)); break;
    case 3: gather<Sample, 3, 3>(planes, pixels, width, lines); break;
    case 4: gather<Sample, 4, 4>(planes, pixels, width, lines); break;
    default: gatherAny(planes, pixels, width, lines, count);
    }
}

// The bits of a byte, a zero before each.
unsigned widened(unsigned byte)
{
    byte = (byte | byte << 4) & 0x0F0F;
    byte = (byte | byte << 2) & 0x3333;
    return (byte | byte << 1) & 0x5555;
}
// The bits of two bytes in turn, those of `high` first.
unsigned woven(unsigned high, unsigned low) { return widened(high) << 1 | widened(low); }

} // namespace

void bufNegative(const void* from, void* to, std::size_t bytes)
{
    const u8* source = static_cast<const u8*>(from);
    u8* destination = static_cast<u8*>(to);
    for (std::size_t i = 0; i < bytes; ++i) destination[i] = static_cast<u8>(~source[i]);
}

void KX_interleavedLineToPixel(const void* planes, void* pixels, unsigned width, unsigned lines, unsigned count, unsigned bits)
{
    if (bits == 16) planesToPixels<u16>(planes, pixels, width, lines, count);
    else planesToPixels<u8>(planes, pixels, width, lines, count);
}

void KX_pixelToInterleavedLine(const void* pixels, void* planes, unsigned width, unsigned lines, unsigned count, unsigned bits)
{
    if (bits == 16) spread(static_cast<const u16*>(pixels), static_cast<u16*>(planes), width, lines, count);
    else spread(static_cast<const u8*>(pixels), static_cast<u8*>(planes), width, lines, count);
}

void KX_interleavedLineToRGBA(const void* planes, void* pixels, unsigned width, unsigned lines, unsigned bits)
{
    if (bits == 16) gather<u16, 3, 4>(static_cast<const u16*>(planes), static_cast<u16*>(pixels), width, lines);
    else gather<u8, 3, 4>(static_cast<const u8*>(planes), static_cast<u8*>(pixels), width, lines);
}

void bitShuffleLineToPixel2bpp(const void* planes, void* pixels, std::size_t bytes_per_bit_plane)
{
    const u8* __restrict low = static_cast<const u8*>(planes);
    const u8* __restrict high = low + bytes_per_bit_plane;
    u8* __restrict to = static_cast<u8*>(pixels);
    for (std::size_t i = 0; i < bytes_per_bit_plane; ++i) {
        const unsigned pixel = woven(high[i], low[i]);
        to[2 * i] = static_cast<u8>(pixel >> 8);
        to[2 * i + 1] = static_cast<u8>(pixel);
    }
}

void bitShuffleLineToPixel4bpp(const void* planes, void* pixels, std::size_t bytes_per_bit_plane)
{
    const u8* __restrict plane0 = static_cast<const u8*>(planes);
    const u8* __restrict plane1 = plane0 + bytes_per_bit_plane;
    const u8* __restrict plane2 = plane1 + bytes_per_bit_plane;
    const u8* __restrict plane3 = plane2 + bytes_per_bit_plane;
    u8* __restrict to = static_cast<u8*>(pixels);
    for (std::size_t i = 0; i < bytes_per_bit_plane; ++i) {
        const unsigned odd = woven(plane3[i], plane1[i]), even = woven(plane2[i], plane0[i]);
        const unsigned first = woven(odd >> 8, even >> 8), second = woven(odd & 0xFF, even & 0xFF);
        to[4 * i] = static_cast<u8>(first >> 8);
        to[4 * i + 1] = static_cast<u8>(first);
        to[4 * i + 2] = static_cast<u8>(second >> 8);
        to[4 * i + 3] = static_cast<u8>(second);
    }
}

std::size_t KXPackbits_Compress(const void* row, void* to, std::size_t length)
{
    constexpr std::size_t longest = 128;
    const u8* at = static_cast<const u8*>(row);
    const u8* const end = at + length;
    u8* const start = static_cast<u8*>(to);
    u8* out = start;
    u8* literal = nullptr;                     // the length byte of the open one
    while (at < end) {
        const std::size_t most = std::min<std::size_t>(longest, static_cast<std::size_t>(end - at));
        std::size_t run = 1;
        while (run < most && at[run] == *at) ++run;
        if (run > 2 || (run == 2 && !literal)) {
            *out++ = static_cast<u8>(257 - run);
            *out++ = *at;
            at += run;
            literal = nullptr;
            continue;
        }
        if (!literal) {
            literal = out++;
            *literal = 0xFF;
        }
        *out++ = *at++;
        if (++*literal == longest - 1) literal = nullptr;
    }
    return static_cast<std::size_t>(out - start);
}

namespace {

template <bool AtLeast> void compare(const u8* __restrict in, const u8* __restrict thresholds, u8* __restrict out, std::size_t pixels)
{
    for (std::size_t x = 0; x < pixels; x += 8) {
        unsigned byte = 0;
        for (unsigned i = 0; i < 8; ++i) {
            const bool set = AtLeast ? in[x + i] && in[x + i] >= thresholds[x + i] : in[x + i] > thresholds[x + i];
            byte |= (set ? 0x80U : 0U) >> i;
        }
        out[x / 8] = static_cast<u8>(byte);
    }
}

// Cuts the line into pieces that lie within the row of thresholds.
template <class Kernel> void compareLine(Kernel kernel, const u8* in, u8* out, unsigned width, const u8* thresholds, unsigned row_length, unsigned cell)
{
    for (unsigned x = 0; x < width;) {
        if (const unsigned piece = std::min(width - x, row_length - cell) & ~7U) {
            kernel(in + x, thresholds + cell, out + x / 8, piece);
            x += piece;
            cell += piece;
            if (cell == row_length) cell = 0;
            continue;
        }
        u8 samples[8] = {}, cells[8] = {};     // across the row's end, or the line's
        for (unsigned i = 0; i < 8 && x + i < width; ++i) {
            samples[i] = in[x + i];
            cells[i] = thresholds[cell];
            if (++cell == row_length) cell = 0;
        }
        kernel(samples, cells, out + x / 8, 8);
        x += 8;
    }
}

} // namespace

void thresholdLine(const u8* in, u8* out, unsigned width, const u8* thresholds, unsigned row_length)
{
    compareLine(kxKernels->atLeast, in, out, width, thresholds, row_length, 0);
}

void kxAboveLine(const u8* in, u8* out, unsigned width, const u8* thresholds, unsigned row_length, unsigned start)
{
    compareLine(kxKernels->above, in, out, width, thresholds, row_length, start);
}

const KXKERNELS kxPlainKernels{compare<true>, compare<false>};

constinit const KXKERNELS* kxKernels = &kxPlainKernels;

bool kxCanUse(const KXKERNELS& kernels)
{
    if (&kernels == &kxAvx2Kernels) return __builtin_cpu_supports("avx2");
    if (&kernels == &kxAvx512Kernels) return __builtin_cpu_supports("avx512bw") && __builtin_cpu_supports("avx512vbmi");
    return true;
}

// Before any other code of the library runs, so that the choice is never seen half made.
[[gnu::constructor(101)]] static void chooseKernels()
{
    __builtin_cpu_init();
    if (kxCanUse(kxAvx2Kernels)) kxKernels = &kxAvx2Kernels;
    if (kxCanUse(kxAvx512Kernels)) kxKernels = &kxAvx512Kernels;
}
