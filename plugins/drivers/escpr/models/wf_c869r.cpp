// Epson WorkForce Pro WF-C869R.

#include "plugins/drivers/escpr/common/driver.h"

using namespace escpr;

namespace {

// clang-format off
// name, id
constexpr MEDIUM media[] = {
    {"Plain Papers",                  0},
    {"Auto Select (Plain Papers)",  253},
    {"High Quality Plain Paper",     70},
    {"Letterhead",                   54},
    {"Recycled",                     55},
    {"Colour",                       56},
    {"Preprinted",                   53},
    {"Epson Matte",                   5},
    {"Epson Ultra Glossy",           38},
    {"Epson Premium Glossy",         11},
    {"Epson Premium Semigloss",      12},
    {"Photo Paper Glossy",           52},
    {"Envelope",                     37},
    {"Thick Paper 1",                65},
    {"Thick Paper 2",                66},
    {"Thick Paper 3",                67},
};
// name, dpi
constexpr PRINTQUALITY qualities[] = {
    {"Draft",                       300},
    {"Standard",                    600},
    {"High",                        600},
};
// name, width, height, code
constexpr SHEETSIZE sheet_sizes[] = {
    {"A4",                          210,   297,  0},
    {"10 x 15 cm (4 x 6 in)",     101.6, 152.4, 10},
    {"13 x 18 cm (5 x 7 in)",       127, 177.8, 28},
    {"A6",                          105,   148,  4},
    {"A5",                          148,   210,  3},
    {"A3",                          297,   420, 62},
    {"A3+",                         329,   483, 61},
    {"B4",                          257,   364, 63},
    {"B5",                          182,   257,  5},
    {"B6",                          128,   182, 46},
    {"9 x 13 cm",                  88.9,   127, 15},
    {"13 x 20 cm",                  127, 203.2, 11},
    {"20 x 25 cm",                203.2,   254, 12},
    {"16 x 9 wide size",            102,   181, 43},
    {"100 x 148 mm",                100,   148, 16},
    {"Envelope #10",            104.775, 241.3, 29},
    {"Envelope DL",                 110,   220, 31},
    {"Envelope C4",                 229,   324, 45},
    {"Envelope C6",                 114,   162, 30},
    {"Letter",                    215.9, 279.4,  1},
    {"Legal",                     215.9, 355.6,  2},
    {"Executive",                184.15, 266.7,  6},
    {"8K 270 x 390 mm",             270,   390, 77},
    {"16K 195 x 270 mm",            195,   270, 76},
    {"User defined",                 -1,    -1, 99},
};
// clang-format on

constexpr MODEL description{
    .name = "Epson WorkForce Pro WF-C869R",
    .file_name = "drv-epson-wf-c869r.so",
    .options_version = 1,
    .options = optionsFor<media, qualities, sheet_sizes>,
    .media = media,
    .qualities = qualities,
    .sheet_sizes = sheet_sizes,
};

}  // namespace

// Defines the `model` that model.h declares, so a plug-in can contain only one such line. The
// reference is bound at compile time, and the description and its tables stay alive as long as the
// plug-in is loaded. Options select by position, so an entry put in the middle of a table changes
// what the later values mean: medium 1 is "Auto Select (Plain Papers)" and writes id 253, and
// sheet size 22 is the 8K sheet with code 77. Qualities have no code column, so their order is
// itself what the printer is told. There are three, and a quality of 5 falls back to 1,
// "Standard".
EXPORT_ESCPR_DRIVER(description)
