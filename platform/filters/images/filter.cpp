// TIFF, JPEG and PNG.

#include "decoded.h"

#include "filters/common/for_its_place.h"
#include "filters/common/job_file.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/resample.h"
#include "kxlib/raster/scratch.h"

#include <array>
#include <cmath>
#include <cstring>
#include <fstream>

namespace {

constexpr double USUAL_RESOLUTION = 72;  // of files that name none

// start is filled with zeros, so a file of fewer than 8 bytes is still compared with defined ones.
// The TIFF marks contain a zero byte, so 4 bytes are compared whatever they hold; a + in place of
// the * marks a BigTIFF.
unsigned typeOfFile(const std::string& path)
{
    char start[8] = {};
    std::ifstream(path, std::ios::binary).read(start, sizeof start);
    for (const char* tiff : {"II*\0", "MM\0*", "II+\0", "MM\0+"})
        if (std::memcmp(start, tiff, 4) == 0) return JOBTYPE_TIFF;
    if (std::memcmp(start, "\xFF\xD8\xFF", 3) == 0) return JOBTYPE_JPEG;
    return std::memcmp(start, "\x89PNG\r\n\x1A\n", 8) == 0 ? unsigned(JOBTYPE_PNG) : unsigned(JOBTYPE_UNKNOWN);
}

// What the server holds as a handle between InputFilterOpen and InputFilterClose. nextPage sets
// picture, scaling and black_ink for a page, and readLine depends on them until the next page.
struct READER {
    std::unique_ptr<DECODEDPICTURES> file;
    unsigned number = 0;  // of the last page
    double x_resolution = 0, y_resolution = 0;
    PICTURE picture;
    std::optional<RESAMPLER::SETUP> scaling;  // empty: the picture has the page's resolution
    std::unique_ptr<RESAMPLER> scaler;  // made for the first line, since the server may yet refuse the page's size
    bool black_ink = false;             // line art is printed with that alone
    bool lacks_proof = false;           // and the document's job says so
};

bool isUsable(double resolution) { return std::isfinite(resolution) && resolution >= LEAST_RESOLUTION; }
double usable(double resolution) { return isUsable(resolution) ? resolution : USUAL_RESOLUTION; }

// Of a picture that names no size. A telephone's photograph would get over a metre large at the usual resolution, so it
// is made to fit A4 and Letter.
double resolutionThatFits(const PICTURE& picture, const KXJOB& job, const PAGESETUP& pagesetup)
{
    // The scales of templates and of layouts were made for the usual one.
    if (job.queue == QUEUE_ASSET || job.draxel_frame) return USUAL_RESOLUTION;
    constexpr double longest = 265 / 25.4, shortest = 200 / 25.4;  // inches
    const double width = picture.format.width, height = picture.height;
    // The resolution at which the longer side has at most 265 mm and the shorter one at most 200
    // mm. A photograph of 4000 x 3000 gets the larger of 4000 / 10.43 = 383 and 3000 / 7.87 = 381,
    // and so 265 x 199 mm; at 72 it would be 1411 mm wide.
    const double fitting = std::max(std::max(width, height) / longest, std::min(width, height) / shortest);
    if (fitting <= USUAL_RESOLUTION) return USUAL_RESOLUTION;
    const bool has_chosen_size = pagesetup.image_width > 0 || pagesetup.image_height > 0;
    const bool is_on_sheet = job.media && job.media->cut_sheet_width > 0;
    const bool is_made_small = pagesetup.x_scale > 0 && pagesetup.x_scale <= 0.5;  // mostly for the usual resolution
    // No warning for a size that was chosen, nor on a cut sheet, unless a scale of half or less
    // suggests that the picture was expected to be larger.
    if (!has_chosen_size && (!is_on_sheet || is_made_small))
        KXLOG(LOG_LEVEL_WARNING,
              "The picture names no size, and is taken to be %.0f x %.0f mm; `bin/kxclient help print` tells how to "
              "choose another",
              width / fitting * 25.4, height / fitting * 25.4);
    return fitting;
}

bool isLight(const PICTURE& picture) { return picture.type == SEP_RGB || picture.type == SEP_GREY; }

// Whoever wants inks to show the colour of the press's paper wants a proof. Light in a PDF goes through the press
// profile, but light in a picture goes straight to the printer's.
void warnOfMissingProof(READER& reader, const PAGESETUP& pagesetup)
{
    constexpr unsigned absolute_colorimetric = 3;
    // Once lacks_proof is set, later pages return here, so a document warns once. black_ink must
    // be decided for this page before the call.
    if (reader.lacks_proof || !isLight(reader.picture) || reader.black_ink) return;
    reader.lacks_proof = pagesetup.intent == absolute_colorimetric && !isDrawnInLight(pagesetup);
    if (reader.lacks_proof)
        KXLOG(LOG_LEVEL_WARNING, "The picture isn't proofed, since it isn't in CMYK. Put it into a PDF, such as by "
                                 "img2pdf, and print that");
}

// Pixels at the page's resolution.
unsigned scaled(unsigned pixels, double own, double wanted)
{
    // 1000 pixels at 300 become 2000 at 600. The least is 1, so that a thin picture doesn't
    // vanish; the most is 4e9, which still fits 32 bits, where converting a larger number would be
    // undefined. nextPage refuses such sizes afterwards.
    return unsigned(std::clamp(std::round(pixels * wanted / own), 1., 4e9));
}

READER* openReader(const KXJOB& job, const PAGESETUP& pagesetup, const ABORTFLAG* abort, double x_resolution,
                   double y_resolution)
{
    auto reader = std::make_unique<READER>();
    const PAGERANGE range = pagesOfJob(job);
    // nextPage adds one for each picture, so the first one gets range.first.
    reader->number = range.first - 1;
    reader->x_resolution = x_resolution;
    reader->y_resolution = y_resolution;
    exchangeForTurning(pagesetup, reader->x_resolution, reader->y_resolution);
    reader->file = DECODEDPICTURES::open(receivedFile(job).path, job.type, range, abort);
    // From here the caller owns the reader, until InputFilterClose deletes it.
    return reader->file ? reader.release() : nullptr;
}

int nextPage(READER& reader, const KXJOB& job, const PAGESETUP& pagesetup, double antialias, RIPJOBPAGE& page)
{
    PICTURE& picture = reader.picture;
    if (const int result = reader.file->next(picture)) return result;
    ++reader.number;

    // A size is made up when neither direction has a usable resolution. If just one lacks it, as
    // with 300 and 0, the picture keeps the 300 and usable gives the other direction 72.
    if (!isUsable(picture.x_resolution) && !isUsable(picture.y_resolution))
        picture.x_resolution = picture.y_resolution = resolutionThatFits(picture, job, pagesetup);
    const double own_x = usable(picture.x_resolution), own_y = usable(picture.y_resolution);
    page = {};
    page.x_resolution = reader.x_resolution;
    page.y_resolution = reader.y_resolution;
    if (!job.draxel_frame && (pagesetup.image_width > 0 || pagesetup.image_height > 0)) {
        drawForItsPlace(std::array{PICTURESIZE{picture.format.width / own_x, picture.height / own_y}}, pagesetup,
                        page.x_resolution, page.y_resolution);
        // Rendering enlarges it further, so its own pixels will do. The edges of what is clear need finer ones, and so
        // does the crop of a coarse picture, or strips wouldn't fit together.
        const double enough = antialias * (scanlinebufHaveAlpha(picture.format) ? 4 : 1);
        const bool is_cropped =
            pagesetup.crop_left > 0 || pagesetup.crop_top > 0 || pagesetup.crop_right > 0 || pagesetup.crop_bottom > 0;
        const double least_x = is_cropped ? reader.x_resolution : 0, least_y = is_cropped ? reader.y_resolution : 0;
        // With antialias 1, a picture of 100 in a place that asks for 600 is drawn at 100, or at
        // 400 if it has alpha. If it is cropped and the page has 300, it gets at least 300. The
        // outer minimum keeps it from exceeding what its place asks for.
        page.x_resolution = std::min(page.x_resolution, std::max(own_x * enough, least_x));
        page.y_resolution = std::min(page.y_resolution, std::max(own_y * enough, least_y));
    }
    page.width = scaled(picture.format.width, own_x, page.x_resolution);
    page.height = scaled(picture.height, own_y, page.y_resolution);
    if (page.width > OVIMG_WIDEST || page.height > OVIMG_HIGHEST) {
        KXLOG(LOG_LEVEL_ERROR, "The picture is too large: %u x %u pixels at the page's resolution", page.width,
              page.height);
        return -1;
    }
    // The pixels above are counted in the upright picture, so the exchange must wait until they
    // are known.
    exchangeForTurning(pagesetup, page.x_resolution, page.y_resolution);
    page.page_number = reader.number;
    const unsigned colours = scanlinebufColours(picture.format);
    reader.black_ink = picture.black_and_white && !isDrawnInLight(pagesetup);
    warnOfMissingProof(reader, pagesetup);
    // The page then has four inks although the picture has one colour; readLine fills in the
    // others.
    if (reader.black_ink) describeColourspace(page, SEP_CMYK, 4, picture.format.bits);
    else if (picture.type == SEP_NONE) describePlates(page, picture.colours, picture.format.bits);
    else describeColourspace(page, picture.type, colours, picture.format.bits);
    if (scanlinebufHaveAlpha(picture.format))
        page.files[0].flags =
            picture.format.flags & SCANLINE_PREMULTIPLIED ? PAGEFILE_ALPHA | PAGEFILE_ALPHA_KIND : PAGEFILE_ALPHA;
    // With black ink the page is CMYK, to which the profile of a grey picture would not belong.
    if (!picture.icc_profile.empty() && !reader.black_ink) {
        page.icc_profile = KXSHAREDBYTES(std::move(picture.icc_profile));
        page.flags |= PAGEFLAG_ICC_EMBEDDED;
    }
    // The picture's own lines are grey light even with black ink, so 255 is white there, and
    // readLine turns it into no ink. This must be set before scaling copies the format.
    picture.format.fill = reader.black_ink ? 255 : fillcharFromColourspace(canonicalServerColourspace(page.files[0]));
    // A scaler fits the size of one picture, so the next picture must not meet the last one's.
    reader.scaler.reset();
    reader.scaling.reset();
    if (page.width != picture.format.width || page.height != picture.height)
        reader.scaling = RESAMPLER::SETUP{.source_width = picture.format.width,
                                          .source_height = picture.height,
                                          .width = page.width,
                                          .height = page.height,
                                          .format = picture.format};
    return 0;
}

// Colours that are half transparent look as on a screen, where white shines through. Ink that is thinned out afterwards
// would be another colour. What is clear stays clear.
template <class Sample> void blendWithWhite(const SCANLINEBUF& line)
{
    constexpr std::uint32_t full = Sample(-1);
    const bool premultiplied = line.flags & SCANLINE_PREMULTIPLIED;
    Sample* __restrict alpha = reinterpret_cast<Sample*>(line.plane(line.channels - 1));
    const unsigned width = line.width;
    for (unsigned channel = 0; channel + 1 < line.channels; ++channel) {
        Sample* __restrict colour = reinterpret_cast<Sample*>(line.plane(channel));
        for (unsigned x = 0; x < width; ++x) {
            // Colour 100 with alpha 128 in 8 bits gives (12800 + 127) / 255 = 50, and with the
            // white behind it 50 + 255 - 128 = 177. A premultiplied picture already holds the 50.
            // The minimum keeps its colour from exceeding alpha, as the sum would then pass full
            // and wrap around.
            const std::uint32_t own = premultiplied ? std::min<std::uint32_t>(colour[x], alpha[x])
                                                    : (std::uint64_t{colour[x]} * alpha[x] + full / 2) / full;
            colour[x] = Sample(alpha[x] ? own + full - alpha[x] : colour[x]);
        }
    }
    // This comes last, since the loop above needs the original alpha for each colour.
    for (unsigned x = 0; x < width; ++x) alpha[x] = alpha[x] ? Sample(full) : Sample(0);
}

int readScaled(READER& reader, SCANLINEBUF& line)
{
    if (!reader.scaling) return reader.file->readLine(line);
    if (!reader.scaler && !(reader.scaler = resampleInit(*reader.scaling))) return -1;
    return resampleGetNextScanline(*reader.scaler, line,
                                   [&](SCANLINEBUF& to, unsigned) { return reader.file->readLine(to); });
}

// In the picture's own colours.
int readPicture(READER& reader, SCANLINEBUF& line)
{
    if (const int result = readScaled(reader, line)) return result;
    // Done after scaling, so that edges which the resampler made half transparent are blended too.
    // Pictures in inks keep their alpha as it is.
    if (isLight(reader.picture) && scanlinebufHaveAlpha(line))
        line.bits == 16 ? blendWithWhite<std::uint16_t>(line) : blendWithWhite<std::uint8_t>(line);
    return 0;
}

int readLine(READER& reader, SCANLINEBUF& line)
{
    // The picture's format with the page's width, which is how a line comes out of the scaler.
    SCANLINEBUF own = reader.picture.format;
    own.width = line.width;
    if (!reader.black_ink) {
        own.pixels = line.pixels;
        return readPicture(reader, own);
    }
    SCRATCH scratch;
    own.pixels = scratch.bytes(own.bytes_per_line());
    if (const int result = readPicture(reader, own)) return result;
    // Cyan, magenta and yellow stay empty, and black is the negative of the grey: in 8 bits 255,
    // which is white, becomes 0, and 200 becomes 55.
    std::memset(line.pixels, 0, 3 * line.bytes_per_plane_line());
    bufNegative(own.pixels, line.plane(3), own.bytes_per_plane_line());
    // Alpha lies behind the one grey plane in the picture, but behind the four inks in the page.
    if (scanlinebufHaveAlpha(own)) std::memcpy(line.plane(4), own.plane(1), own.bytes_per_plane_line());
    return 0;
}

}  // namespace

