// The GP-300 series, screened by the RIP.

#include "plugins/drivers/canon/ivec/gp300/series.h"

namespace ivec {

constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,  bidirectional(4),
                                    borderless(5),        cut_method, paperSave(6)};
// The built-in paper profile takes its bands and colour spaces from inks; without that pointer it
// would fall back to contone RGB or CMYK bands.
constexpr MODEL description{
    .file_name = "drv-canon-gp300.so",
    .series = series,
    .version = "1.02",
    .options_version = 1,
    .options = options,
    .inks = &small_gp_inks,
};

}  // namespace ivec

EXPORT_IVEC_SCREENED_DRIVER(ivec::description)
