#pragma once
// The tokenizer of PDF text, on which everything else in this library stands. It doesn't recurse, so no nesting is
// too deep for it.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace pdf {

// This takes the next piece off the text: a run of white space, a comment, a whole string, a name, a word, "<<", ">>"
// or another delimiter. Every byte belongs to one piece; the piece is empty at the end of the text.
std::string_view takePiece(std::string_view& text);
bool isWhiteSpace(char c);
// White space and comments are the gaps between the pieces that mean something.
bool isGap(std::string_view piece);

// This takes the next object off the text, as it is written, except that comments are dropped and a name's #xx codes
// are decoded. An array or a dictionary is one object; closing marks without an opening one are passed over.
std::string takeObject(std::string_view& text);
// This is takeObject, but a reference is one value: "7 0 R".
std::string takeValue(std::string_view& text);
// The result is the value of a key such as "/Type" in the dictionary that begins the text; it is empty if there is
// none.
std::string valueOf(std::string_view dictionary, std::string_view key);
// The result is the first object of an array that has no second one. Any other value is returned as it is.
std::string onlyElement(const std::string& value);
// The result is the text behind the '[' of an array; it is empty for any other value.
std::string_view elementsOf(std::string_view value);

// The result is the number that the word is, if it has decimal digits only and fits in 63 bits.
std::optional<std::uint64_t> unsignedOf(std::string_view word);
// The result is the object number of a value such as "7 0 R", or 0 if it is no reference.
unsigned referenceOf(std::string_view value);
// The result is the byte that the text's first two characters give as hex digits.
std::optional<char> hexByte(std::string_view text);

}  // namespace pdf
