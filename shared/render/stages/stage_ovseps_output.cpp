/*
 * Writes an imaged page into a scratch file and makes it the job's new output page. While lines or
 * blocks are written, MARGINS watches them for blank edges, so that the page can be cropped if the
 * set-up asks for trimming. The order matters: create lists the page and opens the file, the read
 * methods measure and write, and PostPage closes the file, trims it and makes mipmaps last. A
 * table ties colour spaces to the types used for file, plates and set-up, and kindOf lets other
 * stages look them up.
 */
#include "kxlib/draw/line_source.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/on_paper.h"
#include "kxlib/raster/ovimg.h"
#include "kxlib/system/start.h"
#include "shared/render/stages/file_kind.h"
#include "shared/render/job/job_pagesetup.h"
#include "shared/render/previews/preview.h"
#include "shared/render/stages/stages.h"

#include <algorithm>
#include <filesystem>
#include <iterator>

namespace {

// clang-format off
constexpr FILEKIND kinds[] = {
    {CS_BLACK,           OVIMG_TYPE_BLACK,       SEP_BLACK,      CS_BLACK},
    {CS_RGB,             OVIMG_TYPE_RGB,         SEP_RGB,        CS_RGB},
    {CS_CMYK,            OVIMG_TYPE_CMYK,        SEP_CMYK,       CS_CMYK},
    {CS_LAB,             OVIMG_TYPE_LAB,         SEP_LAB,        CS_LAB},
    {CS_SIX_COLOUR,      OVIMG_TYPE_SIX_COLOUR,  SEP_BLACK,      CS_SIX_COLOUR},
    {CS_HEXACHROME,      OVIMG_TYPE_HEXACHROME,  SEP_HEXACHROME, CS_HEXACHROME},
    {CS_SEPARATIONS,     OVIMG_TYPE_SEPARATIONS, SEP_BLACK,      CS_SEPARATIONS},
    {CS_CMYKRGB,         OVIMG_TYPE_CMYKRGB,     SEP_CMYKRGB,    CS_CMYKRGB},
    {CS_GREY,            OVIMG_TYPE_GREY,        SEP_GREY,       CS_GREY},
    {CS_RGB_SEPARATIONS, OVIMG_TYPE_NCOLOUR,     SEP_BLACK,      CS_RGB_SEPARATIONS},
};
// clang-format on

// Finds the blank margins of a page, inside those that the set-up cuts off anyway.
class MARGINS {
public:
    // Holds the place until create knows the page; wanted_ is false, so see does nothing.
    MARGINS() = default;
    MARGINS(const PAGESETUP& pagesetup, const RENDEROBJECT& page)
        : wanted_((pagesetup.options2 & OPTION2_TRIM) != 0), width_(page.width), height_(page.height)
    {
        if (!wanted_) return;
        const auto pixels = [](double inches, double resolution) {
            // Rounds to the nearest pixel: 0.125 inches at 300 dpi are 37.5 and become 38. A
            // negative crop counts as 0, as a negative number may have no defined value as
            // unsigned.
            return inches > 0 ? static_cast<unsigned>(inches * resolution + 0.5) : 0u;
        };
        cut_left_ = pixels(pagesetup.crop_left, page.x_resolution);
        cut_right_ = pixels(pagesetup.crop_right, page.x_resolution);
        cut_top_ = pixels(pagesetup.crop_top, page.y_resolution);
        cut_bottom_ = pixels(pagesetup.crop_bottom, page.y_resolution);
        // Starts with the widest margin possible, which see can only make smaller.
        left_ = right_ = width_ - cut_left_ - cut_right_;
    }

    // Has to be asked before see or page is used: both work with unsigned sizes, and cuts larger
    // than the page would wrap around to huge numbers.
    bool leaveSomething() const
    {
        return !wanted_ || (leavesSomething(cut_left_, cut_right_, width_, "width") &&
                            leavesSomething(cut_top_, cut_bottom_, height_, "height"));
    }

