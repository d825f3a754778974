// The server separates into CMYK and grey, and screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// SERVER_SEPARATES requires inks, and their order, C, M, Y, n, k, is that of the planes. Default
// model 2 counts from zero, so it is the T2500.
constexpr MODEL description{
    .name = "HP Designjet T920/T1500/T2500",
    .file_name = "drv-hp-dj2500.so",
    .version = "1.01",
    .flags = SERVER_SEPARATES,
    .options_version = 6,
    .models = t2500_models,
    .default_model = 2,
    .colourspaces = spaces<CS_CMYK, CS_NCOLOUR, CS_BLACK>,
    .page_colourspaces = spaces<CS_BLACK, CS_CMYK, CS_SEPARATIONS, CS_NCOLOUR>,
    .inks = t_series_inks,
    .modes = HALFTONE_MODES,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
EXPORT_SEPARATION(hpraster)
