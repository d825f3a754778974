// The PRO-4000S series, screened by the RIP.

#include "plugins/drivers/canon/ivec/pro4000s/series.h"

namespace ivec {

constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,  bidirectional(4),
                                    borderless(5),        cut_method, paperSave(6)};
// The inks of this series do not separate N-colour sources: beginSeparation then logs "Ncolour not
// supported" and returns null with an empty profile.
constexpr MODEL description{
    .file_name = "drv-canon-pro4000s.so",
    .series = series,
    .version = "1.07",
    .options_version = 7,
    .options = options,
    .inks = &pro_s_inks,
};

}  // namespace ivec

EXPORT_IVEC_SCREENED_DRIVER(ivec::description)
