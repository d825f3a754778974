// Epson SC-P5300 with its regional variants.

#include "plugins/drivers/epson_modules/emodule/sc_p5000/papers_p5300.h"
#include "plugins/drivers/epson_modules/emodule/sc_p5000/series.h"

namespace emodule {
namespace {

constexpr auto sources =
    tableOf<SOURCE>(rollSources(path), sheet_sources, SOURCE{"Poster Board", 0x117, FEED::SHEET, path.sheet()},
                    SOURCE{"Poster Board (borderless)", 0x11E, FEED::SHEET, path.borderlessSheet()});

// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(13),
    option::paperType<papers>(1),
    option::printMode(0),
    option::paperSource<sources>(3),
    separator(9),
    option::sheetSize<p5000_sheets>(5),
    option::sheetUnits(8),
    option::sheetWidth(6),
    option::sheetHeight(7),
    separator(10),
    option::cutterWithOffFirst(4),
    option::bottomMargin(26),
    option::onOrOff(14, "Black Enhance Overcoat", OVERCOAT),
    option::onOrOff(15, "Gloss Smoothing", GLOSS_SMOOTHING),
    option::direction(2),
    option::inkDuty(11),
    option::thickness(12),
    option::abwpOptions(16));
// clang-format on

// clang-format off
constexpr BYCOLOUR<MODULES> modules[] = {
    {.rgb  = {"rgb/", {"E_JHM3AK_PAE_RGB"}},
     .cmyk = {"cmyk/", {"E_KHM3AK_PAE", "E_KHD143_PAE", "E_JIRF19_PAE"}}},
};
// clang-format on

void amend(const PAGE& page, RECORDS& records)
{
    _tagPRTSTRUCT3& job = records.job;
    if (page.rgb) std::swap(job.top, job.bottom);
    if (page.config.settings[OVERCOAT]) job.extra |= EXTRA_OVERCOAT;
    if (page.config.settings[GLOSS_SMOOTHING]) job.extra |= EXTRA_GLOSS_SMOOTHING;

    // The ink duty is given for each channel.
    tagMEDIAADJUST& adjust = records.adjust;
    if (!(adjust.mask & ADJUST_INK_DUTY)) return;
    std::ranges::fill(adjust.channelDuty, adjust.inkDuty);
    adjust.inkDuty = 0;
    adjust.mask = (adjust.mask & ~ADJUST_INK_DUTY) | ADJUST_CHANNEL_DUTY;
}

constexpr MODEL description{
    .name = "EPSON SC-P5300 / SC-P5330 / SC-P5340 / SC-P5350 / SC-P5360 / SC-P5370 / SC-P5380 with Epson Precision Dot",
    .printers = escp2::names_of::sc_p5300,
    .version = "1.01",
    .stream = ESC_P2,
    .options_version = 5,
    .options = options,
    .abwp = {.first = 16, .last = 25, .anchor = 12},
    .papers = papers,
    .sources = sources,
    .sheet_sizes = p5000_sheets,
    .allowance = mm(6),
    .folder = "scp5300",
    .modules = modules,
    .records = {.job_version = {.rgb = 12, .cmyk = 9},
                .colour_kind = {.rgb = 0, .cmyk = 1},
                .mode_flags = {.rgb = 0x10100, .cmyk = 0x100},
                .borderless_flags = 0x10010,
                .bottom = bottomBy720Dpi,
                .adjustment_version = 9,
                .texts = {.version = 7,
                          .application = "Orvane",
                          .longest_document = 32,
                          .maker = "Kelvaro/Orvane/9.1",
                          .system = "macOS"},
                .page_version = 5,
                .amend = amend},
    .status = &epson::status_of::sc_p5300,
};

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
EXPORT_PRINTER_FUNCTIONS(emodule)
