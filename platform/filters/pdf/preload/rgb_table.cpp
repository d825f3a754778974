/*
 * Converts RGB samples to CMYK by interpolating between colours that lcms2 worked out beforehand.
 * The constructor runs the exact transform once for the 52 x 52 x 52 nodes and then derives from
 * them the tables for 8-bit data, so its steps depend on their order. convert() chooses a path by
 * sample width: bytes use the derived tables, while 16 bits on either side are calculated from the
 * nodes themselves. Both paths weigh four nodes as corners() says.
 */
#include "rgb_table.h"

#include "replaced.h"
#include "samples.h"

#include <algorithm>
#include <thread>

// Along the axes, the one on which the pixel is farthest first; never along one where it is at 0, so never beyond the
// last node.
RGBTABLE::CORNERS RGBTABLE::corners(std::array<unsigned, 3> way, unsigned cell_width)
{
    // The first node starts with the whole width and each step hands part of it on, so the weights
    // add up to cell_width. With {1, 4, 2} in a cell of 5 they become {1, 2, 1, 1}, for the nodes
    // 0, 52, 53 and 2757.
    CORNERS found{.weights = {std::uint16_t(cell_width)}};
    for (unsigned corner = 1; corner < 4; ++corner) {
        unsigned& farthest = *std::ranges::max_element(way);
        found.nodes[corner] = std::uint16_t(farthest ? found.nodes[corner - 1] + STRIDES[&farthest - way.data()] : 0);
        found.weights[corner] = std::uint16_t(farthest);
        found.weights[corner - 1] -= std::uint16_t(farthest);
        farthest = 0;
    }
    return found;
}

RGBTABLE::RGBTABLE(cmsHTRANSFORM exact, bool blank_white, bool full_black)
    : nodes_(POINTS * POINTS * POINTS), packed_(nodes_.size())
{
    std::vector<std::array<std::uint16_t, 3>> colours(nodes_.size());
    for (unsigned node = 0; node < colours.size(); ++node)
        for (unsigned c = 0; c < 3; ++c) colours[node][c] = std::uint16_t(node / STRIDES[c] % POINTS * STEP * 257);
    {
        // 52 is divisible by 4, so the quarters cover the nodes without a rest. The threads are
        // joined at the end of this block, before the nodes are changed or read below.
        constexpr unsigned quarter = POINTS * POINTS * POINTS / 4;
        std::vector<std::jthread> samplers;
        for (unsigned first = 0; first < nodes_.size(); first += quarter)
            samplers.emplace_back([&, first] {
                REPLACED(cmsDoTransform)(exact, &colours[first], &nodes_[first], quarter);
            });
    }
    if (blank_white) nodes_.back() = {};
    if (full_black) nodes_.front().fill(65535);

    // Full ink, 65535, becomes 13056; five times that is 0xFF00, and with 0x80 for rounding it
    // still fits in 16 bits, so no ink carries into its neighbour.
    for (unsigned node = 0; node < nodes_.size(); ++node)
        for (unsigned ink = 0; ink < 4; ++ink)  // weights add up to STEP, and the sum has the level in its upper byte
            packed_[node] |= std::uint64_t(nodes_[node][ink] * (256. / 257 / STEP) + 0.5) << 16 * ink;
    // Red 13 gives node 2 x 2704 and share 3 x 25. The three shares add up to 124 at most and
    // don't spill into the node's bits.
    for (unsigned c = 0, digit = STEP * STEP; c < 3; ++c, digit /= STEP)
        for (unsigned value = 0; value < 256; ++value)
            ways_[c][value] = value / STEP * STRIDES[c] << 8 | value % STEP * digit;
    for (unsigned place = 0; place < places_.size(); ++place)
        places_[place] = corners({place / STEP / STEP, place / STEP % STEP, place % STEP}, STEP);
}

void RGBTABLE::convertBytes(const SAMPLES& rgb, const SAMPLES& cmyk, unsigned pixels) const
{
    const std::uint64_t* const nodes = packed_.data();
    const std::size_t from_pixel = rgb.pixel_step, from_channel = rgb.channel_step, to_pixel = cmyk.pixel_step,
                      to_channel = cmyk.channel_step;
    const std::uint8_t* from = rgb.first;
    for (std::uint8_t* to = cmyk.first; pixels; --pixels, from += from_pixel, to += to_pixel) {
        const unsigned way = ways_[0][from[0]] + ways_[1][from[from_channel]] + ways_[2][from[2 * from_channel]];
        const std::uint64_t* const cell = nodes + (way >> 8);
        const CORNERS& around = places_[way & 0xFF];
        std::uint64_t sum = 0x0080'0080'0080'0080;
        for (unsigned corner = 0; corner < 4; ++corner) sum += cell[around.nodes[corner]] * around.weights[corner];
        for (unsigned ink = 0; ink < 4; ++ink) to[ink * to_channel] = std::uint8_t(sum >> (16 * ink + 8));
    }
}

void RGBTABLE::convertAny(const SAMPLES& rgb, const SAMPLES& cmyk, unsigned pixels) const
{
    // A byte arrives here times 257 and so falls on the same spot of its cell as in convertBytes:
    // 13 is 3341, which is node 2 and 3 x 257.
    constexpr unsigned width = STEP * 257;
    for (unsigned pixel = 0; pixel < pixels; ++pixel) {
        std::array<unsigned, 3> way;
        unsigned cell = 0;
        for (unsigned c = 0; c < 3; ++c) {
            const unsigned value = rgb.get(pixel, c);
            cell += value / width * STRIDES[c];
            way[c] = value % width;
        }
        const CORNERS around = corners(way, width);
        for (unsigned ink = 0; ink < 4; ++ink) {
            unsigned sum = width / 2;
            for (unsigned corner = 0; corner < 4; ++corner)
                sum += nodes_[cell + around.nodes[corner]][ink] * unsigned{around.weights[corner]};
            cmyk.put(pixel, ink, std::uint16_t(sum / width));
        }
    }
}

bool RGBTABLE::convert(cmsUInt32Number in, cmsUInt32Number out, const void* from, void* to, unsigned pixels) const
{
    if (!SAMPLES::known(in, 3) || !SAMPLES::known(out, 4)) return false;
    const SAMPLES rgb(in, from, pixels), cmyk(out, to, pixels);
    if (rgb.wide || cmyk.wide) convertAny(rgb, cmyk, pixels);
    else convertBytes(rgb, cmyk, pixels);
    return true;
}
