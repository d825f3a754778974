#pragma once
// What makes one IVEC driver differ from another. A series of printers has up to two: one whose pages the RIP screens,
// and one that sends contone rows for the printer to screen.

#include "plugins/drivers/canon/common/maintenance.h"
#include "plugins/drivers/common/options.h"
#include "plugins/drivers/common/paper_profile.h"

#include <string_view>

namespace ivec {

// These are the decoded options of a driver.
enum SETTING : unsigned {
    PRINTER_MODEL,
    INPUT_BIN,    // INPUTBIN
    OUTPUT_TRAY,  // automatic, top, front
    BIDIRECTIONAL,
    BORDERLESS,
    CUT_METHOD,  // CUTMETHOD
    PAPER_SAVE,
    USE_CHROMA_OPTIMIZER,    // the RIP makes a plate for it
    CHROMA_OPTIMIZER_PLATE,  // PLATEGENERATION
    CLEAR_COAT,              // the printer lays the Chroma Optimizer where it sees fit
    MONOCHROME,
    SHEET_SIZE,   // a row of `printer_papersizes`
    SHEET_UNITS,  // mm, inches, cm
    SHEET_WIDTH,
    SHEET_HEIGHT,
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;

// A roll printer has its manual feed at P1 and its rolls at P2 and P3. A sheet printer has its feeder at P1 and its
// manual feed at P2.
enum INPUTBIN : std::uint8_t { BIN_AUTO, BIN_ROLL_AUTO, BIN_P1, BIN_P2, BIN_P3 };
enum CUTMETHOD { CUT_NEVER, CUT_EVERY_PAGE, CUT_LINE, CUT_AS_ON_PANEL };

// These are the printer's numbers for the planes of a row.
enum INKCODE : std::uint8_t {
    INK_RED = 2,
    INK_GREEN = 3,
    INK_BLUE = 4,
    INK_BLACK = 5,  // of contone CMYK
    INK_CYAN = 6,
    INK_MAGENTA = 7,
    INK_YELLOW = 8,
    INK_PHOTO_BLACK = 9,
    INK_MATTE_BLACK = 10,
    INK_PHOTO_CYAN = 11,
    INK_PHOTO_MAGENTA = 12,
    INK_GREY = 13,
    INK_PHOTO_GREY = 14,
    INK_CHROMA_OPTIMIZER = 16,
    INK_PINK = 17,
    INK_ORANGE = 18,
    INK_VIOLET = 19,
};

struct INKBAND {
    BANDTYPE type = BAND_UNKNOWN;
    INKUSE use = EVERY_PAGE;
};
struct PRINTERPLANE {
    INKCODE code = INK_BLACK;
    BANDTYPE band = BAND_UNKNOWN;
};

// The inks of a driver whose pages the RIP screens.
struct INKSET {
    std::span<const SERVER_COLOURSPACE> colourspaces = {};
    std::span<const INKBAND> bands = {};        // of the built-in paper profile, without the Chroma Optimizer
    std::span<const PRINTERPLANE> planes = {};  // of a row; the media decides which of the two blacks prints
    bool separates_ncolour = true;
    bool bands_optional = false;  // a paper profile may leave out inks, which then stay empty
};

// What the two drivers of a series have in common.
struct SERIES {
    const char* name = "";
    std::span<const char* const> printers = {};  // each is `printer_prefix` and the name of its media library
    int default_printer = 0;
    std::span<const canon::MAINTENANCE> functions = canon::maintenance_with_calibration;
    double ink_capacity = 700;  // ml, of a tank that doesn't tell
    bool sheets_only = false;
};
inline constexpr std::string_view printer_prefix = "imagePROGRAF ";

struct MODEL {
    const char* file_name = "";
    const SERIES& series;
    const char* version = "";
    int options_version = 1;
    std::span<const DRIVEROPTION> options = {};
    const INKSET* inks = nullptr;  // null: the printer screens

    // These two count where the printer screens.
    bool takes_16_bits = false;  // lines of 16 bits reach the driver
    bool deep_rgb = false;       // RGB has the 8, 10 or 12 bits of the print quality; else always 8

    constexpr bool offers(SETTING setting) const { return optionOf(options, setting) != nullptr; }
};

constexpr bool usable(const MODEL& model)
{
    for (const std::string_view printer : model.series.printers)
        if (!printer.starts_with(printer_prefix)) return false;
    return everyIdIsUnique(model.options) && std::size_t(model.series.default_printer) < model.series.printers.size() &&
           model.offers(PRINTER_MODEL) && model.offers(INPUT_BIN) &&
           model.offers(SHEET_SIZE) == model.series.sheets_only;
}

extern const MODEL& model;  // of this plug-in

}  // namespace ivec
