#include "libs/libkx_hplfp/chart.h"

#include "kxlib/draw/chart.h"
#include "kxlib/system/units.h"

namespace hplfp {
namespace {

// All lengths are millimetres.
constexpr double left_margin = 7.5, top_margin = 7.5;
constexpr double border_x = 2.54, border_y = 5.08;  // round what is drawn
constexpr double patch_width = 15, patch_height = 15;
constexpr double mark_height = 0.75 * patch_height;
constexpr double stroke_width = 1.5;
constexpr double stroke_slant = mark_height / 8;  // to either side of its middle
constexpr double stroke_pitch = stroke_slant + 1.5 * stroke_width;
constexpr double mark_width = 3 * stroke_pitch + stroke_width;

// A mark is two slanted strokes between two upright ones.
void drawSpectroRegomark(CHARTFRAME& frame, double x, double row_top)
{
    const double top = row_top + (patch_height - mark_height) / 2;
    for (const double slant : {0.0, stroke_slant, stroke_slant, 0.0}) {
        frame.painter().drawLine(frame.black(), MillimetresToInches(x - slant), MillimetresToInches(top),
                                 MillimetresToInches(x + slant), MillimetresToInches(top + mark_height),
                                 MillimetresToInches(stroke_width));
        x += stroke_pitch;
    }
}

// The SDK counts in English Metric Units.
std::string emu(double inches) { return std::to_string(static_cast<long long>(inches * 914400 + 0.5)); }

}  // namespace

std::unique_ptr<KXPAINTER> getcombochart(const std::vector<KXCOMBOCOLOUR>& colours, unsigned patches_per_row,
                                         bool one_plane, const std::string& instrument)
{
    const auto frame = CHARTFRAME::create(colours, one_plane);
    if (!frame) return nullptr;
    const std::size_t columns = patches_per_row ? patches_per_row : 16;
    const double row_end = left_margin + (columns + 2) * patch_width;  // each mark has a cell of its own
    // A chart page holds only the extents of what is drawn, so a point marks the corner that the printer counts from.
    frame->paper(-border_x, -border_y, 0, 0);
    for (std::size_t i = 0; i < colours.size(); ++i) {
        const std::size_t column = i % columns;
        const double y = top_margin + (i / columns) * patch_height;
        if (column == 0) {
            drawSpectroRegomark(*frame, left_margin, y);
            drawSpectroRegomark(*frame, row_end - mark_width, y);
        }
        frame->patch(colours[i], left_margin + (column + 1) * patch_width, y, patch_width, patch_height);
    }
    frame->footer(instrument, left_margin);
    return frame->finish();
}

std::string spectroXML(const RIPJOBPAGE& page)
{
    const double x =
        MillimetresToInches(border_x + left_margin + 1.5 * patch_width) + page.x_position / page.x_resolution;
    const double y =
        MillimetresToInches(border_y + top_margin + 0.5 * patch_height) + page.y_position / page.y_resolution;
    const std::string across = emu(MillimetresToInches(patch_width)), down = emu(MillimetresToInches(patch_height));
    return "<ScanLayout>\n   <FirstPatch x=\"" + emu(x) + "\" y=\"" + emu(y) + "\"/>\n   <Delta x=\"" + across +
           "\" y=\"" + down + "\"/>\n   <Spacing x=\"" + across + "\"/>\n</ScanLayout>";
}

}  // namespace hplfp
