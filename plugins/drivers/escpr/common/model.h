/*
 * Describes a printer as constant data. A MODEL refers to tables of media, print qualities and
 * sheet sizes, and optionsFor builds the list of options from the same three tables. The value of
 * such an option is a position in its table, so the list and the tables have to be given the same
 * arrays. The separator aside, each option names the SETTING it fills, so its id and its place in
 * the list need not follow the enum. A plug-in binds `model` to its one description.
 */
#pragma once
// The description of an ESC/P-R printer. All have the same options; they differ in the tables behind three of them.

#include "plugins/drivers/common/options.h"
#include "plugins/drivers/escp2/common/sheet_sizes.h"

namespace escpr {

using escp2::SHEETSIZE;

enum SETTING : int {
    MEDIA,
    PAPER_SOURCE,
    QUALITY,
    UNIDIRECTIONAL,
    FACE_DOWN,
    BINDING_EDGE,
    SHEET_SIZE,
    UNITS,
    USER_WIDTH,
    USER_HEIGHT,
    DOCUMENT_TYPE,
    WIDE_BOTTOM_MARGIN,
    PLATEN_GAP,
    DRYING_TIME,
    QUIET,
    SKIP_BLANK_PAGES,
    SHORT_GRAIN,
    GAMMA,
    BRIGHTNESS,
    CONTRAST,
    SATURATION,
    DENSITY,
    RED,
    GREEN,
    BLUE,
    // Has to stay last: it is the number of settings, 25, only because the others count up from 0
    // without gaps.
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;
// These are the positions of "Long" and "Short" in the texts of the option, so both orders have to
// agree.
enum : int { LONG_EDGE, SHORT_EDGE };  // BINDING_EDGE

struct MEDIUM {
    const char* name = "";
    // Not the position: Letterhead is entry 1 of the WF-R8590 but has id 54.
    std::uint8_t id = 0;
};
struct PRINTQUALITY {  // its place in the table is its code
    const char* name = "";
    // Not unique: two qualities of the WF-C869R have 600, so the resolution alone does not tell
    // which one was chosen.
    unsigned dpi = 0;
};

struct MODEL {
    const char* name = "";
    const char* file_name = "";  // of the plug-in
    int options_version = 0;
    // The spans own nothing, so the arrays behind them need static storage, as the constexpr
    // tables of the models have.
    std::span<const DRIVEROPTION> options = {};  // optionsFor the next three
    std::span<const MEDIUM> media = {};
    std::span<const PRINTQUALITY> qualities = {};
    std::span<const SHEETSIZE> sheet_sizes = {};
};

// The step is set on the finished option, and the lambda keeps that within a constant expression.
inline constexpr DRIVEROPTION gammaOption = [] {
    DRIVEROPTION option = decimal(12, "Gamma Correction", 1.0, 3.0, 2.2, GAMMA, UGD_MORE);
    option.row.float_step = 0.1;
    return option;
}();
// The default is 0, so a range has to include it, as -50 to 50 and 0 to 60 do.
constexpr DRIVEROPTION amount(unsigned id, const char* label, SETTING setting, int minimum = -50, int maximum = 50,
                              const char* unit = "")
{
    DRIVEROPTION option = integer(id, label, minimum, maximum, 0, setting, UGD_MORE);
    option.row.step = 1;
    option.row.unit = unit;
    return option;
}
// One code for each text of the option, in the same order: "User Defined" is at position 3 and
// gives 99.
inline constexpr std::uint8_t document_codes[] = {1, 2, 3, 99};

// clang-format off
template <const auto& Media, const auto& Qualities, const auto& Sizes> inline constexpr DRIVEROPTION optionsFor[] = {
    choice(1, "Media Type", namesIn<Media>, 0, MEDIA),
    choice(2, "Paper source", texts<"Automatic Sheet Feeder Bin 1", "Automatic Sheet Feeder Bin 2",
        "Automatic Sheet Feeder Bin 3", "Automatic Sheet Feeder Bin 4", "Front Manual Feed", "Auto Select A4 / Letter",
        "Auto Select", "Rear Paper Feed">, 6, PAPER_SOURCE, UGD_PAPER_SOURCE),
    choice(3, "Print Quality", namesIn<Qualities>, 1, QUALITY, UGD_PRINT_MODE),
    choice(20, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, 0, UNIDIRECTIONAL, UGD_DIRECTION),
    choice(22, "Collating", texts<"Face Up", "Face Down">, 0, FACE_DOWN, UGD_MORE),
    choice(23, "Binding Edge", texts<"Long", "Short">, LONG_EDGE, BINDING_EDGE, UGD_MORE),
    choice(4, "Sheet size", namesIn<Sizes>, 0, SHEET_SIZE, UGD_SHEET_SIZE),
    choice(7, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, UNITS, UGD_UNITS),
    decimal(5, "Sheet width for user defined page sizes", 0, 0, 0, USER_WIDTH, UGD_SHEET_WIDTH),
    decimal(6, "Sheet height for user defined page sizes", 0, 0, 0, USER_HEIGHT, UGD_SHEET_HEIGHT),
    choice(9, "Document Type", texts<"Text", "Text & Graphics", "Text & Photos", "User Defined">, 0, DOCUMENT_TYPE,
        UGD_MORE).coded(document_codes, document_codes[0]),
    separator(8),
    choice(11, "Bottom margin", texts<"Standard", "Maximum">, 0, WIDE_BOTTOM_MARGIN, UGD_MORE),
    choice(21, "Platen Gap", texts<"Default", "Thick Paper", "Thick Paper (Fast mode)">, 0, PLATEN_GAP),
    amount(27, "Ink Drying Time", DRYING_TIME, 0, 60, "secs"),
    box(24, texts<"Quiet Mode">, 0, QUIET, UGD_MORE),
    box(26, texts<"Skip Blank Page">, 0, SKIP_BLANK_PAGES, UGD_MORE),
    box(25, texts<"Short Grain Paper">, 0, SHORT_GRAIN, UGD_MORE),
    gammaOption,
    amount(13, "Brightness", BRIGHTNESS),
    amount(14, "Contrast", CONTRAST),
    amount(15, "Saturation", SATURATION),
    amount(16, "Print Density", DENSITY),
    amount(17, "Red Adjustment", RED),
    amount(18, "Green Adjustment", GREEN),
    amount(19, "Blue Adjustment", BLUE),
};
// clang-format on

extern const MODEL& model;  // of this plug-in

}  // namespace escpr
