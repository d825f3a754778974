#pragma once
// The papers that the SC-P700 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page, quality, detail, extra word, page word, identifier, extras allowed
constexpr PRINTMODE plain_modes[] = {
    {720, 360, 2, 0x00, 360, "Speed",    "", 0, 0, 1, 0},
    {720, 720, 2, 0x01, 720, "Standard", "", 0, 0, 2, 0},
};
constexpr PRINTMODE glossy_modes[] = {
    {1440,  720, 2, 0x01, 720, "Standard",             "",    0, 0, 1,     0},
    {1440,  720, 2, 0x01, 720, "Quality",              "", 0x80, 0, 2,     0},
    {1440, 1440, 2, 0x01, 720, "High Quality",         "",    0, 0, 3, 0x180},
    {2880, 1440, 2, 0x01, 720, "Max Quality",          "",    0, 0, 4, 0x180},
    {2880, 1440, 2, 0x01, 720, "Carbon Black",         "", 0x80, 0, 5, 0x100},
    {1440,  720, 2, 0x81, 720, "Standard (B & W)",     "",    0, 0, 1,     0},
    {1440,  720, 2, 0x81, 720, "Quality (B & W)",      "", 0x80, 0, 2,     0},
    {1440, 1440, 2, 0x81, 720, "High Quality (B & W)", "",    0, 0, 3,  0x80},
    {2880, 1440, 2, 0x81, 720, "Max Quality (B & W)",  "",    0, 0, 4,  0x80},
    {2880, 1440, 2, 0x81, 720, "Carbon Black (B & W)", "",    0, 0, 5,     0},
};
constexpr PRINTMODE baryta_modes[] = {
    {1440,  720, 2, 0x01, 720, "Standard",             "",    0, 0, 1,    0},
    {1440,  720, 2, 0x01, 720, "Quality",              "", 0x80, 0, 2,    0},
    {1440, 1440, 2, 0x01, 720, "High Quality",         "",    0, 0, 3, 0x80},
    {2880, 1440, 2, 0x01, 720, "Max Quality",          "",    0, 0, 4, 0x80},
    {2880, 1440, 2, 0x01, 720, "Carbon Black",         "", 0x80, 0, 5,    0},
    {1440,  720, 2, 0x81, 720, "Standard (B & W)",     "",    0, 0, 1,    0},
    {1440,  720, 2, 0x81, 720, "Quality (B & W)",      "", 0x80, 0, 2,    0},
    {1440, 1440, 2, 0x81, 720, "High Quality (B & W)", "",    0, 0, 3, 0x80},
    {2880, 1440, 2, 0x81, 720, "Max Quality (B & W)",  "",    0, 0, 4, 0x80},
    {2880, 1440, 2, 0x81, 720, "Carbon Black (B & W)", "",    0, 0, 5,    0},
};
constexpr PRINTMODE fine_art_modes[] = {
    {1440, 1440, 2, 0x01, 720, "Standard",            "", 0, 0, 4, 0},
    {2880, 1440, 2, 0x01, 720, "Max Quality",         "", 0, 0, 5, 0},
    {1440, 1440, 2, 0x81, 720, "Standard (B & W)",    "", 0, 0, 4, 0},
    {2880, 1440, 2, 0x81, 720, "Max Quality (B & W)", "", 0, 0, 5, 0},
};
constexpr PRINTMODE washi_modes[] = {
    {1440, 1440, 2, 0x01, 720, "Standard", "", 0, 0, 4, 0},
};
constexpr PRINTMODE archival_modes[] = {
    {1440,  720, 2, 0x01, 720, "Speed",               "", 0, 0, 3, 0},
    {1440, 1440, 2, 0x01, 720, "Standard",            "", 0, 0, 4, 0},
    {2880, 1440, 2, 0x01, 720, "Max Quality",         "", 0, 0, 5, 0},
    {1440,  720, 2, 0x81, 720, "Speed (B & W)",       "", 0, 0, 3, 0},
    {1440, 1440, 2, 0x81, 720, "Standard (B & W)",    "", 0, 0, 4, 0},
    {2880, 1440, 2, 0x81, 720, "Max Quality (B & W)", "", 0, 0, 5, 0},
};
constexpr PRINTMODE inkjet_modes[] = {
    { 720, 720, 2, 0x01, 720, "Speed",    "", 0, 0, 2, 0},
    {1440, 720, 2, 0x01, 720, "Standard", "", 0, 0, 3, 0},
};
constexpr PRINTMODE canvas_modes[] = {
    {1440, 1440, 2, 0x01, 720, "Standard", "", 0, 0, 4, 0},
};
constexpr PRINTMODE proofing_modes[] = {
    {1440, 1440, 2, 0x01, 720, "Standard",    "", 0, 0, 4, 0},
    {2880, 1440, 2, 0x01, 720, "Max Quality", "", 0, 0, 5, 0},
};
constexpr PRINTMODE disc_label_modes[] = {
    {1440, 1440, 2, 0x01, 720, "Standard", "", 0, 0, 4, 0},
};

constexpr PAPER papers[] = {
    // media code, print modes, name
    {  1, plain_modes,      "Plain Paper"},
    {272, glossy_modes,     "Epson Premium Glossy"},
    {275, glossy_modes,     "Epson Premium Semigloss"},
    {284, glossy_modes,     "Epson Premium Luster Photo Paper"},
    {396, glossy_modes,     "Photo Paper Glossy"},
    {352, glossy_modes,     "EPSON写真用紙クリスピア"},
    {411, baryta_modes,     "Baryta"},
    {314, fine_art_modes,   "Velvet Fine Art Paper"},
    {350, fine_art_modes,   "Epson UltraSmooth Fine Art Paper"},
    {276, fine_art_modes,   "Watercolor Paper - Radiant White"},
    {435, fine_art_modes,   "Fine Art Matte"},
    {433, washi_modes,      "Washi"},
    {274, archival_modes,   "Epson Archival Matte"},
    {260, inkjet_modes,     "Epson Photo Quality Ink Jet"},
    {405, canvas_modes,     "Canvas Satin"},
    {407, canvas_modes,     "Canvas Matte"},
    {373, proofing_modes,   "Epson Proofing Paper White Semimatte"},
    {283, disc_label_modes, "Disc Label"},
    {355, disc_label_modes, "Disc Label Premium Surface"},
};
// clang-format on

}  // namespace emodule
