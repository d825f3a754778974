// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

constexpr PRINTERMODEL models[] = {
    {"HP Latex 560"},
    {"HP Latex 570"},
};

// Flags without a paper profile go with the absence of that export below. LATEX_MODES are contone
// modes, so usable() accepts them only while the screened flag is unset.
constexpr MODEL description{
    .name = "HP Latex 560/570 (Printer's Screening)",
    .file_name = "drv-hp-latex560.so",
    .version = "1.01",
    .flags = WITHOUT_PROFILES,
    .options_version = 2,
    .models = models,
    .default_model = 0,
    .colourspaces = spaces<CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_CMYK, CS_SEPARATIONS>,
    .modes = LATEX_MODES,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
