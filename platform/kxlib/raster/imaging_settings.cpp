#include "kxlib/raster/imaging_settings.h"

#include "kxlib/items/server.h"

#include <atomic>

namespace {
std::atomic<unsigned> options{0};
std::atomic<int> compression{0}, multiresolution{1};
std::atomic<double> max_preview_resolution{IMAGINGSETTINGS().max_preview_resolution};
}  // namespace

void setImagingSettings(const SYSTEMSETTINGS& settings)
{
    options = settings.options;
    compression = settings.preview_compression;
    multiresolution = settings.multiresolution;
    max_preview_resolution = settings.max_preview_resolution;
}

IMAGINGSETTINGS imagingSettings()
{
    const unsigned set = options;
    return {(set & SETTING_OLD_MERGING) != 0,
            (set & SETTING_MAP_WHITE) != 0,
            (set & SETTING_DITHER) != 0,
            multiresolution != 0,
            compression,
            (set & SETTING_QUICK_PREVIEW) != 0,
            max_preview_resolution};
}
