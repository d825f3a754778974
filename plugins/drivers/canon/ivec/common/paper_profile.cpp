/*
 * Decides which ink bands a page is printed with and how its colours are separated into them.
 * paperProfile gives choosePaperProfile the accepted colour spaces, the texts for refusals, a
 * check of the chroma optimizer setting and a callback that builds a profile, either from the
 * model's inks or as contone bands. beginSeparation fills in the caller's request and adds a
 * callback that asks paperProfile for the bands and turns down a profile without the light inks.
 * Both work on the driver's global model and decode the options anew from the key in the page
 * set-up.
 */
#include "plugins/drivers/canon/ivec/common/paper_profile.h"

#include "libs/libovserver/network.h"
#include "plugins/drivers/canon/ivec/common/media.h"

#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"

namespace ivec {
namespace {

constexpr SERVER_COLOURSPACE contone_colourspaces[] = {CS_RGB, CS_CMYK};

// The host gives these bands the depth of its lines.
PAPERPROFILE contoneProfile(SERVER_COLOURSPACE colourspace)
{
    // A colour space other than CMYK gets the three RGB bands, which suits contone_colourspaces,
    // where these two are the only ones.
    PAPERPROFILE profile;
    for (const BANDTYPE type : colourspace == CS_CMYK ? std::vector{BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK}
                                                      : std::vector{BAND_RED, BAND_RGB_GREEN, BAND_BLUE})
        profile.bands.push_back({.bits = 1, .levels = 2, .band_type = type, .maximum_coverage = 0});
    return profile;
}

// Bands follow the order of the model's ink table, so model.inks must be set. The result is empty
// when no print quality is found for the page.
std::optional<PAPERPROFILE> screenedProfile(const SETTINGS& settings, const PAGESETUP& pagesetup)
{
    const std::optional<PRINTQUALITY> quality =
        chosenQuality(settings, pagesetup.driver_options_key, pagesetup.colourspace, addressOfPrinterFor(pagesetup));
    if (!quality) return std::nullopt;
    // A quality of 2 bits gives 1u << 2 = 4 levels.
    const auto bits = std::uint16_t(quality->bits), levels = std::uint16_t(1u << bits);

    PAPERPROFILE profile;
    for (const INKBAND& ink : model.inks->bands)
        if (isUsedOn(pagesetup.colourspace, ink.use))
            profile.bands.push_back({.bits = bits,
                                     .levels = levels,
                                     .band_type = ink.type,
                                     .maximum_coverage = ink.type == BAND_BLACK ? 100.0 : 90.0});
    // The clear band comes after the inks and counts as one of them in the limits below.
    if (settings[USE_CHROMA_OPTIMIZER])
        profile.bands.push_back({.bits = bits,
                                 .levels = levels,
                                 .band_type = BAND_CLEAR,
                                 .flags = PAPERBAND_SPECIAL | PAPERBAND_OWN_COVERAGE,
                                 .name = "Chroma Optimizer"});

    // Two inks may lie full on each other, three 250 percent, and each further one adds one percent.
    for (std::size_t inks = 1; inks <= profile.bands.size(); ++inks)
        profile.ink_limits.push_back(double(inks < 3 ? 100 * inks : 250 + (inks - 3)));
    // Four bands end up with the limits 100, 200, 250 and 251.
    return profile;
}

// Without one of them, the light tones of its hue would be printed with another ink than the profile was made for.
bool hasLightInks(const PAPERPROFILE& profile, const INKSET& inks, SERVER_COLOURSPACE page)
{
    constexpr BANDTYPE light[] = {BAND_LIGHT_CYAN, BAND_LIGHT_MAGENTA, BAND_GREY, BAND_LIGHT_GREY};
    return std::ranges::none_of(inks.bands, [&](const INKBAND& ink) {
        // A light ink that the page's colour space does not use may be missing from the profile.
        return isUsedOn(page, ink.use) && std::ranges::count(light, ink.type) != 0 &&
               findBandindexInPaperprofile(profile, ink.type) < 0;
    });
}

}  // namespace

std::span<const SERVER_COLOURSPACE> colourspaces()
{
    return model.inks ? model.inks->colourspaces : contone_colourspaces;
}

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    const SETTINGS settings = decodeOptions(pagesetup.driver_options_key, model.options);
    // Null means that the profile fits the page; a text is the reason to refuse it.
    const auto objection = [&](const USERGUI* made_with) -> const char* {
        if (decodeOptions(made_with, model.options)[USE_CHROMA_OPTIMIZER] == settings[USE_CHROMA_OPTIMIZER])
            return nullptr;
        return "Error: selected paper profile's (use chroma optimiser) setting does not match the configured media. "
               "Please change it and try again";
    };
    const auto built_in = [&]() -> std::optional<PAPERPROFILE> {
        return model.inks ? screenedProfile(settings, pagesetup) : contoneProfile(pagesetup.colourspace);
    };
    return choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                          .colourspaces = colourspaces(),
                                          .advice = "Please change it in the pagesetup control panel",
                                          .colourspace_advice = "Please change it in the media editor",
                                          .objection = objection,
                                          .built_in = built_in});
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    const PAGESETUP& pagesetup = request.pagesetup;
    // This comes before the request is touched. The profile is emptied too, so that it agrees with
    // the null result.
    if (request.source == CS_NCOLOUR && !model.inks->separates_ncolour) {
        KXLOG(LOG_LEVEL_ERROR, "Ncolour not supported");
        profile.reset();
        return nullptr;
    }
    const SETTINGS settings = decodeOptions(pagesetup.driver_options_key, model.options);
    if (settings[USE_CHROMA_OPTIMIZER])
        request.plates = {{BAND_CLEAR, PLATEGENERATION(settings[CHROMA_OPTIMIZER_PLATE])}};
    request.sources = model.inks->colourspaces;
    request.refusal = "Src colourspace must be CMYK not";
    // The callback refers to the caller's request and its page set-up, so it must not be called
    // after they are gone.
    request.printer = [&]() -> std::optional<PAPERPROFILE> {
        std::optional<PAPERPROFILE> printer = paperProfile(pagesetup);
        // An N-colour source passes without the check for light inks.
        if (!printer || request.source == CS_NCOLOUR || hasLightInks(*printer, *model.inks, pagesetup.colourspace))
            return printer;
        KXLOG(LOG_LEVEL_ERROR, "Encountered incomplete separation table");
        return std::nullopt;
    };
    return makeSeparation(request, profile);
}

}  // namespace ivec
