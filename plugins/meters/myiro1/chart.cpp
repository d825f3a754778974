/*
 * Draws the chart that is scanned strip by strip with the MYIRO-1. paint() has the colours divided
 * into rows, and paintRow() gives each row its label, its patches and the bars that part similar
 * neighbours. Column numbers, footer and crop marks follow once the rows are in the frame.
 */
#include "plugins/meters/myiro1/chart.h"

namespace myiro1 {

using namespace meters;

constexpr double left = 25, width = 8, height = 10, gap = 1, bar = 0.5;  // mm
constexpr double distinct = 10;  // Neighbours that differ by more than this need no bar between them.

static void paintRow(CHARTFRAME& frame, const std::vector<KXCOMBOCOLOUR>& colours, const ROWS& rows, unsigned row)
{
    const double top = row * height;
    const auto separate = [&](const KXCOMBOCOLOUR& colour, double x) {
        // The bar fills half of the 1 mm gap. At the row's start a light first patch gets it from
        // 25 to 25.5 mm, another from 25.5 to 26 mm, where the patch begins.
        frame.bar(isLight(colour) ? x : x + bar, top, bar, height);
    };

    frame.text(getSpectrophotometerLabelForRow(row), 0, top + 6.25);
    separate(colours[rows.first(row)], left);
    for (unsigned column = 0; column < rows.length(row); ++column) {
        const unsigned patch = rows.first(row) + column;
        const double x = left + gap + column * width;
        const bool similar = differenceToNext(colours, rows, patch) <= distinct;
        // A patch before a bar shrinks from 8 to 7 mm, so the columns stay 8 mm apart either way.
        frame.patch(colours[patch], x, top, similar ? width - gap : width, height);
        if (similar) separate(colours[patch], x + width - gap);
    }
}

std::unique_ptr<KXPAINTER> paint(const USERGUI*, const std::vector<KXCOMBOCOLOUR>& colours, unsigned wanted_per_row,
                                 bool one_plane)
{
    const std::optional<ROWS> rows = rowsToPaint(colours.size(), wanted_per_row, longest_row);
    if (!rows) return nullptr;
    const auto frame = CHARTFRAME::create(colours, one_plane);
    for (unsigned row = 0; row < rows->count(); ++row) paintRow(*frame, colours, *rows, row);
    numberColumns(*frame, *rows, left + width / 3, -2, width);
    frame->footer(description.name, left);
    frame->painter().translateOriginToXY(0, MillimetresToInches(10));
    drawCropMarks(*frame, 10, 10);
    return frame->finish();
}

}  // namespace myiro1
