/*
 * Ties each paper to its driver number, its thickness and the print modes offered for it, and
 * lists the sheets with their codes. A row of media refers to one of five mode lists, two of which
 * are windows onto photo rather than lists of their own. Modes come in pairs that differ only in
 * the "Fine" text and FINE_MODE. The driver takes the texts of its media and sheet choices from
 * these tables, so their order is the order of the choices. Other printers' papers.h files define
 * the same names in namespace escp2, so a source file can include only one of them.
 */
#pragma once
// The papers that the SC-P20000 knows, their print modes and the sizes of sheets.

#include "plugins/drivers/escp2/common/model.h"

namespace escp2 {

// clang-format off
// dpi, bits, levels, coverage, dot size, weave, none for sheets, names, kind
constexpr PRINTMODE photo[] = {
    { 600,  600, 2, 4, 100, 17,  16, 0, "Speed"},
    { 600,  600, 2, 4, 100, 17,  16, 0, "Speed", "Fine", FINE_MODE},
    {1200, 1200, 2, 3,  70,  7,   0, 0, "Quality"},
    {1200, 1200, 2, 3,  70,  7,   0, 0, "Quality", "Fine", FINE_MODE},
    {2400, 1200, 1, 2, 100,  8,   0, 0, "Max Quality"},
    {2400, 1200, 1, 2, 100,  8,   0, 0, "Max Quality", "Fine", FINE_MODE},
    {2400, 2400, 1, 2, 100,  8, 240, 0, "Extreme Quality", "Head 1"},
    {2400, 2400, 1, 2, 100,  8, 240, 0, "Extreme Quality", "Fine - Head 1", FINE_MODE},
    {2400, 2400, 1, 2, 100,  8, 241, 0, "Extreme Quality", "Head 2"},
    {2400, 2400, 1, 2, 100,  8, 241, 0, "Extreme Quality", "Fine - Head 2", FINE_MODE},
};
// Leaves out the first two rows of photo, the 600 dpi "Speed" pair, and keeps the eight from 1200
// dpi up. The span refers to photo's own rows: a pair inserted at the front of photo would bring
// "Speed" back here.
constexpr auto fine_art = std::span(photo).subspan(2);
// Keeps the 600 and 1200 dpi pairs and drops everything at 2400 dpi. Like fine_art it counts rows,
// so the order of photo matters: a new pair among its first four rows would push the 1200 dpi
// "Quality" pair out of this list.
constexpr auto canvas = std::span(photo).first(4);
// The 600 x 600 dpi rows have weave 0 here but 16 in photo, so they cannot be replaced by a window
// onto that table.
constexpr PRINTMODE plain[] = {
    { 300,  300, 2, 4, 100, 17,   0, 0, "Draft"},
    { 300,  300, 2, 4, 100, 17,   0, 0, "Draft", "Fine", FINE_MODE},
    { 300,  600, 2, 4, 100, 17,   0, 0, "Speed"},
    { 300,  600, 2, 4, 100, 17,   0, 0, "Speed", "Fine", FINE_MODE},
    { 600,  600, 2, 4, 100, 17,   0, 0, "Quality"},
    { 600,  600, 2, 4, 100, 17,   0, 0, "Quality", "Fine", FINE_MODE},
};
// The quality texts are relative to the paper: 1200 x 1200 dpi is "Max Quality" here but plain
// "Quality" in photo, with the same numbers otherwise. Code that needs the resolution must read
// the dpi, not the text.
constexpr PRINTMODE matte[] = {
    { 300,  600, 2, 4, 100, 17,   0, 0, "Speed"},
    { 300,  600, 2, 4, 100, 17,   0, 0, "Speed", "Fine", FINE_MODE},
    { 600,  600, 2, 4, 100, 17,   0, 0, "Quality"},
    { 600,  600, 2, 4, 100, 17,   0, 0, "Quality", "Fine", FINE_MODE},
    {1200, 1200, 2, 3,  70,  7,   0, 0, "Max Quality"},
    {1200, 1200, 2, 3,  70,  7,   0, 0, "Max Quality", "Fine", FINE_MODE},
};
// Equals the first four rows of matte except for the weave of the 600 dpi pair, which is 16 here
// and 0 there.
constexpr PRINTMODE synthetic[] = {
    { 300,  600, 2, 4, 100, 17,   0, 0, "Speed"},
    { 300,  600, 2, 4, 100, 17,   0, 0, "Speed", "Fine", FINE_MODE},
    { 600,  600, 2, 4, 100, 17,  16, 0, "Quality"},
    { 600,  600, 2, 4, 100, 17,  16, 0, "Quality", "Fine", FINE_MODE},
};

// name, id, thickness in tenths of a millimetre, print modes
constexpr MEDIUM media[] = {
    {"Premium Glossy Photo Paper",              11,  3, photo},
    {"Premium Glossy Photo Paper (170)",       140,  2, photo},
    {"Premium Glossy Photo Paper (250)",       137,  3, photo},
    {"Premium Luster Photo Paper",              13,  3, photo},
    {"Premium Luster Photo Paper (260)",       139,  3, photo},
    {"Premium Semigloss Photo Paper",           12,  3, photo},
    {"Premium Semigloss Photo Paper (170)",    141,  2, photo},
    {"Premium Semigloss Photo Paper (250)",    138,  3, photo},
    {"Premium Semimatte Photo Paper (260)",    144,  3, photo},
    {"Photo Paper Gloss (250)",                145,  3, photo},
    {"EPSON Proofing Paper Commercial",        148,  2, photo},
    {"EPSON Proofing Paper White Semimatte",   142,  2, photo},
    {"Plain Paper",                              0,  1, plain},
    {"Photo Quality Inkjet Paper",              29,  1, matte},
    {"Archival Matte Paper",                    15,  2, photo},
    {"Singleweight Matte Paper",               128,  1, matte},
    {"Doubleweight Matte Paper",               130,  2, matte},
    {"Enhanced Adhesive Synthetic Paper",      136,  2, synthetic},
    {"Enhanced Matte Paper",                    15,  2, photo},
    {"Enhanced Matte Poster Board",            133, 13, photo},
    {"Enhanced Synthetic Paper",               135,  1, synthetic},
    {"UltraSmooth Fine Art Paper",              39,  3, fine_art},
    {"Velvet Fine Art Paper",                   25,  5, fine_art},
    {"Watercolor Paper Radiant White",          16,  3, fine_art},
    {"Canvas Matte",                           169,  5, canvas},
    {"Canvas Satin",                           171,  5, canvas},
    {"RC Proof Paper-1 ",                      165,  2, photo},
    {"RC Thin Proof Paper-2 ",                 172,  2, photo},
};

// name, width, height, code
constexpr SHEETSIZE sheet_sizes[] = {
    {"Roll",                          0,     0, 99},
    {"A4",                          210,   297,  0},
    {"A3",                          297,   420, 62},
    {"A2",                          420,   594, 67},
    {"Letter",                    215.9, 279.4,  1},
    {"B",                           279,   432, 64},
    {"C",                           432,   558, 68},
    {"Super A3/B",                  329,   483, 61},
    {"B4",                          257,   364, 63},
    {"B3",                          364,   515, 66},
    {"User defined",                 -1,    -1, 99},
};
// clang-format on

}  // namespace escp2
