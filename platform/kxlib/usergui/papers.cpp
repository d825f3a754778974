/*
 * Keeps a driver's paper option on the same paper while the printer's list changes. The gadget
 * holds the choice twice, as an index into its choices and as a remembered id and name, and
 * chosenPaper settles which one counts. refillPapers looks that paper up in the new list and
 * rewrites index, id, name and choices together. findPaper does this on a copy to learn the
 * paper's present name.
 */
#include "kxlib/usergui/papers.h"

#include "kxlib/log/log.h"

#include <algorithm>

namespace {

LISTEDPAPER remembered(const USERGUIGADGET& option)
{
    constexpr char former_separator = '\x1f';  // earlier versions stored the id before it, and the name behind
    const std::size_t end = option.text_value.find(former_separator);
    if (end == std::string::npos) return {option.choice_id, option.text_value};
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
    // The selected text wins over the remembered name. With "Matte" remembered under id 7 and the
    // index on "Glossy", the result is "Glossy" without an id, since 7 belongs to "Matte";
    // findListed then goes by the name.
    return selected.empty() || selected == paper.name ? paper : LISTEDPAPER{"", selected};  // a client has changed it
}

bool isPaperGone(const USERGUIGADGET* option)
{
    return option && option->value < 0 && !chosenPaper(option).name.empty();
}

const LISTEDPAPER* findListed(const LISTEDPAPER& paper, const std::vector<LISTEDPAPER>& listed)
{
    // An empty id must not be searched for, or it would match the first listed paper that has
    // none.
    auto found = paper.id.empty() ? listed.end() : std::ranges::find(listed, paper.id, &LISTEDPAPER::id);
    if (found == listed.end()) found = std::ranges::find(listed, paper.name, &LISTEDPAPER::name);
    return found == listed.end() ? nullptr : &*found;
}

void refillPapers(USERGUIGADGET& option, const std::vector<LISTEDPAPER>& listed)
{
    LISTEDPAPER chosen = chosenPaper(&option);
    // This has to come before id and name are overwritten below, as the difference between index
    // and remembered name is the only trace of a new choice.
    if (chosen.name != remembered(option).name) option.flags &= ~GADGET_PRESET;  // somebody has chosen it
    const LISTEDPAPER* paper = findListed(chosen, listed);
    // A chosen paper that is gone skips this fallback: the index becomes -1 but its id and name
    // stay, so a later list that has it again selects it.
    if (!paper && (chosen.name.empty() || option.flags & GADGET_PRESET)) {
        chosen = {};
        paper = listed.empty() ? nullptr : listed.data();
        option.flags |= GADGET_PRESET;
    }
    if (paper) chosen = *paper;
    option.value = paper ? static_cast<int>(paper - listed.data()) : -1;
    option.choice_id = chosen.id;
    option.text_value = chosen.name;
    option.choices.clear();
    for (const LISTEDPAPER& each : listed) option.choices.push_back(each.name);
}

void noteWhosePapers(USERGUIGADGET* option, bool of_others)
{
    if (!option) return;
    option->flags &= ~GADGET_OTHERS_PAPERS;
    if (of_others) option->flags |= GADGET_OTHERS_PAPERS;
}

std::optional<std::string> findPaper(const USERGUIGADGET* option, const std::vector<LISTEDPAPER>& listed)
{
    // A null option yields an empty name too, so it returns here, before the option is
    // dereferenced.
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
