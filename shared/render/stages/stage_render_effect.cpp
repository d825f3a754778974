#include "kxlib/colour/spaces.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/table.h"
#include "shared/render/hosts/plugin_entry.h"
#include "shared/render/stages/stages.h"

#include <algorithm>

namespace {

// A plug-in that changes one page.
class EFFECT {
public:
    EFFECT() = default;
    EFFECT(const EFFECT&) = delete;
    EFFECT& operator=(const EFFECT&) = delete;
    ~EFFECT()
    {
        if (effect_) destroy_(effect_);
    }

    // False after logging. An effect with settings that can't be read and stored is no complete plug-in.
    bool load(const RENDEREFFECTINFO& info)
    {
        module_.reset(KXDllOpen(rendereffects, info.file_name));
        if (!module_) {
            KXLOG(LOG_LEVEL_ERROR, "plugin %s failed to load", info.file_name.c_str());
            return false;
        }
        const auto bind = [&]<class Function>(Function*& to, const char* name) {
            to = KXDllSymbol<Function>(module_.get(), name);
            if (!to) KXLOG(LOG_LEVEL_ERROR, "Cannot find %s in plugin %s", name, info.file_name.c_str());
            return to != nullptr;
        };
        if (!bind(init_, "RenderEffectInit") || !bind(destroy_, "RenderEffectDestroy") ||
            !bind(read_, "RenderEffectReadScanline"))
            return false;
        void (*unused)() = nullptr;
        return !(info.flags & RENDEREFFECT_SETTINGS) ||
               (bind(unused, "RenderEffectGetCustomData") && bind(unused, "RenderEffectPutCustomData"));
    }
    bool begin(RENDEREFFECTGEOMETRY& geometry, KXKEYTO<TYPE_USERGUI> settings_key, const KXJOB& job,
               const PAGESETUP& pagesetup)
    {
        effect_ = init_(geometry, settings_key, job, pagesetup);
        return effect_ != nullptr;
    }
    int read(const SCANLINEBUF& input) { return read_(effect_, input, *line, lines_done); }

    std::unique_ptr<SCANLINEBUF> line;  // what it gives; begins empty and keeps its pixels from call to call
    unsigned height = 0, lines_done = 0;
    int y_offset = 0;

private:
    PLUGIN module_;
    void* effect_ = nullptr;
    decltype(&::RenderEffectInit) init_ = nullptr;
    decltype(&::RenderEffectDestroy) destroy_ = nullptr;
    decltype(&::RenderEffectReadScanline) read_ = nullptr;
};

// An effect may enlarge the page or cut it, within what a line can hold.
bool usable(const RENDEREFFECTGEOMETRY& geometry)
{
    constexpr std::uint64_t most_bytes = 1U << 30;
    const std::uint64_t line = std::uint64_t{geometry.width} * geometry.channels * ((geometry.bits + 7) / 8);
    return line && line <= most_bytes && geometry.height && geometry.height <= 0x7FFFFFFF && geometry.x_offset <= 0 &&
           geometry.y_offset <= 0 && -std::int64_t{geometry.y_offset} <= geometry.height &&
           -std::int64_t{geometry.x_offset} <= geometry.width;
}

RENDEREFFECTGEOMETRY geometryOf(const RENDEROBJECT& page, const PAGESETUP& pagesetup)
{
    const SERVER_COLOURSPACE space = page.colourspace;
    const bool named = space == CS_SEPARATIONS || space == CS_NCOLOUR || space == CS_RGB_SEPARATIONS;
    return {.colours = named ? page.colours : std::vector<CMYKCOLOUR>(),
            .x_resolution = page.x_resolution,
            .y_resolution = page.y_resolution,
            .bytes_per_line = static_cast<unsigned>(page.output.bytes_per_line()),
            .bytes_per_plane_line = static_cast<unsigned>(page.output.bytes_per_plane_line()),
            .width = page.width,
            .height = page.height,
            .bits = page.output.bits,
            .colourspace = space,
            .intent = static_cast<int>(isLightOrBlack(space) ? pagesetup.intent_rgb : pagesetup.intent),
            .separation_type = page.separation_type,
            .channels = page.channels,
            .colour_channels = page.colour_channels,
            .alpha_channels = scanlinebufHaveAlpha(page.output) ? 1U : 0U,
            .alpha_flags = scanlinebuf_OVIMGAlphaFlags(page.output),
            .copies = page.copies,
            .page_sequence = page.page_sequence,
            .placement = page.placement};
}

// Runs the page through its effects, one after the other.
class RenderEffects final : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) override
    {
        if (effects_.empty()) return 0;
        const int place = static_cast<int>(line + requests_) + y_offset;  // in the page
        const SCANLINEBUF* source = &input;
        for (const auto& effect : effects_) {
            if (place < effect->y_offset || effect->lines_done == effect->height) {  // above or below its own lines
                scanlinebufClear(*effect->line);
                if (scanlinebufCopy(*effect->line, *source)) return -1;
            } else {
                const int result = effect->read(*source);
                requests_ += result == 1;
                if (result) return result == 1 ? 1 : -1;
                ++effect->lines_done;
            }
            source = effect->line.get();
        }
        return scanlinebufCopy(output, *source);
    }

    bool open(KXJOB& job, const PAGESETUP& pagesetup)
    {
        RENDEREFFECTGEOMETRY geometry = geometryOf(*this, pagesetup);
        for (const RENDEREFFECT& wanted : pagesetup.render_effects)
            if (!add(wanted, geometry, job, pagesetup)) return false;
        only_looks = effects_.empty();
        may_wait = !only_looks;
        RIPJOBPAGE* const chart = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
        if (chart && chart->flags & PAGEFLAG_MEASURED_BY_PRINTER)
            chart->y_position = std::max(0, chart->y_position - y_offset);
        return true;
    }

