#include "repeated_gradients.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <optional>
#include <qpdf/QPDF.hh>

namespace {

using DOMAIN_OF_BOTH = std::array<double, 4>;  // from and to, of x and of y

std::optional<DOMAIN_OF_BOTH> domainOf(QPDFObjectHandle shading)
{
    QPDFObjectHandle numbers = shading.getKey("/Domain");
    DOMAIN_OF_BOTH domain{0, 1, 0, 1};
    if (!numbers.isArray() || numbers.getArrayNItems() != 4) return std::nullopt;
    for (int i = 0; i < 4; ++i) {
        if (!numbers.getArrayItem(i).isNumber()) return std::nullopt;
        domain[std::size_t(i)] = numbers.getArrayItem(i).getNumericValue();
    }
    return domain[0] < domain[1] && domain[2] < domain[3] ? std::optional(domain) : std::nullopt;
}

// The program takes the whole numbers away, so the gradient begins anew at each.
bool repeatsItself(QPDFObjectHandle function)
{
    if (!function.isStream() || !function.getDict().getKey("/FunctionType").isInteger() ||
        function.getDict().getKey("/FunctionType").getIntValue() != 4)
        return false;
    try {
        const std::shared_ptr<Buffer> program = function.getStreamData(qpdf_dl_generalized);
        const std::string_view text(reinterpret_cast<const char*>(program->getBuffer()), program->getSize());
        return text.find("truncate") != text.npos || text.find("floor") != text.npos;
    } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
        return false;
    }
}

// Exactly the same number, since no part may reach out of the function's domain.
std::string number(double value)
{
    char text[400];
    return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr};
}

std::vector<std::string> bordersOfParts(double from, double to)
{
    constexpr double largest_part = 0.5, most_parts = 32;
    const unsigned parts = unsigned(std::clamp(std::ceil((to - from) / largest_part), 1., most_parts));
    std::vector<std::string> borders;
    for (unsigned i = 0; i < parts; ++i) borders.push_back(number(from + (to - from) * i / parts));
    borders.push_back(number(to));
    return borders;
}

}  // namespace

USES REPEATEDGRADIENTS::resources(QPDFObjectHandle all)
{
    QPDFObjectHandle patterns = all.getKey("/Pattern");
    forEach(patterns, [&](const std::string& name, QPDFObjectHandle pattern) {
        QPDFObjectHandle shading = pattern.isDictionary() ? pattern.getKey("/Shading") : pattern;
        if (shading.isDictionary() && shading.getKey("/ShadingType").isInteger() &&
            shading.getKey("/ShadingType").getIntValue() == 1 && !shading.hasKey("/Matrix") &&
            !shading.hasKey("/Background") && domainOf(shading) && repeatsItself(shading.getKey("/Function")))
            found_.push_back({patterns, name});
    });
    return 0;
}

bool REPEATEDGRADIENTS::change()
{
    for (PLACE& place : found_) {
        QPDFObjectHandle gradient = place.patterns.getKey(place.name), shading = gradient.getKey("/Shading");
        const DOMAIN_OF_BOTH domain = *domainOf(shading);
        const std::vector<std::string> x = bordersOfParts(domain[0], domain[1]),
                                       y = bordersOfParts(domain[2], domain[3]);
        QPDFObjectHandle parts = QPDFObjectHandle::newDictionary();
        std::string drawing;
        for (std::size_t column = 1; column < x.size(); ++column)
            for (std::size_t row = 1; row < y.size(); ++row) {
                const std::string name = "/P" + std::to_string(column) + '_' + std::to_string(row);
                QPDFObjectHandle part = shading.shallowCopy();
                part.replaceKey("/Domain", QPDFObjectHandle::parse('[' + x[column - 1] + ' ' + x[column] + ' ' +
                                                                   y[row - 1] + ' ' + y[row] + ']'));
                parts.replaceKey(name, part);
                drawing += name + " sh\n";
            }
        QPDFObjectHandle pattern = QPDFObjectHandle::newStream(&document_, drawing);
        QPDFObjectHandle dictionary = QPDFObjectHandle::parse(
            "<</Type/Pattern/PatternType 1/PaintType 1/TilingType 1/BBox[" + x.front() + ' ' + y.front() + ' ' +
            x.back() + ' ' + y.back() + "]/XStep " + number(domain[1] - domain[0]) + "/YStep " +
            number(domain[3] - domain[2]) + "/Resources<<>>>>");
        dictionary.getKey("/Resources").replaceKey("/Shading", parts);
        if (gradient.hasKey("/Matrix")) dictionary.replaceKey("/Matrix", gradient.getKey("/Matrix"));
        pattern.replaceDict(dictionary);
        place.patterns.replaceKey(place.name, pattern);
    }
    return !found_.empty();
}
