#pragma once
// The option "RGB colourspace" leaves it to the page whose colours its numbers are, unless it was set by hand.

#include "kxlib/output/rgb_numbers.h"
#include "kxlib/usergui/usergui.h"

#include <string>

namespace hp {

using ::RGBNUMBERS, ::rgbNumbersOf;

// The option's last choice, and its preset.
constexpr const char* RGB_OF_PAGE = "Automatic";

// The text that was chosen by hand; empty if the page decides. Options that were stored before it could decide had
// `earlier_preset` where nobody had chosen.
std::string rgbChosenByHand(const USERGUI* options, unsigned id, const std::string& earlier_preset);

}  // namespace hp
