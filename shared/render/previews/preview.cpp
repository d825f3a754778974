/*
 * Makes thumbnails and print previews: small pictures of a page, the former in screen colours. The
 * planes are first described as PREVIEWPLATES, from a stage or from the header of a file;
 * SCREENCOLOURS builds the conversion to RGB from that description, and PREVIEWFILE thins,
 * resamples, merges, converts and writes the lines. Its rows also feed the picture on `smaller`,
 * before their colours are converted. After the last put comes close. For a job with a stored
 * page, generatePreview runs the whole path and removes the file if it fails.
 */
#include "shared/render/previews/preview.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/seps.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/inkusage.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/system/start.h"
#include "shared/render/colour/page_colours.h"
#include "shared/render/job/job_step.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <lcms2.h>

// Fits the page into 512 by 384 with square pixels. 2000 x 3000 at resolutions 300 x 600 has
// x_shape 2 and scale 0.128, which gives 512 x 384 at 76.8 both ways.
PREVIEWSIZE thumbnailSize(unsigned width, unsigned height, double x_resolution, double y_resolution)
{
    const bool known = x_resolution > 0 && y_resolution > 0;
    // Stretches the axis with the coarser resolution; the other factor is 1. Both are 1 when a
    // resolution is missing.
    const double x_shape = known ? std::max(1.0, y_resolution / x_resolution) : 1,
                 y_shape = known ? std::max(1.0, x_resolution / y_resolution) : 1;
    // A page smaller than the box is enlarged, since the scale has no upper limit.
    const double scale = std::min(512 / (width * x_shape), 384 / (height * y_shape));
    // A side that fills the box must not lose its last pixel to a rounding error.
    const auto pixels = [](double size) { return std::max(1u, static_cast<unsigned>(size + 1e-6)); };
    return {pixels(scale * width * x_shape), pixels(scale * height * y_shape), x_resolution * scale * x_shape,
            y_resolution * scale * y_shape};
}

static void addInks(std::vector<CMYKCOLOUR>& colours, SERVER_COLOURSPACE space)
{
    // A band without a known colour still gets an empty entry, so that entry n goes on describing
    // plane n.
    for (unsigned i = 0; i < NumberofBandsFromColourSpace(space); ++i)
        colours.push_back(KXBandTypeToColour(bandTypeFromColourspaceAndChannel(space, i)).value_or(CMYKCOLOUR{}));
}

// On the screen a device spot is a colour like any other; its curve is the printer's.
static void showPlainly(CMYKCOLOUR& colour)
{
    colour.flags &= ~COLOUR_DEVICE_SPOT;
    colour.dotgain_key = {};
}

static void addDeviceSpots(std::vector<CMYKCOLOUR>& colours, const RENDEROBJECT& page)
{
    // emplace_back returns the copy in the list, so the page's own spot keeps its flag and curve.
    for (const CMYKCOLOUR& spot : page.device_spots) showPlainly(colours.emplace_back(spot));
}

// For pages whose planes are separate plates. A single plate without a colour, or with as_black,
// is shown as black; several plates without colours cannot be shown.
static std::optional<PREVIEWPLATES> separatedPlates(const RENDEROBJECT& page, const KXJOB& job, bool as_black)
{
    if (page.colour_channels == 1 && (as_black || page.colours.empty())) return PREVIEWPLATES{.colourspace = CS_BLACK};
    if (page.colours.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Encountered multiple separations. Not supported");
        return std::nullopt;
    }
    PREVIEWPLATES plates{
        .colourspace = page.colourspace, .colours = page.colours, .printer_inks = isDraxelNestedKXJOB(job)};
    if (!page.device_spots.empty()) std::ranges::for_each(plates.colours, showPlainly);
    // The page's colours may already include the device spots. With 6 channels and 6 colours
    // nothing is added; with 4 colours the spots supply the rest.
    if (plates.colours.size() < page.colour_channels) addDeviceSpots(plates.colours, page);
    return plates;
}

