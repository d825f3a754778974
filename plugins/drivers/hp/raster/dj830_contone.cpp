// The printer screens.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

constexpr PRINTERMODEL models[] = {
    {"HP Designjet T730"},
    {"HP Designjet T830 MFP"},
};

// Users are offered RGB alone, but black pages are accepted as well: formatOf() checks the longer
// list. Default model 1 is the T830 MFP, counted from zero.
constexpr MODEL description{
    .name = "HP Designjet T730/T830 MFP (Printer's Screening)",
    .file_name = "drv-hp-dj830-contone.so",
    .version = "1.02",
    .flags = PRINTER_SCREENS,
    .options_version = 2,
    .models = models,
    .default_model = 1,
    .colourspaces = spaces<CS_RGB>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB>,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
