// The PRO-1000 series, screened by the printer.

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF PRO-500", "imagePROGRAF PRO-1000"};
// default_printer counts from zero, so 1 is the PRO-1000.
constexpr SERIES series{
    .name = "Canon imagePROGRAF PRO-1000, PRO-500",
    .printers = printers,
    .default_printer = 1,
    .ink_capacity = 80,
    .sheets_only = true,
};
// As the series takes only sheets, the options for sheet size and feeders stand where the roll
// printers have two_rolls, cut_method and paperSave.
constexpr DRIVEROPTION options[] = {printerModel(series), colourMode(10), sheet_size,    sheet_units,
                                    sheet_width,          sheet_height,   sheet_feeders, bidirectional(7),
                                    borderless(8),        clearCoat(9)};
// No inks are set, so the built-in profile has contone bands.
constexpr MODEL description{
    .file_name = "drv-canon-pro1000-htm.so",
    .series = series,
    .version = "1.06",
    .options_version = 7,
    .options = options,
    .takes_16_bits = true,
    .deep_rgb = true,
};

}  // namespace ivec

EXPORT_IVEC_DRIVER(ivec::description)
