// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// Shares z5600_models with the driver that screens on the server, so a model added there appears
// in both; name and file name keep the two apart. Pages may be black, RGB or CMYK, yet RGB is the
// one colourspace listed for the driver itself.
constexpr MODEL description{
    .name = "HP Designjet Z2600/Z5600 (Printer's Screening)",
    .file_name = "drv-hp-z5600-contone.so",
    .version = "1.01",
    .flags = PRINTER_SCREENS,
    .options_version = 1,
    .models = z5600_models,
    .default_model = 1,
    .colourspaces = spaces<CS_RGB>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB, CS_CMYK>,
    .mode_selection = true,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
