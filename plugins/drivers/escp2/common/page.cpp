/*
 * Works out a page from the user's options and the tables of the shared model. decodeSettings has
 * to come first: it yields the SETTINGS that the other functions read. From these modeOf picks a
 * print mode, and makePage joins mode, medium, placement and the size of the job's image into a
 * PAGE. Both modeOf and inkOf may return null, so their results need a test before use.
 */
#include "plugins/drivers/escp2/common/page.h"

#include "plugins/drivers/common/charts.h"

#include "kxlib/log/log.h"
#include "kxlib/system/units.h"

#include <algorithm>

namespace escp2 {

namespace {

double userSize(const SETTINGS& settings, SETTING size)
{
    return userMillimetres(settings.number(size), settings[UNITS]);
}

void applySheetSize(PAGE& page)
{
    // Adding 0.5 before the cut to unsigned rounds to the nearest dot: 210 mm at 360 dpi is
    // 2976.4, which gives 2976.
    const auto pixels = [](double millimetres, unsigned dpi) {
        return unsigned(MillimetresToInches(millimetres) * dpi + 0.5);
    };
    const SHEETSIZE sheet = chosenSheet(page.settings);
    // A side of 0 leaves the value that makePage took from the image. The two sides are tested
    // apart, so a user may give a width alone.
    if (sheet.width > 0) page.width = pixels(sheet.width, page.x_dpi);
    if (sheet.height > 0) page.length = pixels(sheet.height - untoldFoot(sheet), page.y_dpi);
    page.sheet_code = sheet.code;
}

}  // namespace

SETTINGS decodeSettings(const USEROPTIONS& options, SERVER_COLOURSPACE colourspace)
{
    SETTINGS settings = decodeOptions(options, model.options);
    // Needs the decoded units and user sizes, so it can't be part of decodeOptions' result.
    // Afterwards SHEET_SIZE may name a standard row although the user chose the own size.
    settings.set(SHEET_SIZE, standardSheet(model.sheet_sizes, settings[SHEET_SIZE], userSize(settings, USER_WIDTH),
                                           userSize(settings, USER_HEIGHT)));
    settings.set(NCOLOUR_PAGE, isUsedOn(colourspace, NCOLOUR_PAGES));
    // Runs last so that it sees the final sheet and NCOLOUR_PAGE.
    if (model.reconcile) model.reconcile(settings);
    return settings;
}

SHEETSIZE chosenSheet(const SETTINGS& settings)
{
    const std::size_t size = std::size_t(settings[SHEET_SIZE]);
    // Adding 1 to the index, rather than taking 1 from the size, keeps an empty table from
    // wrapping around: 1 < 0 is false, and the user's size counts.
    if (size + 1 < model.sheet_sizes.size()) return model.sheet_sizes[size];
    return {"", userSize(settings, USER_WIDTH), userSize(settings, USER_HEIGHT), OWN_SIZE};
}

double untoldFoot(const SHEETSIZE& sheet) { return sheet.code == OWN_SIZE ? 0 : UNTOLD_FOOT; }

const MEDIUM& mediumOf(const SETTINGS& settings)
{
    // Static, as a reference to it leaves the function.
    static constexpr MEDIUM unnamed;
    return model.media.empty() ? unnamed : model.media[std::size_t(settings[MEDIA])];
}

std::span<const PRINTMODE> offeredModes(const SETTINGS& settings)
{
    const auto holds = [&](const MODETABLE::CONDITION& condition) {
        return !condition.setting || settings[*condition.setting] == condition.value;
    };
    // The first table whose two conditions hold wins, and a condition without a setting always
    // holds. Narrow tables must therefore stand before general ones.
    for (const MODETABLE& table : model.mode_tables)
        if (holds(table.first) && holds(table.second)) return table.modes;
    return mediumOf(settings).modes;
}

const PRINTMODE& chosenMode(const SETTINGS& settings)
{
    const auto modes = offeredModes(settings);
    // A stored row may lie beyond a shorter table after a change of printer or paper, and a
    // negative one becomes huge here; both take the fallback. That isn't checked itself, so the
    // option's default must be a row of every table.
    const auto chosen = std::size_t(settings[PRINT_MODE]);
    const auto fallback = std::size_t(findOption(model.options, PRINT_MODE).row.value);
    return modes[chosen < modes.size() ? chosen : fallback];
}

const PRINTMODE* modeOf(const SETTINGS& settings, double x_dpi, double y_dpi)
{
    if (model.modes.empty()) return &chosenMode(settings);
    const auto mode =
        std::ranges::find_if(model.modes, [&](const PRINTMODE& m) { return m.x_dpi == x_dpi && m.y_dpi == y_dpi; });
    if (mode != model.modes.end()) return &*mode;
    KXLOG(LOG_LEVEL_ERROR, "Cannot fetch epson weave modes");
    return nullptr;
}

const INK* inkOf(const SETTINGS& settings, BANDTYPE band)
{
    // The first fitting row wins, so a row without a condition must follow those of the same band
    // that have one.
    const auto ink = std::ranges::find_if(
        model.inks, [&](const INK& row) { return row.band == band && (!row.when || row.when(settings)); });
    return ink == model.inks.end() ? nullptr : &*ink;
}

PAGE makePage(const SETTINGS& settings, const PRINTMODE& mode, const OutputDriverObject& object)
{
    PAGE page{.mode = mode,
              .media = mediumOf(settings),
              .settings = settings,
              .placement = model.placement(settings),
              .x_dpi = unsigned(object.x_resolution),
              .y_dpi = unsigned(object.y_resolution),
              .job_name = object.job.name};
    page.width = object.width + unsigned(page.placement.extra_width * object.x_resolution + 0.5);
    page.length = object.height + unsigned(page.placement.extra_height * object.y_resolution + 0.5);
    // Comes after the sizes above, because it replaces them where the sheet has a side to offer.
    if (page.placement.sheet) applySheetSize(page);
    if (skipsHead(object, settings[SKIP_ALWAYS], settings[SKIP_CHARTS]))
        page.skipped = unsigned(MillimetresToInches(model.skip) * object.y_resolution + 0.5);
    page.measured = (model.flags & OUTPUTDRIVER_MEASURES_CHARTS) && isMeasuredByPrinter(object.job);
    return page;
}

}  // namespace escp2
