/*
 * Writes the lines that pass between two stages into an image file in the print directory, and
 * enters that file among the job's output pages. create() works out the header from the state of
 * the pipeline, so the parameters of the producer have to be copied into the stage before it. The
 * read methods then append what they are given and leave their output alone, and PostPage() closes
 * the file. Whether the lines are screened, which is judged by a depth below 8 bits, decides the
 * file's name, its plate levels and the type of the listed page.
 */
#include "kxlib/colour/lists.h"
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

#include <filesystem>

namespace {

// Writes the lines that pass into a file, to be looked at. An unfinished one is not kept.
class PipelineDump final : public ORDEREDSTAGE {
public:
    // PostPage() gives file_ away, so a file that is still held here was never finished. The error
    // code keeps remove() from throwing out of a destructor.
    ~PipelineDump() override
    {
        std::error_code ignored;
        if (file_) std::filesystem::remove(path_, ignored);
    }
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned line) override
    {
        return OVIMG_WriteScanlineSB(*file_, input, line);
    }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF&, unsigned first) override
    {
        return OVIMG_WriteScanlineSB(*file_, input, first);
    }
    int PostPage() override { return OVIMG_Close(std::move(file_)); }

    bool create(KXJOB& job, PAGESETUP& pagesetup)
    {
        const bool screened = input.bits < 8;
        path_ = GetScratchFile(KXGetVariables()->print_dir +
                                   (screened ? "/aaa_ovsepsDump_screened" : "/aaa_ovsepsDump_colourspace"),
                               ".ovg");
        if (path_.empty()) return false;
        OVIMGHEADER header = ovimgHeader(job, "Kelvaro Orvane", width, height, x_resolution, y_resolution, false);
        // In these spaces the image type follows from the colour space. Any other is stored as
        // separations.
        const bool whole = colourspace == CS_GREY || colourspace == CS_LAB || colourspace == CS_RGB ||
                           colourspace == CS_RGB_SEPARATIONS;
        header.image_type = whole ? kindOf(colourspace).image_type : OVIMG_TYPE_SEPARATIONS;
        header.bits = input.bits;
        header.colour_count = scanlinebufColours(input);
        header.alpha_flags = scanlinebuf_OVIMGAlphaFlags(input);
        header.tiled = true;
        if (!describePlates(header, job, pagesetup, screened)) return false;
        listPage(job, screened);
        file_ = OVIMG_Create(path_, header);
        return file_ != nullptr;
    }

private:
    // The inks that were printed, where the page's colours don't say it.
    bool describePlates(OVIMGHEADER& header, const KXJOB& job, PAGESETUP& pagesetup, bool screened)
    {
        // True where the plates have to be named from the paper profile, because the page lists no
        // colours or is screen printed.
        const bool inks =
            !isDraxelScreenprintSJOB(job) && (colours.empty() || pagesetup.options2 & OPTION2_SCREENPRINT);
        std::optional<PAPERPROFILE> profile;
        // The profile is fetched only if it is needed: for the levels of a screened dump, or for
        // the names of the inks.
        if ((screened || inks) && !(profile = paperProfileOf(*this, pagesetup))) return false;
        if (screened && printerGetBPPandScreenlevels(*profile, colour_channels, header.plate_bits, header.plate_levels))
            return false;
        if (!inks) {
            header.colours = isDraxelScreenprintSJOB(job) && input_page ? input_page->colours : colours;
            return true;
        }
        // Without this check, the resize below would add blank bands for 6 planes on a profile of
        // 4, and the header would describe inks that don't exist.
        if (profile->bands.size() < colour_channels) {
            KXLOG(LOG_LEVEL_ERROR,
                  "Number of plates in paper profile (%u), is less than number of plates in pipeline (%u)",
                  static_cast<unsigned>(profile->bands.size()), colour_channels);
            return false;
        }
        // A single screen printing plate is described as black, whatever the first band of the
        // profile is.
        if (colour_channels == 1 && pagesetup.options2 & OPTION2_SCREENPRINT)
            profile->bands[0] = {.band_type = BAND_BLACK};
        // Can only shorten the list here: of 8 bands with 4 planes, the first 4 remain.
        profile->bands.resize(colour_channels);
        header.colours = PaperprofileToColourList(*profile);
        return true;
    }

    void listPage(KXJOB& job, bool screened) const
    {
        RIPJOBPAGE page = pageOfStage(*this, screened ? PAGE_DUMP_SCREENED : PAGE_DUMP_CONTONE);
        // The dump takes the number of the imaged page if the job already lists one, so that the
        // two can be matched.
        if (const RIPJOBPAGE* const imaged = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED))
            page.page_number = imaged->page_number;
        PAGEFILE& file = page.files.emplace_back();
        file.path = path_;
        // RGB separations are listed plate by plate here, although create() gives them an image
        // type of their own.
        if (colourspace != CS_GREY && colourspace != CS_LAB && colourspace != CS_RGB) {
            page.colours = colours;
            for (CMYKCOLOUR& colour : page.colours) {
                // Changes only the copy in the listed page; the colours of the stage keep the
                // flag.
                colour.flags &= ~COLOUR_DEVICE_SPOT;
                file.plates.push_back({colour.channel, colour.channel});
            }
        }
        // Grey, Lab and RGB get here without plates, as does a page with an empty colour list.
        // They are listed with one plate for the whole image.
        if (const unsigned type = kindOf(colourspace).plate_type; file.plates.empty())
            file.plates.push_back({type, type});
        job.output_pages.push_back(std::move(page));
    }

    std::string path_;
    std::unique_ptr<OVIMG> file_;
};

}  // namespace

STAGE_INIT(ovsepsDumpPipelineInit)
{
    auto stage = std::make_unique<PipelineDump>();
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    return stage->create(job, pagesetup) ? std::move(stage) : nullptr;
}