    void see(const SCANLINEBUF& line, unsigned number)
    {
        if (!wanted_ || number < cut_top_ || number >= height_ - cut_bottom_) return;
        const unsigned columns = width_ - cut_left_ - cut_right_;
        SCRATCH scratch;
        const auto [left, right] = blankColumns(onPaper(line, scratch), columns);
        if (left == columns) {
            // top_ stops growing at the first content, while bottom_ counts the blank lines since
            // the last content. So lines must come in ascending order and once each. Two blank
            // lines, content, a blank line, content and a blank line give a top_ of 2 and a
            // bottom_ of 1.
            top_ += !content_;
            ++bottom_;
            return;
        }
        content_ = true;
        bottom_ = 0;
        // The line that reaches furthest out decides for the whole page.
        left_ = std::min(left_, left);
        right_ = std::min(right_, right);
    }

    struct BOX {
        unsigned x = 0, y = 0, width = 0, height = 0;
    };
    BOX page() const  // what stays of it; a blank page stays whole
    {
        if (!wanted_) return {0, 0, width_, height_};
        const unsigned left = cut_left_ + left_, right = cut_right_ + right_, top = cut_top_ + top_,
                       bottom = cut_bottom_ + bottom_;
        // On a blank page both margins still span all that the cuts leave: at a width of 1000 with
        // cuts of 30 they are 970 each, together more than the width. The full size is then kept,
        // without even the cuts.
        const bool narrower = left + right < width_, lower = top + bottom < height_;
        return {narrower ? left : 0, lower ? top : 0, narrower ? width_ - left - right : width_,
                lower ? height_ - top - bottom : height_};
    }

private:
    // From the left and from the right. Dots count as content wherever they are.
    std::pair<unsigned, unsigned> blankColumns(const SCANLINEBUF& line, unsigned columns) const
    {
        // A result of 0 on both sides marks the line as content, so a screened page loses no more
        // than the cuts of the set-up.
        if (line.bits < 8) return {0, 0};
        unsigned left = columns, right = columns;
        if (scanlinebufIsBlank(line)) return {left, right};
        const unsigned size = line.bytes_per_sample();
        for (unsigned channel = 0; channel < scanlinebufColours(line); ++channel) {
            const unsigned empty = line.colourspace == CS_LAB && channel ? 128 : line.fill;  // a* and b* of paper
            const auto content = [empty](std::uint8_t byte) { return byte != empty; };
            const std::span<const std::uint8_t> plane(line.plane(channel) + cut_left_ * size, columns * size);
            // The search ends at the margin found so far, so a further channel can only narrow it.
            // The division turns bytes into whole columns: with 2 bytes per sample, content at
            // byte 7 leaves 3 blank columns.
            left = static_cast<unsigned>(std::find_if(plane.begin(), plane.begin() + left * size, content) -
                                         plane.begin()) /
                   size;
            // Reverse iterators count from the right edge, so rounding down again spares the
            // column that has the content.
            right = static_cast<unsigned>(std::find_if(plane.rbegin(), plane.rbegin() + right * size, content) -
                                          plane.rbegin()) /
                    size;
        }
        return {left, right};
    }

    bool wanted_ = false, content_ = false;
    unsigned width_ = 0, height_ = 0;
    unsigned cut_left_ = 0, cut_right_ = 0, cut_top_ = 0, cut_bottom_ = 0;
    // Counted from the edges of what the cuts leave; page adds the cuts to them.
    unsigned left_ = 0, right_ = 0, top_ = 0, bottom_ = 0;
};

class ImagedPageOutput final : public ORDEREDSTAGE {
public:
    ImagedPageOutput(KXJOB& job, const PAGESETUP& pagesetup) : job_(job), pagesetup_(pagesetup) {}

    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) override
    {
        // Both ways share one path, so a line can't reach the file without being measured.
        return ReadBlock(input, output, line);
    }
    int ReadBlock(const SCANLINEBUF& input, SCANLINEBUF&, unsigned first) override
    {
        // Measured before any inversion, because the fill value that blankColumns compares with
        // belongs to the incoming samples.
        for (unsigned i = 0; i < input.lines; ++i) margins_.see(input.line(i), first + i);
        if (!inverts_) return OVIMG_WriteScanlineSB(*file_, input, first);
        SCRATCH scratch;
        // The input itself stays unchanged: the copy describes the same lines, but points to
        // pixels of its own in scratch.
        SCANLINEBUF inverted = input;
        inverted.pixels = scratch.bytes(input.bytes_per_line() * input.lines);
        scanlinebufNegativeTo_KeepAlpha(inverted, input);
        return OVIMG_WriteScanlineSB(*file_, inverted, first);
    }

