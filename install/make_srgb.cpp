// Writes the sRGB profile of an installation, and a grey profile with the same tone curve, to the files that are named.
#include <lcms2.h>

static bool save(cmsHPROFILE profile, const char* path)
{
    return profile && cmsSaveProfileToFile(profile, path) && cmsCloseProfile(profile);
}

int main(int argc, char** argv)
{
    const cmsHPROFILE rgb = cmsCreate_sRGBProfile();
    if (argc != 3 || !rgb) return 1;
    const auto* const curve = static_cast<const cmsToneCurve*>(cmsReadTag(rgb, cmsSigGreenTRCTag));
    const cmsHPROFILE grey = cmsCreateGrayProfile(cmsD50_xyY(), curve);
    return save(rgb, argv[1]) && save(grey, argv[2]) ? 0 : 1;
}
