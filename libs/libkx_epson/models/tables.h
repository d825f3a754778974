/*
 * Holds constant data only, from which each STATUSMODEL picks a state table, a list of tank names
 * and, where they fit, shared error or colour tables. An edit here thus reaches each model that
 * names the table. State tables are indexed by position, so inserting or removing a value shifts
 * all later codes, whereas the error and colour tables carry the code in their first column and
 * may have gaps. The tables are inline, so the including files share one object of each.
 */
#pragma once
// The tables that printers of several kinds share.

#include "libs/libkx_epson/status_models.h"

namespace epson::status_of {

// clang-format off
// These give the PRINTERSTATE for each of the printer's state codes, from 0 on.
inline constexpr std::uint8_t p9500_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 5, 0, 0, 0, 0, 11};
// Code 10 gives 11 here, where p9500_states gives 5 and p5000_states gives 0.
inline constexpr std::uint8_t r5000_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 11, 8, 9, 0, 0, 11, 0, 0, 0, 12};
inline constexpr std::uint8_t p5000_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 0, 8, 9, 10, 0, 11, 0, 0, 0, 12};
inline constexpr std::uint8_t p20000_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 0, 8, 9, 0, 0, 11, 0, 0, 0, 12};
inline constexpr std::uint8_t p20500_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 5, 8, 9, 0, 0, 11, 0, 0, 0, 12};
inline constexpr std::uint8_t f7200_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 0, 8, 9, 0, 15, 11, 0, 0, 0, 12};
// These are the first sixteen values of f7200_states; codes from 16 on have no entry.
inline constexpr std::uint8_t s80600_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 0, 8, 9, 0, 15, 11};
inline constexpr std::uint8_t t5100_states[] = {2, 0, 3, 4, 1, 5, 6, 7, 0, 0, 0, 8, 9, 0, 0, 11};
// With fourteen values this table ends at code 13. Codes 5 and 6 give 0, unlike in the other
// tables.
inline constexpr std::uint8_t p700_states[] = {2, 0, 3, 4, 1, 0, 0, 7, 0, 0, 0, 0, 0, 10};

// One row for each number of tanks. A single tank bears the name of the right one, so the last
// name is the same in both rows.
inline constexpr TANKNAMES one_or_two_tanks[] = {
    {"Right Maintenance Tank"},
    {"Left Maintenance Tank", "Right Maintenance Tank"},
};
inline constexpr TANKNAMES two_tanks[] = {
    {"Left Maintenance Tank", "Right Maintenance Tank"},
};
inline constexpr TANKNAMES two_or_three_tanks[] = {
    {"Left Maintenance Tank", "Right Maintenance Tank"},
    {"Left Maintenance Tank", "Middle Maintenance Tank", "Right Maintenance Tank"},
};
// The order is that of the TANK positions in the warnings: left borderless first, right borderless
// second, the ordinary tank last.
inline constexpr TANKNAMES borderless_tanks[] = {
    {"Left borderless maintenance tank", "Right borderless maintenance tank", "Maintenance tank"},
};
inline constexpr TANKNAMES one_tank[] = {
    {"Maintenance Tank"},
};
inline constexpr TANKNAMES one_bottle[] = {
    {"Waste Ink Bottle"},
};
inline constexpr TANKNAMES two_bottles[] = {
    {"Waste Ink Bottle No.1", "Waste Ink Bottle No.2"},
};

// The columns are the printer's code and its meaning; a warning also names the ink or the tank that it concerns.
inline constexpr CARTRIDGECOLOUR p9500_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {4, BAND_LIGHT_CYAN},
    {5, BAND_LIGHT_MAGENTA},
    {8, BAND_GREY},
    {10, BAND_VIOLET},
    {12, BAND_LIGHT_GREY},
    {13, BAND_ORANGE},
    {14, BAND_GREEN},
};
// Left and right tanks have separate codes: 16 and 34 concern the left one, 46 and 45 the right
// one.
inline constexpr STATUSCODEENTRY p9000_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Cartridge"},
    {6, 1, "Paper Out"},
    {7, 1, "Wait"},
    {9, 1, "Wrong Paper Path"},
    {10, 1, "Paper Size Error"},
    {14, 1, "Sheet Eject Error"},
    {16, 1, "Left Maintenance Tank Full"},
    {20, 1, "Paper Cut Error"},
    {21, 1, "Paper Set Lever Released"},
    {22, 1, "Cleaning Error"},
    {23, 1, "Paper Check Error"},
    {24, 1, "Paper Skew Error"},
    {26, 1, "Ink Cover Open"},
    {27, 1, "Ink Cartridge Error"},
    {30, 1, "Black Ink Type Mismatch"},
    {34, 1, "Left Maintenance Tank Out"},
    {36, 1, "Command Error"},
    {38, 1, "Ink Mark Sensor Gain Error"},
    {39, 1, "Auto Adjustment Disabled Error"},
    {45, 1, "Right Maintenance Tank Out"},
    {46, 1, "Right Maintenance Tank Full"},
    {60, 1, "Not Enough Maintenance Tank Capacity"},
    {61, 1, "Not Enough Ink"},
    {62, 1, "Take Up Error"},
    {63, 1, "Paper Unloading Error"},
    {66, 1, "SpectroProofer Error"},
    {67, 1, "Takeup Reel Device Error"},
    {72, 1, "Memory Low"},
    {80, 1, "Hard disk error"},
};
inline constexpr CARTRIDGECOLOUR cmyk_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
};
// clang-format on

}  // namespace epson::status_of
