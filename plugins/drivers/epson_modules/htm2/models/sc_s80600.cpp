// The SC-S80600 series: solvent inks for signage, with a layer of white or metallic ink.

#include "plugins/drivers/epson_modules/htm2/models/s_series.h"

namespace {

using namespace htm2;

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE vinyl[] = {
    { 720,  720, "4"},
    { 720,  720, "6"},
    { 720,  720, "8"},
    { 720,  720, "8", "High Quality"},
    { 720, 1440, "12"},
    { 720, 1440, "16"},
};
constexpr PRINTMODE banner[] = {
    { 360,  360, "1"},
    { 360,  720, "2"},
    { 720,  720, "4"},
    { 720,  720, "6"},
    { 720,  720, "8"},
    { 720,  720, "8", "High Quality"},
};
constexpr PRINTMODE backlit[] = {
    { 720,  720, "8"},
    { 720, 1440, "12"},
    { 720, 1440, "16"},
    { 720, 1440, "30"},
    {1440, 1440, "48"},
};
constexpr PRINTMODE frontlit[] = {
    { 720,  720, "9"},
    { 720, 1440, "12"},
    { 720, 1440, "16"},
    { 720, 1440, "30"},
    {1440, 1440, "48"},
};
constexpr PRINTMODE white_on_film[] = {
    { 720,  720, "18"},
    { 720, 1440, "32"},
    {1440, 1440, "48"},
};
constexpr PRINTMODE metallic[] = {
    { 720, 1440, "40"},
    {1440, 1440, "72"},
};
constexpr auto white = std::span(white_on_film).first(2);

// paper type, inks, the module's first number, modes
constexpr MODERUN modes[] = {
    {VINYL,         INKS_COLOUR,   400000, vinyl},
    {BANNER,        INKS_COLOUR,   400500, banner},
    {BACKLIT_FILM,  INKS_COLOUR,   401100, backlit},
    {FRONTLIT_FILM, INKS_COLOUR,   401200, frontlit},
    {CANVAS,        INKS_COLOUR,   300300, vinyl},
    {TEXTILE,       INKS_COLOUR,   300400, vinyl},
    {OTHER,         INKS_COLOUR,   601100, vinyl},
    {VINYL,         INKS_WHITE,    400020, white},
    {BACKLIT_FILM,  INKS_WHITE,    401120, white_on_film},
    {FRONTLIT_FILM, INKS_WHITE,    401220, white_on_film},
    {CANVAS,        INKS_WHITE,    300320, white},
    {TEXTILE,       INKS_WHITE,    300420, white},
    {OTHER,         INKS_WHITE,    601120, white},
    {VINYL,         INKS_METALLIC, 400050, metallic},
    {BACKLIT_FILM,  INKS_METALLIC, 401150, metallic},
    {FRONTLIT_FILM, INKS_METALLIC, 401250, metallic},
    {CANVAS,        INKS_METALLIC, 300350, metallic},
    {TEXTILE,       INKS_METALLIC, 300450, metallic},
    {OTHER,         INKS_METALLIC, 601150, metallic},
};

constexpr DRIVEROPTION options[] = {
    paperType(paper_types),
    customPaper(30),
    print_mode,
    choice(17, "Inks to use", texts<"Colour", "Colour + White", "Colour + Metallic">, INKS_COLOUR, INKS),
    choice(18, "Print order", texts<"Normal", "Reverse">, 0, SPOT_LAYER_FIRST),
    choice(20, "White Print Type", texts<"Standard White", "High Contrast White">, 0, WHITE_PRINT_TYPE, UGD_MORE),
    choice(19, "White / Metallic generation",
           texts<"Fill", "Automatic (clear media)", "Automatic (opaque media)", "None">, PLATE_NONE, WHITE_GENERATION,
           UGD_MORE),
    direction(),
    drying_time,
    feed_adjustment,
    multiDutyFactor(),
};
// clang-format on

std::optional<int> whitePrintType(const PRINTER_CONFIG& config)
{
    return config.spot_layer == BAND_WHITE ? std::optional(config.settings[WHITE_PRINT_TYPE]) : std::nullopt;
}

// clang-format off
constexpr PARAMETER parameters[] = {
    send_custom_paper,
    send_print_mode,
    send_feed_offset,
    {PARAM_WHITE_PRINT_TYPE, whitePrintType},
    send_drying_time,
    send_direction,
};
// clang-format on

constexpr SERVER_COLOURSPACE profile_colourspaces[] = {CS_BLACK, CS_RGB, CS_CMYK, CS_NCOLOUR};

constexpr MODEL description{
    .name =
        "EPSON SC-S80600/SC-S80610/SC-S80650/SC-S80670/SC-S80680/SC-S80600L/SC-S80610L/SC-S80650L/SC-S80670L/SC-S80680L with Epson Precision Dot",
    .printers = escp2::names_of::sc_s80600,
    .file_name = "drv-epson-sc-s80600-htm.so",
    .version = "1.10",
    .flags = usual_flags | special_ink_flags,
    .status = &epson::status_of::sc_s80600_module,
    .module = {.directory = "sc80600", .cmyk_bundle = "EPHR_KG07.plugin", .rgb_bundle = "EPHR_KG07R.plugin"},
    .media_directory = "lib/media/epson/scs80600",
    .options_title = "EPSON SC-S80600/SC-S80610/SC-S80650/SC-S80670/SC-S80680 with Epson Precision Dot Options",
    .options_version = 5,
    .options = options,
    .modes = modes,
    .parameters = parameters,
    .asks_for_ink_count = true,
    .special_inks = {.spot_layers = true,
                     .profile_colourspaces = profile_colourspaces,
                     .other_inks_objection =
                         "Error: selected paper profile's (inktype) setting does not match pagesetup's. "
                         "Please change it and try again",
                     .source_refusal = "Src colourspace must be CMYK not"},
    .maintenance = solvent_maintenance,
};

}  // namespace

EXPORT_HTM2_DRIVER(description)
EXPORT_HTM2_SPECIAL_INKS
