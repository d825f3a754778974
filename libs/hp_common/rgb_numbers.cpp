#include "libs/hp_common/rgb_numbers.h"

#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>

namespace hp {

std::string rgbChosenByHand(const USERGUI* options, unsigned id, const std::string& earlier_preset)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, options);
    const std::string chosen = optionText(options, id);
    if (!gadget || chosen == RGB_OF_PAGE) return {};
    const bool stored_earlier = std::ranges::count(gadget->choices, RGB_OF_PAGE) == 0;
    return stored_earlier && chosen == earlier_preset ? "" : chosen;
}

}  // namespace hp
