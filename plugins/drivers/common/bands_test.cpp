/*
 * Checks the packing of mixed depths and a page that ends within a band.
 */
#include "plugins/drivers/common/bands.h"

#include <gtest/gtest.h>

using Bytes = std::vector<std::uint8_t>;

TEST(Bands, packEachPlaneAtItsOwnDepth)
{
    PACKEDBANDS bands({.rows = 2, .height = 3, .bytes_per_bit_plane = 1, .bits = {1, 2, 1, 4}});
    const auto bytes = [](PACKEDBANDS::BYTES packed) { return Bytes(packed.begin(), packed.end()); };
    // Plane 1 gets 0x50 as its low and 0x30 as its high bits, giving the pixels 0 1 2 3, or 0x1B.
    // Plane 3 gets 1 2 4 8, or 0x12 0x48. The first byte of a packed row is the literal count less
    // one.
    const std::uint8_t blank[8] = {}, inked[8] = {0xA5, 0x50, 0x30, 0, 0x80, 0x40, 0x20, 0x10};
    ASSERT_EQ(bands.bytesPerLine(), sizeof inked);

    EXPECT_FALSE(bands.add(blank));
    ASSERT_TRUE(bands.add(inked));
    EXPECT_EQ(bytes(bands.rows(0)), (Bytes{0, 0, 0, 0xA5}));
    EXPECT_EQ(bytes(bands.row(1, 1)), (Bytes{1, 0x1B, 0}));
    EXPECT_TRUE(bands.rows(2).empty());
    EXPECT_EQ(bytes(bands.row(3, 1)), (Bytes{3, 0x12, 0x48, 0, 0}));

    ASSERT_TRUE(bands.add(blank)) << "the page's last line";
    for (std::size_t plane = 0; plane < 4; ++plane)
        EXPECT_TRUE(bands.rows(plane).empty() && bands.row(plane, 1).empty())
            << "rows of the band before are left in plane " << plane;
}
