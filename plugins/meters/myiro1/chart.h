/*
 * Declares the chart painter, and the longest row that painting and reading both keep to.
 */
#pragma once

#include "plugins/meters/common/charts.h"

namespace myiro1 {

inline constexpr unsigned longest_row = 30;

std::unique_ptr<KXPAINTER> paint(const USERGUI* settings, const std::vector<KXCOMBOCOLOUR>& colours,
                                 unsigned wanted_per_row, bool one_plane);

}  // namespace myiro1
