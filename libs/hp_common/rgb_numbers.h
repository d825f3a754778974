#pragma once
// Whose colours a page's RGB numbers are. A printer that converts them itself has to be told; the option
// "RGB colourspace" leaves that to the page, unless it was set by hand.

#include "kxlib/usergui/usergui.h"

#include <string>

struct KXJOB;
struct PAGESETUP;

namespace hp {

enum class RGBNUMBERS {
    SRGB,
    DEVICE  // an output profile has converted them for this printer, or they are a chart for making one
};
RGBNUMBERS rgbNumbersOf(const PAGESETUP& pagesetup, const KXJOB& job);

// The option's last choice, and its preset.
constexpr const char* RGB_OF_PAGE = "Automatic";

// The text that was chosen by hand; empty if the page decides. Options that were stored before it could decide had
// `earlier_preset` where nobody had chosen.
std::string rgbChosenByHand(const USERGUI* options, unsigned id, const std::string& earlier_preset);

}  // namespace hp
