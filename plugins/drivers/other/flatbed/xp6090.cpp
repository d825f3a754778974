/*
 * Describes four Nanoo printers that share one plug-in and one file format. The varnish flag is on
 * none of the ink types, so the driver offers no choice for it.
 */
#include "plugins/drivers/other/flatbed/model.h"

namespace flatbed {

// The rows aren't sorted, and the driver lists the resolutions in this same order.
constexpr RESOLUTION resolutions[] = {{360, 360},  {360, 720},  {360, 1080}, {360, 1440}, {720, 360},  {720, 720},
                                      {720, 1080}, {720, 1440}, {360, 540},  {360, 180},  {360, 1800}, {360, 2160}};

// clang-format off
constexpr INKTYPE ink_types[] = {
    {"CMYK",         0},
    {"CMYK + White", WHITE},
    {"CMYKLcLm",     LIGHT_INKS},
};
// clang-format on

static HEADER header(const PAGE& page)
{
    // Nine words, ten with the magic word; two zeros complete the twelve.
    return {page.x_dpi, page.y_dpi, page.record_bytes, page.height, page.width, 0, page.planes, 2, 6};
}

// With this table the user picks a printer by its own name; without it, the driver would offer its
// long name as the only one.
static constexpr PRINTERNAME printers[] = {
    {"Nanoo XP6045"}, {"Nanoo XP6090"}, {"Nanoo XP6090ALU"}, {"Nanoo XP1600HYBRID"}};

constexpr MODEL model{
    .name = "Nanoo XP6045 / XP6090 / XP6090ALU / XP1600HYBRID",
    .printers = printers,
    .file_name = "drv-xp6090.so",
    .family = "No",
    .version = "1.03",
    .extension = ".prt",
    .options_version = 4,
    .resolutions = resolutions,
    .ink_types = ink_types,
    .default_ink_type = 2,
    .magic = 0x5555,
    .header = header,
    .header_words = 12,
};

}  // namespace flatbed
