// The status replies of the desktop and office printers.
#include "libs/libkx_epson/models/tables.h"

namespace epson::status_of {
namespace {

// clang-format off
// The columns are the printer's code and its meaning; a warning also names the ink or the tank that it concerns.
constexpr STATUSCODEENTRY p700_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Printer Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Cartridge"},
    {6, 1, "Paper Out"},
    {9, 1, "Paper Change Error"},
    {10, 1, "Incorrect Media Size"},
    {12, 1, "Paper Size, Paper Type or Paper Path Error"},
    {24, 1, "Paper Skew Error"},
    {43, 1, "Disc Tray Error"},
    {108, 1, "Roll Cover Open"},
};
// Photo Black and Matte Black both fall on BAND_BLACK, so the fourth column is what tells codes 24
// and 25 apart. The tank row uses designators to leave the ink fields at their defaults; C++ does
// not allow designated and positional values to be mixed within one row.
constexpr WARNING p700_warnings[] = {
    {16, "Violet Ink Low", BAND_VIOLET},
    {17, "Yellow Ink Low", BAND_YELLOW},
    {18, "Vivid Magenta Ink Low", BAND_MAGENTA},
    {19, "Light Cyan Ink Low", BAND_LIGHT_CYAN},
    {20, "Vivid Light Magenta Ink Low", BAND_LIGHT_MAGENTA},
    {21, "Cyan Ink Low", BAND_CYAN},
    {22, "Light Gray Ink Low", BAND_LIGHT_GREY},
    {23, "Gray Ink Low", BAND_GREY},
    {24, "Photo Black Ink Low", BAND_BLACK, "Photo Black"},
    {25, "Matte Black Ink Low", BAND_BLACK, "Matte Black"},
    {.code = 34, .text = "Maintenance Tank Almost Full", .tank = TANK::LAST},
};
// These codes are numbered apart from those in p700_cartridge_colours: Cyan is 3 here and 1 there,
// Violet is 13 here and 10 there. No fixed offset turns one into the other, so a new ink needs its
// own code in both tables.
constexpr CARTRIDGENAME p700_cartridge_names[] = {
    {1, "Photo Black"},
    {3, "Cyan"},
    {4, "Vivid Magenta"},
    {5, "Yellow"},
    {6, "Light Cyan"},
    {7, "Vivid Light Magenta"},
    {10, "Gray"},
    {11, "Matte Black"},
    {13, "Violet"},
    {15, "Light Gray"},
};
// There is a single black row, although the name table lists Photo Black and Matte Black
// separately.
constexpr CARTRIDGECOLOUR p700_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {4, BAND_LIGHT_CYAN},
    {5, BAND_LIGHT_MAGENTA},
    {8, BAND_GREY},
    {10, BAND_VIOLET},
    {12, BAND_LIGHT_GREY},
};

