#pragma once
// The paper that a page takes, in tenths of a millimetre.

#include "plugins/drivers/canon/garo/common/model.h"

#include "kxlib/plugins/output_driver.h"

namespace garo {

constexpr bool isRoll(int source) { return source == ROLL_1 || source == ROLL_2 || source == ANY_ROLL; }

struct PAPER {
    int width = 0, length = 0;
    int side_margin = 0, top_margin = 0, bottom_margin = 0;  // negative where the page reaches over the edge
};

// The result is empty, after logging, for a page without a size.
std::optional<PAPER> paperOf(const SETTINGS& settings, const OutputDriverObject& object);

// The printer's code for a roll that is within a millimetre of this width, or FFFF.
std::uint16_t rollWidthCode(int width);

}  // namespace garo
