/*
 * Sends a page through a chain of plug-ins that may change its pixels, its size and its number of
 * lines. The open method loads the effects in the order of the page setup and gives each the
 * geometry that the one before it left, so the last geometry becomes the size of the stage.
 * ReadScanline then passes each line along the same chain, with scratch memory between the effects
 * and the real output at the end. An effect can ask for a further input line, and the stage counts
 * these requests to know where in the page it stands.
 */
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/pagesetup.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/table.h"
#include "kxlib/raster/scratch.h"
#include "shared/render/plugin_entry.h"
#include "shared/render/stages.h"

#include <algorithm>

namespace {

// A plug-in that changes one page.
class EFFECT {
public:
    EFFECT() = default;
    EFFECT(const EFFECT&) = delete;
    EFFECT& operator=(const EFFECT&) = delete;
    // The effect goes first, because destroy_ points into the module and can't be called once that
    // is closed. After a failed load or begin, effect_ is null and just the module is closed.
    ~EFFECT()
    {
        if (effect_) destroy_(effect_);
        if (module_) KXDllClose(module_);
    }

    bool load(const std::string& file_name)
    {
        module_ = KXDllOpen(rendereffects.directory + "/" + file_name);
        if (!module_) {
            KXLOG(LOG_LEVEL_ERROR, "plugin %s failed to load", file_name.c_str());
            return false;
        }
        // Stops at the first entry that can't be bound. The module stays open then, until the
        // destructor closes it.
        return bindEntry(module_, init_, "RenderEffectInit") && bindEntry(module_, destroy_, "RenderEffectDestroy") && bindEntry(module_, read_, "RenderEffectReadScanline");
    }
    // Needs a successful load, which sets init_. The geometry goes in as the page stands and comes
    // back as the effect wants it; a null effect means that it refused.
    bool begin(RENDEREFFECTGEOMETRY& geometry, KXKEYTO<TYPE_USERGUI> settings_key, const KXJOB& job, const PAGESETUP& pagesetup)
    {
        effect_ = init_(geometry, settings_key, job, pagesetup);
        return effect_ != nullptr;
    }
    // Passes the count of finished lines as the line number. The caller raises it after a success,
    // so a call that asked for more input is repeated with the same number.
    int read(const SCANLINEBUF& input, SCANLINEBUF& output) { return read_(effect_, input, output, lines_done); }

    unsigned width = 0, height = 0;      // of what it gives
    int y_offset = 0;
    unsigned lines_done = 0;

private:
    void* module_ = nullptr;
    void* effect_ = nullptr;
    decltype(&::RenderEffectInit) init_ = nullptr;
    decltype(&::RenderEffectDestroy) destroy_ = nullptr;
    decltype(&::RenderEffectReadScanline) read_ = nullptr;
};

// An effect may enlarge the page or cut it, within what a line can hold.
bool usable(const RENDEREFFECTGEOMETRY& geometry)
{
    constexpr std::uint64_t most_bytes = 1U << 30;
    // Counted in 64 bits so that a huge width can't wrap around to a small product. Samples take
    // whole bytes: 10000 pixels, 4 channels and 16 bits make 80000.
    const std::uint64_t line = std::uint64_t{geometry.width} * geometry.channels * ((geometry.bits + 7) / 8);
    // Offsets are zero or negative, since they tell how far the result reaches beyond the top and
    // left of the page, and they can't reach further than the result is large.
    return line && line <= most_bytes && geometry.height && geometry.height <= 0x7FFFFFFF && geometry.x_offset <= 0 && geometry.y_offset <= 0 &&
           -std::int64_t{geometry.y_offset} <= geometry.height && -std::int64_t{geometry.x_offset} <= geometry.width;
}

RENDEREFFECTGEOMETRY geometryOf(const RENDEROBJECT& page, const PAGESETUP& pagesetup)
{
    // Black and grey count as light here, so they take the rendering intent for RGB.
    const bool light = page.colourspace == CS_BLACK || page.colourspace == CS_RGB || page.colourspace == CS_GREY || page.colourspace == CS_RGB_SEPARATIONS;
    const bool named = page.colourspace == CS_SEPARATIONS || page.colourspace == CS_NCOLOUR || page.colourspace == CS_RGB_SEPARATIONS;
    return {.colours = named ? page.colours : std::vector<CMYKCOLOUR>(), .x_resolution = page.x_resolution, .y_resolution = page.y_resolution,
            .bytes_per_line = static_cast<unsigned>(page.output.bytes_per_line()), .bytes_per_plane_line = static_cast<unsigned>(page.output.bytes_per_plane_line()),
            .width = page.width, .height = page.height, .bits = page.output.bits, .colourspace = page.colourspace,
            .intent = static_cast<int>(light ? pagesetup.intent_rgb : pagesetup.intent), .separation_type = page.separation_type,
            .channels = page.channels, .colour_channels = page.colour_channels, .alpha_channels = scanlinebufHaveAlpha(page.output) ? 1U : 0U,
            .alpha_flags = scanlinebuf_OVIMGAlphaFlags(page.output), .copies = page.copies, .page_sequence = page.page_sequence, .placement = page.placement};
}

// Runs the page through its effects, one after the other.
class RenderEffects final : public ORDEREDSTAGE {
public:
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) override
    {
        if (effects_.empty()) return 0;
        const int place = static_cast<int>(line + requests_) + y_offset;         // in the page
        SCRATCH scratch;
        SCANLINEBUF source = input;
        for (const auto& effect : effects_) {
            SCANLINEBUF target = output;
            target.width = effect->width;
            // Just the last effect writes to the real output; the others write to scratch memory
            // that serves as the input of the next.
            if (effect != effects_.back()) target.pixels = scratch.bytes(target.bytes_per_line());
            // This happens above the part that the effect covers and after it has given its full
            // height. The target is cleared first, as it may be wider than the source.
            if (place < effect->y_offset || effect->lines_done == effect->height) {       // the line passes it by
                scanlinebufClear(target);
                if (scanlinebufCopy(target, source)) return -1;
            } else {
                const int result = effect->read(source, target);
                // A result of 1 asks for more input. The count moves the place one line down, so a
                // repeated call for the same output line brings the next line of the page. Other
                // nonzero results end as -1.
                requests_ += result == 1;
                if (result) return result == 1 ? 1 : -1;
                ++effect->lines_done;
            }
            source = target;
        }
        return 0;
    }

