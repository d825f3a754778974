// Epson SC-P9500 and SC-P7500 with their regional variants.

#include "plugins/drivers/escp2/common/driver.h"
#include "plugins/drivers/escp2/sc_p9500/papers.h"

#include "kxlib/log/log.h"

using namespace escp2;

namespace {

// The values follow the order of the texts in option 29, so the two must change together. Both
// thickness() and refresh() depend on them.
enum : int { THICKNESS_OF_MEDIUM, THICKNESS_OF_PRINTER, THICKNESS_CUSTOM };  // THICKNESS
// The user's choice is the index and the printer's code the value: cutter choice 1, cutting off,
// becomes 0, and platen choice 3, 1.9 mm, becomes 7.
constexpr std::uint8_t cutter_codes[] = {1, 0, 2}, platen_codes[] = {0, 4, 3, 7, 2, 8};
// clang-format off
constexpr DRIVEROPTION options[] = {
    choice(1, "Media Type", namesIn<media>, 0, MEDIA),
    choice(2, "Print mode", {}, 0, PRINT_MODE, UGD_PRINT_MODE),
    choice(3, "Paper source", texts<"Roll", "Roll (Borderless)", "Roll (Banner)", "Roll (Banner, borderless)",
                                    "Cut sheet", "Cut sheet (borderless)", "Board Paper">, 0, PAPER_SOURCE, UGD_PAPER_SOURCE),
    choice(10, "Sheet size", namesIn<sheet_sizes>, 0, SHEET_SIZE, UGD_SHEET_SIZE),
    choice(13, "Units for user defined page sizes", texts<"mm", "inches", "cm">, 0, UNITS, UGD_UNITS),
    decimal(11, "Sheet width for user defined page sizes", 0, 0, 0, USER_WIDTH, UGD_SHEET_WIDTH),
    decimal(12, "Sheet height for user defined page sizes", 0, 0, 0, USER_HEIGHT, UGD_SHEET_HEIGHT),
    separator(15),
    choice(23, "Output Method", texts<"Print without HDD", "Print and Delete", "Print and Store">, 0, OUTPUT_METHOD, UGD_MORE),
    choice(4, "Cutter Control", texts<"Auto Cutting On", "Auto Cutting Off", "Horizontal print page line">, 0, CUTTER, UGD_CUTTER).coded(cutter_codes, 0),
    choice(24, "Paper Save", texts<"Off", "On">, 1, PAPER_SAVE, UGD_MORE),
    choice(5, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, 1, UNIDIRECTIONAL, UGD_DIRECTION),
    integer(6, "Drying time (secs)", 0, 0, 0, DRYING_TIME, UGD_DRYING_TIME),
    integer(19, "Drying time per pass (ms)", 0, 10000, 0, PASS_DRYING_TIME, UGD_PASS_DRYING_TIME),
    choice(8, "Black Ink Type", texts<"Photo Black", "Matte Black">, 0, BLACK_INK),
    choice(16, "Bottom margin", texts<"Normal (3 mm)", "Extended (15mm)">, 0, BOTTOM_MARGIN, UGD_MORE),
    decimal(9, "Paper feed adjustment (-1.0% - 1.5%)", -1, 1.5, 0, FEED_ADJUSTMENT, UGD_MORE).within(-0.7, 0.7),
    integer(18, "Paper suction adjustment (-99% - 68%)", -99, 68, 0, SUCTION, UGD_MORE),
    choice(20, "Platen gap", texts<"Default", "1.2 mm", "1.6 mm", "1.9 mm", "2.1 mm", "2.4 mm">, 0, PLATEN_GAP).coded(platen_codes, 0),
    choice(27, "Roll tension", texts<"Auto", "Normal", "High", "Extra high">, 0, ROLL_TENSION),
    choice(29, "Paper thickness", texts<"Default", "Printer's Default", "Custom">, 0, THICKNESS),
    decimal(30, "Custom paper thickness", 0, 1.5, 0.25, CUSTOM_THICKNESS, UGD_NONE, "mm").onDemand(),
    separator(14),
    box(25, texts<"Print inline calcheck label">, 1, INLINE_LABEL),
    box(21, texts<"Skip first 150mm of page (All jobs)">, 0, SKIP_ALWAYS, UGD_MORE),
    box(22, texts<"Skip first 150mm of page (Calibration jobs)">, 0, SKIP_CHARTS, UGD_MORE),
    choice(26, "Measurement Illumination Condition", texts<"M0", "M1", "M2">, 0, ILLUMINATION, UGD_MORE),
    integer(28, "Pre-Measurement Drying Time (secs)", 0, 86400, 0, MEASURING_DRYING_TIME, UGD_MORE),
};
// clang-format on

bool hasPhotoBlack(const SETTINGS& settings) { return settings[BLACK_INK] == PHOTO_BLACK; }
// Excludes hasPhotoBlack, so just one of the two BAND_BLACK rows in inks holds for a page: colour
// 0 with photo black or 5 with matte black.
bool hasMatteBlack(const SETTINGS& settings) { return settings[BLACK_INK] == MATTE_BLACK; }
// clang-format off
constexpr INK inks[] = {
    {BAND_LIGHT_CYAN, COLOUR_PAGES, {18}},
    {BAND_CYAN, COLOUR_PAGES, {2}},
    {BAND_LIGHT_MAGENTA, COLOUR_PAGES, {17}, "Vivid Light Magenta"},
    {BAND_MAGENTA, COLOUR_PAGES, {1}, "Vivid Magenta"},
    {BAND_YELLOW, COLOUR_PAGES, {4}},
    {BAND_LIGHT_GREY, EVERY_PAGE, {48}, "Light Gray"},
    {BAND_GREY, EVERY_PAGE, {16}, "Gray"},
    {BAND_BLACK, EVERY_PAGE, {0}, "Photo Black", hasPhotoBlack},
    {BAND_BLACK, EVERY_PAGE, {5}, "Matte Black", hasMatteBlack},
    {BAND_ORANGE, SIX_COLOUR_PAGES, {10}, "Orange"},
    {BAND_GREEN, SIX_COLOUR_PAGES, {11}, "Green"},
    {BAND_VIOLET, NCOLOUR_PAGES, {8}, "Violet"},
};
// clang-format on
constexpr PROFILEOPTION profile_options[] = {sameBlackInk};

// In metric terms about 3 mm and 14 mm.
constexpr double margin = 0.1181, foot = 0.5512;  // inches; a sheet has the second one at its end
// The page grows by the margins on both sides: 1000 x 100 pixels at 300 dpi gain 2 * 0.1181 * 300
// = 70.86 each way and are announced as 1071 x 171.
constexpr PLACEMENT on_roll{.extra_width = 2 * margin,
                            .extra_height = 2 * margin,
                            .top = margin,
                            .bottom = margin,
                            .hardware_margins = {margin, margin, margin, margin}};
// Nothing is added to the page size here. The hardware margins run left, top, right, bottom, and
// the negative ones let the image go 3 mm past both side edges.
constexpr PLACEMENT borderless_on_roll{.hardware_margins = {-margin, 0, -margin, 0}, .borderless = true};
// The hardware margin at the end is the foot, but bottom starts with the small margin; placement()
// raises it when the extended one is chosen.
constexpr PLACEMENT on_sheet{.extra_width = 2 * margin,
                             .extra_height = margin + foot,
                             .top = margin,
                             .bottom = margin,
                             .hardware_margins = {margin, margin, margin, foot},
                             .sheet = true};
// Only the sides are borderless. The head and the foot keep their margins, so the height still
// grows by both while the width does not.
constexpr PLACEMENT borderless_on_sheet{.extra_height = margin + foot,
                                        .top = margin,
                                        .bottom = margin,
                                        .hardware_margins = {-margin, margin, -margin, foot},
                                        .sheet = true,
                                        .borderless = true};
// Measures like a roll, but being a sheet it obeys the bottom margin option in placement() and
// gets the sheet code from modeCode().
constexpr PLACEMENT on_board{.extra_width = 2 * margin,
                             .extra_height = 2 * margin,
                             .top = margin,
                             .bottom = margin,
                             .hardware_margins = {margin, margin, margin, margin},
                             .sheet = true};
// Keeps the geometry and the feeder code of a paper source in one row, so that placement() and
// feeder() can't disagree about what a choice means.
struct SOURCE {
    PLACEMENT placement;
    // PP sends this as a word with the low byte first, so 0x0003 goes out as 03 00.
    std::uint16_t feeder;
};
// clang-format off
constexpr SOURCE sources[] = {  // in the order of PAPER_SOURCE
    {on_roll,             0x0003},
    {borderless_on_roll,  0x0003},
    {on_roll,             0x0003},  // banners
    {borderless_on_roll,  0x0003},
    {on_sheet,            0x0002},
    {borderless_on_sheet, 0x0002},
    {on_board,            0x0202},
};
// clang-format on
PLACEMENT placement(const SETTINGS& settings)
{
    // The index is not checked here: PAPER_SOURCE must already lie within 0 to 6. Working on a
    // copy leaves the constant table alone.
    PLACEMENT placement = sources[settings[PAPER_SOURCE]].placement;
    // The extended choice lifts bottom from 0.1181 to 0.5512 inches. Rolls ignore the option, and
    // the extra height and hardware margins stay as they are.
    if (placement.sheet && settings[BOTTOM_MARGIN]) placement.bottom = foot;
    return placement;
}

// Builds the parameters of the first JX command as a row of items, each with a tag, a length and
// its bytes.
std::string jobInformation(const PAGE& page)
{
    JOBITEMS items;
    // A page that the printer measures itself carries no storage, name or host items, only the
    // media name below. The two-byte item 0x10 needs its explicit length because its second byte
    // is zero.
    if (!page.measured)
        items.add(0x01, "\x01", 1)
            .add(0x02, storageItem(page), 8)
            .add(0x08, page.job_name, 32)
            .add(0x0C, USER, 16)
            .add(0x0D, HOST, 16)
            .add(0x10, {"\x01\0", 2}, 2)
            .add(0x17, SYSTEM, 10)
            .add(0x18, PRODUCER, 40);
    return items.add(0x19, page.media.name, 10);
}
// Both file names also stand in .resources of the description, and the number is the exact size
// expected: a file of another length is reported as damaged and zeros are sent in its place.
std::string resource(const PAGE& page)
{
    return page.mode.kind == PROOFING_MODE ? printResource("sc-p9500-proofing.bin", 52424)
                                           : printResource("sc-p9500.bin", 52294);
}
// Turns the percentage into hundredths with an offset of 101. The option is limited to -0.7 to
// 0.7, which gives 31 to 171; 0.5 gives (0.5 + 1.01) * 100 = 151, or 0x97.
std::uint32_t feed(const PAGE& page)
{
    const double percent = page.settings.number(FEED_ADJUSTMENT);
    // Zero is sent as 0 and not as 101, which the formula would give.
    return percent == 0 ? 0 : std::uint32_t((percent + 1.01) * 100);
}
std::uint32_t feeder(const PAGE& page) { return sources[page.settings[PAPER_SOURCE]].feeder; }
// Gives hundredths of a millimetre, from the media table, from the user or as a code that leaves
// the choice to the printer.
std::uint32_t thickness(const PAGE& page)
{
    switch (page.settings[THICKNESS]) {
    case THICKNESS_OF_PRINTER: return 0xFFFF;
    // Adding 0.5 rounds to the nearest step, as the cast alone would cut a quotient just below 40
    // down to 39. A thickness of 0.4 mm gives 40, or 0x28.
    case THICKNESS_CUSTOM: return std::uint32_t(page.settings.number(CUSTOM_THICKNESS) / 0.01 + 0.5);
    default: return page.media.thickness;
    }
}
// Boards count as sheets here, because on_board sets .sheet.
std::uint32_t modeCode(const PAGE& page) { return page.placement.sheet ? page.mode.sheet_weave : page.mode.weave; }

// clang-format off
constexpr COMMAND header[] = {
    {startOfJob},
    {"JX", jobInformation},
    {mediaSettings<feed>},
    {"FP", {0, word(expansion<0xFFDC>)}},
    {dryingTimes},
    {"EX", {0, 0, 0, 0, 0x14, 0}},
    {"AC", {0, CUTTER}},
    {"AC", {0, paperSave}},
    {"PH", {0, word(thickness)}},
    {"PP", {0, word(feeder)}},
    {"EX", resource},
    {startOfPage},
    {"(i", {1}},
    {"(e", {0, dotSize}},
    {pageSize},
    {"(m", {modeCode, 0, 0, 0}},
    skipHead,
    {"($", {dword(0)}},
    startOfImage,
};
// The remote commands must stay between enterRemoteMode and leaveRemoteMode. A normal page ends
// with JX, LD, JX; a measured one has no LD and closes with the other JX.
constexpr COMMAND trailer[] = {
    formFeed, reset, enterRemoteMode,
    {"JX", {0, 0, 0x10, 2, 1, 0}},
    {"LD", {}, isNormalPage},
    {"JX", {0, 0, 0x01, 1, 2}, isNormalPage},
    {"JX", {0, 0, 0x10, 2, 1, 0}, isMeasuredPage},
    leaveRemoteMode,
};
// clang-format on

int refresh(OPTIONEDITOR& editor, const SETTINGS& settings)
{
    // Option 27 comes just before the thickness in the table, so the editor is moved behind it
    // first. A failure is only logged and the rows are still placed.
    if (!editor.after(27)) KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for paper thickness");
    editor.place(findOption(options, THICKNESS).row);
    constexpr const OPTIONROW& custom = findOption(options, CUSTOM_THICKNESS).row;
    // Placed right after the thickness row, and only while Custom is chosen; any other choice
    // takes the row away again.
    if (settings[THICKNESS] == THICKNESS_CUSTOM) editor.place(custom).label = custom.label;  // it had none once
    else editor.remove(custom.id);
    return 0;
}

// The tables and functions above take effect only through this description, so a new one must be
// entered here as well.
constexpr MODEL description{
    .name =
        "EPSON SC-P9500/SC-P7500 SC-P9530/SC-P7530 SC-P9540/SC-P7540 SC-P9550/SC-P7550 SC-P9560/SC-P7560 SC-P9570/SC-P7570 SC-P9580/SC-P7580",
    .printers = names_of::sc_p9500,
    .file_name = "drv-epson-sc-p9500.so",
    .version = "1.05",
    .flags = photoPrinterFlags | OUTPUTDRIVER_RESOLUTION,
    .options_version = 10,
    .options = options,
    .media = media,
    .mode_option = {.format = "%4ux%4udpi", .anchor = 1},
    .refresh = refresh,
    .sheet_sizes = sheet_sizes,
    .inks = inks,
    .planes = 12,
    .profile_options = profile_options,
    .separation_refusal = "Unsupported colourspace",
    .placement = placement,
    .unit = 2400,
    .header = header,
    .trailer = trailer,
    .resources = texts<"sc-p9500.bin", "sc-p9500-proofing.bin">,
    .compression = PACKED_ROWS_WITH_LENGTH,
    .large_dots_only = true,
    .status = &epson::status_of::sc_p9500,
    .measuring_name = "Epson SC-P9500 Series",
};

}  // namespace

// Stands outside the unnamed namespace, whose names have internal linkage and could not be found
// from outside the library.
EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
EXPORT_ESCP2_MEASURING
