/*
 * Matches the names that people type or printers report against the models that drivers list, and
 * suggests similar ones. Names are cut into lower-case words, of which widths and the driver's
 * series words are optional, and compared without blanks. Typed names go through tidied first; a
 * model's own name doesn't, so it must write its width as one word such as "24in". Returned
 * pointers lead into the caller's drivers and last only while those stay unchanged.
 */
#include "kxlib/plugins/model_names.h"

#include <algorithm>
#include <cctype>
#include <map>
#include <numeric>
#include <span>
#include <string_view>
#include <utility>

namespace {

// The cast is needed as std::isalnum is undefined for negative values, which bytes above 127 have
// where char is signed.
bool isWordCharacter(char c) { return std::isalnum(static_cast<unsigned char>(c)); }

// Letters and digits alone, in lower case.
std::string plainName(std::string text)
{
    std::erase_if(text, [](char c) { return !isWordCharacter(c); });
    for (char& c : text) c = static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    return text;
}

bool isWidth(std::string_view word)  // such as "24in"
{
    constexpr std::string_view unit = "in";
    const std::size_t digits = word.find_first_not_of("0123456789");
    // An empty word and one of digits alone give npos, one that starts with a letter gives 0; none
    // of them is a width.
    return digits > 0 && digits != word.npos && word.substr(digits) == unit;
}

std::vector<std::string> wordsIn(const std::string& name)
{
    std::vector<std::string> words;
    for (auto begin = name.begin(); begin != name.end();) {
        begin = std::find_if(begin, name.end(), isWordCharacter);
        const auto end = std::find_if_not(begin, name.end(), isWordCharacter);
        if (begin != end) words.push_back(plainName({begin, end}));
        begin = end;
    }
    return words;
}

struct WORD {
    std::string text;
    bool may_be_missing = false;
};

std::vector<WORD> wordsOf(const std::string& name, const std::vector<std::string>& series_words)
{
    std::vector<WORD> words;
    for (std::string& word : wordsIn(name)) {
        const auto isWord = [&](const std::string& series_word) { return plainName(series_word) == word; };
        // Must be settled before the next line moves the word away.
        const bool may_be_missing = isWidth(word) || std::ranges::any_of(series_words, isWord);
        words.push_back({std::move(word), may_be_missing});
    }
    return words;
}

// A name as users type it and printers tell it, such as 'HP DesignJet T650 24" Printer', without the words that say
// nothing of the model, and with widths as "24in".
std::string tidied(std::string name)
{
    constexpr std::string_view empty_words[] = {"printer", "eprinter", "postscript", "ps", "mfp", "series"};
    for (std::size_t at; (at = name.find('"')) != name.npos;) name.replace(at, 1, "in");
    std::string text;
    for (std::string word : wordsIn(name)) {
        if (std::ranges::count(empty_words, word) > 0) continue;
        if (word.ends_with("inch")) word.resize(word.size() - std::string_view("ch").size());
        // A unit that stood apart joins the number before it, so "24 inch" and "24in" both end as
        // " 24in". The leading blank does no harm, as callers split the text or take its
        // plainName.
        text += word == "in" ? word : ' ' + word;
    }
    return text;
}

// Whether the text is these words one after the other, less some that may be missing.
bool consistsOf(std::string_view text, std::span<const WORD> words)
{
    if (words.empty()) return text.empty();
    const WORD& first = words.front();
    // Both ways may have to be tried, as the letters of an optional word can also begin a later
    // one. With the words "abc" (optional), "x7" and "24in" (optional), the text "x7" skips the
    // first, takes the second and skips the third; nothing is left over, so it matches.
    return (text.starts_with(first.text) && consistsOf(text.substr(first.text.size()), words.subspan(1))) ||
           (first.may_be_missing && consistsOf(text, words.subspan(1)));
}

// What distinguishes a model within its series.
std::string essenceOf(const std::string& name, const std::vector<std::string>& series_words)
{
    std::string essence;
    for (const WORD& word : wordsOf(name, series_words))
        if (!word.may_be_missing) essence += word.text;
    return essence;
}

// How many characters must be added, removed or replaced.
std::size_t differenceBetween(const std::string& a, const std::string& b)
{
    std::vector<std::size_t> row(b.size() + 1);  // from the beginning of a to each beginning of b
    std::iota(row.begin(), row.end(), 0);
    for (std::size_t i = 1; i <= a.size(); ++i) {
        // One row serves for the whole table: diagonal keeps what row[j - 1] held for the previous
        // beginning of a, since row[j - 1] itself is already overwritten.
        std::size_t diagonal = std::exchange(row[0], i);
        for (std::size_t j = 1; j <= b.size(); ++j) {
            const std::size_t replaced = diagonal + (a[i - 1] != b[j - 1]);
            diagonal = row[j];
            row[j] = std::min({replaced, row[j] + 1, row[j - 1] + 1});
        }
    }
    return row.back();
}

}  // namespace

