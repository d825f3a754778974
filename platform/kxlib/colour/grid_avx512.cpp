/*
 * Converts lines of planar pixels, 8 or 16 bits a sample, through a table of nodes, 64 or 16
 * pixels at a time with AVX-512. For each block, findWay turns colours into offsets of nodes and
 * their weights; the blending then loads those nodes, sums them and writes the output planes. line
 * walks along the width, copies the answer for a block that repeats the last colour, and sends a
 * short rest through a padded block. The results have to equal those of the plain kernels byte for
 * byte.
 */
#include "kxlib/colour/grid.h"

#include <algorithm>
#include <immintrin.h>

// False alarms inside GCC 12's own intrinsics.
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

#pragma GCC push_options
#pragma GCC target("avx512f,avx512bw,avx512dq,avx512vl,avx512vbmi,avx512vnni")

namespace {

constexpr unsigned block = 64;  // pixels

// What the blending of a block needs: the nodes of each pixel and their weights, two in a word pair.
struct alignas(64) WAY {
    // Offsets into grid.nodes in words, by step of the way and then by pixel. Sixteen inputs pass
    // 17 nodes, made an even 18 because the blending takes them in pairs.
    std::uint32_t nodes[18][block];
    // The low word weighs node 2 * i, the high word node 2 * i + 1.
    std::uint32_t weights[9][block];
};

struct BYTETABLE {
    __m512i part[4];
    explicit BYTETABLE(const std::uint8_t* table)
    {
        for (int i = 0; i < 4; ++i) part[i] = _mm512_loadu_si512(table + 64 * i);
    }
    // The permutation sees only the low 7 bits of an index, so both halves of the table are asked
    // and the top bit chooses: 200 finds entry 72 of the second half.
    __m512i operator[](__m512i v) const
    {
        return _mm512_mask_blend_epi8(_mm512_movepi8_mask(v), _mm512_permutex2var_epi8(part[0], v, part[1]),
                                      _mm512_permutex2var_epi8(part[2], v, part[3]));
    }
};

// The last argument only picks the width of the keys: words for 8-bit samples, double words for
// 16-bit ones.
inline void order(__m512i& first, __m512i& second, std::uint8_t)
{
    const __m512i larger = _mm512_max_epu16(first, second);
    second = _mm512_min_epu16(first, second);
    first = larger;
}
inline void order(__m512i& first, __m512i& second, std::uint16_t)
{
    const __m512i larger = _mm512_max_epu32(first, second);
    second = _mm512_min_epu32(first, second);
    first = larger;
}
// The largest first.
template <class Sample, unsigned Inputs> inline void sort(__m512i* keys, unsigned inputs)
{
    constexpr Sample kind{};
    if constexpr (Inputs == 3) {
        // A fixed order of exchanges suits all pixels of a vector at once. Keys 1, 2, 3 become 2,
        // 1, 3, then 2, 3, 1, then 3, 2, 1.
        order(keys[0], keys[1], kind), order(keys[1], keys[2], kind), order(keys[0], keys[1], kind);
    } else if constexpr (Inputs == 4) {
        order(keys[0], keys[1], kind), order(keys[2], keys[3], kind), order(keys[0], keys[2], kind),
            order(keys[1], keys[3], kind), order(keys[1], keys[2], kind);
    } else {
        // Odd-even transposition: even and odd pairs of neighbours take turns, and as many rounds
        // as there are keys sort them from whatever order they come in.
        for (unsigned round = 0; round < inputs; ++round)
            for (unsigned i = round & 1; i + 1 < inputs; i += 2) order(keys[i], keys[i + 1], kind);
    }
}

// 8 bits: 64 pixels in bytes, then two halves in words, then quarters in double words.
template <unsigned Inputs>
inline void findWay(const GRID& grid, const std::uint8_t* from, std::size_t from_plane, WAY& way)
{
    const unsigned inputs = Inputs ? Inputs : grid.inputs;
    const BYTETABLE cells(grid.cells.data()), high(grid.high.data()), low(grid.low.data());
    const __m512i zero = _mm512_setzero_si512();
    // Widening takes the four quarters of each 16-byte lane: this order makes them follow each other.
    const __m512i quarters = _mm512_setr_epi32(0, 4, 8, 12, 1, 5, 9, 13, 2, 6, 10, 14, 3, 7, 11, 15);
    // keys[h] holds the words of the 32 pixels from 32 * h on, node[q] the double words of the 16
    // pixels from 16 * q on.
    __m512i keys[2][Inputs ? Inputs : 16], node[4] = {zero, zero, zero, zero};
    for (unsigned i = 0; i < inputs; ++i) {
        const __m512i v = _mm512_permutexvar_epi32(quarters, _mm512_loadu_si512(from + i * from_plane));
        // A key is part << 4 | input, so a part of 300 on input 2 makes 4802. The low table has to
        // leave its lowest four bits clear for that number, which finds the stride again after
        // sorting.
        const __m512i below = _mm512_or_si512(low[v], _mm512_set1_epi8(static_cast<char>(i))), above = high[v],
                      cell = cells[v];
        keys[0][i] = _mm512_unpacklo_epi8(below, above);
        keys[1][i] = _mm512_unpackhi_epi8(below, above);
        const __m512i stride = _mm512_set1_epi32(static_cast<int>(grid.strides[i]));
        const __m512i half[2] = {_mm512_unpacklo_epi8(cell, zero), _mm512_unpackhi_epi8(cell, zero)};
        for (int h = 0; h < 2; ++h) {
            node[2 * h] =
                _mm512_add_epi32(node[2 * h], _mm512_mullo_epi32(_mm512_unpacklo_epi16(half[h], zero), stride));
            node[2 * h + 1] =
                _mm512_add_epi32(node[2 * h + 1], _mm512_mullo_epi32(_mm512_unpackhi_epi16(half[h], zero), stride));
        }
    }
    // Loads sixteen strides whatever the number of inputs, so the array has to be that long.
    const __m512i strides = _mm512_loadu_si512(grid.strides.data());
    for (int h = 0; h < 2; ++h) {
        sort<std::uint8_t, Inputs>(keys[h], inputs);
        // Each weight is the difference of two neighbouring parts, beginning with a whole cell W:
        // parts 9, 5, 5 give the weights W - 9, 4, 0 and 5. Their sum is W exactly.
        __m512i left = _mm512_set1_epi16(1 << weightBits8), even = left;
        for (unsigned i = 0; i <= inputs; ++i) {
            _mm512_store_si512(way.nodes[i] + 32 * h, node[2 * h]);
            _mm512_store_si512(way.nodes[i] + 32 * h + 16, node[2 * h + 1]);
            __m512i weight = left;
            if (i < inputs) {
                const __m512i part = _mm512_srli_epi16(keys[h][i], 4);
                weight = _mm512_sub_epi16(left, part);
                left = part;
                // The permutation uses only the lowest four bits of each index, which are the
                // number of the input, so the key needs no mask.
                node[2 * h] = _mm512_add_epi32(
                    node[2 * h], _mm512_permutexvar_epi32(_mm512_unpacklo_epi16(keys[h][i], zero), strides));
                node[2 * h + 1] = _mm512_add_epi32(
                    node[2 * h + 1], _mm512_permutexvar_epi32(_mm512_unpackhi_epi16(keys[h][i], zero), strides));
            }
            // An even step waits for the odd one after it. With three inputs the fourth node
            // completes the last pair; with four the fifth is left alone and gets a partner of
            // weight zero.
            if (i % 2 == 0) {
                even = weight;
                if (i < inputs) continue;
                weight = zero;  // the last pair lacks its second node
                // The blending loads this partner in spite of its weight, so its offset has to be
                // a valid one; repeating the last node provides that.
                _mm512_store_si512(way.nodes[i + 1] + 32 * h, node[2 * h]);
                _mm512_store_si512(way.nodes[i + 1] + 32 * h + 16, node[2 * h + 1]);
            }
            _mm512_store_si512(way.weights[i / 2] + 32 * h, _mm512_unpacklo_epi16(even, weight));
            _mm512_store_si512(way.weights[i / 2] + 32 * h + 16, _mm512_unpackhi_epi16(even, weight));
        }
    }
}

// Of each cell of a grid, in double words.
struct CELLTABLE {
    // Points into the grid's own array, so the grid has to outlive this object.
    const std::uint16_t* values;
    bool short_one;
    __m512i part[2];
    CELLTABLE(const std::array<std::uint16_t, 258>& table, unsigned points)
        : values(table.data()),
          short_one(points <= 64), part{_mm512_loadu_si512(values), _mm512_loadu_si512(values + 32)}
    {
    }
    __m512i operator[](__m512i cell) const
    {
        // The cell's upper word is zero, so the permutation puts entry 0 there, while the gather
        // brings the following entry along. The mask removes either. For cell 255 the gather
        // reaches entry 256, still inside the array of 258.
        const __m512i found =
            short_one ? _mm512_permutex2var_epi16(part[0], cell, part[1]) : _mm512_i32gather_epi32(cell, values, 2);
        return _mm512_and_si512(found, _mm512_set1_epi32(0xffff));
    }
};

// 16 bits: 16 pixels in double words.
constexpr unsigned wide_block = 16;
// With mostLinear linear inputs there is room for eleven sorted ones: twelve nodes, doubled once
// for each linear input.
struct alignas(64) WIDEWAY {
    std::uint32_t nodes[12 << mostLinear][wide_block];
    std::uint32_t weights[6 << mostLinear][wide_block];
};

// Gives the number of nodes, which is even.
template <unsigned Inputs>
inline unsigned findWay(const GRID& grid, const std::uint16_t* from, std::size_t from_plane, WIDEWAY& way)
{
    // The first grid.linear inputs are blended linearly instead of being sorted. That applies only
    // to Inputs 0; the versions for three and four inputs sort all of theirs.
    const unsigned inputs = Inputs ? Inputs : grid.inputs, linear = Inputs ? 0 : grid.linear, sorted = inputs - linear;
    const BYTETABLE cells(grid.cells.data());
    const CELLTABLE starts(grid.starts, grid.points), scales(grid.scales, grid.points);
    // Half of the divisor, for rounding. Shifting up and then down gives 0 for a scale_shift of 0,
    // where a shift by scale_shift - 1 would be undefined.
    const __m512i strides = _mm512_loadu_si512(grid.strides.data()),
                  half = _mm512_set1_epi32(static_cast<int>(1u << grid.scale_shift >> 1));
    const __m128i shift = _mm_cvtsi32_si128(static_cast<int>(grid.scale_shift));
    __m512i keys[Inputs ? Inputs : 16], node = _mm512_setzero_si512();
    for (unsigned i = 0; i < inputs; ++i) {
        const __m512i v =
            _mm512_cvtepu16_epi32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from + i * from_plane)));
        // The table looks up all four bytes of a double word, and the upper three are zero, so
        // cells[0] has to be 0 or the cell would be spoiled. A v of 513 asks for entry 1, 514 for
        // entry 2.
        const __m512i cell = cells[_mm512_srli_epi32(_mm512_sub_epi32(v, _mm512_srli_epi32(v, 8)), 8)];  // of v / 257
        const __m512i part = _mm512_srl_epi32(
            _mm512_add_epi32(_mm512_mullo_epi32(_mm512_sub_epi32(v, starts[cell]), scales[cell]), half), shift);
        keys[i] =
            i < linear ? part : _mm512_or_si512(_mm512_slli_epi32(part, 4), _mm512_set1_epi32(static_cast<int>(i)));
        node = _mm512_add_epi32(node, _mm512_mullo_epi32(cell, _mm512_set1_epi32(static_cast<int>(grid.strides[i]))));
    }
    sort<std::uint16_t, Inputs>(keys + linear, sorted);
    // Inputs + 2 leaves room for the zero weight that may have to fill the last pair.
    __m512i left = _mm512_set1_epi32(1 << weightBits16), weights[Inputs ? Inputs + 2 : 12 << mostLinear];
    unsigned count = sorted + 1;
    for (unsigned i = 0; i < count; ++i) {
        _mm512_store_si512(way.nodes[i], node);
        weights[i] = left;
        if (i == sorted) break;
        const __m512i part = _mm512_srli_epi32(keys[linear + i], 4);
        weights[i] = _mm512_sub_epi32(left, part);
        left = part;
        node = _mm512_add_epi32(node, _mm512_permutexvar_epi32(keys[linear + i], strides));
    }
    // Each node so far gets a twin one stride further, and its weight is shared between them.
    // Subtracting the rounded share keeps the sum exact: a weight of 1000 at half a cell becomes
    // 500 and 500.
    for (unsigned i = 0; i < linear; ++i, count *= 2) {
        const __m512i stride = _mm512_set1_epi32(static_cast<int>(grid.strides[i])),
                      half_weight = _mm512_set1_epi32(1 << (weightBits16 - 1));
        for (unsigned k = 0; k < count; ++k) {
            weights[count + k] =
                _mm512_srli_epi32(_mm512_add_epi32(_mm512_mullo_epi32(weights[k], keys[i]), half_weight), weightBits16);
            weights[k] = _mm512_sub_epi32(weights[k], weights[count + k]);
            _mm512_store_si512(way.nodes[count + k], _mm512_add_epi32(_mm512_load_si512(way.nodes[k]), stride));
        }
    }
    // The number can be odd only without linear inputs, since each of those doubles it.
    if (count % 2) {
        weights[count] = _mm512_setzero_si512();
        _mm512_store_si512(way.nodes[count], _mm512_load_si512(way.nodes[count - 1]));
        ++count;
    }
    for (unsigned i = 0; i < count; i += 2)
        _mm512_store_si512(way.weights[i / 2], _mm512_or_si512(weights[i], _mm512_slli_epi32(weights[i + 1], 16)));
    return count;
}

