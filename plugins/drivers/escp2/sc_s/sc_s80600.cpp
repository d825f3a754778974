// Epson SC-S80600 and its variants. With white or metallic ink a page prints in two layers.

#include "plugins/drivers/escp2/sc_s/series.h"

#include "kxlib/usergui/settings.h"

using namespace escp2;
using namespace escp2::sc_s;

namespace {

constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_CMYKNCOLOUR, CS_NCOLOUR, CS_BLACK};
// In the order of the texts in option 17; layer() compares with REVERSE.
enum : int { NORMAL, REVERSE };  // PRINT_ORDER
// Has a name because the option table and showInksInUse() must mean the same gadget.
constexpr unsigned SPECIAL_INK_ID = 16;

// clang-format off
// The columns are dpi, passes, weave, dot size, quality and detail.
constexpr PRINTMODE vinyl_modes[] = {
    inPasses( 720,  720,  4, 240, 17),
    inPasses( 720,  720,  6, 241, 17),
    inPasses( 720,  720,  8, 242, 17),
    inPasses( 720,  720,  8, 243, 17, "", "High Quality"),
    inPasses( 720, 1440, 12, 240, 17),
    inPasses( 720, 1440, 16, 241, 17),
};
constexpr PRINTMODE banner_modes[] = {
    inPasses( 360,  360,  1, 241, 17),
    inPasses( 360,  720,  2, 240, 17),
    inPasses( 720,  720,  4, 240, 17),
    inPasses( 720,  720,  6, 241, 17),
    inPasses( 720,  720,  8, 242, 17),
    inPasses( 720,  720,  8, 243, 17, "", "High Quality"),
};
// Film starts at 8 passes, where vinyl starts at 4, and goes up to 48.
constexpr PRINTMODE film_modes[] = {
    inPasses( 720,  720,  8, 243, 17),
    inPasses( 720, 1440, 12, 240, 17),
    inPasses( 720, 1440, 16, 241, 17),
    inPasses( 720, 1440, 30, 243, 17),
    inPasses(1440, 1440, 48, 241, 17),
};
constexpr PRINTMODE vinyl_white_modes[] = {
    inPasses( 720,  720, 18, 248, 17),
    inPasses( 720, 1440, 32, 249, 17),
};
// Metallic ink has no mode at 720 x 720 dpi, unlike white, and its dot size column holds 49 where
// the other tables have 17.
constexpr PRINTMODE vinyl_metallic_modes[] = {
    inPasses( 720, 1440, 40, 248, 49),
    inPasses(1440, 1440, 72, 248, 49),
};
constexpr PRINTMODE film_white_modes[] = {
    inPasses( 720,  720, 18, 248, 17),
    inPasses( 720, 1440, 32, 249, 17),
    inPasses(1440, 1440, 48, 249, 17),
};
// Resolutions and passes match those of metallic on vinyl; only the weave differs, 242 instead of
// 248.
constexpr PRINTMODE film_metallic_modes[] = {
    inPasses( 720, 1440, 40, 242, 49),
    inPasses(1440, 1440, 72, 242, 49),
};
// The order matters, as several rows can fit one page. Film with white ink fits film_white_modes,
// film_modes, vinyl_white_modes and vinyl_modes, and the row with the most conditions stands
// before the wider ones.
constexpr MODETABLE mode_tables[] = {
    {banner_modes,         {PAPER_TYPE, BANNER}},
    {film_white_modes,     {PAPER_TYPE, FILM}, {SPECIAL_INK, WHITE}},
    {film_metallic_modes,  {PAPER_TYPE, FILM}, {SPECIAL_INK, METALLIC}},
    {film_modes,           {PAPER_TYPE, FILM}},
    {vinyl_white_modes,    {SPECIAL_INK, WHITE}},
    {vinyl_metallic_modes, {SPECIAL_INK, METALLIC}},
    {vinyl_modes},
};

// The texts of the ink option follow NO_SPECIAL_INK, WHITE and METALLIC, whose values are compared
// throughout this driver.
constexpr DRIVEROPTION options[] = {
    paperTypeOption,
    customPaperOption(15),
    printModeOption,
    choice(SPECIAL_INK_ID, "Inks to use", texts<"Colour", "Colour + White", "Colour + Metallic">, 0, SPECIAL_INK),
    choice(17, "Print order", texts<"Normal", "Reverse">, NORMAL, PRINT_ORDER),
    choice(18, "White / Metallic generation", texts<"Fill", "Automatic (clear media)", "Automatic (opaque media)", "None">,
        PLATE_NONE, PLATE_GENERATION, UGD_MORE),
    directionOption(12),
    dryingTimeOption(13),
    feedOffsetOption(14),
};
// clang-format on

