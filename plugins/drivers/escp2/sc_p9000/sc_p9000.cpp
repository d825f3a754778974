/*
 * Fills the shared SC-P9000 model with the names, version and status model of these printers and
 * exports it for printing and measuring.
 */
#include "plugins/drivers/escp2/sc_p9000/series.h"

using namespace escp2;

static constexpr MODEL description = sc_p9000::printer(
    "EPSON SC-P9000/SC-P8000/SC-P7000/SC-P6000 SC-P9050/SC-P8050/SC-P7050/SC-P6050 SC-P9070/SC-P8070/SC-P7070/SC-P6070",
    names_of::sc_p9000, "vez-adevi-va-r9000.so", "1.16", "EPSON SC-P9000 / SC-P7000 / SC-P8000 / SC-P6000 Options",
    epson::status_of::sc_p9000);

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_MEASURING
