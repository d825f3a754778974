#include "libs/hp_common/options.h"

namespace hp {

void place(OPTIONEDITOR& editor, const OPTION& option)
{
    if (!option.offered || (option.choices.empty() && !option.maximum)) return editor.remove(option.id);
    USERGUIGADGET& gadget = editor.place({.kind = option.maximum ? UG_INTEGER : UG_CHOICE,
                                          .id = option.id,
                                          .label = option.label,
                                          .value = option.preset,
                                          .display = option.display,
                                          .maximum = option.maximum});
    const bool incomplete = option.refresh == COMPLETED && gadget.choices.size() != option.choices.size();
    if (option.refresh == REFILLED) refillChoices(gadget, option.choices, option.preset, LOST::USE_FALLBACK, true);
    else if (gadget.choices.empty() || incomplete) gadget.choices = option.choices;
}

}  // namespace hp
