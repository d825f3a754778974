/*
 * Turns option tables into gadgets, reads stored values back by gadget id, and rearranges the list
 * when some options depend on others. buildOptions appends a gadget for each row. An OPTIONEDITOR
 * then walks over that list with a counter that belongs to its caller: after() sets it, place()
 * puts a gadget there and moves it on. refillChoices replaces the choices of a gadget and carries
 * the selection over by its text.
 */
#include "kxlib/usergui/options.h"

#include "kxlib/usergui/settings.h"

#include <algorithm>

namespace {

// The texts are copied, so the gadget doesn't depend on the table. The caller gives the position,
// since the row's own may be -1.
USERGUIGADGET makeGadget(const OPTIONROW& row, unsigned position)
{
    USERGUIGADGET gadget;
    gadget.kind = row.kind;
    gadget.id = row.id;
    gadget.position = position;
    gadget.label = row.label;
    gadget.unit = row.unit;
    gadget.choices.assign(row.choices.begin(), row.choices.end());
    gadget.value = row.value;
    gadget.float_value = row.float_value;
    gadget.minimum = row.minimum;
    gadget.maximum = row.maximum;
    gadget.step = row.step;
    gadget.float_minimum = row.float_minimum;
    gadget.float_maximum = row.float_maximum;
    gadget.float_step = row.float_step;
    gadget.display = row.display;
    return gadget;
}

bool isChosen(const USERGUIGADGET& gadget)
{
    // The sign is tested first, as a negative number would turn into a huge index.
    return gadget.value >= 0 && std::size_t(gadget.value) < gadget.choices.size();
}

}  // namespace

USERGUI buildOptions(const std::string& display_name, int version, std::span<const OPTIONROW> rows)
{
    USERGUI options;
    options.title = display_name + " options";
    options.version = version;
    options.gadgets.reserve(rows.size());
    for (const OPTIONROW& row : rows) appendOption(options, row);
    return options;
}

void appendOption(USERGUI& options, const OPTIONROW& row)
{
    // The size is read before the gadget goes in, so the third one without a position of its own
    // gets 2.
    options.gadgets.push_back(
        makeGadget(row, row.position >= 0 ? unsigned(row.position) : unsigned(options.gadgets.size())));
}

int optionValue(const USERGUI* options, unsigned id, int missing)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, options);
    return gadget ? gadget->value : missing;
}

int optionChoice(const USERGUI* options, unsigned id, int count, int missing, int outside)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, options);
    if (!gadget) return missing;
    // `count` is what the caller can handle, not the number of choices stored: a stored 2 gives
    // `outside` when `count` is 2.
    return gadget->value >= 0 && gadget->value < count ? gadget->value : outside;
}

double optionFloat(const USERGUI* options, unsigned id, double missing)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, options);
    return gadget ? gadget->float_value : missing;
}

std::string optionText(const USERGUI* options, unsigned id)
{
    const USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, options);
    if (!gadget) return "";
    if (gadget->kind == UG_CHOICE) return isChosen(*gadget) ? gadget->choices[std::size_t(gadget->value)] : "";
    return gadget->text_value;
}

OPTIONEDITOR::OPTIONEDITOR(USERGUI& options, int& position) : options_(options), position_(position) {}

bool OPTIONEDITOR::after(unsigned anchor)
{
    const int position = KXUserGuiPositionAfterGadget(anchor, options_);
    if (position < 0) return false;
    position_ = position;
    return true;
}

USERGUIGADGET& OPTIONEDITOR::place(const OPTIONROW& row)
{
    auto& gadgets = options_.gadgets;
    // The counter can point beyond the list, for instance after a removal.
    const auto target = [&] { return std::clamp(position_, 0, int(gadgets.size())); };
    const auto found = std::ranges::find(gadgets, row.id, &USERGUIGADGET::id);
    int place = target();
    if (found == gadgets.end()) {
        gadgets.insert(gadgets.begin() + place, makeGadget(row, 0));
    } else if (found - gadgets.begin() != place) {
        USERGUIGADGET gadget = std::move(*found);
        gadgets.erase(found);
        // The list is now one shorter. With 5 gadgets and the counter at 5, the old place 5 would
        // lie beyond the end of the remaining 4.
        place = target();
        gadgets.insert(gadgets.begin() + place, std::move(gadget));
    }
    USERGUIGADGET& gadget = gadgets[std::size_t(place)];
    // The number is that of the counter, even where the place was clamped. The gadgets behind keep
    // their old numbers.
    gadget.position = unsigned(position_++);
    gadget.flags |= GADGET_MAINTAINED;
    return gadget;
}

void OPTIONEDITOR::placePapers(const OPTIONROW& row, const std::vector<LISTEDPAPER>& listed)
{
    if (!listed.empty() || !chosenPaper(KXUserGuiFindGadget(row.id, &options_)).name.empty())
        refillPapers(place(row), listed);
    // Looked up again, since place() may have added or moved gadgets. This also removes a gadget
    // left from before when no paper is listed or remembered.
    if (chosenPaper(KXUserGuiFindGadget(row.id, &options_)).name.empty()) remove(row.id);
}

USERGUIGADGET& OPTIONEDITOR::keep(const OPTIONROW& row)
{
    auto& gadgets = options_.gadgets;
    auto found = std::ranges::find(gadgets, row.id, &USERGUIGADGET::id);
    // The counter gives the number and moves on only for a new gadget.
    if (found == gadgets.end()) found = gadgets.insert(gadgets.end(), makeGadget(row, unsigned(position_++)));
    found->flags |= GADGET_MAINTAINED;
    return *found;
}

void OPTIONEDITOR::remove(unsigned id)
{
    const auto found = std::ranges::find(options_.gadgets, id, &USERGUIGADGET::id);
    if (found != options_.gadgets.end()) options_.gadgets.erase(found);
}

void refillChoices(USERGUIGADGET& gadget, std::vector<std::string> choices, int fallback, LOST lost, bool first_match)
{
    int selected = -1;
    if (isChosen(gadget)) {
        // Refers into the old choices, so these may be replaced only after the search.
        const std::string& old = gadget.choices[std::size_t(gadget.value)];
        for (int i = 0; i < int(choices.size()) && !(first_match && selected >= 0); ++i)
            if (choices[std::size_t(i)] == old) selected = i;
    }
    gadget.choices = std::move(choices);
    if (selected >= 0) gadget.value = selected;
    else if (lost == LOST::USE_FALLBACK || !isChosen(gadget)) gadget.value = fallback;
}
