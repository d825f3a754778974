#include "kxlib/colour/lut.h"
#include "shared/render/colour/colourspace.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/stages/stages.h"

namespace {

// In screen printing a page is one plate. It keeps its colour and gets the tone curve that the separation tables hold
// for black.
class ScreenprintColour final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        applyLUT(input.pixels, output.pixels, input.width, curve_, input.bits);
        return scanlinebufHaveAlpha(output) ? scanlinebufCopyAlpha(output, input) : 0;
    }

    bool open(const KXJOB& job, PAGESETUP& pagesetup)
    {
        if (!isSingleSeparation(*this)) return false;
        object_ = CreateDefaultColourSpaceObject(*this, job, pagesetup, input.bits);
        if (!object_) return false;
        const std::vector<PAPERPROFILEBAND>& channels = object_->colourspace_paper_profile.bands;
        for (std::size_t i = 0; i < channels.size(); ++i)
            if (!i || channels[i].band_type == BAND_BLACK) curve_ = object_->channel_luts[i];
        return true;
    }

private:
    std::unique_ptr<COLOURSPACEOBJECT> object_;
    const void* curve_ = nullptr;  // null: the plate stays as it is
};

}  // namespace

STAGE_INIT(colourspaceScreenprintInit)
{
    auto stage = std::make_unique<ScreenprintColour>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(job, pagesetup) ? std::move(stage) : nullptr;
}
