#pragma once
// The papers that the SC-T7700D knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page, quality, detail, extra word, page word
constexpr PRINTMODE proofing_modes[] = {
    { 600,  600, 2, 0x01, 600, "Speed",        "",        0, 3},
    { 600,  600, 2, 0x01, 600, "Speed",        "Fine", 0x10, 3},
    {1200, 1200, 2, 0x01, 600, "Quality",      "",        0, 3},
    {1200, 1200, 2, 0x01, 600, "Quality",      "Fine", 0x10, 3},
    {1200, 1200, 2, 0x03, 600, "High Quality", "",        0, 3},
    {1200, 1200, 2, 0x03, 600, "High Quality", "Fine", 0x10, 3},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "",        0, 3},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "Fine", 0x10, 3},
};
constexpr PRINTMODE canvas_modes[] = {
    {1200, 1200, 2, 0x01, 600, "Quality",     "",        0, 3},
    {1200, 1200, 2, 0x01, 600, "Quality",     "Fine", 0x10, 3},
    {2400, 1200, 2, 0x01, 600, "Max Quality", "",        0, 3},
    {2400, 1200, 2, 0x01, 600, "Max Quality", "Fine", 0x10, 3},
};
constexpr PRINTMODE coated_modes[] = {
    { 600,  600, 2, 0x01, 600, "Speed",        "",        0, 6},
    { 600,  600, 2, 0x01, 600, "Speed",        "Fine", 0x10, 6},
    { 600,  600, 2, 0x03, 600, "Quality",      "",        0, 6},
    { 600,  600, 2, 0x03, 600, "Quality",      "Fine", 0x10, 6},
    {1200, 1200, 2, 0x01, 600, "High Quality", "",        0, 6},
    {1200, 1200, 2, 0x01, 600, "High Quality", "Fine", 0x10, 6},
    {1200, 1200, 2, 0x03, 600, "Max Quality",  "",        0, 6},
    {1200, 1200, 2, 0x03, 600, "Max Quality",  "Fine", 0x10, 6},
};
constexpr PRINTMODE plain_ld_modes[] = {
    { 300,  600, 2, 0x00,  300, "Draft",        "",        0, 6},
    { 300,  600, 2, 0x00,  300, "Draft",        "Fine", 0x10, 6},
    { 600,  600, 2, 0x00,  600, "Speed",        "",        0, 6},
    { 600,  600, 2, 0x00,  600, "Speed",        "Fine", 0x10, 6},
    { 600, 1200, 2, 0x01,  600, "Quality",      "",        0, 6},
    { 600, 1200, 2, 0x01,  600, "Quality",      "Fine", 0x10, 6},
    {1200, 1200, 2, 0x01, 1200, "High Quality", "",        0, 6},
    {1200, 1200, 2, 0x01, 1200, "High Quality", "Fine", 0x10, 6},
};
constexpr PRINTMODE synthetic_modes[] = {
    { 600,  600, 2, 0x01, 600, "Speed",   "",        0, 3},
    { 600,  600, 2, 0x01, 600, "Speed",   "Fine", 0x10, 3},
    {1200, 1200, 2, 0x01, 600, "Quality", "",        0, 3},
    {1200, 1200, 2, 0x01, 600, "Quality", "Fine", 0x10, 3},
};
constexpr PRINTMODE enhanced_coated_modes[] = {
    {1200, 1200, 2, 0x01, 600, "Quality",      "",        0, 3},
    {1200, 1200, 2, 0x01, 600, "Quality",      "Fine", 0x10, 3},
    {2400, 1200, 1, 0x01, 600, "High Quality", "",        0, 3},
    {2400, 1200, 1, 0x01, 600, "High Quality", "Fine", 0x10, 3},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "",        0, 3},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "Fine", 0x10, 3},
};
constexpr PRINTMODE plain_modes[] = {
    { 300,  600, 2, 0x00,  300, "Draft",        "",        0, 6},
    { 300,  600, 2, 0x00,  300, "Draft",        "Fine", 0x10, 6},
    { 300,  600, 2, 0x02,  600, "Speed",        "",        0, 6},
    { 300,  600, 2, 0x02,  600, "Speed",        "Fine", 0x10, 6},
    { 600,  600, 2, 0x01,  600, "Quality",      "",        0, 6},
    { 600,  600, 2, 0x01,  600, "Quality",      "Fine", 0x10, 6},
    {1200, 1200, 2, 0x01, 1200, "High Quality", "",        0, 6},
    {1200, 1200, 2, 0x01, 1200, "High Quality", "Fine", 0x10, 6},
};
constexpr PRINTMODE tracing_ld_modes[] = {
    {600,  600, 2, 0x01, 600, "Speed",   "",        0, 6},
    {600,  600, 2, 0x01, 600, "Speed",   "Fine", 0x10, 6},
    {600, 1200, 2, 0x01, 600, "Quality", "",        0, 6},
    {600, 1200, 2, 0x01, 600, "Quality", "Fine", 0x10, 6},
};
constexpr PRINTMODE film_modes[] = {
    { 600,  600, 2, 0x01, 600, "Speed",        "",        0, 6},
    { 600,  600, 2, 0x01, 600, "Speed",        "Fine", 0x10, 6},
    { 600, 1200, 2, 0x01, 600, "Quality",      "",        0, 6},
    { 600, 1200, 2, 0x01, 600, "Quality",      "Fine", 0x10, 6},
    {1200, 1200, 2, 0x01, 600, "High Quality", "",        0, 6},
    {1200, 1200, 2, 0x01, 600, "High Quality", "Fine", 0x10, 6},
};
constexpr PRINTMODE backlit_film_modes[] = {
    {2400, 1200, 2, 0x01, 600, "High Quality", "",        0, 3},
    {2400, 1200, 2, 0x01, 600, "High Quality", "Fine", 0x10, 3},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "",        0, 3},
    {2400, 1200, 1, 0x03, 600, "Max Quality",  "Fine", 0x10, 3},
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
    {407, canvas_modes,          "Canvas matte"},
    {405, canvas_modes,          "Canvas satin"},
    {330, coated_modes,          "Singleweight Matte Paper"},
    {334, plain_ld_modes,        "Singleweight Matte Paper LD"},
    {279, coated_modes,          "Doubleweight Matte Paper"},
    {318, synthetic_modes,       "Photo Quality Ink Jet Paper"},
    {306, enhanced_coated_modes, "Enhanced Matte Paper"},
    {312, enhanced_coated_modes, "Enhanced Matte Poster Board"},
    {274, enhanced_coated_modes, "Archival Matte Paper"},
    {  1, plain_modes,           "Plain Paper"},
    {332, plain_ld_modes,        "Plain Paper LD"},
    {394, tracing_ld_modes,      "Tracing Paper LD"},
    {333, film_modes,            "Tracing Paper"},
    {425, film_modes,            "Matte Film"},
    {429, synthetic_modes,       "Enhanced Synthetic Paper"},
    {428, synthetic_modes,       "Enhanced Adhesive Synthetic Paper"},
    {427, synthetic_modes,       "Enhanced Low Adhesive Synthetic Paper"},
    {288, synthetic_modes,       "Heavy Weight Polyester Banner"},
    {426, backlit_film_modes,    "Backlight Film Roll MK"},
    {430, backlit_film_modes,    "Backlight Film Roll PK"},
    {531, backlit_film_modes,    "Backlight Film Roll HighDensity"},
};
// clang-format on

}  // namespace emodule
