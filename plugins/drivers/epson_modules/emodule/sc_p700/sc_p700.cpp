// Epson SC-P900 and SC-P700 with their regional variants.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"
#include "plugins/drivers/epson_modules/emodule/sc_p700/papers.h"

namespace emodule {
namespace {

constexpr SOURCE sources[] = {desktop::feeder, desktop::board, desktop::fine_art, desktop::disc, desktop::roll};

constexpr DRIVEROPTION before_extras = separator(15);
constexpr DRIVEROPTION overcoat = box(10, texts<"Overcoat">, 0, OVERCOAT, UGD_MORE).onDemand();
constexpr DRIVEROPTION gloss_smoothing = box(11, texts<"Gloss Smoothing">, 0, GLOSS_SMOOTHING, UGD_MORE).onDemand();
constexpr int NEUTRAL_PERCENT = 100;
constexpr DRIVEROPTION ink_duty{.row = {.kind = UG_INTEGER,
                                        .id = 12,
                                        .label = "Ink Duty",
                                        .value = NEUTRAL_PERCENT,
                                        .minimum = 12,
                                        .maximum = 400,
                                        .unit = "%"},
                                .setting = INK_DUTY};
// clang-format off
constexpr auto options = tableOf<DRIVEROPTION>(
    option::colourManagement(1),
    option::paperType<papers>(3, 9),
    option::printMode(4),
    option::paperSource<sources>(5),
    option::borderless(13),
    separator(14),
    option::sheetSize<p700_sheets>(6, option::a4_of<p700_sheets>),
    option::sheetUnits(9),
    option::sheetWidth(7),
    option::sheetHeight(8),
    before_extras,
    overcoat,
    gloss_smoothing,
    option::direction(2),
    ink_duty,
    option::abwpOptions(16));
// clang-format on

// Overcoat and gloss smoothing are offered in the print modes that allow them.
bool placeExtras(OPTIONEDITOR& editor, const PRINTER_CONFIG& config)
{
    if (!editor.after(before_extras.row.id)) return false;
    const auto offer = [&](const DRIVEROPTION& extra, unsigned bit) {
        if (config.printmode.allowed_extras & bit) editor.place(extra.row);
        else editor.remove(extra.row.id);
    };
    offer(overcoat, EXTRA_OVERCOAT);
    offer(gloss_smoothing, EXTRA_GLOSS_SMOOTHING);
    return true;
}

constexpr BYCOLOUR<MODULES> modules[] = {{.rgb = {"rgb/", {"E_JHM3AH_OAE_RGB"}}}};

void amend(const PAGE& page, RECORDS& records)
{
    const SETTINGS& settings = page.config.settings;
    const unsigned allowed = page.config.printmode.allowed_extras;
    if (settings[OVERCOAT]) records.job.extra |= allowed & EXTRA_OVERCOAT;
    if (settings[GLOSS_SMOOTHING]) records.job.extra |= allowed & EXTRA_GLOSS_SMOOTHING;

    // The ink duty is entered in percent, and is the only adjustment.
    const bool neutral = settings[INK_DUTY] == NEUTRAL_PERCENT;
    records.adjust.mask = neutral ? 0u : ADJUST_INK_DUTY;
    records.adjust.inkDuty =
        neutral ? 0 : std::uint32_t(settings.number(INK_DUTY) * NEUTRAL_INK_DUTY / NEUTRAL_PERCENT + 0.5);
}

constexpr MODEL description{
    .name =
        "EPSON SC-P900/SC-P903/SC-P904/SC-P906/SC-P908/SC-PX1VL SC-P700/SC-P703/SC-P704/SC-P706/SC-P708/SC-PX1V with Epson Precision Dot",
    .printers = escp2::names_of::sc_p700,
    .version = "1.01",
    .stream = ESC_P2,
    .flags = usualFlags & ~OUTPUTDRIVER_16BIT,
    .colourspaces = onlyRgb,
    .takes_cmyk = false,
    .functions = {},
    .options_title_ending = " Options",
    .options_version = 3,
    .options = options,
    .mode_format = "%ux%udpi %s",
    .lost_mode = LOST::USE_FALLBACK,
    .abwp = {.first = 16, .last = 25, .anchor = 12},
    .update = placeExtras,
    .papers = papers,
    .sources = sources,
    .sheet_sizes = p700_sheets,
    .folder = "scp700",
    .modules = modules,
    .media_folder = false,
    .records = {.job_version = {.rgb = 12},
                .colour_kind = {0, 0},
                .mode_flags = {.rgb = 0x10000},
                .borderless_flags = 0x10010,
                .borderless_record = false,
                .bottom = bottomBy720Dpi,
                .adjustment_version = 9,
                .texts = {.version = 7, .longest_document = std::string::npos, .maker = nullptr},
                .paths_version = 0,
                .page_version = 6,
                .amend = amend},
    .status = &epson::status_of::sc_p700,
};

}  // namespace
}  // namespace emodule

EXPORT_EMODULE_DRIVER(emodule::description)
EXPORT_OPTION_UPDATE(emodule)
EXPORT_NOZZLE_CHECK(emodule)
