#pragma once
// The options that a driver has of its own, and the printer that they name.

#include "plugins/drivers/common/options.h"
#include "plugins/drivers/hp/raster/common/model.h"

namespace hpraster {

enum SETTING : int { PRINTER_MODEL, ADVANCED_MODES, MATTE_BLACK, SETTING_COUNT };
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;

class PRINTER_CONFIG {
public:
    // The printer's address, as the name of a file, tells whose papers count. It is empty where they don't matter.
    PRINTER_CONFIG(USEROPTIONS chosen, std::string printer_address);

    const USEROPTIONS options;  // the library reads its own from them
    const PRINTERMODEL& printerModel() const { return model.models[std::size_t(settings_[PRINTER_MODEL])]; }

    // `failure` is logged when the library doesn't open.
    std::optional<HPRasterlib> open(const char* failure = "Cannot initialise HP raster library") const;

    // The library's letters for planes, in their order: those of a paper profile, or those that the driver's own
    // profile has for pages in a colour space.
    std::string channels(const std::vector<PAPERPROFILEBAND>& planes) const;
    std::string channels(SERVER_COLOURSPACE page) const;

    // The print mode for pages in that colour space; nothing after logging.
    std::optional<PRINTMODE> printmode(SERVER_COLOURSPACE page) const;

private:
    char letterOf(BANDTYPE plane) const;

    const std::string address_;
    const SETTINGS settings_;
};

// The planes that the driver's own paper profile has for pages in that colour space.
std::vector<BANDTYPE> planesOf(SERVER_COLOURSPACE page);

int modelOption();  // its id; -1 for a driver of a single model
std::optional<USERGUI> getOptions(int item_id);
int putOptions(int item_id, USERGUI& options);
int updateOptions(int item_id, USERGUI& options, int colourspace);

}  // namespace hpraster