// Four outputs of one pixel. The nodes are an even number.
template <class Way>
inline __m128i blend(const std::int16_t* nodes, const Way& way, unsigned x, unsigned count, __m128i sum)
{
    const auto load = [&](unsigned i) {
        return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(nodes + way.nodes[i][x]));
    };
    // Interleaving puts the same output of two nodes side by side; dpwssd multiplies them by the
    // two signed words of weights and adds both products to that output's sum. The caller's sum
    // already contains the half for rounding.
    for (unsigned i = 0; i < count; i += 2)
        sum = _mm_dpwssd_epi32(sum, _mm_unpacklo_epi16(load(i), load(i + 1)),
                               _mm_set1_epi32(static_cast<int>(way.weights[i / 2][x])));
    return sum;
}

// The first pixels of a block.
inline void store(std::uint8_t* to, __m512i pixels, unsigned count)
{
    // A full block can't use the mask, as a shift by 64 is undefined. With 43 pixels the mask has
    // 43 ones, and the bytes behind them stay as they were.
    if (count == block) _mm512_storeu_si512(to, pixels);
    else _mm512_mask_storeu_epi8(to, (1ull << count) - 1, pixels);
}

// Lane i of vector k and lane k of vector i change places.
inline void exchangeLanes(__m512i (&v)[4])
{
    const __m512i a = _mm512_shuffle_i32x4(v[0], v[1], 0x44), b = _mm512_shuffle_i32x4(v[2], v[3], 0x44);
    const __m512i c = _mm512_shuffle_i32x4(v[0], v[1], 0xee), d = _mm512_shuffle_i32x4(v[2], v[3], 0xee);
    v[0] = _mm512_shuffle_i32x4(a, b, 0x88);
    v[1] = _mm512_shuffle_i32x4(a, b, 0xdd);
    v[2] = _mm512_shuffle_i32x4(c, d, 0x88);
    v[3] = _mm512_shuffle_i32x4(c, d, 0xdd);
}

