// The SC-F9300 series: dye sublimation.

#include "plugins/drivers/epson_modules/htm2/models/f9000_series.h"

namespace {

using namespace htm2;

// clang-format off
// paper type, inks, the module's first number, modes
constexpr MODERUN modes[] = {
    {FABRIC, 0, 700000, fabric},
    {RIGID,  0, 700100, rigid},
};

// The cutter control is made on demand and so follows the custom paper. The print modes follow the
// paper type: fabric offers fifteen, 700000 to 700014, and rigid two, 700100 and 700101.
constexpr DRIVEROPTION options[] = {
    paperType(paper_types),
    print_mode.onDemand(),
    direction(),
    customPaper(30),
    cutter_control,
    drying_time,
    feed_adjustment,
    multiDutyFactor(),
};
// clang-format on

constexpr MODEL description{
    .name = "EPSON SC-F9300/SC-F9330/SC-F9340/SC-F9350/SC-F9360/SC-F9370/SC-F9380 with Epson Precision Dot",
    .printers = escp2::names_of::sc_f9300,
    .file_name = "diz-iruvo-ze-d9300-uvi.so",
    .status = &epson::status_of::sc_f7200,
    .module = {.directory = "scf9300", .cmyk_bundle = "EPHR_KG10.plugin"},
    .media_directory = "lib/media/epson/scf9300",
    .options = options,
    .modes = modes,
    .parameters = f9000_parameters,
};

}  // namespace

// Margins are exported since the default flags announce them; there are no special inks, so
// nothing is exported for profiles or separations.
EXPORT_HTM2_DRIVER(description)
EXPORT_HARDWARE_MARGINS(htm2)
