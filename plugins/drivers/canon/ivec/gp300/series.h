/*
 * Names the printers of the GP-300 series; default_printer counts from zero, so 1 is the GP-300.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF GP-200", "imagePROGRAF GP-300", "imagePROGRAF GP-5200",
                                    "imagePROGRAF GP-5300"};
constexpr SERIES series{
    .name = "Canon imagePROGRAF GP-200/GP-300 GP-5200/GP-5300",
    .printers = printers,
    .default_printer = 1,
};

}  // namespace ivec
