#pragma once
// The papers that the SC-P9000 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page
constexpr PRINTMODE photo_sheet_modes[] = {
    { 720, 1440, 2, 0x03, 720},
    {2880, 1440, 1, 0x03, 720},
};
constexpr PRINTMODE photo_roll_modes[] = {
    { 720,  720, 2, 0x03, 720},
    { 720, 1440, 2, 0x03, 720},
    {2880, 1440, 1, 0x03, 720},
};
constexpr PRINTMODE enhanced_matte_modes[] = {
    { 720,  360, 2, 0x03, 360},
    { 720,  720, 2, 0x03, 720},
    { 720, 1440, 2, 0x03, 720},
    {2880, 1440, 1, 0x03, 720},
};
constexpr PRINTMODE photo_black_modes[] = {
    {720, 1440, 2, 0x03, 720},
};
constexpr PRINTMODE canvas_modes[] = {
    {720,  720, 2, 0x03, 720},
    {720, 1440, 2, 0x03, 720},
};
constexpr PRINTMODE proofing_modes[] = {
    { 720,  720, 2, 0x03,  720},
    { 720, 1440, 2, 0x03,  720},
    {1440, 1440, 1, 0x03, 1440},
    {2880, 1440, 1, 0x03,  720},
};
constexpr PRINTMODE coated_modes[] = {
    {720,  360, 2, 0x03, 360},
    {720,  720, 2, 0x03, 720},
    {720, 1440, 2, 0x03, 720},
};
constexpr PRINTMODE synthetic_modes[] = {
    {720, 360, 2, 0x03, 360},
    {720, 720, 2, 0x03, 720},
};
constexpr PRINTMODE plain_modes[] = {
    {720, 720, 2, 0x03, 720},
};
constexpr PRINTMODE black_and_white_modes[] = {
    { 720, 1440, 2, 0x83, 720},
    {2880, 1440, 1, 0x83, 720},
};

constexpr PAPER papers[] = {
    // media code, print modes, name
    {281, photo_sheet_modes,     "Premium Glossy Photo Paper"},
    {275, photo_sheet_modes,     "Premium Semigloss Photo Paper"},
    {284, photo_sheet_modes,     "Premium Luster Photo Paper"},
    {307, photo_roll_modes,      "Premium Glossy Photo Paper (250)"},
    {308, photo_roll_modes,      "Premium Semigloss Photo Paper (250)"},
    {360, photo_roll_modes,      "Premium Luster Photo Paper (260)"},
    {377, photo_roll_modes,      "Premium Semimatte Photo Paper (260)"},
    {363, photo_roll_modes,      "Premium Glossy Photo Paper (170)"},
    {364, photo_roll_modes,      "Premium Semigloss Photo Paper (170)"},
    {351, photo_roll_modes,      "Photo Paper Gloss 250"},
    {306, enhanced_matte_modes,  "Enhanced Matte Paper (Matte Black)"},
    {365, photo_black_modes,     "Enhanced Matte Paper (Photo Black)"},
    {274, photo_roll_modes,      "Archival Matte Paper (Matte Black)"},
    {366, photo_black_modes,     "Archival Matte Paper"},
    {312, photo_roll_modes,      "Enhanced Matte Poster Board (Matte Black)"},
    {367, photo_black_modes,     "Enhanced Matte Poster Board"},
    {314, photo_sheet_modes,     "Velvet Fine Art Paper (Matte Black)"},
    {368, photo_black_modes,     "Velvet Fine Art Paper"},
    {276, photo_sheet_modes,     "Watercolor Paper - Radiant White (Matte Black)"},
    {369, photo_black_modes,     "Watercolor Paper - Radiant White"},
    {350, photo_sheet_modes,     "UltraSmooth Fine Art Paper (Matte Black)"},
    {371, photo_black_modes,     "UltraSmooth Fine Art Paper"},
    {407, canvas_modes,          "Canvas matte (Matte Black)"},
    {405, canvas_modes,          "Canvas satin"},
    {373, proofing_modes,        "Epson Proofing Paper White Semimatte"},
    {374, proofing_modes,        "Epson Proofing Paper Commercial"},
    {330, coated_modes,          "Singleweight Matte Paper (Matte Black)"},
    {318, coated_modes,          "Photo Quality Ink Jet Paper (Matte Black)"},
    {279, coated_modes,          "Doubleweight Matte Paper (Matte Black)"},
    {310, synthetic_modes,       "Enhanced Synthetic Paper (Matte Black)"},
    {311, synthetic_modes,       "Enhanced Adhesive Synthetic Paper (Matte Black)"},
    {517, photo_roll_modes,      "RC Proof Paper-1"},
    {519, photo_roll_modes,      "RC Proof Paper-2"},
    {521, canvas_modes,          "RC Thin Proof Paper-3"},
    {  1, plain_modes,           "Plain Paper (Matte Black)"},
    {507, photo_roll_modes,      "Premium Glossy Photo Paper (250) (K3)"},
    {516, photo_roll_modes,      "Epson Proofing Paper White Semimatte (K3)"},
    {518, photo_roll_modes,      "RC Proof Paper-1 (K3)"},
    {520, photo_roll_modes,      "RC Proof Paper-2 (K3)"},
    {522, canvas_modes,          "RC Thin Proof Paper-3 (K3)"},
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
    {314, black_and_white_modes, "Velvet Fine Art Paper (B & W)"},
    {276, black_and_white_modes, "Watercolor Paper - Radiant White (B & W)"},
    {350, black_and_white_modes, "UltraSmooth Fine Art Paper (B & W)"},
    {306, black_and_white_modes, "Enhanced Matte Paper (B & W)"},
    {274, black_and_white_modes, "Archival Matte Paper (B & W)"},
    {312, black_and_white_modes, "Enhanced Matte Poster Board (B & W)"},
};
// clang-format on

}  // namespace emodule
