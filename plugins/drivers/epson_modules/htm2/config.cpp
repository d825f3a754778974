/*
 * Turns the stored options of a printer into a configuration that its module can print, and keeps
 * the option gadgets that depend on other choices in step. Both jobs go through
 * extractPrinterConfigFromUsergui, which decodes the settings, lists the modes that the model's
 * table has for the paper type and inks, and checks the chosen one against the modes that the
 * module declares. The gadget for print modes is filled from that same list, so a stored choice is
 * a position in it. The table and the option rows come from the shared model, which is only read
 * here.
 */
#include "plugins/drivers/epson_modules/htm2/config.h"

#include "kxlib/log/log.h"

namespace htm2 {
namespace {

std::string labelOf(const MODERUN& run, const PRINTMODE& mode)
{
    // Parts that are null vanish together with their separators: without channels or quality, 1200
    // by 600 dpi in 4 passes gives "1200x600dpi - 4 Pass".
    std::string label = run.channels ? std::string(run.channels) + " - " : "";
    label += std::to_string(mode.xdpi) + 'x' + std::to_string(mode.ydpi) + "dpi - " + mode.passes + " Pass";
    if (mode.quality) label.append(model.before_quality).append(mode.quality);
    return label;
}

std::vector<PRINTMODE_ENTRY> printmodesFor(int paper_type, int inks)
{
    std::vector<PRINTMODE_ENTRY> entries;
    for (const MODERUN& run : model.modes) {
        if (run.paper_type != paper_type || run.inks != inks) continue;
        // The module's numbers are not stored with the modes but counted up from the start of the
        // run: a first_id of 10 with three modes gives 10, 11 and 12. The order within a run
        // therefore matters, and a mode inserted in the middle renumbers those behind it.
        int id = run.first_id;
        for (const PRINTMODE& mode : run.modes) entries.push_back({id++, labelOf(run, mode), run.planes == SIX_PLANES});
    }
    return entries;
}

// RGB pages have no layer of white or metallic ink.
bool printInPlainColour(SERVER_COLOURSPACE pages) { return pages == CS_RGB && model.special_inks.spot_layers; }

SETTINGS decodeSettings(const USERGUI* options, SERVER_COLOURSPACE page)
{
    // The corrections below work on the decoded values, so printing and the gadgets see the same
    // inks and paper. A custom paper number of 0 or less becomes 1.
    SETTINGS settings = decodeOptions(options, model.options);
    // A number above those that clients offer may still name a paper of the printer's.
    settings.set(CUSTOM_PAPER, std::max(optionValue(options, optionId(model.options, CUSTOM_PAPER), 1), 1));
    // A paper type that has no modes for the chosen inks prints in plain colour, too.
    if (printInPlainColour(page) || printmodesFor(settings[PAPER_TYPE], settings[INKS]).empty())
        settings.set(INKS, INKS_COLOUR);
    return settings;
}

// White and metallic ink are offered where the pages and the paper type can have them.
void offerInks(OPTIONEDITOR& editor, const SETTINGS& settings, SERVER_COLOURSPACE page)
{
    const OPTIONROW& row = findOption(model.options, INKS).row;
    std::vector<std::string> offered;
    // A position among the row's choices is also the value of the inks. Plain colour is offered
    // even if the paper type has no modes for it, which matches the fallback in decodeSettings.
    for (int inks = 0; inks < std::ssize(row.choices); ++inks)
        if (inks == INKS_COLOUR || (!printInPlainColour(page) && !printmodesFor(settings[PAPER_TYPE], inks).empty()))
            offered.emplace_back(row.choices[std::size_t(inks)]);
    refillChoices(editor.keep(row), std::move(offered), INKS_COLOUR, LOST::USE_FALLBACK);
}

// Makes or moves the gadget of an option to the place behind that of another. The answer is null after logging.
USERGUIGADGET* placeAfter(SETTING anchor, const DRIVEROPTION& option, OPTIONEDITOR& editor)
{
    // The anchor has to be found first, since it determines where the gadget is placed.
    if (editor.after(optionId(model.options, anchor))) return &editor.place(option.row);
    KXLOG(LOG_LEVEL_ERROR, "Could not determine insertion position for item");
    return nullptr;
}

}  // namespace

std::optional<MODULEPATHS> setupHTMPluginPaths(SERVER_COLOURSPACE page, const SETTINGS& settings)
{
    const MODULEFILES& files = model.module;
    // A model without a bundle for RGB uses its CMYK bundle and directory for RGB pages, too.
    const bool rgb = page == CS_RGB && files.rgb_bundle;
    const std::string directory = std::string(files.directory) + (rgb ? "/rgb/" : "/cmyk/");
    // A table of settings files needs an entry for every value of the inks, because the index is
    // not checked here.
    const char* const settings_file =
        files.settings_by_inks.empty() ? "EPHR_MODULE_MACUB.ini" : files.settings_by_inks[std::size_t(settings[INKS])];
    MODULEPATHS paths{.bundle = epson_modules::makePluginPath(directory + (rgb ? files.rgb_bundle : files.cmyk_bundle)),
                      .settings = epson_modules::makePluginPath(directory + settings_file)};
    // The check stops at the first missing file, so a missing bundle hides a missing settings
    // file.
    if (!epson_modules::requireModuleFile(paths.bundle) || !epson_modules::requireModuleFile(paths.settings))
        return std::nullopt;
    return paths;
}

std::optional<PRINTER_CONFIG> extractPrinterConfigFromUsergui(const USERGUI* options, SERVER_COLOURSPACE page)
{
    PRINTER_CONFIG config{.settings = decodeSettings(options, page)};
    const SETTINGS& settings = config.settings;
    // Any inks other than plain colour and white count as metallic here.
    if (model.special_inks.spot_layers && settings[INKS] != INKS_COLOUR)
        config.spot_layer = settings[INKS] == INKS_WHITE ? BAND_WHITE : BAND_METALLIC;
    config.printmodes = printmodesFor(settings[PAPER_TYPE], settings[INKS]);
    const auto chosen = std::size_t(settings[PRINT_MODE]);
    // Out of a list of 4, a stored 7 falls back to the first mode, and so does -1, which the
    // unsigned conversion makes huge. The list must have an entry, so every paper type needs at
    // least one mode in plain colour.
    config.printmode = config.printmodes[chosen < config.printmodes.size() ? chosen : 0];

    // The modes are looked up in the module for CMYK even when the page is RGB.
    const std::optional<MODULEPATHS> paths = setupHTMPluginPaths(CS_CMYK, settings);
    const std::shared_ptr<const PRINTMODES> declared = paths ? printmodesOf(*paths) : nullptr;
    if (!declared) return std::nullopt;
    // If the module lacks the chosen mode, the first listed one that it declares is used: with 10,
    // 11 and 12 listed, 10 chosen and only 11 and 12 declared, 11 is printed. The whole entry is
    // replaced, so label and six_inks stay true to the number.
    if (!declared->contains(config.printmode.module_mode_id)) {
        const auto other = std::ranges::find_if(
            config.printmodes, [&](const PRINTMODE_ENTRY& entry) { return declared->contains(entry.module_mode_id); });
        if (other == config.printmodes.end()) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot find currently configured print mode %d", config.printmode.module_mode_id);
            return std::nullopt;
        }
        KXLOG(LOG_LEVEL_WARNING, "The printer's module has no print mode %s; %s takes its place",
              config.printmode.label.c_str(), other->label.c_str());
        config.printmode = *other;
    }
    // This reference points into the table that `declared` keeps alive. The resolution is the
    // module's own, not the one in the label.
    const HTM2Printmode& mode = declared->at(config.printmode.module_mode_id);
    config.printmode_xres = mode.param(PARAM_X_RESOLUTION);
    config.printmode_yres = mode.param(PARAM_Y_RESOLUTION);
    return config;
}

