// The TZ-30000 series, screened by the RIP.

#include "plugins/drivers/canon/ivec/tz30000/series.h"

namespace ivec {

// With output_tray in the list, the numbers behind it are one higher than for the TX-4000: 5, 6
// and 7 in place of 4, 5 and 6.
constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,  output_tray, bidirectional(5),
                                    borderless(6),        cut_method, paperSave(7)};
constexpr MODEL description{
    .file_name = "drv-canon-tz30000.so",
    .series = series,
    .version = "1.02",
    .options_version = 1,
    .options = options,
    .inks = &technical_inks,
};

}  // namespace ivec

EXPORT_IVEC_SCREENED_DRIVER(ivec::description)
