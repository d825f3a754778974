// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// The printer model setting is used directly as an index into this list, so another order would
// make the same number mean another printer.
constexpr PRINTERMODEL models[] = {
    {"HP Latex 310"}, {"HP Latex 330"}, {"HP Latex 360"}, {"HP Latex 370"}, {"HP Latex 315"},
    {"HP Latex 335"}, {"HP Latex 365"}, {"HP Latex 375"}, {"HP Latex 110"},
};

// Default model 3 is the Latex 370. Separations are printed though not offered to users.
constexpr MODEL description{
    .name = "HP Latex 310/330/360/370/315/335/365/375/110 (Printer's Screening)",
    .file_name = "drv-hp-latex360.so",
    .version = "1.01",
    .flags = WITHOUT_PROFILES,
    .options_version = 2,
    .models = models,
    .default_model = 3,
    .colourspaces = spaces<CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_CMYK, CS_SEPARATIONS>,
    .modes = LATEX_MODES,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
