/*
 * Holds what the two iPF830 drivers share, so that both offer the same printers and use the same
 * data directory.
 */
#pragma once

#include "plugins/drivers/canon/garo/common/driver.h"

namespace garo {

// The names of the printer option are taken from this list. Only the first two entries switch the
// choice of a roll off.
inline constexpr PRINTERMODEL printers[] = {
    {.name = "iPF830", .chooses_roll = false},
    {.name = "iPF831", .chooses_roll = false},
    {.name = "iPF840"},
    {.name = "iPF841"},
    {.name = "iPF850"},
    {.name = "iPF851"},
};

inline constexpr SERIES series{
    .name = "Canon iPF83x / iPF84x / iPF85x",
    .printers = printers,
    .data_directory = "lib/canon/iPF830",
};

}  // namespace garo