private:
    // Each effect starts from the page as the one before has left it, offsets included. False after logging.
    bool add(const RENDEREFFECT& wanted, RENDEREFFECTGEOMETRY& geometry, const KXJOB& job, const PAGESETUP& pagesetup)
    {
        const RENDEREFFECTINFO* const info = rendereffects.find(wanted.plugin_file_name);
        if (!info) return true;
        if (isDraxelKXJOB(job) && !(info->flags & RENDEREFFECT_DRAXEL)) {
            KXLOG(LOG_LEVEL_WARNING, "Removing Draxel incompatible effect %s", info->display_name.c_str());
            return true;
        }
        auto effect = std::make_unique<EFFECT>();
        if (!effect->load(*info)) return false;
        RENDEREFFECTGEOMETRY asked = geometry;
        if (!effect->begin(asked, wanted.settings_key, job, pagesetup)) {
            KXLOG(LOG_LEVEL_ERROR, "The effect %s can't be applied to this page", info->display_name.c_str());
            return false;
        }
        if (asked.no_work) return true;

        geometry.width = asked.width;
        geometry.height = effect->height = asked.height;
        geometry.x_offset = asked.x_offset;
        geometry.y_offset = effect->y_offset = asked.y_offset;
        if (!usable(geometry)) {
            KXLOG(LOG_LEVEL_ERROR, "%s wants a page of %u x %u pixels", info->display_name.c_str(), asked.width,
                  asked.height);
            return false;
        }
        width = output.width = geometry.width;
        height = geometry.height;
        x_offset = std::min(x_offset, geometry.x_offset);
        y_offset = std::min(y_offset, geometry.y_offset);
        geometry.bytes_per_plane_line = static_cast<unsigned>(output.bytes_per_plane_line());
        geometry.bytes_per_line = static_cast<unsigned>(output.bytes_per_line());
        effect->line = scanlinebufAlloc(output);
        effects_.push_back(std::move(effect));
        return true;
    }

    std::vector<std::unique_ptr<EFFECT>> effects_;
    unsigned requests_ = 0;  // for a further line of the page
};

}  // namespace

STAGE_INIT(renderEffectInit)
{
    auto stage = std::make_unique<RenderEffects>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(job, pagesetup) ? std::move(stage) : nullptr;
}
