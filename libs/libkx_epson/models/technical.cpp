// The status replies of the technical printers and their photo sibling.
#include "libs/libkx_epson/models/tables.h"

namespace epson::status_of {
namespace {

// clang-format off
// The columns are the printer's code and its meaning; a warning also names the ink or the tank that it concerns.
constexpr WARNING t5100_warnings[] = {
    {0, "Paper Near End"},
    {16, "Cyan Ink Low", BAND_CYAN},
    {17, "Yellow Ink Low", BAND_YELLOW},
    {18, "Magenta Ink Low", BAND_MAGENTA},
    {19, "Matte Black Ink Low", BAND_BLACK, "Matte Black"},
    {.code = 32, .text = "Left Maintenance Tank Almost Full", .tank = TANK::FIRST_OF_TWO},
    {33, "Maintenance Needed"},
    {.code = 34, .text = "Maintenance Tank Almost Full", .tank = TANK::LAST},
    {160, "Light Sensor Warning"},  // the SC-T5400 lacks this last row
};
// Code 1 is Matte Black here, but Photo Black in the tables of the SC-T7700D and SC-P8500D, where
// Matte Black is 11. The names must not be merged into one list.
constexpr CARTRIDGENAME t5100_cartridge_names[] = {
    {1, "Matte Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
};

// The last row must stay last, because sc_t5100 drops it by position and not by its code. A row
// added after 113 would be withheld from the SC-T5100 while 113 would reach it, so new rows for
// both printers belong further up.
constexpr STATUSCODEENTRY t5400_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Printing Other I/F Data"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Ink Extremely Low"},
    {6, 1, "Paper Out"},
    {9, 1, "Wrong Paper Path"},
    {10, 1, "Paper Size Error"},
    {12, 1, "Incorrect media type/width/length"},
    {14, 1, "Sheet Eject Error"},
    {16, 1, "Left Maintenance Tank Full"},
    {23, 1, "Failed to detect paper"},
    {24, 1, "Paper Skew"},
    {26, 1, "Ink Cartridge Cover Open"},
    {34, 1, "Left Maintenance Tank Not detected"},
    {36, 1, "Command Error"},
    {38, 1, "Ink Mark Sensor Error"},
    {39, 1, "Automatic Adjustment Error"},
    {45, 1, "Maintenance Tank Not detected"},
    {46, 1, "Maintenance Tank Full"},
    {54, 1, "Maintenance Box Cover Open"},
    {60, 1, "Insufficient Free Space In Maintenance Box"},
    {61, 1, "Insufficient Ink In Cartridge"},
    {63, 1, "Waiting to remove paper from printer"},
    {65, 1, "Maintenance Error"},
    {67, 1, "Insufficient Main Memory Error"},
    {78, 1, "Manual Feed Close Error"},
    {79, 1, "Copy Printing"},
    {108, 1, "Roll Paper Cover Open"},
    {113, 1, "Manual Feeder Cover Open"},  // the SC-T5100 lacks this last row
};

// The SC-P8500D uses this table too. Its numbering is not that of t5400_errors throughout:
// insufficient main memory is 72 here and 67 there, and 34 concerns the left borderless tank here.
constexpr STATUSCODEENTRY t7700d_errors[] = {
    {0, 1, "Fatal Error"},
    {1, 1, "Error, check printer screen"},
    {2, 1, "Front Cover Open"},
    {4, 1, "Paper Jam"},
    {5, 1, "Ink Extremely Low"},
    {6, 1, "Paper Out"},
    {9, 1, "Wrong Paper Path"},
    {10, 1, "Paper Size Error"},
    {12, 1, "Incorrect media type/width/length"},
    {14, 1, "Sheet Eject Error"},
    {23, 1, "Failed to detect paper"},
    {24, 1, "Paper Skew"},
    {26, 1, "Ink Cartridge Cover Open"},
    {31, 1, "Cutter Cover Open"},
    {34, 1, "Borderless Maintenance Tank Left Not detected"},
    {36, 1, "Command Error"},
    {37, 1, "Rear Cover Open"},
    {38, 1, "Media Sens Error"},
    {39, 1, "Media Sens Error"},
    {40, 1, "Nozzle Clog Detected"},
    {45, 1, "Maintenance Tank Not detected"},
    {46, 1, "Maintenance Tank Full"},
    {54, 1, "Maintenance Box Cover Open"},
    {56, 1, "Paper Guide Error"},
    {58, 1, "Borderless Maintenance Tank Right Not detected"},
    {60, 1, "Insufficient Free Space In Maintenance Box"},
    {61, 1, "Insufficient Ink In Cartridge"},
    {62, 1, "Take Up error"},
    {63, 1, "Waiting to remove paper from printer"},
    {64, 1, "Maintenance Cover Open"},
    {65, 1, "Maintenance Error"},
    {72, 1, "Insufficient Main Memory Error"},
    {102, 1, "Media Size Error"},
    {103, 1, "Paper Eject Stacker Error"},
    {108, 1, "Roll Paper Cover Open"},
    {116, 1, "Borderless Print Error"},
};
// The tank codes do not run in the order of the tanks. Against borderless_tanks, 32 is the first
// name, the left borderless tank; 36 is the second, the right borderless one; and 34 is the last,
// the ordinary maintenance tank. Rows 59 and 61 mention a tank in their text only and give no
// position.
constexpr WARNING t7700d_warnings[] = {
    {0, "Paper Near End"},
    {16, "Photo Black Ink Low", BAND_BLACK, "Photo Black"},
    {17, "Matte Black Ink Low", BAND_BLACK, "Matte Black"},
    {18, "Yellow Ink Low", BAND_YELLOW},
    {19, "Magenta Ink Low", BAND_MAGENTA},
    {20, "Cyan Ink Low", BAND_CYAN},
    {21, "Red Ink Low", BAND_RED},
    {.code = 32, .text = "Left borderless Maintenance Tank Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {.code = 34, .text = "Maintenance Tank Almost Full", .tank = TANK::LAST},
    {.code = 36, .text = "Right borderless Maintenance Tank Almost Full", .tank = TANK::SECOND_OF_THREE},
    {59, "Replace Left borderless Maintenance Tank soon"},
    {61, "Replace Right borderless Maintenance Tank soon"},
    {98, "Cutter error"},
};
// Photo Black and Matte Black have separate names, while the colour table below has a single black
// row.
constexpr CARTRIDGENAME t7700d_cartridge_names[] = {
    {1, "Photo Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {11, "Matte Black"},
    {12, "Red"},
};
// Red is code 9 here and 12 in the names above. The other rows match cmyk_colours, which lacks red
// and so would not do for this printer.
constexpr CARTRIDGECOLOUR t7700d_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {9, BAND_RED},
};

// Only code 21 differs from t7700d_warnings: it is gray here and red there. The remaining rows are
// the same and have to be kept in step by hand.
constexpr WARNING p8500d_warnings[] = {
    {0, "Paper Near End"},
    {16, "Photo Black Ink Low", BAND_BLACK, "Photo Black"},
    {17, "Matte Black Ink Low", BAND_BLACK, "Matte Black"},
    {18, "Yellow Ink Low", BAND_YELLOW},
    {19, "Magenta Ink Low", BAND_MAGENTA},
    {20, "Cyan Ink Low", BAND_CYAN},
    {21, "Gray Ink Low", BAND_GREY},
    {.code = 32, .text = "Left borderless Maintenance Tank Almost Full", .tank = TANK::FIRST},
    {33, "Maintenance Needed"},
    {.code = 34, .text = "Maintenance Tank Almost Full", .tank = TANK::LAST},
    {.code = 36, .text = "Right borderless Maintenance Tank Almost Full", .tank = TANK::SECOND_OF_THREE},
    {59, "Replace Left borderless Maintenance Tank soon"},
    {61, "Replace Right borderless Maintenance Tank soon"},
    {98, "Cutter error"},
};
// Gray is code 22 here, not 10 as in p700_cartridge_names, so this printer needs a name table of
// its own.
constexpr CARTRIDGENAME p8500d_cartridge_names[] = {
    {1, "Photo Black"},
    {3, "Cyan"},
    {4, "Magenta"},
    {5, "Yellow"},
    {11, "Matte Black"},
    {22, "Gray"},
};
// Gray is code 19 here, whereas p9500_cartridge_colours has BAND_GREY at 8.
constexpr CARTRIDGECOLOUR p8500d_cartridge_colours[] = {
    {0, BAND_BLACK},
    {1, BAND_CYAN},
    {2, BAND_MAGENTA},
    {3, BAND_YELLOW},
    {19, BAND_GREY},
};
// clang-format on

}  // namespace

// The view leaves out the last error, code 113: the table has 30 rows and this model sees 29.
// first() copies nothing, and the length is worked out from the table, so it follows when rows are
// added. The warnings are used whole, including code 160.
constexpr STATUSMODEL sc_t5100{
    .records = SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | PLAIN_PAPER_LOADED,
    .states = t5100_states,
    .errors = std::span(t5400_errors).first(std::size(t5400_errors) - 1),
    .warnings = t5100_warnings,
    .cartridge_names = t5100_cartridge_names,
    .cartridge_colours = cmyk_colours,
    .capacity = 50,
    .tanks = one_or_two_tanks,
};

// The reverse of the SC-T5100: all 30 errors, but only the first 8 of the 9 warnings, which leaves
// out code 160. That row must therefore remain the last of t5100_warnings.
constexpr STATUSMODEL sc_t5400{
    .records = SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | PLAIN_PAPER_LOADED,
    .states = t5100_states,
    .errors = t5400_errors,
    .warnings = std::span(t5100_warnings).first(std::size(t5100_warnings) - 1),
    .cartridge_names = t5100_cartridge_names,
    .cartridge_colours = cmyk_colours,
    .capacity = 50,
    .tanks = one_or_two_tanks,
};

// Records and states are those of the SC-T5100; the borderless tank names go with the three TANK
// positions used in t7700d_warnings.
constexpr STATUSMODEL sc_t7700d{
    .records = SERIAL_NUMBER | PAPER_LEFT | MEDIA_WIDTH | PLAIN_PAPER_LOADED,
    .states = t5100_states,
    .errors = t7700d_errors,
    .warnings = t7700d_warnings,
    .cartridge_names = t7700d_cartridge_names,
    .cartridge_colours = t7700d_cartridge_colours,
    .capacity = 350,
    .tanks = borderless_tanks,
};

// States, errors, capacity and tank names are those of the SC-T7700D. The records are not:
// PAPER_LEFT_PADDED is the only flag set, so neither SERIAL_NUMBER nor MEDIA_WIDTH applies to this
// model.
constexpr STATUSMODEL sc_p8500d{
    .records = PAPER_LEFT_PADDED,
    .states = t5100_states,
    .errors = t7700d_errors,
    .warnings = p8500d_warnings,
    .cartridge_names = p8500d_cartridge_names,
    .cartridge_colours = p8500d_cartridge_colours,
    .capacity = 350,
    .tanks = borderless_tanks,
};

}  // namespace epson::status_of
