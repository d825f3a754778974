#pragma once
// The fonts that every program for PDF files has.

#include <regex>
#include <string>

// It need not be embedded.
inline bool isStandardFont(const std::string& name)
{
    static const std::regex standard(
        "(Helvetica|Courier)(-Bold|-Oblique|-BoldOblique)?|Times-(Roman|Bold|Italic|BoldItalic)|Symbol|ZapfDingbats");
    return std::regex_match(name, standard);
}
