// The server screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// The halftone modes and the screened flag in SERVER_SCREENS belong together: usable() rejects one
// without the other. Without inks, pages keep their own colours.
constexpr MODEL description{
    .name = "HP Designjet D5800",
    .file_name = "drv-hp-d5800.so",
    .version = "1.03",
    .flags = SERVER_SCREENS,
    .options_version = 5,
    .models = d5800_models,
    .colourspaces = spaces<CS_CMYK, CS_BLACK>,
    .page_colourspaces = spaces<CS_BLACK, CS_CMYK, CS_SEPARATIONS>,
    .modes = HALFTONE_MODES,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
