// The printer screens, and takes RGB only.

#include "plugins/drivers/hp/raster/common/driver.h"

using namespace hpraster;

namespace {

// The second name is the one used for the library and for finding the printer's media; the first
// is what the list of printers is made from.
constexpr PRINTERMODEL models[] = {
    {"HP DesignJet T210", "HP DesignJet T210 24-in"}, {"HP DesignJet T230", "HP DesignJet T230 24-in"},
    {"HP DesignJet T250", "HP DesignJet T250 24-in"}, {"HP DesignJet T630", "HP DesignJet T630 36-in"},
    {"HP DesignJet T650", "HP DesignJet T650 36-in"},
};

// WITHOUT_PROFILES has no paper profile flag, so no profile entry point is exported below. Default
// model 4 is the T650.
constexpr MODEL description{
    .name = "HP DesignJet T210/T230/T250/T630/T650 (Printer's Screening)",
    .file_name = "drv-hp-dj650-contone.so",
    .version = "1.01",
    .flags = WITHOUT_PROFILES,
    .options_version = 1,
    .models = models,
    .default_model = 4,
    .colourspaces = spaces<CS_RGB>,
    .page_colourspaces = spaces<CS_RGB>,
    .unilib = true,
};

}  // namespace

EXPORT_HP_RASTER_DRIVER(description)
