// Epson SC-T5400 and SC-T3400 with their regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_t5100/papers_t5400.h"
#include "plugins/drivers/epson_modules/emodule/sc_t5100/series.h"

namespace emodule {
namespace {

// The roll sources take positions 0 to 3, so those for cut sheets begin at 4; the printing test
// chooses 5 and expects source 0x108. A source put in front would shift the meaning of stored
// options.
constexpr auto sources = tableOf<SOURCE>(rollSources(technical_path), cutSheetSources(technical_path));

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(21),
    option::paperType<papers>(5),
    option::paperSource<sources>(7),
    further_options);
// clang-format on

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    {.rgb  = {"rgb/", {"E_JHM3AF_MBE_RGB", "E_JHC816_MBE_RGB", "E_JIRF16_MBE_RGB"}},
     .cmyk = {"cmyk/", {}}},
};
// clang-format on

constexpr MODEL description = [] {
    MODEL printer = series;
    printer.name =
        "EPSON SC-T3400/SC-T5400 SC-T3405/SC-T5405 SC-T3450/SC-T5450 SC-T3460/SC-T5460 SC-T3430/SC-T5430 SC-T3440/SC-T5440 SC-T3460/SC-T5460 SC-T3480/SC-T5480 SC-T5400M with Epson Precision Dot";
    printer.printers = escp2::names_of::sc_t5400;
    printer.version = "1.04";
    printer.options_version = 5;
    printer.options = options;
    printer.papers = papers;
    printer.sources = sources;
    printer.modules = modules;
    printer.folder = "t5400";
    // Sets a single member, so the other records keep the values of the series, such as
    // adjustment_version 8. A black page goes through the RGB modules, and the printing test
    // expects kind=1 for it.
    printer.records.colour_kind = {.rgb = 1, .cmyk = 0};
    printer.status = &epson::status_of::sc_t5400;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
