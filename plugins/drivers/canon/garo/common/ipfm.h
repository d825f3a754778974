#pragma once
// Questions to ipfmlib, Canon's library of media and print modes. Each call has a handle of its own, so any thread may
// call. An empty result is a failure, which has been logged.

#include "plugins/drivers/canon/garo/common/print_mode.h"

namespace garo {

std::optional<std::vector<std::string>> canonMediaNames(const SETTINGS& settings, SERVER_COLOURSPACE colourspace);

// It fails for a priority or a quality that the medium doesn't have.
std::optional<PRINTMODE> openCanonPrintMode(const SETTINGS& settings, SERVER_COLOURSPACE colourspace, TABLES tables);

}  // namespace garo
