/*
 * Holds what both TX-4000 drivers share, the screened one and the one that leaves screening to the
 * printer.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF TX-2000", "imagePROGRAF TX-3000", "imagePROGRAF TX-4000",
                                    "imagePROGRAF TX-5200", "imagePROGRAF TX-5300", "imagePROGRAF TX-5400",
                                    "imagePROGRAF TX-2100", "imagePROGRAF TX-3100", "imagePROGRAF TX-4100",
                                    "imagePROGRAF TX-5210", "imagePROGRAF TX-5310", "imagePROGRAF TX-5410"};
// default_printer counts from 0, so 2 is the TX-4000. Unlike in the TM and TZ series, functions
// keeps its default.
constexpr SERIES series{
    .name = "Canon imagePROGRAF TX-2000/TX-3000/TX-4000, TX-5200/TX-5300/TX-5400, "
            "TX-2100/TX-3100/TX-4100, TX-5210/TX-5310/TX-5410",
    .printers = printers,
    .default_printer = 2,
};

}  // namespace ivec
