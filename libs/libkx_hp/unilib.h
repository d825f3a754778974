#pragma once
// What is asked of a printer through HP's UniLib. Any thread may call; `abort` may be null and ends every wait for the
// printer. The result is 0 or, after logging why, -1.

#include "kxlib/threads/abort.h"

#include <string>

namespace hpraster {

bool hpHasUniLib();  // Without it, no printer supplies its media.

// Hands the printer's media to the raster library, unless the same printer had the same media counter at the last
// success, which is kept in lib/media/hp. `printer` tells it from others that get its address.
int hpGetUniLibData(const std::string& address, const std::string& model, const std::string& printer,
                    const ABORTFLAG* abort);

int hpUniLibTriggerCalibration(const std::string& address, const std::string& model, const char* type,
                               const ABORTFLAG* abort);

}  // namespace hpraster
