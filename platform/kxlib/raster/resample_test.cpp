/*
 * Checks the resampler against small pictures worked out by hand, noise compared between two
 * output depths, and dots that must average to grey. The helper drives the push form: it offers
 * the source lines that needs() asks for, in order, and collects output lines as soon as they are
 * complete. The last test uses the pull form instead, with a reader that makes up its lines.
 */
#include "kxlib/raster/resample.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace {

using BYTES = std::vector<std::uint8_t>;

BYTES resampled(const RESAMPLER::SETUP& setup, const SCANLINEBUF& source)
{
    const auto resampler = resampleInit(setup);
    EXPECT_TRUE(resampler);
    SCANLINEBUF format = setup.format;
    format.width = setup.width;
    format.lines = setup.height;
    const auto all = scanlinebufAlloc(format);
    unsigned next = 0;
    for (unsigned y = 0; y < source.lines; ++y) {
        if (resampler->needs(y)) {
            EXPECT_EQ(resampler->put(source.line(y), y), 0);
        }
        // One source line may complete several output lines or none, so this drains until get()
        // declines. The height is tested first, so get() is never offered a line past the end of
        // the block.
        for (SCANLINEBUF out = all->line(next); next < setup.height && resampler->get(out); out = all->line(next))
            ++next;
    }
    EXPECT_EQ(next, setup.height);
    return {all->pixels, all->pixels + all->bytes_per_line() * all->lines};
}

}  // namespace

TEST(Resample, sizes)
{
    BYTES pixels{0, 100, 200, 40, 10, 20, 30, 40, 0, 0, 0, 0, 255, 255, 255, 255};
    const struct {
        const char* what;
        unsigned width, height;
        bool quick;
        double blur;
        BYTES expected;
    } cases[] = {
        {"same", 4, 4, false, 0, pixels},
        {"half", 2, 2, false, 0, {33, 78, 128, 128}},  // (0 + 100 + 10 + 20) / 4 is 32.5
        {"wide and low", 8, 1, false, 0, {66, 73, 87, 101, 114, 112, 93, 84}},
        {"one line each", 4, 2, true, 0, {10, 20, 30, 40, 255, 255, 255, 255}},
        {"a blurred column", 1, 4, false, 0, {85, 25, 0, 255}},
    };
    for (const auto& c : cases)
        EXPECT_EQ(resampled({.source_width = 4,
                             .source_height = 4,
                             .width = c.width,
                             .height = c.height,
                             .format = {},
                             .quick = c.quick,
                             .blur = c.blur},
                            {.width = 4, .lines = 4, .pixels = pixels.data()}),
                  c.expected)
            << c.what;
    EXPECT_FALSE(resampleInit({.source_width = 4, .source_height = 4, .width = 0, .height = 4}));
}

// Bytes are added up as whole numbers by the kernels, words as fractions.
TEST(Resample, bothDepthsGiveTheSamePicture)
{
    const auto source = scanlinebufAlloc({.width = 400, .channels = 2, .lines = 40});
    std::mt19937 random(1);
    for (unsigned i = 0; i < 400 * 2 * 40; ++i) source->pixels[i] = static_cast<std::uint8_t>(random());
    for (const unsigned width : {977, 399, 218, 100, 99, 31}) {
        RESAMPLER::SETUP setup{
            .source_width = 400, .source_height = 40, .width = width, .height = width / 10, .format = {.channels = 2}};
        const BYTES narrow = resampled(setup, *source);
        setup.format.bits = 16;
        const BYTES wide = resampled(setup, *source);
        // Both results are planar in the same order, so sample i is byte i of one and bytes 2i and
        // 2i + 1 of the other; dividing by 257 brings words back to the scale of bytes.
        for (std::size_t i = 0; i < narrow.size(); ++i)
            ASSERT_NEAR(narrow[i], (wide[2 * i] | wide[2 * i + 1] << 8) / 257., 1.6)
                << "sample " << i << " of width " << width;
    }
}

TEST(Resample, transparentPixelsDoNotColourTheirNeighbours)
{
    BYTES pixels{100, 7, 255, 0};  // an opaque pixel beside a clear one
    const SCANLINEBUF source{.width = 2, .channels = 2, .flags = 0x80, .pixels = pixels.data()};
    const RESAMPLER::SETUP setup{.source_width = 2,
                                 .source_height = 1,
                                 .width = 1,
                                 .height = 1,
                                 .format = {.channels = 2, .fill = 255, .flags = 0x80}};
    // Weighted by alpha the colour stays 100, where a plain mean with the clear pixel would give
    // 53.5. Alpha is the plain mean, 127.5.
    EXPECT_EQ(resampled(setup, source), (BYTES{100, 128}));
    pixels = {100, 7, 0, 0};
    EXPECT_EQ(resampled(setup, source), (BYTES{255, 0}));
}

TEST(Resample, dotsBecomeTonesAgain)
{
    // A chequered plate of 1 bit, with a filter as wide as two of its dots.
    const auto resampler =
        resampleInit({.source_width = 64, .source_height = 64, .width = 16, .height = 8, .format = {}, .blur = 16});
    const auto out = scanlinebufAlloc({.width = 16});
    for (unsigned y = 0; y < 8; ++y) {
        const int result = resampleGetNextScanline(*resampler, *out, [](SCANLINEBUF& line, unsigned number) {
            line.bits = 1;
            for (std::size_t i = 0; i < 8; ++i) line.pixels[i] = number / 4 % 2 ? 0xF0 : 0x0F;
            return 0;
        });
        ASSERT_EQ(result, 0);
        // Sixteen dots hold two whole periods of the pattern, hence half scale. The outer two
        // columns on each side are left out because a window of 16 around their centres would
        // reach past the edge.
        for (unsigned x = 2; x < 14; ++x) EXPECT_NEAR(out->pixels[x], 127.5, 1) << x << ", " << y;
    }
    EXPECT_EQ(resampleGetNextScanline(*resampler, *out, [](SCANLINEBUF&, unsigned) { return -7; }), -1)
        << "there are no more lines";
}
