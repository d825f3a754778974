// Epson SC-P20000 and SC-P10000.

#include "plugins/drivers/escp2/common/driver.h"
#include "plugins/drivers/escp2/sc_p20000/papers.h"

using namespace escp2;

namespace {

// The values are the positions of the texts in the "Paper source" option, so the two orders must
// change together. They hold for this driver only: the SC-P5000 has its roll at 2, not 1.
enum : int { MANUAL_FEED, ROLL, FRONT_FEED };  // PAPER_SOURCE
constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_NCOLOUR, CS_BLACK};
// One code for each "Cutter Control" text, in the same order: "Auto Cutting On" gives 1, "Auto
// Cutting Off" gives 0 and the page line gives 2. On and off are swapped with respect to their
// positions, so a text that is added or moved needs its code moved too.
constexpr std::uint8_t cutter_codes[] = {1, 0, 2};
// clang-format off
constexpr DRIVEROPTION options[] = {
    choice(1, "Media Type", namesIn<media>, 0, MEDIA),
    choice(2, "Print mode", {}, 0, PRINT_MODE, UGD_PRINT_MODE),
    choice(3, "Paper source", texts<"Manual Feed - Regular", "Roll Paper", "Manual Feed - Front">, ROLL, PAPER_SOURCE, UGD_PAPER_SOURCE),
    choice(10, "Sheet size", namesIn<sheet_sizes>, 0, SHEET_SIZE, UGD_SHEET_SIZE),
    choice(13, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, UNITS, UGD_UNITS),
    decimal(11, "Sheet width for user defined page sizes", 0, 0, 0, USER_WIDTH, UGD_SHEET_WIDTH),
    decimal(12, "Sheet height for user defined page sizes", 0, 0, 0, USER_HEIGHT, UGD_SHEET_HEIGHT),
    separator(15),
    choice(25, "Output Method", texts<"Print without HDD", "Print and Delete", "Print and Store">, 0, OUTPUT_METHOD, UGD_MORE),
    choice(4, "Cutter Control", texts<"Auto Cutting On", "Auto Cutting Off", "Horizontal print page line">, 0, CUTTER, UGD_CUTTER).coded(cutter_codes, 0),
    choice(26, "Paper Save", texts<"Off", "On">, 1, PAPER_SAVE, UGD_MORE),
    choice(5, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, 1, UNIDIRECTIONAL, UGD_DIRECTION),
    integer(24, "Number of times to overprint", 0, 8, 0, OVERPRINT),
    integer(6, "Drying time (secs)", 0, 0, 0, DRYING_TIME, UGD_DRYING_TIME),
    integer(20, "Drying time per pass (ms)", 0, 10000, 0, PASS_DRYING_TIME, UGD_PASS_DRYING_TIME),
    choice(8, "Black Ink Type", texts<"Photo Black", "Matte Black">, 0, BLACK_INK),
    choice(16, "Borderless printing", texts<"Off", "On">, 0, BORDERLESS, UGD_BORDERLESS).otherwise(1),
    choice(17, "Bottom margin", texts<"Normal (3 mm)", "Extended (15mm)">, 0, BOTTOM_MARGIN, UGD_MORE),
    decimal(9, "Paper feed adjustment (-0.7% - 0.7%)", -0.7, 0.7, 0, FEED_ADJUSTMENT, UGD_MORE),
    integer(19, "Paper suction adjustment (-90% - 50%)", -90, 50, 0, SUCTION, UGD_MORE),
    choice(21, "Platen gap", texts<"Default", "Large", "Medium", "Small", "Minimum">, 0, PLATEN_GAP),
    separator(14),
    box(22, texts<"Skip first 190mm of page (All jobs)">, 0, SKIP_ALWAYS, UGD_MORE),
    box(23, texts<"Skip first 190mm of page (Calibration jobs)">, 0, SKIP_CHARTS, UGD_MORE),
};
// clang-format on

template <int Ink> bool blackIs(const SETTINGS& settings) { return settings[BLACK_INK] == Ink; }
// clang-format off
constexpr INK inks[] = {
    {BAND_LIGHT_CYAN, COLOUR_PAGES, {0x12}},
    {BAND_CYAN, COLOUR_PAGES, {0x02}},
    {BAND_LIGHT_MAGENTA, COLOUR_PAGES, {0x11}},
    {BAND_MAGENTA, COLOUR_PAGES, {0x01}},
    {BAND_YELLOW, COLOUR_PAGES, {0x04}},
    {BAND_PALE_GREY, EVERY_PAGE, {0x30}, "Light Gray"},
    {BAND_LIGHT_GREY, EVERY_PAGE, {0x15}, "Gray"},
    {BAND_GREY, EVERY_PAGE, {0x10}, "Dark Gray"},
    {BAND_BLACK, EVERY_PAGE, {0x00}, "", blackIs<PHOTO_BLACK>},
    {BAND_BLACK, EVERY_PAGE, {0x05}, "", blackIs<MATTE_BLACK>},
};
// clang-format on
constexpr PROFILEOPTION profile_options[] = {sameBlackInk};