// A block's pixels of four bytes go to their planes, of which the first `planes` exist.
inline void storeGroup(const __m512i (&pixels)[4], std::uint8_t* to, std::size_t to_plane, unsigned planes,
                       unsigned count)
{
    // Lane k of each vector receives byte k of its 16 pixels. Once the lanes have changed places,
    // vector k holds output k of all 64 pixels.
    const __m512i by_planes =
        _mm512_setr_epi64(0x1c1814100c080400, 0x3c3834302c282420, 0x1d1915110d090501, 0x3d3935312d292521,
                          0x1e1a16120e0a0602, 0x3e3a36322e2a2622, 0x1f1b17130f0b0703, 0x3f3b37332f2b2723);
    __m512i sorted[4];
    for (unsigned quarter = 0; quarter < 4; ++quarter)
        sorted[quarter] = _mm512_permutexvar_epi8(by_planes, pixels[quarter]);
    exchangeLanes(sorted);
    for (unsigned k = 0; k < 4 && k < planes; ++k) store(to + k * to_plane, sorted[k], count);
}

// The 7 means that nodes for 8 bits hold a byte times 128, so 255 is stored as 32640.
constexpr int shift8 = weightBits8 + 7;  // from weighted nodes to a byte

// Up to four outputs.
[[gnu::always_inline]] inline void blendFew(const GRID& grid, const WAY& way, unsigned count, std::uint8_t* to,
                                            std::size_t to_plane, unsigned pixels)
{
    const __m128i half = _mm_set1_epi32(1 << (shift8 - 1));
    const auto one = [&](unsigned x) { return _mm_srai_epi32(blend(grid.nodes, way, x, count, half), shift8); };
    __m512i blended[4];
    // Blends all 64 pixels even if fewer are stored, so the way has to be valid for the padding as
    // well. The packing clamps to 0 to 255.
    for (unsigned x = 0; x < block; x += 4)
        _mm_store_si128(reinterpret_cast<__m128i*>(blended) + x / 4,
                        _mm_packus_epi16(_mm_packs_epi32(one(x), one(x + 1)), _mm_packs_epi32(one(x + 2), one(x + 3))));
    storeGroup(blended, to, to_plane, grid.outputs, pixels);
}

