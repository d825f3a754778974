#include "kxlib/colour/grid.h"

#include <algorithm>
#include <immintrin.h>

#pragma GCC push_options
#pragma GCC target("avx2")

namespace {

// The nodes of eight pixels and their weights, two in a word pair.
constexpr unsigned eight = 8;
// Sized for the worst case: 16 inputs with 5 of them linear leave 11 sorted ones, so 12 nodes
// doubled five times, 384 in all. Rows are 32 bytes, as the aligned load and store need.
struct alignas(32) WAY {
    std::uint32_t nodes[12 << mostLinear][eight];
    std::uint32_t weights[6 << mostLinear][eight];
};

inline __m256i load(const void* from) { return _mm256_load_si256(static_cast<const __m256i*>(from)); }
inline void store(void* to, __m256i value) { _mm256_store_si256(static_cast<__m256i*>(to), value); }
inline __m256i lookUp(const std::uint32_t* table, __m256i index)
{
    return _mm256_i32gather_epi32(reinterpret_cast<const int*>(table), index, 4);
}
// Gathers 32 bits at steps of two bytes and masks off the neighbour. This reads one entry past the
// index, which is why the tables are longer than the 256 possible cells.
inline __m256i lookUp(const std::uint16_t* table, __m256i index)
{
    return _mm256_and_si256(_mm256_i32gather_epi32(reinterpret_cast<const int*>(table), index, 2),
                            _mm256_set1_epi32(0xffff));
}

// Leaves the larger key first in each of the eight lanes, without a branch.
inline void order(__m256i& first, __m256i& second)
{
    const __m256i larger = _mm256_max_epu32(first, second);
    second = _mm256_min_epu32(first, second);
    first = larger;
}

// Gives the number of nodes, which is even.
template <class Sample, unsigned Inputs>
inline unsigned findWay(const GRID& grid, const Sample* from, std::size_t from_plane, WAY& way)
{
    constexpr bool wide = sizeof(Sample) == 2;
    constexpr int weight_bits = wide ? weightBits16 : weightBits8;
    // Linear inputs come first and stay out of the sorting; they are used only by the general
    // 16-bit version.
    const unsigned inputs = Inputs ? Inputs : grid.inputs, linear = wide && !Inputs ? grid.linear : 0,
                   sorted = inputs - linear;
    const __m256i half = _mm256_set1_epi32(static_cast<int>(1u << grid.scale_shift >> 1)),
                  low = _mm256_set1_epi32(0xffff);
    const __m128i shift = _mm_cvtsi32_si128(static_cast<int>(grid.scale_shift));
    __m256i keys[Inputs ? Inputs : 16], node = _mm256_setzero_si256();
    for (unsigned i = 0; i < inputs; ++i, from += from_plane) {
        __m256i part, cell;
        if constexpr (wide) {
            // (v - (v >> 8)) >> 8 equals v / 257 for every 16-bit value: 513 gives 511 >> 8 = 1,
            // 514 gives 512 >> 8 = 2.
            const __m256i v = _mm256_cvtepu16_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)));
            // of v / 257
            cell = _mm256_srli_epi32(
                lookUp(grid.ways.data(), _mm256_srli_epi32(_mm256_sub_epi32(v, _mm256_srli_epi32(v, 8)), 8)), 16);
            // With 17 points, v = 2056 lies halfway in the first cell of 16: 2056 * 32640, plus
            // 4096, shifted by 13 gives 8192, half of 16384. Scales are rounded down, so a part
            // never exceeds the full weight.
            part = _mm256_mullo_epi32(_mm256_sub_epi32(v, lookUp(grid.starts.data(), cell)),
                                      lookUp(grid.scales.data(), cell));
            part = _mm256_srl_epi32(_mm256_add_epi32(part, half), shift);
        } else {
            const __m256i both =
                lookUp(grid.ways.data(), _mm256_cvtepu8_epi32(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(from))));
            cell = _mm256_srli_epi32(both, 16);
            part = _mm256_and_si256(both, low);
        }
        // The axis number sits in the low four bits, so it travels with its part through the
        // sorting. Equal parts may come in either order, since the node between them weighs
        // nothing.
        keys[i] =
            i < linear ? part : _mm256_or_si256(_mm256_slli_epi32(part, 4), _mm256_set1_epi32(static_cast<int>(i)));
        node = _mm256_add_epi32(node, _mm256_mullo_epi32(cell, _mm256_set1_epi32(static_cast<int>(grid.strides[i]))));
    }
    if constexpr (Inputs == 3) {
        order(keys[0], keys[1]), order(keys[1], keys[2]), order(keys[0], keys[1]);
    } else if constexpr (Inputs == 4) {
        order(keys[0], keys[1]), order(keys[2], keys[3]), order(keys[0], keys[2]), order(keys[1], keys[3]),
            order(keys[1], keys[2]);
    } else {
        // Odd-even exchange: alternating neighbour pairs, with as many rounds as there are keys,
        // sorts any order, largest first.
        for (unsigned round = 0; round < sorted; ++round)
            for (unsigned i = linear + (round & 1); i + 1 < inputs; i += 2) order(keys[i], keys[i + 1]);
    }

    const __m256i strides = load(grid.strides.data()), axis = _mm256_set1_epi32(15);
    __m256i left = _mm256_set1_epi32(1 << weight_bits), weights[Inputs ? Inputs + 2 : 12 << mostLinear];
    unsigned count = sorted + 1;
    // Walks from the cell's first node along the axis with the largest part, then the next, each
    // node weighing the difference of two successive parts. Parts 3072, 1024 and 2048 of 4096 step
    // along inputs 0, 2 and 1, with four weights of 1024. The differences always add up to the
    // full weight.
    for (unsigned i = 0; i < count; ++i) {
        store(way.nodes[i], node);
        weights[i] = left;
        if (i == sorted) break;
        const __m256i key = keys[linear + i], part = _mm256_srli_epi32(key, 4);
        weights[i] = _mm256_sub_epi32(left, part);
        left = part;
        // The permutation looks only at the lowest three bits of a key, enough for three or four
        // inputs, so the key needs no mask there.
        node = _mm256_add_epi32(node, Inputs ? _mm256_permutevar8x32_epi32(strides, key)
                                             : lookUp(grid.strides.data(), _mm256_and_si256(key, axis)));
    }
    // Each linear input doubles the nodes: the copies move one stride on and take their share of
    // the weight, and the originals keep the rest. Subtracting instead of rounding twice keeps the
    // sum exact: weight 8192 at part 4096 splits into 6144 and 2048.
    for (unsigned i = 0; i < linear; ++i, count *= 2)
        for (unsigned k = 0; k < count; ++k) {
            const __m256i further =
                _mm256_add_epi32(_mm256_mullo_epi32(weights[k], keys[i]), _mm256_set1_epi32(1 << (weight_bits - 1)));
            weights[count + k] = _mm256_srli_epi32(further, weight_bits);
            weights[k] = _mm256_sub_epi32(weights[k], weights[count + k]);
            store(way.nodes[count + k],
                  _mm256_add_epi32(load(way.nodes[k]), _mm256_set1_epi32(static_cast<int>(grid.strides[i]))));
        }
    // Four inputs give five nodes, but blend takes them in pairs. The filler weighs nothing and
    // repeats a valid node, so reading it does no harm.
    if (count % 2) {
        weights[count] = _mm256_setzero_si256();
        store(way.nodes[count], load(way.nodes[count - 1]));
        ++count;
    }
    for (unsigned i = 0; i < count; i += 2)
        store(way.weights[i / 2], _mm256_or_si256(weights[i], _mm256_slli_epi32(weights[i + 1], 16)));
    return count;
}

