/*
 * Builds rows of the printers' option tables at compile time. Each function joins the id that the
 * caller gives with a label, a range or list of texts, a starting value and the SETTING under
 * which the decoded value is read. A choice is stored as an index into its texts, so their order
 * has to agree with the code that reads the setting: tables of papers, sources and sheets, lists
 * of codes, or a plain test for zero.
 */
#pragma once
// The options that the printers' tables are made of. Each printer gives them ids of its own.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule::option {

// Off is index 0 and On index 1, so the setting can be tested as a truth value.
constexpr DRIVEROPTION onOrOff(unsigned id, const char* label, SETTING setting, USERGUIDISPLAY display = UGD_MORE)
{
    return choice(id, label, texts<"Off", "On">, 0, setting, display).otherwise(1);
}

// Paper

template <const auto& Papers> constexpr DRIVEROPTION paperType(unsigned id, int value = 0)
{
    // The names come from the paper table itself, so the index is also the row that
    // chosenPaperMode reads from the model's papers.
    return choice(id, "Paper Type", namesIn<Papers>, value, PAPER_TYPE).unstored(0);
}
constexpr DRIVEROPTION printMode(unsigned id)
{
    // The list is empty because the modes depend on the chosen paper; updatePrintModes fills it
    // in.
    return choice(id, "Print mode", {}, 0, PRINT_MODE, UGD_PRINT_MODE).onDemand();
}
constexpr DRIVEROPTION mediaAndPrintMode(unsigned id, int value)
{
    // This is for models without a print mode option. The empty list makes defaultOptions put in
    // one name for each pair of paper and mode, and the value counts those pairs: with 2 modes for
    // the first paper, 3 is the second paper's second mode.
    return choice(id, "Media and print mode", {}, value, PAPER_TYPE).otherwise(0);
}
template <const auto& Sources> constexpr DRIVEROPTION paperSource(unsigned id)
{
    // The index is the row in the model's sources, as chosenSource reads it.
    return choice(id, "Paper source", namesIn<Sources>, 0, PAPER_SOURCE, UGD_PAPER_SOURCE);
}
constexpr DRIVEROPTION borderless(unsigned id)
{
    return onOrOff(id, "Borderless printing", BORDERLESS, UGD_BORDERLESS);
}
constexpr DRIVEROPTION bottomMargin(unsigned id)
{
    // Index 1 is the minimum, which lets chosenSource test the setting for zero and give the
    // bottom the same margin as the top.
    return choice(id, "Cutsheet Bottom margin", texts<"Standard (14mm / 17mm (borderless)", "Minimum (3 mm)">, 1,
                  BOTTOM_MARGIN_MINIMUM, UGD_MORE);
}

// Sheets

template <const auto& Sizes>
constexpr int a4_of = int(std::ranges::find(Sizes, std::string_view("A4"), &SHEETSIZE::name) - std::begin(Sizes));

template <const auto& Sizes> constexpr DRIVEROPTION sheetSize(unsigned id, int value = 0)
{
    // The last row of the table stands for the user defined size, for which width and height are
    // read from their own options. A new size therefore has to go in before it.
    return choice(id, "Sheet size", namesIn<Sizes>, value, SHEET_SIZE, UGD_SHEET_SIZE).unstored(0).otherwise(0);
}
constexpr DRIVEROPTION sheetUnits(unsigned id)
{
    // The order has to match the factors in userMillimetres.
    return choice(id, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, SHEET_UNITS, UGD_UNITS);
}
constexpr DRIVEROPTION sheetWidth(unsigned id)
{
    // The number is in the unit that sheetUnits selects; userMillimetres converts it and takes a
    // negative one as 0.
    return decimal(id, "Sheet width for user defined page sizes", 0, 0, 0, SHEET_WIDTH, UGD_SHEET_WIDTH);
}
constexpr DRIVEROPTION sheetHeight(unsigned id)
{
    return decimal(id, "Sheet height for user defined page sizes", 0, 0, 0, SHEET_HEIGHT, UGD_SHEET_HEIGHT);
}

// Printing

// The printer converts the colours of sRGB pages; others are in its own colours already.
constexpr DRIVEROPTION colourManagement(unsigned id)
{
    return box(id, texts<"Use printer colour management">, 1, PRINTER_COLOUR_MANAGEMENT);
}
constexpr DRIVEROPTION outputMethod(unsigned id)
{
    return choice(id, "Output Method", texts<"Print and Delete", "Print and Store">, 0, STORE_JOB, UGD_MORE);
}
// Each list runs parallel to the texts of one cutter option below. "Auto Cutting On" is index 0 in
// one and 1 in the other, but gives JOB_CUT in both.
inline constexpr std::uint8_t on_first[] = {JOB_CUT, 0, JOB_PAGE_LINE}, off_first[] = {0, JOB_CUT, JOB_PAGE_LINE};
constexpr DRIVEROPTION cutter(unsigned id)
{
    return choice(id, "Cutter Control", texts<"Auto Cutting On", "Auto Cutting off", "Horizontal print page line">, 0,
                  CUTTER, UGD_CUTTER)
        .coded(on_first, JOB_CUT);
}
// It starts at index 1, so cutting is on at first, just as with cutter.
constexpr DRIVEROPTION cutterWithOffFirst(unsigned id)
{
    return choice(id, "Cutter Control", texts<"Auto Cutting Off", "Auto Cutting On", "Horizontal print page line">, 1,
                  CUTTER, UGD_CUTTER)
        .coded(off_first, JOB_CUT);
}
constexpr DRIVEROPTION direction(unsigned id)
{
    return choice(id, "Direction Control", texts<"Uni-Directional", "Bi-Directional">, 0, BIDIRECTIONAL, UGD_DIRECTION);
}

