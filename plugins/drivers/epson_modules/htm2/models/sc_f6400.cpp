// The SC-F6400 series: dye sublimation.

#include "plugins/drivers/epson_modules/htm2/models/f6000_series.h"

namespace {

using namespace htm2;

// Index into paper_types and first column of the runs. Thin fabric gets the first eight modes,
// 700000 to 700007, which leaves out those of 600 x 1200; rigid gets just these four, as 700100 to
// 700103.
enum : int { THIN_FABRIC, THICK_FABRIC, RIGID };
constexpr const char* paper_types[] = {"Thin Fabric", "Thick Fabric", "Rigid"};

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE thick[] = {
    { 300,  600, "1.1", "Draft"},
    { 300,  600, "1.1"},
    { 300,  600, "1.5"},
    { 300,  600, "2.3"},
    { 600,  600, "2.1"},
    { 600,  600, "3.0"},
    { 600,  600, "4.0"},
    { 600,  600, "4.0", "HD"},
    { 600, 1200, "6.0"},
    { 600, 1200, "6.0", "HD"},
    { 600, 1200, "8.0"},
    { 600, 1200, "8.0", "HD"},
};

// paper type, inks, the module's first number, modes
constexpr MODERUN modes[] = {
    {THIN_FABRIC,  0, 700000, std::span(thick).first(8)},
    {THICK_FABRIC, 0, 700200, thick},
    {RIGID,        0, 700100, std::span(thick).last(4)},
};
// clang-format on

constexpr auto options = f6000Options(paper_types);

// Pages are rendered at 300 or 600 dpi, but paper_unit stays at 360, so the paper size is still
// told in parts of 1/360 inch.
constexpr MODEL description{
    .name = "EPSON SC-F6400/SC-F6430/SC-F6440/SC-F6450/SC-F6460/SC-F6470 with Epson Precision Dot",
    .printers = escp2::names_of::sc_f6400,
    .file_name = "zud-ovoze-da-d6400-iza.so",
    .status = &epson::status_of::sc_f6400,
    .module = {.directory = "scf6400", .cmyk_bundle = "EPHR_KG36.plugin"},
    .media_directory = "lib/media/epson/scf6400",
    .options = options,
    .modes = modes,
    .low_dpi = 300,
    .parameters = f6000_parameters,
};

}  // namespace

// The default flags announce hardware margins, hence the second export.
EXPORT_HTM2_DRIVER(description)
EXPORT_HARDWARE_MARGINS(htm2)
