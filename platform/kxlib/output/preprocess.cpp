/*
 * Splits the imaged page of a screen printing job into one file for each ink that needs a film.
 * AutoSeparateCheckIfKXJobWillSeparate decides whether a job is split, and AutoSeparateFile copies
 * the planes. It asks two helpers which planes to keep: platesWithMoreThanMarks reads the lines of
 * the page to tell artwork from register marks, and planesOfLogo paints the logo to see which inks
 * it uses. All go by plane number, so the page's colour list must have the order of the image's
 * planes.
 */
#include "kxlib/output/preprocess.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/draw/logo.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/ovimg.h"

#include <algorithm>
#include <filesystem>

// Gives 1 if the job is to be separated, 0 if it is printed as it is, and -1 if its first imaged
// file can't be opened or is in colours of light. Only that first file is looked at.
int AutoSeparateCheckIfKXJobWillSeparate(const KXJOB& job, const PAGESETUP& pagesetup)
{
    if (!(pagesetup.options2 & OPTION2_SCREENPRINT)) return 0;
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!page || page->files.empty()) return 0;
    const auto image = OVIMG_Open(page->files.front().path);
    if (!image) return -1;
    const SERVER_COLOURSPACE colourspace = colourspaceFromOVIMGImagetype(OVIMG_Header(*image).image_type);
    if (colourspace == CS_GREY) return 0;  // the film of its black ink
    // A page with a single colour is already its own film, so it takes two or more to separate.
    if (!isAdditiveColourspace(colourspace)) return KXPageToColourList(*page).size() > 1;
    KXLOG(
        LOG_LEVEL_ERROR,
        "Job %s is in %s, which can't be separated into the inks of screen printing. Send it in grey, CMYK or spot colours",
        job.name.c_str(), colourspaceHumanReadableName(colourspace));
    return -1;
}

bool isBlankPlate(const OVIMG& image, unsigned plate, bool negative)
{
    // Ends at the first line with ink, so only a plate that is really blank is read to its end.
    for (unsigned line = 0; line < OVIMG_Header(image).height; ++line)
        if (!OVIMG_PlaneIsBlank(image, plate, line, negative)) return false;
    return true;
}

// Whether a plate has ink somewhere in the line that isn't solid on all plates.
static bool hasInkOfItsOwn(const SCANLINEBUF& line, unsigned plate, std::size_t plates, bool negative)
{
    const std::size_t plane_bytes = line.bytes_per_plane_line();
    // In a negative the values are the other way round: 0xFF is bare and 0 is full ink.
    const std::uint8_t *const inks = line.plane(plate), blank = negative ? 0xFF : 0, solid = negative ? 0 : 0xFF;
    std::uint8_t found = 0;
    // The plate is also compared with itself, so a tint counts even where all plates have the
    // same: 0x80 is neither blank nor solid. A register mark, 0xFF on all plates, finds nothing.
    // Whole bytes are compared, and the search can stop only between two plates, not within a
    // line.
    for (unsigned other = 0; other < plates && !found; ++other) {
        const std::uint8_t* const others = line.plane(other);
        for (std::size_t x = 0; x < plane_bytes; ++x) found |= (inks[x] != blank) & (others[x] != solid);
    }
    return found;
}

// Marks stand at the edges of a page. What is on all plates between them is lettering in their colour, which looks
// black, or one shape in several spot colours.
static unsigned edgeWithMarks(unsigned pixels, double resolution)
{
    constexpr double widest = 15 / 25.4;  // inches; layout programs take 10 mm
    // At 300 dots per inch the edge is 177 pixels. The quarter limits it on small pages, 100
    // pixels for a width of 400, so at least half the page is left between the two edges.
    return std::min(pixels / 4, static_cast<unsigned>(widest * resolution));
}

static bool hasInkBetween(const SCANLINEBUF& line, unsigned plate, unsigned edge, bool negative)
{
    const std::size_t edge_bytes = std::size_t{edge} * line.bytes_per_sample();
    const std::uint8_t blank = negative ? 0xFF : 0;
    // The start of the next plane serves as the end of this one, so the planes must follow one
    // another without a gap.
    return std::any_of(line.plane(plate) + edge_bytes, line.plane(plate + 1) - edge_bytes,
                       [=](auto ink) { return ink != blank; });
}

// Register marks are solid on all plates. A plate that has nothing else is for an ink that isn't used. On a page
// without spot colours it may also be a deep black, which then has its black film.
static std::vector<bool> platesWithMoreThanMarks(OVIMG& image, const std::vector<CMYKCOLOUR>& colours, bool negative)
{
    const std::size_t plates = colours.size();
    const bool has_spots = std::ranges::any_of(colours, [](const auto& colour) { return colour.channel >= SEP_EXTRA; });
    const auto line = scanlinebufAlloc(OVIMG_Format(OVIMG_Header(image)));
    // If the line has fewer channels than there are colours, planes and colours can't be matched.
    // All plates then count as used from the start, and no line is read.
    std::vector<bool> more(plates, line->channels < plates);
    const OVIMGHEADER& header = OVIMG_Header(image);
    const unsigned height = header.height, edge_across = edgeWithMarks(header.width, header.x_resolution),
                   edge_down = edgeWithMarks(height, header.y_resolution);
    for (unsigned y = 0; y < height; ++y) {
        std::vector<unsigned> open;
        for (unsigned plate = 0; plate < plates; ++plate) {
            // Plates that are settled or blank in this line need no pixels. The line is read only
            // if another plate is left, so little is read once most are settled.
            if (more[plate] || OVIMG_PlaneIsBlank(image, plate, y, negative)) continue;
            if (!has_spots && colours[plate].channel == SEP_BLACK) more[plate] = true;
            else open.push_back(plate);
        }
        if (open.empty()) continue;
        // After a failed read nothing is known about the rest of the page, so all plates are kept
        // rather than a film lost.
        if (OVIMG_ReadScanlineSB(image, *line, y) != 0) return std::vector<bool>(plates, true);
        // The subtraction can't fall below zero, as the edge is at most a quarter of the height.
        const bool is_at_edge = y < edge_down || y >= height - edge_down;
        for (const unsigned plate : open) {
            const bool is_black_or_spot = colours[plate].channel >= SEP_BLACK;
            // Cyan, magenta and yellow need ink of their own. For black and spot colours, ink
            // between the edges is enough, even where it is solid on all plates. Within the edges,
            // where the marks stand, only ink of their own counts for them too.
            more[plate] = hasInkOfItsOwn(*line, plate, plates, negative) ||
                          (is_black_or_spot && !is_at_edge && hasInkBetween(*line, plate, edge_across, negative));
        }
    }
    return more;
}

