/*
 * Screens rows of 8-bit samples into packed bit planes, 64 pixels a step, and turns 16-bit sums
 * into weighted 8-bit samples, eight a step. kxAddAvx512 puts both kernels into a table and leaves
 * its other entries as they were. Row ends that don't fill a step go through a masked load when
 * screening, and to the plain kernel when weighing. Weighing with other than four taps is passed
 * whole to the AVX2 form.
 */
#include "kxlib/raster/kernel_table.h"

#include <immintrin.h>

// False alarms inside GCC 12's own intrinsics.
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u64 = std::uint64_t;

// Levels and Planes 0: known at run time.
template <unsigned Levels, unsigned Planes>
void thresholdOf(const KXTHRESHOLDS& job, const u8* in, u8* bit_planes, unsigned width)
{
    // The first of eight pixels is the top bit of its byte, while a mask gives it the lowest one.
    const __m512i turned = _mm512_broadcast_i32x4(_mm_setr_epi8(7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8));
    const unsigned levels = Levels ? Levels : job.levels, planes = Planes ? Planes : job.planes, period = job.period;
    const std::size_t next_level = period + KXTHRESHOLDS::overlap, next_plane = (width + 7) / 8;
    const u8* const cells = job.cells;
    __m512i codes[Levels ? Levels : kx_most_levels];
    for (unsigned level = 0; level < levels; ++level)
        codes[level] = _mm512_set1_epi8(static_cast<char>(job.codes[level]));

    unsigned cell = job.start;
    // The highest level whose cell lies below the sample decides the code, as each later level
    // overwrites the earlier ones. The load takes 64 cells from any start within the period, which
    // is why each row of cells repeats its beginning after its end.
    const auto screen = [&](__m512i samples, u8* to, std::size_t bytes) {
        __m512i code = _mm512_setzero_si512();
        for (unsigned level = 0; level < levels; ++level)
            code = _mm512_mask_mov_epi8(
                code, _mm512_cmpgt_epu8_mask(samples, _mm512_loadu_si512(cells + level * next_level + cell)),
                codes[level]);
        code = _mm512_shuffle_epi8(code, turned);
        for (unsigned plane = 0; plane < planes; ++plane) {
            const u64 bits = _mm512_test_epi8_mask(code, _mm512_set1_epi8(static_cast<char>(1 << plane)));
            __builtin_memcpy(to + plane * next_plane, &bits, bytes);
        }
        // One subtraction is enough only while the period is at least 64. With 100 cells the
        // starts run 0, 64, 28, 92, 56.
        cell = cell + 64 < period ? cell + 64 : cell + 64 - period;
    };
    unsigned x = 0;
    for (; x + 64 <= width; x += 64) {
        __builtin_prefetch(in + x + kx_fetch_ahead);
        screen(_mm512_loadu_si512(in + x), bit_planes + x / 8, 8);
    }
    // The masked load gives zeros past the row, and zero exceeds no cell, so the padding bits stay
    // clear. Of 70 pixels six are left: mask 0x3F, one byte per plane.
    if (x < width)
        screen(_mm512_maskz_loadu_epi8((u64{1} << (width - x)) - 1, in + x), bit_planes + x / 8, (width - x + 7) / 8);
}
void threshold(const KXTHRESHOLDS& job, const u8* in, u8* bit_planes, unsigned width)
{
    if (job.levels == 1 && job.planes == 1) return thresholdOf<1, 1>(job, in, bit_planes, width);
    if (job.levels == 3 && job.planes == 2) return thresholdOf<3, 2>(job, in, bit_planes, width);
    thresholdOf<0, 0>(job, in, bit_planes, width);
}

// With four taps, those of eight samples lie within 32 sums: one load has them all.
void weigh(const u16* sums, const KXWEIGHTS& job, u8* samples, std::size_t count)
{
    if (job.taps != 4) return kxWeighAvx2(sums, job, samples, count);
    const __m512i four_times = _mm512_broadcast_i32x4(_mm_setr_epi8(0, 1, 0, 1, 0, 1, 0, 1, 8, 9, 8, 9, 8, 9, 8, 9));
    const __m512i taps = _mm512_set1_epi64(0x0003'0002'0001'0000);
    // products are signed
    const __m512i middle = _mm512_set1_epi16(-32768), back = _mm512_set1_epi32(32768 * 256 + 32768);
    const unsigned* first = job.first;
    const std::int16_t* weights = job.weights;
    for (; count >= 8; count -= 8, samples += 8, first += 8, weights += 32) {
        // Places count from the batch's first sum. They must stay below 32, so a sample may start
        // at most four sums after the one before: 7 * 4 + 3 = 31.
        const __m256i starts = _mm256_sub_epi32(_mm256_loadu_epi32(first), _mm256_set1_epi32(static_cast<int>(*first)));
        const __m512i places = _mm512_add_epi16(_mm512_shuffle_epi8(_mm512_cvtepu32_epi64(starts), four_times), taps);
        const __m512i taken =
            _mm512_permutexvar_epi16(places, _mm512_xor_si512(_mm512_loadu_si512(sums + *first), middle));
        const __m512i pairs = _mm512_madd_epi16(taken, _mm512_loadu_si512(weights));
        // With weights adding up to 256, this undoes the shift by 32768 and adds half a step. A
        // sum of 65280 gives 8323072 + 8421376 = 16744448, whose upper half is 255.
        const __m512i whole = _mm512_add_epi32(_mm512_add_epi32(pairs, back), _mm512_srli_epi64(pairs, 32));
        _mm_storel_epi64(reinterpret_cast<__m128i*>(samples), _mm512_cvtepi64_epi8(_mm512_srli_epi32(whole, 16)));
    }
    kxPlainKernels.weigh(sums, {4, first, weights}, samples, count);
}

}  // namespace

void kxAddAvx512(KXKERNELS& kernels)
{
    kernels.threshold = threshold;
    kernels.weigh = weigh;
}
