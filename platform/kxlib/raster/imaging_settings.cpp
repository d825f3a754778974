/*
 * Turns the system settings, a word of option bits and three numbers, into the named values that
 * imaging code asks for. setImagingSettings keeps a copy for the whole process in atomics;
 * imagingSettings prefers the settings in the page data when KXPageData gives any, and else falls
 * back to that copy. Both ways go through valuesOf, so an option bit means the same in either.
 */
#include "kxlib/raster/imaging_settings.h"

#include "kxlib/items/server.h"
#include "kxlib/output/page_data.h"

#include <atomic>

namespace {

// These start with default values, so imagingSettings has an answer even before setImagingSettings
// has run.
std::atomic<unsigned> options{SYSTEMSETTINGS().options};
std::atomic<int> compression{0}, multiresolution{1};
std::atomic<double> max_preview_resolution{IMAGINGSETTINGS().max_preview_resolution};

IMAGINGSETTINGS valuesOf(unsigned options, int compression, int multiresolution, double max_preview_resolution)
{
    const auto on = [=](unsigned option) { return (options & option) != 0; };
    return {.old_merging = on(SETTING_OLD_MERGING),
            .map_white = on(SETTING_MAP_WHITE),
            .dither = on(SETTING_DITHER),
            .mipmaps = multiresolution != 0,
            .compression = compression,
            .quick_preview = on(SETTING_QUICK_PREVIEW),
            .max_preview_resolution = max_preview_resolution,
            .fixed_jobtickets = on(SETTING_FIXED_JOBTICKETS),
            .dump_colours = on(SETTING_DUMP_COLOURSPACE),
            .dump_screening = on(SETTING_DUMP_SCREENING)};
}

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
    const auto data = KXPageData();
    if (!data) return valuesOf(options, compression, multiresolution, max_preview_resolution);
    const SYSTEMSETTINGS& settings = data->settings;
    return valuesOf(settings.options, settings.preview_compression, settings.multiresolution,
                    settings.max_preview_resolution);
}
