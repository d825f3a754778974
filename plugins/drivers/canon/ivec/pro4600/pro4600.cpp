// The PRO-4600 series, screened by the RIP.

#include "plugins/drivers/canon/ivec/pro4600/series.h"

namespace ivec {

// With use_chroma_optimizer on, the built-in profile gets a clear band after the inks, and
// chroma_optimizer_plate tells the separation how to generate its plate.
constexpr DRIVEROPTION options[] = {printerModel(series), two_rolls,    bidirectional(4),     borderless(5),
                                    cut_method,           paperSave(6), use_chroma_optimizer, chroma_optimizer_plate};
constexpr MODEL description{
    .file_name = "drv-canon-pro4600.so",
    .series = series,
    .version = "1.01",
    .options_version = 9,
    .options = options,
    .inks = &pro_inks,
};

}  // namespace ivec

EXPORT_IVEC_SCREENED_DRIVER(ivec::description)