int KXplugin_init()
{
    return guarded(0, [] {
        KXDECODER::prepare();
        return 0;
    });
}

std::optional<INPUTFILTERINFO> InputFilterGetInfo()
{
    return INPUTFILTERINFO{
        .display_name = "TIFF, JPEG and PNG", .version = "1.0", .job_types = {JOBTYPE_TIFF, JOBTYPE_JPEG, JOBTYPE_PNG}};
}

int InputFilterAutodetectJobtype(KXJOB& job)
{
    return guarded(0, [&] { return claim(job, typeOfFile(receivedFile(job).path)); });
}

void* InputFilterOpen(KXJOB& job, PAGESETUP& pagesetup, INPUTFILTER*, InputFilterObject& object, double x_resolution,
                      double y_resolution)
{
    return guarded<void*>(nullptr,
                          [&] { return openReader(job, pagesetup, object.abort, x_resolution, y_resolution); });
}

int InputFilterGetNextPageInfo(void* handle, KXJOB& job, PAGESETUP& pagesetup, InputFilterObject& object,
                               RIPJOBPAGE& page)
{
    return guarded(-1, [&] { return nextPage(*static_cast<READER*>(handle), job, pagesetup, object.antialias, page); });
}

int InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned)
{
    return guarded(-1, [&] { return readLine(*static_cast<READER*>(handle), line); });
}

// Deleting the reader also destroys the DECODEDPICTURES and the KXDECODER that it owns.
void InputFilterClose(void* handle) { delete static_cast<READER*>(handle); }

std::optional<USERGUI> InputFilterGetNewCustomData() { return USERGUI{.title = "TIFF, JPEG and PNG options"}; }
std::optional<USERGUI> InputFilterGetCustomData(int) { return InputFilterGetNewCustomData(); }
int InputFilterPutCustomData(int, const USERGUI&) { return 0; }
