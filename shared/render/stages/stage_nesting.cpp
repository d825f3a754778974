/*
 * Writes the rendered lines of a page into a tiled image file, and lists that file in the job as a
 * page for nesting or duplexing. create enters the page, completes the file header and opens the
 * file; the read methods write lines or blocks, and PostPage closes the file and marks the page
 * complete. A page that never gets that far is taken out of the job again by the destructor,
 * together with its files, so a failing step simply returns.
 */
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/system/start.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/stages/file_kind.h"
#include "shared/render/stages/stages.h"

#include <algorithm>

namespace {

// Writes what a driver would get into a file. Sheets and duplex jobs are put together from such pages later.
class DriverReadyPage final : public ORDEREDSTAGE {
public:
    DriverReadyPage(KXJOB& job, RIPJOBPAGETYPE type) : job_(job), type_(type) {}
    ~DriverReadyPage() override
    {
        // A stage that failed before its page was listed has nothing to take back.
        if (complete_ || !listed_) return;
        // Let go first, so that this stage no longer holds the file open when it is removed.
        file_.reset();
        // Looked up again by type, since a reference kept from create would dangle once
        // output_pages has grown.
        const auto page = std::ranges::find(job_.output_pages, type_, &RIPJOBPAGE::type);
        if (page == job_.output_pages.end()) return;
        KXJobPageRemoveFiles(*page);
        job_.output_pages.erase(page);
    }

    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned line) override
    {
        return OVIMG_WriteScanlineSB(*file_, input, line);
    }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF&, unsigned first) override
    {
        return OVIMG_WriteScanlineSB(*file_, input, first);
    }
    int PostPage() override
    {
        // If closing fails, complete_ stays false and the destructor removes the page.
        if (OVIMG_Close(std::move(file_))) return -1;
        complete_ = true;
        return 0;
    }

    bool create(PAGESETUP& pagesetup)
    {
        const std::string path =
            GetScratchFile(KXGetVariables()->print_dir + "/" + MakeValidFilename(job_.name), ".ovg");
        if (path.empty()) return false;
        // Grey is listed as a black plate here, although kindOf names SEP_GREY for it.
        const unsigned plate_type = colourspace == CS_GREY ? unsigned(SEP_BLACK) : kindOf(colourspace).plate_type;
        // A reference into output_pages: nothing may be added to that list while create and
        // describePlates still use it.
        RIPJOBPAGE& page = job_.output_pages.emplace_back(pageOfStage(*this, type_));
        page.intent = intent;
        page.bits.assign(colour_channels, input.bits);
        describeRenderedPage(page, *this, job_);
        // One plate stands for the whole page at first; describePlates puts one for each colour in
        // its place if the file holds separations.
        page.files = {{.path = path, .plates = {{plate_type, plate_type}}}};
        listed_ = true;

        OVIMGHEADER header = ovimgHeader(job_, "Kelvaro Orvane", width, height, x_resolution, y_resolution, false);
        header.image_type = imageType();
        header.bits = input.bits;
        header.colour_count = scanlinebufColours(input);
        header.alpha_flags = scanlinebuf_OVIMGAlphaFlags(input);
        header.intent = intent;
        header.tiled = true;
        // Needs image_type and bits set above, and must come before OVIMG_Create, which gets the
        // finished header.
        if (!describePlates(header, page, pagesetup)) return false;
        file_ = OVIMG_Create(path, header);
        return file_ != nullptr;
    }

private:
    // Such a sheet takes its colours from input_page instead of a paper profile.
    bool isFinishedSheet() const { return type_ == PAGE_NEST && isDraxelScreenprintSJOB(job_); }

    OVIMGTYPE imageType() const
    {
        switch (colourspace) {
        case CS_SEPARATIONS:
        // An unknown type also makes describePlates leave out the list of colours.
        case CS_RGB_SEPARATIONS: return isFinishedSheet() ? kindOf(colourspace).image_type : OVIMG_TYPE_UNKNOWN;
        case CS_NCOLOUR:
        case CS_CMYKNCOLOUR: return OVIMG_TYPE_SEPARATIONS;
        // a further plate is a spot colour
        case CS_BLACK:
        case CS_CMYK:
        case CS_HEXACHROME:
        case CS_CMYKRGB:
        case CS_GREY:
            // CMYK with 4 channels keeps its own type; with 5 it becomes a file of separations
            // that lists its colours.
            return colour_channels == NumberofBandsFromColourSpace(colourspace) ? kindOf(colourspace).image_type
                                                                                : OVIMG_TYPE_SEPARATIONS;
        default: return kindOf(colourspace).image_type;
        }
    }

    bool describePlates(OVIMGHEADER& header, RIPJOBPAGE& page, PAGESETUP& pagesetup) const
    {
        const bool separated = header.image_type == OVIMG_TYPE_SEPARATIONS,
                   needs_inks = separated && !isFinishedSheet();
        const bool screened = input.bits < 8;
        std::optional<PAPERPROFILE> profile;
        // Fetched only if needed, because a missing profile ends the stage: an RGB page of 8 bits
        // does without one.
        if ((screened || needs_inks) && !(profile = paperProfileOf(*this, pagesetup))) return false;
        if (screened) {
            // Non-zero means failure. Screened plates can differ in depth, so the single depth
            // that create entered for all channels is replaced by one for each plate.
            if (printerGetBPPandScreenlevels(*profile, colour_channels, header.plate_bits, header.plate_levels))
                return false;
            page.bits = header.plate_bits;
        }
        if (!separated) return true;
        if (needs_inks) {
            if (profile->bands.size() < colour_channels) {
                KXLOG(LOG_LEVEL_ERROR, "Number of plates in paper profile is less than number of plates in pipeline");
                return false;
            }
            // Extra bands at the end are dropped: of 6 bands, a page with 4 channels keeps the
            // first 4.
            profile->bands.resize(colour_channels);
            header.colours = PaperprofileToColourList(*profile);
        } else if (input_page) {
            header.colours = KXPageToColourList(*input_page);
        }
        if (header.colours.empty()) return false;
        page.colours = header.colours;
        page.files[0].plates.clear();
        for (const CMYKCOLOUR& colour : page.colours) page.files[0].plates.push_back({colour.channel, colour.channel});
        return true;
    }

    KXJOB& job_;
    const RIPJOBPAGETYPE type_;
    std::unique_ptr<OVIMG> file_;
    bool listed_ = false, complete_ = false;
};

std::unique_ptr<RENDEROBJECT> createPage(const RENDEROBJECT& producer, KXJOB& job, PAGESETUP& pagesetup,
                                         RIPJOBPAGETYPE type)
{
    auto stage = std::make_unique<DriverReadyPage>(job, type);
    CopyRenderPipelineParameters(*stage, producer);
    // The read methods write to the file and leave their output buffer alone.
    stage->only_looks = true;
    // Returning null destroys the stage, and with it the page that create may have listed already.
    return stage->create(pagesetup) ? std::move(stage) : nullptr;
}

}  // namespace

STAGE_INIT(nestingInit) { return createPage(producer, job, pagesetup, PAGE_NEST); }
STAGE_INIT(duplexingInit) { return createPage(producer, job, pagesetup, PAGE_DUPLEX); }
