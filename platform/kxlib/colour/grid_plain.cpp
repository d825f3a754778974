/*
 * Converts lines pixel by pixel without explicit vector instructions, and yields the bytes to
 * which the tests hold the other kernels. For each new colour, line finds the cell and the part of
 * each input, sorts the parts as they come, walks from node to node collecting weights, and sums
 * the weighted nodes four outputs at a time. A colour equal to the one before it just takes over
 * the finished outputs.
 */
#include "kxlib/colour/grid.h"

#include <algorithm>

namespace {

// Simplex interpolation. From the node below the colour the way leads along one input after the other, the one with the
// longest part of a cell still to go first; each node on it weighs as much as two such parts differ.
// The grid's linear inputs come after that: each doubles the nodes.
// Inputs 0: known at run time.
template <class Sample, unsigned Inputs>
void line(const GRID& grid, const void* from_planes, std::size_t from_plane, void* to_planes, std::size_t to_plane,
          unsigned width)
{
    constexpr bool wide = sizeof(Sample) == 2;
    constexpr int weight_bits = wide ? weightBits16 : weightBits8, shift = wide ? weight_bits : weight_bits + 7;
    const unsigned inputs = Inputs ? Inputs : grid.inputs, outputs = grid.outputs, words = grid.groups * 4;
    const Sample* from = static_cast<const Sample*>(from_planes);
    Sample* to = static_cast<Sample*>(to_planes);
    from_plane /= sizeof(Sample);
    to_plane /= sizeof(Sample);

    const std::uint32_t scale_half = 1u << grid.scale_shift >> 1;
    Sample colour[16], before[16];
    // Sixteen sorted inputs pass 17 nodes; the larger bound also covers the doubling by linear
    // inputs.
    constexpr unsigned most = wide && !Inputs ? 12 << mostLinear : 17;
    const std::int16_t* nodes[most];
    int weights[most];
    for (unsigned x = 0; x < width; ++x) {
        for (unsigned i = 0; i < inputs; ++i) colour[i] = from[i * from_plane + x];
        // Compares with a copy, since a conversion in place has already overwritten the previous
        // pixel in from.
        if (x && std::equal(colour, colour + inputs, before)) {
            for (unsigned k = 0; k < outputs; ++k) to[k * to_plane + x] = to[k * to_plane + x - 1];
            continue;
        }
        std::copy(colour, colour + inputs, before);

        std::uint32_t parts[16], linear[mostLinear];  // way to the next point, and below it the number of the input
        const std::int16_t* node = grid.nodes;
        unsigned sorted = 0;
        for (unsigned i = 0; i < inputs; ++i) {
            std::uint32_t part;
            if constexpr (wide) {
                const unsigned cell = grid.cells[(colour[i] - (colour[i] >> 8)) >> 8];
                part = (static_cast<std::uint32_t>(colour[i] - grid.starts[cell]) * grid.scales[cell] + scale_half) >>
                       grid.scale_shift;
                node += std::size_t{cell} * grid.strides[i];
            } else {
                // A way packs two numbers: the part in the low 16 bits and the cell above them.
                part = grid.ways[colour[i]] & 0xffff;
                node += std::size_t{grid.ways[colour[i]] >> 16} * grid.strides[i];
            }
            if (wide && !Inputs && i < grid.linear) {
                linear[i] = part;
                continue;
            }
            // Inserts with the largest key first. Parts 5, 9, 5 make the keys 80, 145 and 82, so
            // the way follows inputs 1, 2 and 0.
            unsigned place = sorted++;
            for (; place > 0 && parts[place - 1] < (part << 4 | i); --place) parts[place] = parts[place - 1];
            parts[place] = part << 4 | i;
        }
        int left = 1 << weight_bits;
        for (unsigned i = 0; i < sorted; ++i) {
            const int part = static_cast<int>(parts[i] >> 4);
            nodes[i] = node;
            weights[i] = left - part;
            left = part;
            node += grid.strides[parts[i] & 15];
        }
        nodes[sorted] = node;
        weights[sorted] = left;
        unsigned count = sorted + 1;
        if constexpr (wide && !Inputs)
            for (unsigned i = 0; i < grid.linear; ++i, count *= 2)
                for (unsigned k = 0; k < count; ++k) {
                    // Has to be calculated before weights[k] shrinks. It rounds just as the
                    // AVX-512 kernel does, which keeps the bytes equal.
                    const int further =
                        (weights[k] * static_cast<int>(linear[i]) + (1 << (weightBits16 - 1))) >> weightBits16;
                    nodes[count + k] = nodes[k] + grid.strides[i];
                    weights[count + k] = further;
                    weights[k] -= further;
                }

        for (unsigned first = 0; first < words; first += 4) {
            int sums[4] = {1 << (shift - 1), 1 << (shift - 1), 1 << (shift - 1), 1 << (shift - 1)};
            for (unsigned i = 0; i < count; ++i)
                for (unsigned k = 0; k < 4; ++k) sums[k] += nodes[i][first + k] * weights[i];
            // Nothing is clamped: weights that add up to a whole keep the result between the
            // smallest and the largest node. Words that fill up the last group are summed but not
            // stored.
            for (unsigned k = 0; k < 4 && first + k < outputs; ++k)
                to[(first + k) * to_plane + x] = static_cast<Sample>((sums[k] >> shift) + (wide ? 32768 : 0));
        }
    }
}

template <class Sample>
void anyLine(const GRID& grid, const void* from, std::size_t from_plane, void* to, std::size_t to_plane, unsigned width)
{
    (grid.inputs == 3   ? line<Sample, 3>
     : grid.inputs == 4 ? line<Sample, 4>
                        : line<Sample, 0>)(grid, from, from_plane, to, to_plane, width);
}

// Works in place too, as each byte is read before it is written. Only the table mustn't overlap
// the output, which __restrict promises to the compiler.
void lookUp(const std::uint8_t* from, std::uint8_t* to, std::size_t count, const std::uint8_t* __restrict table)
{
    for (std::size_t x = 0; x < count; ++x) to[x] = table[from[x]];
}

}  // namespace

const GRIDKERNELS gridPlain{"plain", anyLine<std::uint8_t>, anyLine<std::uint16_t>, lookUp};
