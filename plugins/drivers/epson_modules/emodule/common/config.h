#pragma once
// A printer's options: what clients are offered, and what the engine makes of them.

#include "plugins/drivers/epson_modules/emodule/common/model.h"

#include <optional>

namespace emodule {

struct PRINTER_CONFIG {
    SETTINGS settings;
    const PAPER& paper;
    const PRINTMODE& printmode;
    SOURCE source;  // with the code and the margins that the other options make of it
};

// Decoding never fails: what is missing or out of range takes its default.
PRINTER_CONFIG extractPrinterConfigFromUsergui(const MODEL& model, const USEROPTIONS& options);

// The sheet width or height that the user entered, in millimetres; 0 if there is none.
double userMillimetres(const SETTINGS& settings, SETTING size);

// The sheet that a source of sheets feeds. A side of 0 is one that nobody has given.
SHEETSIZE chosenSheet(const MODEL& model, const SETTINGS& settings);
// The millimetres at its foot that the printer isn't told of.
double untoldFoot(const MODEL& model, const SETTINGS& settings);

// Brings the options that depend on paper type and print mode in line. The result is 0, or -1 after logging.
int updateUSERGUI(const MODEL& model, USERGUI& options);

// The options that are stored for an item, else the defaults, brought in line. There are none after logging.
std::optional<USERGUI> optionsOf(const MODEL& model, int item_id);

}  // namespace emodule
