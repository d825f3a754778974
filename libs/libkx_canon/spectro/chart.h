#pragma once
// The chart that a printer's built-in spectrophotometer measures: rows of patches between black marks, and below them
// the bar by which the printer finds the chart.

#include "kxlib/colour/colours.h"
#include "kxlib/draw/painter.h"

#include <memory>

namespace canon {

// The layout in millimetres. The measure job tells the printer the same numbers.
constexpr double CHART_LEFT = 25, CHART_TOP = 10.2;
constexpr double PATCH_WIDTH = 11.6, PATCH_HEIGHT = 11;
constexpr double ROW_MARK_WIDTH = 5.78;
constexpr double POSITIONING_BAR_WIDTH = 108.035;

// How far right of CHART_LEFT the positioning bar begins: it is centred below the rows with their marks.
constexpr double positioningBarIndent(unsigned patches_per_row)
{
    return (patches_per_row * PATCH_WIDTH + 2 * ROW_MARK_WIDTH - POSITIONING_BAR_WIDTH) / 2;
}

// 0 patches per row means 16, and at most 41 fit. The result is null if there are no colours.
std::unique_ptr<KXPAINTER> canonGetComboColourChart(std::string_view footer, const std::vector<KXCOMBOCOLOUR>& colours,
                                                    unsigned patches_per_row, bool one_plane);

}  // namespace canon
