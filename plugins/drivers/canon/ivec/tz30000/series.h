/*
 * Holds what both TZ-30000 drivers share. default_printer counts from 0, so 1 is the TZ-30000.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF TZ-5300", "imagePROGRAF TZ-30000"};
constexpr SERIES series{
    .name = "Canon imagePROGRAF TZ-5300/TZ-30000",
    .printers = printers,
    .default_printer = 1,
    .functions = canon::basic_maintenance,
};

}  // namespace ivec
