#pragma once

#include "plugins/drivers/common/printers.h"
#include "plugins/drivers/other/oki/tables.h"

#include "kxlib/colour/colourspace.h"

namespace oki {

inline constexpr const char* NAME = "OKI C931/C941/C942, Pro9431/Pro9541/Pro9542, ES9431/ES9541/ES9542";
inline constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_NCOLOUR, CS_BLACK, CS_CMYKNCOLOUR};

enum SETTING : int {
    MODEL,
    PAPER_SOURCE,
    PAPER_TYPE,
    PAPER_WEIGHT,
    PRINT_QUALITY,
    FACE_UP,
    SHORT_EDGE_BINDING,
    INK_TYPE,
    FIFTH_TONER_ON_TOP,
    INK_GENERATION,
    SHEET_SIZE,     // a size of the user's that the printer knows is decoded as the printer's
    CUSTOM_WIDTH,   // millimetres; 0 unless the sheet size is the user's own
    CUSTOM_HEIGHT,  // likewise
    CUSTOM_UNITS,
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;
enum : int { CMYK, CMYK_AND_WHITE, CMYK_AND_CLEAR };  // INK_TYPE

SETTINGS decodeSettings(const USEROPTIONS& options);
inline const QUALITY& qualityOf(const SETTINGS& settings) { return qualities[settings[PRINT_QUALITY]]; }

// The toners of a page, in the printer's order.
std::vector<BANDTYPE> tonersOf(const SETTINGS& settings, SERVER_COLOURSPACE page);

void describeOptions(OUTPUTDRIVERINFO& info);  // the printers, and the options that clients must know
std::optional<USERGUI> getOptions(int item_id);
int putOptions(int item_id, USERGUI& options);
int updateOptions(int item_id, USERGUI& options, int colourspace);

}  // namespace oki
