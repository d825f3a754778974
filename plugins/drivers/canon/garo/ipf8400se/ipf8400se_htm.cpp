// The iPF6400SE to iPF8410SE, with the printer's screening.

#include "plugins/drivers/canon/garo/ipf8400se/series.h"

namespace garo {

// clang-format off
constexpr DRIVEROPTION options[] = {
    printerModel(2, namesIn<printers>, 2),
    printerCms(9),
    rollAndSheetSources(6),
    libraryMediaType(5),
    printQuality(1).at(3),
    printPriority(11).at(4),
    bidirectional(7, false).at(5),
    borderless(10).at(6),
    cutMethod(3).at(7),
    paperSave(13).at(8),
    preciseLines(8).at(9),
    precisePhotographs(12).at(10),
    disableOverlay(4).at(11),
};
// clang-format on

constexpr MODEL description{
    .series = series,
    .file_name = "drv-canon-ipf8400se-htm.so",
    .version = "3.01",
    .options_version = 6,
    .options = options,
    .needs_stored_options = true,
    .has_quality_methods = true,
};

}  // namespace garo

// The macro stands outside the namespace, hence the qualified name. Unless the option is changed,
// the printer is entry 2 of `printers`, the iPF8400SE, so a page gets margins of 50 at the sides
// and at the top, and 4800 pixels need paper 2132 wide.
EXPORT_GARO_DRIVER(garo::description)
EXPORT_GARO_MAINTENANCE
EXPORT_DOWNLOAD_EXTRAS(garo)
