/*
 * Describes the driver options as constants and small constexpr functions, for a driver to gather
 * into the options of its MODEL. Each description ties an id and a label to the SETTING that
 * receives the decoded value. The ids of the roll options and the sheet options overlap, as with 2
 * for both cut_method and sheet_size, and usable() demands unique ids, so one driver can't take
 * both groups whole.
 */
#pragma once
// The options that descriptions choose from. Where drivers have stored one under different ids, the id is an argument.
// The media library adds its own behind the printer model and the colour mode.

#include "plugins/drivers/canon/ivec/common/model.h"
#include "plugins/drivers/canon/ivec/common/paper.h"
#include "plugins/drivers/common/separations.h"

namespace ivec {

// The value is an index into series.printers, and modelName uses it to find the media library, so
// the order of that list matters.
constexpr DRIVEROPTION printerModel(const SERIES& series)
{
    return choice(1, "Printer model", series.printers, series.default_printer, PRINTER_MODEL, UGD_MORE);
}
// Having this option makes offers(MONOCHROME) true, and refreshOptions then puts the media options
// one place further back. It therefore belongs directly behind the printer model.
constexpr DRIVEROPTION colourMode(unsigned id)
{
    return choice(id, "Colour Mode", texts<"Colour", "Monochrome (Photo)">, 0, MONOCHROME, UGD_MORE);
}
constexpr DRIVEROPTION bidirectional(unsigned id)
{
    return choice(id, "Bidirectional printing", texts<"Off", "On">, 1, BIDIRECTIONAL, UGD_DIRECTION);
}
constexpr DRIVEROPTION borderless(unsigned id)
{
    return choice(id, "Borderless printing", texts<"Off", "On">, 0, BORDERLESS, UGD_BORDERLESS);
}

// Rolls

inline constexpr std::uint8_t two_roll_bins[] = {BIN_AUTO, BIN_ROLL_AUTO, BIN_P2, BIN_P3, BIN_P1};
// The bins run parallel to the texts: "Roll 1" is BIN_P2, "Roll 2" is BIN_P3 and the manual feed
// is BIN_P1. The default, entry 1, and the code BIN_ROLL_AUTO mean the same choice.
inline constexpr DRIVEROPTION two_rolls =
    choice(3, "Paper Source", texts<"Auto Select", "Auto Select Roll", "Roll 1", "Roll 2", "Manual Feed Tray">, 1,
           INPUT_BIN, UGD_PAPER_SOURCE)
        .coded(two_roll_bins, BIN_ROLL_AUTO);

// The table is needed because entry 0 is the roll, while the number 0 as an INPUTBIN would be
// BIN_AUTO.
inline constexpr std::uint8_t one_roll_bins[] = {BIN_P2, BIN_P1};
inline constexpr DRIVEROPTION one_roll =
    choice(3, "Paper Source", texts<"Roll", "Manual Feed Tray">, 0, INPUT_BIN, UGD_PAPER_SOURCE)
        .coded(one_roll_bins, BIN_P2);

inline constexpr DRIVEROPTION output_tray =
    choice(4, "Output Tray", texts<"Auto Select", "Top", "Front">, 0, OUTPUT_TRAY);
// No table is needed: the texts follow the order of CUTMETHOD, so entry 3 is CUT_AS_ON_PANEL.
inline constexpr DRIVEROPTION cut_method =
    choice(2, "Cut Method", texts<"No Cut", "Every Page", "Print cut line", "Auto (use control panel)">,
           CUT_AS_ON_PANEL, CUT_METHOD, UGD_CUTTER);
constexpr DRIVEROPTION paperSave(unsigned id)
{
    return choice(id, "Paper Save", texts<"Off", "On">, 1, PAPER_SAVE, UGD_MORE);
}

// Sheets

inline constexpr std::uint8_t sheet_bins[] = {BIN_AUTO, BIN_P1, BIN_P2};
inline constexpr DRIVEROPTION sheet_feeders =
    choice(6, "Paper Source", texts<"Auto Select", "Automatic Sheet Feeder", "Manual Feed Tray">, 1, INPUT_BIN,
           UGD_PAPER_SOURCE)
        .coded(sheet_bins, BIN_P1);

// The value is a row of printer_papersizes, which chosenSheet looks up directly; the last row
// stands for a size of the user's own.
inline constexpr DRIVEROPTION sheet_size =
    choice(2, "Sheet size", namesIn<printer_papersizes>, A4_SHEET, SHEET_SIZE, UGD_SHEET_SIZE).otherwise(0);
// The order must match the factors in chosenSheet, which are indexed by this value.
inline constexpr DRIVEROPTION sheet_units =
    choice(5, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, SHEET_UNITS, UGD_UNITS);
// With 0 the width is left open, and paperOf takes it from the page.
inline constexpr DRIVEROPTION sheet_width =
    decimal(3, "Sheet width for user defined page sizes", 0, 0, 0, SHEET_WIDTH, UGD_SHEET_WIDTH);
inline constexpr DRIVEROPTION sheet_height =
    decimal(4, "Sheet height for user defined page sizes", 0, 0, 0, SHEET_HEIGHT, UGD_SHEET_HEIGHT);

// The Chroma Optimizer

inline constexpr DRIVEROPTION use_chroma_optimizer = box(7, texts<"Use Chroma Optimizer">, 0, USE_CHROMA_OPTIMIZER);
inline constexpr DRIVEROPTION chroma_optimizer_plate =
    choice(8, "Chroma Optimizer generation",
           texts<"Fill", "Automatic (clear media)", "Automatic (opaque media)", "None", "Automatic (clear coating)">,
           PLATE_CLEAR_COATING, CHROMA_OPTIMIZER_PLATE, UGD_MORE)
        .otherwise(PLATE_NONE);
// Unlike chroma_optimizer_plate, which has the same label, this sets CLEAR_COAT: the printer
// places the coat, and the RIP makes no plate.
constexpr DRIVEROPTION clearCoat(unsigned id)
{
    return choice(id, "Chroma Optimizer generation", texts<"None", "Auto">, 1, CLEAR_COAT, UGD_MORE).otherwise(0);
}

}  // namespace ivec
