/*
 * Describes the TS2513L to the shared flatbed driver. This printer is told its ink set by a code
 * in the header, the last number of each ink row. The types with two whites have the same inks as
 * those with one, so their lines are alike and only the code differs, such as 52 instead of 5.
 * Rows are stored by number and must keep their order.
 */
#include "plugins/drivers/other/flatbed/model.h"

namespace flatbed {

constexpr RESOLUTION resolutions[] = {{360, 300}, {360, 600}, {360, 900}, {720, 600}, {720, 900}, {720, 1200}};

// clang-format off
constexpr INKTYPE ink_types[] = {
    {"CMYK",                       0,                             4},
    {"CMYK + White",               WHITE,                         5},
    {"CMYK + Varnish",             VARNISH,                      41},
    {"CMYK + White + Varnish",     WHITE | VARNISH,              51},
    {"CMYK + White + White",       WHITE,                        52},
    {"CMYKLcLm",                   LIGHT_INKS,                    6},
    {"CMYKLcLm + White",           LIGHT_INKS | WHITE,            7},
    {"CMYKLcLm + Varnish",         LIGHT_INKS | VARNISH,         61},
    {"CMYKLcLm + White + Varnish", LIGHT_INKS | WHITE | VARNISH, 71},
    {"CMYKLcLm + White + White",   LIGHT_INKS | WHITE,           72},
};
// clang-format on

static HEADER header(const PAGE& page)
{
    // With the magic word in front these make nine words; 247 zeros bring the header to 256 words,
    // or 1024 bytes.
    return {0, page.x_dpi, page.y_dpi, page.record_bytes, page.height, page.width, 4, page.ink_code};
}

// Fields left out matter too: lines begin with black, dots have two bits, an unknown ink type is
// refused and there is no preview.
constexpr MODEL model{
    .name = "Teckwin TS2513L",
    .file_name = "drv-teckwin-ts2513l.so",
    .family = "TW",
    .version = "1.03",
    .extension = ".prt",
    .options_title = "Teckwin TS2513L Options",
    .options_version = 1,
    .resolutions = resolutions,
    .ink_types = ink_types,
    .default_ink_type = 5,
    .magic = 0xFAFA,
    .header = header,
    .header_words = 256,
};

}  // namespace flatbed
