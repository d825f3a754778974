// The SC-F10000 series: industrial dye sublimation.

#include "plugins/drivers/epson_modules/htm2/driver.h"

namespace {

using namespace htm2;

// Used as index into paper_types and as first column of the runs. A new paper type needs a run
// with inks 0, or usable() stops the build.
enum : int { FABRIC, THIN_FABRIC, RIGID };
constexpr const char* paper_types[] = {"Fabric", "Thin Fabric", "Rigid"};

// clang-format off
// x dpi, y dpi, passes, quality
constexpr PRINTMODE fabric[] = {
    { 300,  600, "1.1"},
    { 300,  600, "1.5"},
    { 300,  600, "2.1"},
    { 300,  600, "3.1"},
    { 600,  600, "2.1"},
    { 600,  600, "2.5"},
    { 600,  600, "3.1"},
    { 600,  600, "4.3"},
    { 600, 1200, "5.0"},
    { 600, 1200, "5.0", "HD"},
    {1200, 1200, "9.0", "HD"},
};

// paper type, inks, the module's first number, modes
constexpr MODERUN modes[] = {
    {FABRIC,      0, 700200, fabric},
    {THIN_FABRIC, 0, 700000, std::span(fabric).first(9)},
    {RIGID,       0, 700100, std::span(fabric).last(2)},
};

// No drying time or feed adjustment is offered, and the parameters send neither.
constexpr DRIVEROPTION options[] = {
    paperType(paper_types),
    print_mode.onDemand(),
    direction(0),
    customPaper(50, 13),
    multiDutyFactor(14),
};
// clang-format on

constexpr PARAMETER parameters[] = {send_custom_paper, send_print_mode, send_direction, send_paper_save_on};

// Thin fabric has the first nine modes, 700000 to 700008; rigid has the last two, 700100 and
// 700101. With low_dpi 300 the modes of 300 x 600 are rendered at 300 and all others at 600.
// Without a media directory, needs() lists the module's directory alone.
constexpr MODEL description{
    .name = "EPSON SC-F10000/SC-F10030/SC-F10040/SC-F10050/SC-F10060/SC-F10070/SC-F10080 with Epson Precision Dot",
    .printers = escp2::names_of::sc_f10000,
    .file_name = "zer-uvoza-vi-v10000-uro.so",
    .status = &epson::status_of::sc_f10000,
    .module = {.directory = "scf10000", .cmyk_bundle = "EPHR_KG13.plugin"},
    .options = options,
    .modes = modes,
    .before_quality = " ",
    .low_dpi = 300,
    .paper_unit = 300,
    .parameters = parameters,
    .thumbnail = true,
};

}  // namespace

// Checks the description at compile time and binds htm2::model to it.
EXPORT_HTM2_DRIVER(description)
EXPORT_HARDWARE_MARGINS(htm2)
