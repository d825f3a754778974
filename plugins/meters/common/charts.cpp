/*
 * Lays charts out in rows, draws what surrounds the patches and runs the reading of a chart row by
 * row. The same ROWS arithmetic places a patch on paper and finds it again in a scan, so printing
 * and reading must arrive at the same patches per row. Callers work in millimetres, while the
 * painter takes and returns inches, so lengths are converted at each call to it. Reading leaves
 * the scan itself to a function from the instrument, whose outcome decides whether a row is
 * reported, repeated or ends the read.
 */
#include "plugins/meters/common/charts.h"

#include "kxlib/colour/measure.h"
#include "plugins/meters/common/waits.h"

namespace meters {

constexpr int shortest_row = 2;
constexpr char row_too_short[] = "Could not achieve the minimum of %d patches per line";

std::optional<ROWS> rowsToPaint(std::size_t patches, unsigned wanted_per_row, unsigned maximum)
{
    // One patch can't fill a row of two, so the minimum is asked for only above two patches. A
    // result of 0 means that no row length will do.
    const unsigned per_row = chartPatchesPerRow(patches, wanted_per_row, maximum, patches > shortest_row);
    if (per_row) return ROWS{unsigned(patches), per_row};
    METER_LOG(row_too_short, shortest_row);
    return std::nullopt;
}

std::optional<ROWS> rowsToRead(const CHARTREQUEST& chart, unsigned maximum, const MESSAGES& messages)
{
    if (chart.patches == 0) return std::nullopt;
    const unsigned per_row = chartPatchesPerRow(chart.patches, chart.wanted_per_row, maximum, true);
    // The first complaint that applies is the only one sent. Skipping 10 of 10 patches leaves
    // nothing to measure, while skipping 9 is accepted.
    if (chart.patches < shortest_row)
        messages.error("Strip reader mode cannot be used for charts with less than %d patches", shortest_row);
    else if (chart.skip >= chart.patches) messages.error("No patches given to measure");
    else if (!per_row) messages.error(row_too_short, shortest_row);
    else return ROWS{chart.patches, per_row};
    return std::nullopt;
}

double differenceToNext(const std::vector<KXCOMBOCOLOUR>& colours, const ROWS& rows, unsigned patch)
{
    const auto lab = [&](unsigned index) { return std::array{colours[index].L, colours[index].a, colours[index].b}; };
    const unsigned next = patch + 1;
    // With 10 patches in rows of 4, patches 3 and 7 end full rows and patch 9 ends the chart. The
    // test for the last patch also keeps lab(next) inside the vector.
    const bool ends_row = next == rows.patches || next % rows.per_row == 0;
    const std::array<double, 3> neighbour = ends_row ? std::array{100.0, 0.0, 0.0} : lab(next);
    return KXCMS_ColourDiff_DeltaE(lab(patch).data(), neighbour.data());
}

void numberColumns(CHARTFRAME& frame, const ROWS& rows, double x, double y, double pitch)
{
    // Row 0 is never shorter than another row, so its length covers every column.
    for (unsigned column = 0; column < rows.length(0); ++column) {
        char number[16];
        std::snprintf(number, sizeof number, "%2u", column + 1);
        frame.text(number, x + column * pitch, y);
    }
}

void drawCropMarks(CHARTFRAME& frame, double margin_x, double margin_y)
{
    frame.painter().drawInnerCropmarks(frame.black(), MillimetresToInches(10), MillimetresToInches(3),
                                       MillimetresToInches(margin_x), MillimetresToInches(margin_y), hairline);
}

EDGES extentsOf(CHARTFRAME& frame)
{
    double left, top, right, bottom;
    frame.painter().calculatePageExtents(left, top, right, bottom);
    return {InchesToMillimetres(left), InchesToMillimetres(top), InchesToMillimetres(right),
            InchesToMillimetres(bottom)};
}

void frameWithFooter(CHARTFRAME& frame, const EDGES& margins)
{
    // The extents are taken before the rectangle is drawn, so call this once the chart is
    // complete. Coordinates used afterwards count from the frame's corner.
    const EDGES drawn = extentsOf(frame);
    const double left = drawn.left - margins.left;
    const double top = drawn.top - margins.top;
    frame.painter().drawRectangle(frame.black(), MillimetresToInches(left), MillimetresToInches(top),
                                  MillimetresToInches(drawn.right + margins.right - left),
                                  MillimetresToInches(drawn.bottom + margins.bottom - top), hairline);
    frame.painter().translateOriginToXY(0, 0);
    frame.footer(description.name, 0);
}

// The answer AGAIN makes readStrips scan the same row once more.
STRIP stripOfWrongLength(const MESSAGES& messages, unsigned expected, int got)
{
    messages.error("Bad measurement, expected %u measurements but got %d", expected, got);
    return {STRIP::AGAIN};
}

void promptForStrip(const MESSAGES& messages, unsigned row)
{
    messages.inform("Ready for strip %s", getSpectrophotometerLabelForRow(row).c_str());
}

// With 5 per row and 7 to skip, reading starts at row 1, whose first two patches are scanned but
// not reported. There is no limit to the attempts at a row; only success, failure or cancelling
// ends them.
int readStrips(const READ& read, const ROWS& rows, unsigned skip, const std::function<STRIP(unsigned row)>& scan)
{
    for (unsigned row = skip / rows.per_row; row < rows.count();) {
        if (read.cancel) return read.messages.cancelled();
        const STRIP strip = scan(row);
        switch (strip.outcome) {
        case STRIP::CANCELLED: return read.messages.cancelled();
        case STRIP::FAILED: return -1;
        case STRIP::AGAIN: pause(1s, &read.cancel); break;
        case STRIP::SCANNED:
            // The number of patches isn't compared with the row's length here, so a scan has to
            // check it before it answers SCANNED.
            for (unsigned column = 0; column < strip.patches.size(); ++column)
                if (rows.first(row) + column >= skip) read.report(strip.patches[column]);
            ++row;
        }
    }
    return 0;
}

}  // namespace meters
