/*
 * Names the printers that both PRO-4000S drivers share. default_printer is an index from zero, so
 * 2 is the PRO-4000S and must change if a name is put in before it.
 */
#pragma once

#include "plugins/drivers/canon/ivec/common/driver.h"

namespace ivec {

constexpr const char* printers[] = {"imagePROGRAF PRO-540S",  "imagePROGRAF PRO-560S", "imagePROGRAF PRO-4000S",
                                    "imagePROGRAF PRO-6000S", "imagePROGRAF PRO-541S", "imagePROGRAF PRO-561S",
                                    "imagePROGRAF PRO-4100S", "imagePROGRAF PRO-6100S"};
constexpr SERIES series{
    .name = "Canon imagePROGRAF PRO-4000S/PRO-6000S, PRO-540S/PRO-560S, PRO-4100S/PRO-6100S, PRO-541S/PRO-561S",
    .printers = printers,
    .default_printer = 2,
};

}  // namespace ivec
