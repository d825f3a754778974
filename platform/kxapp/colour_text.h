#pragma once
// What the readers of colour files share. Numbers have a decimal point, whatever the locale.

#include "kxlib/xml/xml.h"

#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace colour_text {

// The result is the finite number that the text is, white space around it aside.
std::optional<double> decimal(std::string_view text);
// The result is the number cut to a whole one and limited to 0 to `largest`.
unsigned wholeNumber(double number, unsigned largest);
// This takes the next word off the text. Words are separated by white space; the word is empty at the text's end.
std::string_view takeWord(std::string_view& text);

// The result is the numbers in the children of these names, or nothing if one of them is missing or empty.
// A text that is no number counts as 0.
std::optional<std::vector<double>> childNumbers(const XMLELEMENT& parent, const std::string& prefix,
                                                std::initializer_list<const char*> names);
// The result is the root element, or the missing element if the file can't be read or KXXmlRead refuses it.
XMLELEMENT readXmlFile(const std::string& path);

}  // namespace colour_text
