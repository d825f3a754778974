/*
 * Turns the text of colour files into words, numbers and XML elements. takeWord shortens the view
 * it is given, decimal uses it to insist on a single word, and childNumbers applies decimal to one
 * child after another.
 */
#include "kxapp/colour_text.h"

#include "kxlib/files/membuf.h"
#include "kxlib/files/stream.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <filesystem>

namespace colour_text {

std::optional<double> decimal(std::string_view text)
{
    std::string_view word = takeWord(text);
    if (word.empty() || !takeWord(text).empty()) return std::nullopt;
    if (word.starts_with('+')) word.remove_prefix(1);
    double number = 0;
    const auto [end, error] = std::from_chars(word.begin(), word.end(), number);
    // from_chars stops at the first character that it can't use, so "12%" and "1,5" end before the
    // word does. It also reads "inf" and "nan", which isfinite refuses.
    if (error != std::errc() || end != word.end() || !std::isfinite(number)) return std::nullopt;
    return number;
}

unsigned wholeNumber(double number, unsigned largest)
{
    // The limit comes before the cast, which is undefined for a number out of range. With a
    // largest of 255, 300.7 gives 255 and 12.9 gives 12.
    return static_cast<unsigned>(std::clamp<double>(number, 0, largest));
}

std::string_view takeWord(std::string_view& text)
{
    constexpr std::string_view white_space = " \t\r\n\f";
    // With only white space left the search gives npos; min makes that the whole length, as
    // remove_prefix must not go beyond the view.
    text.remove_prefix(std::min(text.find_first_not_of(white_space), text.size()));
    const std::string_view word = text.substr(0, text.find_first_of(white_space));
    text.remove_prefix(word.size());
    return word;
}

std::optional<std::vector<double>> childNumbers(const XMLELEMENT& parent, const std::string& prefix,
                                                std::initializer_list<const char*> names)
{
    std::vector<double> numbers;
    for (const char* const name : names) {
        const std::string text = parent.child(prefix + name).allText();
        if (text.empty()) return std::nullopt;
        numbers.push_back(decimal(text).value_or(0));
    }
    return numbers;
}

XMLELEMENT readXmlFile(const std::string& path)
{
    std::error_code error;
    const std::uintmax_t size = std::filesystem::file_size(path, error);
    if (error) return {};
    const KXFILE file = KX_fopen(path, "rb");
    KXMEMBUF content;
    if (!file || content.appendFromFile(file.get(), size) < 0) return {};
    return KXXmlRead({reinterpret_cast<const char*>(content.ptr()), content.size()});
}

}  // namespace colour_text
