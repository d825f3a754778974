/*
 * Shrinks a page to a small picture in screen colours. previewPlates tells what the planes are,
 * SCREENCOLOURS::create turns that into a colour conversion, and PREVIEWFILE takes lines through
 * resampling, merging, conversion and writing, row by row. Lines go in through put, and close ends
 * the file; another PREVIEWFILE may hang on `smaller` and is fed with the rows of the first.
 * KXGeneratePreview drives all this for a job and deletes the picture when a step fails.
 */
#include "shared/render/preview.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/inkusage.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/store/settings.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cstring>
#include <filesystem>

// Fits the page into 512 by 384 with square pixels. 3000 x 2000 at resolutions 600 x 300 has
// y_shape 2 and scale min(0.171, 0.096) = 0.096, which gives 288 x 384 at 57.6 both ways.
PREVIEWSIZE thumbnailSize(unsigned width, unsigned height, double x_resolution, double y_resolution)
{
    const bool known = x_resolution > 0 && y_resolution > 0;
    const double x_shape = known ? std::max(1.0, y_resolution / x_resolution) : 1, y_shape = known ? std::max(1.0, x_resolution / y_resolution) : 1;
    // The tighter side decides. Nothing holds the scale below 1, so a page of 100 x 100 grows to
    // 384 x 384.
    const double scale = std::min(512 / (width * x_shape), 384 / (height * y_shape));
    // A side that fills the box must not lose its last pixel to a rounding error.
    const auto pixels = [](double size) { return std::max(1u, static_cast<unsigned>(size + 1e-6)); };
    return {pixels(scale * width * x_shape), pixels(scale * height * y_shape), x_resolution * scale * x_shape, y_resolution * scale * y_shape};
}

// Process inks come first, the others count on from the first extra plate.
static bool addInks(std::vector<CMYKCOLOUR>& colours, std::initializer_list<BANDTYPE> inks)
{
    for (const BANDTYPE ink : inks) {
        const auto colour = KXBandTypeToColour(ink);
        if (!colour) return false;
        colours.push_back(*colour);
    }
    return true;
}

