/*
 * Splits PDF text into pieces, which are gaps, strings, brackets and words, and puts pieces
 * together into objects and values. The take functions move the caller's view behind what they
 * return, so calling them in turn walks through an array or a dictionary. Damaged text raises no
 * error: what isn't closed reaches to the end of the text, and an empty result means that nothing
 * was left.
 */
#include "libs/libkx_pdf/syntax.h"

#include <algorithm>
#include <charconv>
#include <climits>

namespace pdf {
namespace {

bool endsWord(char c)
{
    switch (c) {
    case '%':
    case '(':
    case ')':
    case '/':
    case '<':
    case '>':
    case '[':
    case ']':
    case '{':
    case '}': return true;
    default: return isWhiteSpace(c);
    }
}

// The text must begin with "(", so the depth is at least 1 when a ")" is met. A backslash hides
// the next character: "(a\)b)c" gives 6.
std::size_t literalStringSize(std::string_view text)
{
    std::size_t depth = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\\') ++i;
        else if (text[i] == '(') ++depth;
        else if (text[i] == ')' && --depth == 0) return i + 1;
    }
    return text.size();
}

// The text must not be empty. The size is at least 1, so that loops over pieces come to an end.
std::size_t pieceSize(std::string_view text)
{
    if (isWhiteSpace(text[0])) return std::ranges::find_if_not(text, isWhiteSpace) - text.begin();
    switch (text[0]) {
    case '%': return std::min(text.find_first_of("\r\n"), text.size());
    case '(': return literalStringSize(text);
    // A hexadecimal string without its ">" takes the whole text, since npos is cut to the last
    // index before 1 is added.
    case '<': return text.starts_with("<<") ? 2 : std::min(text.find('>'), text.size() - 1) + 1;
    case '>': return text.starts_with(">>") ? 2 : 1;
    case ')':
    case '[':
    case ']':
    case '}': return 1;
    // The search begins at the second character, because the "/" of a name would itself end a
    // word.
    default: return std::find_if(text.begin() + 1, text.end(), endsWord) - text.begin();
    }
}

bool opens(std::string_view piece) { return piece == "[" || piece == "<<"; }
bool closes(std::string_view piece) { return piece == "]" || piece == ">>"; }
// An empty piece isn't among these, so the loop in takeObject stops at the end of the text.
bool beginsNoObject(std::string_view piece)
{
    return isGap(piece) || closes(piece) || piece == ")" || piece == ">" || piece == "}";
}

// "/A#42" becomes "/AB". A "#" without two hexadecimal digits behind it stays as it is.
std::string decodedName(std::string_view name)
{
    std::string decoded;
    for (std::size_t i = 0; i < name.size(); ++i) {
        const std::optional<char> coded = name[i] == '#' ? hexByte(name.substr(i + 1)) : std::nullopt;
        decoded += coded.value_or(name[i]);
        if (coded) i += 2;
    }
    return decoded;
}

}  // namespace

std::string_view takePiece(std::string_view& text)
{
    if (text.empty()) return {};
    const std::string_view piece = text.substr(0, pieceSize(text));
    text.remove_prefix(piece.size());
    return piece;
}

bool isWhiteSpace(char c) { return c == ' ' || c == '\n' || c == '\r' || c == '\t' || c == '\f' || c == '\0'; }

bool isGap(std::string_view piece) { return !piece.empty() && (isWhiteSpace(piece[0]) || piece[0] == '%'); }

std::string takeObject(std::string_view& text)
{
    std::string_view piece = takePiece(text);
    while (beginsNoObject(piece)) piece = takePiece(text);
    // Names within an array or dictionary stay coded until they are taken out of it themselves.
    if (piece.starts_with('/')) return decodedName(piece);

    std::string object(piece);
    for (std::size_t depth = opens(piece); depth > 0 && !text.empty();) {
        piece = takePiece(text);
        if (opens(piece)) ++depth;
        if (closes(piece)) --depth;
        // A comment ends before its line end, which stays and still separates its neighbours.
        if (!piece.starts_with('%')) object += piece;
    }
    return object;
}

std::string takeValue(std::string_view& text)
{
    const std::string value = takeObject(text);
    if (!unsignedOf(value)) return value;
    // The search for "R" works on a copy, so the numbers behind a plain number aren't lost: of "0
    // 0 9 9", only the first 0 is taken. A reference is put together with single spaces, which
    // referenceOf relies on.
    std::string_view rest = text;
    const std::string generation = takeObject(rest);
    if (!unsignedOf(generation) || takeObject(rest) != "R") return value;
    text = rest;
    return value + ' ' + generation + " R";
}

// Only the dictionary's own entries count, not those of inner ones, since each value is taken
// whole. Keys are compared decoded, so "/T#69tle" is found as "/Title". If a key is there twice,
// the last one wins.
std::string valueOf(std::string_view dictionary, std::string_view key)
{
    const std::string whole = takeObject(dictionary);
    if (!whole.starts_with("<<")) return {};
    std::string found;
    for (std::string_view entries = std::string_view(whole).substr(2); !entries.empty();) {
        const bool wanted = takeObject(entries) == key;
        std::string value = takeValue(entries);
        if (wanted) found = std::move(value);
    }
    return found;
}

std::string onlyElement(const std::string& value)
{
    if (!value.starts_with('[')) return value;
    std::string_view elements = elementsOf(value);
    const std::string first = takeValue(elements);
    // "[/A]" gives "/A", but "[/A /B]" comes back whole.
    return takeObject(elements).empty() ? first : value;
}

std::string_view elementsOf(std::string_view value)
{
    // The closing bracket stays in the view; takeObject passes over it. The view is valid only as
    // long as the value's text.
    return value.starts_with('[') ? value.substr(1) : std::string_view();
}

std::optional<std::uint64_t> unsignedOf(std::string_view word)
{
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(word.begin(), word.end(), number);
    // The whole word must be digits, so a sign, a fraction or an empty word gives nothing. The
    // limit lets the number fit a signed 64-bit type as well.
    if (error != std::errc() || end != word.end() || number > INT64_MAX) return std::nullopt;
    return number;
}

unsigned referenceOf(std::string_view value)
{
    if (!value.ends_with(" R")) return 0;
    // For "12 0 R" the first piece is "12"; the generation is ignored. Numbers that don't fit are
    // 0, which means no reference.
    const std::uint64_t number = unsignedOf(takePiece(value)).value_or(0);
    return number <= UINT_MAX ? static_cast<unsigned>(number) : 0;
}

std::optional<char> hexByte(std::string_view text)
{
    unsigned char byte = 0;
    // Both characters must be digits of base 16: "4G" stops after the first and gives nothing.
    if (text.size() < 2 || std::from_chars(text.data(), text.data() + 2, byte, 16).ptr != text.data() + 2)
        return std::nullopt;
    return static_cast<char>(byte);
}

}  // namespace pdf
