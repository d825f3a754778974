#include "kxlib/colour/grid.h"

#include <algorithm>

namespace {

// Simplex interpolation. From the node below the colour the way leads along one input after the other, the one with the
// longest part of a cell still to go first; each node on it weighs as much as two such parts differ.
// Inputs 0: known at run time.
template <class Sample, unsigned Inputs>
void line(const GRID& grid, const void* from_planes, std::size_t from_plane, void* to_planes, std::size_t to_plane, unsigned width)
{
    constexpr bool wide = sizeof(Sample) == 2;
    constexpr int weight_bits = wide ? weightBits16 : weightBits8, shift = wide ? weight_bits : weight_bits + 7;
    const unsigned inputs = Inputs ? Inputs : grid.inputs, outputs = grid.outputs, words = grid.groups * 4;
    const Sample* from = static_cast<const Sample*>(from_planes);
    Sample* to = static_cast<Sample*>(to_planes);
    from_plane /= sizeof(Sample);
    to_plane /= sizeof(Sample);

    Sample colour[16], before[16];
    const std::int16_t* nodes[17];
    int weights[17];
    for (unsigned x = 0; x < width; ++x) {
        for (unsigned i = 0; i < inputs; ++i) colour[i] = from[i * from_plane + x];
        if (x && std::equal(colour, colour + inputs, before)) {
            for (unsigned k = 0; k < outputs; ++k) to[k * to_plane + x] = to[k * to_plane + x - 1];
            continue;
        }
        std::copy(colour, colour + inputs, before);

        std::uint32_t parts[16];                   // way to the next point, and below it the number of the input
        const std::int16_t* node = grid.nodes;
        for (unsigned i = 0; i < inputs; ++i) {
            std::uint32_t part;
            if constexpr (wide) {
                const unsigned cell = grid.cells[(colour[i] - (colour[i] >> 8)) >> 8];
                part = ((colour[i] - grid.starts[cell]) * grid.scales[cell] + 32768) >> 16;
                node += std::size_t{cell} * grid.strides[i];
            } else {
                part = grid.high[colour[i]] << 4 | grid.low[colour[i]] >> 4;
                node += std::size_t{grid.cells[colour[i]]} * grid.strides[i];
            }
            unsigned place = i;
            for (; place > 0 && parts[place - 1] < (part << 4 | i); --place) parts[place] = parts[place - 1];
            parts[place] = part << 4 | i;
        }
        int left = 1 << weight_bits;
        for (unsigned i = 0; i < inputs; ++i) {
            const int part = static_cast<int>(parts[i] >> 4);
            nodes[i] = node;
            weights[i] = left - part;
            left = part;
            node += grid.strides[parts[i] & 15];
        }
        nodes[inputs] = node;
        weights[inputs] = left;

        for (unsigned first = 0; first < words; first += 4) {
            int sums[4] = {1 << (shift - 1), 1 << (shift - 1), 1 << (shift - 1), 1 << (shift - 1)};
            for (unsigned i = 0; i <= inputs; ++i)
                for (unsigned k = 0; k < 4; ++k) sums[k] += nodes[i][first + k] * weights[i];
            for (unsigned k = 0; k < 4 && first + k < outputs; ++k)
                to[(first + k) * to_plane + x] = static_cast<Sample>((sums[k] >> shift) + (wide ? 32768 : 0));
        }
    }
}

template <class Sample>
void anyLine(const GRID& grid, const void* from, std::size_t from_plane, void* to, std::size_t to_plane, unsigned width)
{
    (grid.inputs == 3 ? line<Sample, 3> : grid.inputs == 4 ? line<Sample, 4> : line<Sample, 0>)(grid, from, from_plane, to, to_plane, width);
}

}

const GRIDKERNELS gridPlain{"plain", anyLine<std::uint8_t>, anyLine<std::uint16_t>};