// Four outputs of one pixel.
template <int Shift> inline __m128i blend(const std::int16_t* nodes, const WAY& way, unsigned x, unsigned count)
{
    const auto node = [&](unsigned i) {
        return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(nodes + way.nodes[i][x]));
    };
    // Half of the divisor, so that the shift rounds to the nearest.
    __m128i sum = _mm_set1_epi32(1 << (Shift - 1));
    // Interleaving two nodes lets one multiply-add make a * weight + b * next weight for all four
    // outputs.
    for (unsigned i = 0; i < count; i += 2)
        sum = _mm_add_epi32(sum, _mm_madd_epi16(_mm_unpacklo_epi16(node(i), node(i + 1)),
                                                _mm_set1_epi32(static_cast<int>(way.weights[i / 2][x]))));
    return _mm_srai_epi32(sum, Shift);
}

// A block fills 16 bytes of each plane: 16 or 8 pixels.
template <class Sample> constexpr unsigned block = 16 / sizeof(Sample);

template <class Sample, unsigned Inputs>
inline void convert(const GRID& grid, const Sample* from, std::size_t from_plane, Sample* to, std::size_t to_plane)
{
    constexpr bool wide = sizeof(Sample) == 2;
    // At 8 bits the nodes carry a factor of 128, so seven more bits go: 32640 * 4096 >> 19 = 255.
    constexpr int shift = wide ? weightBits16 : weightBits8 + 7;
    WAY ways[block<Sample> / eight];
    unsigned count = 0;
    // The count depends only on the grid, so it is the same for both halves.
    for (unsigned half = 0; half < std::size(ways); ++half)
        count = findWay<Sample, Inputs>(grid, from + half * eight, from_plane, ways[half]);
    const __m128i planes = wide ? _mm_setr_epi8(0, 1, 8, 9, 2, 3, 10, 11, 4, 5, 12, 13, 6, 7, 14, 15)
                                : _mm_setr_epi8(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15);
    for (unsigned group = 0; group < grid.groups; ++group) {
        const std::int16_t* nodes = grid.nodes + group * 4;
        __m128i quarter[4];  // each with a double word of each plane
        for (unsigned q = 0; q < 4; ++q) {
            const unsigned first = q * block<Sample> / 4;
            const WAY& way = ways[first / eight];
            const auto two = [&](unsigned x) {
                return _mm_packs_epi32(blend<shift>(nodes, way, x % eight, count),
                                       blend<shift>(nodes, way, x % eight + 1, count));
            };
            // Flipping the top bit adds back the 32768 that makeGrid took off.
            if constexpr (wide) quarter[q] = _mm_xor_si128(two(first), _mm_set1_epi16(-32768));
            else quarter[q] = _mm_packus_epi16(two(first), two(first + 2));
            quarter[q] = _mm_shuffle_epi8(quarter[q], planes);
        }
        // Transposes four by four double words, so each register ends up with one plane's 16 bytes
        // in pixel order.
        const __m128i a = _mm_unpacklo_epi32(quarter[0], quarter[1]), b = _mm_unpacklo_epi32(quarter[2], quarter[3]),
                      c = _mm_unpackhi_epi32(quarter[0], quarter[1]), d = _mm_unpackhi_epi32(quarter[2], quarter[3]);
        const __m128i plane[4] = {_mm_unpacklo_epi64(a, b), _mm_unpackhi_epi64(a, b), _mm_unpacklo_epi64(c, d),
                                  _mm_unpackhi_epi64(c, d)};
        // The last group may have spare words, for which there is no plane to write.
        for (unsigned k = 0; k < 4 && group * 4 + k < grid.outputs; ++k)
            _mm_storeu_si128(reinterpret_cast<__m128i*>(to + (group * 4 + k) * to_plane), plane[k]);
    }
}

