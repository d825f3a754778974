/*
 * Names the printers that both PRO-4600 drivers share; default_printer is an index that counts
 * from zero, so 4 is the PRO-4600.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF PRO-526",  "imagePROGRAF PRO-546",  "imagePROGRAF PRO-566",
                                    "imagePROGRAF PRO-2600", "imagePROGRAF PRO-4600", "imagePROGRAF PRO-6600"};
constexpr SERIES series{
    .name = "Canon imagePROGRAF PRO-2600/PRO-4600/PRO-6600, PRO-526/PRO-546/PRO-566",
    .printers = printers,
    .default_printer = 4,
};

}  // namespace ivec
