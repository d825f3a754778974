// The GP-4000 series, screened by the printer.

#include "plugins/drivers/canon/ivec/gp4000/series.h"

namespace ivec {

// The number given to an option is not its place in the list: colourMode stands second with 7, and
// paperSave comes last with 6.
constexpr DRIVEROPTION options[] = {printerModel(series), colourMode(7), two_rolls,   bidirectional(4),
                                    borderless(5),        cut_method,    paperSave(6)};
constexpr MODEL description{
    .file_name = "drv-canon-gp4000-htm.so",
    .series = series,
    .version = "1.01",
    .options_version = 2,
    .options = options,
    .deep_rgb = true,
};

}  // namespace ivec

EXPORT_IVEC_DRIVER(ivec::description)
