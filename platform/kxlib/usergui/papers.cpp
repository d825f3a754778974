#include "kxlib/usergui/papers.h"

#include "kxlib/log/log.h"

#include <algorithm>

namespace {

// It stands between the id and the name in the option's text. Neither can have it, as they come from XML.
constexpr char separator = '\x1f';

LISTEDPAPER remembered(const USERGUIGADGET& option)
{
    const std::size_t end = option.text_value.find(separator);
    if (end == std::string::npos) return {};
    return {option.text_value.substr(0, end), option.text_value.substr(end + 1)};
}

std::string selectedText(const USERGUIGADGET& option)
{
    const auto index = static_cast<std::size_t>(option.value);
    return option.value >= 0 && index < option.choices.size() ? option.choices[index] : "";
}

}  // namespace

LISTEDPAPER chosenPaper(const USERGUIGADGET* option)
{
    if (!option) return {};
    const LISTEDPAPER paper = remembered(*option);
    const std::string selected = selectedText(*option);
    return selected.empty() || selected == paper.name ? paper : LISTEDPAPER{"", selected};  // a client has changed it
}

bool isPaperGone(const USERGUIGADGET* option)
{
    return option && option->value < 0 && !chosenPaper(option).name.empty();
}

void refillPapers(USERGUIGADGET& option, const std::vector<LISTEDPAPER>& listed)
{
    LISTEDPAPER chosen = chosenPaper(&option);
    if (chosen.name != remembered(option).name) option.flags &= ~GADGET_PRESET;  // somebody has chosen it
    auto paper = chosen.id.empty() ? listed.end() : std::ranges::find(listed, chosen.id, &LISTEDPAPER::id);
    if (paper == listed.end()) paper = std::ranges::find(listed, chosen.name, &LISTEDPAPER::name);
    if (paper == listed.end() && (chosen.name.empty() || option.flags & GADGET_PRESET)) {
        chosen = {};
        paper = listed.begin();
        option.flags |= GADGET_PRESET;
    }
    if (paper != listed.end()) chosen = *paper;
    option.value = paper == listed.end() ? -1 : static_cast<int>(paper - listed.begin());
    option.text_value = chosen.name.empty() ? "" : chosen.id + separator + chosen.name;
    option.choices.clear();
    for (const LISTEDPAPER& each : listed) option.choices.push_back(each.name);
}

std::optional<std::string> findPaper(const USERGUIGADGET* option, const std::vector<LISTEDPAPER>& listed)
{
    if (chosenPaper(option).name.empty()) return "";
    USERGUIGADGET present = *option;
    refillPapers(present, listed);
    if (!isPaperGone(&present)) return selectedText(present);
    refuseGonePaper(chosenPaper(&present).name);
    return std::nullopt;
}

void refuseGonePaper(const std::string& name)
{
    KXLOG(LOG_LEVEL_ERROR,
          "The printer's list lacks the paper \"%s\": choose another one in the driver options of the media set-up",
          name.c_str());
}
