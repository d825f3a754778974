// The paper profiles of a driver, and the separation into its inks.

#include "plugins/drivers/hp/raster/common/config.h"
#include "plugins/drivers/hp/raster/common/driver.h"

#include "kxlib/colour/spaces.h"
#include "libs/libovserver/network.h"

namespace hpraster {
namespace {

// The profile has a band for each ink, as deep as the print mode's dots.
std::optional<PAPERPROFILE> profileOfPrintmode(const PAGESETUP& pagesetup)
{
    const PRINTER_CONFIG config(pagesetup.driver_options_key, addressOfPrinterFor(pagesetup));
    const std::optional<PRINTMODE> mode = config.printmode(pagesetup.colourspace);
    if (!mode) return std::nullopt;
    const bool in_colour = pagesetup.colourspace == CS_CMYK || pagesetup.colourspace == CS_NCOLOUR;
    return profileOfInks(planesOf(in_colour ? pagesetup.colourspace : CS_BLACK), mode->format.bits);
}

// The profile has a band of one bit for each of the page's colours; the host deepens them where the printer screens.
std::optional<PAPERPROFILE> profileOfColours(SERVER_COLOURSPACE page, std::span<const SERVER_COLOURSPACE> known)
{
    return takesColourspace(page, known) ? std::optional(profileOfInks(planesOf(page), 1)) : std::nullopt;
}

// Where the driver doesn't separate, pages come in the order of their colour space, whatever order a stored profile
// has.
void orderLikePages(PAPERPROFILE& profile, SERVER_COLOURSPACE page)
{
    const std::vector<BANDTYPE> planes = planesOf(page);
    std::ranges::stable_sort(profile.bands, {}, [&](const PAPERPROFILEBAND& band) {
        return std::ranges::find(planes, band.band_type) - planes.begin();
    });
}

// Tells whether the planes are the source's channels, in their order, so that lines go on as they are.
bool hasChannelsOf(SERVER_COLOURSPACE source, const PAPERPROFILE& profile)
{
    if (profile.bands.size() != NumberofBandsFromColourSpace(source)) return false;
    for (unsigned channel = 0; channel < profile.bands.size(); ++channel)
        if (profile.bands[channel].band_type != bandTypeFromColourspaceAndChannel(source, channel)) return false;
    return true;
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
                                              .built_in = [&] { return profileOfPrintmode(pagesetup); }});
    const auto known = model.flags & OUTPUTDRIVER_SCREENED ? model.colourspaces : model.page_colourspaces;
    std::optional<PAPERPROFILE> profile =
        choosePaperProfile(pagesetup, {.driver_file_name = model.file_name,
                                       .colourspaces = known,
                                       .advice = "Please change it in the pagesetup control panel",
                                       .built_in = [&] { return profileOfColours(pagesetup.colourspace, known); }});
    if (profile) orderLikePages(*profile, pagesetup.colourspace);
    return profile;
}

std::unique_ptr<ColourSepsInfo> beginSeparation(SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    request.device_spots.clear();
    request.sources = model.colourspaces;
    request.refusal = "Src colourspace must be CMYK not";
    std::unique_ptr<ColourSepsInfo> separation = makeSeparation(request, profile);
    if (separation && hasChannelsOf(request.source, *profile)) separation->seps.reset();
    return separation;
}

}  // namespace hpraster
