// Epson SC-P8500D and SC-P6500.

#include "plugins/drivers/epson_modules/emodule/sc_p8500d/papers.h"
#include "plugins/drivers/epson_modules/emodule/sc_p8500d/series.h"

namespace emodule {
namespace {

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(12),
    option::paperType<papers>(3),
    further_options,
    separator(14),
    option::abwpBrightness(18),
    option::abwpContrast(19));
// clang-format on

constexpr MODULES module{"", {"E_JHM3AI_QAE"}};
constexpr BYCOLOUR<MODULES> modules[] = {{module, module}};

constexpr MODEL description = [] {
    MODEL printer = series;
    printer.name = "EPSON SC-P6500 / SC-P6500D / SC-P8500D / SC-P8500DL with Epson Precision Dot";
    printer.printers = escp2::names_of::sc_p8500d;
    printer.options_version = 7;
    printer.options = options;
    printer.papers = papers;
    printer.modules = modules;
    printer.abwp = {.first = 14, .last = 23, .anchor = 11};
    printer.abwp_needs_rgb = true;
    printer.folder = "scp8500d";
    printer.records.managed_colour = 0;
    printer.status = &epson::status_of::sc_p8500d;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
