/*
 * Describes one printer at compile time by filling in the shared SC-P9000 description with its own
 * names and status, then exports it.
 */
#include "plugins/drivers/escp2/sc_p9000/series.h"

using namespace escp2;

static constexpr MODEL description = [] {
    MODEL model = sc_p9000::printer("Kelvaro ZORBLX-42 Series", names_of::zorblx_42, "drv-zorblx-42.so", "1.01",
                                    "Kelvaro ZORBLX-42 Series Options", epson::status_of::zorblx_42);
    model.printers_series = "";
    return model;
}();

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_MEASURING
