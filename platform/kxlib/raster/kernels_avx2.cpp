/*
 * Gives the kernels AVX2 forms that work on whole registers and must yield the same bytes as the
 * plain ones; kxAddAvx2 puts them into a table. What is left at the end of a line is padded with
 * zeros in a local buffer, done by a scalar loop, or handed to kxPlainKernels. Many of the
 * instructions work within each 128-bit half of a register, so several kernels end with a
 * permutation that puts the parts back in order. No state is kept between calls.
 */
#include "kxlib/raster/kernel_table.h"

#include <immintrin.h>

namespace {

using u8 = std::uint8_t;
using u16 = std::uint16_t;

inline __m256i load(const void* from) { return _mm256_loadu_si256(static_cast<const __m256i*>(from)); }
inline void store(void* to, __m256i value) { _mm256_storeu_si256(static_cast<__m256i*>(to), value); }
inline __m128i load16(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
inline void store16(void* to, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(to), value); }

// Levels and Planes 0: known at run time.
template <unsigned Levels, unsigned Planes>
void thresholdOf(const KXTHRESHOLDS& job, const u8* in, u8* bit_planes, unsigned width)
{
    // The first of eight pixels is the top bit of its byte, while movemask gives it the lowest one.
    const __m256i turned =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(7, 6, 5, 4, 3, 2, 1, 0, 15, 14, 13, 12, 11, 10, 9, 8));
    const unsigned levels = Levels ? Levels : job.levels, planes = Planes ? Planes : job.planes, period = job.period;
    const std::size_t next_level = period + KXTHRESHOLDS::overlap, next_plane = (width + 7) / 8;
    const u8* const cells = job.cells;
    __m256i codes[Levels ? Levels : kx_most_levels];
    for (unsigned level = 0; level < levels; ++level)
        codes[level] = _mm256_set1_epi8(static_cast<char>(job.codes[level]));

    // Runs through the period along with the pixels. It must begin below the period, as each step
    // takes off at most one.
    unsigned cell = job.start;
    const auto screen = [&](__m256i samples, u8* to, std::size_t bytes) {
        __m256i code = _mm256_setzero_si256();
        for (unsigned level = 0; level < levels; ++level) {
            // The saturating difference is 0 unless the sample is above the cell, which stands in
            // for the unsigned byte comparison that AVX2 lacks. A cell of 100 leaves 0 for a
            // sample of 100 and 1 for 101.
            const __m256i over = _mm256_subs_epu8(samples, load(cells + level * next_level + cell));
            code = _mm256_blendv_epi8(codes[level], code, _mm256_cmpeq_epi8(over, _mm256_setzero_si256()));
        }
        code = _mm256_shuffle_epi8(code, turned);
        for (unsigned plane = 0; plane < planes; ++plane) {
            // Brings the plane's bit to the top of each byte, where movemask reads it. The shift
            // works on 16-bit words, but what crosses over from the lower byte lands below the top
            // bit, since the shift is at most 7.
            const int bits = _mm256_movemask_epi8(_mm256_slli_epi16(code, static_cast<int>(7 - plane)));
            // The mask's lowest byte belongs to the first eight pixels, so a little-endian copy
            // puts the bytes in page order, and a short copy at the line's end leaves the next
            // plane alone.
            __builtin_memcpy(to + plane * next_plane, &bits, bytes);
        }
        // One subtraction is enough, as a period has at least 64 cells: at 64 of 72 the next is 96
        // - 72 = 24. A load reads at most 31 cells past the period, within the overlap.
        cell = cell + 32 < period ? cell + 32 : cell + 32 - period;
    };
    unsigned x = 0;
    for (; x + 32 <= width; x += 32) {
        // May point past the end of the line, because a prefetch does not fault.
        __builtin_prefetch(in + x + kx_fetch_ahead);
        screen(load(in + x), bit_planes + x / 8, 4);
    }
    if (x == width) return;
    // Zeros behind the line exceed no cell, so the spare bits of the last byte are 0 as in the
    // plain form.
    u8 rest[32] = {};
    __builtin_memcpy(rest, in + x, width - x);
    screen(load(rest), bit_planes + x / 8, (width - x + 7) / 8);
}
void threshold(const KXTHRESHOLDS& job, const u8* in, u8* bit_planes, unsigned width)
{
    if (job.levels == 1 && job.planes == 1) return thresholdOf<1, 1>(job, in, bit_planes, width);
    if (job.levels == 3 && job.planes == 2) return thresholdOf<3, 2>(job, in, bit_planes, width);
    thresholdOf<0, 0>(job, in, bit_planes, width);
}

