/*
 * Turns one line of a black page into the pixel layouts that modules take. Both entry points
 * choose the sample type from the depth, where everything but 16 counts as 8 bits, and leave the
 * line to a template. No state is kept between calls.
 */
#include "plugins/drivers/epson_modules/common/band.h"

#include <cstring>

namespace epson_modules {
namespace {

template <class Sample> void greyPixels(const std::uint8_t* line, std::uint8_t* pixels, std::size_t width)
{
    const auto* __restrict from = reinterpret_cast<const Sample*>(line);
    auto* __restrict to = reinterpret_cast<Sample*>(pixels);
    for (std::size_t x = 0; x < width; ++x) {
        // The complement is computed as an int, so the cast cuts it back to the sample: 0 becomes
        // 255 in 8 bits and 65535 in 16.
        const auto grey = Sample(~from[x]);
        to[4 * x] = grey;
        to[4 * x + 1] = grey;
        to[4 * x + 2] = grey;
        to[4 * x + 3] = 0;
    }
}

template <class Sample>
void inkPixels(const std::uint8_t* line, std::uint8_t* pixels, std::size_t width, std::size_t planes)
{
    constexpr std::size_t colours = 3;
    const std::size_t samples = colours + planes;
    const auto* __restrict from = reinterpret_cast<const Sample*>(line);
    auto* __restrict to = reinterpret_cast<Sample*>(pixels);
    // The loop below writes ink samples alone, so the three colours get their zeros here. With a
    // width of 100 and 2 planes, sample 102 of the line, x = 2 in plane 1, lands at 2 * 5 + 3 + 1
    // = 14.
    std::memset(to, 0, width * samples * sizeof(Sample));
    for (std::size_t plane = 0; plane < planes; ++plane)
        for (std::size_t x = 0; x < width; ++x) to[x * samples + colours + plane] = from[plane * width + x];
}

}  // namespace

void blackLineToRGBA(const std::uint8_t* line, std::uint8_t* pixels, unsigned width, unsigned bits)
{
    if (bits == 16) greyPixels<std::uint16_t>(line, pixels, width);
    else greyPixels<std::uint8_t>(line, pixels, width);
}

void blackLineToInks(const std::uint8_t* line, std::uint8_t* pixels, unsigned width, unsigned planes, unsigned bits)
{
    if (bits == 16) inkPixels<std::uint16_t>(line, pixels, width, planes);
    else inkPixels<std::uint8_t>(line, pixels, width, planes);
}

}  // namespace epson_modules
