/*
 * Converts lines of pixels between colour spaces by looking them up in tables sampled from an
 * exact transform. KXCMSInit settles on no table where colours stay as they are, one table for up
 * to four channels or a device link, or two tables that meet in L*a*b* for more inks. KXCMSConvert
 * follows that choice, and turns chunky pixels into planes and back around it. Chart lines bypass
 * the tables: the first one makes an exact transform from L*a*b*, which later ones share.
 */
#include "kxlib/colour/transform.h"

#include "kxlib/colour/grid.h"
#include "kxlib/colour/profile.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <cmath>
#include <cstring>

class KXCMS {
public:
    CMSREQUEST request;
    unsigned inputs = 0, outputs = 0;
    std::shared_ptr<const GRID> inks;  // from more than four inks to L*a*b*, or through a device link
    std::shared_ptr<const GRID> grid;  // the rest of the way; without both, colours stay as they are
    PROFILEPOINTER destination;        // null for a device link
    std::string content;
    mutable std::once_flag once;
    mutable std::unique_ptr<EXACTTRANSFORM> chart;  // from L*a*b*, when a chart asks for it
};
// The header leaves KXCMS opaque, so its deleter is defined here, where the type is complete.
void std::default_delete<KXCMS>::operator()(KXCMS* cms) const { delete cms; }

namespace {

constexpr unsigned labPoints = 129;  // most of L*a*b* lies outside any device

// The cache's name holds the bit depth and the transform's key, but neither points nor linear, so
// these two must follow from the same request and profiles. Null when no number of points fits.
std::shared_ptr<const GRID> tableOf(const EXACTTRANSFORM& exact, unsigned points, unsigned bits, unsigned linear,
                                    bool cached)
{
    points = fittingPoints(exact.inputs(), exact.outputs(), points);
    if (!points) {
        KXLOG(LOG_LEVEL_ERROR, "No table leads from %u to %u channels", exact.inputs(), exact.outputs());
        return nullptr;
    }
    const auto make = [&] {
        return makeGrid(
            exact.inputs(), exact.outputs(), points, bits,
            [&](const std::uint16_t* from, std::uint16_t* to, unsigned pixels) {
                return exact.convert(from, to, pixels);
            },
            linear);
    };
    return cached ? cachedGrid("icc " + std::to_string(bits) + ' ' + exact.key(), make) : make();
}

// The profile's own points, so that its table is met where it says something; or a whole part of their distance, while
// the table stays small.
unsigned pointsForInks(const EXACTTRANSFORM& exact)
{
    // Five inks with 5 points of their own have 4 steps. 9 and 13 points stay below 600000 nodes
    // (13^5 = 371293), 17 don't, so the answer is 13, and the old points are still among the new.
    // With 9 of their own, 17^5 is too many at once and they stay at 9.
    const unsigned own = std::max(exact.ownPoints(), 2u);
    unsigned finer = 1;
    while (std::pow((own - 1) * (finer + 1) + 1, exact.inputs()) < 600000) ++finer;
    return (own - 1) * finer + 1;
}

// Between planes that follow each other without gaps.
void convertPlanes(const KXCMS& cms, const void* from, void* to, unsigned pixels)
{
    const unsigned bits = cms.request.bits, sample = bits / 8;
    // Without inks there has to be a grid: KXCMSConvert has already dealt with the case of
    // neither.
    if (!cms.inks) {
        convertLine(*cms.grid, from, std::size_t{pixels} * sample, to, std::size_t{pixels} * sample, pixels);
        return;
    }
    constexpr unsigned block = 512;
    // Room for 16 channels. Each starts 512 samples after the one before, even in a short last
    // block, hence the stride of a sixteenth of the array.
    alignas(64) std::uint16_t inks[16 * block], lab[16 * block], answer[16 * block];
    for (unsigned first = 0; first < pixels; first += block) {
        const unsigned width = std::min(block, pixels - first);
        // Times 257 an 8-bit sample fills the 16-bit range exactly: 255 becomes 65535.
        for (std::size_t i = 0; i < cms.inputs; ++i)
            for (unsigned x = 0; x < width; ++x)
                inks[i * block + x] = bits == 16
                                          ? static_cast<const std::uint16_t*>(from)[i * pixels + first + x]
                                          : static_cast<std::uint16_t>(
                                                static_cast<const std::uint8_t*>(from)[i * pixels + first + x] * 257);
        convertLine(*cms.inks, inks, sizeof inks / 16, lab, sizeof lab / 16, width);
        if (cms.grid) convertLine(*cms.grid, lab, sizeof lab / 16, answer, sizeof answer / 16, width);
        // A device link has no second table, so what the first one left in lab is already the
        // final colour.
        const std::uint16_t* last = cms.grid ? answer : lab;
        for (std::size_t k = 0; k < cms.outputs; ++k)
            for (unsigned x = 0; x < width; ++x)
                if (bits == 16) static_cast<std::uint16_t*>(to)[k * pixels + first + x] = last[k * block + x];
                else static_cast<std::uint8_t*>(to)[k * pixels + first + x] = to8bit(last[k * block + x]);
    }
}

}  // namespace

