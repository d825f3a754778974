#include "kxlib/raster/kernel_table.h"

#include <immintrin.h>

namespace {

using u8 = std::uint8_t;

// The first of eight pixels is the top bit of its byte, while movemask gives it the lowest one.
inline __m256i turnedInEights(__m256i v)
{
    return _mm256_shuffle_epi8(v, _mm256_setr_epi8(7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8));
}

template <bool AtLeast> void compare(const u8* in, const u8* thresholds, u8* out, std::size_t pixels)
{
    const auto bits = [](__m256i samples, __m256i cells) {
        if (AtLeast) cells = _mm256_subs_epu8(cells, _mm256_set1_epi8(1));
        const __m256i not_above = _mm256_cmpeq_epi8(_mm256_max_epu8(samples, cells), cells);
        return ~static_cast<unsigned>(_mm256_movemask_epi8(turnedInEights(not_above)));
    };
    std::size_t x = 0;
    for (; x + 32 <= pixels; x += 32) {
        const unsigned four = bits(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(in + x)), _mm256_loadu_si256(reinterpret_cast<const __m256i*>(thresholds + x)));
        __builtin_memcpy(out + x / 8, &four, 4);
    }
    for (; x < pixels; x += 8)
        out[x / 8] = static_cast<u8>(bits(_mm256_castsi128_si256(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(in + x))),
                                          _mm256_castsi128_si256(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(thresholds + x)))));
}

} // namespace

const KXKERNELS kxAvx2Kernels{compare<true>, compare<false>};
