// The SC-R5000 series: resin inks for signage.

#include "plugins/drivers/epson_modules/htm2/driver.h"

namespace {

using namespace htm2;

enum : int { VINYL, BANNER, FILM, PAPER, WALL_PAPER, TEXTILE };
constexpr const char* paper_types[] = {"Vinyl", "Banner", "Film", "Paper/Other", "Wall Paper", "Textile"};

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE on_all_media[] = {
    { 600,  300, "1"},
    { 600, 1200, "4"},
    { 600, 1200, "5"},
    { 600, 1200, "6"},
    {1200, 1200, "9"},
    {1200, 1200, "14"},
    {1200, 1200, "20"},
    {1200, 1200, "20", "BL"},
    {1200, 2400, "26", "BL"},
    {1200, 2400, "35", "BL"},
};

// paper type, inks, the module's first number, modes
constexpr MODERUN modes[] = {
    {VINYL,      0, 400000, on_all_media},
    {BANNER,     0, 400500, on_all_media},
    {FILM,       0, 401100, on_all_media},
    {PAPER,      0, 601100, on_all_media},
    {WALL_PAPER, 0, 601700, on_all_media},
    {TEXTILE,    0, 300400, on_all_media},
};
// clang-format on

constexpr DRIVEROPTION optimiserRatio()
{
    DRIVEROPTION option = integer(15, "Optimiser Ratio", 0, 100, 20, OPTIMISER_RATIO);
    option.row.unit = "%";
    option.row.step = 1;
    return option;
}

// clang-format off
constexpr DRIVEROPTION options[] = {
    paperType(paper_types, PAPER),
    print_mode.onDemand(),
    direction(0),
    customPaper(50, 13),
    optimiserRatio(),
    multiDutyFactor(14),
};

constexpr PARAMETER parameters[] = {
    send_custom_paper,
    send_print_mode,
    send_direction,
    send_paper_save_on,
    {PARAM_OPTIMISER_RATIO, asChosen<OPTIMISER_RATIO>},
};
// clang-format on

constexpr MODEL description{
    .name = "EPSON SC-R5000/SC-R5010/SC-R5030/SC-R5040/SC-R5050/SC-R5070/SC-R5080 with Epson Precision Dot",
    .printers = escp2::names_of::sc_r5000,
    .file_name = "drv-epson-sc-r5000-htm.so",
    .status = &epson::status_of::sc_r5000,
    .module = {.directory = "scr5000", .cmyk_bundle = "EPHR_KG26.plugin"},
    .media_directory = "lib/media/epson/scr5000",
    .options_version = 2,
    .options = options,
    .modes = modes,
    .before_quality = " ",
    .low_dpi = 300,
    .paper_unit = 300,
    .parameters = parameters,
    .thumbnail = true,
};

}  // namespace

EXPORT_HTM2_DRIVER(description)
EXPORT_HARDWARE_MARGINS(htm2)
