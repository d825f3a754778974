// The paper profiles of a driver, and the separation into its inks.

#include "plugins/drivers/hp/raster/common/config.h"
#include "plugins/drivers/hp/raster/common/driver.h"

#include "kxlib/colour/spaces.h"

namespace hpraster {
namespace {

void addBand(PAPERPROFILE& profile, BANDTYPE type, unsigned bits)
{
    PAPERPROFILEBAND& band = profile.bands.emplace_back();
    band.bits = std::uint16_t(bits);
    band.levels = std::uint16_t(1u << bits);
    band.band_type = type;
}

// The profile has a band for each ink, as deep as the print mode's dots.
std::optional<PAPERPROFILE> profileOfInks(const PAGESETUP& pagesetup)
{
    const std::optional<PRINTMODE> mode = PRINTER_CONFIG(pagesetup.driver_options_key).printmode(pagesetup.colourspace);
    if (!mode) return std::nullopt;
    const bool in_colour = pagesetup.colourspace == CS_CMYK || pagesetup.colourspace == CS_NCOLOUR;
    PAPERPROFILE profile;
    for (const INK& ink : model.inks)
        if (isUsedOn(in_colour ? pagesetup.colourspace : CS_BLACK, ink.use))
            addBand(profile, ink.band, mode->format.bits);
    return profile;
}

// The profile has a band of one bit for each of the page's colours; the host deepens them where the printer screens.
std::optional<PAPERPROFILE> profileOfColours(SERVER_COLOURSPACE page, std::span<const SERVER_COLOURSPACE> known)
{
    if (std::ranges::count(known, page) == 0) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(page));
        return std::nullopt;
    }
    PAPERPROFILE profile;
    for (unsigned channel = 0; channel < NumberofBandsFromColourSpace(page); ++channel)
        addBand(profile, bandTypeFromColourspaceAndChannel(page, channel), 1);
    return profile;
}

}  // namespace

std::optional<PAPERPROFILE> paperProfile(const PAGESETUP& pagesetup)
{
    if (!model.inks.empty())
        return choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                              .colourspaces = model.colourspaces,
                                              .advice = "Please change it and try again",
                                              .colourspace_advice = nullptr,
                                              .complete_dots = true,
                                              .built_in = [&] { return profileOfInks(pagesetup); }});
    const auto known = model.flags & OUTPUTDRIVER_SCREENED ? model.colourspaces : model.page_colourspaces;
    return choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                          .colourspaces = known,
                                          .advice = "Please change it in the pagesetup control panel",
                                          .built_in = [&] { return profileOfColours(pagesetup.colourspace, known); }});
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits,
                                                const std::vector<CMYKCOLOUR>&, std::optional<PAPERPROFILE>& profile)
{
    std::unique_ptr<ColourSepsInfo> separation = makeSeparation({.source = source,
                                                                 .pagesetup = pagesetup,
                                                                 .bits = bits,
                                                                 .device_spots = {},
                                                                 .sources = model.colourspaces,
                                                                 .refusal = "Src colourspace must be CMYK not",
                                                                 .printer = [&] { return paperProfile(pagesetup); }},
                                                                profile);
    // Without grey ink there is nothing to split, and the planes go on as they are.
    const bool has_grey = std::ranges::count(model.inks, BAND_GREY, &INK::band) > 0;
    if (separation && !has_grey && separation->inks == NumberofBandsFromColourSpace(source)) separation->seps.reset();
    return separation;
}

}  // namespace hpraster