    int PostPage() override
    {
        // Closed first, because trim reads the file and puts another one in its place.
        if (OVIMG_Close(std::move(file_))) return -1;
        RIPJOBPAGE* const page = KXFindRipJobPageOfType(job_.output_pages, PAGE_IMAGED);
        if (!page || page->files.empty()) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot find imaged page data");
            return -1;
        }
        if (trim(*page)) return -1;
        // Comes after trim, which replaces the file; mipmaps made earlier would show the margins.
        return imagingSettings().mipmaps ? OVIMG_GenerateMipmapsForFile(page->files.front().path) : 0;
    }

    bool create(PAGESETUP& pagesetup)
    {
        margins_ = MARGINS(pagesetup, *this);
        if (!margins_.leaveSomething()) return false;
        const bool grey_as_black = colourspace == CS_GREY && pagesetup.options3 & OPTION3_GREY_AS_BLACK;
        if (grey_as_black) {
            // Grey states light and black states ink, so samples are inverted as they are written:
            // at 8 bits a white 255 becomes 0, no ink. The colours and the embedded profile belong
            // to the grey page and are dropped.
            inverts_ = true;
            colourspace = CS_BLACK;
            colours.clear();
            flags &= ~RENDER_EMBEDDED_PROFILE;
        }
        // Looked up after the change from grey to black, so that file, plate and set-up all say
        // black.
        const FILEKIND kind = kindOf(colourspace);
        const std::string path =
            GetScratchFile(KXGetVariables()->print_dir + "/" + MakeValidFilename(job_.name), ".ovg");
        if (path.empty()) return false;

        // A failure before this point leaves the job's earlier pages listed; from here on they are
        // gone.
        job_.output_pages.clear();
        RIPJOBPAGE& page = job_.output_pages.emplace_back(pageOfStage(*this, PAGE_IMAGED));
        page.page_number = page_number;
        page.bits.assign(channels, output.bits);
        // The input stage divides the scale of the set-up by these, so a page imaged at 2 and
        // printed at 2 is scaled by 1.
        page.x_scale = scaleOf(pagesetup).x;
        page.y_scale = scaleOf(pagesetup).y;
        // The job has the set-up as it was given. This one lacks what the input filter does by itself.
        page.flags = lookOf(job_.pagesetup ? *job_.pagesetup : pagesetup);
        // Keeps the input stage from cropping the page a second time.
        if (pagesetup.options2 & OPTION2_TRIM) page.flags |= PAGEFLAG_TRIMMED;
        if (input_flag) page.flags |= PAGEFLAG_MARKED;
        PAGEFILE& file = page.files.emplace_back();
        file.path = path;
        file.plates.push_back({kind.plate_type, kind.plate_type});

        OVIMGHEADER header = ovimgHeader(job_, "Kelvaro Orvane", width, height, x_resolution, y_resolution, false);
        header.image_type = kind.image_type;
        header.bits = output.bits;
        // Alpha is described by alpha_flags alone: 5 channels with alpha are 4 colours.
        header.colour_count = channels - scanlinebufHaveAlpha(output);
        header.alpha_flags = scanlinebuf_OVIMGAlphaFlags(output);
        header.input_flag = input_flag;
        header.page_number = page_number;
        header.publication = job_.publication_name;
        header.section = job_.section_name;
        header.tiled = true;
        // a trimmed page gets them afterwards
        header.mipmaps = imagingSettings().mipmaps && !(pagesetup.options2 & OPTION2_TRIM);
        if (colourspace == CS_SEPARATIONS || colourspace == CS_RGB_SEPARATIONS) header.colours = colours;
        if (flags & RENDER_EMBEDDED_PROFILE && input_page) {
            header.icc_profile = input_page->icc_profile;
            page.flags |= PAGEFLAG_ICC_EMBEDDED;
            page.icc_profile_name = input_page->icc_profile_name;
        }
        // With a list of colours, the single plate entered above gives way to one for each colour.
        if (!colours.empty()) {
            page.colours = colours;
            file.plates.clear();
            for (const CMYKCOLOUR& colour : colours) file.plates.push_back({colour.channel, colour.channel});
        }
        // Changes the caller's set-up to what the file now holds. pagesetup_ was copied in the
        // constructor and keeps the earlier colour space, which trim hands on.
        pagesetup.colourspace = kind.pagesetup;
        file_ = OVIMG_Create(path, header);
        return file_ != nullptr;
    }

