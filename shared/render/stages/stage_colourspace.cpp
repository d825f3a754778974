#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/draw/checkchart.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/store/store.h"
#include "shared/render/colour/colourspace.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <cstring>

namespace {

// From the colours of the document to the printer's planes; alpha goes along. A calibration-check chart of L*a*b*
// colours stands below the page.
class ColourSpaceStage final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        const bool chart = object_->isChartLine(line);
        SCRATCH scratch;
        SCANLINEBUF from = input, to = output;
        if (divides_alpha_ && !chart) {
            from.pixels = scratch.bytes(input.bytes_per_line());
            std::memcpy(from.pixels, input.pixels, input.bytes_per_line());
            scanlinebufUnpremultiplyAlpha(from);
        }
        const bool narrower = !chart && input.width < output.width;
        if (narrower) {
            to.width = input.width;
            to.pixels = scratch.bytes(to.bytes_per_line());
        }
        if (object_->convert(*object_, from, to, line)) return -1;
        if (scanlinebufHaveAlpha(to)) {
            SCANLINEBUF opaque = to;
            opaque.flags = 0;
            if (scanlinebufCopyAlpha(to, chart ? opaque : from)) return -1;
            if (divides_alpha_) {
                to.flags &= ~0x100u;
                scanlinebufPremultiplyAlpha(to);
            }
        }
        if (!narrower) return 0;
        scanlinebufClear(output);
        return scanlinebufCopy(output, to);
    }

    bool open(const RENDEROBJECT& producer, KXJOB& job, PAGESETUP& pagesetup)
    {
        object_ = CreateColourSpaceObject(*this, producer, job, pagesetup);
        if (!object_) return false;
        colourspace = pagesetup.colourspace;
        intent = fromIccIntent(object_->icc_intent);
        colours = PaperprofileToColourList(*paper_profile);
        colour_channels = object_->planes + object_->extra_planes;
        channels = colour_channels + scanlinebufHaveAlpha(input);
        const bool wants_chart = pagesetup.options2 & OPTION2_CALCHECK_CHART && !pagesetup.measuring_file_name.empty();
        if (object_->transform && wants_chart && !addChart(job, pagesetup)) return false;

        output.width = width;
        output.channels = channels;
        output.colourspace = colourspace;
        output.fill = fillcharFromColourspace(colourspace);
        divides_alpha_ = input.flags & SCANLINE_PREMULTIPLIED &&
                         isAdditiveColourspace(producer.colourspace) != isAdditiveColourspace(colourspace);
        return ColourSpaceMakeTables(*object_) == 0;
    }

private:
    bool addChart(KXJOB& job, const PAGESETUP& pagesetup)
    {
        const bool alone = isCalcheckChart(job);
        std::optional<CALCHECKCHART> chart =
            pagesetup.chart_key.isSet() ? KXGetDBFileUsingKey(pagesetup.chart_key) : getDefaultCheckchart();
        if (!chart) {
            KXLOG(LOG_LEVEL_ERROR, "Failed to load requested Calcheck chart");
            return false;
        }
        if (chart->flags & CALCHECK_DEVICE_COLOURS) return true;  // part of the page already
        if (pagesetup.chart_key.isSet()) KXDBFindIdFromKey(pagesetup.chart_key, TYPE_CALCHECKCHART, &chart->name);
        if (!alone && pagesetup.options3 & OPTION3_CHART_JOB_SPOTS &&
            CheckchartAppendSpotsFromKXJOB(*chart, job, pagesetup)) {
            KXLOG(LOG_LEVEL_ERROR, "Failed to update Calcheck chart with job spot colours");
            return false;
        }
        if (!alone) chart->job_id = job.id;
        if (!chart->patches_per_row) chart->patches_per_row = 16;
        CALCHECKCHART printed = *chart;
        if (intent != 3) CheckchartToRelative(printed, pagesetup.output_profile);
        object_->chart = CheckchartInit(printed, pagesetup, job.id, x_resolution, y_resolution);
        if (!object_->chart) {
            KXLOG(LOG_LEVEL_ERROR, "Could not create calibration check object");
            return false;
        }
        const unsigned chart_width = object_->chart->width(), chart_height = object_->chart->height();
        if (alone) height = 0, width = chart_width;
        width = std::max(width, chart_width);
        object_->chart_first_line = height;

        RIPJOBPAGE& page = job.output_pages.emplace_back();
        page.type = PAGE_CALCHECK;
        page.y_position = static_cast<int>(height);
        page.width = chart_width;
        page.height = chart_height;
        page.x_resolution = x_resolution;
        page.y_resolution = y_resolution;
        page.page_number = page_sequence;
        if (pagesetup.measuring_file_name == "printer.so") page.flags |= PAGEFLAG_MEASURED_BY_PRINTER;
        page.calcheck_chart = std::move(*chart);
        height += chart_height;
        return true;
    }

    std::unique_ptr<COLOURSPACEOBJECT> object_;
    bool divides_alpha_ = false;  // premultiplied light and premultiplied ink differ
};

}  // namespace

STAGE_INIT(colourspaceInit)
{
    auto stage = std::make_unique<ColourSpaceStage>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(producer, job, pagesetup) ? std::move(stage) : nullptr;
}
