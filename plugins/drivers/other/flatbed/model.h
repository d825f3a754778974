#pragma once
// The description of a UV flatbed printer. Its print file is a header of 32-bit words and then, line by line, a record
// of dots for each ink; nothing marks where a record ends.

#include "plugins/drivers/common/printers.h"

#include "kxlib/colour/colourspace.h"

#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace flatbed {

enum FURTHERINKS : unsigned { LIGHT_INKS = 1, ORANGE_GREEN_BLUE = 2, WHITE = 4, VARNISH = 8 };
struct INKTYPE {
    const char* name = "";
    unsigned further_inks = 0;  // FURTHERINKS
    std::uint32_t code = 0;     // where the header has one
};

struct RESOLUTION {
    double x = 0, y = 0;
};

struct PAGE {  // what a header says
    std::uint32_t x_dpi = 0, y_dpi = 0, width = 0, height = 0;
    std::uint32_t record_bytes = 0, planes = 0, bits = 0, ink_code = 0;
};
using HEADER = std::vector<std::uint32_t>;

inline constexpr std::array CMYK{BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
inline constexpr std::array KCMY{BAND_BLACK, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW};

struct MODEL {
    const char* name = "";
    std::span<const PRINTERNAME> printers = {};  // none: the name is that of the only one
    const char* file_name = "";                  // of the plug-in
    const char *family = "", *version = "", *extension = "";
    const char* options_title = nullptr;  // else made of the name
    int options_version = 0;
    std::span<const RESOLUTION> resolutions = {};
    std::span<const INKTYPE> ink_types = {};
    int default_ink_type = 0;
    bool unknown_ink_type_is_cmyk = false;      // else it is refused
    std::array<BANDTYPE, 4> first_inks = KCMY;  // of a line in the file
    bool variable_dot_option = false;           // without it, dots always have two bits
    bool preview = false;                       // a bitmap file goes with each print file
    std::uint32_t magic = 0;                    // the first word of the header
    HEADER (*header)(const PAGE&) = nullptr;    // the words that follow
    unsigned header_words = 0;                  // in all; the rest are zeros
};

extern const MODEL model;  // of this plug-in

}  // namespace flatbed
