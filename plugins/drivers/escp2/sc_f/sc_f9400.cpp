// Epson SC-F9400 and SC-F9400H, which adds two fluorescent inks, and their regional variants.

#include "plugins/drivers/escp2/sc_f/series.h"

using namespace escp2;
using namespace escp2::sc_f;

namespace {

// The four-colour job comes first and the n-colour spaces last; the n-colour ones are those that
// can bring in the two fluorescent inks.
constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_BLACK, CS_CMYKNCOLOUR, CS_NCOLOUR};

// clang-format off
// The columns are dpi, passes, weave, dot size, quality and detail.
constexpr PRINTMODE six_colour_fabric_modes[] = {
    inPasses( 360,  720,  2, 244, 17),
    inPasses( 720,  720,  4, 247, 17),
    inPasses( 720,  720,  6, 248, 17),
    inPasses( 720,  720,  8, 249, 17),
};
// Both rows print 720 x 1440 dpi in 12 passes, so the detail text is what keeps their names apart.
// A weave number does not identify a mode by itself: 244 goes with 12 passes here, but with 2
// passes at 360 x 720 dpi in the six-colour fabric table.
constexpr PRINTMODE six_colour_rigid_modes[] = {
    inPasses( 720, 1440, 12, 244, 17),
    inPasses( 720, 1440, 12, 245, 18, "", "High Quality"),
};
// An n-colour page on rigid paper meets the conditions of all four rows, so only their order can
// favour the six-colour rigid modes. Keep rows with more conditions ahead of those with fewer, and
// the unconditional row last.
constexpr MODETABLE mode_tables[] = {
    {six_colour_rigid_modes,  {NCOLOUR_PAGE, true}, {PAPER_TYPE, RIGID}},
    {six_colour_fabric_modes, {NCOLOUR_PAGE, true}},
    {rigid_modes,             {PAPER_TYPE, RIGID}},
    {fabric_modes},
};

// The leading numbers are ids, not positions: the paper type stands first with id 5. The cutter's
// default 1 is the second text, "Cut at end of data", for which cutAtEndOfData sends 0x41 rather
// than 0x40.
constexpr DRIVEROPTION options[] = {
    paperTypeOption,
    choice(2, "Print mode", {}, 1, PRINT_MODE, UGD_PRINT_MODE),
    directionOption(4),
    customPaperOption(10),
    separator(11),
    choice(14, "Cutter Control", texts<"Cut at end of page", "Cut at end of data">, 1, CUTTER, UGD_CUTTER),
    verticalLinesOption(13),
    dryingTimeOption(6),
    overprintOption,
    thicknessOption(9),
    feedOffsetOption(8),
    baseFeedOption(7).onDemand(),  // only stored options may have it
};

constexpr INK inks[] = {
    {BAND_CYAN, COLOUR_PAGES, {0x02}},
    {BAND_MAGENTA, COLOUR_PAGES, {0x01}},
    {BAND_YELLOW, COLOUR_PAGES, {0x04}},
    {BAND_BLACK, EVERY_PAGE, {0x00}},
    {BAND_FLUORESCENT_PINK, NCOLOUR_PAGES, {0x21}, "Fluorescent Pink"},
    {BAND_FLUORESCENT_YELLOW, NCOLOUR_PAGES, {0x24}, "Fluorescent Yellow"},
};
// clang-format on

constexpr COMMAND header[] = {{shortHeader<cutAtEndOfData<CUTTER>>}, {"(E", {0, OVERPRINT}}, {sizeAndStartOfImage}};

// The lambda runs at compile time and changes a copy of what series() returns, so whatever is not
// assigned here keeps the value shared by the series.
constexpr MODEL description = [] {
    MODEL model = series();
    model.name =
        "EPSON SC-F9400/SC-F9430/SC-F9440/SC-F9450/SC-F9460/SC-F9470/SC-F9480 SC-F9400H/SC-F9430H/SC-F9440H/SC-F9450H/SC-F9460H/SC-F9470H/SC-F9480H";
    model.printers = names_of::sc_f9400;
    model.file_name = "drv-epson-sc-f9400.so";
    model.version = "1.01";
    model.flags |= OUTPUTDRIVER_HARDWARE_MARGINS | separatingFlags;
    model.colourspaces = colourspaces;
    model.options_title =
        "EPSON SC-F9400/SC-F9430/SC-F9440/SC-F9450/SC-F9460/SC-F9470/SC-F9480 SC-F9400H/SC-F9430H/SC-F9440H/SC-F9450H/SC-F9460H/SC-F9470H/SC-F9480H Options";
    model.options_version = 3;
    model.options = options;
    model.mode_tables = mode_tables;
    // Setting single members of mode_option keeps the modeName function that series() put there;
    // assigning a whole new mode_option would lose it. The id is read from the option itself, so
    // the two cannot drift apart.
    model.mode_option.anchor = paperTypeOption.row.id;
    model.mode_option.needs_anchor = true;
    model.inks = inks;
    model.planes = 6;
    model.separation_refusal = "Unsupported colourspace";
    model.header = header;
    model.last_band = LASTBAND::FILLED_UP;
    model.black_first = false;
    return model;
}();

}  // namespace

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