std::optional<PRINTER_CONFIG> storedConfig(const USEROPTIONS& options, SERVER_COLOURSPACE page, const char* failure)
{
    std::optional<PRINTER_CONFIG> config = extractPrinterConfigFromUsergui(options, page);
    // The text is passed as an argument, so a percent sign in it is not taken for a format.
    if (!config) KXLOG(LOG_LEVEL_ERROR, "%s", failure);
    return config;
}

int updateUSERGUI(USERGUI& options, SERVER_COLOURSPACE page)
{
    // Decoding comes before any change, so a missing module leaves the gadgets untouched.
    const std::optional<PRINTER_CONFIG> config = extractPrinterConfigFromUsergui(&options, page);
    if (!config) return -1;
    int position = int(options.gadgets.size());
    OPTIONEDITOR editor(options, position);

    const DRIVEROPTION& mode = findOption(model.options, PRINT_MODE);
    USERGUIGADGET* const gadget = mode.conditional ? placeAfter(PAPER_TYPE, mode, editor) : &editor.keep(mode.row);
    if (!gadget) return -1;
    std::vector<std::string> labels;
    for (const PRINTMODE_ENTRY& entry : config->printmodes) labels.push_back(entry.label);
    // The labels keep the order of config->printmodes, because the chosen position is later used
    // as an index into that list.
    refillChoices(*gadget, std::move(labels), 0);
    if (model.special_inks.spot_layers) offerInks(editor, config->settings, page);

    const DRIVEROPTION* const cutter = optionOf(model.options, CUTTER_CONTROL);
    // A model without a cutter option, or with one that does not depend on others, has nothing to
    // place, which counts as success.
    if (!cutter || !cutter->conditional) return 0;
    return placeAfter(CUSTOM_PAPER, *cutter, editor) ? 0 : -1;
}

}  // namespace htm2
