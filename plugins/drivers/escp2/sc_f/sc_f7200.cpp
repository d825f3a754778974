// Epson SC-F6200, SC-F7200 and SC-F9200, and their regional variants.

#include "plugins/drivers/escp2/sc_f/series.h"

using namespace escp2;
using namespace escp2::sc_f;

namespace {

// Each number is also the position of a text in the "Printer model" option below, so both must
// keep the same order.
enum : int { F6200, F7200, F9200 };  // PRINTER_MODEL
constexpr PRINTERNAME printers[] = {
    {"SC-F6200", F6200}, {"SC-F6270", F6200}, {"SC-F6280", F6200}, {"SC-F7200", F7200}, {"SC-F7270", F7200},
    {"SC-F7280", F7200}, {"SC-F9200", F9200}, {"SC-F9270", F9200}, {"SC-F9280", F9200},
};

// clang-format off
// The columns are dpi, passes, weave, dot size, quality and detail.
constexpr PRINTMODE f7200_modes[] = {
    inPasses( 360,  720,  1, 240, 17, "High Speed"),
    inPasses( 360,  720,  2, 241, 17, "High Speed"),
    inPasses( 360,  720,  3, 242, 17, "High Speed"),
    inPasses( 720,  720,  2, 240, 17, "High Speed"),
    inPasses( 720,  720,  3, 241, 17, "High Speed"),
    inPasses( 720,  720,  4, 242, 17, "High Speed"),
    inPasses( 720, 1440,  6, 240, 17, "High Speed"),
    inPasses( 720, 1440,  8, 241, 17, "High Speed"),
    inPasses( 720,  720,  4, 243, 18, "High Quality"),
    inPasses( 720, 1440,  6, 242, 18, "High Quality"),
    inPasses( 720, 1440,  8, 243, 18, "High Quality"),
};
// A stored print mode is a position in this table, so a row put in between shifts the choices that
// users have saved. Rows with equal dpi, passes and quality differ in the weave, and the detail
// tells them apart for the user. Weaves can't be carried over from f7200_modes: 8 passes at 720 x
// 1440 and high speed are 242 here but 241 there.
constexpr PRINTMODE f9200_modes[] = {
    inPasses( 360,  720,  1, 240, 17, "High Speed"),
    inPasses( 360,  720,  3, 241, 17, "High Speed"),
    inPasses( 720,  720,  2, 240, 17, "High Speed"),
    inPasses( 720,  720,  3, 241, 17, "High Speed"),
    inPasses( 720,  720,  4, 242, 17, "High Speed", "Speed"),
    inPasses( 720,  720,  4, 244, 17, "High Speed", "Quality"),
    inPasses( 720, 1440,  6, 240, 17, "High Speed"),
    inPasses( 720, 1440,  8, 242, 17, "High Speed"),
    inPasses( 720,  720,  3, 246, 18, "High Quality"),
    inPasses( 720,  720,  4, 243, 18, "High Quality", "Speed"),
    inPasses( 720,  720,  4, 245, 18, "High Quality", "Quality"),
    inPasses( 720, 1440,  6, 241, 18, "High Quality"),
    inPasses( 720, 1440,  8, 243, 18, "High Quality"),
};
// The second row has no condition and fits every printer, so it must stay last. F6200 and F7200
// both end up there.
constexpr MODETABLE mode_tables[] = {
    {f9200_modes, {PRINTER_MODEL, F9200}},
    {f7200_modes},
};

// One code for each text of the cutter option, in the order of the texts: on is 1, off is 0, the
// page line is 2. sc_f9300.cpp lists off before on and so needs no such table.
constexpr std::uint8_t cutter_codes[] = {1, 0, 2};
// "Print mode" has no texts here, since its rows come from mode_tables. Its default, 4, counts
// from 0 and must exist in both tables: it is 720 x 720 in 3 passes for f7200_modes and in 4
// passes for f9200_modes.
constexpr DRIVEROPTION options[] = {
    choice(1, "Printer model", texts<"EPSON SC-F6200/SC-F6270/SC-F6280", "EPSON SC-F7200/SC-F7270/SC-F7280",
        "EPSON SC-F9200/SC-F9270/SC-F9280">, F7200, PRINTER_MODEL),
    stepped(integer(16, "Custom Paper #", 0, 30, 0, CUSTOM_PAPER)),
    choice(2, "Print mode", {}, 4, PRINT_MODE, UGD_PRINT_MODE),
    directionOption(4),
    separator(18),
    choice(22, "Cutter Control", texts<"Auto Cutting On", "Auto Cutting Off", "Horizontal print page line">, 1, CUTTER,
        UGD_CUTTER).coded(cutter_codes, 1).otherwise(0),
    choice(17, "Feed to cut position", texts<"Off", "On">, 0, FEED_TO_CUT, UGD_CUTTER),
    choice(20, "Banner mode", texts<"Off", "On">, 0, BANNER_MODE, UGD_MORE),
    verticalLinesOption(21),
    choice(5, "Post heater temperature", texts<"Printer default", "Off",
        "30 degrees", "31 degrees", "32 degrees", "33 degrees", "34 degrees", "35 degrees", "36 degrees",
        "37 degrees", "38 degrees", "39 degrees", "40 degrees", "41 degrees", "42 degrees", "43 degrees",
        "44 degrees", "45 degrees", "46 degrees", "47 degrees", "48 degrees", "49 degrees", "50 degrees",
        "51 degrees", "52 degrees", "53 degrees", "54 degrees", "55 degrees">, 1, POST_HEATER),
    choice(6, "Dryer", texts<"Printer default", "Off", "On">, 0, DRYER),
    dryingTimeOption(7),
    integer(8, "Drying time per pass (ms)", 0, 10000, 0, PASS_DRYING_TIME, UGD_PASS_DRYING_TIME),
    choice(12, "Carriage returns at", texts<"End of data", "End of media">, 0, CARRIAGE_RETURN),
    overprintOption,
    thicknessOption(14),
    integer(15, "Roll Paper Tension", -1, 40, -1, ROLL_TENSION),
    baseFeedOption(10),
    feedOffsetOption(11),
    choice(13, "Platen gap", texts<"Default", "Large", "Medium">, 0, PLATEN_GAP),
    stepped(integer(9, "Paper suction", -1, 168, -1, SUCTION), "%"),
};
// clang-format on

bool isF6200(const PAGE& page) { return page.settings[PRINTER_MODEL] == F6200; }
bool isF9200(const PAGE& page) { return page.settings[PRINTER_MODEL] == F9200; }
// The exact opposite of isF6200. The two "AC" records of the header rely on this, so that a page
// gets one of them and never both.
bool isLargeModel(const PAGE& page) { return !isF6200(page); }

// For the next two, a negative option and the code 0 leave the choice to the printer.
std::uint32_t paperSuction(const PAGE& page)
{
    // The 1 added at the end keeps a chosen 0 % apart from the code 0. So -1 gives 0, 0 gives 1,
    // 100 gives 51 and 168 gives 85.
    const int percent = page.settings[SUCTION];
    return percent < 0 ? 0 : std::uint32_t(percent / 168.0 * 84 + 0.5) + 1;
}
std::uint32_t rollTension(const PAGE& page)
{
    // The shift by 128 turns the range 0 to 40 into 128 to 168. The record has no condition in the
    // header, so the F6200 gets it too, but with 0 whatever the user chose.
    const int tension = page.settings[ROLL_TENSION];
    return tension < 0 || isF6200(page) ? 0 : std::uint32_t(tension + 128);
}
std::uint32_t postHeater(const PAGE& page)  // 0: the printer's default; 1: off; else degrees
{
    // Works only while the texts of the option go up in steps of one degree from position 2: 2
    // gives 30, and the last, 27, gives 55.
    const auto chosen = std::uint32_t(page.settings[POST_HEATER]);
    return chosen < 2 ? chosen : chosen + 28;
}
// The codes start at 1: end of data is 1, end of media is 2.
std::uint32_t carriageReturn(const PAGE& page) { return page.settings[CARRIAGE_RETURN] ? 2 : 1; }
// The same option also goes into the "AC" record of the large models through cutAtEndOfData, so a
// change to its values touches two records.
std::uint32_t feedToCut(const PAGE& page) { return page.settings[FEED_TO_CUT] ? 3 : 1; }
std::string resource(const PAGE&) { return printResource("sc-f9200.bin", 28798); }

// clang-format off
constexpr COMMAND header[] = {
    {jobRecords<126>},
    {"SN", {0, 0x01, PLATEN_GAP}},
    {feedSettings},
    {"SN", {0, 0x05, paperSuction}},
    {"SN", {0, 0x89, rollTension}},
    {"SN", {0, 0xA0, carriageReturn}, isLargeModel},
    {"SN", {0, 0xA1, feedToCut}, isLargeModel},
    {"SN", {0, 0xA2, 0}, isLargeModel},
    {"FP", {0, 0, 0}},
    {"AC", {0, CUTTER}, isF6200},
    {"AC", {0, cutAtEndOfData<FEED_TO_CUT>}, isLargeModel},
    {"EX", {0, 0, 0, 0, 0x05, BANNER_MODE}},
    {"EX", {0, 0, 0, 0, 0x14, VERTICAL_LINES}},
    {"SN", {0, 0x92, postHeater}, isLargeModel},
    {"SN", {0, 0x9F, DRYER}, isLargeModel},
    {"DR", {0, 0x40, word(PASS_DRYING_TIME)}, isLargeModel},
    dryingTime,
    {"PH", {0, thickness}},
    {"EX", resource, isF9200},
    {startOfPageWithMode},
    {"(E", {0, OVERPRINT}, isLargeModel},
    {sizeAndStartOfImage},
};
// clang-format on

constexpr MODEL description = [] {
    // Starts from what the series has in common, so a field not set here keeps the value of
    // series(). All of it is worked out at compile time, which is why the tables above are
    // constexpr.
    MODEL model = series();
    model.name = "EPSON SC-F6200/SC-F7200/SC-F9200 SC-F6270/SC-F7270/SC-9270 SC-F6280/SC-F7280/SC-F9280";
    model.printers = printers;
    model.file_name = "drv-epson-sc-f7200.so";
    model.version = "1.02";
    model.options_title =
        "EPSON SC-F6200/SC-F7200/SC-F9200 SC-F6270/SC-F7270/SC-9270 SC-F6280/SC-F7280/SC-F9280 Options";
    model.options_version = 1;
    model.options = options;
    // As the last table fits everything, offeredModes never gets as far as the modes of the
    // medium.
    model.mode_tables = mode_tables;
    model.complete_dots = true;
    model.header = header;
    model.resources = texts<"sc-f9200.bin">;
    return model;
}();

}  // namespace

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_PRINT_MODES
