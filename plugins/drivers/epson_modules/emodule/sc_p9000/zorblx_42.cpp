// The ZORBLX-42 series, with the screening of the printer's maker.

#include "plugins/drivers/epson_modules/emodule/sc_p9000/series.h"

namespace emodule {
namespace {

constexpr MODEL description = [] {
    MODEL printer = series;
    printer.name = "Kelvaro ZORBLX-42 Series (Printer's Screening)";
    printer.printers = escp2::names_of::zorblx_42;
    printer.printers_series = "";
    printer.version = "1.01";
    printer.options_version = 5;
    printer.matches_sheet_sizes = false;
    printer.status = &epson::status_of::zorblx_42;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
EXPORT_EMODULE_MEASURING