    bool open(KXJOB& job, const PAGESETUP& pagesetup)
    {
        RENDEREFFECTGEOMETRY geometry = geometryOf(*this, pagesetup);
        for (const RENDEREFFECT& wanted : pagesetup.render_effects) {
            const RENDEREFFECTINFO* const info = rendereffects.find(wanted.plugin_file_name);
            if (!info) continue;
            if (isDraxelKXJOB(job) && !(info->flags & RENDEREFFECT_DRAXEL)) {
                KXLOG(LOG_LEVEL_WARNING, "Removing Draxel incompatible effect %s", info->display_name.c_str());
                continue;
            }
            auto effect = std::make_unique<EFFECT>();
            RENDEREFFECTGEOMETRY changed = geometry;
            changed.x_offset = changed.y_offset = 0;
            if (!effect->load(info->file_name) || !effect->begin(changed, wanted.settings_key, job, pagesetup)) return false;
            // An effect with nothing to do is dropped, and the geometry before it stays in force
            // for the next one.
            if (changed.no_work) continue;
            if (!usable(changed)) {
                KXLOG(LOG_LEVEL_ERROR, "%s wants a page of %u x %u pixels", info->display_name.c_str(), changed.width, changed.height);
                return false;
            }
            geometry.width = effect->width = changed.width;
            geometry.height = effect->height = changed.height;
            // The row sizes have to follow the new width, or the next effect would be told the old
            // ones: 26 pixels of 8 bits in 4 channels give 26 and 104 bytes.
            geometry.bytes_per_plane_line = geometry.width * ((geometry.bits + 7) / 8);
            geometry.bytes_per_line = geometry.bytes_per_plane_line * geometry.channels;
            effect->y_offset = changed.y_offset;
            // The stage keeps the furthest reach of its effects, not their sum.
            x_offset = std::min(x_offset, changed.x_offset);
            y_offset = std::min(y_offset, changed.y_offset);
            effects_.push_back(std::move(effect));
        }
        only_looks = effects_.empty();
        // A stage with effects can return 1 for a line; an empty one leaves ReadScanline at once
        // with 0.
        may_wait = !only_looks;
        width = output.width = geometry.width;
        height = geometry.height;
        RIPJOBPAGE* const chart = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
        // Lines added above push the chart down: an offset of -2 moves it from 100 to 102.
        if (chart && chart->flags & PAGEFLAG_MEASURED_BY_PRINTER) chart->y_position = std::max(0, chart->y_position - y_offset);
        return true;
    }

private:
    std::vector<std::unique_ptr<EFFECT>> effects_;
    unsigned requests_ = 0;              // for a further line of the page
};

}   // namespace

STAGE_INIT(renderEffectInit)
{
    auto stage = std::make_unique<RenderEffects>();
    CopyRenderPipelineParameters(*stage, producer);
    return stage->open(job, pagesetup) ? std::move(stage) : nullptr;
}
