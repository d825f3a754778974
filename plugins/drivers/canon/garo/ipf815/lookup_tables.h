#pragma once
// The lookup tables of the iPF815 are files of its maker's, in a directory for each kind of table.

#include "plugins/drivers/canon/garo/common/model.h"

namespace garo {

// Also sets the mode's priority, which is the chosen one only where the medium has tables for it.
// The result is 0 or, after logging why, -1.
int readLookupTables(const SETTINGS& settings, bool rgb, PRINTMODE& mode);

}  // namespace garo
