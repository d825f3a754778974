// The iPF830 to iPF851, with the RIP's screening.

#include "plugins/drivers/canon/garo/common/cad_media.h"
#include "plugins/drivers/canon/garo/ipf830/series.h"

namespace garo {

// clang-format off
constexpr DRIVEROPTION options[] = {
    printerModel(7, namesIn<printers>, 0),
    twoRollSources(4),
    mediaType(3, namesIn<cad_media>, 0),
    printQuality(1, ECONOMY, HIGHEST),
    bidirectional(5, true),
    borderless(6),
    cutMethod(2),
    paperSave(8),
};
// clang-format on

constexpr MODEL description{
    .series = series,
    .file_name = "drv-canon-ipf830.so",
    .version = "1.02",
    .rip_screens = true,
    .options_version = 2,
    .options = options,
    .media = cad_media,
    .resolutions = cad_resolutions,
    .has_quality_methods = true,
};

}  // namespace garo

// The qualities reach from ECONOMY to HIGHEST in a single option here, while the sister driver
// stops at HIGH and has an option of its own for the highest. The media option and the description
// have to name the same list, cad_media.
EXPORT_GARO_DRIVER(garo::description)
EXPORT_GARO_MAINTENANCE