// Sixteen outputs from `first` on, at the price of four.
[[gnu::always_inline]] inline void blendMany(const GRID& grid, unsigned first, const WAY& way, unsigned count,
                                             std::uint8_t* to, std::size_t to_plane, unsigned pixels)
{
    const std::int16_t* const nodes = grid.nodes + first;
    const __m512i in_turn = _mm512_set_epi16(47, 15, 46, 14, 45, 13, 44, 12, 43, 11, 42, 10, 41, 9, 40, 8, 39, 7, 38, 6,
                                             37, 5, 36, 4, 35, 3, 34, 2, 33, 1, 32, 0);
    const auto one = [&](unsigned x) {
        // Loads sixteen words even when fewer outputs are left, so the table's storage has to stay
        // readable that far past the start of its last node's outputs.
        const auto node = [&](unsigned i) {
            return _mm512_castsi256_si512(_mm256_loadu_epi16(nodes + way.nodes[i][x]));
        };
        __m512i sum = _mm512_set1_epi32(1 << (shift8 - 1));
        for (unsigned i = 0; i < count; i += 2)
            sum = _mm512_dpwssd_epi32(sum, _mm512_permutex2var_epi16(node(i), in_turn, node(i + 1)),
                                      _mm512_set1_epi32(static_cast<int>(way.weights[i / 2][x])));
        return _mm512_srai_epi32(sum, shift8);
    };
    __m512i groups[4][4];  // of four outputs; sixteen pixels a vector
    for (unsigned quarter = 0; quarter < 4; ++quarter) {
        // Packing works within lanes, so lane g gets outputs 4 * g to 4 * g + 3 of four pixels.
        // Exchanging the lanes then gathers sixteen pixels of one group in a vector.
        __m512i blended[4];  // four pixels each, a group a lane
        for (unsigned i = 0, x = 16 * quarter; i < 4; ++i, x += 4)
            blended[i] =
                _mm512_packus_epi16(_mm512_packs_epi32(one(x), one(x + 1)), _mm512_packs_epi32(one(x + 2), one(x + 3)));
        exchangeLanes(blended);
        for (unsigned group = 0; group < 4; ++group) groups[group][quarter] = blended[group];
    }
    // Groups past the last output are calculated but not stored. With 18 outputs the second call,
    // from 16 on, stores one group of two planes.
    for (unsigned group = 0, k = first; group < 4 && k < grid.outputs; ++group, k += 4)
        storeGroup(groups[group], to + k * to_plane, to_plane, grid.outputs - k, pixels);
}

