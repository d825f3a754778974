/*
 * Checks that curves keep their end points when they change depth, that an identity comes back as
 * null, and that merging applies its curves in the right order.
 */
#include "kxlib/colour/lut.h"

#include <gtest/gtest.h>
#include <algorithm>

TEST(Lut, curvesKeepTheirEndsAtBothDepths)
{
    KXDOTGAINCURVE curve = createLinearLUT(8, 100);
    EXPECT_EQ(curveTable(curve, 8), nullptr);
    EXPECT_EQ(curveTable(curve, 16), nullptr);

    curve = createLinearLUT(8, 50);
    ASSERT_NE(curveTable(curve, 8), nullptr);
    EXPECT_EQ(curve.table[255], 128);
    const auto* wide = static_cast<const std::uint16_t*>(curveTable(curve, 16));
    ASSERT_NE(wide, nullptr);
    EXPECT_EQ(wide[0], 0);
    EXPECT_EQ(wide[65535], 128 * 257);
    // Word 25828 lies 128/257 of the way from entry 100 (50) to entry 101 (51).
    EXPECT_EQ(wide[257 * 100 + 128], 50 * 257 + 128);  // between two entries
}

TEST(Lut, mergingAppliesTheFirstCurveFirst)
{
    for (const unsigned bits : {8u, 16u}) {
        const unsigned top = bits == 8 ? 255 : 65535;
        KXDOTGAINCURVE half = createLinearLUT(bits, 50), negative = createLinearLUT(bits, 100);
        // Reversing the identity gives top - v.
        if (bits == 8) std::reverse(negative.table.begin(), negative.table.end());
        else std::reverse(negative.table16.begin(), negative.table16.end());
        ASSERT_EQ(mergeLUTs(half, negative, bits), 0);
        const void* table = curveTable(half, bits);
        ASSERT_NE(table, nullptr);
        std::uint16_t wide[2] = {0, 65535};
        std::uint8_t narrow[2] = {0, 255};
        if (bits == 8) applyLUT(narrow, narrow, 2, table, bits);
        else applyLUT(wide, wide, 2, table, bits);
        EXPECT_EQ(bits == 8 ? narrow[0] : wide[0], top) << bits;
        // At 8 bits 255 is halved to 128 and then inverted to 127, which is top / 2. In the
        // opposite order, 0 would end at 128 instead of top.
        EXPECT_EQ(bits == 8 ? narrow[1] : wide[1], top / 2) << bits;
    }
    KXDOTGAINCURVE curve;
    EXPECT_EQ(mergeLUTs(curve, createLinearLUT(8, 50), 12), -1);
}
