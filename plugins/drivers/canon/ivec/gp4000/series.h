/*
 * Names the printers that both GP-4000 drivers share; default_printer counts from zero, so 1 is
 * the GP-4000.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF GP-2000", "imagePROGRAF GP-4000", "imagePROGRAF GP-520",
                                    "imagePROGRAF GP-540"};
constexpr SERIES series{
    .name = "Canon imagePROGRAF GP-2000/GP-4000 GP-520/GP-540",
    .printers = printers,
    .default_printer = 1,
};

}  // namespace ivec