inline void blendBlock(const GRID& grid, const WIDEWAY& way, unsigned count, std::uint16_t* to, std::size_t to_plane,
                       unsigned pixels)
{
    // Of 16 pixels of 4 words: the first two planes; one word further the other two.
    const __m512i planes = _mm512_set_epi16(61, 57, 53, 49, 45, 41, 37, 33, 29, 25, 21, 17, 13, 9, 5, 1, 60, 56, 52, 48,
                                            44, 40, 36, 32, 28, 24, 20, 16, 12, 8, 4, 0);
    const __m128i half = _mm_set1_epi32(1 << (weightBits16 - 1));
    const __mmask16 some = static_cast<__mmask16>((1u << pixels) - 1);
    for (unsigned group = 0; group < grid.groups; ++group) {
        const std::int16_t* nodes = grid.nodes + group * 4;
        alignas(64) __m128i two[8];
        for (unsigned x = 0; x < wide_block; x += 2)
            two[x / 2] = _mm_packs_epi32(_mm_srai_epi32(blend(nodes, way, x, count, half), weightBits16),
                                         _mm_srai_epi32(blend(nodes, way, x + 1, count, half), weightBits16));
        const __m512i first = _mm512_load_si512(two), second = _mm512_load_si512(two + 4);
        for (unsigned pair = 0; pair < 4; pair += 2) {
            const __m512i index = _mm512_add_epi16(planes, _mm512_set1_epi16(static_cast<short>(pair)));
            // Nodes for 16 bits lie 32768 below the sample so that they fit signed words. Flipping
            // the top bit undoes this: -32768 becomes 0 and 32767 becomes 65535.
            const __m512i answer =
                _mm512_xor_si512(_mm512_permutex2var_epi16(first, index, second), _mm512_set1_epi16(-32768));
            std::uint16_t* const plane = to + (group * 4 + pair) * to_plane;
            if (group * 4 + pair < grid.outputs) _mm256_mask_storeu_epi16(plane, some, _mm512_castsi512_si256(answer));
            if (group * 4 + pair + 1 < grid.outputs)
                _mm256_mask_storeu_epi16(plane + to_plane, some, _mm512_extracti64x4_epi64(answer, 1));
        }
    }
}

