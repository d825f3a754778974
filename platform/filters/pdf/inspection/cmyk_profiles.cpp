#include "cmyk_profiles.h"

USES CMYKPROFILES::resources(QPDFObjectHandle all)
{
    QPDFObjectHandle spaces = all.getKey("/ColorSpace");
    if (spaces.isDictionary() && spaces.hasKey("/DefaultCMYK")) with_default_.push_back(spaces);
    return 0;
}

USES CMYKPROFILES::colourSpace(SPACEPLACE place)
{
    if (isCmykByProfile(place.space())) with_profile_.push_back(place);
    return 0;
}

bool CMYKPROFILES::change()
{
    for (SPACEPLACE& place : with_profile_) place.replace(QPDFObjectHandle::newName("/DeviceCMYK"));
    // The name must stay, since drawings and pictures may use it as that of any other colour space.
    for (QPDFObjectHandle& spaces : with_default_)
        spaces.replaceKey("/DefaultCMYK", QPDFObjectHandle::newName("/DeviceCMYK"));
    return !with_profile_.empty() || !with_default_.empty();
}