// Banners take no special ink, and the stored options say so.
void reconcile(SETTINGS& settings)
{
    // Without this, a banner with white ink would fit the rows for banners and for white vinyl in
    // mode_tables, and layer() would split it in two.
    if (settings[PAPER_TYPE] == BANNER) settings.set(SPECIAL_INK, NO_SPECIAL_INK);
}
// Carries the corrected setting back to the gadget before the options are stored: after Banner
// with White the gadget holds 0, Colour.
void showInksInUse(USERGUI& stored, const SETTINGS& settings)
{
    // The options may lack this gadget; then there is nothing to correct.
    if (USERGUIGADGET* const gadget = KXUserGuiFindGadget(SPECIAL_INK_ID, &stored))
        gadget->value = settings[SPECIAL_INK];
}

// The ink is a template argument, so each instance is a plain predicate on the settings that fits
// .when in the table of inks.
template <int Ink> bool uses(const SETTINGS& settings) { return settings[SPECIAL_INK] == Ink; }
// clang-format off
constexpr INK inks[] = {
    {BAND_LIGHT_CYAN, COLOUR_PAGES, {0x12}},
    {BAND_CYAN, COLOUR_PAGES, {0x02}},
    {BAND_LIGHT_MAGENTA, COLOUR_PAGES, {0x11}},
    {BAND_MAGENTA, COLOUR_PAGES, {0x01}},
    {BAND_YELLOW, COLOUR_PAGES, {0x04}},
    {BAND_GREY, EVERY_PAGE, {0x10}},
    {BAND_BLACK, EVERY_PAGE, {0x00}},
    {BAND_RED, NCOLOUR_PAGES, {0x07}},
    {BAND_ORANGE, NCOLOUR_PAGES, {0x0A}},
    {.band = BAND_WHITE, .colour_ids = {0x3F}, .when = uses<WHITE>, .special = true},
    {.band = BAND_METALLIC, .colour_ids = {0x3F}, .when = uses<METALLIC>, .special = true, .large_dots_only = true, .coverage = 75},
};
// clang-format on

// The second layer has the colours or, in reverse order, the special ink.
std::uint8_t layer(const INK& ink, const SETTINGS& settings)
{
    constexpr std::uint8_t second_layer = 0x40;
    // Needed because the comparison below would otherwise put the colours of a page without
    // special ink into a second layer.
    if (uses<NO_SPECIAL_INK>(settings)) return 0;
    // In normal order cyan compares false with false and gets 0x40, while white compares true with
    // false and gets 0. In reverse order the two results swap.
    return ink.special == (settings[PRINT_ORDER] == REVERSE) ? second_layer : 0;
}

// A profile made for other inks is refused with this message, as white and metallic add a band
// that a plain colour profile lacks.
constexpr PROFILEOPTION profile_options[] = {
    {SPECIAL_INK,
     "Error: selected paper profile's (inktype) setting does not match pagesetup's. Please change it and try again"}};

constexpr MODEL description = [] {
    // Brings the options and header of the series; the options are replaced below, while the
    // header stays and sends IK only when there is special ink.
    MODEL model = series();
    model.name =
        "EPSON SC-S80600/SC-S80610/SC-S80650/SC-S80670/SC-S80680/SC-S80600L/SC-S80610L/SC-S80650L/SC-S80670L/SC-S80680L";
    model.printers = names_of::sc_s80600;
    model.file_name = "drv-epson-sc-s80600.so";
    model.version = "1.04";
    // Adds to the flags of the series; a plain assignment would lose them.
    model.flags |= separatingFlags;
    model.colourspaces = colourspaces;
    model.options_title = "EPSON SC-S80600/SC-S80610/SC-S80650/SC-S80670/SC-S80680 options";
    model.options_version = 3;
    model.options = options;
    // These two belong together: the first corrects the settings, the second brings the stored
    // gadget into line with them.
    model.reconcile = reconcile;
    model.before_storing = showInksInUse;
    model.mode_tables = mode_tables;
    model.inks = inks;
    model.layer = layer;
    // Of the eleven rows in inks at most ten apply to one page, since white and metallic depend on
    // the same setting and exclude each other.
    model.planes = 10;
    model.profile_options = profile_options;
    model.complete_dots = true;
    model.black_first = false;
    model.status = &epson::status_of::sc_s80600;
    return model;
}();

}  // namespace

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
