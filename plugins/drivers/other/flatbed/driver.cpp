// The driver of a flatbed printer: what it says of itself, its options and its inks.

#include "plugins/drivers/other/flatbed/driver.h"

#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/other/common/planes.h"

#include "kxlib/usergui/settings.h"

namespace flatbed {
namespace {

// The ids under which the choices are stored in a job: getOptions() writes them and decodeConfig()
// reads them. A new one goes at the end, as other values would give stored options another
// meaning.
enum GADGET : unsigned { INK_TYPE, WHITE_GENERATION, VARNISH_GENERATION, VARIABLE_DOT };

OUTPUTDRIVERINFO describe()
{
    OUTPUTDRIVERINFO info{.display_name = model.name,
                          .family = model.family,
                          .version = model.version,
                          .extension = model.extension,
                          .flags = OUTPUTDRIVER_SCREENED | OUTPUTDRIVER_CUSTOM_DATA | OUTPUTDRIVER_COLOUR_SEPS |
                                   OUTPUTDRIVER_PAPER_PROFILE | OUTPUTDRIVER_UNUSED_10000 | OUTPUTDRIVER_NCOLOUR_SEPS,
                          .colourspaces = {std::begin(colourspaces), std::end(colourspaces)}};
    // Both lists grow together, so that the same index in each gives one resolution of the model.
    for (const auto [x, y] : model.resolutions) {
        info.x_resolutions.push_back(x);
        info.y_resolutions.push_back(y);
    }
    info.models = printersNamed("", model.printers);
    // Without a table of printers the list is empty, and the one printer goes by the name of the
    // driver, as with the CET series.
    if (info.models.empty()) info.models = {{model.name}};
    info.series_words = {"CET", "Color", "Series", "Nanoo", "Teckwin"};
    info.ink_option = INK_TYPE;
    return info;
}

int imagingModel() { return 3; }

USERGUI getOptions(int item_id)
{
    const std::vector<const char*> ink_names = namesOf(model.ink_types);
    std::vector<OPTIONOF<NOSETTING>> table{
        choice(INK_TYPE, "Ink Type", ink_names, model.default_ink_type),
        choice(WHITE_GENERATION, "White generation", other::plateGenerations, PLATE_FILL)};
    // One ink type with varnish is enough for the choice to be shown, whichever type is selected.
    // The XP6090's table has none, so there the choice is absent and decodeConfig() uses its value
    // for a missing option.
    if (std::ranges::any_of(model.ink_types, [](const INKTYPE& type) { return type.further_inks & VARNISH; }))
        table.push_back(
            choice(VARNISH_GENERATION, "Varnish generation", other::plateGenerations, PLATE_FOR_CLEAR_MEDIA));
    // New options start with variable dots on, whereas stored options that lack the box are read
    // as off.
    if (model.variable_dot_option) table.push_back(box(VARIABLE_DOT, texts<"Use Variable Dot">, 1));
    const std::string title = model.options_title ? model.options_title : std::string(model.name) + " options";
    return storedOrDefaultOptions(item_id, title, model.options_version, table);
}

int putOptions(int item_id, USERGUI& options) { return KXOutputDriverPutCustomData(item_id, options); }

// The profile for a page that has no stored one.
PAPERPROFILE builtInProfile(const PRINTER_CONFIG& config)
{
    std::vector<BANDTYPE> inks(CMYK.begin(), CMYK.end());
    // Each light ink stands before its full one here, but the file has the light inks after all
    // four process inks. findPlanes() bridges the two: with bands in this order, the file's C M Y
    // K Lc Lm are planes 1, 3, 4, 5, 0 and 2.
    if (config.has(LIGHT_INKS))
        inks = {BAND_LIGHT_CYAN, BAND_CYAN, BAND_LIGHT_MAGENTA, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
    appendExtraInks(inks, config);
    return profileOfInks(inks, config.bits_per_pixel);
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const PRINTER_CONFIG config = decodeConfig(pagesetup.driver_options_key);
    // A null answer means that the profile may be used. Only the ink type is compared, since it
    // decides which bands there must be; the dot size may differ, because beginPage() takes it
    // from the profile.
    const auto objection = [&](const USERGUI* made_with) -> const char* {
        if (decodeConfig(made_with).ink_type == config.ink_type) return nullptr;
        return "Error: selected paper profile's inktype setting does not match media's. Please change it in the media editor";
    };
    return choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                          .colourspaces = colourspaces,
                                          .advice = "Please change it in the pagesetup control panel",
                                          .objection = objection,
                                          .built_in = [&] { return builtInProfile(config); }});
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    const PRINTER_CONFIG config = decodeConfig(request.pagesetup.driver_options_key);
    request.sources = colourspaces;
    request.refusal = "unsupported src colourspace";
    // Varnish is BAND_CLEAR here as in appendExtraInks(). The two must agree, or the user's choice
    // wouldn't reach the plane that gets printed.
    request.plates = {{BAND_WHITE, config.white_generation}, {BAND_CLEAR, config.varnish_generation}};
    return makeSeparation(request, profile);
}

}  // namespace

// Pages, paper profiles and separations all read their options through this, so they agree on what
// a missing one means. The ink type is kept as stored, even if the model has no such row, so that
// beginPage() can still refuse it.
PRINTER_CONFIG decodeConfig(const USEROPTIONS& options)
{
    // The values for a missing option repeat the defaults in getOptions(); change both together.
    const auto generation = [&](GADGET id, PLATEGENERATION missing) {
        return PLATEGENERATION(optionChoice(options, id, std::size(other::plateGenerations), missing, PLATE_NONE));
    };
    // A model without the variable dot option gets two bits whatever is stored. With the option, a
    // value other than zero gives two bits, and zero or no value gives one.
    return {.ink_type = optionValue(options, INK_TYPE, model.default_ink_type),
            .white_generation = generation(WHITE_GENERATION, PLATE_FILL),
            .varnish_generation = generation(VARNISH_GENERATION, PLATE_FOR_CLEAR_MEDIA),
            .bits_per_pixel = !model.variable_dot_option || optionValue(options, VARIABLE_DOT, 0) ? 2u : 1u};
}

// This is the order of the records in the print file as well, so the printer depends on it.
void appendExtraInks(std::vector<BANDTYPE>& inks, const PRINTER_CONFIG& config)
{
    if (config.has(ORANGE_GREEN_BLUE)) inks.insert(inks.end(), {BAND_ORANGE, BAND_GREEN, BAND_BLUE});
    if (config.has(WHITE)) inks.push_back(BAND_WHITE);
    if (config.has(VARNISH)) inks.push_back(BAND_CLEAR);
}

}  // namespace flatbed

EXPORT_DRIVER(flatbed)
EXPORT_PAPER_PROFILE(flatbed)
EXPORT_SEPARATION(flatbed)