// Looks for three equal bytes in a row; what lies between such runs are literals, and pairs where a literal would
// begin.
std::size_t packBits(const u8* row, u8* to, std::size_t length)
{
    // Bytes from `literal` up to `at` have been passed but not written; those before `literal` are
    // in the output.
    const u8 *at = row, *literal = row;
    const u8* const end = row + length;
    u8* out = to;
    const auto literals = [&](const u8* until) {
        while (literal < until) {
            if (literal + 1 < until && literal[0] == literal[1]) {
                *out++ = 0xFF;
                *out++ = *literal;
                literal += 2;
                continue;
            }
            const std::size_t left = static_cast<std::size_t>(until - literal), count = left < 128 ? left : 128;
            *out++ = static_cast<u8>(count - 1);
            // Copies 32 bytes at once even if fewer count, as the surplus is overwritten later or
            // lies past the returned length. This needs 32 readable bytes in the row and room
            // within the first `length` bytes of the output.
            if (count <= 32 && literal + 32 <= end && out + 32 <= to + length) store(out, load(literal));
            else __builtin_memcpy(out, literal, count);
            out += count;
            literal += count;
        }
    };
    while (at + 2 < end) {
        if (at + 34 <= end) {
            const __m256i first = load(at), second = load(at + 1), third = load(at + 2);
            // Bit i is set when the bytes i, i + 1 and i + 2 are equal, so the lowest set bit is
            // where the first run begins. With none set, all 32 positions are done with.
            const unsigned equal = static_cast<unsigned>(_mm256_movemask_epi8(
                _mm256_and_si256(_mm256_cmpeq_epi8(first, second), _mm256_cmpeq_epi8(second, third))));
            if (!equal) {
                at += 32;
                continue;
            }
            at += __builtin_ctz(equal);
        } else if (at[0] != at[1] || at[1] != at[2]) {
            ++at;
            continue;
        }
        // What precedes the run must be written before it, since the output only grows at its end.
        literals(at);
        const u8 value = *at;
        const __m256i all = _mm256_set1_epi8(static_cast<char>(value));
        const u8* stop = at + 3;
        for (;;) {
            if (stop + 32 > end) {
                while (stop < end && *stop == value) ++stop;
                break;
            }
            const unsigned other = ~static_cast<unsigned>(_mm256_movemask_epi8(_mm256_cmpeq_epi8(load(stop), all)));
            if (other) {
                stop += __builtin_ctz(other);
                break;
            }
            stop += 32;
        }
        std::size_t run = static_cast<std::size_t>(stop - at);
        while (run > 1) {
            // A run of 300 becomes 128, 128 and 44; one of 129 becomes 128 and leaves one byte,
            // which is not worth a repeat.
            const std::size_t count = run < 128 ? run : 128;
            *out++ = static_cast<u8>(257 - count);
            *out++ = value;
            run -= count;
        }
        literal = stop - run;  // a last one goes with what follows
        at = stop;
    }
    // Also writes a tail too short for a run of three, and the byte a last run may have left.
    literals(end);
    return static_cast<std::size_t>(out - to);
}

// The bits of both in turn, those of `high` first: 32 bytes each become 64, in two halves.
struct WOVEN {
    __m256i first, second;
};
inline WOVEN weave(__m256i high, __m256i low)
{
    // Entry n has the bits of n with a zero before each: 3 becomes 0x05 and 15 becomes 0x55. The
    // table stands twice because the shuffle looks up within each 128-bit half.
    const __m256i wide = _mm256_setr_epi8(0x00, 0x01, 0x04, 0x05, 0x10, 0x11, 0x14, 0x15, 0x40, 0x41, 0x44, 0x45, 0x50,
                                          0x51, 0x54, 0x55, 0x00, 0x01, 0x04, 0x05, 0x10, 0x11, 0x14, 0x15, 0x40, 0x41,
                                          0x44, 0x45, 0x50, 0x51, 0x54, 0x55);
    const __m256i half = _mm256_set1_epi8(15);
    const auto upper = [&](__m256i v) {
        // The 16-bit shift drags in bits of the neighbouring byte; the mask removes them.
        return _mm256_shuffle_epi8(wide, _mm256_and_si256(_mm256_srli_epi16(v, 4), half));
    };
    const auto lower = [&](__m256i v) { return _mm256_shuffle_epi8(wide, _mm256_and_si256(v, half)); };
    // Adding a value to itself shifts it by one bit, for which there is no byte instruction; 0x55
    // doubled is 0xAA, so nothing carries over. High 3 and low 5 give 0x0A | 0x11 = 0x1B.
    const __m256i up = _mm256_or_si256(_mm256_add_epi8(upper(high), upper(high)), upper(low));
    const __m256i down = _mm256_or_si256(_mm256_add_epi8(lower(high), lower(high)), lower(low));
    const __m256i even = _mm256_unpacklo_epi8(up, down), odd = _mm256_unpackhi_epi8(up, down);
    // Unpacking works in each half on its own, which leaves input bytes 0 to 7 and 16 to 23 in
    // `even`. The permutations bring together bytes 0 to 15 and 16 to 31.
    return {_mm256_permute2x128_si256(even, odd, 0x20), _mm256_permute2x128_si256(even, odd, 0x31)};
}

