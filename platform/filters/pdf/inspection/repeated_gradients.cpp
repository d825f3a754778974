/*
 * Replaces shading patterns of type 1 whose function repeats itself. resources() notes the pattern
 * dictionary and the name of each that fits, and change() looks it up there again. Where the
 * program begins as becomesStripesOrRings() expects, the shading is changed in place into an axial
 * or radial one. Any other gradient is cut along its domain into parts, and a tiling pattern that
 * draws them takes over its name. domainOf() is asked at both stages, so the later steps can rely
 * on spans above zero.
 */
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

// Empty: the function isn't a program.
std::string programOf(QPDFObjectHandle function)
{
    if (!function.isStream() || !function.getDict().getKey("/FunctionType").isInteger() ||
        function.getDict().getKey("/FunctionType").getIntValue() != 4)
        return "";
    try {
        const std::shared_ptr<Buffer> program = function.getStreamData(qpdf_dl_generalized);
        return {reinterpret_cast<const char*>(program->getBuffer()), program->getSize()};
    } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
        return "";
    }
}

// The program takes the whole numbers away, so the gradient begins anew at each.
bool repeatsItself(QPDFObjectHandle function)
{
    const std::string program = programOf(function);
    return program.find("truncate") != program.npos || program.find("floor") != program.npos;
}

// Exactly the same number, since no part may reach out of the function's domain.
std::string number(double value)
{
    // PDF knows no exponents, so all digits are written out. The smallest doubles need the most
    // room, about 330 characters with sign and point.
    char text[400];
    return {text, std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr};
}

std::vector<std::string> bordersOfParts(double from, double to)
{
    constexpr double largest_part = 0.5, most_parts = 32;
    // A span from 0 to 2 gives 4 parts with the borders 0, 0.5, 1, 1.5 and 2. One from 0 to 100
    // would give 200 and is held to 32 of 3.125 each, so x and y together make at most 1024.
    const unsigned parts = unsigned(std::clamp(std::ceil((to - from) / largest_part), 1., most_parts));
    std::vector<std::string> borders;
    for (unsigned i = 0; i < parts; ++i) borders.push_back(number(from + (to - from) * i / parts));
    borders.push_back(number(to));
    return borders;
}

// Browsers describe stripes by x and y, and then drop y; and rings by the distance from the middle. Said as it is,
// Ghostscript draws them right, and in little time.
bool becomesStripesOrRings(QPDFObjectHandle shading, const DOMAIN_OF_BOTH& domain, QPDF& document)
{
    constexpr std::string_view drops_y = "{pop", takes_distance = "{dup mul exch dup mul add sqrt";
    const std::string program = programOf(shading.getKey("/Function"));
    const bool are_stripes = program.starts_with(drops_y);
    if (!are_stripes && !program.starts_with(takes_distance)) return false;
    // The distance of the farthest corner from the origin: for x from -3 to 2 and y from -4 to 1
    // the longer sides are 3 and 4, so it is 5.
    const double farthest = std::hypot(std::max(-domain[0], domain[1]), std::max(-domain[2], domain[3]));
    const std::string from = number(are_stripes ? domain[0] : 0), to = number(are_stripes ? domain[1] : farthest);
    QPDFObjectHandle range = QPDFObjectHandle::parse('[' + from + ' ' + to + ']');
    // The rest of the program finds x or the distance on the stack, just as its first words would
    // have left it: {pop 5 div} becomes { 5 div}. The closing brace is still in the rest.
    QPDFObjectHandle function = QPDFObjectHandle::newStream(
        &document, '{' + program.substr(are_stripes ? drops_y.size() : takes_distance.size()));
    function.getDict().replaceKey("/FunctionType", QPDFObjectHandle::newInteger(4));
    function.getDict().replaceKey("/Domain", range);
    function.getDict().replaceKey("/Range", shading.getKey("/Function").getDict().getKey("/Range"));
    shading.replaceKey("/ShadingType", QPDFObjectHandle::newInteger(are_stripes ? 2 : 3));
    // The coordinates run over the same numbers as the domain, so the function's input is x
    // itself, or the radius of a circle around the origin.
    shading.replaceKey(
        "/Coords", QPDFObjectHandle::parse(are_stripes ? '[' + from + " 0 " + to + " 0]" : "[0 0 0 0 0 " + to + ']'));
    shading.replaceKey("/Domain", range);
    shading.replaceKey("/Function", function);
    return true;
}

}  // namespace

USES REPEATEDGRADIENTS::resources(QPDFObjectHandle all)
{
    QPDFObjectHandle patterns = all.getKey("/Pattern");
    forEach(patterns, [&](const std::string& name, QPDFObjectHandle pattern) {
        QPDFObjectHandle shading = pattern.isDictionary() ? pattern.getKey("/Shading") : pattern;
        // change() takes the domain for the place where the gradient is drawn; a /Matrix of the
        // shading would move it, and a /Background would paint beyond it. A tiling pattern is a
        // stream, not a dictionary, and drops out here, too.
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
        const std::optional<DOMAIN_OF_BOTH> known = domainOf(shading);
        // A shading that two names share has only two numbers in /Domain once it has become
        // stripes or rings, so domainOf() refuses it the second time.
        if (!known || becomesStripesOrRings(shading, *known, document_)) continue;
        const DOMAIN_OF_BOTH& domain = *known;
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
        // One cell covers the whole domain, and the steps are its width and height: 0 to 2 by 0 to
        // 1 gives the box 0 0 2 1 and steps of 2 and 1.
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
