// Writes the sRGB profile of an installation to the file that is named.
#include <lcms2.h>

int main(int argc, char** argv)
{
    const cmsHPROFILE profile = cmsCreate_sRGBProfile();
    if (argc != 2 || !profile) return 1;
    const bool written = cmsSaveProfileToFile(profile, argv[1]);
    return cmsCloseProfile(profile) && written ? 0 : 1;
}
