/*
 * Lays out a colour chart for the printer's own instrument: chartForPagesetup draws it, and
 * CHARTLAYOUT describes the same drawing to the library in records for the document, the
 * measurement and the drying. Both use the same constants and topOfChart; if they disagreed, the
 * instrument would look in the wrong place. The drawing is in millimetres, the pages are in pixels
 * of their own resolutions, and the records in hundredths of a millimetre. Space skipped at the
 * sheet's head is added to the records, not to the drawing.
 */
#include "libs/libkx_epson/chart_layout.h"

#include "kxlib/draw/chart.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/system/units.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>
#include <cmath>

namespace epson {
namespace {

// All of these are millimetres.
constexpr double PAGE_MARGIN = 3;                     // from the sheet's edges to the page
constexpr double BORDER_X = 2.54, BORDER_Y = 5.08;    // from the chart page's corner to the origin of the drawing
// With these the patches begin at 15.2 + 22.5 + 4 = 41.7 mm; 16 columns end at 169.7, the second
// bar at 173.7 and the paper patch at 196.2.
constexpr double LEFT_MARGIN = 15.2, LEAD_IN = 22.5;  // the instrument starts at the margin
constexpr double BAR_WIDTH = 4, PATCH_WIDTH = 8, PATCH_HEIGHT = 15, PAPER_PATCH_WIDTH = 22.5;
constexpr double LABEL_WIDTH = 130, LABEL_LENGTH = 40, LABEL_GAP = 2;
constexpr double SKIPPED_HEAD = 150;

// The empty space above a chart that `job` prints; null stands for no job. A chart below a page follows it closely; one
// that is printed alone keeps away from the sheet's head.
double topOfChart(const KXJOB* job)
{
    constexpr double below_page = 5, alone = 40;
    return job && !isCalcheckChart(*job) ? below_page : alone;
}

// The library's unit is 1/100 mm, rounded down. A length that is whole but for a rounding error stays whole.
int hundredths(double millimetres) { return static_cast<int>(millimetres * 100 + 1e-6); }

double millimetres(double pixels, double resolution) { return InchesToMillimetres(pixels / resolution); }
long pixels(double millimetres, double resolution)
{
    return std::lround(MillimetresToInches(millimetres) * resolution);
}

// The first 32 bytes, without half a character at their end.
std::string shortName(const std::string& name)
{
    // For a short name, name[length] is the terminating zero, which is no continuation byte, so
    // the name stays whole. If a two-byte character takes the 32nd and 33rd bytes, the cut moves
    // back to 31.
    std::size_t length = std::min<std::size_t>(name.size(), 32);
    while (length > 0 && (name[length] & 0xc0) == 0x80) --length;
    return name.substr(0, length);
}

}  // namespace

std::unique_ptr<KXPAINTER> chartForPagesetup(const std::vector<KXCOMBOCOLOUR>& colours, const PAGESETUP*,
                                             unsigned patches_per_row, SPECTROREADMODE, bool one_plane, unsigned job_id)
{
    const std::unique_ptr<CHARTFRAME> frame = CHARTFRAME::create(colours, one_plane);
    if (!frame) return nullptr;
    // The last row may be partly filled: 100 colours in 16 columns take (100 + 15) / 16 = 7 rows.
    const std::size_t columns = patches_per_row ? patches_per_row : 16, rows = (colours.size() + columns - 1) / columns;
    const double top = topOfChart(job_id != 0 ? KXJobFindByJobIDReadonly(job_id).get() : nullptr);
    const double left = LEFT_MARGIN + LEAD_IN + BAR_WIDTH, right = left + columns * PATCH_WIDTH;

    // A chart page holds only the extents of what is drawn, so a point marks the corner that the instrument counts
    // from.
    frame->paper(-BORDER_X, -BORDER_Y, 0, 0);
    frame->bar(left - BAR_WIDTH, top, BAR_WIDTH, rows * PATCH_HEIGHT);
    frame->bar(right, top, BAR_WIDTH, rows * PATCH_HEIGHT);
    frame->paper(right + BAR_WIDTH, top, PAPER_PATCH_WIDTH, PATCH_HEIGHT);
    for (std::size_t i = 0; i < colours.size(); ++i) {
        const std::size_t column = i % columns, row = i / columns;
        frame->patch(colours[i], left + column * PATCH_WIDTH, top + row * PATCH_HEIGHT, PATCH_WIDTH, PATCH_HEIGHT);
    }
    frame->footer(INSTRUMENT_NAME, LEFT_MARGIN);
    return frame->finish();
}

CHARTLAYOUT::CHARTLAYOUT(const SPECTROPROOFER& printer, const MEASURINGOPTIONS& options, const KXJOB& job,
                         const CHARTPAGES& pages)
    : printer_(printer), job_(job), chart_(pages.chart), print_(pages.print)
{
    if (!job.media || !job.media->driver_custom_data) return;
    const auto option = [&](unsigned id, int missing = 0) {
        const USERGUIGADGET* const gadget = id ? KXUserGuiFindGadget(id, &*job.media->driver_custom_data) : nullptr;
        return gadget ? gadget->value : missing;
    };
    label_ = option(options.label, printer.label_by_default) && takesInlineLabel(job);
    // A choice of 0, which is also the answer for a printer without this option, leaves
    // `illumination_` as it was initialised.
    if (const int choice = option(options.illumination); choice > 0)
        illumination_ = choice == 2 ? SPECTRO_M2 : SPECTRO_M1;
    drying_time_ = option(options.drying_time);
    const bool calibration = job.flags & (JOB_ICC_TARGET | JOB_KEEP_COLOUR_ADJUSTMENT) || isCalcheckChart(job);
    if (option(options.skip_always) || (calibration && option(options.skip_charts))) skipped_ = SKIPPED_HEAD;
}

ACCELDOCUMENT CHARTLAYOUT::document(int handle) const
{
    ACCELDOCUMENT record{.one = 1, .document = handle, .one2 = 1, .c255 = 255, .c60 = 60, .one3 = 1, .one4 = 1};
    record.xdpi = static_cast<int>(print_.x_resolution);
    record.ydpi = static_cast<int>(print_.y_resolution);
    const int margins = hundredths(printer_.margins);
    record.width = record.width2 = hundredths(millimetres(print_.width, print_.x_resolution)) + margins;
    record.length = record.length2 = hundredths(skipped_ + millimetres(print_.height, print_.y_resolution)) + margins;
    // A label below the chart needs more paper: its 40 mm add 4000. `length2` follows only for
    // printers with `label_lengthens_page`.
    if (label_ && !labelFitsBeside()) record.length += hundredths(LABEL_LENGTH);
    if (printer_.label_lengthens_page) record.length2 = record.length;
    // copy() writes no terminating zero and stops at the field's size, so the length it returns
    // has to go along.
    record.jobNameLength = shortName(job_.name).copy(record.jobName, sizeof record.jobName);
    record.applicationLength = std::string_view("orvane").copy(record.application, sizeof record.application);
    record.label = record.label2 = label_;
    return record;
}

std::unique_ptr<ACCELMEASUREMENT> CHARTLAYOUT::measurement() const
{
    auto record = std::make_unique<ACCELMEASUREMENT>();
    std::ranges::fill(record->ones, 1);
    std::ranges::fill(record->ones2, 1);
    record->one = 1;
    record->two = 2;
    record->perRow = static_cast<int>(chart_.calcheck_chart->patches_per_row);
    record->rows = rows();
    record->patchWidth = hundredths(PATCH_WIDTH);
    record->patchHeight = hundredths(PATCH_HEIGHT);
    // A chart page at x = 0 gives 3 + 2.54 + 15.2 = 20.74 mm, thus 2074. LEAD_IN is left out, as
    // the instrument starts before the first bar.
    record->firstX =
        hundredths(PAGE_MARGIN + millimetres(chart_.x_position, chart_.x_resolution) + BORDER_X + LEFT_MARGIN);
    record->firstY = firstRowMiddle();
    record->m0 = illumination_ == SPECTRO_M0;
    record->m2 = illumination_ == SPECTRO_M2;
    return record;
}

std::vector<ACCELSEGMENT> CHARTLAYOUT::dryingSegments() const
{
    constexpr int length = 5000, usual_seconds = 150;
    // The chart is split into stretches of 50 mm that share the drying time. Seven rows of 15 mm
    // are 10500, so 3 stretches get 50 of the usual 150 seconds each; a very short time still
    // gives 1 second. The chart needs at least one patch, since `count` is a divisor.
    const int count = (rows() * hundredths(PATCH_HEIGHT) + length - 1) / length;
    const int seconds = std::max((drying_time_ > 0 ? drying_time_ : usual_seconds) / count, 1);
    std::vector<ACCELSEGMENT> segments;
    for (int i = 0, y = firstRowMiddle(); i < count; ++i, y += length)
        segments.push_back({.one = 1, .one2 = 1, .dryingSeconds = seconds, .c70 = 70, .y = y});
    return segments;
}

LABELPLACE CHARTLAYOUT::labelPlace(unsigned label_height) const
{
    const double x_dpi = chart_.x_resolution, y_dpi = chart_.y_resolution;
    const bool beside = labelFitsBeside();
    const long x =
        chart_.x_position + (beside ? chart_.width + pixels(LABEL_GAP, x_dpi) : pixels(BORDER_X + LEFT_MARGIN, x_dpi));
    const double top = skipped_ + millimetres(chart_.y_position, y_dpi) + LABEL_GAP +
                       (beside ? BORDER_Y : millimetres(chart_.height, y_dpi));

    // The sheet is cut behind the label's page, which therefore reaches beyond all that was printed.
    const long printed =
        std::max(long{chart_.y_position} + chart_.height + pixels(skipped_ + LABEL_GAP, y_dpi),
                 long{print_.y_position} + print_.height + pixels(skipped_ + printer_.margins, print_.y_resolution));
    const long end = pixels(top, y_dpi) + label_height;
    return {.x = static_cast<unsigned>(std::max(x, 0L)),
            .top = hundredths(top),
            .blank_lines = static_cast<unsigned>(printed > end ? printed - end + 1 : 0)};
}

int CHARTLAYOUT::rows() const
{
    const CALCHECKCHART& chart = *chart_.calcheck_chart;
    return static_cast<int>((chart.patches.size() + chart.patches_per_row - 1) / chart.patches_per_row);
}

int CHARTLAYOUT::firstRowMiddle() const
{
    // For a chart printed alone on a page at y = 0 this gives 3 + 5.08 + 40 + 7.5 = 55.58 mm, thus
    // 5558, or 20558 with the head skipped.
    const double chart_page = PAGE_MARGIN + skipped_ + millimetres(chart_.y_position, chart_.y_resolution);
    return hundredths(chart_page + BORDER_Y + topOfChart(&job_) + PATCH_HEIGHT / 2);
}

// document() and labelPlace() both ask this, so the length allows for a label below the chart just
// when it is placed there. A chart that ends at 200 mm needs a print at least 332 mm wide.
bool CHARTLAYOUT::labelFitsBeside() const
{
    const double right = millimetres(double(chart_.x_position) + chart_.width, chart_.x_resolution);
    return right + LABEL_GAP + LABEL_WIDTH <= millimetres(print_.width, print_.x_resolution);
}

}  // namespace epson
