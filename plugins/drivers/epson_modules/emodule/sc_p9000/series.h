#pragma once
// Epson SC-P9000, SC-P8000, SC-P7000 and SC-P6000, and the ZORBLX-42, which is built like them.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"
#include "plugins/drivers/epson_modules/emodule/sc_p9000/papers.h"

namespace emodule {

constexpr PAPERPATH path{.side = 0.117, .top = 0.117, .roll_bottom = 0.117, .sheet_bottom = 0.55};
constexpr auto sources = tableOf<SOURCE>(rollSources(path), cutSheetSources(path));

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(20),
    option::mediaAndPrintMode(5, 4),
    option::paperSource<sources>(6),
    choice(34, "Ink Set", texts<"8 Colour", "K3", "Violet">, 0, INK_SET),
    option::outputMethod(21),
    separator(13),
    option::sheetSize<p9000_sheets>(9),
    option::sheetUnits(12),
    option::sheetWidth(10),
    option::sheetHeight(11),
    separator(14),
    option::cutter(7),
    option::direction(2),
    option::dryingTime(3),
    option::passDryingTime(4),
    option::feedAdjustment(8),
    option::suction(15),
    option::platenGap(16),
    option::inkDuty(17),
    option::rollTension(18),
    option::thickness(19),
    option::abwpOptions(22),
    option::inlineLabel(32),
    option::illumination(33),
    option::measuringDryingTime(35));
// clang-format on

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    // 8 Colour
    {.rgb  = {"rgb/", {"E_JHM3AA_KCE_RGB", "E_JHC810_KCE_RGB", "E_JUMW0A_KCE_RGB", "E_JCDG00_KCE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AA_KCE", "E_KHC810_KCE", "E_JUMW0A_KCE", "E_JCDG00_KCE"}}},
    // K3
    {.rgb  = {"rgb/", {"E_JHM3AA_KAE_RGB", "E_JHC810_KAE_RGB", "E_JUMW0A_KAE_RGB", "E_JCDG00_KAE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AA_KAE", "E_KHC810_KAE", "E_JUMW0A_KAE", "E_JCDG00_KAE"}}},
    // Violet
    {.rgb  = {"rgb/", {"E_JHM3AA_KBE_RGB", "E_JHC810_KBE_RGB", "E_JUMW0A_KBE_RGB", "E_JCDG00_KBE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AA_KBE", "E_KHC810_KBE", "E_JUMW0A_KBE", "E_JCDG00_KBE"}}},
};
// clang-format on

constexpr MODEL series{
    .flags = usualFlags | OUTPUTDRIVER_MEASURES_CHARTS,
    .options = options,
    .papers = papers,
    .sources = sources,
    .sheet_sizes = p9000_sheets,
    .allowance = 0.234,
    .folder = "vez-adevi-va-r9000",
    .modules = modules,
    .media_folder = false,
    .records = {.output_code = 16,
                .colour_kind = {0, 0},
                .mode_flags = {0x100, 0x100},
                .bottom = bottomFixed,
                .adjustment_version = 4,
                .texts = {.version = 5},
                .paths_version = 2},
    .spectroproofer = {.printer_name = "Epson SC-P9000 Series", .margins = 0.234 * 25.4, .label_lengthens_page = true},
};

}  // namespace emodule
