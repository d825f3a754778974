/*
 * Numbers the settings that index a SETTINGS and derives from them what the stream needs: white,
 * six colours and bits a pixel. The helpers compare choice numbers, so the order of the choices
 * carries meaning.
 */
#pragma once

#include "plugins/drivers/common/separations.h"
#include "plugins/drivers/other/common/planes.h"

namespace mimaki {

inline constexpr SERVER_COLOURSPACE colourspaces[] = {CS_CMYK, CS_CMYKNCOLOUR, CS_HEXACHROME, CS_NCOLOUR, CS_BLACK};

enum SETTING : int {
    PRINT_QUALITY,
    CUTTER,
    UNIDIRECTIONAL,
    INK_CONFIGURATION,
    DROP_TYPE,
    WHITE_LAST,
    WHITE_GENERATION,
    PRE_HEATER,
    PLATEN_HEATER,
    POST_HEATER,
    DRYING_TIME,
    PASS_DRYING_TIME,
    OVERPRINT_COUNT,
    SETTING_COUNT
};
using DRIVEROPTION = OPTIONOF<SETTING>;
using SETTINGS = SETTINGSOF<SETTING>;
// hasWhite() needs both configurations with white to come last: 2 and 3 pass its test, 0 and 1
// don't.
enum : int { FOUR_COLOURS, SIX_COLOURS, FOUR_COLOURS_AND_WHITE, SIX_COLOURS_AND_WHITE };  // INK_CONFIGURATION
enum : int { VARIABLE_DOT = 4 };                                                          // DROP_TYPE
enum : int { HEATER_DEFAULT, HEATER_OFF, HEATER_AT_20_DEGREES };

extern const std::span<const DRIVEROPTION> options;

inline bool hasWhite(const SETTINGS& settings) { return settings[INK_CONFIGURATION] >= FOUR_COLOURS_AND_WHITE; }
inline bool hasSixColours(const SETTINGS& settings)
{
    return settings[INK_CONFIGURATION] == SIX_COLOURS || settings[INK_CONFIGURATION] == SIX_COLOURS_AND_WHITE;
}
// Drop type 4 gives two bits a pixel, the other choices one.
inline unsigned bitsOf(const SETTINGS& settings) { return settings[DROP_TYPE] == VARIABLE_DOT ? 2 : 1; }

}  // namespace mimaki
