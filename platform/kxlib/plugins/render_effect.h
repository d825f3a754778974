#pragma once
// The interface of render effects.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/plugins/plugin_info.h"
#include "kxlib/raster/scanlinebuf.h"

#include <optional>
#include <vector>

struct PAGEPLACEMENT {
    double x_offset = 0, y_offset = 0;  // of the page in the composed area
    double x_extent = 0, y_extent = 0;  // source page, pixels / resolution
    double crop_left = 0, crop_right = 0, crop_top = 0, crop_bottom = 0;
};
struct RENDEREFFECTGEOMETRY {
    std::vector<CMYKCOLOUR> colours;  // filled for the colour spaces 8, 11 and 18
    double x_resolution = 0, y_resolution = 0;
    unsigned bytes_per_line = 0, bytes_per_plane_line = 0;  // real bytes
    unsigned width = 0, height = 0, bits = 8;
    SERVER_COLOURSPACE colourspace = CS_BLACK;
    int intent = -1;
    unsigned separation_type = SEP_NONE;
    unsigned channels = 0, colour_channels = 0, alpha_channels = 0, alpha_flags = 0;
    unsigned copies = 1, page_sequence = 0;
    int x_offset = 0, y_offset = 0;  // set by the effect: where its output starts; 0 or negative
    bool no_work = false;            // set by the effect when the page needs nothing
    PAGEPLACEMENT placement;
};
KX_PLUGIN std::optional<RENDEREFFECTINFO> RenderEffectGetInfo();
KX_PLUGIN void* RenderEffectInit(RENDEREFFECTGEOMETRY& geometry, KXKEYTO<TYPE_USERGUI> settings_key, const KXJOB& job,
                                 const PAGESETUP& pagesetup);
KX_PLUGIN int RenderEffectReadScanline(void* effect, const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line);
KX_PLUGIN void RenderEffectDestroy(void* effect);
// RENDEREFFECT_SETTINGS; unset key: the defaults
KX_PLUGIN std::optional<USERGUI> RenderEffectGetCustomData(KXKEYTO<TYPE_USERGUI> settings_key);
// RENDEREFFECT_SETTINGS
KX_PLUGIN int RenderEffectPutCustomData(KXKEYTO<TYPE_USERGUI> settings_key, const USERGUI& settings);