bool isNameOf(const std::string& typed, const DRIVERMODEL& model, const OUTPUTDRIVERINFO& driver)
{
    const std::string text = plainName(tidied(typed));
    const std::vector<WORD> words = wordsOf(model.name, driver.series_words);
    // A model whose name has no words matches nothing, not even an empty text, which consistsOf
    // would accept.
    if (words.empty() || consistsOf(text, words)) return !words.empty();
    // Machines are sold in widths that make no difference to most drivers.
    constexpr std::size_t width_size = 4;
    // Something must remain before the width, and a model that names its own width keeps to it:
    // "x7 36in" isn't "X7 24in".
    if (text.size() <= width_size || isWidth(words.back().text)) return false;
    // The cut has a fixed size because the blanks are gone and the model's digits run into the
    // width: "x70024in" must give "x700" and "24in", not a width of 70024.
    const std::string_view name = std::string_view(text).substr(0, text.size() - width_size);
    return isWidth(std::string_view(text).substr(name.size())) && consistsOf(name, words);
}

std::vector<DRIVEROFMODEL> modelsNamed(const std::vector<OUTPUTDRIVERINFO>& drivers, const std::string& typed)
{
    std::vector<DRIVEROFMODEL> found;
    for (const OUTPUTDRIVERINFO& driver : drivers)
        for (const DRIVERMODEL& model : driver.models)
            if (isNameOf(typed, model, driver)) found.push_back({&driver, &model});
    return found;
}

bool isSameButForWidth(const std::string& a, const std::string& b)
{
    const auto withoutWidth = [](const std::string& name) {
        std::string text;
        // Without series words only widths are optional, so "Abc X7 24in" equals "Abc X7 44in" but
        // not "X7 24in".
        for (const WORD& word : wordsOf(name, {}))
            if (!word.may_be_missing) text += word.text;
        return text;
    };
    return withoutWidth(a) == withoutWidth(b);
}

int widthIn(const std::string& name)
{
    const std::vector<std::string> words = wordsIn(tidied(name));
    const auto width = std::ranges::find_if(words, isWidth);
    // Five characters hold three digits and the unit, so std::stoi can't overflow; it stops at the
    // letters. The first width in the name counts.
    return width == words.end() || width->size() > 5 ? 0 : std::stoi(*width);
}

const DRIVERMODEL* findChosenModel(const OUTPUTDRIVERINFO& driver, const USERGUI& options)
{
    const auto option = std::ranges::find_if(options.gadgets, [&](const USERGUIGADGET& gadget) {
        return driver.model_option >= 0 && gadget.id == static_cast<unsigned>(driver.model_option);
    });
    // Without the option's gadget, the model is known only if the driver has a single one. With
    // it, a value that no model has gives null even then.
    if (option == options.gadgets.end()) return driver.models.size() == 1 ? &driver.models[0] : nullptr;
    const auto model = std::ranges::find(driver.models, option->value, &DRIVERMODEL::choice);
    return model == driver.models.end() ? nullptr : &*model;
}

std::string chosenModel(const OUTPUTDRIVERINFO& driver, const USERGUI& options)
{
    const DRIVERMODEL* const model = findChosenModel(driver, options);
    return model ? model->name : "";
}

const DRIVERMODEL* otherModelThanChosen(const std::string& told, const OUTPUTDRIVERINFO& driver, const USERGUI& options,
                                        const std::vector<OUTPUTDRIVERINFO>& drivers)
{
    const std::string chosen = chosenModel(driver, options);
    const std::vector<DRIVEROFMODEL> found = modelsNamed(drivers, told);
    const auto isChosen = [&](const DRIVEROFMODEL& each) { return isSameButForWidth(each.model->name, chosen); };
    if (chosen.empty() || found.empty() || std::ranges::any_of(found, isChosen)) return nullptr;
    // Among several matches, one of the set-up's own driver goes first. It is found by file name,
    // so `driver` needn't be an element of `drivers`, into which the result points.
    const auto own =
        std::ranges::find(found, driver.file_name, [](const auto& each) { return each.driver->file_name; });
    return own == found.end() ? found[0].model : own->model;
}

std::vector<std::string> namesLike(const std::vector<OUTPUTDRIVERINFO>& drivers, const std::string& typed)
{
    constexpr std::size_t most_names = 5, telling_size = 4;  // shorter ones, such as "Z6", occur in other names
    std::multimap<std::size_t, std::string> candidates;      // by their difference
    const std::string name = tidied(typed), whole = plainName(name);
    for (const OUTPUTDRIVERINFO& driver : drivers) {
        const std::string wanted = essenceOf(name, driver.series_words);
        for (const DRIVERMODEL& model : driver.models) {
            const std::string essence = essenceOf(model.name, driver.series_words);
            const bool is_part = plainName(model.name).find(whole) != std::string::npos ||
                                 (essence.size() >= telling_size && whole.find(essence) != std::string::npos);
            const std::size_t difference = is_part ? 0 : differenceBetween(wanted, essence);
            // Less than half of the essence may differ: "x755" for "x750" gives 2 < 4 and stays,
            // "x7" for "x9" gives 2 < 2 and drops out. An empty essence never passes.
            if (2 * difference < essence.size()) candidates.emplace(difference, model.name);
        }
    }
    std::vector<std::string> names;
    // The smallest difference comes first, equal ones in the order of the drivers. A name that
    // several drivers share takes up one place.
    for (const auto& [difference, candidate] : candidates)
        if (names.size() < most_names && std::ranges::count(names, candidate) == 0) names.push_back(candidate);
    return names;
}
