/*
 * Finds gadgets by id and carries stored values over into fresh options. KXUserGuiCopySettings
 * walks the fresh gadgets, so their labels and limits stay, and a stored gadget without a partner
 * of equal id and kind is dropped. copyChoice follows a choice's text before its index, but a
 * remembered paper moves over whole, with its list and flags.
 */
#include "kxlib/usergui/settings.h"

#include "kxlib/usergui/papers.h"

#include <algorithm>

namespace {

template <class Number> Number keepWithin(Number value, Number minimum, Number maximum)
{
    // Equal limits mean no limit, so with 0 and 0 a value of 7 stays 7, while with 1 and 5 it
    // becomes 5. The test also keeps std::clamp from getting a minimum above the maximum, which is
    // undefined.
    return minimum < maximum ? std::clamp(value, minimum, maximum) : value;
}

// A paper is taken over with the list from which it was chosen. The plug-in's update step then finds it in the present
// one.
void copyPaper(USERGUIGADGET& fresh, const USERGUIGADGET& stored)
{
    fresh.choices = stored.choices;
    fresh.value = stored.value;
    fresh.choice_id = stored.choice_id;
    fresh.text_value = stored.text_value;
    fresh.flags = stored.flags;
}

void copyChoice(USERGUIGADGET& fresh, const USERGUIGADGET& stored)
{
    const bool lists_papers = !fresh.text_value.empty() || !stored.text_value.empty();
    if (lists_papers && !chosenPaper(&stored).name.empty()) return copyPaper(fresh, stored);
    const auto in_range = [](int value, const std::vector<std::string>& choices) {
        return value >= 0 && std::size_t(value) < choices.size();
    };
    if (in_range(stored.value, stored.choices)) {
        // Index 1 of "A", "B" becomes index 0 of "B", "C", because the text "B" has moved.
        const auto same = std::ranges::find(fresh.choices, stored.choices[std::size_t(stored.value)]);
        if (same != fresh.choices.end()) {
            fresh.value = int(same - fresh.choices.begin());
            return;
        }
    }
    // Without an equal text the old index is kept if the fresh list is long enough; otherwise the
    // fresh default stays.
    if (in_range(stored.value, fresh.choices)) fresh.value = stored.value;
}

}  // namespace

const USERGUIGADGET* KXUserGuiFindGadget(unsigned id, const USERGUI* options)
{
    if (!options) return nullptr;
    const auto found = std::ranges::find(options->gadgets, id, &USERGUIGADGET::id);
    return found == options->gadgets.end() ? nullptr : &*found;
}

USERGUIGADGET* KXUserGuiFindGadget(unsigned id, USERGUI* options)
{
    // The inner cast selects the const overload; without it this function would call itself
    // endlessly.
    return const_cast<USERGUIGADGET*>(KXUserGuiFindGadget(id, const_cast<const USERGUI*>(options)));
}

int KXUserGuiPositionAfterGadget(unsigned id, const USERGUI& options)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, &options);
    return gadget ? int(gadget - options.gadgets.data()) + 1 : -1;
}

void KXUserGuiCopySettings(USERGUI& fresh, const USERGUI& stored)
{
    for (USERGUIGADGET& gadget : fresh.gadgets) {
        const USERGUIGADGET* const old = KXUserGuiFindGadget(gadget.id, &stored);
        if (!old || old->kind != gadget.kind) continue;
        switch (gadget.kind) {
        case UG_CHOICE: copyChoice(gadget, *old); break;
        case UG_MULTINONEX:
            // The mask drops bits that have no check box now: three boxes give 7, so a stored 13
            // becomes 5. The cap of 30 keeps the shift and the subtraction within a 32-bit int.
            gadget.value = old->value & ((1 << std::min<std::size_t>(gadget.choices.size(), 30)) - 1);
            break;
        case UG_INTEGER: gadget.value = keepWithin(old->value, gadget.minimum, gadget.maximum); break;
        case UG_FLOAT:
            gadget.float_value = keepWithin(old->float_value, gadget.float_minimum, gadget.float_maximum);
            break;
        case UG_TEXT:
        case UG_FILE:
        case UG_DATA: gadget.text_value = old->text_value; break;
        case UG_SEPARATOR: break;
        }
    }
}
