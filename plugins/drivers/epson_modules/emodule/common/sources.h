#pragma once
// The paper sources of the printers, with their codes and margins.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

#include "kxlib/system/units.h"

namespace emodule {

// The margins of a printer, in inches, from which those of each of its sources follow.
struct PAPERPATH {
    double side = 0, top = 0, roll_bottom = 0, sheet_bottom = 0;
    double borderless_sheet_bottom = sheet_bottom;

    constexpr MARGINS roll() const { return {side, top, roll_bottom}; }
    constexpr MARGINS borderlessRoll() const { return {.side = -side, .borderless = true}; }
    constexpr MARGINS sheet() const { return {side, top, sheet_bottom}; }
    constexpr MARGINS borderlessSheet() const
    {
        return {.side = -side, .top = top, .bottom = borderless_sheet_bottom, .borderless = true};
    }
};

constexpr double mm(double millimetres) { return MillimetresToInches(millimetres); }

// clang-format off
constexpr std::array<SOURCE, 4> rollSources(const PAPERPATH& path)
{
    return {{{"Roll",                      0x212, FEED::ROLL,   path.roll()},
             {"Roll (Borderless)",         0x213, FEED::ROLL,   path.borderlessRoll()},
             {"Roll (Banner)",             0x100, FEED::BANNER, path.roll()},
             {"Roll (Banner, borderless)", 0x101, FEED::BANNER, path.borderlessRoll()}}};
}
constexpr std::array<SOURCE, 2> cutSheetSources(const PAPERPATH& path)
{
    return {{{"Cut sheet",              0x004, FEED::SHEET, path.sheet()},
             {"Cut sheet (borderless)", 0x108, FEED::SHEET, path.borderlessSheet()}}};
}
constexpr SOURCE boardSource(const MARGINS& margins) { return {"Board Paper", 0x117, FEED::SHEET, margins}; }

// The technical and production printers share their margins.
inline constexpr PAPERPATH technical_path{.side = 0.11811, .top = 0.117, .roll_bottom = 0.11811, .sheet_bottom = 0.7874};

// The desktop printers have an option for borderless printing.
namespace desktop {
inline constexpr MARGINS bordered{mm(3), mm(3), mm(3)}, rigid{mm(3), mm(20), mm(20)}, on_roll{mm(3), mm(40), mm(14)};
inline constexpr MARGINS borderless        {.side = mm(-5), .top = mm(-5), .bottom = mm(-5), .borderless = true};
inline constexpr MARGINS borderless_on_roll{.side = mm(-5), .top = mm(40), .bottom = mm(14), .borderless = true};
inline constexpr SOURCE feeder  {"Automatic Sheet Feeder", 0x007, FEED::SHEET, bordered, 0x103, borderless};
inline constexpr SOURCE board   {"Board Poster",           0x117, FEED::SHEET, rigid};
inline constexpr SOURCE fine_art{"Fine Art Paper",         0x11C, FEED::SHEET, bordered, 0x11D, borderless};
inline constexpr SOURCE disc    {"Disc Tray",              0x004, FEED::SHEET, rigid};
inline constexpr SOURCE roll    {"Roll Paper",             0x212, FEED::ROLL,  on_roll,  0x213, borderless_on_roll};
}  // namespace desktop
// clang-format on

}  // namespace emodule
