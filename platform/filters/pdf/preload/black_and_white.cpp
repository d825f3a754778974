#include "black_and_white.h"

#include "no_text.h"
#include "replaced.h"
#include "samples.h"
#include "tints.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <unistd.h>

namespace {

constexpr unsigned FULL = 65535, STEP = 257;  // of 8 bits

// They mark the transforms: the context is all that one can be asked for.
const cmsContext grey_to_black = cmsCreateContext(nullptr, nullptr);  // all greys are black ink alone
const cmsContext to_no_text = cmsCreateContext(nullptr, nullptr);     // the same, and full black is told from text
const cmsContext text_to_inks = cmsCreateContext(nullptr, nullptr);   // only full black is
const cmsContext grey_to_light = cmsCreateContext(nullptr, nullptr);  // full black is all inks
const cmsContext lab_to_inks = cmsCreateContext(nullptr, nullptr);
const cmsContext black_to_light = cmsCreateContext(nullptr, nullptr);  // black ink alone is an even grey
const cmsContext grey_to_mask = cmsCreateContext(nullptr, nullptr);    // of so many per cent lets so many through
const cmsContext to_tints = cmsCreateContext(nullptr, nullptr);   // greys and black ink alone are light as in tints.h,
const cmsContext to_marked = cmsCreateContext(nullptr, nullptr);  // and full black is MARKED_BLACK
const cmsContext to_blending = cmsCreateContext(nullptr, nullptr);  // only full black is other than on a screen: marked
const cmsContext marks[] = {grey_to_black,  to_no_text,   text_to_inks, grey_to_light, lab_to_inks,
                            black_to_light, grey_to_mask, to_tints,     to_marked,     to_blending};

// Ghostscript asks with intents of their own for the colours of text and of pictures (interpreter.cpp).
bool isText(cmsUInt32Number intent)
{
    return intent >= INTENT_PRESERVE_K_ONLY_PERCEPTUAL && intent <= INTENT_PRESERVE_K_ONLY_SATURATION;
}
bool isPicture(cmsUInt32Number intent) { return usualIntent(intent) != intent; }

bool blackInkIsBlack()
{
    static const bool set = std::getenv("KX_BLACK_INK_IS_BLACK") != nullptr;
    return set;
}

bool blackInkIsMarked()
{
    static const bool set = std::getenv("KX_MARK_BLACK_INK") != nullptr;
    return set;
}

const TINTS& tints()
{
    static const TINTS made =
        lightOfTints("press.icc", "rgb.icc", unsigned(std::atoi(std::getenv("KX_MARK_BLACK_INK"))),
                     std::getenv("KX_BLACK_POINT") != nullptr);
    return made;
}

// Of a grey, and of black ink alone that leaves as much light.
std::uint16_t lightOfGrey(cmsContext mark, unsigned grey, unsigned channel)
{
    const bool is_marked = grey == 0 && (mark == to_marked || mark == to_blending);
    if (!is_marked && (mark == black_to_light || mark == to_blending)) return std::uint16_t(grey);
    const LIGHT& light = is_marked ? MARKED_BLACK : tints()[(grey + STEP / 2) / STEP];
    return std::uint16_t(light[channel] * STEP);
}

// What is nearly black ink alone lies between, so that pictures stay smooth.
void convertBlackToLight(cmsHTRANSFORM transform, const SAMPLES& inks, const SAMPLES& light, cmsUInt32Number pixels)
{
    constexpr int near = 8 * STEP;
    const cmsContext mark = cmsGetTransformContextID(transform);
    const cmsUInt32Number in = cmsGetTransformInputFormat(transform), out = cmsGetTransformOutputFormat(transform);
    std::uint8_t black_bytes[16] = {}, grey_bytes[16] = {};
    const SAMPLES black(in, black_bytes, 1), grey(out, grey_bytes, 1);
    for (unsigned pixel = 0; pixel < pixels; ++pixel) {
        const unsigned tint = inks.get(pixel, 3);
        const int others = int(std::max({inks.get(pixel, 0), inks.get(pixel, 1), inks.get(pixel, 2)}));
        const int distance = others + (mark == to_blending ? int(FULL - tint) : 0);
        if (tint == 0 || distance >= near) continue;
        if (distance == 0) {
            for (unsigned channel = 0; channel < 3; ++channel)
                light.put(pixel, channel, lightOfGrey(mark, FULL - tint, channel));
            continue;
        }
        black.put(0, 3, std::uint16_t(tint));
        REPLACED(cmsDoTransform)(transform, black_bytes, grey_bytes, 1);
        for (unsigned channel = 0; channel < 3; ++channel) {
            const int change = int(lightOfGrey(mark, FULL - tint, channel)) - int(grey.get(0, channel));
            const int changed = int(light.get(pixel, channel)) + change * (near - distance) / near;
            light.put(pixel, channel, std::uint16_t(std::clamp(changed, 0, int(FULL))));
        }
    }
}

bool isBlackAlone(cmsHTRANSFORM grey)
{
    const std::uint16_t black = 0;
    std::uint16_t inks[4];
    REPLACED(cmsDoTransform)(grey, &black, inks, 1);
    return inks[0] == 0 && inks[1] == 0 && inks[2] == 0 && inks[3] > FULL / 2;
}

}  // namespace

bool inksAreSeenAsLight()
{
    static const bool set = std::getenv("KX_INKS_ARE_SEEN_AS_LIGHT") != nullptr;
    return set;
}

cmsUInt32Number usualIntent(cmsUInt32Number intent)
{
    constexpr cmsUInt32Number first = INTENT_PRESERVE_K_PLANE_PERCEPTUAL, last = INTENT_PRESERVE_K_PLANE_SATURATION;
    return intent >= first && intent <= last ? intent - first : intent;
}

