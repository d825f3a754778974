#include "kxlib/log/log.h"
#include "kxlib/colour/spaces.h"
#include "shared/render/printer_driver.h"
#include "shared/render/stages.h"

namespace {

// Splits CMYK into the printer's inks.
class ColourSeparation final : public PURESTAGE {
public:
    ~ColourSeparation() override
    {
        if (seps_) driver_->OutputDriverColourSepsFree(seps_);
    }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        return seps_ ? driver_->OutputDriverColourSepsConvert(seps_, input.pixels, output.pixels, input.width, nullptr) : scanlinebufCopy(output, input);
    }

    bool open(PAGESETUP& pagesetup)
    {
        if (colourspace != CS_CMYK) {
            KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(colourspace));
            return false;
        }
        driver_ = CreatePrinterDriverObject(pagesetup);
        if (!driver_) return false;
        paper_profile = GetPaperProfileFromOutputDriver(*driver_, pagesetup, false, input.bits);
        if (!paper_profile) return false;
        if (driver_->OutputDriverColourSepsInit) {
            seps_ = driver_->OutputDriverColourSepsInit(CS_CMYK, pagesetup, input.bits, device_spots, paper_profile);
            if (!seps_ || !paper_profile) return false;
        }
        output.channels = channels = colour_channels = static_cast<unsigned>(paper_profile->bands.size());
        return true;
    }

private:
    std::unique_ptr<PRINTERDRIVEROBJECT> driver_;
    ColourSepsInfo* seps_ = nullptr;
};

}   // namespace

STAGE_INIT(colourspaceInit)
{
    auto stage = std::make_unique<ColourSeparation>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(pagesetup) ? std::move(stage) : nullptr;
}
