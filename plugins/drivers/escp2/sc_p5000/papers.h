/*
 * Gives each paper its driver number, thickness and list of print modes, and each sheet its size
 * and code. The five mode lists are written out in full, so a resolution used for several kinds of
 * paper is repeated in each of their lists. The driver builds its media and sheet choices from the
 * names, and falls back on a paper's thickness when the user sets none.
 */
#pragma once
// The papers that the SC-P5000 knows, their print modes and the sizes of sheets.

#include "plugins/drivers/escp2/common/model.h"

namespace escp2 {

// clang-format off
// dpi, bits, levels, coverage, dot size, weave, none for sheets, name
constexpr PRINTMODE photo[] = {
    { 720,  720, 2, 4, 100, 17, 16, 0, "Speed"},
    { 720, 1440, 2, 4, 100, 18, 16, 0, "Quality"},
    {2880, 1440, 1, 2, 100,  5,  0, 0, "Max Quality"},
};
// Repeats the last two rows of photo, leaving out 720 x 720 dpi. They are copies: a change to one
// of those modes in photo has to be made here as well.
constexpr PRINTMODE fine_art[] = {
    { 720, 1440, 2, 4, 100, 18, 16, 0, "Quality"},
    {2880, 1440, 1, 2, 100,  5,  0, 0, "Max Quality"},
};
// The opposite choice to fine_art: the first two rows of photo, without 2880 x 1440 dpi.
constexpr PRINTMODE canvas[] = {
    { 720,  720, 2, 4, 100, 17, 16, 0, "Speed"},
    { 720, 1440, 2, 4, 100, 18, 16, 0, "Quality"},
};
// The quality texts shift by one step against photo: 720 x 720 dpi is "Speed" there and "Quality"
// here, and 720 x 1440 dpi moves from "Quality" to "Max Quality".
constexpr PRINTMODE inkjet[] = {
    { 720,  360, 2, 4, 100, 17,  0, 0, "Speed"},
    { 720,  720, 2, 4, 100, 17, 16, 0, "Quality"},
    { 720, 1440, 2, 4, 100, 18, 16, 0, "Max Quality"},
};
// All rows have weave 0, even 720 x 720 dpi, which has 16 in the other lists.
constexpr PRINTMODE plain[] = {
    { 360,  360, 2, 4, 100, 17,  0, 0, "Draft"},
    { 360,  720, 2, 4, 100, 17,  0, 0, "Speed"},
    { 720,  720, 2, 4, 100, 17,  0, 0, "Quality"},
};
// An id may occur twice: "Enhanced Matte Paper" and "Archival Matte Paper" are both 15, so an id
// does not lead back to a single row.
constexpr MEDIUM media[] = {                     // id, thickness in 0.1 mm
    {"Premium Glossy Photo Paper (250)",        137,  3, photo},
    {"Premium Semigloss Photo Paper (250)",     138,  3, photo},
    {"Premium Luster Photo Paper (260)",        139,  3, photo},
    {"Premium Semimatte Photo Paper (260)",     144,  3, photo},
    {"Premium Glossy Photo Paper (170)",        140,  2, photo},
    {"Premium Semigloss Photo Paper (170)",     141,  2, photo},
    {"Photo Paper Gloss (250)",                 145,  3, photo},
    {"Premium Glossy Photo Paper",               11,  3, photo},
    {"Premium Semigloss Photo Paper",            12,  3, photo},
    {"Premium Luster Photo Paper",               13,  3, photo},
    {"Baryta",                                  174,  3, photo},
    {"EPSON Proofing Paper White Semimatte",    142,  2, photo},
    {"EPSON Proofing Paper Commercial",         148,  2, photo},
    {"RC Proof Paper-1",                        165,  2, photo},
    {"RC Proof Paper-2",                        166,  2, photo},
    {"Velvet Fine Art Paper",                    25,  5, fine_art},
    {"Watercolor Paper Radiant White",           16,  3, fine_art},
    {"UltraSmooth Fine Art Paper",               39,  3, fine_art},
    {"Canvas Matte",                            169,  5, canvas},
    {"Canvas Satin",                            171,  5, canvas},
    {"Singleweight Matte Paper",                128,  1, inkjet},
    {"Photo Quality Inkjet Paper",               29,  1, inkjet},
    {"MC 厚手マット紙",                               130,  2, inkjet},
    {"Enhanced Matte Paper",                     15,  2, photo},
    {"Archival Matte Paper",                     15,  2, photo},
    {"Enhanced Synthetic Paper",                135,  1, photo},
    {"Plain Paper",                               0,  1, plain},
    {"EPSON 普通紙<厚手>",                           161,  1, plain},
    {"EPSON 普通紙<薄手>",                           162,  1, plain},
};
// Name, width and height in millimetres, then the code. The 0 of "Roll" and the -1 of "User
// defined" are markers, not sizes, and both rows share code 99, so the code alone does not tell
// them apart.
constexpr SHEETSIZE sheet_sizes[] = {
    {"Roll",         0, 0, 99},
    {"A4",           210, 297, 0},
    {"A3",           297, 420, 62},
    {"Super A3/B",   329, 483, 61},
    {"SuperW A3",    329, 559, 157},
    {"A2",           420, 594, 67},
    {"Letter",       215.9, 279.4, 1},
    {"B",            279, 432, 64},
    {"C",            432, 558, 68},
    {"B4",           257, 364, 63},
    {"B3",           364, 515, 66},
    {"17x24 in",     432, 610, 141},
    {"30x40 cm",     300, 400, 150},
    {"40x60 cm",     400, 600, 151},
    {"User defined", -1, -1, 99},
};
// clang-format on

}  // namespace escp2