void twoPlanes(const u8* planes, u8* pixels, std::size_t bytes)
{
    std::size_t i = 0;
    for (; i + 32 <= bytes; i += 32) {
        const WOVEN woven = weave(load(planes + bytes + i), load(planes + i));
        store(pixels + 2 * i, woven.first);
        store(pixels + 2 * i + 32, woven.second);
    }
    if (i == bytes) return;
    // The rest goes through zero-filled buffers, so that no load reaches past the last plane and
    // no store past the last pixel byte.
    alignas(32) u8 rest[2][32] = {}, out[64];
    for (unsigned plane = 0; plane < 2; ++plane) __builtin_memcpy(rest[plane], planes + plane * bytes + i, bytes - i);
    const WOVEN woven = weave(load(rest[1]), load(rest[0]));
    store(out, woven.first);
    store(out + 32, woven.second);
    __builtin_memcpy(pixels + 2 * i, out, 2 * (bytes - i));
}

inline void weaveFour(const u8* plane0, const u8* plane1, const u8* plane2, const u8* plane3, u8* pixels)
{
    const WOVEN odd = weave(load(plane3), load(plane1)), even = weave(load(plane2), load(plane0));
    const WOVEN first = weave(odd.first, even.first), second = weave(odd.second, even.second);
    store(pixels, first.first);
    store(pixels + 32, first.second);
    store(pixels + 64, second.first);
    store(pixels + 96, second.second);
}

void fourPlanes(const u8* planes, u8* pixels, std::size_t bytes)
{
    std::size_t i = 0;
    for (; i + 32 <= bytes; i += 32)
        weaveFour(planes + i, planes + bytes + i, planes + 2 * bytes + i, planes + 3 * bytes + i, pixels + 4 * i);
    if (i == bytes) return;
    alignas(32) u8 rest[4][32] = {}, out[128];
    for (unsigned plane = 0; plane < 4; ++plane) __builtin_memcpy(rest[plane], planes + plane * bytes + i, bytes - i);
    weaveFour(rest[0], rest[1], rest[2], rest[3], out);
    __builtin_memcpy(pixels + 4 * i, out, 4 * (bytes - i));
}

// Sixteen pixels at a time. Byte i of pixel bytes 16 n to 16 n + 15 comes from plane (16 n + i) % 3, pixel (16 n + i)
// / 3.
struct MASKS {
    u8 to_pixels[3][3][16], to_planes[3][3][16];
};
constexpr MASKS makeMasks()
{
    MASKS masks{};
    for (int part = 0; part < 3; ++part)
        for (int plane = 0; plane < 3; ++plane)
            for (int i = 0; i < 16; ++i) {
                // Byte 16, the first of part 1, comes from plane 1, pixel 5. An index of 0x80
                // makes the shuffle give 0, which leaves the byte to another plane.
                masks.to_pixels[part][plane][i] =
                    (16 * part + i) % 3 == plane ? static_cast<u8>((16 * part + i) / 3) : 0x80;
                // Byte 10 of plane 2 is pixel byte 3 x 10 + 2 = 32, the first of part 2 and out of
                // range in the other two.
                const int from = 3 * i + plane - 16 * part;  // in that part of the pixels
                masks.to_planes[plane][part][i] = from >= 0 && from < 16 ? static_cast<u8>(from) : 0x80;
            }
    return masks;
}
constexpr MASKS masks = makeMasks();