template <unsigned Inputs>
inline void convert(const GRID& grid, const std::uint8_t* from, std::size_t from_plane, std::uint8_t* to,
                    std::size_t to_plane, unsigned pixels)
{
    WAY way;
    findWay<Inputs>(grid, from, from_plane, way);
    // Has to match what findWay has stored: inputs + 1 nodes rounded up to even, so 4 for three
    // inputs and 6 for four.
    const unsigned count = ((Inputs ? Inputs : grid.inputs) + 2) & ~1u;
    if (grid.outputs <= 4) return blendFew(grid, way, count, to, to_plane, pixels);
    for (unsigned first = 0; first < grid.outputs; first += 16)
        blendMany(grid, first, way, count, to, to_plane, pixels);
}
template <unsigned Inputs>
inline void convert(const GRID& grid, const std::uint16_t* from, std::size_t from_plane, std::uint16_t* to,
                    std::size_t to_plane, unsigned pixels)
{
    WIDEWAY way;
    // findWay runs as an argument and so fills way before blendBlock, which has it by reference,
    // starts to read.
    blendBlock(grid, way, findWay<Inputs>(grid, from, from_plane, way), to, to_plane, pixels);
}

// All pixels of a block, 64 or 32 bytes of each plane, are like the one before it.
template <class Sample>
inline bool repeats(const Sample* from, std::size_t from_plane, const Sample* before, unsigned inputs)
{
    // Compares whole blocks without a mask, so the caller has to have a full block left in each
    // plane.
    __mmask64 differs = 0;
    for (unsigned i = 0; i < inputs; ++i, from += from_plane) {
        if constexpr (sizeof(Sample) == 1)
            differs |=
                _mm512_cmpneq_epi8_mask(_mm512_loadu_si512(from), _mm512_set1_epi8(static_cast<char>(before[i])));
        else
            differs |= _mm256_cmpneq_epi16_mask(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(from)),
                                                _mm256_set1_epi16(static_cast<short>(before[i])));
    }
    return differs == 0;
}

