/*
 * Times a fixed load on nine threads and turns the seconds into a figure that is higher on a
 * faster machine. Four threads resample a screened page, one converts colours and four screen
 * lines, all at once and on made-up data. KXOVmips runs them and keeps the result in themips, from
 * which later calls answer.
 */
#include "libs/libovserver/benchmark.h"

#include "kxlib/colour/transform.h"
#include "kxlib/raster/resample.h"
#include "kxlib/raster/screening.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

namespace {

// Negative until there is a figure. Atomic, because KXFakeOVmips sets it without taking the lock
// in KXOVmips.
std::atomic<double> themips = -1;

std::vector<std::uint8_t> randomBytes(std::size_t size)
{
    std::vector<std::uint8_t> bytes(size);
    std::mt19937 engine(1);  // the figure measures the work, not the system's random source
    for (std::uint8_t& byte : bytes) byte = static_cast<std::uint8_t>(engine());
    return bytes;
}

// Turns a screened page back into tones: 8192 pixels at 720 dpi, screened at 75 lines per inch.
constexpr unsigned descreen_lines = 3276;
std::unique_ptr<RESAMPLER> descreener()
{
    // Reduces by five, to 144 dpi: 8192 / 5 gives 1638 pixels and 16384 / 5 gives 3276 lines. The
    // blur of 720 / 75 = 9.6 source pixels is as wide as one cell of the screen, which evens out
    // its dots.
    return resampleInit(
        {.source_width = 8192, .source_height = 16384, .width = 1638, .height = descreen_lines, .blur = 720.0 / 75.0});
}

void DescreenBench()
{
    const std::unique_ptr<RESAMPLER> filter = descreener();
    if (!filter) return;
    // At one bit a pixel, 1024 bytes make a source line of 8192 pixels. The callback hands out
    // this same line each time, so no page has to be held in memory.
    std::vector<std::uint8_t> source = randomBytes(1024), line(1638);
    SCANLINEBUF out{.width = 1638, .pixels = line.data()};
    const auto read = [&](SCANLINEBUF& in, unsigned) {
        in = {.width = 8192, .bits = 1, .pixels = source.data()};
        return 0;
    };
    for (unsigned i = 0; i < descreen_lines && resampleGetNextScanline(*filter, out, read) == 0; ++i) {}
}

void ICCBench()
{
    const std::string profile = "lib/icc/" + KXGetVariables()->match_profile;
    constexpr unsigned cmyk = 0x434D594B, pixels = 8192;
    const auto transform = KXCMSInit({.source = cmyk,
                                      .destination = cmyk,
                                      .source_profile = profile,
                                      .destination_profile = profile,
                                      .planar = false,
                                      .benchmark = true});
    if (!transform) return;
    // Four bytes a pixel, interleaved. The 150 rounds below convert 1,228,800 pixels.
    const std::vector<std::uint8_t> from = randomBytes(4 * pixels);
    std::vector<std::uint8_t> to(from.size());
    for (int i = 0; i < 150; ++i) KXCMSConvert(*transform, from.data(), to.data(), pixels);
}

std::unique_ptr<SCREENINGOBJECT> stochasticScreen()
{
    return CreateScreeningObject(
        {.method = 3,
         .width = 16384,
         .bits = 8,
         .dot_shape = 3,
         .band = {.bits = 1, .levels = 2, .tone_values = {0.0, 2.0}, .dot_values = {0, 1}, .band_type = BANDTYPE(4)},
         .x_resolution = 720,
         .y_resolution = 720,
         .ruling = 85,
         .angle = 45,
         .parameter = 2});
}

void StochBench()
{
    const std::unique_ptr<SCREENINGOBJECT> screen = stochasticScreen();
    if (!screen) return;
    const std::vector<std::uint8_t> in = randomBytes(16384);
    // One bit for each of the 16384 pixels: 2048 bytes.
    std::vector<std::uint8_t> out(2048);
    for (unsigned line = 0; line < 2000; ++line) screen->screen(in.data(), out.data(), line);
}

}  // namespace

double KXOVmips()
{
    static std::mutex measuring;
    // Callers that arrive during a measurement wait here and then find the figure, so two
    // measurements never slow each other down.
    const std::lock_guard lock(measuring);
    if (themips >= 0) return themips;
    stochasticScreen();  // tables that are made once don't count
    descreener();
    const auto start = std::chrono::steady_clock::now();
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) threads.emplace_back(DescreenBench);
    threads.emplace_back(ICCBench);
    for (int i = 0; i < 4; ++i) threads.emplace_back(StochBench);
    // Destroying a jthread joins it. Without this line the clock would stop while the threads are
    // still at work.
    threads.clear();
    const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
    // 5 seconds give 200. The lower bound of a millisecond keeps the division from zero and the
    // figure at 1,000,000 or less.
    return themips = 1000.0 / std::max(time.count(), 1e-3);
}

double KXFakeOVmips() { return themips = 20.0; }