inline __m128i select(const __m128i (&from)[3], const u8 (&mask)[3][16])
{
    // Exactly one mask names a source for each byte and the other two give 0, so OR joins them.
    return _mm_or_si128(
        _mm_or_si128(_mm_shuffle_epi8(from[0], load16(mask[0])), _mm_shuffle_epi8(from[1], load16(mask[1]))),
        _mm_shuffle_epi8(from[2], load16(mask[2])));
}

void threeToPixels(const u8* planes, u8* pixels, std::size_t width)
{
    std::size_t x = 0;
    for (; x + 16 <= width; x += 16) {
        const __m128i from[3] = {load16(planes + x), load16(planes + width + x), load16(planes + 2 * width + x)};
        for (unsigned part = 0; part < 3; ++part)
            store16(pixels + 3 * x + 16 * part, select(from, masks.to_pixels[part]));
    }
    for (; x < width; ++x)
        for (unsigned i = 0; i < 3; ++i) pixels[3 * x + i] = planes[i * width + x];
}

void pixelsToThree(const u8* pixels, u8* planes, std::size_t width)
{
    std::size_t x = 0;
    for (; x + 16 <= width; x += 16) {
        __builtin_prefetch(pixels + 3 * x + kx_fetch_ahead);
        const __m128i from[3] = {load16(pixels + 3 * x), load16(pixels + 3 * x + 16), load16(pixels + 3 * x + 32)};
        for (unsigned plane = 0; plane < 3; ++plane)
            store16(planes + plane * width + x, select(from, masks.to_planes[plane]));
    }
    for (; x < width; ++x)
        for (unsigned i = 0; i < 3; ++i) planes[i * width + x] = pixels[3 * x + i];
}

void pixelsToFour(const u8* pixels, u8* planes, std::size_t width)
{
    const __m256i by_planes =
        _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15));
    // After the unpacking, a plane's groups of four pixels stand as 0, 2, 4, 6 in one half and 1,
    // 3, 5, 7 in the other; this takes them in turn.
    const __m256i in_order = _mm256_setr_epi32(0, 4, 1, 5, 2, 6, 3, 7);
    std::size_t x = 0;
    for (; x + 32 <= width; x += 32) {
        __m256i eight[4];  // pixels; each half with a double word of each plane
        for (unsigned i = 0; i < 4; ++i) {
            __builtin_prefetch(pixels + 4 * x + 32 * i + kx_fetch_ahead);
            eight[i] = _mm256_shuffle_epi8(load(pixels + 4 * x + 32 * i), by_planes);
        }
        // First double words are paired, then quad words: a and b hold planes 0 and 1, c and d
        // planes 2 and 3.
        const __m256i a = _mm256_unpacklo_epi32(eight[0], eight[1]), b = _mm256_unpacklo_epi32(eight[2], eight[3]);
        const __m256i c = _mm256_unpackhi_epi32(eight[0], eight[1]), d = _mm256_unpackhi_epi32(eight[2], eight[3]);
        const __m256i sorted[4] = {_mm256_unpacklo_epi64(a, b), _mm256_unpackhi_epi64(a, b),
                                   _mm256_unpacklo_epi64(c, d), _mm256_unpackhi_epi64(c, d)};
        for (unsigned plane = 0; plane < 4; ++plane)
            store(planes + plane * width + x, _mm256_permutevar8x32_epi32(sorted[plane], in_order));
    }
    for (; x < width; ++x)
        for (unsigned i = 0; i < 4; ++i) planes[i * width + x] = pixels[4 * x + i];
}

inline std::uint64_t total(__m256i four)
{
    alignas(32) std::uint64_t parts[4];
    store(parts, four);
    return parts[0] + parts[1] + parts[2] + parts[3];
}

