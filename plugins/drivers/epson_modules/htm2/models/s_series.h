#pragma once
// What the solvent printers SC-S40600, SC-S60600 and SC-S80600 share.

#include "plugins/drivers/epson_modules/htm2/driver.h"

namespace htm2 {

enum : int { VINYL, BANNER, BACKLIT_FILM, FRONTLIT_FILM, CANVAS, TEXTILE, OTHER };
inline constexpr const char* paper_types[] = {"Vinyl",  "Banner",  "Backlit Film", "Frontlit Film",
                                              "Canvas", "Textile", "Other"};

inline constexpr MAINTENANCE solvent_maintenance{.functions = escp2::signagePrinterFunctions,
                                                 .auto_nozzle_check = 0x10};

// The rest is for the two printers with process inks only.

// clang-format off
// x dpi, y dpi, passes, quality
inline constexpr PRINTMODE film[] = {
    {1440, 1440, "12"},
    {1440, 1440, "16"},
    {1440, 1440, "24"},
};

inline constexpr DRIVEROPTION process_options[] = {
    paperType(paper_types),
    print_mode,
    customPaper(30),
    direction(),
    drying_time,
    feed_adjustment,
    multiDutyFactor(),
};

inline constexpr PARAMETER process_parameters[] = {
    send_custom_paper,
    send_print_mode,
    send_feed_offset,
    send_drying_time,
    send_direction,
};
// clang-format on

}  // namespace htm2
