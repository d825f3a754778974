// Lines through ICC profiles, beside lcms2's own loop over the same picture, on one core and on all.

#include "benchmarks/bench.h"
#include "kxlib/colour/grid.h"
#include "kxlib/colour/inklimit.h"
#include "kxlib/colour/plates.h"
#include "kxlib/colour/seps.h"
#include "kxlib/colour/transform.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/threads/parallel.h"

#include <cmath>
#include <lcms2.h>
#include <thread>

namespace {

// 6291456 pixels, so that a run over the picture takes long enough to time.
constexpr unsigned width = 8192, height = 768;
const std::string rgb = "/usr/share/color/icc/ghostscript/default_rgb.icc",
                  cmyk = "/usr/share/color/icc/ghostscript/default_cmyk.icc";

// Like a photograph: soft shapes of all sizes, and grain. Planar lines.
std::vector<std::uint8_t> picture(unsigned channels)
{
    std::vector<std::uint8_t> lines(std::size_t{channels} * width * height);
    KXParallelFor(height, 1, [&](std::size_t first, std::size_t end) {
        for (std::size_t y = first; y < end; ++y) {
            // The grain starts anew from the row's number, so the picture is the same however the
            // rows are shared among threads. The 1 is for row 0: xorshift never leaves a state of
            // zero.
            std::uint32_t grain = static_cast<std::uint32_t>(y) * 2654435761u + 1;
            for (unsigned i = 0; i < channels; ++i)
                for (unsigned x = 0; x < width; ++x) {
                    double value = 0.5;
                    for (int octave = 0; octave < 5; ++octave) {
                        // Sizes halve from 900 to 56 while the weights fall from 0.22 to 0.044.
                        // Together the weights reach 0.502, so value hardly leaves 0 to 1, and the
                        // clamp below catches that and the grain of -3 to 3.
                        const double size = 900 >> octave;
                        value += 0.22 / (octave + 1) * std::sin(x / size + i * 1.7 + octave) *
                                 std::cos(static_cast<double>(y) / size * 1.3 + i + octave * 2);
                    }
                    grain ^= grain << 13, grain ^= grain >> 17, grain ^= grain << 5;
                    lines[(y * channels + i) * width + x] =
                        static_cast<std::uint8_t>(std::clamp(value * 255 + (grain % 7) - 3.0, 0.0, 255.0));
                }
        }
    });
    return lines;
}

// With blocks as large as the whole height, the lines stay together on one core; blocks of 8 make
// 96 to share out.
template <class Line> double seconds(bool one_core, const Line& line)
{
    const auto work = [&] {
        KXParallelFor(height, one_core ? height : 8, [&](std::size_t first, std::size_t end) {
            for (std::size_t y = first; y < end; ++y) line(y);
        });
    };
    // One run goes untimed, so that caches and freshly allocated memory are warm before the clock
    // starts.
    work();
    return BENCH::seconds(work);
}

// Times one pair of profiles against lcms2, each side reading the layout it is made for: planes
// for KXCMSConvert, chunky pixels for lcms2. Without a transform on either side there are no
// figures.
void measure(const BENCH& bench, const std::string& name, const std::string& source, unsigned channels, unsigned bits)
{
    if (!bench.wanted(name) && !bench.wanted(name + "_vs_lcms2")) return;
    const auto narrow = picture(channels);
    // For 16 bits each byte is written twice, which is the same as times 257 in either byte order:
    // 0x80 becomes 0x8080.
    std::vector<std::uint8_t> from(narrow.size() * bits / 8), pixels(from.size()),
        to(std::size_t{4} * width * height * bits / 8);
    for (std::size_t i = 0; i < narrow.size(); ++i)
        for (unsigned k = 0; k < bits / 8; ++k) from[i * bits / 8 + k] = narrow[i];
    KX_interleavedLineToPixel(from.data(), pixels.data(), width, height, channels, bits);

    const bool light = channels == 3;
    const unsigned from_format = bits == 8 ? (light ? TYPE_RGB_8 : TYPE_CMYK_8) : (light ? TYPE_RGB_16 : TYPE_CMYK_16),
                   to_format = bits == 8 ? TYPE_CMYK_8 : TYPE_CMYK_16;
    const cmsHPROFILE a = cmsOpenProfileFromFile(source.c_str(), "r"), b = cmsOpenProfileFromFile(cmyk.c_str(), "r");
    // The same intent as the request's default of 1. Without flags lcms2 is free to use its own
    // shortcuts, so it runs at its usual speed.
    const cmsHTRANSFORM peer = cmsCreateTransform(a, from_format, b, to_format, INTENT_RELATIVE_COLORIMETRIC, 0);
    // The CMYK case has one profile on both sides, and without the benchmark flag it could end as
    // a mere copy. The flag also keeps the cache out, so that the table's figure below times its
    // making.
    CMSREQUEST request{.source = light ? cmsSigRgbData : cmsSigCmykData,
                       .destination = cmsSigCmykData,
                       .source_profile = source,
                       .destination_profile = cmyk,
                       .bits = bits,
                       .benchmark = true};
    const auto ours = KXCMSInit(request);
    if (!peer || !ours) return;

    // Bytes from one line to the next, for both layouts: 8192 RGB pixels of 8 bits take 24576.
    const std::size_t in = std::size_t{channels} * width * bits / 8, out = std::size_t{4} * width * bits / 8;
    double ratio[2], speed[2];
    for (const bool one_core : {true, false}) {
        const double theirs = seconds(
            one_core, [&](std::size_t y) { cmsDoTransform(peer, pixels.data() + y * in, to.data() + y * out, width); });
        const double mine = seconds(
            one_core, [&](std::size_t y) { KXCMSConvert(*ours, from.data() + y * in, to.data() + y * out, width); });
        // Index 0 is for one core, 1 for all. A ratio of 2 means half of lcms2's time.
        ratio[!one_core] = theirs / mine;
        speed[!one_core] = width * height / mine / 1e6;
    }
    bench.figure(name, speed[0], "Mpx/s on one core");
    bench.figure(name + "_all_cores", speed[1], "Mpx/s");
    bench.figure(name + "_vs_lcms2", ratio[0], "x on one core");
    bench.figure(name + "_all_cores_vs_lcms2", ratio[1], "x");
    if (bench.wanted(name + "_table"))
        bench.figure(name + "_table", 1000 * BENCH::seconds([&] { KXCMSInit(request); }), "ms to make");
    cmsDeleteTransform(peer);
    cmsCloseProfile(a);
    cmsCloseProfile(b);
}

// Every form of the loop, since a customer's processor may be older than this one.
void measureKernels(const BENCH& bench)
{
    const auto from = picture(3);
    for (const unsigned inks : {4, 11}) {
        // as in the pipeline, whose next stage takes the line at once
        std::vector<std::uint8_t> to(std::size_t{inks} * width);
        // 57 points are what KXCMSInit gives three channels, so the kernels meet a table of the
        // usual size.
        const auto grid =
            makeGrid(3, inks, 57, 8, [](const std::uint16_t* colours, std::uint16_t* answers, unsigned pixels) {
                std::copy_n(colours, std::size_t{3} * pixels, answers);
                return 0;
            });
        for (const GRIDKERNELS& kernels : gridKernels()) {
            const std::string name =
                std::string("colour_kernel_") + kernels.name + "_" + std::to_string(inks) + "_inks";
            if (!bench.wanted(name)) continue;
            const double time = seconds(true, [&](std::size_t y) {
                // Source planes lie width apart, and row y starts three of them per row further
                // on.
                kernels.line8(*grid, from.data() + y * 3 * width, width, to.data(), width, width);
            });
            bench.figure(name, width * height / time / 1e6, "Mpx/s on one core");
        }
    }
}

// The steps that run line by line where no table can stand for them.
void measureSteps(const BENCH& bench)
{
    // Bands stand in the order of the planes: four for the picture, eight for the separation's
    // result.
    PAPERPROFILE four, eight;
    for (const BANDTYPE type : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK})
        four.bands.push_back({.band_type = type});
    for (const BANDTYPE type : {BAND_LIGHT_CYAN, BAND_CYAN, BAND_LIGHT_MAGENTA, BAND_MAGENTA, BAND_YELLOW,
                                BAND_LIGHT_GREY, BAND_GREY, BAND_BLACK})
        eight.bands.push_back({.band_type = type});
    four.ink_limits = {100, 180, 240, 280};
    const auto from = picture(4);
    // Sized for the eight planes of the separation. The steps after it write four a row and use
    // the first half.
    std::vector<std::uint8_t> to(std::size_t{8} * width * height);
    // Within this function the name hides the measure above; this one has no lcms2 beside it and
    // keeps to one core.
    const auto measure = [&](const std::string& name, const auto& line) {
        if (bench.wanted(name)) bench.figure(name, width * height / seconds(true, line) / 1e6, "Mpx/s on one core");
    };
    const auto seps = colourSepsInitFromPaperprofile(four, eight, 8, {});
    measure("colour_separation_4_to_8", [&](std::size_t y) {
        colourSepsConvert(*seps, from.data() + y * 4 * width, to.data() + y * 8 * width, width, nullptr);
    });
    const auto limit = InkLimitInit(four, 8);
    // The result goes to another buffer, because the line is run repeatedly: in place, later runs
    // would find ink that is already limited.
    measure("colour_ink_limit", [&](std::size_t y) {
        InkLimitConvertBuffer(*limit, from.data() + y * 4 * width, to.data() + y * 4 * width, width);
    });
    const auto plates =
        KX_PlatesRendererInitCMYKCOLOUR({.colours = {{.name = "Spot", .flags = COLOUR_LAB, .L = 66, .a = 58, .b = 80}},
                                         .output_profile = cmyk,
                                         .paint_over = true});
    measure("colour_spot_over_cmyk", [&](std::size_t y) {
        KX_PlatesRendererPaint(*plates, CS_CMYK, to.data() + y * 4 * width, width, from.data() + y * 4 * width, width,
                               width);
    });
}

}  // namespace

int main(int argc, char** argv)
{
    const BENCH bench(argc, argv);
    measureSteps(bench);
    measureKernels(bench);
    // The last argument is the bit depth, and names for 16 bits carry it as a suffix. Steps and
    // kernels come first, but no figure depends on that order.
    measure(bench, "colour_rgb_cmyk", rgb, 3, 8);
    measure(bench, "colour_cmyk_cmyk", cmyk, 4, 8);
    measure(bench, "colour_rgb_cmyk_16", rgb, 3, 16);
    measure(bench, "colour_cmyk_cmyk_16", cmyk, 4, 16);
}