// Process inks come first, the others count on from the first extra plate.
static std::optional<PREVIEWPLATES> inkPlates(const RENDEROBJECT& page, SERVER_COLOURSPACE joined)
{
    // `joined` is the colour space left after the CMYK set in front has been merged into the
    // other, so a difference from the page's own means two sets.
    PREVIEWPLATES plates{
        .colourspace = joined, .two_sets = joined != page.colourspace, .printer_inks = joined == CS_CMYKNCOLOUR};
    // An empty list is the sign for SCREENCOLOURS::create that no plates are needed: CMYK goes
    // through a profile, black is inverted.
    if ((joined == CS_CMYK || joined == CS_BLACK) && page.device_spots.empty()) return plates;
    // The colour space of an N-colour page doesn't tell its inks; they come from the paper
    // profile, and without one the list stays empty and fails below.
    if (joined != CS_CMYKNCOLOUR) addInks(plates.colours, joined);
    else if (page.colourspace_paper_profile) plates.colours = PaperprofileToColourList(*page.colourspace_paper_profile);
    // Left in, a coating would have an entry but no plane, and the inks behind it would be paired
    // with the wrong planes.
    if (plates.two_sets)  // the second one has no white or varnish
        std::erase_if(plates.colours, [](const CMYKCOLOUR& ink) { return isCoating(ink.band_type); });
    if (plates.colours.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot retrieve colours for plate");
        return std::nullopt;
    }
    // Added after the check for an empty list, so that spots alone can't hide missing process
    // inks.
    addDeviceSpots(plates.colours, page);
    const unsigned process = joined == CS_BLACK ? 1 : 4;
    // After four process inks, entry 4 gets SEP_EXTRA and entry 5 SEP_EXTRA + 1. After black
    // alone, entry 1 already gets SEP_EXTRA.
    for (unsigned i = process; i < plates.colours.size(); ++i) plates.colours[i].channel = SEP_EXTRA + i - process;
    return plates;
}

// Tells what the planes are once two sets are merged, the form in which PREVIEWFILE passes its
// rows on. `as_black` matters for separations alone. Nullopt comes after a logged error.
std::optional<PREVIEWPLATES> previewPlates(const RENDEROBJECT& page, const KXJOB& job, bool as_black)
{
    switch (page.colourspace) {
    case CS_RGB:
        // Plain RGB has three planes and no room for spots, so such a page is treated as plates:
        // red, green and blue from its colours, then the spots.
        if (!page.device_spots.empty()) {
            PREVIEWPLATES plates{.colourspace = CS_RGB_SEPARATIONS, .colours = page.colours};
            addDeviceSpots(plates.colours, page);
            return plates;
        }
        [[fallthrough]];
    case CS_GREY:
    case CS_LAB: return PREVIEWPLATES{.colourspace = page.colourspace};
    case CS_BLACK: return inkPlates(page, CS_BLACK);
    case CS_CMYK:
    case CS_CMYK_AND_CMYK: return inkPlates(page, CS_CMYK);
    case CS_HEXACHROME:
    case CS_CMYK_AND_HEXACHROME: return inkPlates(page, CS_HEXACHROME);
    case CS_CMYKRGB:
    case CS_CMYK_AND_CMYKRGB: return inkPlates(page, CS_CMYKRGB);
    case CS_CMYKNCOLOUR:
    case CS_CMYK_AND_NCOLOUR: return inkPlates(page, CS_CMYKNCOLOUR);
    case CS_SEPARATIONS:
    case CS_RGB_SEPARATIONS: return separatedPlates(page, job, as_black);
    default:
        KXLOG(LOG_LEVEL_ERROR, "Unknown colourspace %s encountered", colourspaceHumanReadableName(page.colourspace));
        return std::nullopt;
    }
}

