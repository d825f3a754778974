// The iPF670 to iPF786, with the RIP's screening.

#include "plugins/drivers/canon/garo/common/cad_media.h"
#include "plugins/drivers/canon/garo/ipf780/series.h"

namespace garo {

// clang-format off
constexpr DRIVEROPTION options[] = {
    printerModel(7, namesIn<printers>, 3),
    rollAndSheetSources(4),
    mediaType(3, namesIn<cad_media>, 0),
    printQuality(1),
    outputMethod(8),
    bidirectional(5, true),
    borderless(6),
    cutMethod(2),
    paperSave(9),
};
// clang-format on

constexpr MODEL description{
    .series = series,
    .file_name = "drv-canon-ipf780.so",
    .version = "2.02",
    .rip_screens = true,
    .options_version = 4,
    .options = options,
    .media = cad_media,
    .resolutions = cad_resolutions,
    .sets_job_kind = true,
};

}  // namespace garo

// The media option and the description both name cad_media. A choice is a place in that list, so
// the two have to stay the same list. With the RIP's screening there are no download extras to
// export, unlike in the sister driver.
EXPORT_GARO_DRIVER(garo::description)
EXPORT_GARO_MAINTENANCE
