/*
 * Lays out the calibration chart from the top down: rows of patches with a black mark at either
 * end, then the positioning bar, then the footer. One running y carries the position from row to
 * row and on to the bar, so the bar follows directly below however many rows there are.
 */
#include "libs/libkx_canon/spectro/chart.h"

#include "kxlib/draw/chart.h"
#include "kxlib/system/units.h"

namespace canon {

namespace {

constexpr unsigned most_patches_per_row = 41;  // the sensor travels 482.44 mm
constexpr double row_mark_height = 3.3867;
// Two ends and fourteen columns make 2 * 3.6407 + 14 * 7.1967 = 108.035 mm, which must remain
// equal to POSITIONING_BAR_WIDTH.
constexpr double bar_height = 15.579, bar_end_width = 3.6407, bar_column_width = 7.1967;

// The columns of the positioning bar from left to right. Each is a run of segments from the top down, inked and blank
// by turns, with their heights in 1/300 inch.
// clang-format off
constexpr struct BARCOLUMN {
    bool begins_inked;
    // Unused places are 0. The heights of each column add up to 184, and 184/300 inch is the
    // 15.579 mm of bar_height.
    int heights[6];
} bar_columns[] = {
    // inked  heights
    {false,  {92, 92}},
    {false,  {20, 42, 42, 42, 38}},
    {true,   {26, 42, 42, 42, 32}},
    {false,  {38, 42, 42, 42, 20}},
    {true,   {32, 42, 42, 42, 26}},
    {false,  {14, 42, 42, 42, 42,  2}},
    {true,   {20, 42, 42, 42, 38}},
    {true,   { 2, 42, 42, 42, 42, 14}},
    {true,   {38, 42, 42, 42, 20}},
    {true,   {14, 42, 42, 42, 42,  2}},
    {false,  { 8, 42, 42, 42, 42,  8}},
    {true,   { 8, 42, 42, 42, 42,  8}},
    {false,  { 2, 42, 42, 42, 42, 14}},
    {true,   {92, 92}},
};
// clang-format on

void drawPositioningBar(CHARTFRAME& frame, double x, double top)
{
    frame.bar(x, top, bar_end_width, bar_height);
    x += bar_end_width;
    for (const BARCOLUMN& column : bar_columns) {
        double y = top;
        bool inked = column.begins_inked;
        for (const int units : column.heights) {
            const double height = InchesToMillimetres(units / 300.0);
            if (inked && units > 0) frame.bar(x, y, bar_column_width, height);
            y += height;
            inked = !inked;
        }
        x += bar_column_width;
    }
    frame.bar(x, top, bar_end_width, bar_height);
}

}  // namespace

std::unique_ptr<KXPAINTER> canonGetComboColourChart(std::string_view footer, const std::vector<KXCOMBOCOLOUR>& colours,
                                                    unsigned patches_per_row, bool one_plane)
{
    const auto frame = CHARTFRAME::create(colours, one_plane);
    if (!frame) return nullptr;
    const unsigned columns = chartPatchesPerRow(colours.size(), patches_per_row, most_patches_per_row, false);
    const double first_patch = CHART_LEFT + ROW_MARK_WIDTH;

    double y = CHART_TOP;
    for (std::size_t first = 0; first < colours.size(); first += columns, y += PATCH_HEIGHT) {
        for (const double x : {CHART_LEFT, first_patch + columns * PATCH_WIDTH})
            frame->bar(x, y + (PATCH_HEIGHT - row_mark_height) / 2, ROW_MARK_WIDTH, row_mark_height);
        // The last row may be short; its right mark still stands at the full width.
        for (unsigned column = 0; column < columns && first + column < colours.size(); ++column)
            frame->patch(colours[first + column], first_patch + column * PATCH_WIDTH, y, PATCH_WIDTH, PATCH_HEIGHT);
    }
    // With 16 patches per row the indent is (185.6 + 11.56 - 108.035) / 2 = 44.56 mm.
    drawPositioningBar(*frame, CHART_LEFT + positioningBarIndent(columns), y);
    frame->footer(footer, CHART_LEFT);
    return frame->finish();
}

}  // namespace canon