static std::string monitorProfile() { return iccPath("monitors/sRGB.icc"); }

// For RGB and grey with a profile of their own, CMYK and L*a*b*.
static std::unique_ptr<KXCMS> transformToScreen(SERVER_COLOURSPACE colourspace, const PAGESETUP& pagesetup,
                                                const std::string& embedded)
{
    CMSREQUEST request{.destination = cmsSigRgbData, .destination_profile = monitorProfile()};
    if (colourspace == CS_CMYK) {
        request.source = cmsSigCmykData;
        // A profile that came with the page goes before the one of the page setup. The intent is
        // fixed here; the page setup's applies to the other spaces.
        request.source_profile = embedded.empty() ? cmykProfileOf(pagesetup) : embedded;
        request.intent = INTENT_RELATIVE_COLORIMETRIC;
    } else {
        request.source = colourspace == CS_LAB    ? cmsSigLabData
                         : colourspace == CS_GREY ? cmsSigGrayData
                                                  : cmsSigRgbData;
        // L*a*b* is independent of a device, so no source profile is given, even if the page
        // brought one.
        if (colourspace != CS_LAB) request.source_profile = embedded;
        request.intent = toIccIntent(static_cast<int>(colourspace == CS_LAB ? pagesetup.intent : pagesetup.intent_rgb));
    }
    auto transform = KXCMSInit(request);
    if (!transform)
        KXLOG(LOG_LEVEL_ERROR, colourspace == CS_CMYK ? "CMS initialisation failed" : "Cannot initialise CMS");
    return transform;
}

// The way for pages with a list of inks. Null if a dot gain curve cannot be loaded or the renderer
// cannot be made.
static std::unique_ptr<PLATESRENDERER> platesToScreen(const PREVIEWPLATES& plates, const PAGESETUP& pagesetup,
                                                      const std::string& embedded)
{
    PLATESREQUEST request{.colours = plates.colours,
                          .press_profile = embedded.empty() ? cmykProfileOf(pagesetup) : embedded,
                          .output_profile = monitorProfile(),
                          .cmyk_profile = cmykProfileOf(pagesetup),
                          .intent = toIccIntent(static_cast<int>(pagesetup.intent)),
                          .rgb_plates = plates.colourspace == CS_RGB_SEPARATIONS};
    // For RGB plates an embedded profile describes the light of the page; without one they are
    // taken for the monitor's RGB.
    if (request.rgb_plates) request.rgb_profile = embedded.empty() ? monitorProfile() : embedded;
    // Zero for RGB plates keeps the loop below from naming press inks for them.
    const unsigned inks = request.rgb_plates ? 0 : numChannelsICCProfile(request.press_profile);
    // A press profile with more than four channels gets the names of its inks, in plate order: 7
    // channels and 9 plates give 7 names, and the last two plates are extra.
    for (unsigned i = 0; inks > 4 && i < std::min<std::size_t>(inks, plates.colours.size()); ++i)
        request.press_inks.push_back({.name = plates.colours[i].name});
    // Changes the request's copies; the caller's plates keep their N-colour flag.
    for (CMYKCOLOUR& colour : request.colours)
        if (colour.flags & COLOUR_NCOLOUR) colour.flags = (colour.flags & ~COLOUR_NCOLOUR) | COLOUR_LAB;
    return loadDotgainCurves(request) ? KX_PlatesRendererInitCMYKCOLOUR(request) : nullptr;
}