// Where a film holds nothing but the logo, it is printed all the same. Sheets of templates have none.
static std::vector<bool> planesOfLogo(const KXJOB& job, const PAGESETUP& pagesetup,
                                      const std::vector<CMYKCOLOUR>& colours, const ABORTFLAG& abort)
{
    std::vector<bool> printed(colours.size());
    const bool has_logo = pagesetup.options2 & OPTION2_LOGO && !isDraxelNestedKXJOB(job);
    if (!has_logo || !pagesetup.logo || pagesetup.logo->path.empty()) return printed;
    constexpr double resolution = 72;
    // A value has to exceed this to count: 5 of 255 is still taken for blank, 6 is ink.
    constexpr unsigned smallest_dot = 5;  // 2 %
    SCANLINEBUF format{.channels = unsigned(colours.size()), .colourspace = CS_SEPARATIONS};
    const auto logo =
        LOGOPICTURE::load(*pagesetup.logo, pagesetup, cmykProfileOf(pagesetup), format, colours, resolution, resolution,
                          {.is_on_film = true, .picture = keptLogoOf(job, pagesetup.logo->path)}, &abort);
    // A logo that can't be loaded or chosen keeps no plane. The artwork alone then decides.
    if (!logo || logo->choose({.width = logo->width(), .height = logo->height()}) != 0) return printed;
    const unsigned height = logo->height();
    // The width is known only once the logo is loaded, and the line buffer is made from it.
    format.width = logo->width();
    const auto line = scanlinebufAlloc(format);
    for (unsigned y = 0; y < height; ++y) {
        scanlinebufClear(*line);
        // If painting fails, the planes found up to that line stay marked.
        if (logo->paint(*line, 0) != 0) break;
        for (unsigned plane = 0; plane < format.channels; ++plane)
            if (*std::max_element(line->plane(plane), line->plane(plane + 1)) > smallest_dot) printed[plane] = true;
    }
    return printed;
}

// An empty result means that the work failed or was aborted; otherwise there is at least one file.
// The caller gets the scratch files and with them the task of removing them.
std::vector<PATHENTRY> AutoSeparateFile(const std::string& imaged_page, KXJOB& job, const PAGESETUP& pagesetup,
                                        const std::string& print_directory, const ABORTFLAG& abort,
                                        const std::function<int(KXJOB&, double)>& progress)
{
    const auto image = OVIMG_Open(imaged_page);
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!image || !page) return {};
    const std::vector<CMYKCOLOUR> colours = KXPageToColourList(*page);
    // Size and resolution carry over from the page. What describes all its planes together, such
    // as the profile, is reset, since each file holds one ink.
    OVIMGHEADER header = OVIMG_Header(*image);
    header.image_type = OVIMG_TYPE_SEPARATIONS;
    header.colour_count = 1;
    header.alpha_flags = 0;
    header.icc_profile.reset();

    std::vector<PATHENTRY> files;
    const auto add = [&](unsigned plane) {
        // The size is taken before the entry is added, so numbers start at 1. They count the
        // files, not the planes: if only the first and third plane are kept, they get 1 and 2. The
        // entry is listed before the copy starts, so a file that is only half written is removed
        // below as well.
        PATHENTRY& file = files.emplace_back(PATHENTRY{.path = GetScratchFile(print_directory + "/separation", ".ovg"),
                                                       .number = static_cast<unsigned>(files.size()) + 1});
        header.colours = {colours[plane]};
        return !file.path.empty() && OVIMG_CopyPlanes(imaged_page, file.path, {plane}, header) == 0;
    };
    const bool negative = page->flags & PAGEFLAG_NEGATIVE;
    const std::vector<bool> of_logo = planesOfLogo(job, pagesetup, colours, abort),
                            of_artwork = platesWithMoreThanMarks(*image, colours, negative);
    bool good = true;
    for (unsigned plane = 0; good && !abort && plane < colours.size(); ++plane) {
        // Reported before the plane is copied: four colours give 0, 25, 50 and 75.
        progress(job, plane * 100.0 / static_cast<double>(colours.size()));
        if (of_logo[plane] || of_artwork[plane]) good = add(plane);
    }
    // A page without any ink still gets one film, because an empty list would be taken for a
    // failure.
    if (good && !abort && files.empty()) good = add(0);
    if (good && !abort) return files;
    for (const PATHENTRY& file : files) {
        // With an error code, remove doesn't throw if a file was never written, and the remaining
        // ones are still removed.
        std::error_code ignored;
        std::filesystem::remove(file.path, ignored);
    }
    return {};
}
