/*
 * Checks the compressor from two sides: short rows against the exact bytes expected, and whole
 * bands by unpacking them again and comparing. The second test also limits the compressed size, so
 * a loss of compression fails even where the data stay right.
 */
#include "plugins/drivers/other/oki/compression.h"

#include "plugins/drivers/other/testing/readers.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>

using BYTES = std::vector<std::uint8_t>;

// The low five bits of a command are the run, the top three the literals after the first. A row of
// 300 zeros has 299 predicted bytes, as the last is a literal: 31 + 255 + 13, hence 0x1F, 0xFF,
// 0x0D.
TEST(OkiCompression, writesRunsAndLiteralsInGroups)
{
    // clang-format off
    const struct { const char* what; BYTES row, compressed; } cases[] = {
        {"a short run",                 {0, 0, 0},    {0x02, 0}},
        {"the last byte is a literal",  {0x12, 0x12}, {0x20, 0x12, 0x12}},
        {"a long run",                  BYTES(40),    {0x1F, 0x08, 0}},
        {"a longer run",                BYTES(300),   {0x1F, 0xFF, 0x0D, 0}},
        {"more than eight literals",    {1, 2, 3, 4, 5, 6, 7, 8, 9, 10}, {0xE0, 1, 2, 3, 4, 5, 6, 7, 8, 0x20, 9, 10}},
    };
    // clang-format on
    for (const auto& c : cases) {
        // With a single row, the row above is the blank one, so zeros are predicted from the
        // start.
        oki::COMPRESSOR compressor(c.row.size(), 1, 1);
        const auto compressed = compressor.compress(c.row);
        EXPECT_EQ(BYTES(compressed.begin(), compressed.end()), c.compressed) << c.what;
    }
}

TEST(OkiCompression, everyBandComesBack)
{
    constexpr unsigned rows = 128;
    // Seeded by default, so each run of the test sees the same noise.
    std::minstd_rand noise;
    const auto random = [&] { return unsigned(noise() >> 8); };
    // Each makes a byte of an encoded row.
    // clang-format off
    const struct { const char* what; std::function<unsigned(unsigned x, unsigned y)> byte; double largest_share; } cases[] = {
        {"blank",            [](unsigned, unsigned) { return 0u; },                                           0.05},
        {"solid",            [](unsigned, unsigned) { return 255u; },                                         0.05},
        {"upright stripes",  [](unsigned x, unsigned) { return x * x / 7; },                                  0.05},
        {"a screen",         [](unsigned x, unsigned y) { return 0x0F1Eu >> (x % 15 + y) % 5 * 2; },          0.1},
        {"a spotted screen", [&](unsigned x, unsigned y) { return random() % 99 ? 0x33u << y % 2 : x; },      0.3},
        {"two values",       [&](unsigned, unsigned) { return random() % 2 * 0x81; },                         1},
        {"noise",            [&](unsigned, unsigned) { return random(); },                                    1.13},
    };
    // clang-format on
    for (const unsigned bits : {1, 4})
        for (const unsigned columns : {1, 9, 32, 287, 600}) {
            // Shared by the cases, so anything left over from one band would spoil the next.
            oki::COMPRESSOR compressor(columns, bits, rows);
            for (const auto& c : cases) {
                SCOPED_TRACE(testing::Message() << c.what << ", " << bits << " bits, " << columns << " columns");
                BYTES band(columns * bits * rows);
                // Here y counts encoded rows: with four bits it runs to 511, not 127.
                for (unsigned i = 0; i < band.size(); ++i) band[i] = std::uint8_t(c.byte(i % columns, i / columns));
                const auto compressed = compressor.compress(band);
                const std::string data(compressed.begin(), compressed.end());
                EXPECT_TRUE(readers::unpackMethod131(data, columns * bits, rows, bits) ==
                            std::string(band.begin(), band.end()));
                // Narrow rows can't meet the limits: at one column each row takes a command and a
                // literal, twice its size. At 600, noise costs at most one command per eight
                // literals, 1.125.
                if (columns == 600) {
                    EXPECT_LT(data.size(), c.largest_share * band.size());
                }
            }
        }
}
