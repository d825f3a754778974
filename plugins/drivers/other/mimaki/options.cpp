/*
 * Holds the one table from which the JV400's options dialog is built and its stored options are
 * decoded. Each row joins the id of an option, its label, its choices or range and its default to
 * the setting that the rest of the driver reads. The span at the end makes the table available to
 * the other files; constinit has it ready before any code runs, so no other file can find it
 * empty.
 */
#include "plugins/drivers/other/mimaki/options.h"

namespace mimaki {

// clang-format off
constexpr const char* temperatures[] = {
    "Printer default", "Off",
    "20 degrees", "21 degrees", "22 degrees", "23 degrees", "24 degrees", "25 degrees", "26 degrees", "27 degrees",
    "28 degrees", "29 degrees", "30 degrees", "31 degrees", "32 degrees", "33 degrees", "34 degrees", "35 degrees",
    "36 degrees", "37 degrees", "38 degrees", "39 degrees", "40 degrees", "41 degrees", "42 degrees", "43 degrees",
    "44 degrees", "45 degrees", "46 degrees", "47 degrees", "48 degrees", "49 degrees", "50 degrees", "51 degrees",
    "52 degrees", "53 degrees", "54 degrees", "55 degrees",
};
// Both lists begin alike, so a stored number means the same temperature for each heater: from 2 on
// it is the degrees less 18. Entry 32 is therefore 50 degrees, and the first 33 entries end there.
constexpr auto temperaturesTo50 = std::span(temperatures).first<33>();

// The first number of a row is the id that stored options go by. The rows stand in the order of
// the dialog, so ids needn't ascend: a row may move, but must keep its id. A choice is stored as
// its place in the list, so new choices go at the end; in the ink configurations, 2 and 3 are
// those with white, 1 and 3 those with six colours.
constexpr DRIVEROPTION table[] = {
    choice(10, "Print Quality", texts<"Default", "Production", "Quality", "High Quality">, 0, PRINT_QUALITY),
    choice(23, "Cutter", texts<"Off", "On">, 0, CUTTER, UGD_CUTTER).otherwise(1),
    choice(15, "Direction Control", texts<"Bi-Directional", "Uni-Directional">, 0, UNIDIRECTIONAL, UGD_DIRECTION).otherwise(1),
    choice(20, "Ink configuration", texts<"4 Colour", "6 Colour", "4 Colour + White", "6 Colour + White">, 0, INK_CONFIGURATION),
    choice(26, "Drop Type", texts<"Single (default dot)", "Single (small dot)", "Single (medium dot)", "Single (large dot)", "Variable dot">, 0, DROP_TYPE),
    choice(21, "White Prints", texts<"First", "Last">, 0, WHITE_LAST).otherwise(1),
    choice(22, "White generation", other::plateGenerations, PLATE_FILL, WHITE_GENERATION).otherwise(PLATE_NONE),
    separator(24),
    choice(12, "Pre heater temperature", temperaturesTo50, HEATER_DEFAULT, PRE_HEATER),
    choice(13, "Platen heater temperature", temperaturesTo50, HEATER_DEFAULT, PLATEN_HEATER),
    choice(14, "Post heater temperature", temperatures, HEATER_DEFAULT, POST_HEATER),
    integer(16, "Drying time (secs)", 0, 0, 0, DRYING_TIME, UGD_DRYING_TIME),
    integer(17, "Drying time per pass (ms)", 0, 20000, 0, PASS_DRYING_TIME, UGD_PASS_DRYING_TIME),
    separator(25),
    integer(11, "Number of times to overprint", 0, 8, 0, OVERPRINT_COUNT),
    // The stream has no field for these two.
    decimal(19, "Paper feed adjustment (-1.0% - 1.53%)", -1.0, 1.53, 0, NOSETTING{}, UGD_MORE),
    {.row = {.kind = UG_INTEGER, .id = 18, .label = "Paper suction", .value = -1, .minimum = -1, .maximum = 168, .step = 1, .unit = "%"}},
};
// clang-format on

constinit const std::span<const DRIVEROPTION> options = table;

}  // namespace mimaki
