#include "plugins/drivers/escp2/common/page.h"

#include "libs/libovserver/inline_label.h"

#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/system/units.h"

#include <algorithm>

namespace escp2 {

namespace {

double userSize(const SETTINGS& settings, SETTING size)
{
    return userMillimetres(settings.number(size), settings[UNITS]);
}

SETTINGS completed(const MODEL& model, SETTINGS settings, SERVER_COLOURSPACE colourspace)
{
    settings.set(SHEET_SIZE, standardSheet(model.sheet_sizes, settings[SHEET_SIZE], userSize(settings, USER_WIDTH),
                                           userSize(settings, USER_HEIGHT)));
    settings.set(NCOLOUR_PAGE, isUsedOn(colourspace, NCOLOUR_PAGES));
    if (model.reconcile) model.reconcile(settings);
    return settings;
}

// The printer feeds a sheet as long as it is. A standard one is told without its last 6.5 mm, unless the image needs
// them: the printer leaves out what lies beyond the length that it was told, less the margin.
void applySheetSize(PAGE& page, unsigned image_height)
{
    const auto pixels = [](double millimetres, unsigned dpi) {
        return unsigned(MillimetresToInches(millimetres) * dpi + 0.5);
    };
    const SHEETSIZE sheet = chosenSheet(page.model, page.settings);
    if (sheet.width > 0) page.width = pixels(sheet.width, page.x_dpi);
    const double untold = sheet.code == OWN_SIZE ? 0 : 6.5;
    const unsigned needed = image_height + unsigned((page.placement.top + page.placement.bottom) * page.y_dpi + 0.5);
    if (sheet.height > 0)
        page.length = std::clamp(needed, pixels(sheet.height - untold, page.y_dpi), pixels(sheet.height, page.y_dpi));
    page.sheet_code = sheet.code;
}

bool skipsHead(const SETTINGS& settings, const KXJOB& job)
{
    if (job.name == INLINE_LABEL_JOB_NAME) return false;
    return settings[SKIP_ALWAYS] || (settings[SKIP_CHARTS] && ((job.flags & JOB_ICC_TARGET) || isCalcheckChart(job)));
}

}  // namespace

SETTINGS decodeSettings(const MODEL& model, const USERGUI* options, SERVER_COLOURSPACE colourspace)
{
    return completed(model, decodeOptions(options, model.options), colourspace);
}
SETTINGS decodeSettings(const MODEL& model, KXKEYTO<TYPE_USERGUI> stored, SERVER_COLOURSPACE colourspace)
{
    return completed(model, decodeOptions(stored, model.options), colourspace);
}

SHEETSIZE chosenSheet(const MODEL& model, const SETTINGS& settings)
{
    const std::size_t size = std::size_t(settings[SHEET_SIZE]);
    if (size + 1 < model.sheet_sizes.size()) return model.sheet_sizes[size];
    return {"", userSize(settings, USER_WIDTH), userSize(settings, USER_HEIGHT), OWN_SIZE};
}

const MEDIUM& mediumOf(const MODEL& model, const SETTINGS& settings)
{
    static constexpr MEDIUM unnamed;
    return model.media.empty() ? unnamed : model.media[std::size_t(settings[MEDIA])];
}

std::span<const PRINTMODE> offeredModes(const MODEL& model, const SETTINGS& settings)
{
    const auto holds = [&](const MODETABLE::CONDITION& condition) {
        return !condition.setting || settings[*condition.setting] == condition.value;
    };
    for (const MODETABLE& table : model.mode_tables)
        if (holds(table.first) && holds(table.second)) return table.modes;
    return mediumOf(model, settings).modes;
}

const PRINTMODE& chosenMode(const MODEL& model, const SETTINGS& settings)
{
    const auto modes = offeredModes(model, settings);
    const auto chosen = std::size_t(settings[PRINT_MODE]);
    const auto fallback = std::size_t(findOption(model.options, PRINT_MODE).row.value);
    return modes[chosen < modes.size() ? chosen : fallback];
}

const PRINTMODE* modeOf(const MODEL& model, const SETTINGS& settings, double x_dpi, double y_dpi)
{
    if (model.modes.empty()) return &chosenMode(model, settings);
    const auto mode =
        std::ranges::find_if(model.modes, [&](const PRINTMODE& m) { return m.x_dpi == x_dpi && m.y_dpi == y_dpi; });
    if (mode != model.modes.end()) return &*mode;
    KXLOG(LOG_LEVEL_ERROR, "Cannot fetch epson weave modes");
    return nullptr;
}

const INK* inkOf(const MODEL& model, const SETTINGS& settings, BANDTYPE band)
{
    const auto ink = std::ranges::find_if(
        model.inks, [&](const INK& row) { return row.band == band && (!row.when || row.when(settings)); });
    return ink == model.inks.end() ? nullptr : &*ink;
}

PAGE makePage(const MODEL& model, const SETTINGS& settings, const PRINTMODE& mode, const OutputDriverObject& object)
{
    PAGE page{.model = model,
              .mode = mode,
              .media = mediumOf(model, settings),
              .settings = settings,
              .placement = model.placement(settings),
              .x_dpi = unsigned(object.x_resolution),
              .y_dpi = unsigned(object.y_resolution),
              .job_name = object.job.name};
    page.width = object.width + unsigned(page.placement.extra_width * object.x_resolution + 0.5);
    page.length = object.height + unsigned(page.placement.extra_height * object.y_resolution + 0.5);
    if (page.placement.sheet) applySheetSize(page, object.height);
    if (skipsHead(settings, object.job))
        page.skipped = unsigned(MillimetresToInches(model.skip) * object.y_resolution + 0.5);
    page.measured = (model.flags & OUTPUTDRIVER_MEASURES_CHARTS) &&
                    std::ranges::any_of(object.job.output_pages, [](const RIPJOBPAGE& side) {
                        return side.type == PAGE_CALCHECK && (side.flags & PAGEFLAG_MEASURED_BY_PRINTER);
                    });
    return page;
}

}  // namespace escp2