// Says what the planes of a row mean once PREVIEWFILE has merged two sets of CMYK. An empty colour
// list tells SCREENCOLOURS::create that the colour space alone is enough. Nullopt: an ink has no
// known colour, or the planes cannot be shown.
std::optional<PREVIEWPLATES> previewPlates(const RENDEROBJECT& page, bool as_black)
{
    PREVIEWPLATES plates{.colourspace = page.colourspace};
    std::vector<CMYKCOLOUR>& colours = plates.colours;
    const auto process = {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
    bool made = true;
    switch (page.colourspace) {
    case CS_BLACK: case CS_GREY: case CS_RGB: case CS_LAB:
        return plates;
    case CS_CMYK_AND_CMYK:
        // A CMYK set stands in front of the page's other set. The colour space becomes that of the
        // merged set, and the shared case below lists its inks.
        plates.two_sets = true;
        plates.colourspace = CS_CMYK;
        [[fallthrough]];
    case CS_CMYK:
        // Without a list, plain CMYK goes through a profile conversion; once there are spots, the
        // process inks need entries too.
        if (page.device_spots.empty()) return plates;
        made = addInks(colours, process);
        break;
    case CS_CMYK_AND_HEXACHROME:
        plates.two_sets = true;
        plates.colourspace = CS_HEXACHROME;
        [[fallthrough]];
    case CS_HEXACHROME:
        made = addInks(colours, process) && addInks(colours, {BAND_ORANGE, BAND_GREEN});
        break;
    case CS_CMYK_AND_CMYKRGB:
        plates.two_sets = true;
        plates.colourspace = CS_CMYKRGB;
        [[fallthrough]];
    case CS_CMYKRGB:
        made = addInks(colours, process) && addInks(colours, {BAND_RED, BAND_RGB_GREEN, BAND_BLUE});
        break;
    case CS_CMYK_AND_NCOLOUR:
        plates.two_sets = true;
        plates.colourspace = CS_CMYKNCOLOUR;
        [[fallthrough]];
    case CS_CMYKNCOLOUR:
        // The inks of an N-colour page are known from its paper profile alone; without one the
        // list stays empty and the page is given up.
        if (page.colourspace_paper_profile) colours = PaperprofileToColourList(*page.colourspace_paper_profile);
        made = !colours.empty();
        break;
    case CS_SEPARATIONS: case CS_RGB_SEPARATIONS:
        // as_black ignores the colours, so a single plate shows as black whatever its ink, and
        // several plates are refused.
        if (!as_black) colours = page.colours;
        if (colours.empty()) {
            if (page.colour_channels != 1) {
                KXLOG(LOG_LEVEL_ERROR, "Encountered multiple separations. Not supported");
                return std::nullopt;
            }
            plates.colourspace = CS_BLACK;
            return plates;
        }
        if (!page.device_spots.empty())
            for (CMYKCOLOUR& colour : colours) colour.flags &= ~COLOUR_DEVICE_SPOT, colour.dotgain_key = {};
        // The colours may already cover the device spots: with 6 channels, 6 colours are complete,
        // while 4 get the spots added below.
        if (colours.size() >= page.colour_channels) return plates;
        break;
    default:
        KXLOG(LOG_LEVEL_ERROR, "Unknown colourspace %s encountered", colourspaceHumanReadableName(page.colourspace));
        return std::nullopt;
    }
    if (!made) return std::nullopt;
    for (CMYKCOLOUR spot : page.device_spots) {
        spot.flags &= ~COLOUR_DEVICE_SPOT;
        spot.dotgain_key = {};
        colours.push_back(std::move(spot));
    }
    // The fifth ink gets SEP_EXTRA, the sixth SEP_EXTRA + 1 and so on. Separations keep the
    // channels they came with.
    if (plates.colourspace != CS_SEPARATIONS && plates.colourspace != CS_RGB_SEPARATIONS)
        for (std::size_t i = 4; i < colours.size(); ++i) colours[i].channel = static_cast<unsigned>(SEP_EXTRA + i - 4);
    return plates;
}

// The profile that shows CMYK: the document's, unless that has other inks.
static std::string cmykProfile(const PAGESETUP& pagesetup)
{
    const std::string server = "match/" + KXGetVariables()->match_profile;
    const std::string wanted = pagesetup.press_profile.empty() ? server : pagesetup.press_profile;
    // A profile with more inks doesn't fit four planes. The one from the system settings takes its
    // place if its file exists, and failing that the server's.
    if (!isMulticolourICCProfile(wanted)) return iccPath(wanted);
    const auto settings = KXGetSystemSettings();
    std::error_code ignored;
    if (settings && !settings->match_profile.empty())
        if (const std::string path = iccPath(settings->match_profile); std::filesystem::exists(path, ignored)) return path;
    return iccPath(server);
}

// Ends in one of three states that convert() tells apart: a transform where a profile describes
// the planes, a plates renderer for a list of inks, or neither where planes are copied or
// inverted. Null means failure.
std::unique_ptr<SCREENCOLOURS> SCREENCOLOURS::create(const PREVIEWPLATES& plates, const PAGESETUP& pagesetup, std::span<const std::uint8_t> profile)
{
    std::unique_ptr<SCREENCOLOURS> screen(new SCREENCOLOURS);
    screen->colourspace_ = plates.colourspace;
    const bool light = plates.colourspace == CS_BLACK || plates.colourspace == CS_GREY || plates.colourspace == CS_RGB;
    if (light && profile.empty()) return screen;

    const std::string monitor = iccPath("monitors/sRGB.icc");
    const unsigned intent = toIccIntent(static_cast<int>(light ? pagesetup.intent_rgb : pagesetup.intent));
    // The requests below name profiles by path, so an embedded one needs a scratch file. It is
    // deleted once the conversion is built.
    const std::string embedded = profile.empty() ? "" : ICCSaveScractchFileProfileMembased(profile);
    if (!profile.empty() && embedded.empty()) return nullptr;

    if (plates.colours.empty()) {
        CMSREQUEST request{.destination = 0x52474220, .destination_profile = monitor, .intent = intent};
        request.source = plates.colourspace == CS_LAB ? 0x4C616220 : plates.colourspace == CS_CMYK ? 0x434D594B : 0x52474220;
        // CMYK goes by the press profile and a fixed intent, even if the page brought a profile;
        // the other spaces use the embedded one.
        if (plates.colourspace == CS_CMYK) request.source_profile = cmykProfile(pagesetup), request.intent = 1;
        else request.source_profile = embedded;
        screen->transform_ = KXCMSInit(request);
        if (!screen->transform_) KXLOG(LOG_LEVEL_ERROR, "Cannot initialise CMS");
    } else {
        PLATESREQUEST request{.colours = plates.colours, .press_profile = cmykProfile(pagesetup), .output_profile = monitor, .intent = intent};
        request.rgb_plates = plates.colourspace == CS_RGB_SEPARATIONS;
        if (request.rgb_plates) request.rgb_profile = embedded.empty() ? monitor : embedded;
        bool usable = true;
        for (CMYKCOLOUR& colour : request.colours) {
            if (colour.flags & COLOUR_NCOLOUR) colour.flags = (colour.flags & ~COLOUR_NCOLOUR) | COLOUR_LAB;
            // Added before the key is looked at, so that curve n belongs to colour n; a colour
            // without a key keeps a default curve.
            KXDOTGAINCURVE& curve = request.dotgain.emplace_back();
            if (!colour.dotgain_key.isSet()) continue;
            const auto stored = KXGetDBFileUsingKey(colour.dotgain_key);
            if (!stored || stored->table.empty()) {
                KXLOG(LOG_LEVEL_ERROR, stored ? "dotgain curve is empty" : "Cannot load requested dotgain curve");
                // Leaves by the flag and not by a return, because the scratch profile still has to
                // be deleted.
                usable = false;
                break;
            }
            curve = *stored;
        }
        if (usable) screen->plates_ = KX_PlatesRendererInitCMYKCOLOUR(request);
    }
    std::error_code ignored;
    if (!embedded.empty()) std::filesystem::remove(embedded, ignored);
    return screen->transform_ || screen->plates_ ? std::move(screen) : nullptr;
}

int SCREENCOLOURS::convert(const SCANLINEBUF& line, SCANLINEBUF& rgb) const
{
    const std::size_t plane = line.bytes_per_plane_line();
    int result = 0;
    if (transform_) result = KXCMSConvert(*transform_, line.pixels, rgb.pixels, line.width);
    else if (plates_) result = KX_PlatesRendererPaint(*plates_, CS_RGB, rgb.pixels, plane, line.pixels, plane, line.width);
    else
        for (unsigned channel = 0; channel < 3; ++channel) {
            // Ink and light run opposite ways: full black, 255, becomes 0 in all three channels.
            // Grey repeats its one plane, RGB copies plane by plane.
            if (colourspace_ == CS_BLACK) bufNegative(line.pixels, rgb.plane(channel), plane);
            else std::memcpy(rgb.plane(channel), line.plane(colourspace_ == CS_RGB ? channel : 0), plane);
        }
    // Alpha is copied after a successful conversion, if the target has a plane for it.
    return result || !scanlinebufHaveAlpha(rgb) ? result : scanlinebufCopyAlpha(rgb, line);
}

std::unique_ptr<PREVIEWFILE> PREVIEWFILE::create(const std::string& path, const OVIMGHEADER& header, const SCANLINEBUF& format, unsigned height,
                                                 const PREVIEWPLATES& plates, std::unique_ptr<SCREENCOLOURS> screen)
{
    std::unique_ptr<PREVIEWFILE> preview(new PREVIEWFILE);
    SCANLINEBUF row = format;
    row.bits = 8;
    preview->resampler_ = resampleInit({.source_width = format.width, .source_height = height, .width = header.width, .height = header.height,
                                        .format = row, .quick = imagingSettings().quick_preview});
    if (!preview->resampler_) {
        KXLOG(LOG_LEVEL_ERROR, "cannot set up resampling");
        return nullptr;
    }
    row.width = header.width;
    preview->row_ = scanlinebufAlloc(row);
    preview->two_sets_ = plates.two_sets;
    preview->grows_ = !header.tiled;     // clients watch it
    // The buffer's format comes from the header, so the header's image type has to be what
    // `screen` makes. Without `screen` the rows are written unconverted.
    if (screen) preview->rgb_ = scanlinebufAlloc(OVIMG_Format(header));
    preview->screen_ = std::move(screen);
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
        if (!resampler_->needs(first + i)) continue;
        if (resampler_->put(lines.line(i), first + i)) return -1;
        // One line may complete no row, or several when the picture is taller than its source.
        while (resampler_->get(*row_))
            if (writeRow()) return -1;
    }
    return 0;
}

