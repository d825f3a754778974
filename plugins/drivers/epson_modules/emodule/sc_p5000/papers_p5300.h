#pragma once
// The papers that the SC-P5300 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page, quality, detail, extra word, page word, identifier
constexpr PRINTMODE proofing0_modes[] = {
    { 720,  720, 2, 0x01, 720, "Standard",     "", 0, 0, 1},
    {1440,  720, 2, 0x03, 720, "Quality",      "", 0, 0, 2},
    {1440, 1440, 2, 0x03, 720, "High Quality", "", 0, 0, 3},
    {2880, 1440, 2, 0x01, 720, "Max Quality",  "", 0, 0, 4},
    {2880, 1440, 2, 0x03, 720, "Carbon Black", "", 0, 0, 5},
};
constexpr PRINTMODE baryta_modes[] = {
    {1440,  720, 2, 0x03, 720, "Quality",      "", 0, 0, 2},
    {1440, 1440, 2, 0x03, 720, "High Quality", "", 0, 0, 3},
    {2880, 1440, 2, 0x01, 720, "Max Quality",  "", 0, 0, 4},
    {2880, 1440, 2, 0x03, 720, "Carbon Black", "", 0, 0, 5},
};
constexpr PRINTMODE proofing1_modes[] = {
    {1440, 1440, 2, 0x03, 720, "High Quality", "", 0, 0, 3},
    {2880, 1440, 2, 0x03, 720, "Max Quality",  "", 0, 0, 4},
};
constexpr PRINTMODE washi_modes[] = {
    {1440, 1440, 2, 0x03, 720, "High Quality", "", 0, 0, 3},
};
constexpr PRINTMODE coated_modes[] = {
    {1440, 720, 2, 0x03, 720, "Quality", "", 0, 0, 2},
};
constexpr PRINTMODE inkjet_modes[] = {
    { 720, 720, 2, 0x01, 720, "Speed",   "", 0, 0, 1},
    {1440, 720, 2, 0x03, 720, "Quality", "", 0, 0, 2},
};
constexpr PRINTMODE enhanced_coated_modes[] = {
    {1440,  720, 2, 0x03, 720, "Quality",      "", 0, 0, 2},
    {1440, 1440, 2, 0x03, 720, "High Quality", "", 0, 0, 3},
    {2880, 1440, 2, 0x03, 720, "Max Quality",  "", 0, 0, 4},
};
constexpr PRINTMODE canvas_modes[] = {
    {1440, 1440, 2, 0x03, 720, "Quality", "", 0, 0, 2},
};
constexpr PRINTMODE plain_modes[] = {
    {720, 360, 2, 0x01, 360, "Speed",   "", 0, 0, 1},
    {720, 720, 2, 0x03, 720, "Quality", "", 0, 0, 2},
};
constexpr PRINTMODE synthetic_modes[] = {
    {1440, 720, 2, 0x03, 720, "Quality", "", 0, 0, 2},
};
constexpr PRINTMODE backlit_modes[] = {
    {1440, 720, 2, 0x02, 720, "Quality", "", 0, 0, 2},
};
constexpr PRINTMODE black_and_white0_modes[] = {
    {1440,  720, 2, 0x83, 720, "Quality",      "", 0, 0, 2},
    {1440, 1440, 2, 0x83, 720, "High Quality", "", 0, 0, 3},
    {2880, 1440, 2, 0x81, 720, "Max Quality",  "", 0, 0, 4},
    {2880, 1440, 2, 0x83, 720, "Carbon Black", "", 0, 0, 5},
};
constexpr PRINTMODE black_and_white1_modes[] = {
    {1440, 1440, 2, 0x83, 720, "Quality",     "", 0, 0, 3},
    {2880, 1440, 2, 0x83, 720, "Max Quality", "", 0, 0, 4},
};
constexpr PRINTMODE black_and_white2_modes[] = {
    {1440,  720, 2, 0x83, 720, "Quality",      "", 0, 0, 2},
    {1440, 1440, 2, 0x83, 720, "High Quality", "", 0, 0, 3},
    {2880, 1440, 2, 0x83, 720, "Max Quality",  "", 0, 0, 4},
};

