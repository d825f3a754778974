/*
 * Checks the ink mass that INKUSAGE finds for each plate, first for uniform plates with and
 * without a profile, then for a mix of screened dots. The first test splits ten lines between two
 * counters, merges them and writes the result to a job page; the second adds up the tone value of
 * each pixel itself and compares.
 */
#include "kxlib/raster/inkusage.h"

#include "kxlib/colour/paper_profile.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(InkUsage, gramsOfEveryPlate)
{
    // Ten lines of 1000 pixels; at 254 x 25.4 dpi they cover 100 x 10 mm and take 10 mg at full coverage.
    const std::vector<CMYKCOLOUR> plates{{.name = "Cyan"}, {.name = "Gold"}};
    const PAPERPROFILE profile{.bands = {{.bits = 2, .levels = 3, .tone_values = {0, 0.5, 1}, .dot_values = {0, 1, 3}},
                                         {.bits = 1, .levels = 2, .tone_values = {0, 1}, .dot_values = {0, 1}}}};
    // The expected coverage is the sample as a share of 255, reversed with a fill of 255 and
    // multiplied by the last plane where flags are 0x80: 0x33 is 51 / 255 = 0.2, or 0.8 in light.
    // In the screened case two of eight pixels have code 3 and two have code 1: (2 x 1 + 2 x 0.5)
    // / 8 = 0.375.
    const struct {
        const char* what;
        SCANLINEBUF format;
        bool screened;
        std::vector<int> planes;
        double cyan, gold;
    } cases[] = {
        {"contone with alpha",
         {.width = 1000, .channels = 3, .flags = 0x80, .lines = 10},
         false,
         {0x33, 0xFF, 0xFF},
         0.2,
         1},
        {"half-transparent ink",
         {.width = 1000, .channels = 3, .flags = 0x80, .lines = 10},
         false,
         {0xFF, 0, 0x33},
         0.2,
         0},
        {"clear light",
         {.width = 1000, .channels = 3, .fill = 255, .flags = 0x80, .lines = 10},
         false,
         {0, 0x33, 0},
         0,
         0},
        {"16 bits", {.width = 1000, .bits = 16, .channels = 2, .lines = 10}, false, {0xFF, 0x33}, 1, 0.2},
        {"light", {.width = 1000, .channels = 2, .fill = 255, .lines = 10}, false, {0x33, 0xFF}, 0.8, 0},
        {"small and large dots",
         {.width = 1000, .bits = 1, .channels = 3, .lines = 10},
         true,
         {0xF0, 0xC0, 0xFF},
         0.375,
         1},
    };
    for (const auto& c : cases) {
        const auto lines = scanlinebufAlloc(c.format);
        for (unsigned y = 0; y < 10; ++y)
            for (unsigned i = 0; i < c.format.channels; ++i)
                std::memset(lines->line(y).plane(i), c.planes[i], lines->bytes_per_plane_line());
        INKUSAGE usage(plates, c.screened ? &profile : nullptr), worker(plates, c.screened ? &profile : nullptr);
        SCANLINEBUF half = *lines;
        half.lines = 5;
        EXPECT_EQ(usage.add(half), 0);
        half = lines->line(5);
        half.lines = 5;
        EXPECT_EQ(worker.add(half), 0);
        usage.add(worker);
        KXJOB job{.queue = QUEUE_RENDER};
        for (int i = 0; i < 2; ++i) EXPECT_EQ(updateInkUsagePageForKXJOB(job, usage, 1000, 10, 254, 25.4), 0);
        ASSERT_EQ(job.output_pages.size(), 1U) << "the second takes the first one's place";
        const RIPJOBPAGE& page = job.output_pages[0];
        EXPECT_EQ(page.type, PAGE_RENDERED_INK);
        EXPECT_NEAR(page.colours[0].ink_usage, c.cyan * 0.01, 1e-6) << c.what;
        EXPECT_NEAR(page.colours[1].ink_usage, c.gold * 0.01, 1e-6) << c.what;
    }
}

TEST(InkUsage, eachDotCountsAsItsLevelSays)
{
    // One pixel more than 125 bytes hold, so the last byte of each plane counts with a single
    // pixel.
    constexpr unsigned width = 1001;
    const PAPERPROFILE profile{
        .bands = {{.bits = 4, .levels = 5, .tone_values = {0, 0.1, 0.35, 0.5, 1}, .dot_values = {0, 8, 5, 11, 15}}}};
    const PAPERPROFILEBAND& band = profile.bands[0];
    const auto line = scanlinebufAlloc({.width = width, .bits = 1, .channels = 4});
    double expected = 0;
    for (unsigned x = 0; x < width; ++x) {
        // x = 5 gives level 25 / 7 % 5 = 3 with code 11, so planes 0, 1 and 3 get bit 2 of byte 0.
        const unsigned level = x * x / 7 % 5;
        expected += band.tone_values[level];
        for (unsigned plane = 0; plane < 4; ++plane)
            line->plane(plane)[x / 8] |=
                static_cast<std::uint8_t>((band.dot_values[level] >> plane & 1) << (7 - x % 8));
    }
    INKUSAGE usage(std::vector<CMYKCOLOUR>(1), &profile);
    ASSERT_EQ(usage.add(*line), 0);
    EXPECT_NEAR(usage.colours(0.0254, 0.0254)[0].ink_usage, 10 * expected, 1e-6) << "a pixel is a square metre";
}
