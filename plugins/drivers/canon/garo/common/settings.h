#pragma once
// Reads a driver's options, and keeps those in step that depend on each other. An int is 0 or, after logging why, -1.

#include "plugins/drivers/canon/garo/common/model.h"

#include "kxlib/colour/colourspace.h"

namespace garo {

// What the printer can't do is switched off.
SETTINGS settingsOf(const USEROPTIONS& options);

// The same for a page. Its paper is found by its name, as an update of the maker's data may have moved it in the list;
// there is no result, after logging, if it is gone.
std::optional<SETTINGS> settingsOfPage(const USEROPTIONS& options, SERVER_COLOURSPACE colourspace);

// Fills the media choices from the maker's library. The selection follows its name.
int updatePapertypeList(USERGUI& options, SERVER_COLOURSPACE colourspace);

// Changes edited options to what the printer offers, before they are stored.
int reconcileOptions(USERGUI& options, SERVER_COLOURSPACE colourspace);

}  // namespace garo
