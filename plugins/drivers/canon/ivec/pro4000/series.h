/*
 * Names the printers of the PRO-4000 series in a list that is not sorted by size or age.
 * default_printer is an index from zero, so 2 is the PRO-2000, and a name put in before it would
 * move the default.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF PRO-520",  "imagePROGRAF PRO-540",  "imagePROGRAF PRO-2000",
                                    "imagePROGRAF PRO-4000", "imagePROGRAF PRO-6000", "imagePROGRAF PRO-560",
                                    "imagePROGRAF PRO-521",  "imagePROGRAF PRO-541",  "imagePROGRAF PRO-561",
                                    "imagePROGRAF PRO-2100", "imagePROGRAF PRO-4100", "imagePROGRAF PRO-6100"};
constexpr SERIES series{
    .name = "Canon imagePROGRAF PRO-2000/PRO-4000/PRO-6000, PRO-520/PRO-540/PRO-560, "
            "PRO-2100/PRO-4100/PRO-6100, PRO-521/PRO-541/PRO-561",
    .printers = printers,
    .default_printer = 2,
};

}  // namespace ivec
