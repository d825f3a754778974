// HP DesignJet T1600, T2600 and XL 3600.

#include "plugins/drivers/hp/lfp/driver.h"

// The driver test counts these five rows too, and expects the V_TRIMMER option for the dr models
// and the XL alone.
constexpr const char* models[] = {
    "HP DesignJet T1600",   "HP DesignJet T1600dr",     "HP DesignJet T2600",
    "HP DesignJet T2600dr", "HP DesignJet XL 3600 MFP",
};

constexpr hp_lfp::SERIES hp_lfp::series{
    .name = "HP Designjet T1600/T1600dr T2600/T2600dr XL3600 (Printer's Screening)",
    .file_name = "drv-hp-dj2600-contone.so",
    .version = "1.01",
    .models = models,
};

EXPORT_HP_LFP_DRIVER
