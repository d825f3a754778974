#include "libs/hp_common/options.h"

#include "kxlib/log/log.h"
#include "kxlib/usergui/settings.h"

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

void placePrintModes(OPTIONEDITOR& editor, const USERGUI& options, unsigned paper_id, unsigned id,
                     const std::function<CHOICES(const std::string& paper)>& modes_of)
{
    if (!isPaperGone(KXUserGuiFindGadget(paper_id, &options)))
        place(editor, {id, "Print mode", UGD_PRINT_MODE, true, 0, REFILLED, modes_of(optionText(&options, paper_id))});
    else if (KXUserGuiFindGadget(id, &options)) editor.place({.id = id});
}

void warnOfGonePrintmode(const USERGUI& stored, const USERGUI& present, unsigned paper_id, unsigned id)
{
    const USERGUIGADGET* const paper = KXUserGuiFindGadget(paper_id, &stored);
    const bool was_chosen = !paper || !(paper->flags & GADGET_PRESET);
    const std::string before = optionText(&stored, id), now = optionText(&present, id);
    if (was_chosen && !before.empty() && before != now)
        KXLOG(LOG_LEVEL_WARNING, "The printer's list lacks the print mode \"%s\"; \"%s\" takes its place",
              before.c_str(), now.c_str());
}

}  // namespace hp
