// The TZ-30000 series, screened by the printer.

#include "plugins/drivers/canon/ivec/tz30000/series.h"

namespace ivec {

// Has the same options and numbers as tz30000.cpp; an option put in front of bidirectional shifts
// the numbers in both lists.
constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,  output_tray, bidirectional(5),
                                    borderless(6),        cut_method, paperSave(7)};
constexpr MODEL description{
    .file_name = "drv-canon-tz30000-htm.so",
    .series = series,
    .version = "1.01",
    .options_version = 1,
    .options = options,
};

}  // namespace ivec

EXPORT_IVEC_DRIVER(ivec::description)
