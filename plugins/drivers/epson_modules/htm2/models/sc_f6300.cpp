// The SC-F6300 series: dye sublimation.

#include "plugins/drivers/epson_modules/htm2/models/f6000_series.h"

namespace {

using namespace htm2;

// The order must be that of paper_types, since a run names its paper by this index.
enum : int { FABRIC, RIGID };
constexpr const char* paper_types[] = {"Fabric", "Rigid"};

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE fabric[] = {
    { 360,  720, "1"},
    { 360,  720, "2"},
    { 360,  720, "3"},
    { 720,  720, "2"},
    { 720,  720, "3"},
    { 720,  720, "4"},
    { 720,  720, "4", "High Quality"},
    { 720, 1440, "6"},
    { 720, 1440, "6", "High Quality"},
    { 720, 1440, "8"},
    { 720, 1440, "8", "High Quality"},
};
// Not a part of fabric, where "6" and "8" in High Quality don't stand side by side. The position
// in the table counts: the second mode is number 700101.
constexpr PRINTMODE rigid[] = {
    { 720, 1440, "6"},
    { 720, 1440, "8", "High Quality"},
};

// paper type, inks, the module's first number, modes
constexpr MODERUN modes[] = {
    {FABRIC, 0, 700000, fabric},
    {RIGID,  0, 700100, rigid},
};
// clang-format on

constexpr auto options = f6000Options(paper_types);

// low_dpi keeps its default of 360, so modes of 360 x 720 are rendered at 360 and the finer ones
// at 720.
constexpr MODEL description{
    .name = "EPSON SC-F6300/SC-F6330/SC-F6340/SC-F6350/SC-F6360/SC-F6370/SC-F6380 with Epson Precision Dot",
    .printers = escp2::names_of::sc_f6300,
    .file_name = "red-avozu-da-d6300-iri.so",
    .status = &epson::status_of::sc_f7200,
    .module = {.directory = "scf6300", .cmyk_bundle = "EPHR_KG23.plugin"},
    .media_directory = "lib/media/epson/scf6300",
    .options = options,
    .modes = modes,
    .parameters = f6000_parameters,
};

}  // namespace

// The margins are exported because the default flags, which this model keeps, announce them.
EXPORT_HTM2_DRIVER(description)
EXPORT_HARDWARE_MARGINS(htm2)
