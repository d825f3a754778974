// Writes the sRGB profile of an installation to the file that is named.
#include <lcms2.h>

int main(int argc, char** argv)
{
    const cmsHPROFILE profile = cmsCreate_sRGBProfile();
    return argc == 2 && profile && cmsSaveProfileToFile(profile, argv[1]) ? 0 : 1;
}
