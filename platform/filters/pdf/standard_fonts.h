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

// Its letters are as wide as those of a standard font, which takes its place on most pages that come from Windows.
inline bool isAsWideAsStandardFont(const std::string& name)
{
    static const std::regex alike("(Arial|TimesNewRoman|CourierNew)(PS)?([-,](Bold|Italic|BoldItalic))?(MT)?");
    return std::regex_match(name, alike);
}
