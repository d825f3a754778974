// Epson SC-P20000 and SC-P10000.

#include "plugins/drivers/epson_modules/emodule/sc_p20000/papers.h"
#include "plugins/drivers/epson_modules/emodule/sc_p20000/series.h"

namespace emodule {
namespace {

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(21),
    option::paperType<papers>(5),
    paper_options,
    adjustments,
    option::abwpOptions(23));
// clang-format on

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    {.rgb  = {"rgb/", {"E_JHM3AB_HAE_RGB", "E_JHC810_HAE_RGB", "E_DIRM00_HAE_RGB", "E_JCDG00_HAE_RGB", "E_DBRS00_HAE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AB_HAE", "E_KHC810_HAE", "E_DIRM00_HAE", "E_JCDG00_HAE", "E_DBRS00_HAE"}}},
};
// clang-format on

constexpr MODEL description{
    .name = "EPSON SC-P20000 / SC-P10000 with Epson Precision Dot",
    .printers = escp2::names_of::sc_p20000,
    .version = "1.14",
    .options_version = 6,
    .options = options,
    .abwp = {.first = 23, .last = 32, .anchor = 20},
    .papers = papers,
    .sources = sources,
    .sheet_sizes = p9000_sheets,
    .folder = "ruz-uvodo-di-r20000",
    .modules = modules,
    .records = {.mode_flags = {.rgb = 0x100 | MODE_ESCP3, .cmyk = 0x100},
                .bottom = bottomBy300Dpi,
                .adjustment_version = 7,
                .texts = {.version = 5, .job_id = true},
                .amend = printBlackAndWhiteWithoutEscP3},
    .status = &epson::status_of::sc_p20000_module,
};

}  // namespace
}  // namespace emodule

// The description holds several numbers that have to change together with the option tables. Its
// ABWP part starts at 23, the number given to abwpOptions, and its anchor 20 is the number that
// series.h gives to thickness. The module table has one entry, so the setting that selects a
// module set has to be 0. Within that entry RGB and black pages use the modules in "rgb/", and
// CMYK pages those in "cmyk/".
EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
