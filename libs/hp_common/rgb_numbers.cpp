#include "libs/hp_common/rgb_numbers.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/srgb.h"
#include "kxlib/items/job.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <algorithm>

namespace hp {

RGBNUMBERS rgbNumbersOf(const PAGESETUP& pagesetup, const KXJOB& job)
{
    if (pagesetup.colourspace != CS_RGB) return RGBNUMBERS::SRGB;  // what printers are told where it means nothing
    if (job.flags & JOB_ICC_TARGET || !pagesetup.devicelink_profile.empty()) return RGBNUMBERS::DEVICE;
    const bool srgb = pagesetup.output_profile.empty() || isSrgbProfile(iccPath(pagesetup.output_profile));
    return srgb ? RGBNUMBERS::SRGB : RGBNUMBERS::DEVICE;
}

std::string rgbChosenByHand(const USERGUI* options, unsigned id, const std::string& earlier_preset)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, options);
    const std::string chosen = optionText(options, id);
    if (!gadget || chosen == RGB_OF_PAGE) return {};
    const bool stored_earlier = std::ranges::count(gadget->choices, RGB_OF_PAGE) == 0;
    return stored_earlier && chosen == earlier_preset ? "" : chosen;
}

}  // namespace hp