// Tells whether all pixels of a block have the colour `before`. Comparing bytes serves both sample
// sizes, because a sample is equal only if all its bytes are.
template <class Sample>
inline bool repeats(const Sample* from, std::size_t from_plane, const Sample* before, unsigned inputs)
{
    __m128i same = _mm_set1_epi8(-1);
    for (unsigned i = 0; i < inputs; ++i, from += from_plane) {
        const __m128i colour = sizeof(Sample) == 2 ? _mm_set1_epi16(static_cast<short>(before[i]))
                                                   : _mm_set1_epi8(static_cast<char>(before[i]));
        same = _mm_and_si128(same, _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(from)), colour));
    }
    return _mm_movemask_epi8(same) == 0xffff;
}

template <class Sample, unsigned Inputs>
void line(const GRID& grid, const void* from_planes, std::size_t from_plane, void* to_planes, std::size_t to_plane,
          unsigned width)
{
    constexpr unsigned step = block<Sample>;
    const unsigned inputs = Inputs ? Inputs : grid.inputs, outputs = grid.outputs;
    const Sample* from = static_cast<const Sample*>(from_planes);
    Sample* to = static_cast<Sample*>(to_planes);
    // Distances come in bytes but are used on sample pointers; the plain loop below gets them back
    // in bytes.
    from_plane /= sizeof(Sample);
    to_plane /= sizeof(Sample);
    Sample before[16];
    unsigned x = 0;
    for (; x + step <= width; x += step) {
        // At x = 0 there is neither a colour in `before` nor an answer to copy. Later `before` is
        // the last pixel of the last converted block, whose answer stands just left of x, even
        // after several copied blocks.
        if (x && repeats(from + x, from_plane, before, inputs)) {
            for (unsigned k = 0; k < outputs; ++k) std::fill_n(to + k * to_plane + x, step, to[k * to_plane + x - 1]);
            continue;
        }
        // Copied before convert writes, so the comparison still holds if the output lies over the
        // input.
        for (unsigned i = 0; i < inputs; ++i) before[i] = from[i * from_plane + x + step - 1];
        convert<Sample, Inputs>(grid, from + x, from_plane, to + x, to_plane);
    }
    // convert reads and writes 16 whole bytes a plane, so a shorter rest can't go through it: of
    // 100 pixels, the last 4 go to the plain loop.
    if (x < width)
        (sizeof(Sample) == 2 ? gridPlain.line16 : gridPlain.line8)(grid, from + x, from_plane * sizeof(Sample), to + x,
                                                                   to_plane * sizeof(Sample), width - x);
}

// Three and four inputs get versions with a fixed sorting network; 0 stands for a number read from
// the grid.
template <class Sample>
void anyLine(const GRID& grid, const void* from, std::size_t from_plane, void* to, std::size_t to_plane, unsigned width)
{
    (grid.inputs == 3   ? line<Sample, 3>
     : grid.inputs == 4 ? line<Sample, 4>
                        : line<Sample, 0>)(grid, from, from_plane, to, to_plane, width);
}

}  // namespace

// nothing beats one load a byte
const GRIDKERNELS gridAvx2{"avx2", anyLine<std::uint8_t>, anyLine<std::uint16_t>, nullptr};

#pragma GCC pop_options