// Plane distances arrive in bytes and have to be multiples of the sample size. from and to may be
// the same planes, because a block is read completely before its outputs are written.
template <class Sample, unsigned Inputs>
void line(const GRID& grid, const void* from_planes, std::size_t from_plane, void* to_planes, std::size_t to_plane,
          unsigned width)
{
    constexpr unsigned step = sizeof(Sample) == 1 ? block : wide_block;
    const unsigned inputs = Inputs ? Inputs : grid.inputs, outputs = grid.outputs;
    const Sample* from = static_cast<const Sample*>(from_planes);
    Sample* to = static_cast<Sample*>(to_planes);
    from_plane /= sizeof(Sample);
    to_plane /= sizeof(Sample);
    // The last colour converted. It has to be a copy, since a conversion in place has already
    // overwritten those pixels.
    Sample before[16];
    unsigned x = 0;
    for (; x + step <= width; x += step) {
        // The first block mustn't ask, as before is still empty. A repeated block leaves before as
        // it is, for all its pixels have that very colour.
        if (x && repeats(from + x, from_plane, before, inputs)) {
            for (unsigned k = 0; k < outputs; ++k) std::fill_n(to + k * to_plane + x, step, to[k * to_plane + x - 1]);
            continue;
        }
        for (unsigned i = 0; i < inputs; ++i) before[i] = from[i * from_plane + x + step - 1];
        convert<Inputs>(grid, from + x, from_plane, to + x, to_plane, step);
    }
    if (x < width) {
        // findWay loads full blocks, so the rest is copied into one filled up with zeros. These
        // give valid nodes, and the masked stores drop their results. Of 1003 pixels, 43 arrive
        // here with 8 bits and 11 with 16.
        alignas(64) Sample rest[16 * step] = {};
        for (unsigned i = 0; i < inputs; ++i) std::copy_n(from + i * from_plane + x, width - x, rest + i * step);
        convert<Inputs>(grid, rest, step, to + x, to_plane, width - x);
    }
}

template <class Sample>
void anyLine(const GRID& grid, const void* from, std::size_t from_plane, void* to, std::size_t to_plane, unsigned width)
{
    (grid.inputs == 3   ? line<Sample, 3>
     : grid.inputs == 4 ? line<Sample, 4>
                        : line<Sample, 0>)(grid, from, from_plane, to, to_plane, width);
}

void lookUp(const std::uint8_t* from, std::uint8_t* to, std::size_t count, const std::uint8_t* table)
{
    const BYTETABLE values(table);
    std::size_t x = 0;
    for (; x + 64 <= count; x += 64) _mm512_storeu_si512(to + x, values[_mm512_loadu_si512(from + x)]);
    // Fewer than 64 bytes are left, so the shift is defined. The masked load doesn't touch memory
    // behind the end, and a rest of 0 is skipped.
    const __mmask64 rest = (1ull << (count - x)) - 1;
    if (rest) _mm512_mask_storeu_epi8(to + x, rest, values[_mm512_maskz_loadu_epi8(rest, from + x)]);
}

}  // namespace

// These functions use AVX-512 up to VBMI and VNNI, so whoever calls them has to know that the
// processor offers it.
const GRIDKERNELS gridAvx512{"avx512", anyLine<std::uint8_t>, anyLine<std::uint16_t>, lookUp};

#pragma GCC pop_options
