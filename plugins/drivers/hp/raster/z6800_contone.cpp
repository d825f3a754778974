// The printer screens. Only the newer models tell their media.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// The last three rows leave out the final field and so take its default. The six older printers
// set it to false, because they don't tell their media; a new row for such a printer has to say so
// too.
constexpr PRINTERMODEL models[] = {
    {"HP Designjet Z2100", "HP Designjet Z2100 44", false},
    {"HP Designjet Z3100", "HP Designjet Z3100 44", false},
    {"HP Designjet Z3200", "HP Designjet Z3200 44", false},
    {"HP Designjet Z5200", "HP Designjet Z5200", false},
    {"HP Designjet Z5400", "HP Designjet Z5400", false},
    {"HP Designjet Z6100", "HP Designjet Z6100 42", false},
    {"HP Designjet Z6200", "HP Designjet Z6200 42"},
    {"HP Designjet Z6600", "HP Designjet Z6600 Production Printer"},
    {"HP Designjet Z6800", "HP Designjet Z6800 Photo Production Printer"},
};

// The default model is given by number and not by name: counted from zero, 7 is the Z6600. A row
// put in before it in the table above would make another printer the default.
constexpr MODEL description{
    .name = "HP Designjet Z2100/Z3100/Z3200/Z5200/Z5400/Z6100/Z6200/Z6600/Z6800 (Printer's Screening)",
    .file_name = "drv-hp-z6800-contone.so",
    .version = "1.04",
    .flags = PRINTER_SCREENS,
    .options_version = 3,
    .models = models,
    .default_model = 7,
    .colourspaces = spaces<CS_RGB, CS_CMYK>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB, CS_CMYK>,
    .mode_selection = true,
    .unilib = true,
};

}  // namespace

// There is no separation export, as the printer does the screening.
EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
