#include "black_and_white.h"

#include "replaced.h"
#include "samples.h"

namespace {

constexpr unsigned FULL = 65535, STEP = 257;  // of 8 bits

// They mark the transforms: the context is all that one can be asked for.
const cmsContext grey_to_black = cmsCreateContext(nullptr, nullptr);
const cmsContext lab_to_inks = cmsCreateContext(nullptr, nullptr);
const cmsContext grey_to_inks = cmsCreateContext(nullptr, nullptr);

// Grey becomes colour inks as well where they are seen as light in the end.
bool isBlackAlone(cmsHTRANSFORM grey)
{
    const std::uint16_t black = 0;
    std::uint16_t inks[4];
    REPLACED(cmsDoTransform)(grey, &black, inks, 1);
    return inks[0] == 0 && inks[1] == 0 && inks[2] == 0 && inks[3] > FULL / 2;
}

}  // namespace

cmsHTRANSFORM createKeepingTransform(cmsHPROFILE from, cmsUInt32Number in, cmsHPROFILE to, cmsUInt32Number out,
                                     cmsUInt32Number intent, cmsUInt32Number flags)
{
    const auto create = [&](cmsContext mark) {
        return REPLACED(cmsCreateTransformTHR)(mark, from, in, to, out, intent, flags);
    };
    if (T_BYTES(in) != 2 || T_BYTES(out) != 2) return nullptr;
    const cmsColorSpaceSignature source = cmsGetColorSpace(from), result = cmsGetColorSpace(to);
    if (result != cmsSigCmykData || intent == INTENT_ABSOLUTE_COLORIMETRIC) return nullptr;
    if (source == cmsSigLabData) return create(lab_to_inks);
    if (source != cmsSigGrayData) return nullptr;
    const cmsHTRANSFORM grey = create(grey_to_black);
    if (!grey || isBlackAlone(grey)) return grey;
    cmsDeleteTransform(grey);
    return create(grey_to_inks);
}

bool convertKeeping(cmsHTRANSFORM transform, const void* from, void* to, cmsUInt32Number pixels)
{
    const cmsContext mark = cmsGetTransformContextID(transform);
    if (mark != grey_to_black && mark != grey_to_inks && mark != lab_to_inks) return false;
    const cmsUInt32Number in = cmsGetTransformInputFormat(transform), out = cmsGetTransformOutputFormat(transform);
    const bool known = SAMPLES::known(in, mark == lab_to_inks ? 3 : 1) && SAMPLES::known(out, 4);
    if (mark != grey_to_black || !known) REPLACED(cmsDoTransform)(transform, from, to, pixels);
    if (!known) return true;
    const SAMPLES source(in, from, pixels), inks(out, to, pixels);
    const auto put = [&inks](unsigned pixel, unsigned colours, unsigned black) {
        for (unsigned ink = 0; ink < 3; ++ink) inks.put(pixel, ink, std::uint16_t(colours));
        inks.put(pixel, 3, std::uint16_t(black));
    };
    const auto isNear = [&source](unsigned pixel, unsigned channel, unsigned value) {
        const unsigned is = source.get(pixel, channel);
        return is + STEP > value && is < value + STEP;
    };
    constexpr unsigned neutral = 128 * STEP;  // of a* and b*
    for (unsigned pixel = 0; pixel < pixels; ++pixel)
        if (mark == grey_to_black) put(pixel, 0, FULL - source.get(pixel, 0));
        else if (mark == grey_to_inks && source.get(pixel, 0) == 0) put(pixel, FULL, FULL);
        else if (mark == lab_to_inks && isNear(pixel, 0, FULL) && isNear(pixel, 1, neutral) &&
                 isNear(pixel, 2, neutral))
            put(pixel, 0, 0);
    return true;
}
