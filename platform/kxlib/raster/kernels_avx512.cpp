#include "kxlib/raster/kernel_table.h"

#include <immintrin.h>

namespace {

using u8 = std::uint8_t;
using u64 = std::uint64_t;

// The first of eight pixels is the top bit of its byte, while a mask gives it the lowest one.
inline u64 turnedInEights(u64 bits)
{
    bits = (bits & 0x0F0F0F0F0F0F0F0F) << 4 | (bits >> 4 & 0x0F0F0F0F0F0F0F0F);
    bits = (bits & 0x3333333333333333) << 2 | (bits >> 2 & 0x3333333333333333);
    return (bits & 0x5555555555555555) << 1 | (bits >> 1 & 0x5555555555555555);
}

template <unsigned Planes> void thresholdPlanes(const KXTHRESHOLDS& job, const u8* in, const u8* cells, u8* out, std::size_t pixels)
{
    const unsigned levels = job.levels;
    const std::size_t next_level = job.next_level, next_plane = job.next_plane;
    u64 exchanged[1U << Planes][Planes];
    for (unsigned level = 0; level < levels; ++level)
        for (unsigned plane = 0; plane < Planes; ++plane) exchanged[level][plane] = job.exchanged[level] >> plane & 1 ? ~u64{0} : 0;
    std::size_t x = 0;
    for (; x + 64 <= pixels; x += 64) {
        const __m512i samples = _mm512_loadu_si512(in + x);
        u64 bits[Planes] = {};
        for (unsigned level = 0; level < levels; ++level) {
            const u64 reached = _mm512_cmpgt_epu8_mask(samples, _mm512_loadu_si512(cells + level * next_level + x));
            for (unsigned plane = 0; plane < Planes; ++plane) bits[plane] ^= reached & exchanged[level][plane];
        }
        for (unsigned plane = 0; plane < Planes; ++plane) {
            const u64 eight = turnedInEights(bits[plane]);
            __builtin_memcpy(out + plane * next_plane + x / 8, &eight, 8);
        }
    }
    if (x == pixels) return;
    const __mmask64 present = (u64{1} << (pixels - x)) - 1;
    const __m512i samples = _mm512_maskz_loadu_epi8(present, in + x);
    u64 bits[Planes] = {};
    for (unsigned level = 0; level < levels; ++level) {
        const u64 reached = _mm512_cmpgt_epu8_mask(samples, _mm512_maskz_loadu_epi8(present, cells + level * next_level + x));
        for (unsigned plane = 0; plane < Planes; ++plane) bits[plane] ^= reached & exchanged[level][plane];
    }
    for (unsigned plane = 0; plane < Planes; ++plane)
        _mm_mask_storeu_epi8(out + plane * next_plane + x / 8, static_cast<__mmask16>((1U << (pixels - x) / 8) - 1),
                             _mm_cvtsi64_si128(static_cast<long long>(turnedInEights(bits[plane]))));
}
void threshold(const KXTHRESHOLDS& job, const u8* in, const u8* cells, u8* out, std::size_t pixels)
{
    switch (job.planes) {
    case 1: return thresholdPlanes<1>(job, in, cells, out, pixels);
    case 2: return thresholdPlanes<2>(job, in, cells, out, pixels);
    case 3: return thresholdPlanes<3>(job, in, cells, out, pixels);
    case 4: return thresholdPlanes<4>(job, in, cells, out, pixels);
    case 5: return thresholdPlanes<5>(job, in, cells, out, pixels);
    case 6: return thresholdPlanes<6>(job, in, cells, out, pixels);
    default: return thresholdPlanes<kx_most_planes>(job, in, cells, out, pixels);
    }
}

} // namespace

void kxAddAvx512(KXKERNELS& kernels) { kernels.threshold = threshold; }
