#pragma once
// What a printer does with its inks at one resolution.

#include "kxlib/colour/colourspace.h"
#include "kxlib/items/keys.h"
#include "kxlib/usergui/usergui.h"

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

enum PAPERPROFILEBANDFLAGS : std::uint8_t {
    PAPERBAND_HOST_DEFAULT = 0x01,  // set in profiles that the host built
    PAPERBAND_SPECIAL = 0x02,  // no process ink (white, clear, metallic, fluorescent): the ink limiter leaves it alone
    PAPERBAND_OWN_COVERAGE = 0x04  // the driver chose maximum_coverage
};
struct PAPERPROFILEBAND {                   // type 53: one plate
    std::uint16_t bits = 0;                 // 1, 2 or 4 halftoned; 8 or 16 contone
    std::uint16_t levels = 0;               // tone levels, paper included
    double ink_limit = 100.0;               // carried, nobody reads it
    std::vector<double> tone_values;        // ink of each level, 0 to 1
    std::vector<std::uint16_t> dot_values;  // output code of each level: 0, 1; 0, 1, 2, 3; 0, 1, 3 for three levels
    BANDTYPE band_type = BAND_UNKNOWN;
    std::uint8_t flags = 0;           // PAPERBAND_
    std::string name;                 // empty: the band type's name
    double maximum_coverage = 100.0;  // percent; 0 and 100 limit nothing
    double scale_factor = 1.6;        // drivers set 1.0
    int scale_mode = 3;               // carried
    std::string custom_name;          // the user's name, wins over name
    KX_FIELDS(PAPERPROFILEBAND, bits, levels, ink_limit, tone_values, dot_values, band_type, flags, name,
              maximum_coverage, scale_factor, scale_mode, custom_name)
};
enum : unsigned { PAPERPROFILE_CUSTOM_SEPARATION = 0x1 };  // it carries its own colour separation
struct PAPERPROFILE {                                      // type 54, stored
    std::string driver_file_name;  // plug-in file it was made for, with ".so"; drivers compare it
    SERVER_COLOURSPACE colourspace = CS_BLACK;
    double x_resolution = 0, y_resolution = 0;
    double screening_parameter = 2.0;
    std::optional<USERGUI> driver_options;                     // those that it was made with
    std::vector<PAPERPROFILEBAND> bands;                       // in plate order
    std::array<double, 4> overlap_limits{100, 200, 300, 400};  // carried
    int ink_limit_mode = 5;
    std::vector<double> ink_limits;  // [i]: percent allowed where i + 1 inks overlap; (i + 1) * 100 limits nothing
    double ink_limit_parameter = 1.6;
    KXKEYTO<TYPE_SEPARATIONTABLE> separation_table_key;
    int scale_mode = 3;  // carried
    unsigned flags = 0;  // PAPERPROFILE_
    KX_FIELDS(PAPERPROFILE, driver_file_name, colourspace, x_resolution, y_resolution, screening_parameter,
              driver_options, bands, overlap_limits, ink_limit_mode, ink_limits, ink_limit_parameter,
              separation_table_key, scale_mode, flags)
};
