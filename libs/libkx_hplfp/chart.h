#pragma once
// The charts that the spectrophotometer in a printer reads: rows of square patches between two registration marks.

#include "kxlib/colour/colours.h"
#include "kxlib/draw/painter.h"
#include "kxlib/items/job.h"

#include <memory>

namespace hplfp {

// `instrument` is named at the chart's foot. With 0 patches a row there are 16. Null if there are no colours.
std::unique_ptr<KXPAINTER> getcombochart(const std::vector<KXCOMBOCOLOUR>& colours, unsigned patches_per_row,
                                         bool one_plane, const std::string& instrument);

// The document that tells the printer where the patches of a calibration check's page are.
std::string spectroXML(const RIPJOBPAGE& page);

}  // namespace hplfp
