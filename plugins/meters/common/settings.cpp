#include "plugins/meters/common/settings.h"

#include "kxlib/usergui/settings.h"
#include "plugins/meters/common/messages.h"

namespace meters {

constexpr unsigned condition_id = 0;

USERGUI makeSettings(int version, std::vector<USERGUIGADGET> gadgets)
{
    for (unsigned position = 0; position < gadgets.size(); ++position) gadgets[position].position = position;
    return {std::string(description.name) + " options", version, std::move(gadgets)};
}

USERGUIGADGET conditionGadget(CONDITIONS offered, SPECTRO_ILLUMINATION_CONDITION standard)
{
    USERGUIGADGET gadget{.kind = UG_CHOICE, .id = condition_id, .label = "Measurement Illumination Condition"};
    for (const SPECTRO_ILLUMINATION_CONDITION condition : offered) {
        if (condition == standard) gadget.value = int(gadget.choices.size());
        gadget.choices.push_back({'M', char('0' + conditionNumber(condition))});
    }
    return gadget;
}

SPECTRO_ILLUMINATION_CONDITION chosenCondition(const USERGUI* settings, CONDITIONS offered,
                                               SPECTRO_ILLUMINATION_CONDITION standard)
{
    const int index = gadgetValue(settings, condition_id, -1);
    return index >= 0 && index < std::ssize(offered) ? offered[index] : standard;
}

int gadgetValue(const USERGUI* settings, unsigned id, int otherwise)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, settings);
    return gadget ? gadget->value : otherwise;
}

std::string gadgetText(const USERGUI* settings, unsigned id)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, settings);
    if (!gadget) return {};
    if (gadget->kind != UG_CHOICE) return gadget->text_value;
    return gadget->value >= 0 && gadget->value < std::ssize(gadget->choices) ? gadget->choices[gadget->value] : "";
}

}  // namespace meters
