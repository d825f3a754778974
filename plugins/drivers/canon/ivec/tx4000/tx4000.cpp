// The TX-4000 series, screened by the RIP.

#include "plugins/drivers/canon/ivec/tx4000/series.h"

namespace ivec {

// tx4000_htm.cpp has a list of its own with the same options and the same options_version; a
// change here doesn't reach it.
constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,  bidirectional(4),
                                    borderless(5),        cut_method, paperSave(6)};
constexpr MODEL description{
    .file_name = "drv-canon-tx4000.so",
    .series = series,
    .version = "1.03",
    .options_version = 2,
    .options = options,
    .inks = &technical_inks,
};

}  // namespace ivec

// The screened export goes with the inks set above; the unscreened driver has neither.
EXPORT_IVEC_SCREENED_DRIVER(ivec::description)
