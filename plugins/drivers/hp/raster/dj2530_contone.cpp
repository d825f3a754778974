// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// Default model 2 is the T2530, counted from zero. The option for print modes chooses between
// standard and contone, neither of which conflicts with the unscreened flags.
constexpr MODEL description{
    .name = "HP Designjet T930/T1530/T2530 (Printer's Screening)",
    .file_name = "drv-hp-dj2530-contone.so",
    .version = "1.01",
    .flags = PRINTER_SCREENS,
    .options_version = 1,
    .models = t2530_models,
    .default_model = 2,
    .colourspaces = spaces<CS_RGB, CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB, CS_CMYK>,
    .mode_selection = true,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
