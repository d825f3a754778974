// The status replies of the dye-sublimation printers.
#include "libs/libkx_epson/models/tables.h"

namespace epson::status_of {
namespace {

// clang-format off
// The columns are the printer's code and its meaning; a warning also names the ink or the tank that it concerns.
constexpr STATUSCODEENTRY f7200_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Ink Cartridge"},
    {6, 1, "Paper Out"},
    {7, 1, "Wait"},
    {10, 1, "Paper Size Error"},
    {14, 1, "Sheet Eject Error"},
    {16, 1, "Waste Ink Bottle Full"},
    {20, 1, "Paper Cutter Error"},
    {21, 1, "Paper Set Lever Released"},
    {23, 1, "Paper Check Error"},
    {24, 1, "Paper Skew Error"},
    {26, 1, "Ink Cover Open"},
    {34, 1, "Waste Ink Bottle Out"},
    {36, 1, "Command Error"},
    {38, 1, "Ink Mark Sensor Gain Error"},
    {39, 1, "Auto Adjustment Disabled Error"},
    {40, 1, "Cleaning Failed"},
    {45, 1, "Waste Ink Bottle Out (Right)"},
    {46, 1, "Waste Ink Bottle Full (Right)"},
    {54, 1, "Maintenance Cover Open"},
    {60, 1, "Not Enough Waste Bottle Capacity"},
    {61, 1, "Not Enough Ink"},
    {62, 1, "Paper Reel Error"},
    {63, 1, "Waiting For Paper Eject"},
    {65, 1, "Maintenance Error"},
    {67, 1, "Takeup Reel Device Error"},
};
// Each ink has two codes, and the second group keeps the order of the first: 16 and 113 are both
// black, 19 and 116 both cyan. Both rows are needed, since each code is listed with its own text
// and band.
constexpr WARNING f7200_warnings[] = {
    {0, "Paper Near End"},
    {16, "Black Ink Low", BAND_BLACK},
    {17, "Yellow Ink Low", BAND_YELLOW},
    {18, "Magenta Ink Low", BAND_MAGENTA},
    {19, "Cyan Ink Low", BAND_CYAN},
    {.code = 32, .text = "Waste Bottle Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {113, "Black Ink Low", BAND_BLACK},
    {114, "Yellow Ink Low", BAND_YELLOW},
    {115, "Magenta Ink Low", BAND_MAGENTA},
    {116, "Cyan Ink Low", BAND_CYAN},
};
// The SC-F6400 and SC-F10000 use these names too, so an ink added for one printer would appear for
// all three.
constexpr CARTRIDGENAME f7200_cartridge_names[] = {
    {1, "Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
};

// The four inks of f7200_cartridge_names come first, followed by the two fluorescent ones that
// only this model lists.
constexpr CARTRIDGENAME f9400_module_cartridge_names[] = {
    {1, "Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {25, "Fluorescent Pink"},
    {26, "Fluorescent Yellow"},
};
// The fluorescent inks have no bands of their own and are shown under the nearest ordinary ones:
// code 20 falls on BAND_MAGENTA like code 2, and code 21 on BAND_YELLOW like code 3. A band
// therefore does not identify a single cartridge on this printer.
constexpr CARTRIDGECOLOUR f9400_module_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {20, BAND_MAGENTA},
    {21, BAND_YELLOW},
};

// Some conditions have moved to other codes than in f7200_errors: a full waste bottle is 46 and
// not 16, and the open maintenance cover is 64 and not 54. Exchanging the tables would leave those
// codes without a text or with a different one.
constexpr STATUSCODEENTRY f6400_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Ink Cartridge"},
    {6, 1, "Paper Out"},
    {7, 1, "Wait"},
    {10, 1, "Paper Size Error"},
    {14, 1, "Sheet Eject Error"},
    {23, 1, "Paper Check Error"},
    {24, 1, "Paper Skew Error"},
    {32, 1, "Tray Unlocked Error"},
    {34, 1, "Waste Ink Bottle Out"},
    {36, 1, "Command Error"},
    {38, 1, "Ink Mark Sensor Gain Error"},
    {39, 1, "Auto Adjustment Disabled Error"},
    {40, 1, "Cleaning Failed"},
    {46, 1, "Waste Ink Bottle Full"},
    {60, 1, "Not Enough Waste Bottle Capacity"},
    {62, 1, "Paper Reel Error"},
    {63, 1, "Waiting For Paper Eject"},
    {64, 1, "Maintenance Cover Open"},
    {65, 1, "Maintenance Error"},
};
// Code 112 reports low ink without saying which, so its row gives no band. Codes 16 to 19 have the
// same meaning as in f7200_warnings.
constexpr WARNING f6400_warnings[] = {
    {0, "Paper Near End"},
    {16, "Black Ink Low", BAND_BLACK},
    {17, "Yellow Ink Low", BAND_YELLOW},
    {18, "Magenta Ink Low", BAND_MAGENTA},
    {19, "Cyan Ink Low", BAND_CYAN},
    {.code = 32, .text = "Waste Bottle Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {112, "Ink Low"},
    {173, "Printer Internal Temperature High"},
};

// The open maintenance cover has two codes, 54 and 64, with the same text. A cartridge error is 41
// here, while r5000_errors has it at 32.
constexpr STATUSCODEENTRY f10000_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Ink Cartridge"},
    {6, 1, "Paper Out"},
    {7, 1, "Wait"},
    {10, 1, "Paper Size Error"},
    {14, 1, "Sheet Eject Error"},
    {23, 1, "Paper Check Error"},
    {24, 1, "Paper Skew Error"},
    {34, 1, "Waste Ink Bottle Out"},
    {36, 1, "Command Error"},
    {41, 1, "Ink Cartridge Error"},
    {46, 1, "Waste Ink Bottle Full (Right)"},
    {54, 1, "Maintenance Cover Open"},
    {60, 1, "Not Enough Waste Bottle Capacity"},
    {61, 1, "Not Enough Ink"},
    {62, 1, "Paper Reel Error"},
    {64, 1, "Maintenance Cover Open"},
    {65, 1, "Maintenance Error"},
    {67, 1, "Takeup Reel Device Error"},
    {81, 1, "Head cleaning set replacement time"},
    {82, 1, "Head cleaning set is not installed"},
    {91, 1, "Roll Media Holder Lock Error"},
};
// Neighbouring codes form pairs of one ink: 16 and 17 yellow, 18 and 19 magenta, 20 and 21 cyan,
// 22 and 23 black. The numbering clashes with f7200_warnings, where 16 is black and 19 is cyan, so
// this table cannot be replaced by that one.
constexpr WARNING f10000_warnings[] = {
    {0, "Paper Near End"},
    {16, "Yellow Ink Low", BAND_YELLOW},
    {17, "Yellow Ink Low", BAND_YELLOW},
    {18, "Magenta Ink Low", BAND_MAGENTA},
    {19, "Magenta Ink Low", BAND_MAGENTA},
    {20, "Cyan Ink Low", BAND_CYAN},
    {21, "Cyan Ink Low", BAND_CYAN},
    {22, "Black Ink Low", BAND_BLACK},
    {23, "Black Ink Low", BAND_BLACK},
    {33, "Maintenance Needed"},
    {34, "Maintenance Bottle Almost Full"},
    {72, "Replace Maintenance Parts Soon"},
    {112, "Replace and Shake the Cartridge"},
    {167, "No ink cartridge installed"},
    {168, "Ink cartridge cover open"},
    {169, "Ink cartridge error, check printer display"},
    {170, "Media Scuffing"},
    {171, "Roll core is spinning"},
    {172, "Heater warning, check printer display"},
    {173, "Warning printer internal temperature is high"},
};
// clang-format on

}  // namespace

// This is the base from which the SC-F9400 module differs only in its cartridge tables.
constexpr STATUSMODEL sc_f7200{
    .records = CLEANING_TIME | SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | THREE_HEATERS,
    .states = f7200_states,
    .errors = f7200_errors,
    .warnings = f7200_warnings,
    .cartridge_names = f7200_cartridge_names,
    .cartridge_colours = cmyk_colours,
    .capacity = 1500,
    .tanks = one_bottle,
};

// The errors and warnings are those of the SC-F7200, so a low fluorescent ink has no warning row
// of its own; only the cartridge names and colours know the two extra inks.
constexpr STATUSMODEL sc_f9400_module{
    .records = CLEANING_TIME | SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | THREE_HEATERS,
    .states = f7200_states,
    .errors = f7200_errors,
    .warnings = f7200_warnings,
    .cartridge_names = f9400_module_cartridge_names,
    .cartridge_colours = f9400_module_cartridge_colours,
    .capacity = 1500,
    .tanks = one_bottle,
};

// The state table is t5100_states and not f7200_states. The two differ at code 14, which gives 0
// here and 15 there, and this one ends at code 15, so it has no entry for code 19.
constexpr STATUSMODEL sc_f6400{
    .records = CLEANING_TIME | SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | THREE_HEATERS,
    .states = t5100_states,
    .errors = f6400_errors,
    .warnings = f6400_warnings,
    .cartridge_names = f7200_cartridge_names,
    .cartridge_colours = cmyk_colours,
    .capacity = 1600,
    .tanks = one_bottle,
};

// The flags are those of sc_r5000 with ONE_HEATER in place of THREE_HEATERS, and the state table
// is the same, so a change to r5000_states affects this printer as well. The inks, by contrast,
// are the plain four of the SC-F7200.
constexpr STATUSMODEL sc_f10000{
    .records = CLEANING_TIME | NEW_SERIAL_NUMBER | PAPER_LEFT_32_BITS | ONE_HEATER | MEDIA_INFO_WIDTH_ONLY | MARGINS,
    .states = r5000_states,
    .errors = f10000_errors,
    .warnings = f10000_warnings,
    .cartridge_names = f7200_cartridge_names,
    .cartridge_colours = cmyk_colours,
    .capacity = 3000,
    .tanks = one_bottle,
};

}  // namespace epson::status_of
