#pragma once
// The papers that the SC-P600 knows, and their print modes.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

namespace emodule {

// clang-format off
// x dpi, y dpi, bits, flags, dpi of the rendered page
constexpr PRINTMODE plain_modes[] = {
    {360, 360, 2, 0x00, 360},
    {720, 720, 2, 0x01, 720},
};
constexpr PRINTMODE photo_modes[] = {
    {1440,  720, 2, 0x01, 720},
    {1440, 1440, 2, 0x01, 720},
    {2880, 1440, 2, 0x01, 720},
};
constexpr PRINTMODE fine_art_modes[] = {
    {1440, 1440, 2, 0x01, 720},
    {2880, 1440, 2, 0x01, 720},
};
constexpr PRINTMODE inkjet_modes[] = {
    {1440, 720, 2, 0x01, 720},
};
constexpr PRINTMODE watercolour_modes[] = {
    {1440, 1440, 2, 0x01, 720},
};
constexpr PRINTMODE canvas_modes[] = {
    {1440,  720, 2, 0x01, 720},
    {2880, 1440, 2, 0x01, 720},
};
constexpr PRINTMODE black_and_white_modes[] = {
    {1440, 1440, 2, 0x81, 720},
    {2880, 1440, 2, 0x81, 720},
};
constexpr PRINTMODE black_and_white_watercolour_modes[] = {
    {1440, 1440, 2, 0x81, 720},
};

constexpr PAPER papers[] = {
    // media code, print modes, name
    {  1, plain_modes,                       "Plain Paper (Matte black)"},
    {358, plain_modes,                       "Plain Paper (Photo black)"},
    {272, photo_modes,                       "Epson Premium Glossy"},
    {275, photo_modes,                       "Epson Premium Semigloss"},
    {359, photo_modes,                       "Photo Paper Glossy"},
    {284, photo_modes,                       "Epson Premium Luster"},
    {274, fine_art_modes,                    "Epson Archival Matte"},
    {260, inkjet_modes,                      "Epson Photo Quality Ink Jet"},
    {314, fine_art_modes,                    "Velvet Fine Art Paper"},
    {350, fine_art_modes,                    "UltraSmooth Fine Art Paper"},
    {276, watercolour_modes,                 "Watercolor Paper - Radiant White"},
    {405, canvas_modes,                      "Canvas Satin"},
    {407, canvas_modes,                      "Canvas Matte"},
    {272, black_and_white_modes,             "Epson Premium Glossy (B & W)"},
    {275, black_and_white_modes,             "Epson Premium Semigloss (B & W)"},
    {359, black_and_white_modes,             "Photo Paper Glossy (B & W)"},
    {284, black_and_white_modes,             "Epson Premium Luster (B & W)"},
    {274, black_and_white_modes,             "Epson Archival Matte (B & W)"},
    {314, black_and_white_modes,             "Velvet Fine Art Paper (B & W)"},
    {350, black_and_white_modes,             "UltraSmooth Fine Art Paper (B & W)"},
    {276, black_and_white_watercolour_modes, "Watercolor Paper - Radiant White (B & W)"},
};
// clang-format on

}  // namespace emodule
