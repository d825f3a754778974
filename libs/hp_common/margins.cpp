#include "libs/hp_common/margins.h"

#include "kxlib/items/setup.h"

namespace hp {
namespace {

constexpr struct {
    const char* name;
    MARGINKIND kind;
} choices[] = {{"Normal", MARGINKIND::NORMAL},
               {"Small", MARGINKIND::SMALL},
               {"Extended", MARGINKIND::EXTENDED},
               {"Borderless", MARGINKIND::BORDERLESS}};

}  // namespace

std::vector<std::string> marginChoices(const std::function<bool(MARGINKIND)>& printer_has)
{
    std::vector<std::string> names;
    for (const auto& [name, kind] : choices)
        if (printer_has(kind)) names.push_back(name);
    return names;
}

MARGINKIND parseMargintype(std::string_view choice)
{
    for (const auto& [name, kind] : choices)
        if (choice == name) return kind;
    return MARGINKIND::NORMAL;
}

void setHardwareMargins(MEDIASETUP& media, const MARGINS& margins)
{
    media.hardware_margin_left = double(margins.left) / UNITS_PER_INCH;
    media.hardware_margin_top = double(margins.top) / UNITS_PER_INCH;
    media.hardware_margin_right = double(margins.right) / UNITS_PER_INCH;
    media.hardware_margin_bottom = double(margins.bottom) / UNITS_PER_INCH;
}

}  // namespace hp
