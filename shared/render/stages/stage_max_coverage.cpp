/*
 * Limits each ink by sending its plane through a lookup table made from the maximum coverage in
 * the paper profile. open builds a table for each band before lines are read, and ReadScanline
 * only uses them. If no band has a limit, no tables are made and the stage is marked as one that
 * only looks.
 */
#include "kxlib/colour/lut.h"
#include "kxlib/log/log.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/stages.h"

#include <algorithm>

namespace {

// Scales each ink to the coverage that the paper takes of it.
class MaxCoverage final : public PURESTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned) const override
    {
        for (unsigned i = 0; i < tables_.size(); ++i)
            applyLUT(input.plane(i), output.plane(i), input.width, tables_[i], input.bits);
        // Alpha is no ink and has no table, so it is copied as it is.
        return scanlinebufHaveAlpha(output) ? scanlinebufCopyAlpha(output, input) : 0;
    }

    bool open(PAGESETUP& pagesetup)
    {
        const auto profile = paper_profile ? paper_profile : GetPaperProfileForPagesetup(pagesetup);
        if (!profile) {
            KXLOG(LOG_LEVEL_ERROR, "The printer has no paper profile to limit its inks by");
            return false;
        }
        const auto limited = [](const PAPERPROFILEBAND& band) {
            // A coverage of 80 is a limit; 0 and 100 are not.
            return band.maximum_coverage > 0 && band.maximum_coverage < 100;
        };
        only_looks = std::ranges::none_of(profile->bands, limited);
        if (only_looks) return true;
        const unsigned bands = scanlinebufColours(input);
        if (profile->bands.size() != bands) {
            KXLOG(LOG_LEVEL_ERROR, "Inconsistency, source bands = %u, paperprofile bands = %zu", bands,
                  profile->bands.size());
            return false;
        }
        // A band without a limit still gets an empty curve, so that the index of a table stays the
        // number of its plane.
        for (const PAPERPROFILEBAND& band : profile->bands)
            curves_.push_back(limited(band) ? createLinearLUT(input.bits, band.maximum_coverage) : KXDOTGAINCURVE{});
        // A loop of its own, because curves_ must have stopped growing, and moving its elements,
        // before pointers obtained from them are kept.
        for (KXDOTGAINCURVE& curve : curves_) tables_.push_back(curveTable(curve, input.bits));
        return true;
    }

private:
    std::vector<KXDOTGAINCURVE> curves_;
    std::vector<const void*> tables_;
};

}  // namespace

STAGE_INIT(maxCoverageInit)
{
    auto stage = std::make_unique<MaxCoverage>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(pagesetup) ? std::move(stage) : nullptr;
}
