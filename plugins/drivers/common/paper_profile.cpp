/*
 * Picks the paper profile for a page set-up and tells which inks and colour spaces a page goes
 * with. choosePaperProfile takes the built-in profile when no key is set or the stored one is
 * gone. A stored profile that is found must pass the checks of objectionTo, and the first
 * objection is logged and ends the choice with an empty result. What differs between drivers comes
 * in through PROFILESOURCE.
 */
#include "plugins/drivers/common/paper_profile.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/store/store.h"

#include <algorithm>

namespace {

// Empty when the profile fits.
std::string objectionTo(const PAPERPROFILE& profile, const PAGESETUP& pagesetup, const PROFILESOURCE& source)
{
    const auto error = [](const char* reason, const char* advice) {
        return std::string("Error: selected paper profile ") + reason + ". " + advice;
    };
    // Has to stay ahead of the dot check below, which reads the first band.
    if (profile.bands.empty()) return error("seems to be damaged", source.advice);
    if (profile.driver_file_name != source.driver_file_name)
        return error("is for a different printer driver", source.advice);
    if (profile.x_resolution != pagesetup.x_resolution || profile.y_resolution != pagesetup.y_resolution)
        return error("is incompatible with current colourspace (resolution mismatch)", source.advice);
    // The callback gets null when the profile carries no driver options, so it must cope with
    // that.
    if (source.objection)
        if (const char* const objection = source.objection(profile.driver_options ? &*profile.driver_options : nullptr))
            return objection;
    if (source.colourspace_advice && profile.colourspace != pagesetup.colourspace)
        return error("is incompatible with current colourspace", source.colourspace_advice);
    // One dot value is needed per level: a first band with 4 levels and 3 dot values is refused.
    // Later bands aren't looked at.
    if (source.complete_dots && profile.bands.front().dot_values.size() != profile.bands.front().levels)
        return error("is corrupt(screenlevels != sizeof(dotsizes)", source.advice);
    return {};
}

std::optional<PAPERPROFILE> builtInProfile(const PAGESETUP& pagesetup, const PROFILESOURCE& source)
{
    // `built_in` must be set by the driver, since calling an empty std::function throws. An empty
    // result is passed on to the caller without a log entry here.
    std::optional<PAPERPROFILE> profile = source.built_in();
    if (profile) {
        profile->driver_file_name = source.driver_file_name;
        RepairPaperProfileUsingPagesetup(*profile, pagesetup);
    }
    return profile;
}

}  // namespace

bool isUsedOn(SERVER_COLOURSPACE page, INKUSE use)
{
    const bool ncolour = page == CS_NCOLOUR || page == CS_CMYKNCOLOUR;
    switch (use) {
    case EVERY_PAGE: return true;
    // Separated plates count as colour here, as do all spaces but black and grey.
    case COLOUR_PAGES: return page != CS_BLACK && page != CS_GREY;
    case SIX_COLOUR_PAGES: return ncolour || page == CS_HEXACHROME;
    case NCOLOUR_PAGES: return ncolour;
    }
    return false;
}

bool takesColourspace(SERVER_COLOURSPACE page, std::span<const SERVER_COLOURSPACE> taken)
{
    if (std::ranges::count(taken, page)) return true;
    KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(page));
    return false;
}

bool takesColoursOrPlates(SERVER_COLOURSPACE page, std::span<const SERVER_COLOURSPACE> taken)
{
    // Plates are tested first, so they don't get logged as unsupported when the list lacks them.
    return page == CS_SEPARATIONS || takesColourspace(page, taken);
}

PAPERPROFILE profileOfInks(std::span<const BANDTYPE> inks, unsigned bits)
{
    PAPERPROFILE profile;
    for (const BANDTYPE ink : inks) {
        PAPERPROFILEBAND& band = profile.bands.emplace_back();
        band.bits = std::uint16_t(bits);
        // 2 bits give 4 levels. `bits` must stay below 16: at 16 the count of 65536 would wrap to
        // 0 in this field.
        band.levels = std::uint16_t(1u << bits);
        band.band_type = ink;
        if (ink == BAND_WHITE || ink == BAND_CLEAR) band.flags = PAPERBAND_SPECIAL;
    }
    return profile;
}

std::optional<PAPERPROFILE> choosePaperProfile(const PAGESETUP& pagesetup, const PROFILESOURCE& source)
{
    // Without a key the colour space isn't checked here, so a driver that needs this has to call
    // takesColourspace itself.
    if (!pagesetup.paper_profile_key.isSet()) return builtInProfile(pagesetup, source);
    if (!takesColourspace(pagesetup.colourspace, source.colourspaces)) return std::nullopt;
    std::optional<PAPERPROFILE> profile = KXGetDBFileUsingKey<TYPE_PAPERPROFILE>(pagesetup.paper_profile_key);
    if (!profile) {
        KXLOG(LOG_LEVEL_WARNING, "Warning: Selected paper profile not found, using built-in defaults");
        return builtInProfile(pagesetup, source);
    }
    const std::string objection = objectionTo(*profile, pagesetup, source);
    if (objection.empty()) return profile;
    // A profile that doesn't fit stops the choice instead of giving way to the built-in one, so
    // the user learns that the selection has to change.
    KXLOG(LOG_LEVEL_ERROR, "%s", objection.c_str());
    return std::nullopt;
}
