// Paper profiles and separations of the printers with white, metallic or fluorescent inks.

#include "plugins/drivers/common/paper_profile.h"
#include "plugins/drivers/epson_modules/htm2/driver.h"

namespace htm2 {
namespace {

// One bit with two levels: a dot is either printed or not.
PAPERPROFILEBAND processBand(BANDTYPE type) { return {.bits = 1, .levels = 2, .band_type = type}; }

// A band beyond the process colours, with its own limit of coverage. White and metallic pass no
// name.
PAPERPROFILEBAND specialBand(BANDTYPE type, double coverage, const char* name = "")
{
    PAPERPROFILEBAND band = processBand(type);
    band.flags = PAPERBAND_SPECIAL | PAPERBAND_OWN_COVERAGE;
    band.name = name;
    band.maximum_coverage = coverage;
    return band;
}

// The number of inks returned here is also what beginSeparation() expects of a separation. A page
// that is neither black nor RGB for an RGB bundle counts as CMYK.
std::vector<BANDTYPE> processInks(SERVER_COLOURSPACE page)
{
    if (page == CS_BLACK) return {BAND_BLACK};
    if (page == CS_RGB && model.module.rgb_bundle) return {BAND_RED, BAND_RGB_GREEN, BAND_BLUE};
    return {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
}

// The one source of special inks for both the built-in profile and the plates of a separation,
// which keeps their number and order the same. A spot layer is looked at first; the fluorescent
// pair follows only from a six-plane mode.
std::vector<PAPERPROFILEBAND> specialBands(const PRINTER_CONFIG& config)
{
    if (config.spot_layer == BAND_WHITE) return {specialBand(BAND_WHITE, 100)};
    if (config.spot_layer == BAND_METALLIC) return {specialBand(BAND_METALLIC, 75)};
    if (!config.printmode.six_inks) return {};
    return {specialBand(BAND_FLUORESCENT_PINK, 100, "Fluorescent Pink"),
            specialBand(BAND_FLUORESCENT_YELLOW, 100, "Fluorescent Yellow")};
}

PAPERPROFILE builtInProfile(const PRINTER_CONFIG& config, SERVER_COLOURSPACE page)
{
    PAPERPROFILE profile;
    // Process bands come first and special ones after them. A CMYK page in a fluorescent six-plane
    // mode gets six bands, a black page in the same mode three.
    for (const BANDTYPE ink : processInks(page)) profile.bands.push_back(processBand(ink));
    for (const PAPERPROFILEBAND& band : specialBands(config)) profile.bands.push_back(band);
    return profile;
}

// What speaks against a profile that was made with other options; null when nothing does.
const char* objectionTo(const USERGUI* made_with, const PRINTER_CONFIG& now, SERVER_COLOURSPACE page)
{
    // The old options are decoded for the colourspace of the present page, so that both
    // configurations can be compared.
    const std::optional<PRINTER_CONFIG> then = extractPrinterConfigFromUsergui(made_with, page);
    if (!then) return "Error: could not find a valid printmode for this paperprofile configuration";
    // A model without a text for this objection skips the comparison of INKS; a difference then
    // matters only if it changes the number of planes.
    if (model.special_inks.other_inks_objection && then->settings[INKS] != now.settings[INKS])
        return model.special_inks.other_inks_objection;
    // Needed besides the test of INKS, since one choice of inks can offer modes with four planes
    // and with six.
    if (then->printmode.six_inks != now.printmode.six_inks)
        return "Error: selected paper profile's (Fluorescent Inks) setting does not match media's. "
               "Please change it in the media editor";
    return nullptr;
}

std::optional<PAPERPROFILE> profileFor(const PRINTER_CONFIG& config, const PAGESETUP& pagesetup)
{
    const SERVER_COLOURSPACE page = pagesetup.colourspace;
    // The two callbacks refer to this function's parameters and its local page, so they are valid
    // only during this call.
    return choosePaperProfile(
        pagesetup, {.driver_file_name = model.file_name,
                    .colourspaces = model.special_inks.profile_colourspaces,
                    .advice = "Please change it in the pagesetup control panel",
                    .complete_dots = model.special_inks.spot_layers,
                    .objection = [&](const USERGUI* made_with) { return objectionTo(made_with, config, page); },
                    .built_in = [&] { return builtInProfile(config, page); }});
}

}  // namespace

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const std::optional<PRINTER_CONFIG> config = storedConfig(pagesetup.driver_options_key, pagesetup.colourspace);
    return config ? profileFor(*config, pagesetup) : std::nullopt;
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    // Static, because the request that is given this array belongs to the caller and lives on
    // after the return.
    static constexpr SERVER_COLOURSPACE sources[] = {CS_CMYK, CS_BLACK};
    const PAGESETUP& pagesetup = request.pagesetup;
    // Cleared first, so that an early return can't leave the caller with a profile from before.
    profile.reset();
    const std::optional<PRINTER_CONFIG> config = storedConfig(pagesetup.driver_options_key, pagesetup.colourspace);
    if (!config) return nullptr;

    request.sources = sources;
    request.refusal = model.special_inks.source_refusal;
    // This refers to the local config and must not be called once beginSeparation() has returned.
    request.printer = [&] { return profileFor(*config, pagesetup); };
    const bool spot_layers = model.special_inks.spot_layers;
    // WHITE_GENERATION is read only for printers with spot layers; fluorescent plates get
    // PLATE_NONE.
    const PLATEGENERATION generation = spot_layers ? PLATEGENERATION(config->settings[WHITE_GENERATION]) : PLATE_NONE;
    for (const PAPERPROFILEBAND& band : specialBands(*config)) request.plates.push_back({band.band_type, generation});
    std::unique_ptr<ColourSepsInfo> separation = makeSeparation(request, profile);
    if (!separation) return nullptr;

    const std::size_t inks = processInks(pagesetup.colourspace).size();
    // A stored profile may have other bands than the printer. A CMYK page in a fluorescent
    // six-plane mode must give 4 inks and 2 plates, a black page 1 and 2; with other numbers the
    // planes would not match the module's inks.
    if (separation->inks != inks || separation->plates.size() != request.plates.size()) {
        KXLOG(LOG_LEVEL_ERROR, "The bands of the paper profile are not the printer's %zu process and %zu special inks",
              inks, request.plates.size());
        profile.reset();
        return nullptr;
    }
    separation->seps.reset();  // The process planes pass as they are: the module separates them.
    // Process bands are changed too, not just the spot layer: each takes the depth of the request
    // while keeping two levels. The loop relies on makeSeparation() having set the profile
    // whenever it returns a separation.
    if (spot_layers)
        for (PAPERPROFILEBAND& band : profile->bands) {
            band.bits = std::uint16_t(request.bits);
            band.levels = 2;
        }
    return separation;
}

}  // namespace htm2
