#pragma once
// The gadgets of an instrument's settings. Settings that are read may be null.

#include "kxlib/plugins/instrument.h"
#include "kxlib/usergui/usergui.h"

#include <span>

namespace meters {

using CONDITIONS = std::span<const SPECTRO_ILLUMINATION_CONDITION>;
inline constexpr SPECTRO_ILLUMINATION_CONDITION m0_to_m3[] = {SPECTRO_M0, SPECTRO_M1, SPECTRO_M2, SPECTRO_M3};
inline constexpr SPECTRO_ILLUMINATION_CONDITION m0_to_m2[] = {SPECTRO_M0, SPECTRO_M1, SPECTRO_M2};

// The gadgets get their positions in the order of the list.
USERGUI makeSettings(int version, std::vector<USERGUIGADGET> gadgets);
USERGUIGADGET conditionGadget(CONDITIONS offered, SPECTRO_ILLUMINATION_CONDITION standard);

SPECTRO_ILLUMINATION_CONDITION chosenCondition(const USERGUI* settings, CONDITIONS offered,
                                               SPECTRO_ILLUMINATION_CONDITION standard);
int gadgetValue(const USERGUI* settings, unsigned id, int otherwise);
// The content of a text gadget or the chosen entry of a choice. It is empty when there is none.
std::string gadgetText(const USERGUI* settings, unsigned id);

// M0 is 0, M3 is 3.
constexpr int conditionNumber(SPECTRO_ILLUMINATION_CONDITION condition) { return int(condition) - int(SPECTRO_M0); }

}  // namespace meters
