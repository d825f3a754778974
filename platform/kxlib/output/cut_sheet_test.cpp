/*
 * Checks the geometry of pages on sheets and rolls, mostly with tables of cases. Most tests of
 * positions use 100 dpi, so that a pixel is 0.01 inch and a margin of 0.25 is 25 pixels. Page
 * starts count from the first margin: -25 is then the sheet's edge. The later tests build sheets
 * by hand or through cutSheetOf, and ask whether a page is turned or a picture moved.
 */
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
        // Added to the start before asking whether the page is cut off, as if someone had shifted
        // the page.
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
        // A shift of -20 from a margin of 0.25 still leaves 0.05 inches of sheet. One of -30 loses
        // 0.05, which is more than a point (0.014). With an overhang the limit is 0.39: 1039
        // pixels lose 0.39 and pass, 1060 lose 0.6.
        EXPECT_EQ(c.sheet.cutsOff(start + c.moved, c.page, 100), c.cuts_off) << c.what;
    }
}

TEST(CutSheet, bothSidesHaveThePageAtTheSamePlace)
{
    // The same sheet seen from either side, with its margins exchanged as cutSheetOf does for a
    // back.
    const SHEETEXTENT front{10, 0.1, 0.6, true}, back{10, 0.6, 0.1, true};
    for (const unsigned page : {100, 880, 900, 960, 1000}) {
        // Measured from the sheet's edge, since the two sides have different first margins. For
        // 880 pixels the front gives 10 + 50 and the back 60 + 0. Each start is rounded by itself,
        // hence the tolerance of a pixel.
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
    // The first sheet lies as the page does, the square one lies neither way, and the roll has
    // neither lengths nor a width.
    for (const CUTSHEET& sheet : {lying, square, roll}) EXPECT_FALSE(sheet.turns(7, 5));
    EXPECT_FALSE(upright.turns(7, 7));
    EXPECT_FALSE(upright.turns(7.03, 7)) << "a size that was rounded";

    // There is room for 7.6 by 10.6 inches, so 7 by 5 stays as it is although it lies across the
    // sheet. A width of 8 doesn't fit, and the usual comparison decides.
    const CUTSHEET shared{.across = {8, 0.2, 0.2}, .down = {11, 0.2, 0.2}, .shared = true};
    EXPECT_FALSE(shared.turns(7, 5));
    EXPECT_TRUE(shared.turns(8, 5)) << "it would lose what lies in the margins";
}

TEST(CutSheet, aRollIsNamedByItsWidthAlone)
{
    const struct {
        const char* what;
        MEDIASETUP media;
        double roll_width;
    } cases[] = {
        {"a roll", {.sheet_width = 24, .hardware_margin_left = 0.1}, 24},
        {"of unknown width", {.hardware_margin_left = 0.1}, 0},
        {"with sheets for nests", {.sheet_width = 24, .sheet_height = 36}, 0},
        {"a cut sheet", {.sheet_width = 24, .cut_sheet_width = 8, .cut_sheet_height = 12}, 0},
    };
    for (const auto& c : cases) {
        KXJOB job;
        job.media = c.media;
        const CUTSHEET sheet = cutSheetOf(job);
        EXPECT_EQ(sheet.roll_width, c.roll_width) << c.what;
        // A roll width and known lengths exclude each other here: cut sheet sizes win over the
        // sheet width of 24.
        EXPECT_EQ(sheet.isKnown(), c.media.cut_sheet_width > 0) << c.what;
    }
}

TEST(CutSheet, aRollTurnsOnlyWhatIsTooWideForIt)
{
    const struct {
        const char* what;
        double width, height;  // mm, on a roll of 610 mm
        bool turned = false;
    } cases[] = {
        {"a lying banner", 1829, 610, true},  {"one that nearly fits when it is turned", 1829, 619, true},
        {"a lying page that fits", 600, 300}, {"a little wider, to reach the edges", 619, 300},
        {"too wide both ways", 1829, 700},    {"an upright page", 610, 1829},
    };
    // Whether pages share the roll makes no difference, as turns() answers for a roll before it
    // looks at that. The limit is 620 mm, so 619 passes either as a width or as the height that
    // becomes one.
    for (const auto& c : cases)
        for (const bool shared : {false, true}) {
            const CUTSHEET roll{.shared = shared, .roll_width = 610 / 25.4};
            EXPECT_EQ(roll.turns(c.width / 25.4, c.height / 25.4), c.turned) << c.what;
        }
}

TEST(CutSheet, aLogoAvoidsTheMargins)
{
    // The first has room for 900 pixels, so a logo of 200 can begin at 700 at the latest.
    const SHEETEXTENT sheet{10, 0.25, 0.75}, borderless{10, -0.1, -0.1}, roll;
    const struct {
        const char* what;
        const SHEETEXTENT& sheet;
        int start, moved;
        unsigned width = 200;
    } cases[] = {
        {"at the corner of a page as large as the sheet", sheet, -25, 0},
        {"at its other end", sheet, 775, 700},
        {"between the margins", sheet, 300, 300},
        {"as wide as the sheet", sheet, -25, -25, 1000},
        {"as wide as there is room, rounded up", sheet, -25, 0, 901},
        {"partly beyond the sheet", sheet, -60, -60},
        {"in the bleed", borderless, -5, -5},
        {"before the page of a roll", roll, -25, -25},
    };
    // A start of -60 lies 0.35 inches before the sheet, so the logo is cut off already and stays.
    // 901 pixels count as fitting, since a point is 1.39 pixels, and the near margin wins. An
    // overhang moves nothing, nor does a roll without a length.
    for (const auto& c : cases) EXPECT_EQ(c.sheet.startBetweenMargins(c.start, c.width, 100), c.moved) << c.what;
}
