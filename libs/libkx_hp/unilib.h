#pragma once
// What is asked of a printer through HP's UniLib. Any thread may call; `abort` may be null and ends every wait for the
// printer. The result is 0 or, after logging why, -1.

#include "kxlib/threads/abort.h"

#include <string>

namespace hpraster {

// Hands the printer's media to the raster library, unless its media counter is the one at the last success. That
// counter is kept in lib/media/hp.
int hpGetUniLibData(const std::string& address, const std::string& model, const ABORTFLAG* abort);

int hpUniLibTriggerCalibration(const std::string& address, const std::string& model, const char* type,
                               const ABORTFLAG* abort);

}  // namespace hpraster
