// The PRO-4000S series, screened by the printer.

#include "plugins/drivers/canon/ivec/pro4000s/series.h"

namespace ivec {

constexpr DRIVEROPTION options[] = {printerModel(series), colourMode(7), two_rolls,   bidirectional(4),
                                    borderless(5),        cut_method,    paperSave(6)};
// No inks are set, so the built-in paper profile holds contone bands, three of them for an RGB
// page and four for a CMYK one.
constexpr MODEL description{
    .file_name = "drv-canon-pro4000s-htm.so",
    .series = series,
    .version = "1.06",
    .options_version = 5,
    .options = options,
    .takes_16_bits = true,
    .deep_rgb = true,
};

}  // namespace ivec

EXPORT_IVEC_DRIVER(ivec::description)
