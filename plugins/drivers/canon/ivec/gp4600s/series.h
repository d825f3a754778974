/*
 * Names the printers of the GP-4600S series; default_printer is an index that counts from zero, so
 * 1 is the GP-4600S.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF GP-2600S", "imagePROGRAF GP-4600S", "imagePROGRAF GP-6600S",
                                    "imagePROGRAF GP-526S",  "imagePROGRAF GP-546S",  "imagePROGRAF GP-566S"};
constexpr SERIES series{
    .name = "Canon imagePROGRAF GP-2600S/GP-4600S/GP-6600S GP-526S/GP-546S/GP-566S",
    .printers = printers,
    .default_printer = 1,
};

}  // namespace ivec