int PREVIEWFILE::writeRow()
{
    // A view: taking channels off it leaves row_ with all its planes for the next get.
    SCANLINEBUF row = row_->line(0);
    if (two_sets_) {
        const std::size_t set = 4 * row.bytes_per_plane_line();
        mergeSubtractiveBuffersUsingMasks(row.pixels, row.pixels + set, nullptr, nullptr, row.width, 8, 4, row.bytes_per_plane_line());
        // The first set now holds both, so the planes after the second move up over it. Of 10
        // planes, 8 and 9 become 4 and 5, and 6 channels remain. The ranges overlap when more than
        // four planes follow.
        std::memmove(row.pixels + set, row.pixels + 2 * set, row.bytes_per_line() - 2 * set);
        row.channels -= 4;
    }
    // Comes before the conversion, so the smaller picture gets the merged planes and can convert
    // them itself. rows_ is still the number of this row.
    if (smaller && smaller->put(row, rows_)) return -1;
    if (screen_) {
        if (screen_->convert(row, *rgb_)) return -1;
        row = rgb_->line(0);
    }
    const unsigned number = rows_++;
    if (OVIMG_WriteScanlineSB(*file_, row, number)) {
        KXLOG(LOG_LEVEL_ERROR, "Error occured while writing thumbnail file");
        return -1;
    }
    // Rows 0, 16, 32 and so on are flushed, so a reader sees the picture from its first row.
    return grows_ && number % 16 == 0 ? OVIMG_Flush(*file_) : 0;
}

