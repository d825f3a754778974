/*
 * Makes small pictures of a page while its lines pass through the pipeline: a thumbnail, or a
 * print preview that is also listed among the job's output pages. Both init functions work out the
 * plates, a size and a file header, then hand them to a PREVIEWFILE, which the shared stage feeds
 * line by line and closes after the page. Separations that print as one plate are turned into
 * screen colours on the way. Both stages are marked only_looks, since they read their input and
 * leave the output untouched.
 */
#include "kxlib/colour/icc.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/system/start.h"
#include "shared/render/file_kind.h"
#include "shared/render/preview.h"
#include "shared/render/stages.h"

namespace {

// A smaller picture of the page, made while its lines come by.
class Preview final : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned line) override { return picture->put(input, line); }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF&, unsigned first) override { return picture->put(input, first); }
    int PostPage() override
    {
        // The file has to be closed before the smaller levels are made from it. levels_of stays
        // empty for thumbnails and when the mipmaps setting is off, and then closing is all there
        // is to do.
        if (picture->close()) return -1;
        return levels_of.empty() ? 0 : OVIMG_GenerateMipmapsForFile(levels_of);
    }

    std::unique_ptr<PREVIEWFILE> picture;
    std::string levels_of;               // a file that gets smaller levels too
};

// Separated pages print one plate, unless they are sheets, charts or made for a press of many inks.
bool printsOnePlate(const KXJOB& job, const PAGESETUP& pagesetup)
{
    return !isDraxelNestedKXJOB(job) && !isDraxelScreenprintSJOB(job) && !(job.flags & (JOB_NO_SEPARATIONS | JOB_ICC_TARGET)) &&
           !isMulticolourICCProfile(pagesetup.press_profile) && !isMulticolourICCProfile(pagesetup.devicelink_profile);
}

// The profile that the document brings, when it counts and is one for that colour space.
KXSHAREDBYTES embeddedProfile(const RENDEROBJECT& page, const PAGESETUP& pagesetup, SERVER_COLOURSPACE colourspace)
{
    // The pointer tests come last in this chain and guard the dereference below: without an input
    // page or a profile, counts is false and the result is an empty KXSHAREDBYTES.
    const bool counts = page.flags & RENDER_EMBEDDED_PROFILE && pagesetup.options3 & OPTION3_EMBEDDED_ICC && page.input_page && page.input_page->icc_profile;
    return counts && ICCProfileCompatibleWithColourspaceMembased(*page.input_page->icc_profile, colourspace) ? page.input_page->icc_profile : KXSHAREDBYTES();
}

// Looks for the document's own profile on RGB pages and RGB separations; other colour spaces pass
// an empty span. The local profile keeps the bytes alive while create reads the span.
std::unique_ptr<SCREENCOLOURS> screenColours(const RENDEROBJECT& page, const PREVIEWPLATES& plates, const PAGESETUP& pagesetup)
{
    const bool light = page.colourspace == CS_RGB || page.colourspace == CS_RGB_SEPARATIONS;
    const KXSHAREDBYTES profile = light ? embeddedProfile(page, pagesetup, CS_RGB) : KXSHAREDBYTES();
    return SCREENCOLOURS::create(plates, pagesetup, profile ? std::span<const std::uint8_t>(*profile) : std::span<const std::uint8_t>());
}

// At most that resolution; a page above it in one direction gets it in both.
PREVIEWSIZE printPreviewSize(const RENDEROBJECT& page, double most)
{
    // A limit below 2 switches the reduction off. With a limit of 400, a page of 6000 x 3000
    // pixels at 600 x 300 becomes 4000 x 4000 at 400 x 400, so the coarser direction grows while
    // the finer one shrinks.
    if (most < 2 || (page.x_resolution <= most && page.y_resolution <= most)) return {page.width, page.height, page.x_resolution, page.y_resolution};
    // Rounds to the nearest pixel and gives at least 1, so a very thin page doesn't vanish. A
    // resolution of zero keeps the size, as it can't be divided by.
    const auto pixels = [most](unsigned size, double resolution) { return resolution > 0 ? std::max(1u, static_cast<unsigned>(size * most / resolution + 0.5)) : size; };
    return {pixels(page.width, page.x_resolution), pixels(page.height, page.y_resolution), most, most};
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
    // The second argument asks for one plate, which is considered for pages in the render queue
    // alone; thumbnails of images and assets pass false.
    const auto plates = previewPlates(*stage, job.queue == QUEUE_RENDER && printsOnePlate(job, pagesetup) && !isAdditiveColourspace(pagesetup.colourspace));
    auto screen = plates ? screenColours(*stage, *plates, pagesetup) : nullptr;
    // A failure runs down this chain: no plates give no screen colours, and those give an empty
    // path, which ends the init. So newThumbnail is called after the other two have succeeded.
    const std::string path = screen ? newThumbnail(job, job.queue == QUEUE_RENDER) : "";
    if (path.empty()) return nullptr;
    const PREVIEWSIZE size = thumbnailSize(stage->width, stage->height, stage->x_resolution, stage->y_resolution);
    stage->picture = PREVIEWFILE::create(path, thumbnailHeader(job, size, scanlinebuf_OVIMGAlphaFlags(stage->input)), stage->input, stage->height, *plates, std::move(screen));
    return stage->picture ? std::move(stage) : nullptr;
}

