#pragma once
// What the medium and the quality of a page come to: its resolutions, the printer's codes and its lookup tables.

#include "plugins/drivers/canon/garo/common/model.h"

#include "kxlib/colour/colourspace.h"

namespace garo {

// These are the printer's codes.
enum SPECIALQUALITY : std::uint8_t {
    SPECIAL_NONE = 0,
    SPECIAL_ECONOMY = 0x02,
    SPECIAL_LINES = 0x08,
    SPECIAL_PHOTOGRAPHS = 0x10,
    SPECIAL_HIGHEST = 0x20,
};

struct PRINTMODE {
    RESOLUTION page, printer;
    bool ten_bits = false;  // of RGB and grey samples
    std::uint8_t media_class = 0, media_flag = 0, media_code = 0;
    PRIORITY priority = PRIORITY_IMAGE;
    SPECIALQUALITY special = SPECIAL_NONE;
    bool offers_precise_lines = false;
    // Input gamma and colour conversion (not for CMYK), output gamma, resolution conversion, error diffusion, index.
    std::vector<std::string> tables;
};

constexpr bool hasInkPlanes(SERVER_COLOURSPACE page) { return page == CS_CMYK || page == CS_SEPARATIONS; }

enum class TABLES { WITHOUT, WITH };

// The result is empty after logging.
std::optional<PRINTMODE> printModeOf(const SETTINGS& settings, SERVER_COLOURSPACE colourspace, TABLES tables);

}  // namespace garo
