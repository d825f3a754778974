/*
 * Converts scanlines from the document's colours to the printer's planes as one stage of the
 * render pipeline. The init function copies the producer's parameters and calls open, which
 * creates the conversion object, describes the output and makes the tables. ReadScanline then uses
 * that object for each line and carries alpha across.
 */
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/raster/scratch.h"
#include "shared/render/colourspace.h"
#include "shared/render/stages.h"

#include <cstring>

namespace {

// From the colours of the document to the printer's planes; alpha goes along. A calibration-check chart of L*a*b* colours stands below the page.
class ColourSpaceStage final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) const override
    {
        const bool chart = object_->isChartLine(line);
        SCRATCH scratch;
        SCANLINEBUF from = input, to = output;
        if (divides_alpha_ && !chart) {
            // The division by alpha works in place, so it is done on a copy and the caller's input
            // stays as it was.
            from.pixels = scratch.bytes(input.bytes_per_line());
            std::memcpy(from.pixels, input.pixels, input.bytes_per_line());
            scanlinebufUnpremultiplyAlpha(from);
        }
        const bool narrower = !chart && input.width < output.width;
        if (narrower) {
            to.width = input.width;
            // Converted at the page's own width first; the output is then cleared and the line
            // copied in, which leaves the rest blank.
            to.pixels = scratch.bytes(to.bytes_per_line());
        }
        if (object_->convert(*object_, from, to, line)) return -1;
        if (scanlinebufHaveAlpha(to)) {
            SCANLINEBUF opaque = to;
            opaque.flags = 0;
            // A chart line has no alpha in the input, so its source is the converted line itself
            // with its flags cleared.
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
        // Alpha counts as one more channel: 4 planes, 2 extra ones and alpha make 7.
        channels = colour_channels + scanlinebufHaveAlpha(input);

        output.width = width;
        output.channels = channels;
        output.colourspace = colourspace;
        output.fill = fillcharFromColourspace(colourspace);
        // White at half alpha is stored as about 128 in premultiplied light. Converted like that
        // it would pass for grey and get ink, so alpha is divided out first and multiplied in
        // afterwards.
        divides_alpha_ = input.flags & 0x100 && isAdditiveColourspace(producer.colourspace) != isAdditiveColourspace(colourspace);
        return ColourSpaceMakeTables(*object_) == 0;
    }

private:
    std::unique_ptr<COLOURSPACEOBJECT> object_;
    bool divides_alpha_ = false;         // premultiplied light and premultiplied ink differ
};

}   // namespace

STAGE_INIT(colourspaceInit)
{
    auto stage = std::make_unique<ColourSpaceStage>();
    // Has to come before open, which works from the stage's own input, width and paper profile.
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(producer, job, pagesetup) ? std::move(stage) : nullptr;
}
