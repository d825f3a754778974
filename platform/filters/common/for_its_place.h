#pragma once
// How fine pages are drawn for the place that they get.

#include "kxlib/output/pagesetup.h"

#include <algorithm>
#include <cmath>

// What is enlarged after the drawing gets coarse. So pages that are to fill a width or a height are drawn for that. Of
// several sizes the largest counts, and a page of unknown size may be larger still. What is cropped away is drawn too:
// where little is left of each page, all get less fine, or a detail of a poster would take minutes and the disk.
inline void drawForItsPlace(const auto& pages, const PAGESETUP& pagesetup, double& x_resolution, double& y_resolution)
{
    if (pages.empty()) return;
    const double x_scale = pagesetup.x_scale > 0 ? pagesetup.x_scale : 1,
                 y_scale = pagesetup.y_scale > 0 ? pagesetup.y_scale : 1;
    PICTURESIZE enlarged{HUGE_VAL, HUGE_VAL};  // times
    double part_left = 0;                      // of a page, the largest
    for (const auto& page : pages) {
        const PICTURESIZE whole{page.width * x_scale, page.height * y_scale};
        const PICTURESIZE cropped{whole.width - pagesetup.crop_left - pagesetup.crop_right,
                                  whole.height - pagesetup.crop_top - pagesetup.crop_bottom};
        if (!(cropped.width > 0 && cropped.height > 0)) return;
        const PICTURESIZE printed = sizeToFill(pagesetup, cropped);
        enlarged.width = std::min(enlarged.width, printed.width / cropped.width);
        enlarged.height = std::min(enlarged.height, printed.height / cropped.height);
        part_left = std::max(part_left, cropped.width * cropped.height / (whole.width * whole.height));
    }
    constexpr double most_drawn = 5;  // pixels for each one that is printed
    const double fineness = std::min(1., std::sqrt(most_drawn * part_left));
    const auto refine = [fineness](double& resolution, double times) {
        constexpr double finest = 100'000;  // dots an inch; Ghostscript refuses more
        resolution = std::max(resolution, std::min(resolution * times * fineness, finest));
    };
    refine(x_resolution, enlarged.width);
    refine(y_resolution, enlarged.height);
}
