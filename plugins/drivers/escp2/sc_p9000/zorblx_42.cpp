#include "plugins/drivers/escp2/sc_p9000/series.h"

using namespace escp2;

static constexpr MODEL description = sc_p9000::printer("Kelvaro ZORBLX-42 Series", "drv-zorblx-42.so", "1.01",
                                                       "Kelvaro ZORBLX-42 Series Options", epson::status_of::zorblx_42);

EXPORT_ESCP2_DRIVER(description)
EXPORT_ESCP2_MEASURING
