// The GP-4000 series, screened by the RIP.

#include "plugins/drivers/canon/ivec/gp4000/series.h"

namespace ivec {

constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,  bidirectional(4),
                                    borderless(5),        cut_method, paperSave(6)};
// As inks is set, the built-in paper profile has a band for each ink of gp_inks that the page
// uses, as deep as the print quality asks.
constexpr MODEL description{
    .file_name = "drv-canon-gp4000.so",
    .series = series,
    .version = "1.02",
    .options_version = 1,
    .options = options,
    .inks = &gp_inks,
};

}  // namespace ivec

EXPORT_IVEC_SCREENED_DRIVER(ivec::description)
