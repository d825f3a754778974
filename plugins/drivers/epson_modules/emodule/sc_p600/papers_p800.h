#pragma once
// The papers that the SC-P800 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page
constexpr PRINTMODE plain_modes[] = {
    {360, 360, 1, 0x00, 360},
    {720, 360, 2, 0x01, 360},
};
constexpr PRINTMODE photo_modes[] = {
    {1440,  720, 2, 0x01, 720},
    {2880, 1440, 1, 0x01, 720},
};
constexpr PRINTMODE matte_modes[] = {
    { 720,  720, 2, 0x01, 720},
    {1440,  720, 2, 0x01, 720},
    {2880, 1440, 1, 0x01, 720},
};
constexpr PRINTMODE inkjet_modes[] = {
    {720, 360, 2, 0x01, 360},
    {720, 720, 2, 0x01, 720},
};
constexpr PRINTMODE black_and_white_modes[] = {
    {1440,  720, 2, 0x81, 720},
    {2880, 1440, 1, 0x81, 720},
};
constexpr PRINTMODE high_gloss_modes[] = {
    {2880, 1440, 1, 0x01, 720},
};

constexpr PAPER papers[] = {
    // media code, print modes, name
    {  1, plain_modes,           "Plain Paper (Matte black)"},
    {358, plain_modes,           "Plain Paper (Photo black)"},
    {272, photo_modes,           "Epson Premium Glossy"},
    {275, photo_modes,           "Epson Premium Semigloss"},
    {359, photo_modes,           "Photo Paper Glossy"},
    {284, photo_modes,           "Epson Premium Luster"},
    {373, photo_modes,           "Epson Proofing Paper White Semimatte"},
    {274, matte_modes,           "Epson Archival Matte"},
    {260, inkjet_modes,          "Epson Photo Quality Ink Jet"},
    {314, photo_modes,           "Velvet Fine Art Paper"},
    {350, photo_modes,           "UltraSmooth Fine Art Paper"},
    {276, photo_modes,           "Watercolor Paper - Radiant White"},
    {405, photo_modes,           "Canvas Satin"},
    {407, photo_modes,           "Canvas Matte"},
    {272, black_and_white_modes, "Epson Premium Glossy (B & W)"},
    {275, black_and_white_modes, "Epson Premium Semigloss (B & W)"},
    {359, black_and_white_modes, "Photo Paper Glossy (B & W)"},
    {284, black_and_white_modes, "Epson Premium Luster (B & W)"},
    {274, black_and_white_modes, "Epson Archival Matte (B & W)"},
    {314, black_and_white_modes, "Velvet Fine Art Paper (B & W)"},
    {350, black_and_white_modes, "UltraSmooth Fine Art Paper (B & W)"},
    {276, black_and_white_modes, "Watercolor Paper - Radiant White (B & W)"},
    {325, photo_modes,           "EPSON 写真用紙"},
    {329, photo_modes,           "EPSON 写真用紙<絹目調>"},
    {396, photo_modes,           "EPSON 写真用紙ﾗｲﾄ"},
    {352, high_gloss_modes,      "EPSON 写真用紙ｸﾘｽﾋﾟｱ"},
    {327, matte_modes,           "EPSON ﾌｫﾄﾏｯﾄ紙/顔料"},
    {318, inkjet_modes,          "EPSON ｽｰﾊﾟｰﾌｧｲﾝ紙"},
    {328, photo_modes,           "EPSON 画材用紙/顔料"},
    {405, photo_modes,           "ｻﾃﾝ ｷｬﾝﾊﾞｽ"},
    {407, photo_modes,           "ﾏｯﾄ ｷｬﾝﾊﾞｽ"},
    {325, black_and_white_modes, "EPSON 写真用紙 (B & W)"},
    {329, black_and_white_modes, "EPSON 写真用紙<絹目調> (B & W)"},
    {396, black_and_white_modes, "EPSON 写真用紙ﾗｲﾄ (B & W)"},
    {327, black_and_white_modes, "EPSON ﾌｫﾄﾏｯﾄ紙/顔料 (B & W)"},
    {328, black_and_white_modes, "EPSON 画材用紙/顔料 (B & W)"},
};
// clang-format on

}  // namespace emodule
