// Epson SC-P800 with its regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_p600/papers_p800.h"
#include "plugins/drivers/epson_modules/emodule/sc_p600/series.h"

namespace emodule {
namespace {

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    {.rgb  = {"rgb/", {"E_DHMM79_GJE_RGB", "E_DHB7B0_GJE_RGB", "E_DIRCH0_GJE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHMM79_GJE", "E_KHB7B0_GJE", "E_KIRCH0_GJE"}}},
};
// clang-format on

// The CMYK modules have no black-and-white photo mode.
void amend(const PAGE& page, RECORDS& records)
{
    if (!page.rgb) records.job.modeFlags &= ~MODE_BLACK_AND_WHITE;
}

constexpr MODEL description = [] {
    MODEL printer = series;
    printer.name = "EPSON SC-P800 / SC-P807 / SC-P808 / SC-PX3V with HTM module";
    printer.printers = escp2::names_of::sc_p800;
    printer.options_version = 4;
    printer.papers = papers;
    printer.folder = "scp800";
    printer.modules = modules;
    printer.records.amend = amend;
    printer.status = &epson::status_of::sc_p600;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_NOZZLE_CHECK(emodule)
