// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// The modes stay at STANDARD_MODES, which suits flags without OUTPUTDRIVER_SCREENED. Black pages
// get a built-in profile too, although users are offered only RGB and CMYK.
constexpr MODEL description{
    .name = "HP Designjet D5800 (Printer's Screening)",
    .file_name = "drv-hp-d5800-contone.so",
    .version = "1.03",
    .flags = PRINTER_SCREENS,
    .options_version = 1,
    .models = d5800_models,
    .colourspaces = spaces<CS_RGB, CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB, CS_CMYK>,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
