#pragma once
// The options of this plug-in's printer, decoded and checked against its module. Without the module nothing decodes.

#include "plugins/drivers/epson_modules/htm2/model.h"

#include <optional>
#include <string>
#include <vector>

namespace htm2 {

struct PRINTMODE_ENTRY {
    int module_mode_id = 0;
    std::string label;
    bool six_inks = false;
};

struct PRINTER_CONFIG {
    SETTINGS settings;
    std::vector<PRINTMODE_ENTRY> printmodes;       // those that the paper type and the inks offer
    PRINTMODE_ENTRY printmode;                     // the chosen one
    int printmode_xres = -1, printmode_yres = -1;  // dpi, as the module has them
    BANDTYPE spot_layer = BAND_UNKNOWN;            // white or metallic, when the page has such a layer
};

// `options` may be null, which means the defaults. An RGB page has no spot layer. The answer is empty after logging.
std::optional<PRINTER_CONFIG> extractPrinterConfigFromUsergui(const USERGUI* options, SERVER_COLOURSPACE page);

// The same for stored options. `failure` is logged last.
std::optional<PRINTER_CONFIG> storedConfig(const USEROPTIONS& options, SERVER_COLOURSPACE page,
                                           const char* failure = "Could not load printer driver configuration");

// The module for pages of that colour space. The answer is empty, after logging, when one of its files is missing.
std::optional<MODULEPATHS> setupHTMPluginPaths(SERVER_COLOURSPACE page, const SETTINGS& settings);

// Makes, places and refills the gadgets that depend on others and on the colour space of the pages. The result is 0 or,
// after logging, -1.
int updateUSERGUI(USERGUI& options, SERVER_COLOURSPACE page);

}  // namespace htm2
