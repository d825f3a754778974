#include "kxlib/colour/icc.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/system/start.h"
#include "shared/render/stages/file_kind.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/previews/preview.h"
#include "shared/render/stages/stages.h"

namespace {

// Smaller pictures of the page, made while its lines come by.
class Preview final : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) override
    {
        return ReadBlock(input, output, line);
    }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF&, unsigned first) override
    {
        for (const auto& picture : pictures)
            if (picture->put(input, first)) return -1;
        if (first + input.lines < height) return 0;
        // A driver that gets the last line next may read them.
        for (const auto& picture : pictures)
            if (picture->close()) return -1;
        return 0;
    }

    std::vector<std::unique_ptr<PREVIEWFILE>> pictures;
};

// Separated pages print one plate, unless they are sheets, charts or made for a press of many inks.
bool printsOnePlate(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !isDraxelNestedKXJOB(job) && !isDraxelScreenprintSJOB(job) && !hasPlatesOfItsOwn(job, pagesetup);
}

std::unique_ptr<SCREENCOLOURS> screenColours(const RENDEROBJECT& page, const PREVIEWPLATES& plates,
                                             const PAGESETUP& pagesetup)
{
    return SCREENCOLOURS::create(plates, pagesetup,
                                 page.icc_profile ? std::span<const std::uint8_t>(*page.icc_profile)
                                                  : std::span<const std::uint8_t>());
}

// At most that resolution; a page above it in one direction gets it in both.
PREVIEWSIZE printPreviewSize(const RENDEROBJECT& page)
{
    const double most = imagingSettings().max_preview_resolution;
    if (most < 2 || (page.x_resolution <= most && page.y_resolution <= most))
        return {page.width, page.height, page.x_resolution, page.y_resolution};
    const auto pixels = [most](unsigned size, double resolution) {
        return resolution > 0 ? std::max(1u, static_cast<unsigned>(size * most / resolution + 0.5)) : size;
    };
    return {pixels(page.width, page.x_resolution), pixels(page.height, page.y_resolution), most, most};
}

// The job's thumbnail, from lines of that format. Null after logging.
std::unique_ptr<PREVIEWFILE> thumbnail(const RENDEROBJECT& page, KXJOB& job, const PAGESETUP& pagesetup,
                                       const PREVIEWPLATES& plates, const SCANLINEBUF& format, unsigned height)
{
    if (job.queue != QUEUE_IMAGE && job.queue != QUEUE_ASSET && job.queue != QUEUE_RENDER) {
        KXLOG(LOG_LEVEL_ERROR, "Job queue %u is not valid for thumbnail generation", static_cast<unsigned>(job.queue));
        return nullptr;
    }
    auto screen = screenColours(page, plates, pagesetup);
    const std::string path = screen ? newThumbnail(job, job.queue == QUEUE_RENDER) : "";
    if (path.empty()) return nullptr;
    const PREVIEWSIZE size = thumbnailSize(page.width, page.height, page.x_resolution, page.y_resolution);
    return PREVIEWFILE::create(path, thumbnailHeader(job, size, scanlinebuf_OVIMGAlphaFlags(format)), format, height,
                               plates, std::move(screen));
}

// A copy of the page in its own plates, which the job gets as a page of its own.
std::unique_ptr<PREVIEWFILE> printPreview(const RENDEROBJECT& page, KXJOB& job, const PAGESETUP& pagesetup,
                                          const PREVIEWPLATES& plates, const std::string& path)
{
    const PREVIEWSIZE size = printPreviewSize(page);
    OVIMGHEADER header = printPreviewHeader(job, size, scanlinebuf_OVIMGAlphaFlags(page.input));
    const bool separated = plates.colourspace == CS_SEPARATIONS || plates.colourspace == CS_RGB_SEPARATIONS;
    std::unique_ptr<SCREENCOLOURS> screen;
    if (separated && printsOnePlate(job, pagesetup)) {  // the printer takes them as light
        screen = screenColours(page, plates, pagesetup);
        if (!screen) return nullptr;
    }
    const FILEKIND kind = kindOf(screen ? CS_RGB : plates.colourspace);
    header.image_type = kind.image_type;

    const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    RIPJOBPAGE made{.width = size.width,
                    .height = size.height,
                    .x_resolution = size.x_resolution,
                    .y_resolution = size.y_resolution,
                    .type = PAGE_PRINT_PREVIEW,
                    .page_number = imaged ? imaged->page_number : 0,
                    .files = {{.path = path, .plates = {{kind.plate_type, kind.plate_type}}}}};
    const bool fixed =
        (plates.colourspace == CS_HEXACHROME || plates.colourspace == CS_CMYKRGB) && page.device_spots.empty();
    if (!screen && !fixed && !plates.colours.empty()) {
        header.image_type = separated ? OVIMG_TYPE_NCOLOUR : OVIMG_TYPE_SEPARATIONS;
        header.colours = made.colours = plates.colours;
        header.colour_count = static_cast<unsigned>(plates.colours.size());
        made.files[0].plates.clear();
        for (CMYKCOLOUR& colour : made.colours) {
            colour.flags &= ~COLOUR_DEVICE_SPOT;
            made.files[0].plates.push_back({colour.channel, colour.channel});
        }
    }
    if (page.icc_profile && ICCProfileCompatibleWithColourspaceMembased(
                                *page.icc_profile, colourspaceFromOVIMGImagetype(header.image_type)))
        header.icc_profile = page.icc_profile;
    job.output_pages.push_back(std::move(made));
    return PREVIEWFILE::create(path, header, page.input, page.height, plates, std::move(screen));
}

}  // namespace

STAGE_INIT(previewInit)
{
    auto stage = std::make_unique<Preview>();
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    const auto plates = previewPlates(*stage, job, false);
    if (!plates) return nullptr;
    stage->pictures.push_back(thumbnail(*stage, job, pagesetup, *plates, stage->input, stage->height));
    return stage->pictures[0] ? std::move(stage) : nullptr;
}

STAGE_INIT(printPreviewInit)
{
    auto stage = std::make_unique<Preview>();
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    const auto plates =
        previewPlates(*stage, job, printsOnePlate(job, pagesetup) && !isAdditiveColourspace(pagesetup.colourspace));
    const std::string path =
        plates ? GetScratchFile(KXGetVariables()->print_dir + "/" + MakeValidFilename(job.name), ".ovg") : "";
    if (path.empty()) return nullptr;
    stage->pictures.push_back(printPreview(*stage, job, pagesetup, *plates, path));
    if (!stage->pictures[0]) return nullptr;

    // The thumbnail comes from the print preview's lines; small pages have too few of them.
    PREVIEWFILE& copy = *stage->pictures[0];
    const PREVIEWSIZE least = thumbnailSize(stage->width, stage->height, stage->x_resolution, stage->y_resolution);
    const bool enough = copy.rowFormat().width >= 2 * least.width && copy.height() >= 2 * least.height;
    PREVIEWPLATES joined = *plates;
    if (enough) joined.two_sets = false;
    auto small = enough ? thumbnail(*stage, job, pagesetup, joined, copy.rowFormat(), copy.height())
                        : thumbnail(*stage, job, pagesetup, *plates, stage->input, stage->height);
    if (!small) return nullptr;
    if (enough) copy.smaller = std::move(small);
    else stage->pictures.push_back(std::move(small));
    return stage;
}
