#pragma once
// What every input filter asks of its job.

#include "kxlib/items/job.h"
#include "kxlib/jobs/jobfiles.h"

#include <algorithm>
#include <utility>

// Job types that the system's own filters announce.
enum : unsigned {
    JOBTYPE_PDF = 50,
    JOBTYPE_POSTSCRIPT = 51,
    JOBTYPE_EPS = 52,
    JOBTYPE_TIFF = 53,
    JOBTYPE_JPEG = 54,
    JOBTYPE_PNG = 55,
    JOBTYPE_OVIMG = 56
};

// The answer of autodetection: non-zero when the file is of one of our types.
inline int claim(KXJOB& job, unsigned type)
{
    if (type != JOBTYPE_UNKNOWN) job.type = type;
    return type != JOBTYPE_UNKNOWN;
}

// 0 = to the end
struct PAGERANGE {
    unsigned first = 1, last = 0;
};

// The job's page number is one page, or first * 65536 + last.
inline PAGERANGE pagesOfJob(const KXJOB& job)
{
    const unsigned range =
        job.flags2 & JOB2_PAGE_RANGE && !job.input_pages.empty() ? job.input_pages[0].page_number : 0;
    return range ? PAGERANGE{std::max(1u, range >> 16 ? range >> 16 : range), range & 0xFFFF} : PAGERANGE{};
}

// The plates of a page of separations: process inks, or red, green and blue, and spots in their order, numbered here.
inline void describePlates(RIPJOBPAGE& page, std::vector<CMYKCOLOUR> colours, unsigned bits)
{
    PAGEFILE file;
    unsigned further = SEP_EXTRA;
    for (CMYKCOLOUR& colour : colours) {
        const bool is_ink = colour.band_type >= BAND_CYAN && colour.band_type <= BAND_BLACK;
        const bool is_light = colour.channel >= SEP_RED && colour.channel <= SEP_BLUE;
        if (!is_ink && !is_light) colour.channel = further++;
        file.plates.push_back({colour.channel, colour.channel});
    }
    page.bits.assign(colours.size(), bits);
    page.colours = std::move(colours);
    page.files = {std::move(file)};
}

// The plates of a page that is one colour space as a whole.
inline void describeColourspace(RIPJOBPAGE& page, SEPTYPE type, unsigned channels, unsigned bits)
{
    page.bits.assign(channels, bits);
    page.files = {PAGEFILE{.plates = {{type, type}}}};
}