// Where a code also occurs in p700_errors, the text is the same, but neither table contains the
// other: 16 and 61 are only here, 2 and 108 only there.
constexpr STATUSCODEENTRY p600_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Cartridge"},
    {6, 1, "Paper Out"},
    {12, 1, "Paper Size, Paper Type or Paper Path Error"},
    {16, 1, "Maintenance Tank Full"},
    {17, 1, "Paper Cut Error"},
    {18, 1, "Paper Feed Error"},
    {22, 1, "Cleaning Error"},
    {23, 1, "Paper Check Error"},
    {24, 1, "Paper Skew Error"},
    {26, 1, "Ink Cover Open"},
    {30, 1, "Black Ink Type Mismatch"},
    {34, 1, "Maintenance Tank Out"},
    {36, 1, "Command Error"},
    {54, 1, "Maintenance Tank Cover Open"},
    {61, 1, "Not Enough Ink"},
    {63, 1, "Paper Unloading Error"},
};
// The ink codes follow another order than on the P700: 16 is Matte Black here but Violet there,
// and 24 is Yellow here but Photo Black there. The warning tables of the two models must therefore
// not be exchanged.
constexpr WARNING p600_warnings[] = {
    {16, "Matte Black Ink Low", BAND_BLACK, "Matte Black"},
    {17, "Photo Black Ink Low", BAND_BLACK, "Photo Black"},
    {18, "Light Black Ink Low", BAND_GREY},
    {19, "Light Light Black Ink Low", BAND_LIGHT_GREY},
    {20, "Cyan Ink Low", BAND_CYAN},
    {21, "Magenta Ink Low", BAND_MAGENTA},
    {22, "Light Cyan Ink Low", BAND_LIGHT_CYAN},
    {23, "Light Magenta Ink Low", BAND_LIGHT_MAGENTA},
    {24, "Yellow Ink Low", BAND_YELLOW},
    {.code = 32, .text = "Maintenance Tank Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
};
// Codes 10 and 15 are the ones that the P700 calls Gray and Light Gray; only the wording differs.
constexpr CARTRIDGENAME p600_cartridge_names[] = {
    {1, "Photo Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {6, "Light Cyan"},
    {7, "Light Magenta"},
    {10, "Light Black"},
    {11, "Matte Black"},
    {15, "Light Light Black"},
};
// These are the rows of the P700 without violet, code 10.
constexpr CARTRIDGECOLOUR p600_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {4, BAND_LIGHT_CYAN},
    {5, BAND_LIGHT_MAGENTA},
    {8, BAND_GREY},
    {12, BAND_LIGHT_GREY},
};

// Codes 20 and 21 both mark BAND_BLACK, but only the matte one also gives the name of the black.
// The gaps at 17 and 19 are codes without a text.
constexpr WARNING wf_r8590_warnings[] = {
    {0, "Paper Near End"},
    {16, "Cyan Ink Low", BAND_CYAN},
    {18, "Yellow Ink Low", BAND_YELLOW},
    {20, "Matte Black Ink Low", BAND_BLACK, "Matte Black"},
    {21, "Black Ink Low", BAND_BLACK},
    {22, "Magenta Ink Low", BAND_MAGENTA},
    {.code = 32, .text = "Maintenance Tank Almost Full", .tank = TANK::FIRST_OF_TWO},
    {33, "Maintenance Needed"},
    {.code = 34, .text = "Maintenance Tank Almost Full", .tank = TANK::LAST},
};
// This list is wider than the ink warnings above: Violet, Orange and Green have names here but no
// low-ink row there.
constexpr CARTRIDGENAME wf_r8590_cartridge_names[] = {
    {1, "Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {6, "Light Cyan"},
    {7, "Light Magenta"},
    {10, "Light Black"},
    {11, "Matte Black"},
    {13, "Violet"},
    {15, "Light Light Black"},
    {16, "Orange"},
    {17, "Green"},
};
// clang-format on

}  // namespace

// The flags in records are combined with a bitwise or. Designators have to follow the order in
// which STATUSMODEL declares its members, and a member left out, such as bulk_capacity, keeps its
// default.
constexpr STATUSMODEL sc_p700{
    .records = SERIAL_NUMBER | BLACK_INK_IN_USE,
    .states = p700_states,
    .errors = p700_errors,
    .warnings = p700_warnings,
    .cartridge_names = p700_cartridge_names,
    .cartridge_colours = p700_cartridge_colours,
    .capacity = 50,
    .cartridge_bytes = 3,
    .tanks = one_tank,
};

// The state table and the tank name are shared with the P700, so a change to p700_states affects
// both models.
constexpr STATUSMODEL sc_p600{
    .records = SERIAL_NUMBER | BLACK_INK_IN_USE,
    .states = p700_states,
    .errors = p600_errors,
    .warnings = p600_warnings,
    .cartridge_names = p600_cartridge_names,
    .cartridge_colours = p600_cartridge_colours,
    .capacity = 80,
    .cartridge_bytes = 3,
    .tanks = one_tank,
};

// States, errors and colours come from the shared tables, and only the warnings and cartridge
// names are its own. Editing p5000_states, p9000_errors or p9500_cartridge_colours for another
// printer changes this model too.
constexpr STATUSMODEL wf_r8590{
    .records = SERIAL_NUMBER | NEW_SERIAL_NUMBER,
    .states = p5000_states,
    .errors = p9000_errors,
    .warnings = wf_r8590_warnings,
    .cartridge_names = wf_r8590_cartridge_names,
    .cartridge_colours = p9500_cartridge_colours,
    .capacity = 1000,
    .cartridge_bytes = 3,
    .tanks = one_tank,
};

}  // namespace epson::status_of
