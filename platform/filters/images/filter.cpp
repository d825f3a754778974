// TIFF, JPEG and PNG.

#include "picture.h"

#include "filters/common/job_file.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/plugins/input_filter.h"
#include "kxlib/raster/resample.h"

#include <cmath>
#include <cstring>
#include <fstream>
#include <lcms2.h>

namespace {

constexpr double USUAL_RESOLUTION = 72;  // of files that name none

unsigned typeOfFile(const std::string& path)
{
    char start[8] = {};
    std::ifstream(path, std::ios::binary).read(start, sizeof start);
    for (const char* tiff : {"II*\0", "MM\0*", "II+\0", "MM\0+"})
        if (std::memcmp(start, tiff, 4) == 0) return JOBTYPE_TIFF;
    if (std::memcmp(start, "\xFF\xD8\xFF", 3) == 0) return JOBTYPE_JPEG;
    return std::memcmp(start, "\x89PNG\r\n\x1A\n", 8) == 0 ? unsigned(JOBTYPE_PNG) : unsigned(JOBTYPE_UNKNOWN);
}

struct READER {
    std::unique_ptr<PICTUREFILE> file;
    PAGERANGE range;
    unsigned number = 0;
    double x_resolution = 0, y_resolution = 0;
    PICTURE picture;
    std::optional<RESAMPLER::SETUP> scaling;  // empty: the picture has the page's resolution
    std::unique_ptr<RESAMPLER> scaler;  // made for the first line, since the server may yet refuse the page's size
};

// A profile may open and lack the tables that say what its colours are.
bool canConvert(const std::vector<unsigned char>& profile)
{
    const cmsHPROFILE from = cmsOpenProfileFromMem(profile.data(), cmsUInt32Number(profile.size()));
    const cmsHPROFILE lab = cmsCreateLab4Profile(nullptr);
    const cmsHTRANSFORM transform =
        from ? cmsCreateTransform(from, cmsFormatterForColorspaceOfProfile(from, 2, FALSE), lab, TYPE_Lab_16,
                                  INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE)
             : nullptr;
    if (transform) cmsDeleteTransform(transform);
    for (const cmsHPROFILE opened : {from, lab})
        if (opened) cmsCloseProfile(opened);
    return transform != nullptr;
}

// Pixels at the page's resolution.
unsigned scaled(unsigned pixels, double own, double wanted)
{
    const double usable = std::isfinite(own) && own >= 1 ? own : USUAL_RESOLUTION;
    return unsigned(std::clamp(std::round(pixels * wanted / usable), 1., 4e9));
}

READER* openReader(const KXJOB& job, const PAGESETUP& pagesetup, const ABORTFLAG* abort, double x_resolution,
                   double y_resolution)
{
    const std::string path = receivedFile(job).path;
    auto reader = std::make_unique<READER>();
    reader->range = pagesOfJob(job);
    reader->x_resolution = x_resolution;
    reader->y_resolution = y_resolution;
    exchangeForTurning(pagesetup, reader->x_resolution, reader->y_resolution);
    reader->file = job.type == JOBTYPE_TIFF   ? openTiff(path, abort)
                   : job.type == JOBTYPE_JPEG ? openJpeg(path, abort)
                                              : openPng(path, abort);
    reader->file = turnUpright(std::move(reader->file), abort);
    return reader->file ? reader.release() : nullptr;
}

int nextPage(READER& reader, const PAGESETUP& pagesetup, RIPJOBPAGE& page)
{
    if (reader.range.last && reader.number >= reader.range.last) return 1;
    PICTURE& picture = reader.picture;
    for (; reader.number + 1 < reader.range.first; ++reader.number)
        if (const int result = reader.file->skip()) return result;
    if (const int result = reader.file->next(picture)) return result;
    ++reader.number;

    page = {};
    page.width = scaled(picture.format.width, picture.x_resolution, reader.x_resolution);
    page.height = scaled(picture.height, picture.y_resolution, reader.y_resolution);
    if (page.width > OVIMG_WIDEST || page.height > OVIMG_HIGHEST) {
        KXLOG(LOG_LEVEL_ERROR, "The picture is too large: %u x %u pixels at the page's resolution", page.width,
              page.height);
        return -1;
    }
    page.x_resolution = reader.x_resolution;
    page.y_resolution = reader.y_resolution;
    exchangeForTurning(pagesetup, page.x_resolution, page.y_resolution);
    page.page_number = reader.number;
    const unsigned colours = scanlinebufColours(picture.format);
    if (picture.type == SEP_NONE) describePlates(page, picture.colours, picture.format.bits);
    else describeColourspace(page, picture.type, colours, picture.format.bits);
    if (scanlinebufHaveAlpha(picture.format))
        page.files[0].flags =
            picture.format.flags & SCANLINE_PREMULTIPLIED ? PAGEFILE_ALPHA | PAGEFILE_ALPHA_KIND : PAGEFILE_ALPHA;
    if (!picture.icc_profile.empty() && !canConvert(picture.icc_profile)) {
        KXLOG(LOG_LEVEL_WARNING, "The picture's colour profile is damaged. It is printed as %s",
              colours == 3 ? "sRGB" : "if it had none");
        picture.icc_profile.clear();
    }
    if (!picture.icc_profile.empty()) {
        page.icc_profile = KXSHAREDBYTES(std::move(picture.icc_profile));
        page.flags |= PAGEFLAG_ICC_EMBEDDED;
    }
    picture.format.fill = fillcharFromColourspace(canonicalServerColourspace(page.files[0]));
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

}  // namespace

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

int InputFilterGetNextPageInfo(void* handle, KXJOB&, PAGESETUP& pagesetup, InputFilterObject&, RIPJOBPAGE& page)
{
    return guarded(-1, [&] { return nextPage(*static_cast<READER*>(handle), pagesetup, page); });
}

int InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned)
{
    return guarded(-1, [&] {
        READER& reader = *static_cast<READER*>(handle);
        if (!reader.scaling) return reader.file->readLine(line);
        if (!reader.scaler && !(reader.scaler = resampleInit(*reader.scaling))) return -1;
        return resampleGetNextScanline(*reader.scaler, line,
                                       [&](SCANLINEBUF& to, unsigned) { return reader.file->readLine(to); });
    });
}

void InputFilterClose(void* handle) { delete static_cast<READER*>(handle); }

std::optional<USERGUI> InputFilterGetNewCustomData() { return USERGUI{.title = "TIFF, JPEG and PNG options"}; }
std::optional<USERGUI> InputFilterGetCustomData(int) { return InputFilterGetNewCustomData(); }
int InputFilterPutCustomData(int, const USERGUI&) { return 0; }