// Leaves convertColours one of three ways: a transform, a plates renderer, or neither when planes
// can be copied or inverted directly. Null means that a profile could not be stored or a
// conversion could not be built.
std::unique_ptr<SCREENCOLOURS> SCREENCOLOURS::create(const PREVIEWPLATES& plates, const PAGESETUP& pagesetup,
                                                     std::span<const std::uint8_t> profile)
{
    std::unique_ptr<SCREENCOLOURS> screen(new SCREENCOLOURS);
    screen->colourspace_ = plates.colourspace;
    // Black with spots has a colour list and goes to the plates renderer.
    const bool black_alone = plates.colourspace == CS_BLACK && plates.colours.empty();
    const bool light = plates.colourspace == CS_RGB || plates.colourspace == CS_GREY;
    if (black_alone || (light && profile.empty())) return screen;

    // Declared out here so that the scratch file's owner lives until the conversion has been built
    // from its path.
    std::optional<SCRATCHPROFILE> file;
    if (!profile.empty()) file.emplace(profile);
    const std::string embedded = file ? file->path : "";
    // No path although there was a profile: it could not be written.
    if (file && embedded.empty()) return nullptr;
    // Stays empty for other pages, so convertColours has no inks to join for them.
    if (plates.printer_inks) screen->joined_inks_ = plates.colours;
    if (plates.colours.empty()) screen->transform_ = transformToScreen(plates.colourspace, pagesetup, embedded);
    else screen->plates_ = platesToScreen(plates, pagesetup, embedded);
    return screen->transform_ || screen->plates_ ? std::move(screen) : nullptr;
}

// Converts the colour planes and leaves alpha to convert(). A result other than 0 is a failure.
int SCREENCOLOURS::convertColours(const SCANLINEBUF& line, SCANLINEBUF& rgb) const
{
    const std::size_t plane = line.bytes_per_plane_line();
    if (transform_) return KXCMSConvert(*transform_, line.pixels, rgb.pixels, line.width);
    if (plates_) {
        SCRATCH scratch;
        // Joining the inks changes the planes in place, so it works on a copy; the caller's line
        // stays as it was.
        std::uint8_t* const inks = scratch.bytes(line.bytes_per_line());
        std::memcpy(inks, line.pixels, line.bytes_per_line());
        joinLighterInks(joined_inks_, inks, plane);
        return KX_PlatesRendererPaint(*plates_, CS_RGB, rgb.pixels, plane, inks, plane, line.width);
    }
    // Black ink is inverted into all three channels, so 255 becomes 0. Grey repeats its one plane,
    // and RGB is copied plane by plane.
    for (unsigned channel = 0; channel < 3; ++channel)
        if (colourspace_ == CS_BLACK) bufNegative(line.pixels, rgb.plane(channel), plane);
        else std::memcpy(rgb.plane(channel), line.plane(colourspace_ == CS_RGB ? channel : 0), plane);
    return 0;
}

int SCREENCOLOURS::convert(const SCANLINEBUF& line, SCANLINEBUF& rgb) const
{
    if (!scanlinebufHaveAlpha(line)) return convertColours(line, rgb);
    // Premultiplied ink fades to paper, premultiplied light to black: the colours are converted without their alpha.
    SCRATCH scratch;
    // `result` shares its pixels with `rgb`, so writing to it fills the target. `straight` gets
    // pixels of its own, because taking the alpha out works in place.
    SCANLINEBUF straight = line, result = rgb;
    straight.pixels = scratch.bytes(line.bytes_per_line());
    std::memcpy(straight.pixels, line.pixels, line.bytes_per_line());
    scanlinebufUnpremultiplyAlpha(straight);
    // The pixels of `result` are written without alpha multiplied in, and its flags have to say so
    // until the end.
    result.flags = straight.flags;
    if (convertColours(straight, result) || scanlinebufCopyAlpha(result, straight)) return -1;
    // Differing flags mean that the caller wants premultiplied colours, so alpha is multiplied in
    // again; with equal flags the straight colours are what was asked for.
    if (result.flags != rgb.flags) scanlinebufPremultiplyAlpha(result);
    return 0;
}

