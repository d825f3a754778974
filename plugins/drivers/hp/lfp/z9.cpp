// HP DesignJet Z6 and Z9, which have a spectrophotometer.

#include "plugins/drivers/hp/lfp/driver.h"

// Order matters: default_model below is an index into this list, so 4 is HP DesignJet Z9 44in, and
// a row put in before it would shift the default.
constexpr const char* models[] = {
    "HP DesignJet Z6 24in", "HP DesignJet Z6 44in",   "HP DesignJet Z6dr 44in",   "HP DesignJet Z9 24in",
    "HP DesignJet Z9 44in", "HP DesignJet Z9dr 44in", "HP DesignJet Z6 Pro 64in", "HP DesignJet Z9 Pro 64in",
};

constexpr hp_lfp::SERIES hp_lfp::series{
    .name = "HP Designjet Z6/Z6dr/Z6 Pro/Z9/Z9dr/Z9 Pro (Printer's Screening)",
    .file_name = "drv-hp-z9-contone.so",
    .version = "1.04",
    .options_version = 6,
    .models = models,
    .default_model = 4,
    .measures_charts = true,
};

// The delivery and chart exports go with measures_charts.
EXPORT_HP_LFP_DRIVER
EXPORT_DELIVERY(hp_lfp)
EXPORT_CHART(hp_lfp)
EXPORT_CHART_FOR_PAGESETUP(hp_lfp)
