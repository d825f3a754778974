#include "kxlib/raster/kernel_table.h"

#include <immintrin.h>

namespace {

using u8 = std::uint8_t;

// The first of eight pixels is the top bit of its byte, while a mask gives it the lowest one.
inline std::uint64_t turnedInEights(std::uint64_t bits)
{
    bits = (bits & 0x0F0F0F0F0F0F0F0F) << 4 | (bits >> 4 & 0x0F0F0F0F0F0F0F0F);
    bits = (bits & 0x3333333333333333) << 2 | (bits >> 2 & 0x3333333333333333);
    return (bits & 0x5555555555555555) << 1 | (bits >> 1 & 0x5555555555555555);
}

template <bool AtLeast> void compare(const u8* in, const u8* thresholds, u8* out, std::size_t pixels)
{
    const auto bits = [](__m512i samples, __m512i cells) {
        if (AtLeast) cells = _mm512_subs_epu8(cells, _mm512_set1_epi8(1));
        return turnedInEights(_mm512_cmpgt_epu8_mask(samples, cells));
    };
    std::size_t x = 0;
    for (; x + 64 <= pixels; x += 64) {
        const std::uint64_t eight = bits(_mm512_loadu_si512(in + x), _mm512_loadu_si512(thresholds + x));
        __builtin_memcpy(out + x / 8, &eight, 8);
    }
    if (x < pixels) {
        const __mmask64 rest = (std::uint64_t{1} << (pixels - x)) - 1;
        const std::uint64_t some = bits(_mm512_maskz_loadu_epi8(rest, in + x), _mm512_maskz_loadu_epi8(rest, thresholds + x));
        _mm_mask_storeu_epi8(out + x / 8, static_cast<__mmask16>((1U << (pixels - x) / 8) - 1), _mm_cvtsi64_si128(static_cast<long long>(some)));
    }
}

} // namespace

void kxAddAvx512(KXKERNELS& kernels)
{
    kernels.atLeast = compare<true>;
    kernels.above = compare<false>;
}
