// HP DesignJet T1700.

#include "plugins/drivers/hp/lfp/driver.h"

// The driver test visits these by row number and stops after two, so a further model needs its
// count raised there.
constexpr const char* models[] = {"HP DesignJet T1700", "HP DesignJet T1700dr"};

constexpr hp_lfp::SERIES hp_lfp::series{
    .name = "HP Designjet T1700/T1700dr (Printer's Screening)",
    .file_name = "drv-hp-dj1700-contone.so",
    .version = "1.01",
    .models = models,
};

EXPORT_HP_LFP_DRIVER