// Turns the settings for paper source, borderless printing and bottom margin into the position of
// the image. The model holds a pointer to this function, so its signature has to stay as it is.
PLACEMENT placement(const SETTINGS& settings)
{
    // The margins are in inches: 0.117 is 2.97 mm, the "Normal (3 mm)" of the option, and 0.63 is
    // 16.0 mm. Only the last argument follows the bottom margin option; the one before it stays at
    // 0.117. Both manual feeds count as sheets, since only ROLL makes the first argument true.
    return placeImage(settings[PAPER_SOURCE] == ROLL, settings[BORDERLESS], 0.117,
                      settings[BOTTOM_MARGIN] ? 0.63 : 0.117);
}

// Both manual feeds give 2, so this byte of the "PP" command cannot tell them apart; fromFront
// supplies the byte after it that does. The roll gives 3 and 0, the regular manual feed 2 and 0,
// the front feed 2 and 1.
std::uint32_t feeder(const PAGE& page) { return page.settings[PAPER_SOURCE] == ROLL ? 3 : 2; }
// The comparison yields a bool, which becomes exactly 0 or 1 in the command.
std::uint32_t fromFront(const PAGE& page) { return page.settings[PAPER_SOURCE] == FRONT_FEED; }
// A "Fine" mode has the same dpi, dot size and weave as the row before it in papers.h, so the "(i"
// and "(e" commands come out alike for both. This "FM" byte is what carries the difference, and a
// mode added without FINE_MODE prints as a normal one whatever its name says.
std::uint32_t fine(const PAGE& page) { return page.mode.kind == FINE_MODE; }
// Ignores the page, but takes one to fit the other functions that fill in commands, so each header
// gets the same data. The file name also stands in the model's list of resources, and the two must
// agree.
std::string resource(const PAGE&) { return printResource("sc-p20000.bin", 27580); }

// clang-format off
constexpr COMMAND header[] = {
    {startOfJob},
    {"JX", jobInformationWithPrefix},
    {mediaSettings<feedAdjustment>},
    {"EX", {0, 0, 0, 0, 0x05, 0}},
    {"FP", {0, word(expansion<0xFFDC>)}},
    {dryingTimes},
    {"EX", {0, 0, 0, 0, 0x14, 0}},
    {"AC", {0, CUTTER}},
    {"AC", {0, paperSave}},
    {"PH", {0, mediaThickness}},
    {"PP", {0, feeder, fromFront}},
    {"EX", resource},
    {"FM", {0, fine}},
    {startOfPage},
    {"(i", {1, weave, 0}},
    {"(e", {0, dotSize}},
    {"(E", {0, OVERPRINT}, isOverprinted},
    {pageSize},
    skipHead,
    {"($", {dword(0)}},
    startOfImage,
};
// The page is ejected and the printer reset before remote mode is entered again. "LD" and "JX" are
// remote commands, so they have to stay between enterRemoteMode and leaveRemoteMode; outside them
// the printer would not take them as such.
constexpr COMMAND trailer[] = {
    formFeed, reset, enterRemoteMode,
    {"LD", {}},
    {"JX", endOfJob},
    leaveRemoteMode,
};
// clang-format on

constexpr MODEL description{
    .name = "EPSON SC-P20000 / SC-P10000",
    .printers = names_of::sc_p20000,
    .file_name = "ruz-uvodo-di-r20000.so",
    .version = "1.17",
    .flags =
        (photoPrinterFlags | OUTPUTDRIVER_RESOLUTION) & ~(OUTPUTDRIVER_MEASURES_CHARTS | OUTPUTDRIVER_DOWNLOAD_EXTRAS),
    .colourspaces = colourspaces,
    .options_title = "EPSON SC-P20000 / SC-P10000 Options",
    .options_version = 5,
    .options = options,
    .media = media,
    .mode_option = {.format = "%4ux%4udpi"},
    .sheet_sizes = sheet_sizes,
    .inks = inks,
    .planes = 10,
    .profile_options = profile_options,
    .placement = placement,
    .skip = 190,
    .unit = 2400,
    .header = header,
    .trailer = trailer,
    .resources = texts<"sc-p20000.bin">,
    .compression = PACKED_ROWS_WITH_LENGTH,
    .large_dots_only = true,
    .status = &epson::status_of::sc_p20000,
};

}  // namespace

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
