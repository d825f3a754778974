#include "kxlib/output/cut_sheet.h"

#include "kxlib/jobs/jobfiles.h"
#include "kxlib/jobs/jobs.h"

#include <algorithm>
#include <cmath>

unsigned SHEETEXTENT::room(double resolution) const
{
    constexpr double rounding = 1e-6, most = 1e9;  // pixels
    if (!(length > 0)) return unsigned(most);
    return unsigned(std::clamp((length - before - after) * resolution + rounding, 0.0, most));
}

PAGECUT SHEETEXTENT::cut(unsigned pixels, double resolution) const
{
    constexpr double point = 1 / 72.0;  // many documents round their page size to whole points
    const double first = std::max(0.0, before), margins = first + std::max(0.0, after);
    const unsigned left = std::min(pixels, room(resolution));
    if (left == pixels || margins == 0) return {};
    const unsigned lost = std::min(pixels - left, unsigned((margins + point) * resolution));
    const auto lost_first = unsigned(std::lround(lost * first / margins));
    return {lost_first, lost - lost_first};
}

static bool isBack(const KXJOB& job)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    return job.flags2 & JOB2_DUPLEX && page && (page->page_number - firstPageNumber(job)) % 2 == 1;
}

CUTSHEET cutSheetOf(const KXJOB& job)
{
    if (!job.media) return {};
    const MEDIASETUP& media = *job.media;
    CUTSHEET sheet{{media.cut_sheet_width, media.hardware_margin_left, media.hardware_margin_right},
                   {media.cut_sheet_height, media.hardware_margin_top, media.hardware_margin_bottom}};
    if (media.flags & MEDIA_TURNS_BACKS && isBack(job))
        for (SHEETEXTENT* const extent : {&sheet.across, &sheet.down}) std::swap(extent->before, extent->after);
    return sheet;
}
