#include "kxlib/colour/transform.h"

#include "kxlib/colour/grid.h"
#include "kxlib/colour/profile.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"

#include <algorithm>
#include <cstring>

class KXCMS {
public:
    CMSREQUEST request;
    unsigned   inputs = 0, outputs = 0;
    std::shared_ptr<const GRID> grid;           // null: colours stay as they are
    PROFILEPOINTER destination;                 // null for a device link
    mutable std::once_flag once;
    mutable std::unique_ptr<EXACTTRANSFORM> chart;      // from L*a*b*, when a chart asks for it
};
void std::default_delete<KXCMS>::operator()(KXCMS* cms) const { delete cms; }

namespace {

unsigned pointsFor(const EXACTTRANSFORM& exact)
{
    switch (exact.inputs()) {
    case 1: return 256;
    case 2: case 3: return 49;
    case 4: return 33;
    default: return exact.ownPoints() ? exact.ownPoints() : 17;
    }
}

}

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
    if (exact->isIdentity() && !request.benchmark) return cms;

    const unsigned points = fittingPoints(exact->inputs(), exact->outputs(), pointsFor(*exact));
    if (!points) {
        KXLOG(LOG_LEVEL_ERROR, "No table leads from %u to %u channels", exact->inputs(), exact->outputs());
        return nullptr;
    }
    const auto make = [&] {
        return makeGrid(exact->inputs(), exact->outputs(), points, request.bits,
                        [&](const std::uint16_t* from, std::uint16_t* to, unsigned pixels) { return exact->convert(from, to, pixels); });
    };
    cms->grid = request.benchmark ? make() : cachedGrid("icc " + std::to_string(request.bits) + ' ' + exact->key(), make);
    return cms->grid ? std::move(cms) : nullptr;
}

int KXCMSConvert(const KXCMS& cms, const void* from, void* to, unsigned pixels)
{
    const std::size_t sample = cms.request.bits / 8;
    if (!cms.grid) {
        std::memcpy(to, from, pixels * cms.outputs * sample);
        return 0;
    }
    if (cms.request.planar) {
        convertLine(*cms.grid, from, pixels * sample, to, pixels * sample, pixels);
        return 0;
    }
    constexpr unsigned block = 512;
    alignas(64) std::uint16_t planes[16 * block], answers[16 * block];
    for (unsigned x = 0; x < pixels; x += block) {
        const unsigned width = std::min(block, pixels - x);
        KX_pixelToInterleavedLine(static_cast<const std::uint8_t*>(from) + x * cms.inputs * sample, planes, width, 1, cms.inputs, cms.request.bits);
        convertLine(*cms.grid, planes, width * sample, answers, width * sample, width);
        KX_interleavedLineToPixel(answers, static_cast<std::uint8_t*>(to) + x * cms.outputs * sample, width, 1, cms.outputs, cms.request.bits);
    }
    return 0;
}

int KXCMSLabToLine(const KXCMS& cms, const unsigned* lab, unsigned width, void* to, unsigned pixels)
{
    std::call_once(cms.once, [&] {
        if (!cms.destination) return;
        CMSREQUEST request = cms.request;
        request.source = cmsSigLabData;
        request.source_profile.clear();
        request.tweak = {};
        request.retain_black = false;
        request.white_point = {};
        cms.chart = EXACTTRANSFORM::make(request, labProfile(), cms.destination);
    });
    if (!cms.chart) {
        KXLOG(LOG_LEVEL_ERROR, "A chart needs an output profile");
        return -1;
    }
    std::uint16_t answer[16];
    const unsigned* before = nullptr;           // patches are wide: one conversion does for many pixels
    for (unsigned x = 0; x < std::min(width, pixels); ++x, lab += 3) {
        if (!lab[0]) continue;
        if (!before || !std::equal(lab, lab + 3, before)) {
            const std::uint16_t colour[3] = {static_cast<std::uint16_t>(lab[0]), static_cast<std::uint16_t>(lab[1]), static_cast<std::uint16_t>(lab[2])};
            if (cms.chart->convert(colour, answer, 1) != 0) return -1;
            before = lab;
        }
        for (std::size_t k = 0; k < cms.outputs; ++k)
            if (cms.request.bits == 16) static_cast<std::uint16_t*>(to)[k * pixels + x] = answer[k];
            else static_cast<std::uint8_t*>(to)[k * pixels + x] = to8bit(answer[k]);
    }
    return 0;
}
