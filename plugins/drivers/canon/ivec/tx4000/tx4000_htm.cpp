// The TX-4000 series, screened by the printer.

#include "plugins/drivers/canon/ivec/tx4000/series.h"

namespace ivec {

// Equals the list in tx4000.cpp but is separate from it, so a new option has to be entered, and
// options_version raised, in both.
constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,  bidirectional(4),
                                    borderless(5),        cut_method, paperSave(6)};
constexpr MODEL description{
    .file_name = "drv-canon-tx4000-htm.so",
    .series = series,
    .version = "1.02",
    .options_version = 2,
    .options = options,
};

}  // namespace ivec

EXPORT_IVEC_DRIVER(ivec::description)
