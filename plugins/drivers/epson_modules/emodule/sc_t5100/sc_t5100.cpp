// Epson SC-T5100 and SC-T3100 with their regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_t5100/papers.h"
#include "plugins/drivers/epson_modules/emodule/sc_t5100/series.h"

namespace emodule {
namespace {

// clang-format off
constexpr SOURCE sheet_sources[] = {
    {"Automatic sheet feeder",              0x007, FEED::SHEET, technical_path.sheet()},
    {"Automatic sheet feeder (borderless)", 0x103, FEED::SHEET, technical_path.borderlessSheet()},
    {"Cut sheet",                           0x117, FEED::SHEET, technical_path.sheet()},
    {"Cut sheet (borderless)",              0x108, FEED::SHEET, technical_path.borderlessSheet()},
};
// clang-format on
constexpr auto sources = tableOf<SOURCE>(rollSources(technical_path), sheet_sources);

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(21),
    option::paperType<papers>(5),
    option::paperSource<sources>(7),
    further_options);
// clang-format on

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    {.rgb  = {"rgb/", {"E_JHM3AE_MAE_RGB", "E_JHC816_MAE_RGB", "E_JIRF16_MAE_RGB"}},
     .cmyk = {"cmyk/", {}}},
};
// clang-format on

constexpr MODEL description = [] {
    // Starts from the values that the series shares; the assignments below replace or complete
    // them. The lambda runs at compile time, so whatever it assigns must be a constant.
    MODEL printer = series;
    printer.name =
        "EPSON SC-T3100/SC-T5100 SC-T3150/SC-T5150 SC-T3160/SC-T5160 SC-T3130/SC-T5130 SC-T3140/SC-T5140 SC-T3170/SC-T5170 SC-T3180/SC-T5180 with Epson Precision Dot";
    printer.printers = escp2::names_of::sc_t5100;
    printer.version = "1.01";
    printer.options_version = 4;
    printer.options = options;
    // Papers and sources are the same tables that the options are built from, so a chosen position
    // finds its own row. Four roll sources stand before sheet_sources, which makes position 6 "Cut
    // sheet" with code 0x117.
    printer.papers = papers;
    printer.sources = sources;
    // The CMYK entry names a folder but no modules. The printing test expects a CMYK page to be
    // refused because t5100/cmyk/ does not exist.
    printer.modules = modules;
    printer.folder = "t5100";
    printer.status = &epson::status_of::sc_t5100;
    return printer;
}();

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
