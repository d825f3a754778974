// The status replies of the signage printers.
#include "libs/libkx_epson/models/tables.h"

namespace epson::status_of {
namespace {

// clang-format off
// The columns are the printer's code and its meaning; a warning also names the ink or the tank that it concerns.
constexpr STATUSCODEENTRY r5000_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Ink Cartridge"},
    {6, 1, "Paper Out"},
    {7, 1, "Wait"},
    {10, 1, "Paper Size Error"},
    {14, 1, "Sheet Eject Error"},
    {16, 1, "Waste ink bottle No.1 (for OP ink) is full"},
    {19, 1, "Head Temperature Error"},
    {23, 1, "Paper Check Error"},
    {24, 1, "Paper Skew Error"},
    {32, 1, "Ink Cartridge Error"},
    {34, 1, "Waste Ink Bottle Out"},
    {36, 1, "Command Error"},
    {38, 1, "Media Sense Error"},
    {39, 1, "Media Sense Error"},
    {54, 1, "Maintenance Cover Open"},
    {60, 1, "Not Enough Waste Bottle Capacity"},
    {61, 1, "Not Enough Ink"},
    {62, 1, "Paper Reel Error"},
    {63, 1, "Paper Eject..."},
    {64, 1, "Maintenance Cover Open"},
    {65, 1, "Maintenance Error"},
    {67, 1, "Takeup Reel Device Error"},
    {81, 1, "Head cleaning set replacement time"},
    {82, 1, "Head cleaning set is not installed"},
    {85, 1, "Media Error"},
    {99, 1, "Maintenance Error"},
    {126, 1, "Roll Unit Error"},
    {138, 1, "Cannot Continue Printing Error"},
};
// One ink can be reported under several codes: yellow is 17, 24, 114 and 121. Codes 113 to 116
// repeat black, yellow, magenta and cyan in the order of 16 to 19. Rows such as 20 to 23 give no
// band, so they carry a text without pointing to a colour.
constexpr WARNING r5000_warnings[] = {
    {0, "Paper Near End"},
    {16, "Ink Low", BAND_BLACK},
    {17, "Ink Low", BAND_YELLOW},
    {18, "Ink Low", BAND_MAGENTA},
    {19, "Ink Low", BAND_CYAN},
    {20, "Ink Low"},
    {21, "Ink Low"},
    {22, "Ink Low"},
    {23, "Ink Low"},
    {24, "Ink Low", BAND_YELLOW},
    {25, "Ink Low", BAND_MAGENTA},
    {26, "Ink Low"},
    {27, "Ink Low"},
    {28, "Ink Low"},
    {29, "Ink Low"},
    {30, "Ink Low"},
    {31, "Ink Low"},
    {.code = 32, .text = "Waste ink bottle No. 1 almost full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {34, "Waste ink bottle No. 2 almost full"},
    {72, "Replace Maintenance Parts Soon"},
    {112, "Replace and Shake the Cartridge"},
    {113, "Ink Low", BAND_BLACK},
    {114, "Ink Low", BAND_YELLOW},
    {115, "Ink Low", BAND_MAGENTA},
    {116, "Ink Low", BAND_CYAN},
    {121, "Ink Low", BAND_YELLOW},
    {122, "Ink Low", BAND_MAGENTA},
    {167, "No ink cartridge installed"},
    {168, "Ink cartridge cover open"},
    {169, "Ink cartridge error, check printer display"},
    {170, "Media Scuffing"},
    {171, "Roll core is spinning"},
    {172, "Heater warning, check printer display"},
};
// Maintenance Liquid and Optimiser are listed like inks and have bands of their own in the colour
// table, under other codes: Maintenance Liquid is 19 here and 16 there.
constexpr CARTRIDGENAME r5000_cartridge_names[] = {
    {1, "Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {6, "Light Cyan"},
    {7, "Light Magenta"},
    {19, "Maintenance Liquid"},
    {23, "Optimiser"},
};
// The first six rows agree with the shared p9500_cartridge_colours, but code 11 and code 16 do not
// occur there, which is why this model needs its own table.
constexpr CARTRIDGECOLOUR r5000_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {4, BAND_LIGHT_CYAN},
    {5, BAND_LIGHT_MAGENTA},
    {11, BAND_OPTIMISER},
    {16, BAND_MAINTENANCE_LIQUID},
};

// The SC-S80600, SC-S60600 and SC-S40600 all use this table, and so do their module variants, so a
// changed text shows up in six models. Codes 38 and 39 share one text on purpose of lookup: each
// code needs its own row to be found.
constexpr STATUSCODEENTRY s80600_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Replace Ink Cartridge"},
    {6, 1, "Paper Out"},
    {7, 1, "Wait"},
    {10, 1, "Paper Size Error"},
    {14, 1, "Paper Eject Error"},
    {16, 1, "Waste Ink Bottle Full"},
    {23, 1, "Paper Check Error"},
    {24, 1, "Paper Skew Error"},
    {26, 1, "Ink Cover Open"},
    {34, 1, "No Waste Ink Bottle detected"},
    {36, 1, "Command Error"},
    {38, 1, "Ink Mark Sensor Gain Error"},
    {39, 1, "Ink Mark Sensor Gain Error"},
    {40, 1, "Cleaning Failed"},
    {54, 1, "Maintenance Cover Open"},
    {60, 1, "Not Enough Waste Bottle Capacity"},
    {61, 1, "Not Enough Ink"},
    {67, 1, "Takeup Reel Device Error"},
    {81, 1, "Maintenance kit expired"},
    {82, 1, "Maintenance kit not detected"},
    {99, 1, "Ink sedimentation error"},
};
// Code 25 covers three fluids at once, white, metallic and clear, and can mark only one band,
// BAND_WHITE. The colour table below is finer and keeps white and metallic apart.
constexpr WARNING s80600_warnings[] = {
    {0, "Paper Near End"},
    {16, "Orange Ink Low", BAND_ORANGE},
    {17, "Light Black Ink Low", BAND_GREY},
    {18, "Black Ink Low", BAND_BLACK},
    {19, "Cyan Ink Low", BAND_CYAN},
    {20, "Magenta Ink Low", BAND_MAGENTA},
    {21, "Yellow Ink Low", BAND_YELLOW},
    {22, "Red Ink Low", BAND_RED},
    {23, "Light Cyan Ink Low", BAND_LIGHT_CYAN},
    {24, "Light Magenta Ink Low", BAND_LIGHT_MAGENTA},
    {25, "White / Metallic / Clear Ink Low", BAND_WHITE},
    {.code = 32, .text = "Waste Bottle Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {72, "Maintenance kit has almost expired"},
    {112, "Ink sedimentation has occured"},
};
// Cleaning and Replacement are cartridges without an ink colour: they have a name here, but
// s80600_cartridge_colours has no row for them.
constexpr CARTRIDGENAME s80600_cartridge_names[] = {
    {1, "Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {6, "Light Cyan"},
    {7, "Light Magenta"},
    {10, "Light Black"},
    {12, "Red"},
    {16, "Orange"},
    {18, "White"},
    {19, "Cleaning"},
    {20, "Metallic Silver"},
    {21, "Replacement"},
};
// The codes are not those of the name table: Red is 12 there and 9 here, White 18 and 15, Cyan 3
// and 1. Check both tables when an ink is added.
constexpr CARTRIDGECOLOUR s80600_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {4, BAND_LIGHT_CYAN},
    {5, BAND_LIGHT_MAGENTA},
    {8, BAND_GREY},
    {9, BAND_RED},
    {13, BAND_ORANGE},
    {15, BAND_WHITE},
    {17, BAND_METALLIC},
};

// Codes 20 to 23 name the same four inks as 16 to 19, but without a band and in another order.
// Adding 4 does not lead from one group to the other: 17 is yellow, yet 21 is cyan and yellow is
// 22.
constexpr WARNING s60600_warnings[] = {
    {0, "Paper Near End"},
    {16, "Black Ink Low", BAND_BLACK},
    {17, "Yellow Ink Low", BAND_YELLOW},
    {18, "Magenta Ink Low", BAND_MAGENTA},
    {19, "Cyan Ink Low", BAND_CYAN},
    {20, "Black Ink Low"},
    {21, "Cyan Ink Low"},
    {22, "Yellow Ink Low"},
    {23, "Magenta Ink Low"},
    {.code = 32, .text = "Waste Bottle Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {72, "Maintenance kit has almost expired"},
    {112, "Ink sedimentation has occured"},
};
// The SC-S40600 uses these names as well. Replacement has no counterpart in cmyk_colours, the
// colour table of both models.
constexpr CARTRIDGENAME s60600_cartridge_names[] = {
    {1, "Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {21, "Replacement"},
};

// This equals s60600_warnings without the second group of ink codes, 20 to 23. A text changed in
// one of the two tables has to be changed in the other by hand.
constexpr WARNING s40600_warnings[] = {
    {0, "Paper Near End"},
    {16, "Black Ink Low", BAND_BLACK},
    {17, "Yellow Ink Low", BAND_YELLOW},
    {18, "Magenta Ink Low", BAND_MAGENTA},
    {19, "Cyan Ink Low", BAND_CYAN},
    {.code = 32, .text = "Waste Bottle Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {72, "Maintenance kit has almost expired"},
    {112, "Ink sedimentation has occured"},
};
// clang-format on

}  // namespace

// Compared with the SC-S models below, the flags choose other forms of the same kinds of record,
// such as PAPER_LEFT_32_BITS in place of PAPER_LEFT. The order in two_bottles matters: warning 32
// carries TANK::FIRST, and the first name there is "Waste Ink Bottle No.1", in agreement with the
// warning's own text.
constexpr STATUSMODEL sc_r5000{
    .records = CLEANING_TIME | NEW_SERIAL_NUMBER | PAPER_LEFT_32_BITS | THREE_HEATERS | MEDIA_INFO_WIDTH_ONLY | MARGINS,
    .states = r5000_states,
    .errors = r5000_errors,
    .warnings = r5000_warnings,
    .cartridge_names = r5000_cartridge_names,
    .cartridge_colours = r5000_cartridge_colours,
    .capacity = 1500,
    .tanks = two_bottles,
};

// Two capacities are given, 700 and a separate 1500 for bulk. This object is also the source of
// sc_s80600_module, so a change here carries over to that variant.
constexpr STATUSMODEL sc_s80600{
    .records = CLEANING_TIME | SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | THREE_HEATERS,
    .states = s80600_states,
    .errors = s80600_errors,
    .warnings = s80600_warnings,
    .cartridge_names = s80600_cartridge_names,
    .cartridge_colours = s80600_cartridge_colours,
    .capacity = 700,
    .bulk_capacity = 1500,
    .tanks = one_bottle,
};

// It differs from the SC-S80600 only in its warnings, cartridge names and colours.
constexpr STATUSMODEL sc_s60600{
    .records = CLEANING_TIME | SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | THREE_HEATERS,
    .states = s80600_states,
    .errors = s80600_errors,
    .warnings = s60600_warnings,
    .cartridge_names = s60600_cartridge_names,
    .cartridge_colours = cmyk_colours,
    .capacity = 700,
    .bulk_capacity = 1500,
    .tanks = one_bottle,
};

// Unlike its two larger siblings it sets no bulk_capacity, which therefore keeps the default of
// STATUSMODEL.
constexpr STATUSMODEL sc_s40600{
    .records = CLEANING_TIME | SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | THREE_HEATERS,
    .states = s80600_states,
    .errors = s80600_errors,
    .warnings = s40600_warnings,
    .cartridge_names = s60600_cartridge_names,
    .cartridge_colours = cmyk_colours,
    .capacity = 700,
    .tanks = one_bottle,
};

// The model is taken by value, so the change affects a copy and the model passed in stays as it
// was. The function has to be constexpr because its results initialise the constexpr objects
// below.
static constexpr STATUSMODEL withoutModelLines(STATUSMODEL model)
{
    // This flag is the only difference between a module variant and its source; tables, records
    // and capacities are carried over as they are.
    model.tells_model = false;
    return model;
}
// The variants must stand after the models they copy, since a constant initialiser can only read
// an object that is already initialised.
constexpr STATUSMODEL sc_s80600_module = withoutModelLines(sc_s80600);
constexpr STATUSMODEL sc_s60600_module = withoutModelLines(sc_s60600);
constexpr STATUSMODEL sc_s40600_module = withoutModelLines(sc_s40600);

}  // namespace epson::status_of
