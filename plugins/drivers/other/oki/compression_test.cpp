#include "plugins/drivers/other/oki/compression.h"

#include <gtest/gtest.h>

using BYTES = std::vector<std::uint8_t>;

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
        oki::COMPRESSOR compressor(c.row.size(), 1, 1);
        const auto compressed = compressor.compress(c.row);
        EXPECT_EQ(BYTES(compressed.begin(), compressed.end()), c.compressed) << c.what;
    }
}
