#include "kxlib/raster/imaging_settings.h"

#include "kxlib/items/server.h"

#include <atomic>

namespace {
std::atomic<unsigned> options{0};
std::atomic<int> compression{0}, multiresolution{1};
}

void setImagingSettings(const SYSTEMSETTINGS& settings)
{
    options = settings.options;
    compression = settings.preview_compression;
    multiresolution = settings.multiresolution;
}

IMAGINGSETTINGS imagingSettings()
{
    const unsigned set = options;
    return {(set & SETTING_OLD_MERGING) != 0, (set & SETTING_MAP_WHITE) != 0, (set & SETTING_DITHER) != 0,
            multiresolution != 0, compression};
}