constexpr PAPER papers[] = {
    // media code, print modes, name
    {360, proofing0_modes,        "Premium Luster Photo Paper (260)"},
    {307, proofing0_modes,        "Premium Glossy Photo Paper (250)"},
    {308, proofing0_modes,        "Premium Semigloss Photo Paper (250)"},
    {377, proofing0_modes,        "Premium Semimatte Photo Paper (260)"},
    {363, proofing0_modes,        "Premium Glossy Photo Paper (170)"},
    {364, proofing0_modes,        "Premium Semigloss Photo Paper (170)"},
    {281, proofing0_modes,        "Premium Glossy Photo Paper"},
    {275, proofing0_modes,        "Premium Semigloss Photo Paper"},
    {284, proofing0_modes,        "Premium Luster Photo Paper"},
    {351, proofing0_modes,        "Photo Paper Gloss 250"},
    {411, baryta_modes,           "Baryta"},
    {373, proofing1_modes,        "Epson Proofing Paper White Semimatte"},
    {374, proofing1_modes,        "Epson Proofing Paper Commercial"},
    {314, proofing1_modes,        "Velvet Fine Art Paper"},
    {276, proofing1_modes,        "Watercolor Paper - Radiant White"},
    {350, proofing1_modes,        "Epson UltraSmooth Fine Art Paper"},
    {435, proofing1_modes,        "Fine Art Matte"},
    {433, washi_modes,            "Washi"},
    {279, coated_modes,           "Doubleweight Matte Paper"},
    {330, coated_modes,           "Singleweight Matte Paper"},
    {318, inkjet_modes,           "Photo Quality Ink Jet Paper"},
    {306, enhanced_coated_modes,  "Enhanced Matte Paper"},
    {274, enhanced_coated_modes,  "Epson Archival Matte Paper"},
    {405, canvas_modes,           "Canvas satin"},
    {407, canvas_modes,           "Canvas matte"},
    {  1, plain_modes,            "Plain Paper"},
    {429, synthetic_modes,        "Enhanced Synthetic Paper"},
    {463, backlit_modes,          "Backlit Paper"},
    {360, black_and_white0_modes, "Premium Luster Photo Paper (260) (B & W)"},
    {307, black_and_white0_modes, "Premium Glossy Photo Paper (250) (B & W)"},
    {307, black_and_white0_modes, "Premium Semigloss Photo Paper (250) (B & W)"},
    {307, black_and_white0_modes, "Premium Semimatte Photo Paper (260) (B & W)"},
    {307, black_and_white0_modes, "Premium Glossy Photo Paper (170) (B & W)"},
    {307, black_and_white0_modes, "Premium Semigloss Photo Paper (170) (B & W)"},
    {307, black_and_white0_modes, "Premium Glossy Photo Paper (B & W)"},
    {307, black_and_white0_modes, "Premium Semigloss Photo Paper (B & W)"},
    {307, black_and_white0_modes, "Premium Luster Photo Paper (B & W)"},
    {351, black_and_white0_modes, "Photo Paper Gloss 250 (B & W)"},
    {411, black_and_white0_modes, "Baryta (B & W)"},
    {314, black_and_white1_modes, "Velvet Fine Art Paper (B & W)"},
    {276, black_and_white1_modes, "Watercolor Paper - Radiant White (B & W)"},
    {350, black_and_white1_modes, "Epson UltraSmooth Fine Art Paper (B & W)"},
    {435, black_and_white1_modes, "Fine Art Matte Paper (B & W)"},
    {306, black_and_white2_modes, "Enhanced Matte Paper (B & W)"},
    {274, black_and_white2_modes, "Epson Archival Matte Paper (B & W)"},
};
// clang-format on

}  // namespace emodule
