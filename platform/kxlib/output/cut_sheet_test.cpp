#include "kxlib/output/cut_sheet.h"

#include <gtest/gtest.h>

TEST(CutSheet, aPageLosesWhatLiesInTheMargins)
{
    const struct {
        const char* what;
        SHEETEXTENT sheet;
        unsigned page;
        int start;
        bool cuts_off = false;
        int moved = 0;
    } cases[] = {
        {"a roll", {0, 0.25, 0.25}, 5000, 0},
        {"laid out between the margins", {10, 0.25, 0.75}, 900, 0},
        {"as large as the sheet", {10, 0.25, 0.75}, 1000, -25},
        {"a little into the margins", {10, 0.25, 0.75}, 920, -5},
        {"rounded up to a whole point", {10, 0.25, 0.75}, 1001, -25},
        {"larger than the sheet", {10, 0.25, 0.75}, 1500, -25, true},
        {"one margin", {10, 0, 0.5}, 1000, 0},
        {"as large as a sheet that is printed beyond its edges", {10, -0.1, -0.2}, 1000, 10},
        {"smaller than that", {10, -0.1, -0.2}, 500, 10},
        {"with half the bleed", {10, -0.1, -0.2}, 1015, 5},
        {"with all of it", {10, -0.1, -0.2}, 1030, 0},
        {"with the usual bleed", {10, -0.1, -0.1}, 1039, -10},
        {"with too much", {10, -0.2, -0.2}, 1060, -10, true},
        {"moved on a roll", {0, 0.25, 0.25}, 1000, 0, false, -10},
        {"moved between the margins", {10, 0.25, 0.75}, 500, 0, false, 100},
        {"moved into a margin", {10, 0.25, 0.75}, 500, 0, false, -20},
        {"moved before the sheet", {10, 0.25, 0.75}, 500, 0, true, -30},
        {"moved beyond the sheet", {10, 0.25, 0.75}, 1000, -25, true, 10},
    };
    for (const auto& c : cases) {
        const int start = c.sheet.startOf(c.page, 100);
        EXPECT_EQ(start, c.start) << c.what;
        EXPECT_EQ(c.sheet.cutsOff(start + c.moved, c.page, 100), c.cuts_off) << c.what;
    }
}

TEST(CutSheet, bothSidesHaveThePageAtTheSamePlace)
{
    const SHEETEXTENT front{10, 0.1, 0.6, true}, back{10, 0.6, 0.1, true};
    for (const unsigned page : {100, 880, 900, 960, 1000}) {
        const auto start = [&](const SHEETEXTENT& side) { return side.before * 100 + side.startOf(page, 100); };
        EXPECT_NEAR(start(front), start(back), 1) << page;
    }
}

TEST(CutSheet, turnsAPageThatLiesOtherwise)
{
    const CUTSHEET upright{{8}, {11}}, lying{{11}, {8}}, square{{8}, {8}}, roll;
    EXPECT_TRUE(upright.turns(7, 5));
    EXPECT_FALSE(upright.turns(5, 7));
    EXPECT_TRUE(lying.turns(5, 7));
    for (const CUTSHEET& sheet : {lying, square, roll}) EXPECT_FALSE(sheet.turns(7, 5));
    EXPECT_FALSE(upright.turns(7, 7));
}
