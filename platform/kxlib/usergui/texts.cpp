/*
 * Words plug-in options for users and tells in sentences what has changed between two sets of
 * them. settingsIn splits the options into settings that refer to their gadgets, and value() words
 * each by its gadget's kind. changedSettings matches the settings of both sets by gadget id and
 * box index and compares their wording.
 */
#include "kxlib/usergui/texts.h"

#include "kxlib/usergui/papers.h"

#include <algorithm>
#include <cstdio>

namespace {

std::string numberText(double value)
{
    char text[40];
    // Six significant digits without trailing zeros: 12.50 reads "12.5".
    std::snprintf(text, sizeof text, "%.6g", value);
    return text;
}

std::string choiceText(const USERGUIGADGET& gadget)
{
    // With no choices the printer's list is unknown rather than lacking the paper, so the name
    // stands alone.
    if (isPaperGone(&gadget)) return chosenPaper(&gadget).name + (gadget.choices.empty() ? "" : ", which is gone");
    const auto chosen = static_cast<std::size_t>(gadget.value);
    return gadget.value >= 0 && chosen < gadget.choices.size() ? gadget.choices[chosen] : "";
}

// The end of the list if it has no such setting.
auto findSame(const std::vector<USERSETTING>& settings, const USERSETTING& wanted)
{
    return std::ranges::find_if(settings, [&](const USERSETTING& setting) {
        return setting.gadget.id == wanted.gadget.id && setting.box == wanted.box;
    });
}

}  // namespace

std::string USERSETTING::value() const
{
    const std::string unit = gadget.unit.empty() ? "" : ' ' + gadget.unit;
    switch (gadget.kind) {
    case UG_CHOICE: return choiceText(gadget);
    // The shift binds tighter than the mask: with value 5, box 2 gives 1 and is on, box 1 gives 2,
    // whose lowest bit is 0, and is off.
    case UG_MULTINONEX: return gadget.value >> box & 1 ? "on" : "off";
    case UG_INTEGER: return std::to_string(gadget.value) + unit;
    case UG_FLOAT: return numberText(gadget.float_value) + unit;
    case UG_FILE: return gadget.text_value.empty() ? "no file" : std::to_string(gadget.text_value.size()) + " bytes";
    default: return gadget.text_value;
    }
}

std::vector<USERSETTING> settingsIn(USERGUI& options)
{
    std::vector<USERSETTING> settings;
    for (USERGUIGADGET& gadget : options.gadgets) {
        if (gadget.kind == UG_MULTINONEX)
            for (int box = 0; box < static_cast<int>(gadget.choices.size()); ++box) settings.push_back({gadget, box});
        else if (gadget.kind != UG_SEPARATOR && gadget.kind != UG_DATA) settings.push_back({gadget});
    }
    return settings;
}

std::vector<std::string> changedSettings(USERGUI before, USERGUI after)
{
    std::vector<std::string> sentences;
    // Both lists refer to the gadgets in the two parameters, which are copies that live until the
    // return; the sentences are strings of their own.
    const std::vector<USERSETTING> former = settingsIn(before), present = settingsIn(after);
    for (const USERSETTING& setting : present) {
        const auto was = findSame(former, setting);
        // The end must be tested first, as it can't be dereferenced. Since the wording is
        // compared, floats that differ only past the sixth digit count as equal.
        if (was == former.end() || was->value() != setting.value())
            sentences.push_back(setting.label() + " is now " + setting.value());
    }
    for (const USERSETTING& setting : former)
        if (findSame(present, setting) == present.end())
            sentences.push_back(setting.label() + " is no longer offered; it was " + setting.value());
    return sentences;
}
