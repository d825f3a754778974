/*
 * Holds what the drivers of the TM-5300 series share. Other series headers define the same two
 * names, so a source file can include only one of them.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF TM-200",  "imagePROGRAF TM-205",  "imagePROGRAF TM-300",
                                    "imagePROGRAF TM-305",  "imagePROGRAF TM-5200", "imagePROGRAF TM-5205",
                                    "imagePROGRAF TM-5300", "imagePROGRAF TM-5305", "imagePROGRAF TA-20",
                                    "imagePROGRAF TA-30",   "imagePROGRAF TA-5200", "imagePROGRAF TA-5300"};
// default_printer counts from 0, so 2 is the TM-300; a name inserted before it moves the default.
constexpr SERIES series{
    .name = "Canon imagePROGRAF TM-200/TM-205/TM-300/TM-305, TM-5200/TM-5205/TM-5300/TM-5305, "
            "TA-20/TA-30, TA-5200/TA-5300",
    .printers = printers,
    .default_printer = 2,
    .functions = canon::basic_maintenance,
};

}  // namespace ivec
