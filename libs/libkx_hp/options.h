#pragma once
// The driver options that follow from a printer's description, and what they mean to the printer.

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

// The library's name of the chosen print destination, and its code of the chosen folding method.
const char* mediaDestinationName(const USERGUI* options);
int foldingCode(const USERGUI* options);

// The first three are in the order of a paper source's margins.
enum class MARGINTYPE { SMALL, NORMAL, EXTENDED, NO_MARGINS };
MARGINTYPE marginType(const HPRasterlib& printer, const USERGUI* options);

constexpr double UNITS_PER_INCH = 9600;

// These are in the library's units. Those of a borderless page are negative: the overspray beyond the paper.
struct MARGINS {
    std::int64_t left = 0, top = 0, right = 0, bottom = 0;
};
MARGINS getHardwareMargins(const HPRasterlib& printer, const USERGUI* options);

}  // namespace hpraster
