/*
 * Works out which paper a page needs and what area of it is printed. paperOf converts the page's
 * pixels to lengths, adds the margins that marginsOf picks, and checks the sum against the sheet
 * from chosenSheet, which only sheet printers have. Throughout, a sheet length of 0 means that
 * nothing limits that direction, and the page then decides it.
 */
#include "plugins/drivers/canon/ivec/common/paper.h"

#include "kxlib/log/log.h"

namespace ivec {
namespace {

constexpr int smallest_paper = 20320;  // 8 inches, either way

constexpr MARGINS on_roll{.side = 300, .top = 300, .bottom = 300};
// Negative margins shrink the paper asked for: a page 61000 wide needs 60400, and 300 runs over
// each side.
constexpr MARGINS on_roll_borderless{.side = -300, .top = -300, .bottom = -300, .borderless = true};
constexpr MARGINS fed_by_hand{.side = 300, .top = 300, .bottom = 2000};
constexpr MARGINS in_sheet_printer{.side = 340, .top = 300, .bottom = 500};
constexpr MARGINS in_sheet_printer_borderless{.side = -180, .top = -130, .bottom = -334, .borderless = true};

// A user may enter any number as the size of a sheet; no paper is ten kilometres long.
int rounded(double length) { return length > 0 ? int(std::min(length, 1e9) + 0.5) : 0; }

// For example, 7200 pixels at 600 per inch are 30480.
int lengthOf(unsigned pixels, double resolution) { return rounded(pixels * units_per_inch / resolution); }

// The page and its margins may exceed the sheet by less than a pixel, which is the error of rounding.
bool fits(int needed, int sheet, double resolution)
{
    // At 600 pixels per inch a pixel rounds to 4, so an excess of 3 passes and 4 doesn't. The
    // minimum of 1 lets an exact match pass where a pixel rounds to 0.
    return sheet == 0 || needed - sheet < std::max(lengthOf(1, resolution), 1);
}

// This is the length of paper that the page takes in one direction; `sheet` is 0 where nothing limits it.
int takenOf(int needed, int sheet)
{
    // The sheet overrules the minimum: a small page on A5 would take 20320 across but gets 14800.
    const int taken = std::max(needed, smallest_paper);
    return sheet == 0 ? taken : std::min(taken, sheet);
}

}  // namespace

PAPERSIZE chosenSheet(const SETTINGS& settings)
{
    PAPERSIZE sheet = printer_papersizes[settings[SHEET_SIZE]];
    if (settings[SHEET_SIZE] == USER_DEFINED_SHEET) {
        // Indexed by SHEET_UNITS as mm, inches, cm: 8.5 inches become 21590. Zero or a negative
        // number gives 0, an open size.
        constexpr double units[] = {100, units_per_inch, 1000};
        sheet.width = rounded(settings.number(SHEET_WIDTH) * units[settings[SHEET_UNITS]]);
        sheet.height = rounded(settings.number(SHEET_HEIGHT) * units[settings[SHEET_UNITS]]);
    }
    return sheet;
}

MARGINS marginsOf(const SERIES& series, const SETTINGS& settings)
{
    if (series.sheets_only) return settings[BORDERLESS] ? in_sheet_printer_borderless : in_sheet_printer;
    // Manual feed comes before the borderless choice, which therefore has no effect there.
    if (settings[INPUT_BIN] == BIN_P1) return fed_by_hand;
    return settings[BORDERLESS] ? on_roll_borderless : on_roll;
}

std::optional<PAPER> paperOf(const SERIES& series, const SETTINGS& settings, const OutputDriverObject& page)
{
    PAPER paper{.margins = marginsOf(series, settings)};
    if (series.sheets_only) {
        paper.size = chosenSheet(settings);
        paper.custom = settings[SHEET_SIZE] == USER_DEFINED_SHEET;
    }
    const int across = 2 * paper.margins.side, along = paper.margins.top + paper.margins.bottom;
    const int needed_width = lengthOf(page.width, page.x_resolution) + across;
    const int needed_height = lengthOf(page.height, page.y_resolution) + along;

    // A borderless page has no limit, so neither check below can refuse it.
    const PAPERSIZE limit = paper.margins.borderless ? PAPERSIZE{} : paper.size;
    if (!fits(needed_width, limit.width, page.x_resolution)) {
        KXLOG(LOG_LEVEL_ERROR, "Job %s (%d units) is too wide for selected sheet (%d units)", page.job.name.c_str(),
              needed_width, limit.width);
        return std::nullopt;
    }
    if (!fits(needed_height, limit.height, page.y_resolution)) {
        KXLOG(LOG_LEVEL_ERROR, "Job %s (%d units) is too tall for selected sheet (%d units)", page.job.name.c_str(),
              needed_height, limit.height);
        return std::nullopt;
    }

    const int width = takenOf(needed_width, limit.width), height = takenOf(needed_height, limit.height);
    // Only open lengths are filled in; a sheet with a size of its own keeps it.
    if (paper.size.width == 0) paper.size.width = width;
    if (paper.size.height == 0) paper.size.height = height;
    // The area covers the paper taken and not just the page: on a roll, a page 5000 wide needs
    // 5600, takes 20320 and gets an area of 19720.
    paper.area_width = width - across;
    paper.area_height = height - along;
    return paper;
}

}  // namespace ivec