STAGE_INIT(printPreviewInit)
{
    auto stage = std::make_unique<Preview>();
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    // Also decides below whether separations stay apart in the file or are mixed into RGB.
    const bool keeps_plates = !printsOnePlate(job, pagesetup);
    const auto plates = previewPlates(*stage, !keeps_plates && !isAdditiveColourspace(pagesetup.colourspace));
    const std::string path = plates ? GetScratchFile(KXGetVariables()->print_dir + "/" + MakeValidFilename(job.name), ".ovg") : "";
    if (path.empty()) return nullptr;

    const PREVIEWSIZE size = printPreviewSize(*stage, imagingSettings().max_preview_resolution);
    OVIMGHEADER header = ovimgHeader(job, "Kelvaro Orvane Preview Pipeline", size.width, size.height, size.x_resolution, size.y_resolution, false);
    header.alpha_flags = scanlinebuf_OVIMGAlphaFlags(stage->input);
    SERVER_COLOURSPACE colourspace = plates->colourspace;
    std::unique_ptr<SCREENCOLOURS> screen;
    if ((colourspace == CS_SEPARATIONS || colourspace == CS_RGB_SEPARATIONS) && !keeps_plates) {      // they print as light
        screen = screenColours(*stage, *plates, pagesetup);
        if (!screen) return nullptr;
        // Changed before kindOf is asked, so that the image type and the plate type describe the
        // RGB picture that is written.
        colourspace = CS_RGB;
    }
    const FILEKIND kind = kindOf(colourspace);
    header.image_type = kind.image_type;

    const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    RIPJOBPAGE page{.width = size.width, .height = size.height, .x_resolution = size.x_resolution, .y_resolution = size.y_resolution, .type = PAGE_PRINT_PREVIEW,
                    .page_number = imaged ? imaged->page_number : 0, .files = {{.path = path, .plates = {{kind.plate_type, kind.plate_type}}}}};
    // These two colour spaces keep the type from kindOf as long as no device spots are added; with
    // spots, the colours have to be listed by name like those of separations.
    const bool fixed = (colourspace == CS_HEXACHROME || colourspace == CS_CMYKRGB) && stage->device_spots.empty();
    if (!screen && !fixed && !plates->colours.empty()) {
        const bool separated = colourspace == CS_SEPARATIONS || colourspace == CS_RGB_SEPARATIONS;
        header.image_type = separated ? OVIMG_TYPE_NCOLOUR : OVIMG_TYPE_SEPARATIONS;
        // The header and the job's page record get the same list, so both describe the same planes
        // in the same order. The default plate entry is then replaced by one for each colour.
        header.colours = page.colours = plates->colours;
        header.colour_count = static_cast<unsigned>(plates->colours.size());
        page.files[0].plates.clear();
        for (const CMYKCOLOUR& colour : plates->colours) page.files[0].plates.push_back({colour.channel, colour.channel});
    }
    // Uses the final image type, so it has to follow the changes above; a profile for another
    // colour space is left out.
    header.icc_profile = embeddedProfile(*stage, pagesetup, colourspaceFromOVIMGImagetype(header.image_type));
    job.output_pages.push_back(std::move(page));
    // Tells PostPage to make the smaller levels once the picture is closed.
    if (imagingSettings().mipmaps) stage->levels_of = path;
    stage->picture = PREVIEWFILE::create(path, header, stage->input, stage->height, *plates, std::move(screen));
    return stage->picture ? std::move(stage) : nullptr;
}
