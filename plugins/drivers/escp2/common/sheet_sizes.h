#pragma once
// The sizes of sheets that an Epson printer knows by a code, and a size that the user has entered.

#include "kxlib/system/units.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <span>

namespace escp2 {

inline constexpr std::uint8_t OWN_SIZE = 99;  // the code of no standard sheet

// Sizes are in millimetres. The last row of a table stands for the user's own size.
struct SHEETSIZE {
    const char* name = "";
    double width = 0, height = 0;
    std::uint8_t code = 0;
};

// The foot of a standard sheet that many of the printers aren't told of.
inline constexpr double UNTOLD_FOOT = 6.5;  // millimetres

// The width or height that the user entered, in millimetres; 0 if there is none.
constexpr double userMillimetres(double entered, int units)
{
    enum { MILLIMETRES, INCHES, CENTIMETRES };
    const double value = std::max(0.0, entered);
    switch (units) {
    case INCHES: return InchesToMillimetres(value);
    case CENTIMETRES: return value * 10;
    default: return value;
    }
}

// The row that counts for a chosen one: a size of the user's own that is a standard one counts as that.
inline int standardSheet(std::span<const SHEETSIZE> sizes, int chosen, double user_width, double user_height)
{
    if (chosen + 1 != std::ssize(sizes)) return chosen;
    const auto same = std::ranges::find_if(sizes, [&](const SHEETSIZE& sheet) {
        return sheet.width > 0 && std::abs(sheet.width - user_width) <= 0.1 &&
               std::abs(sheet.height - user_height) <= 0.1;
    });
    return same == sizes.end() ? chosen : int(same - sizes.begin());
}

}  // namespace escp2
