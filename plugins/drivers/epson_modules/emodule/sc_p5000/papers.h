/*
 * Holds constant tables of print modes and a list of papers that each refer to one of them, so
 * papers of the same kind share their modes. When a job is made, records.cpp puts the paper's
 * media code and the mode's resolution and bits into the job record, and adds the mode's flags to
 * those of the printer. A change to a mode table therefore reaches each paper that names it. The
 * quality names are relative to their table: 720 x 1440 is "Quality" in one and "Max Quality" in
 * another.
 */
#pragma once
// The papers that the SC-P5000 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page, quality
constexpr PRINTMODE proofing_modes[] = {
    { 720,  720, 2, 0x01, 720, "Fast"},
    { 720,  720, 2, 0x03, 720, "Speed"},
    { 720, 1440, 2, 0x03, 720, "Quality"},
    {2880, 1440, 1, 0x03, 720, "Max Quality"},
};
// These are the last two of the proofing modes. The papers that use them are matte black ones.
constexpr PRINTMODE fineart_mk_modes[] = {
    { 720, 1440, 2, 0x03, 720, "Quality"},
    {2880, 1440, 1, 0x03, 720, "Max Quality"},
};
// The papers with this table have a single mode, without the 2880 x 1440 that their matte black
// counterparts offer.
constexpr PRINTMODE fineart_modes[] = {
    {720, 1440, 2, 0x03, 720, "Quality"},
};
// Both modes have 2 bits; the 1-bit modes in these tables are those of 2880 x 1440.
constexpr PRINTMODE canvas_modes[] = {
    {720,  720, 2, 0x03, 720, "Speed"},
    {720, 1440, 2, 0x03, 720, "Quality"},
};
// The first mode prints at 720 x 360 from a page rendered at 360 dpi, so the resolution of the
// page can differ from the mode's x dpi.
constexpr PRINTMODE coated_modes[] = {
    {720,  360, 2, 0x03, 360, "Speed"},
    {720,  720, 2, 0x03, 720, "Quality"},
    {720, 1440, 2, 0x03, 720, "Max Quality"},
};
// Unlike the other coated papers, the one that uses this table has the 2880 x 1440 mode and none
// at 720 x 360.
constexpr PRINTMODE enhanced_coated_modes[] = {
    { 720,  720, 2, 0x03, 720, "Speed"},
    { 720, 1440, 2, 0x03, 720, "Quality"},
    {2880, 1440, 1, 0x03, 720, "Max Quality"},
};
// The first mode adds no flags of its own, but the printer's own mode flags still apply to it.
constexpr PRINTMODE plain_modes[] = {
    {360, 720, 2, 0x00, 360, "Speed"},
    {720, 720, 2, 0x03, 720, "Quality"},
};
// The resolutions and bits are those of fineart_mk_modes; the flags differ by the added bit 0x80.
constexpr PRINTMODE black_and_white_modes[] = {
    { 720, 1440, 2, 0x83, 720, "Quality"},
    {2880, 1440, 1, 0x83, 720, "Max Quality"},
};

// A media code alone doesn't identify an entry. Each "(B & W)" paper repeats the code of its
// colour entry and differs in modes and name: 360 comes first with four proofing modes and later
// with two black-and-white ones. The ink, in contrast, changes the code: Velvet Fine Art Paper is
// 314 with matte black and 368 without. Canvas, plain and coated_modes papers have no
// black-and-white entry.
constexpr PAPER papers[] = {
    // media code, print modes, name
    {360, proofing_modes,        "Premium Luster Photo Paper (260)"},
    {307, proofing_modes,        "Premium Glossy Photo Paper (250)"},
    {308, proofing_modes,        "Premium Semigloss Photo Paper (250)"},
    {377, proofing_modes,        "Premium Semimatte Photo Paper (260)"},
    {363, proofing_modes,        "Premium Glossy Photo Paper (170)"},
    {364, proofing_modes,        "Premium Semigloss Photo Paper (170)"},
    {281, proofing_modes,        "Premium Glossy Photo Paper"},
    {275, proofing_modes,        "Premium Semigloss Photo Paper"},
    {284, proofing_modes,        "Premium Luster Photo Paper"},
    {351, proofing_modes,        "Photo Paper Gloss 250"},
    {411, proofing_modes,        "Baryta"},
    {373, proofing_modes,        "Epson Proofing Paper White Semimatte"},
    {374, proofing_modes,        "Epson Proofing Paper Commercial"},
    {517, proofing_modes,        "RC Proof Paper-1"},
    {519, proofing_modes,        "RC Proof Paper-2"},
    {314, fineart_mk_modes,      "Velvet Fine Art Paper (Matte Black)"},
    {368, fineart_modes,         "Velvet Fine Art Paper"},
    {276, fineart_mk_modes,      "Watercolor Paper - Radiant White (Matte Black)"},
    {369, fineart_modes,         "Watercolor Paper - Radiant White"},
    {350, fineart_mk_modes,      "UltraSmooth Fine Art Paper (Matte Black)"},
    {371, fineart_modes,         "UltraSmooth Fine Art Paper"},
    {407, canvas_modes,          "Canvas matte (Matte Black)"},
    {405, canvas_modes,          "Canvas satin"},
    {279, coated_modes,          "Doubleweight Matte Paper (Matte Black)"},
    {330, coated_modes,          "Singleweight Matte Paper (Matte Black)"},
    {334, coated_modes,          "Singleweight Matte Paper (Matte Black, Line Drawing)"},
    {318, coated_modes,          "Photo Quality Ink Jet Paper (Matte Black)"},
    {306, enhanced_coated_modes, "Enhanced Matte Paper (Matte Black)"},
    {365, fineart_modes,         "Enhanced Matte Paper (Photo Black)"},
    {274, proofing_modes,        "Archival Matte Paper (Matte Black)"},
    {366, fineart_modes,         "Archival Matte Paper"},
    {  1, plain_modes,           "Plain Paper"},
    {332, plain_modes,           "Plain Paper (Line Drawing)"},
    {360, black_and_white_modes, "Premium Luster Photo Paper (260) (B & W)"},
    {307, black_and_white_modes, "Premium Glossy Photo Paper (250) (B & W)"},
    {308, black_and_white_modes, "Premium Semigloss Photo Paper (250) (B & W)"},
    {377, black_and_white_modes, "Premium Semimatte Photo Paper (260) (B & W)"},
    {363, black_and_white_modes, "Premium Glossy Photo Paper (170) (B & W)"},
    {364, black_and_white_modes, "Premium Semigloss Photo Paper (170) (B & W)"},
    {281, black_and_white_modes, "Premium Glossy Photo Paper (B & W)"},
    {275, black_and_white_modes, "Premium Semigloss Photo Paper (B & W)"},
    {284, black_and_white_modes, "Premium Luster Photo Paper (B & W)"},
    {351, black_and_white_modes, "Photo Paper Gloss 250 (B & W)"},
    {411, black_and_white_modes, "Baryta (B & W)"},
    {314, black_and_white_modes, "Velvet Fine Art Paper (Matte Black) (B & W)"},
    {276, black_and_white_modes, "Watercolor Paper - Radiant White (Matte Black) (B & W)"},
    {350, black_and_white_modes, "UltraSmooth Fine Art Paper (Matte Black) (B & W)"},
    {306, black_and_white_modes, "Enhanced Matte Paper (Matte Black) (B & W)"},
    {274, black_and_white_modes, "Archival Matte Paper (Matte Black) (B & W)"},
};
// clang-format on

}  // namespace emodule
