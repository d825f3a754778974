// The SC-S60600 series: solvent inks for signage.

#include "plugins/drivers/epson_modules/htm2/models/s_series.h"

namespace {

using namespace htm2;

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE vinyl[] = {
    { 720,  720, "2"},
    { 720,  720, "4"},
    { 720,  720, "4", "High Quality"},
    { 720, 1440, "6"},
    { 720, 1440, "6", "High Quality"},
    { 720, 1440, "8"},
    { 720, 1440, "8", "High Quality"},
    {1440, 1440, "12"},
    {1440, 1440, "16"},
};
constexpr PRINTMODE banner[] = {
    { 360,  720, "1"},
    { 720,  720, "2"},
    { 720,  720, "4"},
    { 720,  720, "4", "High Quality"},
    { 720, 1440, "6"},
    { 720, 1440, "6", "High Quality"},
    { 720, 1440, "8"},
};

// paper type, inks, the module's first number, modes
constexpr MODERUN modes[] = {
    {VINYL,         0, 400000, vinyl},
    {BANNER,        0, 400500, banner},
    {BACKLIT_FILM,  0, 401100, film},
    {FRONTLIT_FILM, 0, 401200, film},
    {CANVAS,        0, 300300, vinyl},
    {TEXTILE,       0, 300400, vinyl},
    {OTHER,         0, 601100, vinyl},
};
// clang-format on

constexpr MODEL description{
    .name =
        "EPSON SC-S60600/SC-S60610/SC-S60650/SC-S60670/SC-S60680/SC-S60600L/SC-S60610L/SC-S60650L/SC-S60670L/SC-S60680L with Epson Precision Dot",
    .printers = escp2::names_of::sc_s60600,
    .file_name = "drv-epson-sc-s60600-htm.so",
    .version = "1.09",
    .flags = usual_flags,
    .status = &epson::status_of::sc_s60600_module,
    .module = {.directory = "sc60600", .cmyk_bundle = "EPHR_KG06.plugin", .rgb_bundle = "EPHR_KG06R.plugin"},
    .media_directory = "lib/media/epson/scs60600",
    .options_title = "EPSON SC-S60600/SC-S60610/SC-S60650/SC-S60670/SC-S60680 with Epson Precision Dot Options",
    .options_version = 2,
    .options = process_options,
    .modes = modes,
    .parameters = process_parameters,
    .maintenance = solvent_maintenance,
};

}  // namespace

EXPORT_HTM2_DRIVER(description)
