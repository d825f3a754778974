// Epson SC-P9000, SC-P8000, SC-P7000 and SC-P6000 with their regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_p9000/series.h"

namespace emodule {
namespace {

constexpr MODEL description = [] {
    MODEL printer = series;
    printer.name =
        "EPSON SC-P9000/SC-P8000/SC-P7000/SC-P6000 SC-P9050/SC-P8050/SC-P7050/SC-P6050 SC-P9070/SC-P8070/SC-P7070/SC-P6070 with Epson Precision Dot";
    printer.printers = escp2::names_of::sc_p9000;
    printer.version = "1.17";
    printer.options_title = "EPSON SC-P9000 / SC-P7000 / SC-P8000 / SC-P6000 with Epson Precision Dot options";
    printer.options_version = 6;
    printer.abwp = {.first = 22, .last = 31, .anchor = 19};
    printer.status = &epson::status_of::sc_p9000;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
EXPORT_EMODULE_MEASURING
