#pragma once
// The driver options that follow from a printer's description, and what they mean to the printer.

#include "libs/hp_common/margins.h"
#include "libs/hp_common/rgb_numbers.h"
#include "libs/libkx_hp/printer.h"

namespace hpraster {

enum OPTIONID : unsigned {
    PAPER_TYPE = 8192,
    PRINT_MODE = 8193,
    PAPER_SOURCE = 8194,
    PAPER_CUTTER = 8195,
    DRYING_TIME = 8196,
    RGB_COLOURSPACE = 8197,
    INK_VOLUME = 8198,
    PRINT_AREA = 8199,
    MARGIN_TYPE = 8200,
    PRIVACY_LEVEL = 8201,
    PIN_NUMBER = 8202,
    PRINT_DESTINATION = 8203,
    FOLDING_METHOD = 8204,
    DOUBLE_SIDED = 8205,
    CONTINUOUS_PRINTING = 8206,
    CLIP_CONTENT = 8207
};
enum CUTTERCHOICE : int { CUTTER_OFF, CUTTER_ON, CUTTER_AS_PRINTER };

// Adds, refills and removes the options so that they fit the printer. They stand from `position` on, which moves behind
// them.
void updateUSERGUI(const HPRasterlib& printer, USERGUI& options, int& position);

// The options as the settings show them. The printer's lists may have changed since these were stored, so jobs read
// them like this, too.
USERGUI presentOptions(const HPRasterlib& printer, const USERGUI* stored);

// The library's name of the chosen print destination, and its code of the chosen folding method.
const char* mediaDestinationName(const USERGUI* options);
int foldingCode(const USERGUI* options);

// The library's name of the colours that RGB pages with such numbers have.
std::string rgbColourspaceName(const HPRasterlib& printer, const USERGUI* options, hp::RGBNUMBERS numbers);

hp::MARGINKIND getMarginKind(const HPRasterlib& printer, const USERGUI* options);

// The margins of the chosen kind in the chosen paper source.
hp::MARGINS getHardwareMargins(const HPRasterlib& printer, const USERGUI* options);

}  // namespace hpraster
