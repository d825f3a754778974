// The printer screens, and one job can hold both sides of many sheets.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// The Blueprinter variants are models of their own, and they count in the index: 4 is the XL 8000,
// not the XL 5000 Blueprinter, which is 3.
constexpr PRINTERMODEL models[] = {
    {"HP PageWide XL 4000"}, {"HP PageWide XL 4500"},
    {"HP PageWide XL 5000"}, {"HP PageWide XL 5000 Blueprinter"},
    {"HP PageWide XL 8000"}, {"HP PageWide XL 8000 Blueprinter"},
};

// OUTPUTDRIVER_PAGE_API is added to the usual flags to go with the job and page calls exported
// below.
constexpr MODEL description{
    .name = "HP PageWide XL 8000/5000/4500/4000 (Printer's Screening)",
    .file_name = "drv-hp-pagewide-xl.so",
    .version = "1.03",
    .flags = PRINTER_SCREENS | OUTPUTDRIVER_PAGE_API,
    .options_version = 3,
    .models = models,
    .default_model = 4,
    .colourspaces = spaces<CS_RGB>,
    .page_colourspaces = spaces<CS_BLACK, CS_RGB>,
    .mode_selection = true,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
EXPORT_PAPER_PROFILE(hpraster)
EXPORT_JOB_AND_PAGE_CALLS(hpraster)
