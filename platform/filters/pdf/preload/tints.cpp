/*
 * Works out the RGB look of the 256 tints of black ink by sending each through an lcms2 transform
 * from the press profile to the RGB profile. The table starts zeroed and stays so if a profile or
 * the transform can't be had; whatever was opened is closed at the end.
 */
#include "tints.h"

#include <lcms2.h>

TINTS lightOfTints(const std::string& press_profile, const std::string& rgb_profile, unsigned intent, bool black_point)
{
    TINTS tints{};
    cmsHPROFILE profiles[] = {cmsOpenProfileFromFile(press_profile.c_str(), "r"),
                              cmsOpenProfileFromFile(rgb_profile.c_str(), "r")};
    if (profiles[0] && profiles[1]) {
        cmsBool compensates[] = {black_point, black_point};
        cmsUInt32Number intents[] = {intent, intent};
        cmsFloat64Number adaptation[] = {1, 1};
        // By this name, since Ghostscript's own way to a transform leads through the preloaded library.
        if (const cmsHTRANSFORM transform =
                cmsCreateExtendedTransform(nullptr, 2, profiles, compensates, intents, adaptation, nullptr, 0,
                                           TYPE_CMYK_8, TYPE_RGB_8, cmsFLAGS_NOOPTIMIZE)) {
            for (unsigned grey = 0; grey < tints.size(); ++grey) {
                // Index 0 is full ink, 255, and index 255 is bare paper, 0.
                const std::uint8_t inks[] = {0, 0, 0, std::uint8_t(255 - grey)};
                cmsDoTransform(transform, inks, tints[grey].data(), 1);
            }
            cmsDeleteTransform(transform);
        }
    }
    for (const cmsHPROFILE profile : profiles)
        if (profile) cmsCloseProfile(profile);
    return tints;
}