// The smaller picture ends first, and its failure returns before this file is closed. The file is
// given away here, so put and height() belong before it.
int PREVIEWFILE::close() { return smaller && smaller->close() ? -1 : OVIMG_Close(std::move(file_)); }

SCANLINEBUF PREVIEWFILE::rowFormat() const
{
    SCANLINEBUF format = row_->line(0);
    if (two_sets_) format.channels -= 4;
    return format;
}

unsigned PREVIEWFILE::height() const { return OVIMG_Header(*file_).height; }

OVIMGHEADER thumbnailHeader(const KXJOB& job, const PREVIEWSIZE& size, unsigned alpha_flags)
{
    OVIMGHEADER header = ovimgHeader(job, "Kelvaro Orvane Preview Pipeline", size.width, size.height, size.x_resolution, size.y_resolution, true);
    header.image_type = OVIMG_TYPE_RGB;
    header.alpha_flags = alpha_flags;
    return header;
}

// Drops the job's previous picture and records the new path in the job. generatePreview takes an
// empty path as failure.
std::string newThumbnail(KXJOB& job, bool rendered)
{
    std::string& name = rendered ? job.rendered_preview : job.imaged_preview;
    std::error_code ignored;
    if (!name.empty()) std::filesystem::remove(name, ignored);
    return name = GetScratchFile(KXGetVariables()->print_dir + "/preview", ".ovg");
}

static int generatePreview(KXJOB& job, const PAGESETUP& pagesetup, const RIPJOBPAGE& page, bool rendered, bool count_ink)
{
    const std::string path = newThumbnail(job, rendered), &from = page.files.front().path;
    auto source = path.empty() ? nullptr : OVIMG_Open(from);
    if (!source) return -1;
    const OVIMGHEADER whole = OVIMG_Header(*source);
    const PREVIEWSIZE size = thumbnailSize(whole.width, whole.height, whole.x_resolution, whole.y_resolution);
    // Ink has to be counted on the full-size page. Without counting, twice the width of the
    // thumbnail is asked for, 1024 for one of 512; `whole` keeps the size of the full page.
    if (!count_ink && !(source = OVIMG_Open(from, 2 * size.width))) return -1;         // a smaller level of the file will do
    SCANLINEBUF format = OVIMG_Format(OVIMG_Header(*source));
    const unsigned height = OVIMG_Header(*source).height;

    // previewPlates asks a stage, so the file's colour space, colours and channel count without
    // alpha are put into one.
    RENDEROBJECT planes;
    planes.colourspace = format.colourspace;
    planes.colours = whole.colours;
    planes.colour_channels = scanlinebufColours(format);
    const auto plates = previewPlates(planes, false);
    auto screen = plates ? SCREENCOLOURS::create(*plates, pagesetup) : nullptr;
    const auto preview = screen ? PREVIEWFILE::create(path, thumbnailHeader(job, size, whole.alpha_flags), format, height, *plates, std::move(screen)) : nullptr;
    if (!preview) return -1;

    INKUSAGE ink(KXPageToColourList(page), nullptr);
    format.lines = 16;
    const auto lines = scanlinebufAlloc(format);
    for (unsigned first = 0; first < height; first += lines->lines) {
        // The last block is shorter: 40 lines are read as 16, 16 and 8. The loop steps by the size
        // just read.
        lines->lines = std::min(lines->lines, height - first);
        if (OVIMG_ReadScanlineSB(*source, *lines, first) || (count_ink && ink.add(*lines)) || preview->put(*lines, first)) {
            KXLOG(LOG_LEVEL_ERROR, "Error occured while generating thumbnail file");
            return -1;
        }
    }
    // Ink totals reach the job after the picture is complete, so a failed close records none.
    if (preview->close()) return -1;
    return count_ink ? updateInkUsageOfPagetypeForKXJOB(job, ink, rendered ? PAGE_RENDERED_INK : PAGE_IMAGED_INK, whole.width, height, whole.x_resolution, whole.y_resolution) : 0;
}

int KXGeneratePreview(KXJOB& job, const PAGESETUP& pagesetup, bool rendered, bool count_ink)
{
    const RIPJOBPAGE* page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!page || page->files.empty()) page = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT_PREVIEW);
    if (!page || page->files.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "job %s contains no imaged pages", job.name.c_str());
        return -1;
    }
    if (!generatePreview(job, pagesetup, *page, rendered, count_ink)) return 0;
    std::error_code ignored;
    // A thumbnail is flushed while it grows, so a failed run may have left part of one behind.
    std::filesystem::remove(rendered ? job.rendered_preview : job.imaged_preview, ignored);
    return -1;
}
