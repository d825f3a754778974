/*
 * Translates between the options that clients see and store and the settings, paper, mode and
 * source that a job needs. extractPrinterConfigFromUsergui decodes a set of options against the
 * model's tables. In the other direction, optionsOf takes the stored options or builds the
 * defaults, and updateUSERGUI fits them to the current choices, decoding them again between its
 * steps. Indices tie both directions together, so names have to be listed in the order in which
 * the decoder counts the rows.
 */
#include "plugins/drivers/epson_modules/emodule/common/config.h"

#include "plugins/drivers/escp2/common/sheet_sizes.h"

#include "kxlib/log/log.h"
#include "kxlib/system/units.h"
#include "kxlib/usergui/settings.h"

#include <cmath>
#include <cstdio>

namespace emodule {
namespace {

// Decoding

struct PAPERMODE {
    const PAPER* paper;
    const PRINTMODE* mode;
};

// The order, paper by paper, is shared by paperModeNames and chosenPaperMode; a stored index means
// the same row in both.
std::vector<PAPERMODE> everyPaperMode(const MODEL& model)
{
    std::vector<PAPERMODE> rows;
    for (const PAPER& paper : model.papers)
        for (const PRINTMODE& mode : paper.modes) rows.push_back({&paper, &mode});
    return rows;
}

PAPERMODE chosenPaperMode(const MODEL& model, const SETTINGS& settings)
{
    const auto type = std::size_t(settings[PAPER_TYPE]);
    // Without a print mode option the paper type counts pairs of paper and mode. An index outside
    // them, also a negative one, which the cast makes huge, takes the option's fallback row.
    if (!optionOf(model.options, PRINT_MODE)) {
        const std::vector<PAPERMODE> rows = everyPaperMode(model);
        return rows[type < rows.size()
                        ? type
                        : std::size_t(findOption(model.options, PAPER_TYPE).decoding.outside.value_or(0))];
    }
    const PAPER& paper = model.papers[type];
    const auto mode = std::size_t(settings[PRINT_MODE]);
    // Papers differ in their number of modes, so an index beyond this paper's list falls back to
    // its first.
    return {&paper, &paper.modes[mode < paper.modes.size() ? mode : 0]};
}

SOURCE chosenSource(const MODEL& model, const SETTINGS& settings)
{
    // This is a copy, so the changes below leave the model's table alone. A wish for borderless
    // printing is passed over when the source has no borderless margins.
    SOURCE source = model.sources[std::size_t(settings[PAPER_SOURCE])];
    if (settings[BORDERLESS] && source.borderless_margins.borderless) {
        source.code = source.borderless_code;
        source.margins = source.borderless_margins;
    }
    if (settings[BOTTOM_MARGIN_MINIMUM] && !source.margins.borderless) source.margins.bottom = source.margins.top;
    return source;
}

// Replaces a user defined size by the table's row of the same measures. 8.27 x 11.69 inches are
// 210.06 x 296.93 mm, within the tolerance of a sheet of 210 x 297. The row found ends the loop,
// as the setting then differs from `own`. Row 0 and the last row are not compared.
void matchSheetSize(const MODEL& model, SETTINGS& settings)
{
    constexpr double tolerance = 0.1;  // millimetres
    const int own = int(model.sheet_sizes.size()) - 1;
    const double width = userMillimetres(settings, SHEET_WIDTH), length = userMillimetres(settings, SHEET_HEIGHT);
    for (int row = 1; row < own && settings[SHEET_SIZE] == own; ++row) {
        const SHEETSIZE& sheet = model.sheet_sizes[std::size_t(row)];
        if (std::abs(sheet.width - width) < tolerance && std::abs(sheet.length - length) < tolerance)
            settings.set(SHEET_SIZE, row);
    }
}

// It is off where somebody has switched it off. In options without the flag it was off from the beginning: they were
// stored before the printer could tell pages apart that are in its own colours already.
bool managesColours(const USERGUIGADGET* option)
{
    // A missing option counts as on.
    return !option || option->value != 0 || !(option->flags & GADGET_MAINTAINED);
}

// What clients see

std::vector<std::string> paperModeNames(const MODEL& model)
{
    std::vector<std::string> names;
    for (const auto [paper, mode] : everyPaperMode(model))
        names.push_back(std::string(paper->name) + " (" + std::to_string(mode->x_dpi) + " x " +
                        std::to_string(mode->y_dpi) + " dpi)");
    return names;
}

std::vector<std::string> modeNames(const MODEL& model, const PAPER& paper)
{
    std::vector<std::string> names;
    for (const PRINTMODE& mode : paper.modes) {
        char name[100];
        // A name that is too long for the buffer is cut off, not written past its end.
        std::snprintf(name, sizeof name, model.mode_format, mode.x_dpi, mode.y_dpi, mode.quality);
        names.push_back(*mode.detail ? std::string(name) + " - " + mode.detail : name);
    }
    return names;
}

USERGUI defaultOptions(const MODEL& model)
{
    USERGUI options{.title = model.options_title ? model.options_title
                                                 : std::string(model.name) + model.options_title_ending,
                    .version = model.options_version};
    for (const DRIVEROPTION& option : model.options) {
        const bool in_abwp_block =
            model.abwp.anchor && option.row.id >= model.abwp.first && option.row.id <= model.abwp.last;
        // Rows left out here depend on other choices; updateUSERGUI puts in those that apply.
        if (option.conditional || in_abwp_block) continue;
        appendOption(options, option.row);
        if (option.setting == PAPER_TYPE && option.row.choices.empty())
            options.gadgets.back().choices = paperModeNames(model);
    }
    return options;
}

// The answer of these steps is false when the option behind which theirs stand is missing.

bool updatePrintModes(const MODEL& model, OPTIONEDITOR& editor, const PAPER& paper)
{
    const DRIVEROPTION* const option = optionOf(model.options, PRINT_MODE);
    if (!option) return true;
    if (model.modes_follow_paper_type && !editor.after(findOption(model.options, PAPER_TYPE).row.id)) return false;
    USERGUIGADGET& gadget = model.modes_follow_paper_type ? editor.place(option->row) : editor.keep(option->row);
    const auto value = std::size_t(gadget.value);
    // The text is remembered before the list is replaced, because the same index may be another
    // mode on the new paper.
    const std::string chosen = value < gadget.choices.size() ? gadget.choices[value] : "";
    const auto isBlackAndWhite = [](const std::string& mode) { return mode.ends_with("(B & W)"); };
    std::vector<std::string> modes = modeNames(model, paper);
    // When the old mode is gone, the fallback is the new paper's first mode of the same kind,
    // black-and-white or not, and its first mode of all if there is none. An unknown old mode
    // counts as not black-and-white.
    const auto alike = std::ranges::find(modes, isBlackAndWhite(chosen), isBlackAndWhite);
    const int fallback = alike == modes.end() ? 0 : int(alike - modes.begin());
    // A number that was stored without its text is all there is to go by.
    refillChoices(gadget, std::move(modes), fallback, gadget.choices.empty() ? LOST::KEEP_INDEX : model.lost_mode);
    return true;
}

bool updateAbwpBlock(const MODEL& model, OPTIONEDITOR& editor, const PRINTMODE& mode)
{
    if (!model.abwp.anchor) return true;
    if (!editor.after(model.abwp.anchor)) return false;
    // The block belongs to black-and-white modes, so choosing another mode takes its options out
    // of the list.
    if (!(mode.flags & MODE_BLACK_AND_WHITE)) {
        for (unsigned id = model.abwp.first; id <= model.abwp.last; ++id) editor.remove(id);
        return true;
    }
    for (const DRIVEROPTION& option : model.options)
        if (option.row.id >= model.abwp.first && option.row.id <= model.abwp.last) editor.place(option.row).flags = 0;
    return true;
}

}  // namespace

PRINTER_CONFIG extractPrinterConfigFromUsergui(const MODEL& model, const USEROPTIONS& options)
{
    SETTINGS settings = decodeOptions(options, model.options);
    const unsigned colour_management = optionId(model.options, PRINTER_COLOUR_MANAGEMENT);
    // The decoded value is replaced, because whether a stored 0 counts depends on the option's
    // flag as well.
    settings.set(PRINTER_COLOUR_MANAGEMENT, managesColours(KXUserGuiFindGadget(colour_management, options)));
    // Index 0 would mean 0.0 mm, so models without the option need the default set explicitly, and
    // likewise for gamma.
    if (!optionOf(model.options, THICKNESS)) settings.set(THICKNESS, DEFAULT_THICKNESS);
    if (!optionOf(model.options, ABWP_GAMMA)) settings.set(ABWP_GAMMA, DEFAULT_GAMMA);
    // This changes the sheet size in the settings that are returned, so chosenSheet and untoldFoot
    // later see a table size instead of a user defined one.
    if (model.matches_sheet_sizes) matchSheetSize(model, settings);
    const auto [paper, mode] = chosenPaperMode(model, settings);
    return {settings, *paper, *mode, chosenSource(model, settings)};
}

double userMillimetres(const SETTINGS& settings, SETTING size)
{
    constexpr double unit[] = {1, InchesToMillimetres(1), 10};  // mm, inches, cm
    // 8.5 with inches selected gives 8.5 * 25.4 = 215.9 mm.
    return std::max(0.0, settings.number(size)) * unit[settings[SHEET_UNITS]];
}

static bool isOwnSize(const MODEL& model, const SETTINGS& settings)
{
    // The user defined size is the table's last row: index 11 of 12.
    return std::size_t(settings[SHEET_SIZE]) + 1 == model.sheet_sizes.size();
}

double untoldFoot(const MODEL& model, const SETTINGS& settings)
{
    return model.allowance > 0 && !isOwnSize(model, settings) ? escp2::UNTOLD_FOOT : 0;
}

SHEETSIZE chosenSheet(const MODEL& model, const SETTINGS& settings)
{
    // A user defined sheet keeps the other fields of its row and takes just the two measures from
    // the options.
    SHEETSIZE sheet = model.sheet_sizes[std::size_t(settings[SHEET_SIZE])];
    if (!isOwnSize(model, settings)) return sheet;
    sheet.width = userMillimetres(settings, SHEET_WIDTH);
    sheet.length = userMillimetres(settings, SHEET_HEIGHT);
    return sheet;
}

int updateUSERGUI(const MODEL& model, USERGUI& options)
{
    const unsigned colour_management = optionId(model.options, PRINTER_COLOUR_MANAGEMENT);
    if (USERGUIGADGET* const option = KXUserGuiFindGadget(colour_management, &options)) {
        // The value has to be settled before the flag is set: with the flag already there, an old
        // 0 would count as switched off by somebody.
        option->value = managesColours(option);
        option->flags |= GADGET_MAINTAINED;
    }
    int position = int(options.gadgets.size());
    OPTIONEDITOR editor(options, position);
    // Each step may change the options, so they are decoded anew for the next one. A refilled list
    // of modes, for example, can change the mode that decides on the black-and-white block.
    const auto current = [&] { return extractPrinterConfigFromUsergui(model, &options); };
    const bool placed = updatePrintModes(model, editor, current().paper) &&
                        (!model.update || model.update(editor, current())) &&
                        updateAbwpBlock(model, editor, current().printmode);
    if (!placed) {
        KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for item");
        return -1;
    }
    // The steps insert into the list, so the places are told only now.
    for (std::size_t place = 0; place < options.gadgets.size(); ++place)
        options.gadgets[place].position = unsigned(place);
    return 0;
}

std::optional<USERGUI> optionsOf(const MODEL& model, int item_id)
{
    std::optional<USERGUI> options = KXOutputDriverGetCustomData(item_id);
    if (!options) options = defaultOptions(model);
    // After a failure the list may be half updated, so it is dropped.
    if (updateUSERGUI(model, *options) != 0) return std::nullopt;
    return options;
}

}  // namespace emodule
