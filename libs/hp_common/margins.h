#pragma once
// The margins that a printer leaves, and the option that chooses their kind.

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

struct MEDIASETUP;

namespace hp {

constexpr double UNITS_PER_INCH = 9600;  // of the distances in both kits

// The first three are in the order in which the raster library lists a paper source's margins.
enum class MARGINKIND { SMALL, NORMAL, EXTENDED, BORDERLESS };

// The choices of the option "Margins" for a printer that has these kinds.
std::vector<std::string> marginChoices(const std::function<bool(MARGINKIND)>& printer_has);
// A text that is none of the choices means normal margins.
MARGINKIND parseMargintype(std::string_view choice);

// These are in the kits' units. Those of a borderless page are negative: the overspray beyond the paper.
struct MARGINS {
    std::int64_t left = 0, top = 0, right = 0, bottom = 0;
};
void setHardwareMargins(MEDIASETUP& media, const MARGINS& margins);

}  // namespace hp
