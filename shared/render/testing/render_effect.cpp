// An effect that does what the job's name asks for: "frame" puts 2 lines above and below and 3 pixels beside the page,
// "half" makes one line of two, "big" wants more than a line can hold, "idle" has nothing to do.
#include "kxlib/plugins/render_effect.h"

#include <algorithm>

struct EFFECTOFPAGE {
    bool frame = false, half = false;
    unsigned page_height = 0;
    bool first_seen = false;
};

std::optional<RENDEREFFECTINFO> RenderEffectGetInfo()
{
    return RENDEREFFECTINFO{.display_name = "Frame", .version = "1"};
}

void* RenderEffectInit(RENDEREFFECTGEOMETRY& geometry, KXKEYTO<TYPE_USERGUI>, const KXJOB& job, const PAGESETUP&)
{
    const auto asked = [&job](const char* word) { return job.name.find(word) != std::string::npos; };
    auto* const effect =
        new EFFECTOFPAGE{.frame = asked("frame"), .half = asked("half"), .page_height = geometry.height};
    if (effect->frame) {
        geometry.width += 6;
        geometry.height += 4;
        geometry.x_offset -= 3;
        geometry.y_offset -= 2;
    }
    if (effect->half) geometry.height /= 2;
    if (asked("big")) geometry.width = 0x7FFFFFFF;
    geometry.no_work = asked("idle");
    return effect;
}

int RenderEffectReadScanline(void* handle, const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line)
{
    EFFECTOFPAGE& effect = *static_cast<EFFECTOFPAGE*>(handle);
    if (effect.half && (effect.first_seen = !effect.first_seen)) return 1;
    const unsigned margin = effect.frame ? 3 : 0;
    const bool page = !effect.frame || (line >= 2 && line < effect.page_height + 2);
    for (unsigned channel = 0; channel < output.channels; ++channel) {
        std::fill_n(output.plane(channel), output.width, std::uint8_t{200});
        if (page) std::copy_n(input.plane(channel), input.width, output.plane(channel) + margin);
    }
    return 0;
}

void RenderEffectDestroy(void* handle) { delete static_cast<EFFECTOFPAGE*>(handle); }
std::optional<USERGUI> RenderEffectGetCustomData(KXKEYTO<TYPE_USERGUI>) { return {}; }
int RenderEffectPutCustomData(KXKEYTO<TYPE_USERGUI>, const USERGUI&) { return -1; }
