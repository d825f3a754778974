/*
 * Tests the scratch memory and the scanline operations. The scratch tests check that nested scopes
 * leave each other's bytes alone, also while another thread keeps asking for idle memory to be
 * released. The scanline tests compare whole blocks byte by byte with small tables, for each depth
 * and in place as well as between buffers. Dithering is a setting shared by the program, so the
 * test that switches it on puts it back at its end.
 */
#include "kxlib/raster/scanlinebuf.h"

#include "kxlib/items/server.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/system/idle_memory.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <numeric>
#include <thread>
#include <vector>

namespace {

using BYTES = std::vector<std::uint8_t>;

BYTES bytes(const SCANLINEBUF& line) { return {line.pixels, line.pixels + line.bytes_per_line() * line.lines}; }

// A block in the given format holding exactly these bytes, plane after plane and with words in
// host order; the size is checked because memcpy takes its length from the vector.
std::unique_ptr<SCANLINEBUF> filled(SCANLINEBUF format, const BYTES& pixels)
{
    auto line = scanlinebufAlloc(format);
    EXPECT_EQ(pixels.size(), line->bytes_per_line() * line->lines);
    std::memcpy(line->pixels, pixels.data(), pixels.size());
    return line;
}

}  // namespace

TEST(Scratch, scopesNestAndKeepTheirBytes)
{
    std::uint8_t* first = nullptr;
    for (int round = 0; round < 3; ++round) {
        SCRATCH outer;
        std::uint8_t* a = outer.bytes(300'000);
        std::memset(a, 1, 300'000);
        {
            SCRATCH inner;
            std::memset(inner.bytes(2'000'000), 2, 2'000'000);
        }
        // Asked for after the inner scope has ended: the new bytes must not fall on those of `a`,
        // which the sum below checks.
        std::uint8_t* b = outer.bytes(100);
        std::memset(b, 3, 100);
        EXPECT_EQ(std::accumulate(a, a + 300'000, 0), 300'000);
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(b) % 64, 0U);
        // The first round may still have to obtain memory, so addresses are compared between the
        // second round and the third.
        if (round == 1) first = a;
        if (round == 2) {
            EXPECT_EQ(a, first) << "allocated again";
        }
    }
}

TEST(Scratch, isReleasedOnlyWhileNobodyUsesIt)
{
    // Declared before the thread, so that it outlives it: the thread is joined in its destructor
    // and reads the flag until then.
    std::atomic<bool> ended = false;
    std::jthread releases([&] {
        while (!ended) KXReleaseIdleScratch();
    });
    for (unsigned round = 0; round < 2000; ++round) {
        SCRATCH outer;
        std::uint8_t* const bytes = outer.bytes(1000);
        // The values run from 0 to 249 and never reach the 255 of the inner scope, so bytes that
        // were shared or lost would show in the count.
        std::memset(bytes, int(round % 250), 1000);
        {
            SCRATCH inner;
            std::memset(inner.bytes(300'000), 255, 300'000);
        }
        ASSERT_EQ(std::count(bytes, bytes + 1000, round % 250), 1000);
    }
    ended = true;
}

TEST(Scanlinebuf, emptyLines)
{
    const struct {
        const char* what;
        SCANLINEBUF format;
        BYTES expected;
    } cases[] = {
        {"ink", {.width = 3, .channels = 2}, BYTES(6, 0)},
        {"light with alpha", {.width = 2, .channels = 2, .fill = 255, .flags = 0x80}, {255, 255, 0, 0}},
        {"light of 16 bits",
         {.width = 1, .bits = 16, .channels = 2, .fill = 255, .flags = 0x80, .lines = 2},
         {255, 255, 0, 0, 255, 255, 0, 0}},
        {"spare bits stay 0", {.width = 10, .bits = 1, .channels = 2, .fill = 255}, {0xFF, 0xC0, 0xFF, 0xC0}},
    };
    for (const auto& c : cases) {
        const auto line = scanlinebufAlloc(c.format);
        EXPECT_EQ(bytes(*line), c.expected) << c.what;
        EXPECT_TRUE(scanlinebufIsBlank(*line)) << c.what;
        // The top bit of the first pixel belongs to a colour plane in each case, so one changed
        // bit must be enough to end blankness.
        line->pixels[0] ^= 0x80;
        EXPECT_FALSE(scanlinebufIsBlank(*line)) << c.what;
    }
}

TEST(Scanlinebuf, copiesBetweenDepths)
{
    const auto from8 = filled({.width = 9}, {0, 1, 127, 128, 254, 255, 0, 0, 200});
    const auto to16 = scanlinebufAlloc({.width = 9, .bits = 16});
    // One pixel wider than the source and filled with 255, so the last byte shows whether the copy
    // stopped in time.
    const auto back = scanlinebufAlloc({.width = 10, .fill = 255});
    const auto bits = scanlinebufAlloc({.width = 9, .bits = 1});
    for (const bool dither : {false, true}) {
        // The second round leaves dithering on, which the half steps further down rely on.
        setImagingSettings({.options = dither ? SETTING_DITHER : 0U});
        EXPECT_EQ(scanlinebufCopy(*to16, *from8), 0);
        EXPECT_EQ(scanlinebufCopy(*back, *to16, 3), 0);
        EXPECT_EQ(bytes(*back), (BYTES{0, 1, 127, 128, 254, 255, 0, 0, 200, 255}))
            << "whole steps come back, the rest stays";
    }
    EXPECT_EQ(scanlinebufCopy(*bits, *to16), 0);
    // 127 becomes 32639, below half scale, and 128 becomes 32896, above it; so the dots are 0, 0,
    // 0, 1, 1, 1, 0, 0 and, for 200, a 1 in the second byte.
    EXPECT_EQ(bytes(*bits), (BYTES{0b00011100, 0x80}));
    EXPECT_LT(scanlinebufCopy(*bits, *scanlinebufAlloc({.width = 9, .channels = 2})), 0);

    // Half a step above 100 becomes 100 and 101 in equal parts, in blocks as in lines.
    const auto half = scanlinebufAlloc({.width = 64, .bits = 16, .lines = 16});
    auto* sample = reinterpret_cast<std::uint16_t*>(half->pixels);
    std::fill(sample, sample + 64 * 16, 100 * 257 + 128);
    const auto block = scanlinebufAlloc({.width = 64, .lines = 16});
    scanlinebufCopy(*block, *half, 5);
    const BYTES all = bytes(*block);
    // The block covers four whole tiles of 16 x 16, and in each tile half of the thresholds lift
    // the sample to 101, so the sum is exact and does not depend on the starting line.
    EXPECT_EQ(std::accumulate(all.begin(), all.end(), 0), 64 * 16 * 100 + 64 * 16 / 2);
    // The copy shares ownership of the pixels, which therefore outlive the temporary returned by
    // the allocation.
    SCANLINEBUF line = *scanlinebufAlloc({.width = 64});
    scanlinebufCopy(line, half->line(7), 12);
    EXPECT_EQ(bytes(line), bytes(block->line(7)));
    scanlinebufCopy(line, half->line(3), 8);
    EXPECT_EQ(bytes(line), bytes(block->line(3)));
    scanlinebufNegative(line);
    EXPECT_EQ(line.pixels[5], 255 - block->line(3).pixels[5]);
    setImagingSettings({});
}

TEST(Scanlinebuf, turnsAndInverts)
{
    // In the first case the second plane is alpha: the mirror turns it, the negative leaves it as
    // 7, 8, 9. At 16 bits words change places but keep their bytes in order, and at 1 bit the six
    // spare bits must be 0 in each result.
    const struct {
        const char* what;
        SCANLINEBUF format;
        BYTES line, mirror, negative;
    } cases[] = {
        {"8 bits",
         {.width = 3, .channels = 2, .flags = 0x80},
         {1, 2, 3, 7, 8, 9},
         {3, 2, 1, 9, 8, 7},
         {254, 253, 252, 7, 8, 9}},
        {"16 bits", {.width = 2, .bits = 16}, {1, 2, 3, 4}, {3, 4, 1, 2}, {254, 253, 252, 251}},
        {"1 bit",
         {.width = 10, .bits = 1},
         {0b11010000, 0b01000000},
         {0b10000010, 0b11000000},
         {0b00101111, 0b10000000}},
    };
    for (const auto& c : cases) {
        auto line = filled(c.format, c.line);
        const auto to = scanlinebufAlloc(c.format);
        scanlinebufMirrorTo(*to, *line);
        EXPECT_EQ(bytes(*to), c.mirror) << c.what;
        scanlinebufNegativeTo_KeepAlpha(*to, *line);
        EXPECT_EQ(bytes(*to), c.negative) << c.what;
        // In place, this gives the right bytes only if each plane is set aside before it is
        // turned.
        scanlinebufMirrorTo(*line, *line);
        EXPECT_EQ(bytes(*line), c.mirror) << c.what << ", in place";
    }
}

TEST(Scanlinebuf, alpha)
{
    for (unsigned bits : {8, 16}) {
        const SCANLINEBUF with{.width = 3, .bits = 8, .channels = 2, .fill = 255, .flags = 0x80};
        // One opaque, one clear and one half-covered pixel.
        auto narrow = filled(with, {200, 100, 50, 255, 0, 128});
        SCANLINEBUF format = with;
        format.bits = bits;
        auto line = scanlinebufAlloc(format);
        scanlinebufCopy(*line, *narrow);

        SCANLINEBUF opaque{.width = 3, .bits = bits};
        const auto result = scanlinebufAlloc({.width = 3});
        for (const bool premultiplied : {false, true}) {
            // The second round premultiplies the same line and must give the same picture: over
            // white the last pixel is 25 + 127 = 152 either way.
            if (premultiplied) scanlinebufPremultiplyAlpha(*line);
            auto onto = scanlinebufAlloc(opaque);
            std::memset(onto->pixels, 0xFF, onto->bytes_per_line());
            EXPECT_EQ(scanlinebufCompose(*onto, *line), 0);
            scanlinebufCopy(*result, *onto);
            EXPECT_EQ(bytes(*result), (BYTES{200, 255, 152})) << bits << " bits, premultiplied " << premultiplied;
        }
        scanlinebufUnpremultiplyAlpha(*line);
        scanlinebufCopy(*narrow, *line);
        // The clear pixel's 100 was multiplied to 0 and can't come back, so it takes the fill,
        // 255. The 50 went to 25 and returns as 25 x 255 / 128 = 49.8, rounded.
        EXPECT_EQ(bytes(*narrow), (BYTES{200, 255, 50, 255, 0, 128})) << "a clear pixel is empty";

        // A single plane that is alpha itself, with no colours before it.
        auto mask = scanlinebufAlloc({.width = 3, .bits = 1, .flags = 0x80});
        scanlinebufCopyAlpha(*mask, *line);
        EXPECT_EQ(mask->pixels[0], 0b10100000);
        scanlinebufCopyAlpha(*mask, *result);
        EXPECT_EQ(mask->pixels[0], 0b11100000) << "without alpha a line is opaque";
    }
}

TEST(Scanlinebuf, longStretchesOfAlphaAreComposedToThePixel)
{
    // Chosen against the stretches of 512: the first is all clear, the second changes at pixel
    // 700, the third is all opaque, and the last is opaque but shorter, with 464 pixels.
    constexpr unsigned clear = 700, all = 2000;
    for (const unsigned bits : {8, 16}) {
        const auto line = scanlinebufAlloc({.width = all, .bits = bits, .channels = 2, .flags = SCANLINE_ALPHA});
        const unsigned bytes = line->bytes_per_sample();
        std::memset(line->plane(0), 7, line->bytes_per_plane_line());
        std::memset(line->plane(1) + clear * bytes, 0xFF, (all - clear) * bytes);
        const auto onto = scanlinebufAlloc({.width = all, .bits = bits, .fill = 255});
        ASSERT_EQ(scanlinebufCompose(*onto, *line), 0);
        EXPECT_EQ(std::string(onto->pixels, onto->pixels + all * bytes),
                  std::string(clear * bytes, '\xFF') + std::string((all - clear) * bytes, 7));
    }
}
