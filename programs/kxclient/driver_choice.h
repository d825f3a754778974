#pragma once
// The driver for a new printer, and what it can print with. What the user has asked for in vain is thrown.

#include "kxlib/plugins/plugin_info.h"
#include "programs/kxclient/commands.h"

#include <optional>

struct CHOSENDRIVER {
    OUTPUTDRIVERINFO info;
    std::optional<DRIVERMODEL> model = {};       // none: the user has named the driver's file
    std::vector<DRIVERMODEL> other_widths = {};  // models that the name fits as well
    std::vector<std::string> other_files = {};   // drivers of the same model
    std::vector<OUTPUTDRIVERINFO> all = {};
};

// Many models have two drivers. The one for which the server screens the page needs least from the printer's maker; of
// several, the one that was made for the fewest models. The model can also be a driver's file name; another file name
// leaves only that driver to choose from.
CHOSENDRIVER chooseDriver(SERVERCONNECTION& server, const std::string& model, const std::string& file_name);

struct COLOURWORD {
    SERVER_COLOURSPACE colourspace;
    const char* word;
};

// The colour spaces to try. Without a wish: RGB first where a printer that does its own screening lists it before CMYK,
// else CMYK; the other one follows, since an option such as white ink may exist in one of them only.
std::vector<COLOURWORD> coloursFor(const OUTPUTDRIVERINFO& driver, const std::string& wanted);

struct RESOLUTION {  // dots per inch
    double x = 0, y = 0;
};

// The resolution of the driver's list or range that is nearest to the wanted one.
RESOLUTION listedResolution(const OUTPUTDRIVERINFO& driver, RESOLUTION wanted);
