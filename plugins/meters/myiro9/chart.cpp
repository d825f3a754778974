/*
 * Draws the chart for the MYIRO-9 as a grid of square patches with bars beside light ones. paint()
 * places the patches row by row, then the column numbers, an arrow and the footer. The crop marks
 * come last, because their distance depends on how much room all the rest takes up.
 */
#include "plugins/meters/myiro9/chart.h"

namespace myiro9 {

using namespace meters;

constexpr double left = 30, size = 8, gap = 0.5, pitch = size + gap;  // mm
constexpr double narrowest_sheet = 170, shortest_sheet = 190;         // mm that the reader can feed
constexpr double distinct = 20;  // A light patch that differs by more than this from the next needs no bar.

std::unique_ptr<KXPAINTER> paint(const USERGUI*, const std::vector<KXCOMBOCOLOUR>& colours, unsigned wanted_per_row,
                                 bool one_plane)
{
    const std::optional<ROWS> rows = rowsToPaint(colours.size(), wanted_per_row, longest_row);
    if (!rows) return nullptr;
    const auto frame = CHARTFRAME::create(colours, one_plane);

    for (unsigned patch = 0; patch < rows->patches; ++patch) {
        const unsigned row = patch / rows->per_row;
        const unsigned column = patch % rows->per_row;
        // Columns are 8.5 mm apart, so column 2 starts at 30 + 0.5 + 17 = 47.5 mm.
        const double x = left + gap + column * pitch;
        const double top = row * size;
        if (column == 0) frame->text(getSpectrophotometerLabelForRow(row), 0, top + 6.5);
        frame->patch(colours[patch], x, top, size, size);
        // Only light patches get bars: one on the left in the first column, and one on the right
        // if the next patch is too similar.
        if (!isLight(colours[patch])) continue;
        if (column == 0) frame->bar(left, top, gap, size);
        if (differenceToNext(colours, *rows, patch) <= distinct) frame->bar(x + size, top, gap, size);
    }
    numberColumns(*frame, *rows, left + size / 3, -3, pitch);
    frame->painter().drawArrowUp(frame->black(), MillimetresToInches(left + size / 3 + size * (rows->length(0) / 2)),
                                 MillimetresToInches(-23), MillimetresToInches(10), hairline);
    frame->footer(description.name, left);

    const EDGES drawn = extentsOf(*frame);
    // Half of what the drawing lacks goes to each side, with a minimum. A width of 150 mm gets 10
    // mm, while 165 mm would get 2.5 and is given 5. A height of 100 mm gets 45 mm, while 150 mm
    // would get 20 and is given 25.
    drawCropMarks(*frame, std::max(5.0, (narrowest_sheet - (drawn.right - drawn.left)) / 2),
                  std::max(25.0, (shortest_sheet - (drawn.bottom - drawn.top)) / 2));
    return frame->finish();
}

}  // namespace myiro9
