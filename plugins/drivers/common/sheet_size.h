#pragma once
// The sheet size of printers that take rolls and sheets.

#include "plugins/drivers/common/options.h"

// For options that are about to be stored for an item. When they change from a roll to a source of sheets, a sheet size
// of "Roll" becomes A4. `takesSheets` also tells of null, the options of a new printer.
void chooseSheetSize(int item_id, USERGUI& options, unsigned sheet_size_id, bool (*takesSheets)(const USEROPTIONS&));
