/*
 * Builds at compile time the model from which a driver for such a printer is made. The options
 * fill the settings; small tests on these pick the rows of inks that apply, and so decide which
 * bands the page has and which inks each band feeds. Placement and the functions named in the
 * header read the same settings to work out margins and command bytes. A driver calls printer()
 * with its names and status model, and exports the result. The numbers in the enum and in the
 * tests follow the order of the option texts, so these must change together.
 */
#pragma once
// Epson SC-P9000, SC-P8000, SC-P7000 and SC-P6000, and printers built like them. The page set-up decides the
// resolution.

#include "plugins/drivers/escp2/common/driver.h"
#include "plugins/drivers/escp2/sc_p9000/papers.h"

namespace escp2::sc_p9000 {

// Makes a mode without names or a paper, holding one weave byte for each choice of the "Microweave
// mode" option.
constexpr PRINTMODE microwoven(unsigned x_dpi, unsigned y_dpi, unsigned bits, unsigned levels, std::uint8_t dot_size,
                               std::uint8_t weave, std::uint8_t fine_weave)
{
    // The members are named because several parameters have the same type and could be swapped
    // unnoticed. Those not listed keep the defaults of PRINTMODE.
    return {.x_dpi = x_dpi,
            .y_dpi = y_dpi,
            .bits = bits,
            .levels = levels,
            .dot_size = dot_size,
            .weave = weave,
            .fine_weave = fine_weave};
}

// clang-format off
constexpr PRINTMODE modes[] = {
    // dpi, bits, levels, dot size, microweave for "Quality" and "Highest Quality"
    microwoven( 360,  360, 2, 4, 0x11, 0x00, 0xF1),
    microwoven( 360,  720, 2, 4, 0x11, 0x00, 0xF0),
    microwoven( 720,  360, 2, 4, 0x11, 0x00, 0xF1),
    microwoven( 720,  720, 2, 4, 0x11, 0x00, 0x10),
    microwoven( 720, 1440, 2, 4, 0x12, 0x00, 0x10),
    microwoven(1440, 1440, 1, 2, 0x07, 0x10, 0xF1),
    microwoven(2880, 1440, 1, 2, 0x05, 0x00, 0xF0),
    microwoven(2880, 2880, 1, 2, 0x05, 0xF0, 0xF1),
};
// clang-format on

enum : int { EIGHT_COLOUR, K3, VIOLET };  // INK_SET
// In the order of the "Cutter Control" texts: on is 1, off is 0 and the page line is 2. The first
// two codes are the reverse of their positions, so a change to the texts must be repeated here.
constexpr std::uint8_t cutter_codes[] = {1, 0, 2};
// clang-format off
constexpr DRIVEROPTION options[] = {
    choice(1, "Media Type", namesIn<media>, 0, MEDIA),
    choice(2, "Paper source", texts<"Manual Feed", "Roll Paper">, 1, PAPER_SOURCE, UGD_PAPER_SOURCE),
    choice(10, "Sheet size", namesIn<sheet_sizes>, 0, SHEET_SIZE, UGD_SHEET_SIZE),
    choice(13, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, UNITS, UGD_UNITS),
    decimal(11, "Sheet width for user defined page sizes", 0, 0, 0, USER_WIDTH, UGD_SHEET_WIDTH),
    decimal(12, "Sheet height for user defined page sizes", 0, 0, 0, USER_HEIGHT, UGD_SHEET_HEIGHT),
    separator(15),
    choice(29, "Output Method", texts<"Print without HDD", "Print and Delete", "Print and Store">, 0, OUTPUT_METHOD, UGD_MORE),
    choice(3, "Cutter Control", texts<"Auto Cutting On", "Auto Cutting Off", "Horizontal print page line">, 0, CUTTER, UGD_CUTTER).coded(cutter_codes, 0),
    choice(4, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, 1, UNIDIRECTIONAL, UGD_DIRECTION),
    integer(27, "Number of times to overprint", 0, 8, 0, OVERPRINT),
    integer(5, "Drying time (secs)", 0, 0, 0, DRYING_TIME, UGD_DRYING_TIME),
    integer(22, "Drying time per pass (ms)", 0, 10000, 0, PASS_DRYING_TIME, UGD_PASS_DRYING_TIME),
    choice(6, "Ink Set", texts<"8 Colour", "K3", "Violet">, 0, INK_SET),
    choice(7, "Black Ink Type", texts<"Photo Black", "Matte Black">, 0, BLACK_INK),
    box(8, texts<"Use light inks">, 1, LIGHT_INKS),
    box(18, texts<"Use Light Light Black">, 1, LIGHT_LIGHT_BLACK),
    box(21, texts<"Treat light inks as separate channels">, 1, SEPARATE_LIGHT_INKS),
    choice(16, "Borderless printing", texts<"Off", "On">, 0, BORDERLESS, UGD_BORDERLESS).otherwise(1),
    choice(17, "Bottom margin", texts<"Normal (3 mm)", "Extended (15mm)">, 0, BOTTOM_MARGIN, UGD_MORE),
    decimal(9, "Paper feed adjustment (-0.7% - 0.7%)", -0.7, 0.7, 0, FEED_ADJUSTMENT, UGD_MORE),
    integer(20, "Paper suction adjustment (-90% - 50%)", -90, 50, 0, SUCTION, UGD_MORE),
    choice(19, "Microweave mode", texts<"Quality", "Highest Quality">, 0, FINE_MICROWEAVE, UGD_MORE),
    choice(23, "Platen gap", texts<"Default", "Large", "Medium", "Small", "Minimum">, 0, PLATEN_GAP),
    separator(14),
    choice(28, "Measurement Illumination Condition", texts<"M0", "M1", "M2">, 0, ILLUMINATION, UGD_MORE),
    integer(30, "Pre-Measurement Drying Time (secs)", 0, 86400, 0, MEASURING_DRYING_TIME, UGD_MORE),
    box(26, texts<"Print inline calcheck label">, 1, INLINE_LABEL).at(25),
    box(24, texts<"Skip first 150mm of page (All jobs)">, 0, SKIP_ALWAYS, UGD_MORE).at(26),
    box(25, texts<"Skip first 150mm of page (Calibration jobs)">, 0, SKIP_CHARTS, UGD_MORE).at(27),
};
// clang-format on

// A light ink has a band of its own, or shares that of its dark ink; then its dots are the band's lower bits.
inline bool isSeparate(const SETTINGS& s) { return s[LIGHT_INKS] && s[SEPARATE_LIGHT_INKS]; }
// The light ink shares the band of its dark one: cyan then feeds 0x12 and 0x02, with 0.35 and 1 as
// their strengths. When light inks are off, neither this nor isSeparate holds, whatever the box
// for separate channels says.
inline bool isCombined(const SETTINGS& s) { return s[LIGHT_INKS] && !s[SEPARATE_LIGHT_INKS]; }
// True for separate light inks and for none at all, as the dark ink has its band to itself in both
// cases. Being the exact opposite of isCombined, it makes sure that cyan and magenta each match
// one row and not two.
inline bool isSingle(const SETTINGS& s) { return !isCombined(s); }
// Violet uses ink code 0x30, the same as light light black, so with that ink set there is no third
// black even if its box is ticked.
inline bool hasThirdBlack(const SETTINGS& s) { return s[LIGHT_LIGHT_BLACK] && s[INK_SET] != VIOLET; }
// Gives light light black a band of its own, BAND_LIGHT_GREY; the tick for light inks is needed
// too, not just its own.
inline bool isSeparateThirdBlack(const SETTINGS& s) { return isSeparate(s) && hasThirdBlack(s); }
// The black band then feeds 0x30, 0x10 and 0x00, from the lightest to the darkest, with strengths
// of 0.20, 0.45 and 1.
inline bool isCombinedThreeBlacks(const SETTINGS& s) { return isCombined(s) && hasThirdBlack(s); }
// Together with isSingle and isCombinedThreeBlacks this covers every setting exactly once, so
// there is always one black row. With combined light inks, light light black ticked and the violet
// set, hasThirdBlack is false: black gets 0x10 and 0x00, and 0x30 is left to the violet band.
inline bool isCombinedTwoBlacks(const SETTINGS& s) { return isCombined(s) && !hasThirdBlack(s); }
// Orange and green come with both K3 and violet, so the test excludes the eight-colour set instead
// of naming the others. An ink set added to the enum would get them too.
inline bool hasMoreColours(const SETTINGS& s) { return s[INK_SET] != EIGHT_COLOUR; }
// Violet replaces light light black, so this test and hasThirdBlack never hold together.
inline bool isViolet(const SETTINGS& s) { return s[INK_SET] == VIOLET; }
// clang-format off
constexpr INK inks[] = {
    {BAND_LIGHT_CYAN, COLOUR_PAGES, {0x12}, "", isSeparate},
    {BAND_CYAN, COLOUR_PAGES, {0x02}, "", isSingle},
    {BAND_CYAN, COLOUR_PAGES, {0x12, 0x02}, "", isCombined, 2, {0.35, 1}},
    {BAND_LIGHT_MAGENTA, COLOUR_PAGES, {0x11}, "", isSeparate},
    {BAND_MAGENTA, COLOUR_PAGES, {0x01}, "", isSingle},
    {BAND_MAGENTA, COLOUR_PAGES, {0x11, 0x01}, "", isCombined, 2, {0.35, 1}},
    {BAND_YELLOW, COLOUR_PAGES, {0x04}},
    {BAND_LIGHT_GREY, EVERY_PAGE, {0x30}, "", isSeparateThirdBlack},
    {BAND_GREY, EVERY_PAGE, {0x10}, "", isSeparate},
    {BAND_BLACK, EVERY_PAGE, {0x00}, "", isSingle},
    {BAND_BLACK, EVERY_PAGE, {0x10, 0x00}, "", isCombinedTwoBlacks, 2, {0.45, 1}},
    {BAND_BLACK, EVERY_PAGE, {0x30, 0x10, 0x00}, "", isCombinedThreeBlacks, 3, {0.20, 0.45, 1}},
    {BAND_ORANGE, SIX_COLOUR_PAGES, {0x0A}, "", hasMoreColours},
    {BAND_GREEN, SIX_COLOUR_PAGES, {0x0B}, "", hasMoreColours},
    {BAND_VIOLET, NCOLOUR_PAGES, {0x30}, "", isViolet},
};
// clang-format on
inline bool usesLightInks(const SETTINGS& s) { return s[LIGHT_INKS]; }
// clang-format off
constexpr PROFILEOPTION profile_options[] = {
    {LIGHT_INKS,
     "Error: selected paper profile's (use light inks) setting does not match media's. Please change it in the media editor"},
    {LIGHT_LIGHT_BLACK,
     "Error: selected paper profile's (use light light black) setting does not match media's. Please change it in the media editor", usesLightInks},
    {SEPARATE_LIGHT_INKS,
     "Error: selected paper profile's (separate light inks) setting does not match media's. Please change it in the media editor", usesLightInks},
    sameInkSet,
    sameBlackInk,
};
// clang-format on

inline PLACEMENT placement(const SETTINGS& settings)
{
    // The 1 is the position of "Roll Paper" in the option. Margins are in inches: 0.117 is 2.97 mm
    // and 0.55 is 14.0 mm, and only the last argument follows the bottom margin option.
    return placeImage(settings[PAPER_SOURCE] == 1, settings[BORDERLESS], 0.117, settings[BOTTOM_MARGIN] ? 0.55 : 0.117);
}
// The roll is 3 and manual feed 2. The byte after it in "PP" is a fixed 0, as there is only one
// manual feed to choose.
inline std::uint32_t feeder(const PAGE& page) { return page.settings[PAPER_SOURCE] ? 3 : 2; }
// Takes the place that weave has in the "(i" command of the other drivers, because here the user's
// choice counts as well as the mode. At 720 x 1440 dpi "Quality" sends 0x00 and "Highest Quality"
// 0x10; at 1440 x 1440 dpi they send 0x10 and 0xF1.
inline std::uint32_t microweave(const PAGE& page)
{
    return page.settings[FINE_MICROWEAVE] ? page.mode.fine_weave : page.mode.weave;
}

// clang-format off
constexpr COMMAND header[] = {
    {startOfJob},
    {"JX", jobInformationWithPrefix},
    {mediaSettings<feedAdjustment>},
    {"EX", {0, 0, 0, 0, 0x05, 0}},
    {"FP", {0, word(expansion<0xFFD5>)}},
    {dryingTimes},
    {"IK", {0, inkCode<VIOLET>}},
    {"EX", {0, 0, 0, 0, 0x14, 0}},
    {"AC", {0, CUTTER}},
    {"AC", {0, 0x40}},
    {"PH", {0, mediaThickness}},
    {"PP", {0, feeder, 0}},
    {"ST", {0, 0x10}},
    {startOfPage},
    {"(i", {1, microweave, 0}},
    {"(e", {0, dotSize}},
    {"(E", {0, OVERPRINT}, isOverprinted},
    {pageSize},
    skipHead, startOfImage,
};
// "JX" closes the job on every page, while "LD" depends on isNormalPage. Both are remote commands
// and must stay between entering and leaving remote mode.
constexpr COMMAND trailer[] = {
    formFeed, reset, enterRemoteMode,
    {"LD", {}, isNormalPage},
    {"JX", endOfJob},
    leaveRemoteMode,
};
// clang-format on

constexpr MODEL series{
    .flags = photoPrinterFlags,
    .options_version = 4,
    .options = options,
    .media = media,
    .modes = modes,
    .sheet_sizes = sheet_sizes,
    .inks = inks,
    .scale_factor = 1.6,
    .profile_options = profile_options,
    .placement = placement,
    .header = header,
    .trailer = trailer,
    .measuring_name = "Epson SC-P9000 Series",
};
// Completes the series for one group of printers. The status model is kept by address and not
// copied, so it must outlive the model; for a constexpr result it has to be a static object.
constexpr MODEL printer(const char* name, std::span<const PRINTERNAME> printers, const char* file_name,
                        const char* version, const char* options_title, const epson::STATUSMODEL& status)
{
    // Works on a copy, so series stays as it is for the next caller. Modes, inks, options and
    // commands are the same for all printers made here; one that differs has to change its own
    // copy after the call.
    MODEL model = series;
    model.name = name;
    model.printers = printers;
    model.file_name = file_name;
    model.version = version;
    model.options_title = options_title;
    model.status = &status;
    return model;
}

}  // namespace escp2::sc_p9000
