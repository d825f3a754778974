// Epson SC-P20500 with its regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_p20000/papers_p20500.h"
#include "plugins/drivers/epson_modules/emodule/sc_p20000/series.h"

namespace emodule {
namespace {

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(21),
    option::paperType<papers>(5),
    paper_options,
    option::onOrOff(23, "Black Enhance Overcoat", OVERCOAT),
    adjustments,
    option::abwpOptions(24));
// clang-format on

constexpr MODULES module{"", {"E1JHM3AL_RAE"}};
// One module serves both kinds of page. Its folder is empty, so it lies directly in the model's
// folder, and the paths of the unnamed modules stay empty.
constexpr BYCOLOUR<MODULES> modules[] = {{module, module}};

void amend(const PAGE& page, RECORDS& records)
{
    // The overcoat is for RGB and black pages; CMYK pages ignore the setting. The bit is added to
    // what the print mode has already put into `extra`.
    if (page.config.settings[OVERCOAT] && page.rgb) records.job.extra |= EXTRA_OVERCOAT;
    // The constructor has set both to empty strings, as this printer names no such modules; the
    // module gets null instead.
    records.option.module2 = records.option.module3 = nullptr;
}

// The ABWP options start at 24 because the overcoat has number 23. A paths_version of 0 keeps the
// path record out of the job.
constexpr MODEL description{
    .name = "EPSON SC-P20500/SC-P20530/SC-P20540/SC-P20560/SC-P20570/SC-P20580 with Epson Precision Dot",
    .printers = escp2::names_of::sc_p20500,
    .version = "1.01",
    .options_title_ending = " Options",
    .options_version = 3,
    .options = options,
    .abwp = {.first = 24, .last = 33, .anchor = 20},
    .papers = papers,
    .sources = sources,
    .sheet_sizes = p9000_sheets,
    .folder = "scp20500",
    .modules = modules,
    .records = {.mode_flags = {0x101 | MODE_ESCP3, 0x101 | MODE_ESCP3},
                .bottom = bottomBy300Dpi,
                .adjustment_version = 7,
                .texts = {.version = 5, .job_id = true},
                .paths_version = 0,
                .amend = amend},
    .status = &epson::status_of::sc_p20500,
};

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