// `format` and `height` describe the source lines, `header` the picture. Without `screen` the rows
// are written in the colours of their plates.
std::unique_ptr<PREVIEWFILE> PREVIEWFILE::create(const std::string& path, const OVIMGHEADER& header,
                                                 const SCANLINEBUF& format, unsigned height,
                                                 const PREVIEWPLATES& plates, std::unique_ptr<SCREENCOLOURS> screen)
{
    std::unique_ptr<PREVIEWFILE> preview(new PREVIEWFILE);
    SCANLINEBUF row = format;
    // writeRow merges with 8 bits, so the rows are fixed at that depth.
    row.bits = 8;
    preview->is_thumbnail_ = !header.tiled;
    constexpr unsigned enough_lines = 8;  // for a row of a thumbnail: more of them don't make it smoother
    // 9000 lines for 384 rows are 23 a row, and 23 / 8 = 2, so every second line is used. Print
    // previews keep a step of 1.
    if (preview->is_thumbnail_) preview->line_step_ = std::max(1u, height / header.height / enough_lines);
    preview->resampler_ = resampleInit({.source_width = format.width,
                                        .source_height = (height - 1) / preview->line_step_ + 1,
                                        .width = header.width,
                                        .height = header.height,
                                        .format = row,
                                        .quick = imagingSettings().quick_preview});
    if (!preview->resampler_) {
        KXLOG(LOG_LEVEL_ERROR, "cannot set up resampling");
        return nullptr;
    }
    row.width = header.width;
    preview->row_ = scanlinebufAlloc(row);
    // Finds the plate of the second set that each of C, M, Y and K belongs to. Inks in the order
    // K, C, M, Y give 1, 2, 3, 0. An ink not in the list, as in plain CMYK with its empty list,
    // keeps its own position.
    for (unsigned ink = 0; plates.two_sets && ink < 4; ++ink) {  // N-colour printers have their inks in any order
        const auto plate = std::ranges::find(plates.colours, BANDTYPE(BAND_CYAN + ink), &CMYKCOLOUR::band_type);
        preview->first_set_.push_back(
            plate == plates.colours.end() ? ink : static_cast<unsigned>(plate - plates.colours.begin()));
    }
    if (screen) preview->rgb_ = scanlinebufAlloc(OVIMG_Format(header));
    preview->screen_ = std::move(screen);
    // Opened after the resampler has been made, so a failure there leaves the path alone.
    preview->file_ = OVIMG_Create(path, header);
    if (!preview->file_) {
        KXLOG(LOG_LEVEL_ERROR, "cannot create preview file %s", path.c_str());
        return nullptr;
    }
    return preview;
}

int PREVIEWFILE::put(const SCANLINEBUF& lines, unsigned first)
{
    for (unsigned i = 0; i < lines.lines; ++i) {
        const unsigned number = (first + i) / line_step_;
        if ((first + i) % line_step_ || !resampler_->needs(number)) continue;
        if (resampler_->put(lines.line(i), number)) return -1;
        // A line may complete no row, or several when the picture is taller than its source.
        while (resampler_->get(*row_))
            if (writeRow()) return -1;
    }
    return 0;
}

// Finishes one resampled row: merge the sets, feed `smaller`, convert, write. With a single set
// first_set_ is empty, and the merging and skipping do nothing.
int PREVIEWFILE::writeRow()
{
    SCANLINEBUF row = row_->line(0);
    const auto inks = static_cast<unsigned>(first_set_.size());
    // The first set goes into the second, not the other way round, so nothing has to be moved.
    // With first_set_ 1, 2, 3, 0 cyan goes from plane 0 to plane 4 + 1.
    for (unsigned ink = 0; ink < inks; ++ink)
        mergeSubtractiveBuffersUsingMasks(row.plane(inks + first_set_[ink]), row.plane(ink), nullptr, nullptr,
                                          row.width, 8, 1, row.bytes_per_plane_line());
    // Steps over the merged set. `row` is a view, so row_ itself keeps its start and all its
    // planes for the next get.
    row.pixels = row.plane(inks);
    row.channels -= inks;
    // Has to come before the conversion to RGB: the other picture was set up for these planes.
    // rows_ is still the number of this row.
    if (smaller && smaller->put(row, rows_)) return -1;
    if (screen_) {
        if (screen_->convert(row, *rgb_)) return -1;
        row = rgb_->line(0);
    }
    const unsigned number = rows_++;
    if (OVIMG_WriteScanlineSB(*file_, row, number)) {
        KXLOG(LOG_LEVEL_ERROR, "Error occured while writing %s", is_thumbnail_ ? "thumbnail file" : "printPreview");
        return -1;
    }
    // A thumbnail is watched while it grows, so rows 0, 16, 32 and so on are flushed.
    return is_thumbnail_ && number % 16 == 0 ? OVIMG_Flush(*file_) : 0;
}

