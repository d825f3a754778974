// Epson SC-P5000, SC-P5050, SC-P5070 and SC-P5080.

#include "plugins/drivers/escp2/common/driver.h"
#include "plugins/drivers/escp2/sc_p5000/papers.h"

#include "kxlib/system/units.h"

using namespace escp2;

namespace {

// Positions of the texts in the "Ink Set" option. VIOLET is also the argument of inkCode in the
// "IK" command, so a new ink set placed before it affects the header as well as the choice of
// inks.
enum : int { K3, VIOLET };                       // INK_SET
// Positions of the texts in the "Paper source" option, whose default is written there as a plain
// 2, the roll. The feeder function derives the printer's number from them, so a change of order
// also changes what is sent.
enum : int { SHEET_FEEDER, MANUAL_FEED, ROLL };  // PAPER_SOURCE
// Position of "Default" in the "Paper thickness" option, after the sixteen texts from "0.0 mm" to
// "1.5 mm" at 0 to 15. The option's own default is the same 16. A thickness added to the list
// moves all three together, or thickness() would take "Default" for a measurement.
constexpr int DEFAULT_THICKNESS = 16;
// clang-format off
constexpr DRIVEROPTION options[] = {
    choice(1, "Media Type", namesIn<media>, 0, MEDIA),
    choice(2, "Print mode", {}, 0, PRINT_MODE, UGD_PRINT_MODE),
    choice(3, "Paper source", texts<"Automatic Sheet Feeder", "Manual Feed", "Roll Paper">, 2, PAPER_SOURCE, UGD_PAPER_SOURCE),
    choice(11, "Sheet size", namesIn<sheet_sizes>, 0, SHEET_SIZE, UGD_SHEET_SIZE),
    choice(14, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, UNITS, UGD_UNITS),
    decimal(12, "Sheet width for user defined page sizes", 0, 0, 0, USER_WIDTH, UGD_SHEET_WIDTH),
    decimal(13, "Sheet height for user defined page sizes", 0, 0, 0, USER_HEIGHT, UGD_SHEET_HEIGHT),
    separator(16),
    choice(4, "Cutter Control", texts<"Auto Cut Off", "Auto Cut On", "Horizontal print page line">, 1, CUTTER, UGD_CUTTER),
    choice(5, "Paper Save", texts<"Off", "On">, 0, PAPER_SAVE, UGD_MORE),
    choice(6, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, 1, UNIDIRECTIONAL, UGD_DIRECTION),
    integer(27, "Number of times to overprint", 0, 8, 0, OVERPRINT),
    integer(7, "Drying time (secs)", 0, 0, 0, DRYING_TIME, UGD_DRYING_TIME),
    integer(20, "Drying time per pass (ms)", 0, 10000, 0, PASS_DRYING_TIME, UGD_PASS_DRYING_TIME),
    choice(8, "Ink Set", texts<"K3", "Violet">, 0, INK_SET),
    choice(9, "Black Ink Type", texts<"Photo Black", "Matte Black">, 0, BLACK_INK),
    choice(17, "Borderless printing", texts<"Off", "On">, 0, BORDERLESS, UGD_BORDERLESS).otherwise(1),
    choice(18, "Cutsheet Bottom margin", texts<"Standard (14mm / 17mm (borderless)", "Maximum (3 mm)">, 1, BOTTOM_MARGIN, UGD_MORE).otherwise(0),
    decimal(10, "Paper feed adjustment (-0.7% - 0.7%)", -0.7, 0.7, 0, FEED_ADJUSTMENT, UGD_MORE),
    integer(19, "Paper suction adjustment (-90% - 50%)", -90, 50, 0, SUCTION, UGD_MORE),
    choice(21, "Platen gap", texts<"Default", "Large", "Medium", "Small", "Minimum">, 0, PLATEN_GAP),
    choice(22, "Roll tension", texts<"Auto", "Normal", "High", "Extra high">, 0, ROLL_TENSION),
    choice(23, "Paper thickness", texts<"0.0 mm", "0.1 mm", "0.2 mm", "0.3 mm", "0.4 mm", "0.5 mm", "0.6 mm", "0.7 mm", "0.8 mm",
                                        "0.9 mm", "1.0 mm", "1.1 mm", "1.2 mm", "1.3 mm", "1.4 mm", "1.5 mm", "Default">, 16, THICKNESS),
    separator(15),
    choice(28, "Measurement Illumination Condition", texts<"M0", "M1", "M2">, 0, ILLUMINATION, UGD_MORE),
    integer(29, "Pre-Measurement Drying Time (secs)", 0, 86400, 0, MEASURING_DRYING_TIME, UGD_MORE),
    box(26, texts<"Print inline calcheck label">, 1, INLINE_LABEL).at(24),
    box(24, texts<"Skip first 150mm of page (All jobs)">, 0, SKIP_ALWAYS, UGD_MORE).at(25),
    box(25, texts<"Skip first 150mm of page (Calibration jobs)">, 0, SKIP_CHARTS, UGD_MORE).at(26),
};
// clang-format on

bool isK3(const SETTINGS& settings) { return settings[INK_SET] == K3; }
// Light grey and violet both use ink code 0x30, since one ink takes the other's place in the
// printer. With the two values of the option exactly one of isK3 and isViolet holds, so the code
// is never given to two bands at once.
bool isViolet(const SETTINGS& settings) { return settings[INK_SET] == VIOLET; }
// clang-format off
constexpr INK inks[] = {
    {BAND_LIGHT_CYAN, COLOUR_PAGES, {0x12}},
    {BAND_CYAN, COLOUR_PAGES, {0x02}},
    {BAND_LIGHT_MAGENTA, COLOUR_PAGES, {0x11}, "Vivid Light Magenta"},
    {BAND_MAGENTA, COLOUR_PAGES, {0x01}, "Vivid Magenta"},
    {BAND_YELLOW, COLOUR_PAGES, {0x04}},
    {BAND_LIGHT_GREY, EVERY_PAGE, {0x30}, "", isK3},
    {BAND_GREY, EVERY_PAGE, {0x10}},
    {BAND_BLACK, EVERY_PAGE, {0x00}},
    {BAND_ORANGE, SIX_COLOUR_PAGES, {0x0A}},
    {BAND_GREEN, SIX_COLOUR_PAGES, {0x0B}},
    {BAND_VIOLET, NCOLOUR_PAGES, {0x30}, "Violet", isViolet},      // in the place of light light black
};
// clang-format on
constexpr PROFILEOPTION profile_options[] = {sameInkSet, sameBlackInk};

// Works out the margins in millimetres and passes them on in inches. Only the bottom one varies
// with the settings; the margin before it is fixed at 3 mm.
PLACEMENT placement(const SETTINGS& settings)
{
    // Here a setting of 1 means the maximum printable length and therefore the smallest margin,
    // the reverse of the SC-P9000 and SC-P20000, where 1 extends the margin.
    const bool borderless = settings[BORDERLESS], maximum = settings[BOTTOM_MARGIN];
    // The maximum wins over borderless: it gives 3 mm in either case. With the standard margin a
    // borderless page gets 17 mm and any other 14 mm, as the option's text says. The value is
    // worked out for roll paper too, although that text speaks of cut sheets.
    return placeImage(settings[PAPER_SOURCE] == ROLL, borderless, MillimetresToInches(3),
                      MillimetresToInches(maximum      ? 3
                                          : borderless ? 17
                                                       : 14));
}

// Gives the thickness for the "PH" command in tenths of a millimetre, from the user's choice or
// else from the paper.
std::uint32_t thickness(const PAGE& page)
{
    // No conversion is needed, as the position of a text is already its thickness in tenths: "0.3
    // mm" is at 3. With "Default", Velvet Fine Art Paper gives the 5 of its row in media. "0.0 mm"
    // is a real choice and sends 0; it does not fall back on the paper.
    return page.settings[THICKNESS] == DEFAULT_THICKNESS ? page.media.thickness
                                                         : std::uint32_t(page.settings[THICKNESS]);
}
// The printer counts its feeders from 1: the sheet feeder is 1, manual feed 2 and the roll 3. This
// works only while the option's texts keep the printer's order.
std::uint32_t feeder(const PAGE& page) { return std::uint32_t(page.settings[PAPER_SOURCE] + 1); }

// clang-format off
constexpr COMMAND header[] = {
    {startOfJob},
    {"JS", jobName<118>, isNormalPage},
    {"JH", hostName},
    {"JU", userName, isNormalPage},
    {"HD", producerField},
    {"HD", systemField},
    {mediaSettings<feedAdjustment>},
    {"EX", {0, 0, 0, 0, 0x05, 0}},
    {"FP", {0, word(expansion<0xFFD5>)}},
    {dryingTimes},
    {"IK", {0, inkCode<VIOLET>}},
    {"EX", {0, 0, 0, 0, 0x14, 0}},
    {"AC", {0, CUTTER}},
    {"AC", {0, paperSave}},
    {"AC", {0, 0x40}},
    {"PH", {0, thickness}},
    {"PP", {0, feeder, 0}},
    {"US", {0, 0, BOTTOM_MARGIN}},
    {"ST", {0, 0x10}},
    {startOfPage},
    {"(i", {1, weave, 0}},
    {"(e", {0, dotSize}},
    {"(E", {0, OVERPRINT}, isOverprinted},
    {pageSize},
    skipHead, startOfImage,
};
// "LD" and "JE" are sent only when isNormalPage holds, while remote mode is entered and left
// regardless. The "JS" in the header has the same condition as the "JE" here; keep them alike, or
// a page would get one without the other.
constexpr COMMAND trailer[] = {
    formFeed, reset, enterRemoteMode,
    {"LD", {}, isNormalPage},
    {"JE", {0}, isNormalPage},
    leaveRemoteMode, reset,
};
// clang-format on

constexpr MODEL description{
    .name = "EPSON SC-P5000 / SC-P5050 / SC-P5070 / SC-P5080",
    .printers = names_of::sc_p5000,
    .file_name = "vav-erize-ro-r5000.so",
    .version = "1.07",
    .flags = photoPrinterFlags | OUTPUTDRIVER_RESOLUTION,
    .options_version = 6,
    .options = options,
    .media = media,
    .sheet_sizes = sheet_sizes,
    .inks = inks,
    .profile_options = profile_options,
    .placement = placement,
    .header = header,
    .trailer = trailer,
    .compression = PACKED_ROWS_WITH_LENGTH,
    .status = &epson::status_of::sc_p5000,
    .measuring_name = "Epson SC-P5000 Series",
};

}  // namespace

// Unlike the SC-P20000, this driver also exports measuring, which goes with the measuring_name in
// the model and the illumination and drying options for measurements.
EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
EXPORT_ESCP2_MEASURING
