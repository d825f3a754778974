#pragma once
// The paper that a page asks for, and where it prints on it. Lengths are in hundredths of a millimetre.

#include "plugins/drivers/canon/ivec/common/model.h"

#include "kxlib/plugins/output_driver.h"

namespace ivec {

inline constexpr double units_per_inch = 2540;

struct PAPERSIZE {
    const char* name = "";
    int width = 0, height = 0;
    const char* printer_name = "UserDefinitionSize";
};
// clang-format off
inline constexpr PAPERSIZE printer_papersizes[] = {
    // name          width  height  the printer's name
    {"A5",           14800,  21000, "iso_a5_148x210mm"},
    {"A4",           21000,  29700, "iso_a4_210x297mm"},
    {"A3",           29700,  42000, "iso_a3_297x420mm"},
    {"Super A3/B",   32900,  48300, "custom_canon_329x483mm"},
    {"A2",           42000,  59400, "iso_a2_420x594mm"},
    {"B5",           18200,  25700, "jis_b5_182x257mm"},
    {"B4",           25700,  36400, "jis_b4_257x364mm"},
    {"B3",           36400,  51500, "jis_b3_364x515mm"},
    {"Letter",       21590,  27940, "na_letter_8.5x11in"},
    {"Legal",        21590,  35560, "na_legal_8.5x14in"},
    {"Tabloid",      27940,  43180, "na_ledger_11x17in"},
    {"User defined"},
};
// clang-format on
inline constexpr int A4_SHEET = 1, USER_DEFINED_SHEET = std::size(printer_papersizes) - 1;

// The sheet of a printer that takes nothing else. A width or height of 0 is one that the user left open.
PAPERSIZE chosenSheet(const SETTINGS& settings);

struct MARGINS {
    int side = 0, top = 0, bottom = 0;  // negative where the print overhangs the paper
    bool borderless = false;
};
MARGINS marginsOf(const SERIES& series, const SETTINGS& settings);

struct PAPER {
    PAPERSIZE size;
    bool custom = true;  // the printer is told the width and height
    MARGINS margins;
    int area_width = 0, area_height = 0;
};

// The result is empty, after logging, when the page doesn't fit the sheet that the options choose.
std::optional<PAPER> paperOf(const SERIES& series, const SETTINGS& settings, const OutputDriverObject& page);

}  // namespace ivec
