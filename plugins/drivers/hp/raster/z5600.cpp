// The server screens; N-colour pages have red ink too.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// The last field ties an ink to the kinds of page that use it, so one table serves them all: black
// is marked for every page, red for N-colour pages alone.
constexpr INK inks[] = {
    {'C', BAND_CYAN, COLOUR_PAGES}, {'M', BAND_MAGENTA, COLOUR_PAGES}, {'Y', BAND_YELLOW, COLOUR_PAGES},
    {'k', BAND_BLACK, EVERY_PAGE},  {'R', BAND_RED, NCOLOUR_PAGES},
};

// The ink table and the halftone modes are given because the dots are made before the page reaches
// the printer; the driver for the printer's own screening leaves both out.
constexpr MODEL description{
    .name = "HP Designjet Z2600/Z5600",
    .file_name = "drv-hp-z5600.so",
    .version = "1.01",
    .flags = SERVER_SEPARATES,
    .options_version = 1,
    .models = z5600_models,
    .default_model = 1,
    .colourspaces = spaces<CS_CMYK, CS_NCOLOUR, CS_BLACK>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB, CS_CMYK, CS_SEPARATIONS, CS_NCOLOUR>,
    .inks = inks,
    .modes = HALFTONE_MODES,
    .unilib = true,
};

}  // namespace

// The separation export goes with SERVER_SEPARATES above. The drivers marked PRINTER_SCREENS have
// neither.
EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
EXPORT_SEPARATION(hpraster)