std::uint64_t countBits(const u8* bytes, std::size_t count)
{
    const __m256i ones = _mm256_setr_epi8(0, 1, 1, 2, 1, 2, 2, 3, 1, 2, 2, 3, 2, 3, 3, 4, 0, 1, 1, 2, 1, 2, 2, 3, 1, 2,
                                          2, 3, 2, 3, 3, 4);
    const __m256i half = _mm256_set1_epi8(15);
    __m256i sums = _mm256_setzero_si256();
    std::size_t i = 0;
    for (; i + 32 <= count; i += 32) {
        const __m256i v = load(bytes + i);
        const __m256i bits =
            _mm256_add_epi8(_mm256_shuffle_epi8(ones, _mm256_and_si256(v, half)),
                            _mm256_shuffle_epi8(ones, _mm256_and_si256(_mm256_srli_epi16(v, 4), half)));
        // A byte's count is at most 8, and every round adds the counts into 64-bit sums, so no
        // byte counter can overflow on a long input.
        sums = _mm256_add_epi64(sums, _mm256_sad_epu8(bits, _mm256_setzero_si256()));
    }
    std::uint64_t all = total(sums);
    for (; i < count; ++i) all += static_cast<unsigned>(__builtin_popcount(bytes[i]));
    return all;
}

std::uint64_t sumBytes(const u8* samples, std::size_t count)
{
    __m256i sums = _mm256_setzero_si256();
    std::size_t i = 0;
    for (; i + 32 <= count; i += 32)
        sums = _mm256_add_epi64(sums, _mm256_sad_epu8(load(samples + i), _mm256_setzero_si256()));
    std::uint64_t all = total(sums);
    for (; i < count; ++i) all += samples[i];
    return all;
}

std::uint64_t sumWords(const u16* samples, std::size_t count)
{
    const __m256i low = _mm256_set1_epi16(0xFF);
    __m256i lows = _mm256_setzero_si256(), highs = lows;  // of the low and the high bytes
    std::size_t i = 0;
    for (; i + 16 <= count; i += 16) {
        // The instruction that sums takes bytes alone, so words are split and the high total
        // counts 256 times: 0x1234 adds 0x34 to one and 0x12 to the other.
        const __m256i v = load(samples + i);
        lows = _mm256_add_epi64(lows, _mm256_sad_epu8(_mm256_and_si256(v, low), _mm256_setzero_si256()));
        highs = _mm256_add_epi64(highs, _mm256_sad_epu8(_mm256_srli_epi16(v, 8), _mm256_setzero_si256()));
    }
    std::uint64_t all = total(lows) + (total(highs) << 8);
    for (; i < count; ++i) all += samples[i];
    return all;
}

template <bool Add> void weighted(const u8* samples, u16 weight, u16* sums, std::size_t count)
{
    const __m256i weights = _mm256_set1_epi16(static_cast<short>(weight));
    std::size_t x = 0;
    for (; x + 16 <= count; x += 16) {
        __builtin_prefetch(samples + x + kx_fetch_ahead);
        // The low 16 bits are the whole product as long as the weight is at most 256, since 255 x
        // 256 = 65280 fits unsigned.
        const __m256i parts = _mm256_mullo_epi16(_mm256_cvtepu8_epi16(load16(samples + x)), weights);
        store(sums + x, Add ? _mm256_add_epi16(load(sums + x), parts) : parts);
    }
    (Add ? kxPlainKernels.addWeighted : kxPlainKernels.setWeighted)(samples + x, weight, sums + x, count - x);
}

// Products are signed, so they are those of the sums less 32768.
inline __m256i products(__m256i sums, __m256i weights)
{
    // Flipping the top bit takes 32768 off and makes the sum signed, as madd requires; madd then
    // multiplies and adds neighbours in pairs.
    return _mm256_madd_epi16(_mm256_xor_si256(sums, _mm256_set1_epi16(-32768)), weights);
}

// Eight samples, each in a double word, from their products.
inline __m256i rounded(__m256i products)
{
    // With weights that add up to 256 the products lack 32768 x 256, which comes back here with
    // the 32768 for rounding. A sum of 51200 gives 18432 x 256 + 8421376 = 13139968, and the upper
    // half of that is 200.
    return _mm256_srli_epi32(_mm256_add_epi32(products, _mm256_set1_epi32(32768 * 256 + 32768)), 16);
}

inline __m128i eightOfFourTaps(const u16* sums, const unsigned* first, const std::int16_t* weights)
{
    const auto taps = [&](unsigned x) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(sums + first[x])); };
    const auto four = [&](unsigned x) {  // samples, two parts each
        return products(
            _mm256_set_m128i(_mm_unpacklo_epi64(taps(x + 2), taps(x + 3)), _mm_unpacklo_epi64(taps(x), taps(x + 1))),
            load(weights + 4 * x));
    };
    // The horizontal addition leaves samples 0 1 4 5 in one half and 2 3 6 7 in the other; 0xD8
    // swaps the middle quarters.
    const __m256i samples = _mm256_permute4x64_epi64(rounded(_mm256_hadd_epi32(four(0), four(4))), 0xD8);
    return _mm_packus_epi32(_mm256_castsi256_si128(samples), _mm256_extracti128_si256(samples, 1));
}

