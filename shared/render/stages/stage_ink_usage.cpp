/*
 * Adds up the ink of a page while its lines pass, and stores the total in the job. The init
 * function settles the list of inks first, as the counting parts are built from it, and makes no
 * stage when that list stays empty. Each part then counts its own lines, and join merges the parts
 * into one total.
 */
#include "kxlib/colour/lists.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/inkusage.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/stages/stages.h"

namespace {

// Adds up the ink of a page and enters it into the job.
class InkUsage final : public SUMSTAGE {
public:
    explicit InkUsage(KXJOB& job) : job_(job) {}

    std::unique_ptr<PART> createPart() const override
    {
        // Only a page of 1 bit per sample whose inks came from a paper profile still has a profile
        // here; the others pass null.
        return std::make_unique<COUNT>(colours_, profile_ ? &*profile_ : nullptr);
    }
    int join(std::span<const std::unique_ptr<PART>> parts) override
    {
        // The first part serves as the total, so there must be at least one; the loop starts at
        // the second, or the first would count twice.
        INKUSAGE& sum = static_cast<COUNT&>(*parts.front()).ink;
        for (const auto& part : parts.subspan(1)) sum.add(static_cast<const COUNT&>(*part).ink);
        return updateInkUsagePageForKXJOB(job_, sum, width, height, x_resolution, y_resolution);
    }

    bool findInks(PAGESETUP& pagesetup)
    {
        if (job_.queue == QUEUE_IMAGE) {
            colours_ = colours;
        } else if (isDraxelScreenprintSJOB(job_)) {
            if (input_page) colours_ = KXPageToColourList(*input_page);
        } else {
            profile_ = paperProfileOf(*this, pagesetup);
            if (!profile_) return false;
            if (profile_->bands.size() != colour_channels) {
                KXLOG(LOG_LEVEL_ERROR,
                      "Number of plates in paper profile(%zu) is different to the number of plates in pipeline(%u)",
                      profile_->bands.size(), colour_channels);
                return false;
            }
            // Taken before the next line may drop the profile: at 8 bits only this list is left of
            // it.
            colours_ = PaperprofileToColourList(*profile_);
            if (input.bits != 1) profile_.reset();  // tells how much ink a dot has
        }
        if (!colours_.empty()) return true;
        KXLOG(LOG_LEVEL_ERROR, "Unable to determine number of colours in job");
        return false;
    }

private:
    struct COUNT final : PART {
        COUNT(const std::vector<CMYKCOLOUR>& colours, const PAPERPROFILE* profile) : ink(colours, profile) {}
        int add(const SCANLINEBUF& line, unsigned) override { return ink.add(line); }
        INKUSAGE ink;
    };
    KXJOB& job_;
    std::vector<CMYKCOLOUR> colours_;
    std::optional<PAPERPROFILE> profile_;
};

}  // namespace

STAGE_INIT(calculateInkUsageInit)
{
    auto stage = std::make_unique<InkUsage>(job);
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    return stage->findInks(pagesetup) ? std::move(stage) : nullptr;
}
