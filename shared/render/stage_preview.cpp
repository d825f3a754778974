#include "kxlib/colour/icc.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "shared/render/preview.h"
#include "shared/render/stages.h"

namespace {

// A smaller picture of the page, made while its lines come by.
class Preview : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned line) override { return picture->put(input, line); }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF&, unsigned first) override { return picture->put(input, first); }
    int PostPage() override { return picture->close(); }

    std::unique_ptr<PREVIEWFILE> picture;
};

// A page that prints a single plate shows it as black, whatever its colour.
bool printsBlackPlate(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return job.queue == QUEUE_RENDER && !isDraxelNestedKXJOB(job) && !isDraxelScreenprintSJOB(job) && !(job.flags & (JOB_NO_SEPARATIONS | JOB_ICC_TARGET)) &&
           !isMulticolourICCProfile(pagesetup.press_profile) && !isMulticolourICCProfile(pagesetup.devicelink_profile) && !isAdditiveColourspace(pagesetup.colourspace);
}

// The profile that the document brings for its RGB colours, when it counts.
std::span<const std::uint8_t> embeddedProfile(const RENDEROBJECT& page, const PAGESETUP& pagesetup)
{
    const bool light = page.colourspace == CS_RGB || page.colourspace == CS_RGB_SEPARATIONS;
    if (!light || !(page.flags & RENDER_EMBEDDED_PROFILE) || !(pagesetup.options3 & OPTION3_EMBEDDED_ICC) || !page.input_page || !page.input_page->icc_profile) return {};
    const std::span<const std::uint8_t> profile(*page.input_page->icc_profile);
    return ICCProfileCompatibleWithColourspaceMembased(profile, CS_RGB) ? profile : std::span<const std::uint8_t>();
}

}   // namespace

STAGE_INIT(previewInit)
{
    if (job.queue != QUEUE_IMAGE && job.queue != QUEUE_ASSET && job.queue != QUEUE_RENDER) {
        KXLOG(LOG_LEVEL_ERROR, "Job queue %u is not valid for thumbnail generation", static_cast<unsigned>(job.queue));
        return nullptr;
    }
    auto stage = std::make_unique<Preview>();
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    const auto plates = previewPlates(*stage, printsBlackPlate(job, pagesetup));
    auto screen = plates ? SCREENCOLOURS::create(*plates, pagesetup, embeddedProfile(*stage, pagesetup)) : nullptr;
    const std::string path = screen ? newThumbnail(job, job.queue == QUEUE_RENDER) : "";
    if (path.empty()) return nullptr;
    const PREVIEWSIZE size = thumbnailSize(stage->width, stage->height, stage->x_resolution, stage->y_resolution);
    stage->picture = PREVIEWFILE::create(path, thumbnailHeader(job, size, scanlinebuf_OVIMGAlphaFlags(stage->input)), stage->input, stage->height, *plates, std::move(screen));
    return stage->picture ? std::move(stage) : nullptr;
}
