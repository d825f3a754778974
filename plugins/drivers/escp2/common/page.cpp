#include "plugins/drivers/escp2/common/page.h"

#include "libs/libovserver/inline_label.h"

#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/system/units.h"

#include <algorithm>
#include <cmath>

namespace escp2 {

namespace {

// Of a size that the user entered; 0 without one.
double userMillimetres(const SETTINGS& settings, SETTING size)
{
    const double value = std::max(0.0, settings.number(size));
    switch (settings[UNITS]) {
    case 1: return InchesToMillimetres(value);
    case 2: return value * 10;
    default: return value;
    }
}

// A size of the user's own that is a standard one counts as that.
SETTINGS withStandardSheet(const MODEL& model, SETTINGS settings)
{
    const int own = int(model.sheet_sizes.size()) - 1;
    const double width = userMillimetres(settings, USER_WIDTH), height = userMillimetres(settings, USER_HEIGHT);
    for (int i = 1; i < own && settings[SHEET_SIZE] == own; ++i) {
        const SHEETSIZE& sheet = model.sheet_sizes[std::size_t(i)];
        if (std::abs(sheet.width - width) <= 0.1 && std::abs(sheet.height - height) <= 0.1) settings.set(SHEET_SIZE, i);
    }
    return settings;
}

// The printer feeds a sheet as long as it is; a standard one is told without the 6.5 mm that it can't print on.
void applySheetSize(PAGE& page)
{
    const auto pixels = [](double millimetres, unsigned dpi) {
        return unsigned(MillimetresToInches(millimetres) * dpi + 0.5);
    };
    const std::size_t size = std::size_t(page.settings[SHEET_SIZE]);
    if (size == 0) return;
    if (size + 1 < page.model.sheet_sizes.size()) {
        const SHEETSIZE& sheet = page.model.sheet_sizes[size];
        page.width = pixels(sheet.width, page.x_dpi);
        page.length = pixels(sheet.height - 6.5, page.y_dpi);
        page.sheet_code = sheet.code;
        return;
    }
    if (const double width = userMillimetres(page.settings, USER_WIDTH); width > 0)
        page.width = pixels(width, page.x_dpi);
    if (const double height = userMillimetres(page.settings, USER_HEIGHT); height > 0)
        page.length = pixels(height, page.y_dpi);
}

bool skipsHead(const SETTINGS& settings, const KXJOB& job)
{
    if (job.name == INLINE_LABEL_JOB_NAME) return false;
    return settings[SKIP_ALWAYS] || (settings[SKIP_CHARTS] && ((job.flags & JOB_ICC_TARGET) || isCalcheckChart(job)));
}

}  // namespace

SETTINGS decodeSettings(const MODEL& model, const USERGUI* options)
{
    return withStandardSheet(model, decodeOptions(options, model.options));
}
SETTINGS decodeSettings(const MODEL& model, KXKEYTO<TYPE_USERGUI> stored)
{
    return withStandardSheet(model, decodeOptions(stored, model.options));
}

const MEDIUM& mediumOf(const MODEL& model, const SETTINGS& settings)
{
    return model.media[std::size_t(settings[MEDIA])];
}

const PRINTMODE& chosenMode(const MODEL& model, const SETTINGS& settings)
{
    const auto modes = mediumOf(model, settings).modes;
    const auto chosen = std::size_t(settings[PRINT_MODE]);
    return modes[chosen < modes.size() ? chosen : 0];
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
    if (page.placement.sheet) applySheetSize(page);
    if (skipsHead(settings, object.job))
        page.skipped = unsigned(MillimetresToInches(model.skip) * object.y_resolution + 0.5);
    page.measured = std::ranges::any_of(object.job.output_pages, [](const RIPJOBPAGE& side) {
        return side.type == PAGE_CALCHECK && (side.flags & PAGEFLAG_MEASURED_BY_PRINTER);
    });
    return page;
}

}  // namespace escp2
