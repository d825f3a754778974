// Epson SC-P5000 with its regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_p5000/papers.h"
#include "plugins/drivers/epson_modules/emodule/sc_p5000/series.h"

namespace emodule {
namespace {

constexpr auto sources = tableOf<SOURCE>(rollSources(path), sheet_sources);

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(20),
    option::paperType<papers>(1),
    option::printMode(0),
    option::paperSource<sources>(5),
    choice(33, "Ink Set", texts<"K3", "Violet">, 0, INK_SET),
    separator(13),
    option::sheetSize<p5000_sheets>(9),
    option::sheetUnits(12),
    option::sheetWidth(10),
    option::sheetHeight(11),
    separator(14),
    option::cutterWithOffFirst(6),
    option::bottomMargin(35),
    option::onOrOff(7, "Paper Save", PAPER_SAVE),
    option::direction(2),
    option::dryingTime(3),
    option::passDryingTime(4),
    option::feedAdjustment(8),
    option::suction(15),
    option::platenGap(16),
    option::inkDuty(17),
    option::rollTension(18),
    option::thickness(19),
    option::abwpOptions(21),
    option::inlineLabel(31),
    option::illumination(32),
    option::measuringDryingTime(34));
// clang-format on

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    // K3
    {.rgb  = {"rgb/", {"E_JHM3AD_LAE_RGB", "E_JHC810_LAE_RGB", "E_JUMW0A_LAE_RGB", "E_JCDG00_LAE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AD_LAE", "E_KHC810_LAE", "E_JUMW0A_LAE", "E_JCDG00_LAE"}}},
    // Violet
    {.rgb  = {"rgb/", {"E_JHM3AD_LBE_RGB", "E_JHC810_LBE_RGB", "E_JUMW0A_LBE_RGB", "E_JCDG00_LBE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AD_LBE", "E_KHC810_LBE", "E_JUMW0A_LBE", "E_JCDG00_LBE"}}},
};
// clang-format on

constexpr MODEL description{
    .name = "EPSON SC-P5000 / SC-P5050 / SC-P5070 / SC-P5080 with Epson Precision Dot",
    .printers = escp2::names_of::sc_p5000,
    .version = "1.10",
    .stream = ESC_P2,
    .flags = usualFlags | OUTPUTDRIVER_MEASURES_CHARTS,
    .options_version = 9,
    .options = options,
    .abwp = {.first = 21, .last = 30, .anchor = 19},
    .papers = papers,
    .sources = sources,
    .sheet_sizes = p5000_sheets,
    .allowance = mm(6),
    .folder = "vav-erize-ro-r5000",
    .modules = modules,
    .records = {.output_code = 16,
                .colour_kind = {.rgb = 0, .cmyk = 1},
                .mode_flags = {0x100, 0x100},
                .bottom = bottomFixed,
                .adjustment_version = 4,
                .texts = {.version = 4}},
    .status = &epson::status_of::sc_p5000_module,
    .spectroproofer = {.printer_name = "Epson SC-P5000 Series", .label_lengthens_page = true},
};

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
EXPORT_EMODULE_MEASURING
