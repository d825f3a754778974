/*
 * Feeds a page that was already imaged to a file back into printing, as an input filter. Open
 * picks the file from the job and returns a `READER` as the handle that the other calls need; the
 * page info comes from the file's header laid over the job's description, and lines pass through
 * as they are stored. The handle belongs to the caller until Close deletes it.
 */
#include "kxlib/draw/displaylist.h"

#include "kxlib/colour/lists.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/ovimg.h"

#include <algorithm>

namespace {

struct READER {
    std::unique_ptr<OVIMG> image;
    RIPJOBPAGE page;  // as the job describes it
    std::string path;
    bool given = false;
};

bool isRasterPage(const RIPJOBPAGE& page)
{
    return (page.type == PAGE_IMAGED || page.type == PAGE_NEST || page.type == PAGE_DUPLEX) && !page.files.empty();
}

// Output pages go before input pages, and a page's own files before received ones. Only the first
// file found counts. `path` stays empty if there is none, which is how Open notices.
RIPJOBPAGE pageOfJob(const KXJOB& job, std::string& path)
{
    const auto page = std::find_if(job.output_pages.begin(), job.output_pages.end(), isRasterPage);
    if (page != job.output_pages.end()) {
        path = page->files.front().path;
        return *page;
    }
    for (const RIPJOBPAGE& input : job.input_pages)
        for (const auto* files : {&input.files, &input.received_files})
            if (!files->empty()) {
                path = files->front().path;
                return input;
            }
    return {};
}

// One type for a file that is a colour space as a whole, one a plate for separations.
std::vector<PAGEFILETYPE> plateTypes(const OVIMGHEADER& header, const std::vector<CMYKCOLOUR>& colours)
{
    switch (header.image_type) {
    case OVIMG_TYPE_GREY: return {{SEP_GREY, SEP_GREY}};
    case OVIMG_TYPE_RGB: return {{SEP_RGB, SEP_RGB}};
    case OVIMG_TYPE_CMYK: return {{SEP_CMYK, SEP_CMYK}};
    case OVIMG_TYPE_HEXACHROME: return {{SEP_HEXACHROME, SEP_HEXACHROME}};
    case OVIMG_TYPE_CMYKRGB: return {{SEP_CMYKRGB, SEP_CMYKRGB}};
    case OVIMG_TYPE_LAB: return {{SEP_LAB, SEP_LAB}};
    case OVIMG_TYPE_BLACK: return {{SEP_BLACK, SEP_BLACK}};
    default: break;
    }
    // A file without colours gives an empty list here; the page info fills it later.
    std::vector<PAGEFILETYPE> types;
    for (const CMYKCOLOUR& colour : colours) types.push_back({colour.channel, colour.channel});
    return types;
}

// Alpha isn't counted. Files that list bits for each plate have as many planes as entries.
unsigned colourPlanes(const OVIMGHEADER& header)
{
    return header.plate_bits.empty() ? scanlinebufColours(OVIMG_Format(header)) : unsigned(header.plate_bits.size());
}

}  // namespace

void* ovsepsInput_InputFilterOpen(KXJOB& job, PAGESETUP&, INPUTFILTER*, InputFilterObject&, double, double)
{
    auto reader = std::make_unique<READER>();
    reader->page = pageOfJob(job, reader->path);
    if (reader->path.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "job %s contains no imaged pages", job.name.c_str());
        return nullptr;
    }
    reader->image = OVIMG_Open(reader->path);
    return reader->image ? reader.release() : nullptr;
}

int ovsepsInput_InputFilterGetNextPageInfo(void* handle, KXJOB&, PAGESETUP&, InputFilterObject&, RIPJOBPAGE& page)
{
    READER& reader = *static_cast<READER*>(handle);
    if (reader.given) return 1;  // an imaged-page file holds one page
    reader.given = true;
    const OVIMGHEADER& header = OVIMG_Header(*reader.image);
    // Begins with what the job knows; the header then overrides what it states itself. A file
    // without colours keeps the job's.
    page = reader.page;
    page.width = header.width;
    page.height = header.height;
    page.x_resolution = header.x_resolution;
    // A file may give one resolution for both directions.
    page.y_resolution = header.y_resolution > 0 ? header.y_resolution : header.x_resolution;
    if (!header.colours.empty()) page.colours = header.colours;
    page.bits = header.plate_bits;
    // Four planes of 8 bits become 8, 8, 8, 8.
    if (page.bits.empty()) page.bits.assign(colourPlanes(header), header.bits);
    // Reads `page.colours`, so it must come after the header's colours were taken over.
    PAGEFILE file{.path = reader.path, .plates = plateTypes(header, page.colours)};
    // Nothing names the plates: each counts as black, so that there is still one entry a plane.
    if (file.plates.empty()) file.plates.assign(colourPlanes(header), {SEP_BLACK, SEP_BLACK});
    if (header.alpha_flags & SCANLINE_ALPHA)
        file.flags =
            header.alpha_flags & SCANLINE_PREMULTIPLIED ? PAGEFILE_ALPHA | PAGEFILE_ALPHA_KIND : PAGEFILE_ALPHA;
    page.files = {std::move(file)};
    if (header.icc_profile) {
        page.icc_profile = header.icc_profile;
        page.flags |= PAGEFLAG_ICC_EMBEDDED;
    }
    page.intent = header.intent;
    if (header.page_number) page.page_number = header.page_number;
    return 0;
}

int ovsepsInput_InputFilterReadScanline(void* handle, SCANLINEBUF& line, unsigned number)
{
    return OVIMG_ReadScanlineSB(*static_cast<READER*>(handle)->image, line, number);
}

void ovsepsInput_InputFilterClose(void* handle) { delete static_cast<READER*>(handle); }
