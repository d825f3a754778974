/*
 * Loads the paper profile that a page set-up names and tests it step by step against what the
 * driver asks for. The first test that fails is logged and ends the search. A refusal after
 * loading also empties the caller's profile, whereas a set-up without a key, or with a colour
 * space that isn't listed, leaves it as it was.
 */
#include "plugins/drivers/common/stored_profile.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/store/store.h"

#include <algorithm>

STOREDPROFILE findStoredProfile(const PAGESETUP& pagesetup, const STOREDPROFILECHECK& check, std::optional<PAPERPROFILE>& profile)
{
    if (!pagesetup.paper_profile_key.isSet())
        return STOREDPROFILE::NONE;
    if (std::ranges::find(check.colourspaces, pagesetup.colourspace) == check.colourspaces.end()) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(pagesetup.colourspace));
        return STOREDPROFILE::REFUSED;
    }
    profile = KXGetDBFileUsingKey<TYPE_PAPERPROFILE>(pagesetup.paper_profile_key);
    if (!profile) {
        KXLOG(LOG_LEVEL_WARNING, "Warning: Selected paper profile not found, using built-in defaults");
        return STOREDPROFILE::NONE;
    }

    const auto refuse = [&](const char* reason, const char* advice) {
        KXLOG(LOG_LEVEL_ERROR, "Error: selected paper profile%s%s%s", reason, *advice ? ". " : "", advice);
        profile.reset();
        return STOREDPROFILE::REFUSED;
    };
    // Has to come before the test for complete dots, which reads the front band.
    if (profile->bands.empty())
        return refuse(" seems to be damaged", check.advice);
    if (profile->driver_file_name != check.driver_file_name)
        return refuse(" is for a different printer driver", check.advice);
    if (profile->x_resolution != pagesetup.x_resolution || profile->y_resolution != pagesetup.y_resolution)
        return refuse(" is incompatible with current colourspace (resolution mismatch)", check.advice);
    // The callback gets null when the profile holds no options. Its text stands for itself, so no
    // advice follows.
    if (check.objection)
        if (const char* const objection = check.objection(profile->driver_options ? &*profile->driver_options : nullptr))
            return refuse(objection, "");
    if (check.same_colourspace && profile->colourspace != pagesetup.colourspace)
        return refuse(" is incompatible with current colourspace", check.advice);
    // Looks at the first band only: 4 levels need 4 dot values.
    if (check.complete_dots && profile->bands.front().dot_values.size() != profile->bands.front().levels)
        return refuse(" is corrupt(screenlevels != sizeof(dotsizes)", check.advice);
    return STOREDPROFILE::FITS;
}
