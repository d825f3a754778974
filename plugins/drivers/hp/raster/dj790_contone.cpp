// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// Default model 2 is the T1300, so a change to the order of t790_models must be matched here. The
// monitor fetches no media, as unilib stays off.
constexpr MODEL description{
    .name = "HP Designjet T790/T795/T1300/T1500/T2300/T2500/T3500/T7200 (Printer's Screening)",
    .file_name = "drv-hp-dj790-contone.so",
    .version = "1.03",
    .flags = PRINTER_SCREENS,
    .options_version = 6,
    .models = t790_models,
    .default_model = 2,
    .colourspaces = spaces<CS_RGB, CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB, CS_CMYK>,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
