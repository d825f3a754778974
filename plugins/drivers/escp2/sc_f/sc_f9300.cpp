// Epson SC-F6300 and SC-F9300, and their regional variants.

#include "plugins/drivers/escp2/sc_f/series.h"

using namespace escp2;
using namespace escp2::sc_f;

namespace {

// The numbers double as positions of the texts in the "Printer model" option, so the order of both
// must agree.
enum : int { F6300, F9300 };  // PRINTER_MODEL
constexpr PRINTERNAME printers[] = {{"SC-F6300", F6300}, {"SC-F6330", F6300}, {"SC-F6340", F6300}, {"SC-F6350", F6300},
                                    {"SC-F6360", F6300}, {"SC-F6370", F6300}, {"SC-F6380", F6300}, {"SC-F9300", F9300},
                                    {"SC-F9330", F9300}, {"SC-F9340", F9300}, {"SC-F9350", F9300}, {"SC-F9360", F9300},
                                    {"SC-F9370", F9300}, {"SC-F9380", F9300}};
constexpr unsigned SEPARATOR_ID = 11;

// clang-format off
// The columns are dpi, passes, weave, dot size, quality and detail.
constexpr PRINTMODE f6300_fabric_modes[] = {
    inPasses( 360,  720,  1, 240, 17, "High Speed"),
    inPasses( 360,  720,  2, 241, 17, "High Speed"),
    inPasses( 360,  720,  3, 242, 17, "High Speed"),
    inPasses( 720,  720,  2, 240, 17, "High Speed"),
    inPasses( 720,  720,  3, 241, 17, "High Speed"),
    inPasses( 720,  720,  4, 242, 17, "High Speed"),
    inPasses( 720,  720,  4, 243, 18, "", "High Quality"),
    inPasses( 720, 1440,  8, 241, 17, "High Speed"),
    inPasses( 720, 1440,  6, 242, 18, "", "High Quality"),
};
// With just two rows, 1 is the highest default that the print mode option can have. chosenMode
// falls back to it unchecked, which gives 8 passes here.
constexpr PRINTMODE f6300_rigid_modes[] = {
    inPasses( 720, 1440,  6, 240, 17, "High Speed"),
    inPasses( 720, 1440,  8, 243, 18, "", "High Quality"),
};
// Goes from narrow to general. An F6300 with rigid paper takes the first row, with other paper the
// second; an F9300 takes the third or fourth. If the second row came first, the rigid modes of the
// F6300 would never be reached.
constexpr MODETABLE mode_tables[] = {
    {f6300_rigid_modes,  {PRINTER_MODEL, F6300}, {PAPER_TYPE, RIGID}},
    {f6300_fabric_modes, {PRINTER_MODEL, F6300}},
    {rigid_modes,        {PAPER_TYPE, RIGID}},
    {fabric_modes},
};

// Stands apart from the options because refresh needs its row again, for the choices and the
// default. For the F6300 the position of a text is also the code that is sent: 0, 1 or 2.
constexpr DRIVEROPTION cutter_option =
    choice(14, "Cutter Control", texts<"Auto Cutting Off", "Auto Cutting On", "Horizontal print page line">, 1, CUTTER, UGD_CUTTER);
constexpr DRIVEROPTION options[] = {
    choice(1, "Printer model", texts<"EPSON SC-F63xx", "EPSON SC-F93xx">, F9300, PRINTER_MODEL),
    paperTypeOption,
    choice(2, "Print mode", {}, 1, PRINT_MODE, UGD_PRINT_MODE),
    directionOption(4),
    customPaperOption(10),
    separator(SEPARATOR_ID),
    cutter_option,
    verticalLinesOption(13),
    dryingTimeOption(6),
    stepped(overprintOption),
    thicknessOption(9),
    feedOffsetOption(8),
    baseFeedOption(7).onDemand(),  // only stored options may have it
};
// clang-format on

// The two printers have different cutters.
int refresh(OPTIONEDITOR& editor, const SETTINGS& settings)
{
    // The cutter's place is found by the separator, so that must stay directly before
    // cutter_option in the options. If it isn't found, refresh gives up before it touches the
    // cutter.
    if (!goBehind(editor, SEPARATOR_ID)) return -1;
    const OPTIONROW& row = cutter_option.row;
    USERGUIGADGET& cutter = editor.place(row);
    // The F9300 has two choices, so position 2, possible with the F6300, has no counterpart there.
    // The default, 1, exists in both lists.
    if (settings[PRINTER_MODEL] == F6300) refillChoices(cutter, {row.choices.begin(), row.choices.end()}, row.value);
    else refillChoices(cutter, {"Cut at end of page", "Cut at end of data"}, row.value, LOST::USE_FALLBACK);
    return 0;
}

bool isF9300(const PAGE& page) { return page.settings[PRINTER_MODEL] == F9300; }
std::uint32_t cutter(const PAGE& page)
{
    // One setting with two meanings: for the F9300 it says whether to cut at the end of the data,
    // and is translated; for the F6300 it already is the code.
    return isF9300(page) ? cutAtEndOfData<CUTTER>(page) : std::uint32_t(page.settings[CUTTER]);
}
// The image starts with the last entry, so anything that sets up the page has to stand before it.
constexpr COMMAND header[] = {{shortHeader<cutter>}, {"(E", {0, OVERPRINT}, isF9300}, {sizeAndStartOfImage}};

constexpr MODEL description = [] {
    MODEL model = series();
    model.name =
        "EPSON SC-F6300/SC-F6330/SC-F6340/SC-F6350/SC-F6360/SC-F6370/SC-F6380 SC-F9300/SC-F9330/SC-F9340/SC-F9350/SC-F9360/SC-F9370/SC-F9380";
    model.printers = printers;
    model.file_name = "drv-epson-sc-f9300.so";
    model.version = "1.01";
    // Added with |= so that the flags from series() stay.
    model.flags |= OUTPUTDRIVER_HARDWARE_MARGINS;
    model.options_title =
        "EPSON SC-F6300/SC-F6330/SC-F6340/SC-F6350/SC-F6360/SC-F6370/SC-F6380 SC-F9300/SC-F9330/SC-F9340/SC-F9350/SC-F9360/SC-F9370/SC-F9380 Options";
    model.options_version = 4;
    model.options = options;
    model.mode_tables = mode_tables;
    // Taken from the option itself, so the anchor follows if the id of the paper type changes. The
    // modes on offer depend on that option through mode_tables.
    model.mode_option.anchor = paperTypeOption.row.id;
    model.mode_option.needs_anchor = true;
    model.refresh = refresh;
    model.complete_dots = true;
    model.header = header;
    return model;
}();

}  // namespace

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
