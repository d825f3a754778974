/*
 * Spreads a single film over the output planes: the chosen planes get a copy of it or its
 * negative, the others the fill value. open must succeed before lines are read, for it checks the
 * page, decides in printed_ which planes carry the film and sets up the output to match. A driver
 * that takes dots goes through chooseDots, where planes follow the bits of the paper profile's
 * bands; others go through chooseChannels, with a plane for each colour of the setup.
 */
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/screening.h"
#include "kxlib/raster/scratch.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <cstring>

namespace {

// The film of a screen: prints the page's one separation with the chosen inks.
class ScreenPrint final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        const std::size_t bytes = output.bytes_per_plane_line();
        const unsigned colours = scanlinebufColours(input);
        SCRATCH scratch;
        const std::uint8_t* film = input.pixels;
        if (dots_ && colours > 1) {  // a dot of any size
            // The planes are joined with OR, so a dot in one of them is enough: 1010 and 0100 give
            // 1110. The input is const, hence the copy; scratch stands outside this block because
            // film still points into it further down.
            std::uint8_t* const any = scratch.bytes(bytes);
            std::memcpy(any, film, bytes);
            for (unsigned plane = 1; plane < colours; ++plane) {
                const std::uint8_t* const more = input.plane(plane);
                for (std::size_t x = 0; x < bytes; ++x) any[x] |= more[x];
            }
            film = any;
        }
        for (unsigned plane = 0; plane < output.channels; ++plane) {
            std::uint8_t* const to = output.plane(plane);
            if (!printed_[plane]) std::memset(to, output.fill, bytes);
            else if (inverts_) bufNegative(film, to, bytes);
            else std::memcpy(to, film, bytes);
        }
        return 0;
    }

    bool open(PAGESETUP& pagesetup)
    {
        // Has to look at the page before its colourspace is overwritten below.
        if (!isSingleSeparation(*this)) return false;
        const OUTPUTDRIVERINFO* const info = GetOutputDriverInfoByPagesetup(pagesetup);
        dots_ = info && info->flags & OUTPUTDRIVER_SCREENED;
        const unsigned mask = pagesetup.screenprint_mask;
        if (dots_ ? !chooseDots(pagesetup, mask) : !chooseChannels(pagesetup, mask)) return false;
        if (printed_.empty()) return fails("Job contains no data, it has 0 plates");
        // Happens when the mask names only planes that don't exist, such as 8 for the three
        // channels of RGB.
        if (std::ranges::count(printed_, true) == 0)
            return fails("At least one channel must be on for screen printing mode");
        output.channels = static_cast<unsigned>(printed_.size());
        output.flags = 0;
        output.colourspace = colourspace = pagesetup.colourspace;
        separation_type = SEP_NONE;
        return true;
    }

private:
    static bool fails(const char* message)
    {
        KXLOG(LOG_LEVEL_ERROR, "%s", message);
        return false;
    }

    bool chooseChannels(const PAGESETUP& pagesetup, unsigned mask)
    {
        // Nothing chosen means all three channels for RGB and the first one elsewhere. Mask 5 in
        // RGB gives on, off, on.
        if (!mask) mask = pagesetup.colourspace == CS_RGB ? 7 : 1;
        channels = colour_channels = NumberofBandsFromColourSpace(pagesetup.colourspace);
        for (unsigned i = 0; i < channels; ++i) printed_.push_back(i < 32 && mask >> i & 1);
        output.fill = fillcharFromColourspace(pagesetup.colourspace);
        // screening has inverted it already
        inverts_ = isAdditiveColourspace(pagesetup.colourspace) && !pagesetupSimulatesScreening(pagesetup);
        return true;
    }

    // A plate prints with its single size of dot.
    bool chooseDots(PAGESETUP& pagesetup, unsigned mask)
    {
        paper_profile = paperProfileOf(*this, pagesetup);
        if (!paper_profile) return false;
        const std::vector<PAPERPROFILEBAND>& bands = paper_profile->bands;
        for (std::size_t i = 0; i < bands.size() && !mask; ++i)
            if (bands[i].levels > 1) mask = 1U << i;
        // Bands that aren't chosen go through the checks too, since each band has to add its
        // planes to printed_ to keep the positions right.
        for (std::size_t i = 0; i < bands.size(); ++i) {
            if (bands[i].levels > 2)
                return fails("Only one dot must be on. Please change the paper profile or user another printer driver");
            const auto tables = bands[i].levels == 2 ? GeneratePixelThresholdsAndDensities(bands[i]) : std::nullopt;
            if (bands[i].levels == 2 && (!tables || tables->patterns.size() < 2))
                return fails("Cannot create variable dot screening arrays");
            const unsigned dot = tables && i < 32 && mask >> i & 1 ? tables->patterns[1] : 0;
            // A band of one bit prints for whatever pattern isn't zero. With two bits the
            // pattern's own bits decide: pattern 2 leaves plane 0 off and puts the film on plane
            // 1.
            for (unsigned plane = 0; plane < bands[i].bits; ++plane)
                printed_.push_back(bands[i].bits == 1 ? dot != 0 : dot >> plane & 1);
        }
        // Counts bands, while open sets output.channels to the planes: four bands of two bits make
        // 4 and 8.
        channels = colour_channels = static_cast<unsigned>(bands.size());
        output.fill = 0;
        return true;
    }

    bool dots_ = false, inverts_ = false;
    std::vector<bool> printed_;  // the planes that carry the film
};

}  // namespace

STAGE_INIT(screenprintInit)
{
    auto stage = std::make_unique<ScreenPrint>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(pagesetup) ? std::move(stage) : nullptr;
}
