// Whether a document's colour profile can be used.

#include "tasks.h"

#include "kxlib/colour/icc.h"

#include <array>
#include <fstream>
#include <iterator>
#include <lcms2.h>

namespace {

bool canConvert(cmsHPROFILE from, cmsHPROFILE to, cmsUInt32Number intent)
{
    // Two bytes a sample match the 16-bit arrays below, which have room for as many channels as
    // lcms2 supports.
    const cmsHTRANSFORM transform = cmsCreateTransform(from, cmsFormatterForColorspaceOfProfile(from, 2, FALSE), to,
                                                       cmsFormatterForColorspaceOfProfile(to, 2, FALSE), intent,
                                                       cmsFLAGS_NOOPTIMIZE | cmsFLAGS_BLACKPOINTCOMPENSATION);
    if (!transform) return false;
    const std::array<std::uint16_t, cmsMAXCHANNELS> black{};
    std::array<std::uint16_t, cmsMAXCHANNELS> converted;
    // One colour is converted just to see that it runs; the result is not looked at.
    cmsDoTransform(transform, black.data(), converted.data(), 1);
    cmsDeleteTransform(transform);
    return true;
}

}  // namespace

bool isUsableProfile(const std::vector<unsigned char>& profile)
{
    const cmsHPROFILE own = cmsOpenProfileFromMem(profile.data(), cmsUInt32Number(profile.size()));
    if (!own) return false;
    // Called for the attempt alone: its result plays no part in the answer.
    iccDescription(profile);
    const cmsHPROFILE lab = cmsCreateLab4Profile(nullptr);
    bool usable = false;
    for (const cmsUInt32Number intent :
         {INTENT_PERCEPTUAL, INTENT_RELATIVE_COLORIMETRIC, INTENT_SATURATION, INTENT_ABSOLUTE_COLORIMETRIC}) {
        // The result is ignored, so a profile that can't convert from Lab may still be usable.
        canConvert(lab, own, intent);  // many have no tables for that
        const bool converts = canConvert(own, lab, intent);
        // All four intents are tried in both directions, but only the relative colorimetric one
        // from the profile to Lab decides.
        if (intent == INTENT_RELATIVE_COLORIMETRIC) usable = converts;
    }
    for (const cmsHPROFILE opened : {own, lab}) cmsCloseProfile(opened);
    return usable;
}

int tryProfile(std::istream&, const std::string& path, OUTPUT& output)
{
    std::ifstream file(path, std::ios::binary);
    const std::vector<unsigned char> profile{std::istreambuf_iterator<char>(file), {}};
    // A file that can't be opened gives an empty profile, which lcms2 refuses. The answer is then
    // 0, while the task itself still succeeds.
    const std::uint8_t usable = isUsableProfile(profile);
    output.write(&usable, sizeof usable);
    output.flush();
    return 0;
}
