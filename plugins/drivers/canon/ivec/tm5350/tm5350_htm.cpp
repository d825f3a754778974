// The TM-350 series, screened by the printer.

#include "plugins/drivers/canon/ivec/tm5350/series.h"

namespace ivec {

// Adding or removing an option changes the layout of stored settings, so options_version below has
// to go up with it.
constexpr DRIVEROPTION options[] = {printerModel(series), one_roll,   bidirectional(4),
                                    borderless(5),        cut_method, paperSave(6)};
constexpr MODEL description{
    .file_name = "drv-canon-tm5350-htm.so",
    .series = series,
    .version = "1.01",
    .options_version = 1,
    .options = options,
};

}  // namespace ivec

EXPORT_IVEC_DRIVER(ivec::description)