// The smaller picture ends first, and its failure returns before this file is closed. The file is
// given away here, so put and height() belong before it.
int PREVIEWFILE::close() { return smaller && smaller->close() ? -1 : OVIMG_Close(std::move(file_)); }

// The rows as `smaller` receives them: after merging, before conversion to RGB.
SCANLINEBUF PREVIEWFILE::rowFormat() const
{
    SCANLINEBUF format = row_->line(0);
    format.channels -= static_cast<unsigned>(first_set_.size());
    return format;
}

unsigned PREVIEWFILE::height() const { return OVIMG_Header(*file_).height; }

static constexpr const char* software = "Kelvaro Orvane Preview Pipeline";

OVIMGHEADER thumbnailHeader(const KXJOB& job, const PREVIEWSIZE& size, unsigned alpha_flags)
{
    OVIMGHEADER header =
        ovimgHeader(job, software, size.width, size.height, size.x_resolution, size.y_resolution, true);
    // PREVIEWFILE::create takes the format of its RGB buffer from the header, so this type has to
    // match what SCREENCOLOURS delivers.
    header.image_type = OVIMG_TYPE_RGB;
    header.alpha_flags = alpha_flags;
    return header;
}

// Leaves the image type as ovimgHeader set it, where a thumbnail is forced to RGB.
OVIMGHEADER printPreviewHeader(const KXJOB& job, const PREVIEWSIZE& size, unsigned alpha_flags)
{
    OVIMGHEADER header =
        ovimgHeader(job, software, size.width, size.height, size.x_resolution, size.y_resolution, false);
    header.alpha_flags = alpha_flags;
    header.mipmaps = imagingSettings().mipmaps;
    return header;
}

// Deletes the job's previous picture of that kind and records the new path in the job. makePreview
// takes an empty path as failure.
std::string newThumbnail(KXJOB& job, bool rendered)
{
    std::string& name = rendered ? job.rendered_preview : job.imaged_preview;
    std::error_code ignored;
    if (!name.empty()) std::filesystem::remove(name, ignored);
    return name = GetScratchFile(KXGetVariables()->print_dir + "/preview", ".ovg");
}

// What the planes of a file are. Empty after logging.
static std::optional<PREVIEWPLATES> platesOfFile(const OVIMGHEADER& header, const KXJOB& job)
{
    // previewPlates asks a stage, so what the header tells is put into one. It has no device
    // spots; such inks are among the header's colours.
    RENDEROBJECT page;
    page.colourspace = colourspaceFromOVIMGImagetype(header.image_type);
    page.colours = header.colours;
    page.colour_channels = scanlinebufColours(OVIMG_Format(header));
    // Some other image types also map to separations; they are refused, because their planes are
    // not described by a colour list.
    if (page.colourspace == CS_SIX_COLOUR ||
        (page.colourspace == CS_SEPARATIONS && header.image_type != OVIMG_TYPE_SEPARATIONS)) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported imagetype %d encountered", static_cast<int>(header.image_type));
        return std::nullopt;
    }
    // Print previews of a press with many inks have the image type of separated RGB.
    const auto is_light = [](const CMYKCOLOUR& colour) {
        return colour.channel >= SEP_RED && colour.channel <= SEP_BLUE;
    };
    // Without a red, green or blue plate the planes are inks, and showing them as light would turn
    // the picture round.
    if (page.colourspace == CS_RGB_SEPARATIONS && std::ranges::none_of(page.colours, is_light))
        page.colourspace = CS_SEPARATIONS;
    return previewPlates(page, job, false);
}

