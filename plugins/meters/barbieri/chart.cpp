// The charts of Barbieri's instruments. Lengths are millimetres.

#include "plugins/meters/barbieri/model.h"

namespace barbieri {
namespace {

using namespace meters;

constexpr double strip_pitch = 12;
constexpr double mark = 3;         // the thickness of a positioning mark
constexpr double mark_break = 13;  // of each side's mark, this much is taken by its gaps and its end piece

// Along the top and left sides run a long bar, a 3 mm gap, a 7 mm piece ending at the width or
// height, another gap and an outer piece. At a width of 200 the top bars cover 3 to 190, 193 to
// 200 and 203 to 213. The long bars need both sides above mark_break, which TARGETSIZE sees to.
void paintForTable(CHARTFRAME& frame, const std::vector<KXCOMBOCOLOUR>& colours, const TARGETSIZE& size,
                   double aperture)
{
    const double width = size.width, height = size.height;
    frame.bar(-mark, 0, mark, mark);
    frame.bar(mark, 0, width - mark_break, mark);
    frame.bar(width - 7, 0, 7, mark);
    frame.bar(width + mark, 0, std::max(130 - width, 10.0), mark);
    frame.bar(0, -mark, mark, mark);
    frame.bar(0, mark, mark, height - mark_break);
    frame.bar(0, height - 7, mark, 7);
    frame.bar(0, height + mark, mark, std::max(model.shortest_side_mark + 10 - height, 10.0));

    constexpr double corner = 6.5;
    // Remainder and quotient are whole numbers before the pitch scales them: with 25 per row and a
    // pitch of 10, patch 30 is column 5 of row 1, at 56.5 and 16.5.
    for (unsigned patch = 0; patch < colours.size(); ++patch)
        frame.patch(colours[patch], corner + patch % size.rows.per_row * size.pitch,
                    corner + patch / size.rows.per_row * size.pitch, size.pitch, size.pitch);

    frameWithFooter(frame, {.left = 55, .top = 10, .right = 25, .bottom = 5});
    // The frame has moved the origin, so the extents are measured again to place this line below
    // all that is drawn.
    frame.text("Aperture size " + std::to_string(int(aperture)) + " mm", 0,
               extentsOf(frame).bottom + InchesToMillimetres(PointsToInches(20)));
}

void paintStrips(CHARTFRAME& frame, const std::vector<KXCOMBOCOLOUR>& colours, const ROWS& rows)
{
    constexpr double left = 11, gap = 1, width = strip_pitch - gap, height = 12;
    for (unsigned row = 0; row < rows.count(); ++row) {
        const double top = row * (height + gap);
        frame.text(getSpectrophotometerLabelForRow(row), 0, top + 3);
        for (unsigned column = 0; column < rows.length(row); ++column) {
            const KXCOMBOCOLOUR& colour = colours[rows.first(row) + column];
            const double x = left + column * strip_pitch;
            // Only a light patch gets a bar in the gap at its left. Column 2 starts at 35, so its
            // patch covers 36 to 47.
            if (isLight(colour)) frame.bar(x, top, gap, height);
            frame.patch(colour, x + gap, top, width, height);
        }
    }
    numberColumns(frame, rows, left + width / 3, -2, strip_pitch);
    frameWithFooter(frame, {.left = 80, .top = 30, .right = 80, .bottom = 30});
}

}  // namespace

// An index other than 1 or 2 gives 2 mm.
double apertureSizeFromUSERGUI(const USERGUI* settings)
{
    if (model.hand_held) return 6;
    const int index = gadgetValue(settings, aperture_id, 0);
    return index == 1 ? 6 : index == 2 ? 8 : 2;
}

// The initialisers use one another, so they rely on the order in which the members are declared.
// With a 6 mm aperture a table's pitch is 10, and a longest row of 255 then allows 25 patches.
TARGETSIZE::TARGETSIZE(std::size_t patches, unsigned wanted_per_row, double aperture)
    : pitch(model.hand_held ? strip_pitch : 4 + aperture),
      rows{unsigned(patches), chartPatchesPerRow(patches, wanted_per_row, unsigned(model.longest_row / pitch), false)},
      target_rows(rows.count()), width(rows.per_row * pitch)
{
    while (target_rows * pitch <= mark_break) ++target_rows;
    // A single row at a pitch of 6 becomes three, 18 mm, as two make only 12. The width is
    // stretched in the same way, but rows keeps the real layout.
    height = target_rows * pitch;
    while (width <= mark_break) width += pitch;
}

std::unique_ptr<KXPAINTER> paint(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
                                 unsigned wanted_per_row, bool one_plane)
{
    const double aperture = apertureSizeFromUSERGUI(settings);
    const TARGETSIZE size(colours.size(), wanted_per_row, aperture);
    const auto frame = CHARTFRAME::create(colours, one_plane);
    if (model.hand_held) paintStrips(*frame, colours, size.rows);
    else paintForTable(*frame, colours, size, aperture);
    return frame->finish();
}

}  // namespace barbieri
