/*
 * Converts the lines of a page from the producer's colour space to that of the printer, and can
 * put a calibration chart below the page. open() builds the conversion object, takes the stage's
 * description from it, adds the chart where the set-up asks for one and makes the conversion
 * tables last. ReadScanline() then decides by line number whether a line comes from the page, from
 * a chart that the conversion object draws, or from a chart in device colours that has a reader of
 * its own. It is const: what changes from line to line is in locals and scratch memory.
 */
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/draw/checkchart.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/store/store.h"
#include "shared/render/colour/check_chart.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <cstring>

namespace {

// From the colours of the document to the printer's planes; alpha goes along. A calibration-check chart stands below
// the page.
class ColourSpaceStage final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        const bool device_chart = device_chart_ && line >= device_chart_first_;
        const bool chart = device_chart || object_->isChartLine(line);
        SCRATCH scratch;
        SCANLINEBUF from = input, to = output;
        // The input belongs to the stage before and is const, so the division is done on a copy.
        if (divides_alpha_ && !chart) {
            from.pixels = scratch.bytes(input.bytes_per_line());
            std::memcpy(from.pixels, input.pixels, input.bytes_per_line());
            scanlinebufUnpremultiplyAlpha(from);
        }
        // Where the chart is wider than the page, a page line is converted at its own width in
        // scratch memory and copied into the wider output at the end. The same goes for a device
        // chart narrower than the page.
        const unsigned width = device_chart ? device_chart_->width() : chart ? output.width : input.width;
        const bool narrower = width < output.width;
        if (narrower) {
            to.width = width;
            to.pixels = scratch.bytes(to.bytes_per_line());
        }
        if (device_chart) {
            if (device_chart_->readLine(to, line - device_chart_first_)) return -1;
        } else if (object_->convert(*object_, from, to, line)) {
            return -1;
        } else if (scanlinebufHaveAlpha(to)) {
            // A chart line has no alpha in the input to take. Its source is the line itself with
            // the alpha flag off, over the same pixels.
            SCANLINEBUF opaque = to;
            opaque.flags = 0;
            if (scanlinebufCopyAlpha(to, chart ? opaque : from)) return -1;
            if (divides_alpha_) {
                to.flags &= ~0x100u;
                scanlinebufPremultiplyAlpha(to);
            }
        }
        if (!narrower) return 0;
        // Cleared first, so that nothing stale remains to the right of the narrower line.
        scanlinebufClear(output);
        return scanlinebufCopy(output, to);
    }

    bool open(const RENDEROBJECT& producer, KXJOB& job, PAGESETUP& pagesetup)
    {
        const PAGESETUP chart_setup = pagesetup;  // without what the document's profile changes
        object_ = createColoursOf(*this, producer, job, pagesetup);
        if (!object_) return false;
        icc_profile.reset();
        device_spots.clear();
        colourspace = pagesetup.colourspace;
        intent = fromIccIntent(object_->icc_intent);
        colours = PaperprofileToColourList(*paper_profile);
        colour_channels = object_->planes + object_->extra_planes;
        // Alpha counts as a channel but not as a colour: 4 planes, 2 extra planes and alpha give 6
        // colour channels and 7 channels.
        channels = colour_channels + scanlinebufHaveAlpha(input);
        if (pagesetup.options2 & OPTION2_CALCHECK_CHART && !addChart(job, pagesetup, chart_setup)) return false;

        // Set after addChart(), which may have widened the page.
        output.width = width;
        output.channels = channels;
        output.colourspace = colourspace;
        output.fill = fillcharFromColourspace(colourspace);
        // Half-transparent white, 255 at alpha 128, is stored as 128 in premultiplied light and
        // would be converted as a grey. Divided by its alpha first, it is converted as white.
        divides_alpha_ = input.flags & SCANLINE_PREMULTIPLIED &&
                         isAdditiveColourspace(producer.colourspace) != isAdditiveColourspace(colourspace);
        return ColourSpaceMakeTables(*object_) == 0;
    }

private:
    // False refuses the whole page. A chart that is merely left out gives true, unless the job
    // consists of nothing else.
    bool addChart(KXJOB& job, const PAGESETUP& pagesetup, const PAGESETUP& chart_setup)
    {
        const bool alone = isCalcheckChart(job);
        // A page is printed without its chart, but of a job that is the chart nothing would be left.
        const auto leaveOut = [&](const char* why) {
            KXLOG(alone ? LOG_LEVEL_ERROR : LOG_LEVEL_WARNING, "The calibration chart of job %s isn't printed: %s",
                  job.name.c_str(), why);
            return !alone;
        };
        if (pagesetup.measuring_file_name.empty()) return leaveOut("measuring_file_name names no instrument");
        if (pagesetup.chart_key.isSet() && !KXGetDBFileUsingKey(pagesetup.chart_key))
            return leaveOut("chart_key names one that has been removed");
        std::optional<CALCHECKCHART> chart = chartOf(job, pagesetup);
        if (!chart) return false;
        const bool of_inks = chart->flags & CALCHECK_DEVICE_COLOURS;
        if (of_inks && alone) return true;  // it is the page
        if (!of_inks && !object_->transform) return leaveOut("its colours are L*a*b*, and the job's aren't converted");
        constexpr const char* no_layout = "measuring_file_name names no instrument that can lay it out";
        CHARTPLACE place;
        if (of_inks) {
            // The lines of this chart bypass convert(), so it is opened with the page set-up as it
            // was before the document's profile.
            device_chart_ = DEVICECHART::open(*this, job, chart_setup);
            if (!device_chart_) return leaveOut(no_layout);
            place = {height, device_chart_->width(), device_chart_->height()};
        } else {
            // The patches are adjusted in a copy, because listChart() below records the chart as
            // it was given.
            CALCHECKCHART printed = *chart;
            if (intent != 3) coloursToRelative(printed.patches, pagesetup.output_profile);
            object_->chart = CheckchartInit(printed, pagesetup, job.id, x_resolution, y_resolution);
            if (!object_->chart) return leaveOut(no_layout);
            if (alone) width = height = 0;
            place = {height, object_->chart->width(), object_->chart->height()};
            object_->chart_first_line = height;
        }
        device_chart_first_ = place.y;
        width = std::max(width, place.width);
        height += place.height;
        listChart(job, pagesetup, *this, std::move(*chart), place);
        return true;
    }

    std::unique_ptr<COLOURSPACEOBJECT> object_;
    std::unique_ptr<DEVICECHART> device_chart_;
    unsigned device_chart_first_ = 0;  // line
    bool divides_alpha_ = false;       // premultiplied light and premultiplied ink differ
};

}  // namespace

STAGE_INIT(colourspaceInit)
{
    auto stage = std::make_unique<ColourSpaceStage>();
    // Has to come before open(), which reads the input format and the page size from the stage.
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(producer, job, pagesetup) ? std::move(stage) : nullptr;
}
