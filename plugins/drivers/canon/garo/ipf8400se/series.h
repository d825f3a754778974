/*
 * Lists the printers of the series with their margins, and ties them to one data directory in a
 * constant that a driver's MODEL takes over.
 */
#pragma once

#include "plugins/drivers/canon/garo/common/driver.h"

namespace garo {

inline constexpr PRINTERMODEL printers[] = {
    {.name = "iPF6400SE"},
    {.name = "iPF6410SE"},
    {.name = "iPF8400SE", .side_margin = 50, .top_margin = 50},
    {.name = "iPF8410SE", .side_margin = 50, .top_margin = 50},
};

inline constexpr SERIES series{
    .name = "Canon iPF6400SE / iPF6410SE / iPF8400SE / iPF8410SE",
    .printers = printers,
    .data_directory = "lib/canon/iPF8400se",
};

}  // namespace garo
