/*
 * Reports TONES for pictures of more than one bit that aren't plainly grey, and for shadings in
 * RGB.
 */
#include "tones.h"

namespace {

// Its black is black ink alone.
bool isGrey(QPDFObjectHandle space)
{
    if (!space.isArray()) return space.isNameAndEquals("/DeviceGray");
    if (space.getArrayNItems() < 2) return false;
    // Only the number of components counts here. An indexed space has no profile in this place, so
    // it isn't grey even over /DeviceGray.
    QPDFObjectHandle profile = space.getArrayItem(1);
    return profile.isStream() && profile.getDict().getKey("/N").isInteger() &&
           profile.getDict().getKey("/N").getIntValue() == 1;
}

}  // namespace

USES TONEFINDER::picture(QPDFObjectHandle picture)
{
    if (!picture.isStream() || isOneBit(picture.getDict())) return 0;
    return isGrey(picture.getDict().getKey("/ColorSpace")) ? 0 : TONES;
}

USES TONEFINDER::shading(QPDFObjectHandle shading)
{
    QPDFObjectHandle dictionary = shading.isStream() ? shading.getDict() : shading;
    return dictionary.isDictionary() && isRgb(dictionary.getKey("/ColorSpace")) ? TONES : 0;
}
