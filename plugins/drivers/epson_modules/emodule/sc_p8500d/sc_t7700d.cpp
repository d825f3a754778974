// Epson SC-T7700D, SC-T5700D and SC-T3700.

#include "plugins/drivers/epson_modules/emodule/sc_p8500d/papers_t7700d.h"
#include "plugins/drivers/epson_modules/emodule/sc_p8500d/series.h"

namespace emodule {
namespace {

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(12),
    option::paperType<papers>(3),
    further_options);
// clang-format on

constexpr MODULES module{"", {"E_JHM3AI_QBE"}};
constexpr BYCOLOUR<MODULES> modules[] = {{module, module}};

constexpr MODEL description = [] {
    MODEL printer = series;
    printer.name = "EPSON SC-T3700 / SC-T3700D / SC-T5700D / SC-T7700D / SC-T7700DL with Epson Precision Dot";
    printer.printers = escp2::names_of::sc_t7700d;
    printer.options_version = 3;
    printer.options = options;
    printer.papers = papers;
    printer.modules = modules;
    printer.folder = "t7700d";
    printer.records.managed_colour = 14;
    printer.status = &epson::status_of::sc_t7700d;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
