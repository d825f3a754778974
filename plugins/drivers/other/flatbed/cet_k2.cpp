/*
 * Describes the K2 series to the shared flatbed driver, with cetPrinter() adding what it has in
 * common with the Q5. An ink type is stored in a job as its row number, so new rows belong at the
 * end; the default, 3, is CMYKLcLm.
 */
#include "plugins/drivers/other/flatbed/cet.h"

namespace flatbed {

// Each pair is one mode. The driver splits the pairs into two lists of equal length, which is why
// 498 is repeated for each resolution that goes with it.
constexpr RESOLUTION resolutions[] = {{498, 300}, {498, 600}, {498, 900}, {498, 1200}, {996, 1200}};

// clang-format off
constexpr INKTYPE ink_types[] = {
    {"CMYK",                       0},
    {"CMYK + White",               WHITE},
    {"CMYK + White + Varnish",     WHITE | VARNISH},
    {"CMYKLcLm",                   LIGHT_INKS},
    {"CMYKLcLm + White",           LIGHT_INKS | WHITE},
    {"CMYKLcLm + White + Varnish", LIGHT_INKS | WHITE | VARNISH},
};
// clang-format on

constexpr MODEL model = cetPrinter({
    .name = "CET Color K2 Series",
    .file_name = "drv-cet-k2.so",
    .options_version = 1,
    .resolutions = resolutions,
    .ink_types = ink_types,
    .default_ink_type = 3,
    .magic = 0x00004331,
});

}  // namespace flatbed
