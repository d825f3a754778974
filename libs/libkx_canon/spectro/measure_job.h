#pragma once
// The job without an image that tells the printer where the patches of the printed chart lie.

#include "libs/libkx_canon/spectro/job.h"

namespace canon {

// The page has a chart with patches per row, and a resolution. Nothing if the driver's raster set-up fails.
std::optional<KXMEMBUF> makeMeasureJob(const CANONSPECTROJOBINFO& info, const PAGESETUP& pagesetup,
                                       const RIPJOBPAGE& chart_page, bool label_follows);

// How far the printed chart lies from the left of the sheet, in dots.
unsigned chartLeft(const RIPJOBPAGE& chart_page);

}  // namespace canon
