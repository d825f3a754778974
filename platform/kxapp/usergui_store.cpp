/*
 * Carries the values of gadgets to and from a section of a KXRegistry, as text. storedForm and
 * restore are a pair and must agree on the form for each kind of gadget. Loading is forgiving: a
 * key that is missing or unusable leaves the gadget with the value it had.
 */
#include "kxapp/usergui_store.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <optional>

namespace {

template <class NUMBER> std::string textOf(NUMBER number)
{
    char text[32];
    return {text, std::to_chars(text, std::end(text), number).ptr};
}

// Limits that are equal are none.
template <class NUMBER> void readNumber(const std::string& text, NUMBER& value, NUMBER minimum, NUMBER maximum)
{
    NUMBER number{};
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text must be a finite number: 12 mm, nan or a number too large for the type
    // changes nothing. With limits 0 and 10 a stored 12 becomes 10.
    if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number)) return;
    value = minimum < maximum ? std::clamp(number, minimum, maximum) : number;
}

std::optional<std::string> storedForm(const USERGUIGADGET& gadget)
{
    switch (gadget.kind) {
    case UG_CHOICE:
        // An index that points at no choice isn't stored, so what the store held before stays.
        if (gadget.value < 0 || gadget.value >= std::ssize(gadget.choices)) return std::nullopt;
        return gadget.choices[gadget.value];
    case UG_INTEGER: return textOf(gadget.value);
    case UG_FLOAT: return textOf(gadget.float_value);
    case UG_TEXT: return gadget.text_value;
    default: return std::nullopt;
    }
}

void restore(USERGUIGADGET& gadget, const std::string& text)
{
    switch (gadget.kind) {
    case UG_CHOICE:
        // The text finds its choice even after the list was reordered; if it is gone, the current
        // value stays.
        if (const auto found = std::ranges::find(gadget.choices, text); found != gadget.choices.end())
            gadget.value = int(found - gadget.choices.begin());
        break;
    case UG_INTEGER: readNumber(text, gadget.value, gadget.minimum, gadget.maximum); break;
    case UG_FLOAT: readNumber(text, gadget.float_value, gadget.float_minimum, gadget.float_maximum); break;
    case UG_TEXT: gadget.text_value = text; break;
    default: break;
    }
}

}  // namespace

int USERGUI_CC::loadFromRegistry(const KXRegistry& store, const std::string& displayName, USERGUI& settings)
{
    for (USERGUIGADGET& gadget : settings.gadgets) {
        const std::string key = std::to_string(gadget.id);
        if (store.exists(displayName, key)) restore(gadget, store.gettext(displayName, key));
    }
    return 0;
}

int USERGUI_CC::saveToRegistry(KXRegistry& store, const std::string& displayName, const USERGUI& settings)
{
    for (const USERGUIGADGET& gadget : settings.gadgets)
        if (const std::optional<std::string> text = storedForm(gadget))
            store.puttext(displayName, std::to_string(gadget.id), *text);
    // A store that was never opened has no file. The values then stay in memory, and that counts
    // as success.
    return store.file().empty() ? 0 : store.save(store.file());
}
