// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

constexpr PRINTERMODEL models[] = {
    {"HP Designjet T120"},
};

// With a single model there is no "Printer model" option, and the default index stays 0. As unilib
// is off here, the model's own unilib has no effect.
constexpr MODEL description{
    .name = "HP Designjet T120 (Printer's Screening)",
    .file_name = "drv-hp-dj120-contone.so",
    .version = "1.02",
    .flags = PRINTER_SCREENS,
    .options_version = 1,
    .models = models,
    .colourspaces = spaces<CS_RGB, CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB, CS_CMYK>,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