std::unique_ptr<KXCMS> KXCMSInit(const CMSREQUEST& request)
{
    if (request.bits != 8 && request.bits != 16) {
        KXLOG(LOG_LEVEL_ERROR, "Colours have 8 or 16 bits, not %u", request.bits);
        return nullptr;
    }
    const auto exact = EXACTTRANSFORM::make(request);
    if (!exact) return nullptr;
    std::unique_ptr<KXCMS> cms(new KXCMS);
    cms->request = request;
    cms->inputs = exact->inputs();
    cms->outputs = exact->outputs();
    cms->destination = exact->destination();
    cms->content = exact->key();
    const bool cached = !request.benchmark;
    // With neither table set, KXCMSConvert copies the bytes. A benchmark goes on, or it would time
    // that copy.
    if (exact->isIdentity() && cached) return cms;

    if (cms->inputs <= 4) {
        // With 256 points each 8-bit level of a single channel has its own. Four channels at 33
        // points make 1185921 nodes, three at 57 only 185193.
        cms->grid = tableOf(*exact,
                            cms->inputs == 1                  ? 256
                            : cms->inputs == 4                ? 33
                            : request.source == cmsSigLabData ? labPoints
                                                              : 57,
                            request.bits, 0, cached);
        return cms->grid ? std::move(cms) : nullptr;
    }
    // So many inks leave few points to each. The way to L*a*b* is straight enough for that, the way on to a device
    // isn't.
    const unsigned linear = std::min(cms->inputs - 3, mostLinear);
    if (!cms->destination) {
        cms->inks = tableOf(*exact, pointsForInks(*exact), 16, linear, cached);
        return cms->inks ? std::move(cms) : nullptr;
    }
    CMSREQUEST to_lab = request, from_lab = request;
    to_lab.destination = from_lab.source = cmsSigLabData;
    // The tweak and the paper's white stay in the second half alone. Left in both, they would act
    // twice.
    to_lab.tweak = {};
    to_lab.white_point = {};
    const auto first = EXACTTRANSFORM::make(to_lab, exact->source(), labProfile()),
               second = EXACTTRANSFORM::make(from_lab, labProfile(), exact->destination());
    if (!first || !second) return nullptr;
    // Both tables have 16 bits even for 8-bit lines, since convertPlanes widens samples before
    // them and narrows them after.
    cms->inks = tableOf(*first, pointsForInks(*first), 16, linear, cached);
    cms->grid = tableOf(*second, labPoints, 16, 0, cached);
    return cms->inks && cms->grid ? std::move(cms) : nullptr;
}

int KXCMSConvert(const KXCMS& cms, const void* from, void* to, unsigned pixels)
{
    const std::size_t sample = cms.request.bits / 8;
    if (!cms.grid && !cms.inks) {
        std::memcpy(to, from, pixels * cms.outputs * sample);
        return 0;
    }
    if (cms.request.planar) {
        convertPlanes(cms, from, to, pixels);
        return 0;
    }
    constexpr unsigned block = 512;
    alignas(64) std::uint16_t planes[16 * block], answers[16 * block];
    for (unsigned x = 0; x < pixels; x += block) {
        const unsigned width = std::min(block, pixels - x);
        KX_pixelToInterleavedLine(static_cast<const std::uint8_t*>(from) + x * cms.inputs * sample, planes, width, 1,
                                  cms.inputs, cms.request.bits);
        // The block's planes are packed by its own width, so width is also their distance, down to
        // a short last block.
        convertPlanes(cms, planes, answers, width);
        KX_interleavedLineToPixel(answers, static_cast<std::uint8_t*>(to) + x * cms.outputs * sample, width, 1,
                                  cms.outputs, cms.request.bits);
    }
    return 0;
}

unsigned KXCMSGridPoints(const KXCMS& cms) { return cms.grid && !cms.inks ? cms.grid->points : 0; }
const std::string& KXCMSContent(const KXCMS& cms) { return cms.content; }

int KXCMSLabToLine(const KXCMS& cms, const unsigned* lab, unsigned width, void* to, unsigned pixels)
{
    // The object is const and shared by threads, so call_once lets one of them make the transform
    // while others wait. A failure isn't tried again: chart stays null and each later call returns
    // -1.
    std::call_once(cms.once, [&] {
        if (!cms.destination) return;
        CMSREQUEST request = cms.request;
        request.source = cmsSigLabData;
        request.source_profile.clear();
        request.tweak = {};
        // What is measured must look as it says. Other intents change colours on purpose.
        request.retain_black = request.black_point = false;
        if (request.intent != INTENT_ABSOLUTE_COLORIMETRIC) request.intent = INTENT_RELATIVE_COLORIMETRIC;
        request.white_point = {};
        cms.chart = EXACTTRANSFORM::make(request, labProfile(), cms.destination);
    });
    if (!cms.chart) {
        KXLOG(LOG_LEVEL_ERROR, "A chart needs an output profile");
        return -1;
    }
    std::uint16_t answer[16];
    const unsigned* before = nullptr;  // patches are wide: one conversion does for many pixels
    for (unsigned x = 0; x < std::min(width, pixels); ++x, lab += 3) {
        if (!lab[0]) continue;
        // The last converted colour is remembered across skipped pixels too, as answer still holds
        // its result.
        if (!before || !std::equal(lab, lab + 3, before)) {
            const std::uint16_t colour[3] = {static_cast<std::uint16_t>(lab[0]), static_cast<std::uint16_t>(lab[1]),
                                             static_cast<std::uint16_t>(lab[2])};
            if (cms.chart->convert(colour, answer, 1) != 0) return -1;
            before = lab;
        }
        // Planes are written here whatever request.planar says, and they lie `pixels` apart even
        // where width is smaller.
        for (std::size_t k = 0; k < cms.outputs; ++k)
            if (cms.request.bits == 16) static_cast<std::uint16_t*>(to)[k * pixels + x] = answer[k];
            else static_cast<std::uint8_t*>(to)[k * pixels + x] = to8bit(answer[k]);
    }
    return 0;
}

std::array<double, 3> ICCTweakGetWhitepointUsingKey(KXKEYTO<TYPE_ICCTWEAKSET> key)
{
    // An unset key and a record that isn't found both end in zeros.
    const auto set = key.isSet() ? KXGetDBFileUsingKey(key) : std::nullopt;
    return set ? set->white_point : std::array<double, 3>{};
}
