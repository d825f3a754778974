// The iPF670 to iPF786, with the printer's screening.

#include "plugins/drivers/canon/garo/ipf780/series.h"

namespace garo {

// clang-format off
constexpr DRIVEROPTION options[] = {
    printerModel(2, namesIn<printers>, 3),
    printerCms(9),
    rollAndSheetSources(6),
    libraryMediaType(5),
    printQuality(1).at(3),
    outputMethod(13).at(4),
    printPriority(11).at(5),
    bidirectional(7, false).at(6),
    borderless(10).at(7),
    cutMethod(3).at(8),
    paperSave(14).at(9),
    preciseLines(8).at(10),
    precisePhotographs(12).at(11),
    disableOverlay(4).at(12),
};
// clang-format on

constexpr MODEL description{
    .series = series,
    .file_name = "drv-canon-ipf780-htm.so",
    .version = "3.01",
    .options_version = 6,
    .options = options,
    .needs_stored_options = true,
    .has_quality_methods = true,
};

}  // namespace garo

// The description names no media and no resolutions, as its media option is the one for the
// maker's library. The options' own numbers run from 1 to 14, each used once, apart from the at
// numbers, which climb from 3 to 12 in list order.
EXPORT_GARO_DRIVER(garo::description)
EXPORT_GARO_MAINTENANCE
EXPORT_DOWNLOAD_EXTRAS(garo)
