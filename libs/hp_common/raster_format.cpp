#include "libs/hp_common/raster_format.h"

#include "kxlib/log/log.h"

#include <map>

namespace hp {

std::optional<RASTERFORMAT> parseRasterFormat(const XMLELEMENT& element)
{
    RASTERFORMAT format;
    std::map<char, unsigned> bits;
    for (const auto& plane : element.all("Plane")) {
        const std::string& layout = plane.attribute("layout");
        if (layout.empty()) return std::nullopt;
        for (const char letter : layout) {
            if (!bits.contains(letter)) format.channels += letter;
            ++bits[letter];
        }
    }
    if (bits.empty()) return std::nullopt;

    format.bits = bits.begin()->second;
    for (const auto& [letter, count] : bits) {
        if (count == format.bits) continue;
        KXLOG(LOG_LEVEL_ERROR, "bpp mismatch %u is not equal to %u", count, format.bits);
        return std::nullopt;
    }
    if (format.bits > 2 && format.bits % 8 != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Unsupported bpp value of %u", format.bits);
        return std::nullopt;
    }
    return format;
}

bool rasterFormatSupportsColourspace(const XMLELEMENT& format, std::string_view colourspace)
{
    std::string letters;
    for (const auto& plane : format.all("Plane")) letters += plane.attribute("layout");
    return colourspace.find_first_not_of(letters) == colourspace.npos;
}

bool planeResolutionMatchesRenderResolution(const XMLELEMENT& element, RESOLUTION render)
{
    const std::string &x = element.attribute("hres"), &y = element.attribute("vres");
    return !x.empty() && !y.empty() && RESOLUTION{number(x), number(y)} == render;
}

std::string contoneLayout(std::string_view colourspace)
{
    std::string layout;
    for (const char letter : colourspace) layout.append(8, letter);
    return layout;
}

}  // namespace hp