inline __m128i eightOfManyTaps(const u16* sums, const unsigned* first, const std::int16_t* weights, unsigned taps)
{
    // One sample goes to each half, eight taps a round, which is why the taps must be a multiple
    // of 8.
    const auto two = [&](unsigned x) {  // samples, four parts each
        const u16 *left = sums + first[x], *right = sums + first[x + 1];
        const std::int16_t* const own = weights + x * taps;
        __m256i parts = _mm256_setzero_si256();
        for (unsigned i = 0; i < taps; i += 8)
            parts = _mm256_add_epi32(parts, products(_mm256_set_m128i(load16(right + i), load16(left + i)),
                                                     _mm256_set_m128i(load16(own + taps + i), load16(own + i))));
        return parts;
    };
    // 0 2 4 6, 1 3 5 7
    const __m256i samples =
        rounded(_mm256_hadd_epi32(_mm256_hadd_epi32(two(0), two(2)), _mm256_hadd_epi32(two(4), two(6))));
    // Values fit in the low words, so the odd samples shifted by 16 fall between the even ones and
    // the order is 0 to 7.
    return _mm_or_si128(_mm256_castsi256_si128(samples), _mm_slli_epi32(_mm256_extracti128_si256(samples, 1), 16));
}

void halve(const u8* above, const u8* below, u8* means, std::size_t count)
{
    // mulhrs with 8192 divides by 4 and rounds to nearest: (v x 8192 + 16384) >> 15, so a total of
    // 2 gives 1 and 1020 gives 255.
    const __m256i ones = _mm256_set1_epi8(1), quarter = _mm256_set1_epi16(8192);
    const auto sixteen = [&](std::size_t x) {
        return _mm256_mulhrs_epi16(_mm256_add_epi16(_mm256_maddubs_epi16(load(above + 2 * x), ones),
                                                    _mm256_maddubs_epi16(load(below + 2 * x), ones)),
                                   quarter);
    };
    std::size_t x = 0;
    for (; x + 32 <= count; x += 32) {
        __builtin_prefetch(above + 2 * x + kx_fetch_ahead);
        __builtin_prefetch(below + 2 * x + kx_fetch_ahead);
        // Packing works by halves and leaves the quarters as 0, 2, 1, 3; 0xD8 undoes that.
        store(means + x, _mm256_permute4x64_epi64(_mm256_packus_epi16(sixteen(x), sixteen(x + 16)), 0xD8));
    }
    kxPlainKernels.halve(above + 2 * x, below + 2 * x, means + x, count - x);
}

}  // namespace

void kxWeighAvx2(const u16* sums, const KXWEIGHTS& job, u8* samples, std::size_t count)
{
    const unsigned taps = job.taps;
    const unsigned* first = job.first;
    const std::int16_t* weights = job.weights;
    // `sums` stays where it is while the other pointers advance, because the entries of `first`
    // count from its beginning.
    for (; count >= 8; count -= 8, samples += 8, first += 8, weights += 8 * taps) {
        const __m128i words =
            taps == 4 ? eightOfFourTaps(sums, first, weights) : eightOfManyTaps(sums, first, weights, taps);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(samples), _mm_packus_epi16(words, words));
    }
    // A new job is built for the last up to seven samples, since `first` and `weights` have moved
    // on.
    kxPlainKernels.weigh(sums, {taps, first, weights}, samples, count);
}

void kxAddAvx2(KXKERNELS& kernels)
{
    // Assigns the whole table, so a kernel left out of this list would become null instead of
    // keeping its plain form, and a set added earlier would be lost.
    kernels = {.threshold = threshold,
               .packBits = packBits,
               .twoPlanes = twoPlanes,
               .fourPlanes = fourPlanes,
               .threeToPixels = threeToPixels,
               .pixelsToThree = pixelsToThree,
               .pixelsToFour = pixelsToFour,
               .diffuse = kxDiffuseAvx2,
               .countBits = countBits,
               .sumBytes = sumBytes,
               .sumWords = sumWords,
               .setWeighted = weighted<false>,
               .addWeighted = weighted<true>,
               .weigh = kxWeighAvx2,
               .halve = halve};
}