private:
    // Crops into a second file and renames that over the first, so the path listed in the job
    // stays right and a failed crop leaves the full page in place.
    int trim(RIPJOBPAGE& page)
    {
        const MARGINS::BOX rest = margins_.page();
        // If both sizes are unchanged, the offsets are 0 too, and there is nothing to cut.
        if (rest.width == width && rest.height == height) return 0;
        const std::string& path = page.files.front().path;
        const std::string trimmed = GetScratchFile(StripTrailingFileExtensions(path), ".ovg");
        if (trimmed.empty()) return -1;
        std::error_code error;
        // Zero means success here. A failed crop and a failed rename both end at the removal
        // below.
        if (!OVIMG_CropFileToFile(path, trimmed, rest.x, rest.y, rest.width, rest.height)) {
            std::filesystem::rename(trimmed, path, error);
            if (!error) {
                page.width = rest.width;
                page.height = rest.height;
                // A preview that exists was made before the trimming, so it is made anew, and the
                // ink counted again.
                return job_.imaged_preview.empty() ? 0 : generatePreviewAndCountInk(job_, pagesetup_);
            }
            KXLOG(LOG_LEVEL_ERROR, "Cannot replace %s: %s", path.c_str(), error.message().c_str());
        }
        // Passing error keeps a file that was never written from throwing an exception.
        std::filesystem::remove(trimmed, error);
        return -1;
    }

    KXJOB& job_;
    const PAGESETUP pagesetup_;  // as it was before this page
    std::unique_ptr<OVIMG> file_;
    MARGINS margins_;
    bool inverts_ = false;  // grey pages written as black
};

// The number that the job was received with, or counts from.
unsigned numberInDocument(const KXJOB& job)
{
    unsigned number = job.input_pages.empty() ? 0 : job.input_pages.front().page_number;
    // With a page range, a number beyond 16 bits counts by its upper half: 0x00030007 gives 3.
    if (job.flags2 & JOB2_PAGE_RANGE && number >> 16) number >>= 16;
    // Page 4 of a document that counts from 3 becomes 6. A 0 stays 0, so a page without a number
    // gets none from its place.
    return number && job.document_page > 1 ? number + job.document_page - 1 : number;
}

}  // namespace

FILEKIND kindOf(SERVER_COLOURSPACE colourspace)
{
    const auto kind = std::find_if(std::begin(kinds), std::end(kinds),
                                   [&](const FILEKIND& row) { return row.colourspace == colourspace; });
    // A colour space without a row, such as CS_NCOLOUR, gets an unknown file type and a black
    // plate, and counts as CMYK in the set-up.
    return kind != std::end(kinds) ? *kind : FILEKIND{colourspace, OVIMG_TYPE_UNKNOWN, SEP_BLACK, CS_CMYK};
}

STAGE_INIT(ovsepsOutputInit)
{
    auto stage = std::make_unique<ImagedPageOutput>(job, pagesetup);
    CopyRenderPipelineParameters(*stage, producer);
    stage->only_looks = true;
    // A number that the pipeline brings along is kept. Otherwise a page counts on from the one
    // before it, 8 after 7, and stays at 0 if that one has no number; the first page asks the job.
    if (!stage->page_number) {
        if (earlier && earlier->page_number) stage->page_number = earlier->page_number + 1;
        else if (!earlier) stage->page_number = numberInDocument(job);
    }
    return stage->create(pagesetup) ? std::move(stage) : nullptr;
}
