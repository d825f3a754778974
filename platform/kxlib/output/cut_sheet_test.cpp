#include "kxlib/output/cut_sheet.h"

#include <gtest/gtest.h>

TEST(CutSheet, aPageLosesWhatLiesInTheMargins)
{
    const struct {
        const char* what;
        SHEETEXTENT sheet;
        unsigned page, before, after;
    } cases[] = {
        {"a roll", {0, 0.25, 0.25}, 5000, 0, 0},
        {"laid out between the margins", {10, 0.25, 0.75}, 900, 0, 0},
        {"as large as the sheet", {10, 0.25, 0.75}, 1000, 25, 75},
        {"a little into the margins", {10, 0.25, 0.75}, 920, 5, 15},
        {"rounded up to a whole point", {10, 0.25, 0.75}, 1001, 25, 76},
        {"larger than the sheet", {10, 0.25, 0.75}, 1500, 25, 76},
        {"printed beyond the edges", {10, -0.1, -0.1}, 1100, 0, 0},
        {"one margin", {10, 0, 0.5}, 1000, 0, 50},
    };
    for (const auto& c : cases) {
        const PAGECUT cut = c.sheet.cut(c.page, 100);
        EXPECT_EQ(std::pair(cut.before, cut.after), std::pair(c.before, c.after)) << c.what;
    }
}
