#pragma once

#include "plugins/meters/common/charts.h"

namespace myiro9 {

inline constexpr unsigned longest_row = 35;  // 300 mm of patches

std::unique_ptr<KXPAINTER> paint(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
                                 unsigned wanted_per_row, bool one_plane);

}  // namespace myiro9
