/*
 * Puts the single plate of a page through one tone curve. open runs first: it turns a grey page
 * into a black plate, refuses a page that isn't a single separation and picks the curve.
 * ReadScanline then only reads those choices and works in scratch memory of its own.
 */
#include "kxlib/colour/lut.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "shared/render/colour/colourspace.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/stages/stages.h"

namespace {

// In screen printing a page is one plate. It keeps its colour and gets the tone curve that the separation tables hold
// for black. A grey picture is the film of its black ink.
class ScreenprintColour final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        SCRATCH scratch;
        const std::uint8_t* film = input.pixels;
        if (is_light_) {
            // Alpha is laid on white first, then the light is turned into ink: a transparent pixel
            // becomes 255 and so 0, no ink.
            SCANLINEBUF paper = input;
            paper.channels = 1;
            paper.flags = 0;
            paper.fill = 255;
            paper.pixels = scratch.bytes(paper.bytes_per_line());
            scanlinebufClear(paper);
            if (scanlinebufHaveAlpha(input) ? scanlinebufCompose(paper, input) : scanlinebufCopy(paper, input))
                return -1;
            bufNegative(paper.pixels, paper.pixels, paper.bytes_per_line());
            film = paper.pixels;
        }
        applyLUT(film, output.pixels, input.width, curve_, input.bits);
        return scanlinebufHaveAlpha(output) ? scanlinebufCopyAlpha(output, input) : 0;
    }

    bool open(const KXJOB& job, PAGESETUP& pagesetup)
    {
        // Noted before the colourspace changes, which in turn must come before the test for a
        // single separation.
        is_light_ = colourspace == CS_GREY;
        if (is_light_) {
            colourspace = output.colourspace = CS_BLACK;
            output.fill = 0;
        }
        if (!isSingleSeparation(*this)) return false;
        object_ = CreateDefaultColourSpaceObject(*this, job, pagesetup, input.bits);
        if (!object_) return false;
        const std::vector<PAPERPROFILEBAND>& channels = object_->colourspace_paper_profile.bands;
        // Band 0 is the fallback and a later black band replaces it: cyan, magenta, yellow, black
        // takes curve 3.
        for (std::size_t i = 0; i < channels.size(); ++i)
            if (!i || channels[i].band_type == BAND_BLACK) curve_ = object_->channel_luts[i];
        return true;
    }

private:
    // Held as long as the stage, because curve_ is borrowed from it.
    std::unique_ptr<COLOURSPACEOBJECT> object_;
    bool is_light_ = false;
    const void* curve_ = nullptr;  // null: the plate stays as it is
};

}  // namespace

STAGE_INIT(colourspaceScreenprintInit)
{
    auto stage = std::make_unique<ScreenprintColour>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(job, pagesetup) ? std::move(stage) : nullptr;
}