// Reads the stored page in blocks and writes the thumbnail, counting ink on the way if asked. On
// failure it may leave an unfinished file, which generatePreview removes.
static int makePreview(KXJOB& job, const PAGESETUP& pagesetup, const RIPJOBPAGE& page, bool count_ink)
{
    const std::string path = newThumbnail(job, false), &from = page.files.front().path;
    auto source = path.empty() ? nullptr : OVIMG_Open(from);
    if (!source) return -1;
    const OVIMGHEADER whole = OVIMG_Header(*source);
    const PREVIEWSIZE size = thumbnailSize(whole.width, whole.height, whole.x_resolution, whole.y_resolution);
    // Ink needs the full-size page, so a smaller level is opened only without counting. `whole`
    // still describes the full page.
    if (!count_ink && !(source = OVIMG_Open(from, 2 * size.width))) return -1;  // a smaller level of the file will do
    SCANLINEBUF format = OVIMG_Format(OVIMG_Header(*source));
    const unsigned height = OVIMG_Header(*source).height;

    const auto plates = platesOfFile(whole, job);
    auto screen = plates ? SCREENCOLOURS::create(*plates, pagesetup) : nullptr;
    if (!screen) return -1;
    const auto preview = PREVIEWFILE::create(path, thumbnailHeader(job, size, whole.alpha_flags), format, height,
                                             *plates, std::move(screen));
    if (!preview) return -1;

    INKUSAGE ink(KXPageToColourList(page), nullptr);
    format.lines = 16;
    const auto lines = scanlinebufAlloc(format);
    for (unsigned first = 0; first < height; first += lines->lines) {
        // The last block is cut to what is left: 40 lines go as 16, 16 and 8, and the loop steps
        // by the size just read.
        lines->lines = std::min(lines->lines, height - first);
        if (OVIMG_ReadScanlineSB(*source, *lines, first) || (count_ink && ink.add(*lines)) ||
            preview->put(*lines, first)) {
            KXLOG(LOG_LEVEL_ERROR, "Error occured while generating thumbnail file");
            return -1;
        }
    }
    if (preview->close()) return -1;
    if (!count_ink) return 0;
    // Reached after a successful close, so a failed picture adds no ink to the job. The source is
    // still the full-size file, so `height` belongs to `whole.width`.
    return updateInkUsageOfPagetypeForKXJOB(job, ink, PAGE_IMAGED_INK, whole.width, height, whole.x_resolution,
                                            whole.y_resolution);
}

static int generatePreview(KXJOB& job, const PAGESETUP& pagesetup, bool count_ink)
{
    const RIPJOBPAGE* page = imagedPageOf(job);
    // Without an imaged page, the print preview serves as the source.
    if (!page) page = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT_PREVIEW);
    if (!page || page->files.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "job %s contains no imaged pages", job.name.c_str());
        return -1;
    }
    if (!makePreview(job, pagesetup, *page, count_ink)) return 0;
    std::error_code ignored;
    std::filesystem::remove(job.imaged_preview, ignored);
    return -1;
}

int KXGeneratePreview(KXJOB& job, const PAGESETUP& pagesetup) { return generatePreview(job, pagesetup, false); }
// Reads the page at full size for the ink totals, so it costs more than KXGeneratePreview, which
// may start from a smaller level.
int generatePreviewAndCountInk(KXJOB& job, const PAGESETUP& pagesetup) { return generatePreview(job, pagesetup, true); }