cmsHTRANSFORM createKeepingTransform(cmsHPROFILE from, cmsUInt32Number in, cmsHPROFILE to, cmsUInt32Number out,
                                     cmsUInt32Number intent, cmsUInt32Number flags)
{
    const auto create = [&](cmsContext mark) {
        return REPLACED(cmsCreateTransformTHR)(mark, from, in, to, out, usualIntent(intent), flags);
    };
    if (T_BYTES(in) != 2 || T_BYTES(out) != 2) return nullptr;
    const cmsColorSpaceSignature source = cmsGetColorSpace(from), result = cmsGetColorSpace(to);
    // Ghostscript's threads draw what lies ready, where only large pictures still have colours to be converted. Grey
    // ones that blend have a profile of their own (interpreter.cpp); of CMYK ones nobody knows.
    const bool is_grey = source == cmsSigGrayData,
               is_picture = isPicture(intent) || (is_grey && ::gettid() != ::getpid());
    if (result == cmsSigRgbData && blackInkIsMarked()) {
        const bool blends = !(flags & cmsFLAGS_BLACKPOINTCOMPENSATION);  // see interpreter.cpp
        flags |= cmsFLAGS_BLACKPOINTCOMPENSATION;
        // Colours with a profile of the document's are left to it, but for the full black of a text.
        if (source != cmsSigCmykData && !isDeviceGrey(from))
            return create(is_grey && !is_picture ? to_blending : nullptr);
        return create(blends ? to_blending : is_picture ? to_tints : to_marked);
    }
    if (source == cmsSigCmykData && result == cmsSigRgbData && blackInkIsBlack()) return create(black_to_light);
    if (source == cmsSigGrayData && result == cmsSigGrayData) return create(grey_to_mask);
    if (result != cmsSigCmykData || intent == INTENT_ABSOLUTE_COLORIMETRIC) return nullptr;
    if (source == cmsSigLabData) return create(lab_to_inks);
    if (is_grey) {
        if (inksAreSeenAsLight()) return create(grey_to_light);
        const cmsHTRANSFORM grey = create(is_picture ? to_no_text : grey_to_black);
        if (!grey || isBlackAlone(grey)) return grey;
        cmsDeleteTransform(grey);
    }
    if ((!is_grey && source != cmsSigRgbData) || !isText(intent)) return nullptr;
    flags |= cmsFLAGS_NOOPTIMIZE;  // a table takes longer than the few colours of a text
    return create(text_to_inks);
}

bool convertKeeping(cmsHTRANSFORM transform, const void* from, void* to, cmsUInt32Number pixels)
{
    const cmsContext mark = cmsGetTransformContextID(transform);
    if (std::ranges::find(marks, mark) == std::end(marks)) return false;
    const cmsUInt32Number in = cmsGetTransformInputFormat(transform), out = cmsGetTransformOutputFormat(transform);
    const unsigned channels = T_CHANNELS(in);
    const bool known = SAMPLES::known(in, channels) && SAMPLES::known(out, T_CHANNELS(out));
    if ((mark != grey_to_black && mark != to_no_text && mark != grey_to_mask) || !known)
        REPLACED(cmsDoTransform)(transform, from, to, pixels);
    if (!known) return true;
    const SAMPLES source(in, from, pixels), inks(out, to, pixels);
    const bool is_light = mark == black_to_light || mark == to_tints || mark == to_marked || mark == to_blending;
    if (is_light && channels == 4) {
        convertBlackToLight(transform, source, inks, pixels);
        return true;
    }
    const auto put = [&inks](unsigned pixel, unsigned colours, unsigned black) {
        for (unsigned ink = 0; ink < 3; ++ink) inks.put(pixel, ink, std::uint16_t(colours));
        inks.put(pixel, 3, std::uint16_t(black));
    };
    const auto isBlack = [&](unsigned pixel) {
        unsigned light = 0;
        for (unsigned channel = 0; channel < channels; ++channel) light |= source.get(pixel, channel);
        return light == 0;
    };
    const auto isNear = [&source](unsigned pixel, unsigned channel, unsigned value) {
        const unsigned is = source.get(pixel, channel);
        return is + STEP > value && is < value + STEP;
    };
    // A stencil's colour comes alone, before the threads draw it, and its shape may be a word. (So do the greys of a
    // coarse picture on a small page, which can't be told from it.)
    const bool is_stencil = pixels == 1 && ::gettid() == ::getpid();
    constexpr unsigned neutral = 128 * STEP;  // of a* and b*
    for (unsigned pixel = 0; pixel < pixels; ++pixel)
        if (mark == grey_to_mask) inks.put(pixel, 0, std::uint16_t(source.get(pixel, 0)));
        else if (is_light) {
            if (mark == to_blending && !isBlack(pixel)) continue;
            for (unsigned channel = 0; channel < 3; ++channel)
                inks.put(pixel, channel, lightOfGrey(mark, source.get(pixel, 0), channel));
        } else if (mark == grey_to_black || mark == to_no_text) {
            const unsigned grey = source.get(pixel, 0);
            put(pixel, 0, FULL - grey);
            if (mark == to_no_text && grey == 0 && !is_stencil) inks.put(pixel, 0, NO_TEXT);
        } else if (mark == text_to_inks && isBlack(pixel)) put(pixel, 0, FULL);
        else if (mark == grey_to_light && isBlack(pixel)) put(pixel, FULL, FULL);
        else if (mark == lab_to_inks && isNear(pixel, 0, FULL) && isNear(pixel, 1, neutral) &&
                 isNear(pixel, 2, neutral))
            put(pixel, 0, 0);
    return true;
}
