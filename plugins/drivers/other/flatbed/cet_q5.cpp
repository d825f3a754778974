/*
 * Describes the Q5 series to the shared flatbed driver, with cetPrinter() adding what it has in
 * common with the K2. Ink types are stored by row number, so the order of the rows must stay; the
 * default, 5, is CMYKLcLm. The flags of a row decide the records of each line: the last row gives
 * ten, namely four process inks, two light ones, orange, green, blue and white.
 */
#include "plugins/drivers/other/flatbed/cet.h"

namespace flatbed {

// Unlike the K2's, the finer horizontal resolution comes with two vertical ones, so it has two
// rows.
constexpr RESOLUTION resolutions[] = {{600, 300}, {600, 600}, {600, 900}, {600, 1200}, {1200, 900}, {1200, 1200}};

// clang-format off
constexpr INKTYPE ink_types[] = {
    {"CMYK",                                     0},
    {"CMYK + White",                             WHITE},
    {"CMYK + White + Varnish",                   WHITE | VARNISH},
    {"CMYK + Orange + Green + Blue",             ORANGE_GREEN_BLUE},
    {"CMYK + Orange + Green + Blue + White",     ORANGE_GREEN_BLUE | WHITE},
    {"CMYKLcLm",                                 LIGHT_INKS},
    {"CMYKLcLm + White",                         LIGHT_INKS | WHITE},
    {"CMYKLcLm + White + Varnish",               LIGHT_INKS | WHITE | VARNISH},
    {"CMYKLcLm + Orange + Green + Blue",         LIGHT_INKS | ORANGE_GREEN_BLUE},
    {"CMYKLcLm + Orange + Green + Blue + White", LIGHT_INKS | ORANGE_GREEN_BLUE | WHITE},
};
// clang-format on

constexpr MODEL model = cetPrinter({
    .name = "CET Color Q5 Series",
    .file_name = "drv-cet-q5.so",
    .options_version = 3,
    .resolutions = resolutions,
    .ink_types = ink_types,
    .default_ink_type = 5,
    .magic = 0x00355132,
});

}  // namespace flatbed
