// The PRO-4600 series, screened by the printer.

#include "plugins/drivers/canon/ivec/pro4600/series.h"

namespace ivec {

// clearCoat stands here in place of the two chroma optimizer options of the driver screened by the
// RIP; left alone, it reaches the job as clearcoat=auto.
constexpr DRIVEROPTION options[] = {printerModel(series), colourMode(8), two_rolls,    bidirectional(4),
                                    borderless(5),        cut_method,    paperSave(6), clearCoat(7)};
constexpr MODEL description{
    .file_name = "drv-canon-pro4600-htm.so",
    .series = series,
    .version = "1.01",
    .options_version = 5,
    .options = options,
    .takes_16_bits = true,
    .deep_rgb = true,
};

}  // namespace ivec

EXPORT_IVEC_DRIVER(ivec::description)
