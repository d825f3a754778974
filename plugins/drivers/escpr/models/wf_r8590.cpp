// Epson WorkForce Pro WF-R8590.

#include "plugins/drivers/escpr/common/driver.h"

using namespace escpr;

namespace {

// clang-format off
// name, id
constexpr MEDIUM media[] = {
    {"Plain Papers",                  0},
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
    {"Thick Paper",                  47},
};
// name, dpi
constexpr PRINTQUALITY qualities[] = {
    {"Draft",                       300},
    {"Normal",                      600},
    {"High (Fine)",                 600},
    {"SuperHigh",                   600},
    {"Best",                        600},
    {"Standard - Vivid",            600},
};
// name, width, height, code
constexpr SHEETSIZE sheet_sizes[] = {
    {"A4",                          210,   297,  0},
    {"10 x 15 cm",                101.6, 152.4, 10},
    {"13 x 18 cm",                  127, 177.8, 28},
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
    {"User defined",                 -1,    -1, 99},
};
// clang-format on

constexpr MODEL description{
    .name = "Epson WorkForce Pro WF-R8590",
    .file_name = "drv-epson-wf-r8590.so",
    .options_version = 16,
    .options = optionsFor<media, qualities, sheet_sizes>,
    .media = media,
    .qualities = qualities,
    .sheet_sizes = sheet_sizes,
};

}  // namespace

// Binds the shared code to this description. The five qualities after "Draft" share 600 dpi and
// differ only in their position, which is written as their code: "Standard - Vivid" is 5, so
// reordering the table changes what is printed. Sheet size 22 is "User defined" here, and its -1
// for width and height is no real measure. A size that the user enters is compared with the other
// entries first: 8.27 x 11.69 inches gets the code 0 of A4, while 8.3 x 11.7 inches gets 99. Media
// ids belong to the model too, as "Thick Paper" is 47 here.
EXPORT_ESCPR_DRIVER(description)
