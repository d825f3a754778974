/*
 * Holds what the drivers of the TM-5350 series share, under the names that the other series
 * headers use too, so two of them can't be included together.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF TM-240",  "imagePROGRAF TM-250",  "imagePROGRAF TM-255",
                                    "imagePROGRAF TM-340",  "imagePROGRAF TM-350",  "imagePROGRAF TM-355",
                                    "imagePROGRAF TM-5240", "imagePROGRAF TM-5250", "imagePROGRAF TM-5255",
                                    "imagePROGRAF TM-5340", "imagePROGRAF TM-5350", "imagePROGRAF TM-5355"};
// default_printer counts from 0, so 4 is the TM-350; reordering the names above changes the
// default.
constexpr SERIES series{
    .name = "Canon imagePROGRAF TM-240/TM-250/TM-255/TM-340/TM-350/TM-355 "
            "TM-5240/TM-5250/TM-5255/TM-5340/TM-5350/TM-5355",
    .printers = printers,
    .default_printer = 4,
    .functions = canon::basic_maintenance,
};

}  // namespace ivec
