// The iPF830 to iPF851, with the printer's screening.

#include "plugins/drivers/canon/garo/ipf830/series.h"

namespace garo {

// clang-format off
constexpr DRIVEROPTION options[] = {
    printerModel(2, namesIn<printers>, 0),
    printerCms(8),
    twoRollSources(6),
    libraryMediaType(5),
    printQuality(1, ECONOMY, HIGH).at(3),
    printPriority(10).at(4),
    bidirectional(7, false).at(5),
    borderless(9).at(6),
    cutMethod(3).at(7),
    paperSave(12).at(8),
    highestQuality(11).at(9),
    disableOverlay(4).at(10),
};
// clang-format on

constexpr MODEL description{
    .series = series,
    .file_name = "drv-canon-ipf830-htm.so",
    .version = "2.01",
    .options_version = 2,
    .options = options,
    .has_quality_methods = true,
};

}  // namespace garo

// Media and resolutions are left out of the description, as the media option is the one for the
// maker's library. The options' own numbers run from 1 to 12, each used once; the at numbers climb
// from 3 to 10 in list order.
EXPORT_GARO_DRIVER(garo::description)
EXPORT_GARO_MAINTENANCE
EXPORT_DOWNLOAD_EXTRAS(garo)
