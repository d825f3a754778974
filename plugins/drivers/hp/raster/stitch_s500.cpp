// The printer screens, and calibrates its colours when it is asked to.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

constexpr PRINTERMODEL models[] = {
    {"HP Stitch S300", "HP Stitch S300 64in"},
    {"HP Stitch S500", "HP Stitch S500 64in"},
};

// With calibrates set, describe() lists the calibration function that printerFunction() runs. For
// default model 1 it passes the library name "HP Stitch S500 64in", not the shorter display name.
constexpr MODEL description{
    .name = "HP Stitch S300 / S500 (Printer's Screening)",
    .file_name = "drv-hp-stitch-s500.so",
    .version = "1.01",
    .flags = PRINTER_SCREENS,
    .options_version = 3,
    .models = models,
    .default_model = 1,
    .colourspaces = spaces<CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_CMYK>,
    .modes = SQUARE_CONTONE_MODES,
    .unilib = true,
    .calibrates = true,
};

}  // namespace

// This must stand outside the unnamed namespace: the macro defines hpraster::model and looks the
// description up from the global scope.
EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
EXPORT_PRINTER_FUNCTIONS(hpraster)
