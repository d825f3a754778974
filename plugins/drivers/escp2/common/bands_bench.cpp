// Screened lines into ESC/P2 bands: soft shapes, screened with a dispersed dot, which packs badly.

#include "benchmarks/bench.h"
#include "plugins/drivers/escp2/common/bands.h"

#include "kxlib/raster/kernels.h"
#include "kxlib/threads/parallel.h"

#include <cmath>

using namespace escp2;

namespace {

// The width is 52800 pixels, so a bit plane has 6600 bytes a line and all 22 have 145200. The
// height is a multiple of 16, so only full bands are measured.
constexpr unsigned width = 44 * 1200, height = 512, planes = 22;  // bit planes: 11 inks of 2 bits
constexpr unsigned plane_bytes = width / 8;

std::vector<std::uint8_t> screenedLines()
{
    std::vector<std::uint8_t> lines(std::size_t(height) * planes * plane_bytes);
    KXParallelFor(height, 1, [&](std::size_t first, std::size_t end) {
        // Each range of lines has its own buffers and writes only its own part of the result, so
        // the threads need no lock.
        std::vector<std::uint8_t> tone(width), thresholds(width);
        for (std::size_t y = first; y < end; ++y)
            for (unsigned plane = 0; plane < planes; ++plane) {
                // The seed depends only on the line and the plane, so the picture is the same
                // however the lines are shared out among threads.
                std::uint32_t random = std::uint32_t(y * planes + plane) * 2654435761u + 1;
                for (unsigned x = 0; x < width; ++x) {
                    // The negative half of the waves is clamped to 0, which leaves areas without
                    // ink beside the soft shapes.
                    const double value = std::sin(x / 900.0 + plane) * std::cos(double(y) / 700 + plane) * 160;
                    tone[x] = std::uint8_t(std::clamp(value, 0.0, 255.0));
                    random = random * 1664525 + 1013904223;
                    // Thresholds run from 1 to 255, so a tone of 0 is below them all. The top byte
                    // is used because the low bits of such a generator repeat quickly.
                    thresholds[x] = std::uint8_t(1 + (random >> 24) % 255);
                }
                thresholdLine(tone.data(), &lines[(y * planes + plane) * plane_bytes], width, thresholds.data(), width);
            }
    });
    return lines;
}

// Megapixels of all bit planes a second.
double speed(const std::vector<std::uint8_t>& lines, FILE* sink)
{
    const MODEL model{.compression = PACKED_ROWS_WITH_LENGTH, .large_dots_only = true};
    const PRINTMODE mode{.x_dpi = 1200, .y_dpi = 1200, .bits = 2};
    const double seconds = BENCH::seconds([&] {
        // The planes have the bits of the mode, so lines are not widened. Setting up the writer
        // and finishing the page count in the time.
        BANDWRITER bands(model, mode, std::vector(planes / mode.bits, BANDPLANE{.colour_id = 1, .bits = mode.bits}),
                         plane_bytes, height);
        for (unsigned y = 0; y < height; ++y) bands.writeLine(&lines[std::size_t(y) * planes * plane_bytes], sink);
        bands.finish("", sink);
    });
    return 8.0 * double(lines.size()) / seconds / 1e6;
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    if (!bench.wanted("escp2_bands")) return 0;
    const std::vector<std::uint8_t> lines = screenedLines();
    // Writing to the null device keeps the speed of a disk out of the figures.
    FILE* const sink = std::fopen("/dev/null", "wb");
    const std::string unit = "megapixels/s of one-bit planes (44 inch at 1200 dpi, 11 inks of 2 bits)";
    bench.figure("escp2_bands_all_cores", speed(lines, sink), unit);
    // The limit lasts until the end of its scope, so the figure for all cores has to be taken
    // before it.
    const KXCORELIMIT one(1);
    bench.figure("escp2_bands", speed(lines, sink), unit + ", one core");
    std::fclose(sink);
}
