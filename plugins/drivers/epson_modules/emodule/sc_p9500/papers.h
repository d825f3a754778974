#pragma once
// The papers that the SC-P9500 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page, quality, detail, extra word
constexpr PRINTMODE proofing_modes[] = {
    { 600,  600, 2,  0x03, 600, "Quality",      "",                   0},
    { 600,  600, 2,  0x03, 600, "Quality",      "Fine",            0x10},
    {1200, 1200, 2,  0x03, 600, "High Quality", "",                   0},
    {1200, 1200, 2,  0x03, 600, "High Quality", "Fine",            0x10},
    {2400, 1200, 1,  0x03, 600, "Max Quality",  "",                   0},
    {2400, 1200, 1,  0x03, 600, "Max Quality",  "Fine",            0x10},
    {1200, 1200, 2, 0x401, 600, "High Quality", "Proofing",           0},
    {1200, 1200, 2, 0x401, 600, "High Quality", "Proofing - Fine", 0x10},
};
constexpr PRINTMODE epson_proofing_modes[] = {
    { 600,  600, 2,  0x03,  600, "Quality",      "",                   0},
    { 600,  600, 2,  0x03,  600, "Quality",      "Fine",            0x10},
    {1200, 1200, 2,  0x03, 1200, "High Quality", "",                   0},
    {1200, 1200, 2,  0x03, 1200, "High Quality", "Fine",            0x10},
    {2400, 1200, 1,  0x03,  600, "Max Quality",  "",                   0},
    {2400, 1200, 1,  0x03,  600, "Max Quality",  "Fine",            0x10},
    {1200, 1200, 2, 0x401, 1200, "High Quality", "Proofing",           0},
    {1200, 1200, 2, 0x401, 1200, "High Quality", "Proofing - Fine", 0x10},
};
constexpr PRINTMODE fineart_modes[] = {
    {1200, 1200, 2, 0x03, 600, "High Quality", "",        0},
    {1200, 1200, 2, 0x03, 600, "High Quality", "Fine", 0x10},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "",        0},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "Fine", 0x10},
};
constexpr PRINTMODE canvas_modes[] = {
    { 600,  600, 2, 0x03, 600, "Quality",     "",        0},
    { 600,  600, 2, 0x03, 600, "Quality",     "Fine", 0x10},
    {1200, 1200, 2, 0x01, 600, "Max Quality", "",        0},
    {1200, 1200, 2, 0x01, 600, "Max Quality", "Fine", 0x10},
};
constexpr PRINTMODE coated_modes[] = {
    { 300,  600, 2, 0x01, 300, "Speed",        "",        0},
    { 300,  600, 2, 0x01, 300, "Speed",        "Fine", 0x10},
    { 600,  600, 2, 0x03, 600, "Quality",      "",        0},
    { 600,  600, 2, 0x03, 600, "Quality",      "Fine", 0x10},
    {1200, 1200, 2, 0x01, 600, "High Quality", "",        0},
    {1200, 1200, 2, 0x01, 600, "High Quality", "Fine", 0x10},
};
constexpr PRINTMODE enhanced_coated_modes[] = {
    { 300,  600, 2, 0x03, 300, "Draft",       "",        0},
    { 300,  600, 2, 0x03, 300, "Draft",       "Fine", 0x10},
    { 600,  600, 2, 0x03, 600, "Speed",       "",        0},
    { 600,  600, 2, 0x03, 600, "Speed",       "Fine", 0x10},
    {1200, 1200, 2, 0x03, 600, "Quality",     "",        0},
    {1200, 1200, 2, 0x03, 600, "Quality",     "Fine", 0x10},
    {2400, 1200, 1, 0x03, 600, "Max Quality", "",        0},
    {2400, 1200, 1, 0x03, 600, "Max Quality", "Fine", 0x10},
};
constexpr PRINTMODE plain_modes[] = {
    {300, 300, 2, 0x00, 300, "Draft",   "",        0},
    {300, 300, 2, 0x00, 300, "Draft",   "Fine", 0x10},
    {300, 600, 2, 0x00, 300, "Speed",   "",        0},
    {300, 600, 2, 0x00, 300, "Speed",   "Fine", 0x10},
    {600, 600, 2, 0x03, 600, "Quality", "",        0},
    {600, 600, 2, 0x03, 600, "Quality", "Fine", 0x10},
};
constexpr PRINTMODE synthetic_modes[] = {
    {300, 600, 2, 0x01, 300, "Speed",   "",        0},
    {300, 600, 2, 0x01, 300, "Speed",   "Fine", 0x10},
    {600, 600, 2, 0x03, 600, "Quality", "",        0},
    {600, 600, 2, 0x03, 600, "Quality", "Fine", 0x10},
};
constexpr PRINTMODE washi_modes[] = {
    {1200, 1200, 2, 0x01, 600, "Quality",      "",        0},
    {1200, 1200, 2, 0x01, 600, "Quality",      "Fine", 0x10},
    {1200, 1200, 2, 0x03, 600, "High Quality", "",        0},
    {1200, 1200, 2, 0x03, 600, "High Quality", "Fine", 0x10},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "",        0},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "Fine", 0x10},
};
constexpr PRINTMODE backlit_film_modes[] = {
    {1200, 1200, 2, 0x01, 600, "High Quality", "",        0},
    {1200, 1200, 2, 0x01, 600, "High Quality", "Fine", 0x10},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "",        0},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "Fine", 0x10},
};
constexpr PRINTMODE black_and_white_modes[] = {
    {1200, 1200, 2, 0x83, 600, "High Quality", "",        0},
    {1200, 1200, 2, 0x83, 600, "High Quality", "Fine", 0x10},
    {2400, 1200, 1, 0x83, 600, "Max Quality",  "",        0},
    {2400, 1200, 1, 0x83, 600, "Max Quality",  "Fine", 0x10},
};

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
    {373, epson_proofing_modes,  "Epson Proofing Paper White Semimatte"},
    {374, epson_proofing_modes,  "Epson Proofing Paper Commercial"},
    {517, epson_proofing_modes,  "Proof Paper-1"},
    {519, epson_proofing_modes,  "Proof Paper-2"},
    {521, epson_proofing_modes,  "Proof Paper-3"},
    {314, fineart_modes,         "Velvet Fine Art Paper"},
    {276, fineart_modes,         "Watercolor Paper - Radiant White"},
    {350, fineart_modes,         "UltraSmooth Fine Art Paper"},
    {435, fineart_modes,         "Fine Art Matte"},
    {407, canvas_modes,          "Canvas matte"},
    {405, canvas_modes,          "Canvas satin"},
    {279, coated_modes,          "Doubleweight Matte Paper"},
    {330, coated_modes,          "Singleweight Matte Paper"},
    {318, coated_modes,          "Photo Quality Ink Jet Paper"},
    {306, enhanced_coated_modes, "Enhanced Matte Paper"},
    {274, proofing_modes,        "Archival Matte Paper"},
    {  1, plain_modes,           "Plain Paper"},
    {429, synthetic_modes,       "Enhanced Synthetic Paper"},
    {428, synthetic_modes,       "Enhanced Adhesive Synthetic Paper"},
    {427, synthetic_modes,       "Enhanced Low Adhesive Synthetic Paper"},
    {312, proofing_modes,        "Enhanced Matte Poster Board"},
    {411, washi_modes,           "Baryta"},
    {433, washi_modes,           "Washi"},
    {434, washi_modes,           "Washi - Thin"},
    {426, backlit_film_modes,    "Backlight Film Roll MK"},
    {430, backlit_film_modes,    "Backlight Film Roll PK"},
    {531, backlit_film_modes,    "Backlight Film Roll HighDensity"},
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
    {314, black_and_white_modes, "Velvet Fine Art Paper (B & W)"},
    {276, black_and_white_modes, "Watercolor Paper - Radiant White (B & W)"},
    {350, black_and_white_modes, "UltraSmooth Fine Art Paper (B & W)"},
    {435, black_and_white_modes, "Fine Art Matte (B & W)"},
    {306, black_and_white_modes, "Enhanced Matte Paper (B & W)"},
    {274, black_and_white_modes, "Archival Matte Paper (B & W)"},
    {312, black_and_white_modes, "Enhanced Matte Poster Board (B & W)"},
};
// clang-format on

}  // namespace emodule