// Adjustments to the paper

constexpr DRIVEROPTION dryingTime(unsigned id)
{
    return integer(id, "Drying time (secs)", 0, 3600, 0, DRYING_TIME, UGD_DRYING_TIME);
}
constexpr DRIVEROPTION passDryingTime(unsigned id)
{
    return integer(id, "Drying time per pass (ms)", 0, 10000, 0, PASS_DRYING_TIME, UGD_PASS_DRYING_TIME);
}
constexpr DRIVEROPTION feedAdjustment(unsigned id)
{
    // The label repeats the limits, so both have to be changed together. The same goes for
    // suction.
    return decimal(id, "Paper feed adjustment (-0.7% - 0.7%)", -0.7, 0.7, 0, FEED_ADJUSTMENT, UGD_MORE);
}
constexpr DRIVEROPTION suction(unsigned id)
{
    return integer(id, "Paper suction adjustment (-90% - 50%)", -90, 50, 0, SUCTION, UGD_MORE);
}
constexpr DRIVEROPTION platenGap(unsigned id)
{
    return choice(id, "Platen gap", texts<"Auto", "Wider", "Wide", "Standard", "Narrow">, 0, PLATEN_GAP);
}
// It starts at the neutral duty because 0 lies outside the range.
constexpr DRIVEROPTION inkDuty(unsigned id) { return integer(id, "Ink Duty", 128, 8192, NEUTRAL_INK_DUTY, INK_DUTY); }
constexpr DRIVEROPTION rollTension(unsigned id)
{
    return choice(id, "Roll tension", texts<"Auto", "Normal", "High", "Extra high">, 0, ROLL_TENSION);
}
constexpr DRIVEROPTION thickness(unsigned id)
{
    // Indices 0 to 15 are tenths of a millimetre, so 3 is 0.3 mm; the entry behind them, 16, is
    // the default. Models without this option get DEFAULT_THICKNESS from
    // extractPrinterConfigFromUsergui.
    return choice(id, "Paper thickness",
                  texts<"0.0 mm", "0.1 mm", "0.2 mm", "0.3 mm", "0.4 mm", "0.5 mm", "0.6 mm", "0.7 mm", "0.8 mm",
                        "0.9 mm", "1.0 mm", "1.1 mm", "1.2 mm", "1.3 mm", "1.4 mm", "1.5 mm", "Default">,
                  DEFAULT_THICKNESS, THICKNESS);
}

// Advanced black-and-white photos

constexpr DRIVEROPTION abwpBrightness(unsigned id)
{
    return integer(id, "Advanced B&W Photo Brightness", -25, 25, 0, ABWP_BRIGHTNESS, UGD_MORE);
}
constexpr DRIVEROPTION abwpContrast(unsigned id)
{
    return integer(id, "Advanced B&W Photo Contrast", -25, 25, 0, ABWP_CONTRAST, UGD_MORE);
}
inline constexpr std::uint8_t gammas[] = {160, 180, 200, 220, 240};  // hundredths

// A separator with the id `first`, and nine options with the ids that follow.
constexpr std::array<DRIVEROPTION, 10> abwpOptions(unsigned first)
{
    // The ids have to stay consecutive, since updateAbwpBlock places or removes the block as one
    // range of ids. Gamma starts at index 3, the text "2.2", which the list of codes turns into
    // 220.
    return {separator(first),
            integer(first + 1, "Advanced B&W Photo X adjustment", -75, 75, 0, ABWP_X, UGD_MORE),
            integer(first + 2, "Advanced B&W Photo Y adjustment", -75, 75, 0, ABWP_Y, UGD_MORE),
            choice(first + 3, "Gamma", texts<"1.6", "1.8", "2.0", "2.2", "2.4">, 3, ABWP_GAMMA, UGD_MORE)
                .coded(gammas, DEFAULT_GAMMA),
            abwpBrightness(first + 4),
            abwpContrast(first + 5),
            integer(first + 6, "Advanced B&W Photo Shadow Tonality", -25, 25, 0, ABWP_SHADOW, UGD_MORE),
            integer(first + 7, "Advanced B&W Photo Highlight Tonality", -25, 25, 0, ABWP_HIGHLIGHT, UGD_MORE),
            integer(first + 8, "Advanced B&W Photo Maximum Output Density", -50, 0, 0, ABWP_DENSITY, UGD_MORE),
            integer(first + 9, "Advanced B&W Photo Highlight Point", 0, 1, 0, ABWP_HIGHLIGHT_POINT, UGD_MORE)};
}

// The printer's own instrument

constexpr DRIVEROPTION inlineLabel(unsigned id)
{
    return box(id, texts<"Print inline calcheck label">, 0, INLINE_LABEL);
}
constexpr DRIVEROPTION illumination(unsigned id)
{
    return choice(id, "Measurement Illumination Condition", texts<"M0", "M1", "M2">, 0, ILLUMINATION, UGD_MORE);
}
constexpr DRIVEROPTION measuringDryingTime(unsigned id)
{
    // The longest time is a day, 24 * 3600 seconds.
    return integer(id, "Pre-Measurement Drying Time (secs)", 0, 86400, 0, MEASURING_DRYING_TIME, UGD_MORE);
}

}  // namespace emodule::option
