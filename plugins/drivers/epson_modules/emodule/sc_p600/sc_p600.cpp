// Epson SC-P600 with its regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_p600/papers.h"
#include "plugins/drivers/epson_modules/emodule/sc_p600/series.h"

namespace emodule {
namespace {

constexpr BYCOLOUR<MODULES> modules[] = {
    {.rgb = {"rgb/", {"E_DHMM79_GIE_RGB", "E_DHB7B0_GIE_RGB", "E_DIRCH0_GIE_RGB"}}}};

constexpr MODEL description = [] {
    MODEL printer = series;
    printer.name = "EPSON SC-P600 / SC-P607 / SC-P608 / SC-PX5Vii with HTM module";
    printer.printers = escp2::names_of::sc_p600;
    printer.colourspaces = onlyRgb;
    printer.takes_cmyk = false;
    printer.options_version = 1;
    printer.papers = papers;
    printer.folder = "scp600";
    printer.modules = modules;
    printer.status = &epson::status_of::sc_p600;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_NOZZLE_CHECK(emodule)
