/*
 * Lists the papers with their driver number and thickness, and the sheets with their size and
 * code. The papers carry no print modes, because all of them share the one list of modes in
 * series.h. Ids repeat: "Proof Paper-A (30m)" and "RC Proof Paper-1 " are both 165, so a paper
 * cannot be found again by its id alone. A thickness of 13 is 1.3 mm. The blank at the end of the
 * three RC names is part of the text and counts when names are compared.
 */
#pragma once
// The papers that the SC-P9000 series knows, and the sizes of sheets.

#include "plugins/drivers/escp2/common/model.h"

namespace escp2 {

// clang-format off
constexpr MEDIUM media[] = {                     // id, thickness in 0.1 mm
    {"Premium Glossy Photo Paper",               11,  3},
    {"Premium Glossy Photo Paper (170)",        140,  2},
    {"Premium Glossy Photo Paper (250)",        137,  3},
    {"Premium Luster Photo Paper",               13,  3},
    {"Premium Luster Photo Paper (260)",        139,  3},
    {"Premium Semigloss Photo Paper",            12,  3},
    {"Premium Semigloss Photo Paper (170)",     141,  2},
    {"Premium Semigloss Photo Paper (250)",     138,  3},
    {"Premium Semimatte Photo Paper (260)",     144,  3},
    {"Photo Paper Gloss (250)",                 145,  3},
    {"EPSON Proofing Paper Commercial",         148,  2},
    {"EPSON Proofing Paper Publication",        143,  2},
    {"EPSON Proofing Paper White Semimatte",    142,  2},
    {"Proof Paper-A (30m)",                     165,  2},
    {"Proof Paper-B (50m)",                     166,  2},
    {"Plain Paper",                               0,  1},
    {"Plain Paper (line drawing)",              147,  1},
    {"Photo Quality Inkjet Paper",               29,  1},
    {"Archival Matte Paper",                     15,  2},
    {"Singleweight Matte Paper",                128,  1},
    {"Singleweight Matte Paper (line drawing)", 146,  1},
    {"Doubleweight Matte Paper",                130,  2},
    {"Enhanced Adhesive Synthetic Paper",       136,  2},
    {"Enhanced Matte Paper",                     15,  2},
    {"Enhanced Matte Poster Board",             133, 13},
    {"Enhanced Synthetic Paper",                135,  1},
    {"Textured Fine Art Paper",                 131,  4},
    {"Tracing Paper",                           150,  1},
    {"UltraSmooth Fine Art Paper",               39,  3},
    {"Velvet Fine Art Paper",                    25,  5},
    {"Watercolor Paper Radiant White",           16,  3},
    {"Canvas",                                  132,  5},
    {"Canvas Matte",                            169,  5},
    {"Canvas Satin",                            171,  5},
    {"RC Proof Paper-1 ",                       165,  2},
    {"RC Proof Paper-2 ",                       166,  2},
    {"RC Thin Proof Paper-3 ",                  172,  2},
};
// Name, width and height in millimetres, then the printer's code. "Roll" with 0 and "User defined"
// with -1 have no size of their own here, and share code 99. Letter is exact at 215.9 x 279.4,
// which is 8.5 x 11 inches, while B and C are rounded to whole millimetres.
constexpr SHEETSIZE sheet_sizes[] = {
    {"Roll",         0, 0, 99},
    {"A4",           210, 297, 0},
    {"A3",           297, 420, 62},
    {"A2",           420, 594, 67},
    {"Letter",       215.9, 279.4, 1},
    {"B",            279, 432, 64},
    {"C",            432, 558, 68},
    {"Super A3/B",   329, 483, 61},
    {"B4",           257, 364, 63},
    {"B3",           364, 515, 66},
    {"User defined", -1, -1, 99},
};
// clang-format on

}  // namespace escp2
