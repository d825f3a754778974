#include "kxlib/output/cut_sheet.h"

#include <gtest/gtest.h>

TEST(CutSheet, aPageLosesWhatLiesInTheMargins)
{
    const struct {
        const char* what;
        SHEETEXTENT sheet;
        unsigned page, cut_before, cut_after;
        int start, moved = 0;
    } cases[] = {
        {"a roll", {0, 0.25, 0.25}, 5000, 0, 0, 0},
        {"laid out between the margins", {10, 0.25, 0.75}, 900, 0, 0, 0},
        {"as large as the sheet", {10, 0.25, 0.75}, 1000, 25, 75, 0},
        {"a little into the margins", {10, 0.25, 0.75}, 920, 5, 15, 0},
        {"rounded up to a whole point", {10, 0.25, 0.75}, 1001, 25, 76, 0},
        {"larger than the sheet", {10, 0.25, 0.75}, 1500, 25, 575, 0},
        {"one margin", {10, 0, 0.5}, 1000, 0, 50, 0},
        {"as large as a sheet that is printed beyond its edges", {10, -0.1, -0.3}, 1000, 0, 0, 10},
        {"smaller than that", {10, -0.1, -0.3}, 500, 0, 0, 10},
        {"with half the bleed", {10, -0.1, -0.3}, 1020, 0, 0, 5},
        {"with all of it", {10, -0.1, -0.3}, 1040, 0, 0, 0},
        {"with too much", {10, -0.2, -0.2}, 1060, 10, 10, 0},
        {"moved on a roll", {0, 0.25, 0.25}, 1000, 0, 0, -10, -10},
        {"moved between the margins", {10, 0.25, 0.75}, 500, 0, 0, 100, 100},
        {"moved into a margin", {10, 0.25, 0.75}, 500, 100, 0, 0, -100},
        {"moved beyond the sheet", {10, 0.25, 0.75}, 1000, 0, 175, 75, 100},
    };
    for (const auto& c : cases) {
        const PAGEPLACE place = c.sheet.place(c.page, 100, c.moved);
        EXPECT_EQ(std::tuple(place.cut_before, place.cut_after, place.start),
                  std::tuple(c.cut_before, c.cut_after, c.start))
            << c.what;
    }
}

TEST(CutSheet, bothSidesHaveThePageAtTheSamePlace)
{
    const SHEETEXTENT front{10, 0.1, 0.6, true}, back{10, 0.6, 0.1, true};
    for (const unsigned page : {100, 880, 900, 960, 1000}) {
        const auto start = [&](const SHEETEXTENT& side) {  // of the page's first line, from the edge of the sheet
            const PAGEPLACE place = side.place(page, 100);
            return side.before * 100 + place.start - place.cut_before;
        };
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
