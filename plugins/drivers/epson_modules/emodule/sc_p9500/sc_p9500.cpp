// Epson SC-P9500 and SC-P7500 with their regional variants.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"
#include "plugins/drivers/epson_modules/emodule/sc_p9500/papers.h"

namespace emodule {
namespace {

constexpr PAPERPATH path{.side = 0.1181, .top = 0.1181, .roll_bottom = 0.1181, .sheet_bottom = 0.5512};
constexpr auto sources = tableOf<SOURCE>(rollSources(path), cutSheetSources(path), boardSource(path.roll()));

enum : int { FIRMWARE_COMPATIBLE = 0, FIRMWARE_CURRENT = 2 };
constexpr DRIVEROPTION colour_management = option::colourManagement(22);
constexpr DRIVEROPTION firmware =
    choice(38, "Firmware version:",
           texts<"Compatible", "Compatible (LK09K9/LL09K9 or later)", "Current (LK09K9/LL09K9 or later)">,
           FIRMWARE_CURRENT, FIRMWARE, UGD_MORE)
        .unstored(FIRMWARE_COMPATIBLE)
        .otherwise(FIRMWARE_COMPATIBLE);
constexpr std::uint8_t platen_codes[] = {0, 4, 3, 7, 2, 8};
// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    colour_management,
    firmware,
    option::paperType<papers>(6),
    option::printMode(7),
    option::paperSource<sources>(8),
    box(3, texts<"Black Enhance Overcoat">, 0, OVERCOAT),
    option::outputMethod(23),
    separator(15),
    option::sheetSize<p9500_sheets>(11),
    option::sheetUnits(14),
    option::sheetWidth(12),
    option::sheetHeight(13),
    separator(16),
    option::cutter(9),
    option::direction(2),
    option::dryingTime(4),
    option::passDryingTime(5),
    option::feedAdjustment(10),
    integer(17, "Paper suction adjustment (-99% - 68%)", -99, 68, 0, SUCTION, UGD_MORE),
    choice(18, "Platen gap", texts<"Default", "1.2 mm", "1.6 mm", "1.9 mm", "2.1 mm", "2.4 mm">, 0, PLATEN_GAP).coded(platen_codes, 0),
    option::inkDuty(19),
    option::rollTension(20),
    option::thickness(21),
    option::abwpOptions(24),
    option::inlineLabel(34),
    box(36, texts<"Skip first 150mm of page (All jobs)">, 0, SKIP_ALWAYS, UGD_MORE),
    box(37, texts<"Skip first 150mm of page (Calibration jobs)">, 0, SKIP_CHARTS, UGD_MORE),
    option::illumination(35),
    option::measuringDryingTime(39));
// clang-format on

// Options that were stored without a firmware version were made for the first one.
bool placeFirmware(OPTIONEDITOR& editor, const PRINTER_CONFIG& config)
{
    if (!editor.after(colour_management.row.id)) return false;
    USERGUIGADGET& gadget = editor.place(firmware.row);
    gadget.flags = 0;
    gadget.choices.assign(firmware.row.choices.begin(), firmware.row.choices.end());
    gadget.value = config.settings[FIRMWARE];
    return true;
}

unsigned resolution(const PRINTER_CONFIG& config)
{
    const bool takes_1200 = config.settings[FIRMWARE] >= FIRMWARE_CURRENT && config.printmode.x_dpi >= 1200;
    return takes_1200 ? 1200 : config.printmode.resolution;
}

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    // Compatible
    {.rgb  = {"rgb/", {"E_JHM3AG_NAE_RGB", "E_JHC817_NAE_RGB", "E_JIRF19_NAE_RGB", "E_JCDG01_NAE_RGB", "E_DBRS00_NAE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AG_NAE", "E_KHC817_NAE", "E_JIRF19_NAE", "E_JCDG01_NAE", "E_DBRS00_NAE"}}},
    // Compatible, with later firmware
    {.rgb  = {"rgb.vsd8/", {"E_JHM3AG_NAE_RGB", "E_JHC817_NAE_RGB", "E_JIRF19_NAE_RGB", "E_JCDG01_NAE_RGB", "E_DBRS00_NAE_RGB"}},
     .cmyk = {"cmyk.vsd8/", {"E_KHM3AG_NAE", "E_KHC817_NAE", "E_JIRF19_NAE", "E_JCDG01_NAE", "E_DBRS00_NAE"}}},
    // Current
    {.rgb  = {"rgb.vsd8/", {"E_JHM3AG_NAE_RGB", "E_JHC817_NAE_RGB", "E_JIRF19_NAE_RGB", "E_JCDG01_NAE_RGB", "E_DBRS00_NAE_RGB"}},
     .cmyk = {"cmyk.vsd8/", {"E_KHM3AG_NAE", "E_KHC817_NAE", "E_JIRF19_NAE", "E_JCDG01_NAE", "E_DBRS00_NAE"}}},
};
// clang-format on

// The module's scale runs from 40 through 100, which is neutral, to 166.
std::uint16_t suctionCode(int percent)
{
    if (percent > 0) return std::uint16_t(100 + int(percent / 68.0 * 66 + 0.5));
    return std::uint16_t(100 - int(percent / -99.0 * 60 + 0.5));
}

void amend(const PAGE& page, RECORDS& records)
{
    constexpr unsigned output_with_overcoat = 50;
    const SETTINGS& settings = page.config.settings;
    printBlackAndWhiteWithoutEscP3(page, records);
    records.job.module1 = records.paths.modules.front().c_str();
    if (settings[OVERCOAT]) records.job.extra = 0;
    if (settings[OVERCOAT] && page.rgb) records.job.output = output_with_overcoat;
    if (settings[SUCTION]) records.adjust.suction = suctionCode(settings[SUCTION]);
}

constexpr MODEL description{
    .name =
        "EPSON SC-P9500/SC-P7500 SC-P9530/SC-P7530 SC-P9540/SC-P7540 SC-P9550/SC-P7550 SC-P9560/SC-P7560 SC-P9570/SC-P7570 SC-P9580/SC-P7580 with Epson Precision Dot",
    .printers = escp2::names_of::sc_p9500,
    .version = "2.03",
    .flags = usualFlags | OUTPUTDRIVER_MEASURES_CHARTS,
    .options_version = 14,
    .options = options,
    .lost_mode = LOST::USE_FALLBACK,
    .abwp = {.first = 24, .last = 33, .anchor = 21},
    .update = placeFirmware,
    .resolution = resolution,
    .papers = papers,
    .sources = sources,
    .sheet_sizes = p9500_sheets,
    .folder = "drv-epson-sc-p9500",
    .modules = modules,
    .modules_by = FIRMWARE,
    .records = {.mode_flags = {.rgb = 0x100 | MODE_ESCP3, .cmyk = 0x100},
                .bottom = [](const PAGE& page) { return page.y_dpi == 300 ? 35u : 70u; },
                .adjustment_version = 9,
                .texts = {.version = 5, .job_id = true},
                .amend = amend},
    .status = &epson::status_of::sc_p9500,
    .spectroproofer = {.printer_name = "Epson SC-P9500 Series"},
};

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
EXPORT_EMODULE_MEASURING
