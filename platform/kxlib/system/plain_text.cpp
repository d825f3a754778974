/*
 * Makes foreign text fit for a terminal by walking it one UTF-8 character at a time, and quotes
 * text for a shell.
 */
#include "kxlib/system/plain_text.h"

#include <algorithm>
#include <bit>

namespace {

// The length of the character of UTF-8 that begins there; 1 for ASCII and for a byte that begins none.
std::size_t characterLength(const std::string& text, std::size_t begin)
{
    const auto isFurther = [&](std::size_t at) {
        return at < text.size() && (static_cast<unsigned char>(text[at]) & 0xC0) == 0x80;
    };
    // The leading one bits tell the length: 0xC3 has two, 0xE2 three. ASCII has none and a
    // continuation byte one.
    const auto length = static_cast<std::size_t>(std::countl_one(static_cast<unsigned char>(text[begin])));
    if (length < 2 || length > 4) return 1;
    for (std::size_t i = 1; i < length; ++i)
        if (!isFurther(begin + i)) return 1;
    return length;
}

}  // namespace

std::string KXPlainText(std::string text)
{
    const auto isC1 = [](char byte) { return static_cast<unsigned char>(byte) >> 5 == 0x80 >> 5; };
    for (std::size_t i = 0, length = 0; i < text.size(); i += length) {
        length = characterLength(text, i);
        const auto byte = static_cast<unsigned char>(text[i]);
        const bool is_control = length == 1 ? byte < 0x20 || byte == 0x7F || isC1(text[i])
                                            : length == 2 && byte == 0xC2 && isC1(text[i + 1]);
        if (!is_control) continue;
        text.replace(i, length, " ");
        // The blank is one byte long, so a step of two would skip the next character unchecked.
        length = 1;
    }
    return text;
}

std::string KXShellWord(const std::string& text)
{
    std::string word = "'";
    // Nothing can be escaped inside single quotes, so a quote closes them, follows escaped and
    // opens them again: it's becomes 'it'\''s'.
    for (const char c : text) word += c == '\'' ? std::string("'\\''") : std::string(1, c);
    return word + '\'';
}
