#pragma once
// What a description and the stored options make of a page.

#include "plugins/drivers/escp2/common/model.h"

#include "kxlib/plugins/output_driver.h"

namespace escp2 {

// The colour space is that of the page.
SETTINGS decodeSettings(const USEROPTIONS& options, SERVER_COLOURSPACE colourspace);
const MEDIUM& mediumOf(const SETTINGS& settings);

// The sheet that a source of sheets feeds. A side of 0 is one that nobody has given.
SHEETSIZE chosenSheet(const SETTINGS& settings);
double untoldFoot(const SHEETSIZE& sheet);  // millimetres that the printer isn't told of

std::span<const PRINTMODE> offeredModes(const SETTINGS& settings);
const PRINTMODE& chosenMode(const SETTINGS& settings);  // where the print mode is an option

// The chosen print mode, or that of a resolution where the page set-up decides. Null, after logging: the printer has
// none.
const PRINTMODE* modeOf(const SETTINGS& settings, double x_dpi, double y_dpi);

// The row of the ink table that a band belongs to, or null.
const INK* inkOf(const SETTINGS& settings, BANDTYPE band);

PAGE makePage(const SETTINGS& settings, const PRINTMODE& mode, const OutputDriverObject& object);

}  // namespace escp2
