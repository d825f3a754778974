/*
 * Answers INCOMPLETE for a picture that is no stream, and for a shading that lacks what its type
 * needs to be drawn.
 */
#include "missing_parts.h"

namespace {

bool canBeDrawn(QPDFObjectHandle shading, bool has_data)
{
    QPDFObjectHandle type = shading.getKey("/ShadingType");
    if (!type.isInteger() || shading.getKey("/ColorSpace").isNull()) return false;
    constexpr int last_by_function = 3, last = 7;
    const long long number = type.getIntValue();
    // Types 4 to 7 are meshes, whose points are in the data of a stream, so a plain dictionary
    // isn't enough. Types 1 to 3 need a function instead.
    if (number > last_by_function) return number <= last && has_data;
    QPDFObjectHandle function = shading.getKey("/Function");
    // Of several functions the first alone is looked at. An empty array stays an array and fails
    // the test for a dictionary below.
    if (function.isArray()) function = function.getArrayNItems() ? function.getArrayItem(0) : function;
    if (function.isStream()) function = function.getDict();
    if (!function.isDictionary() || !function.getKey("/FunctionType").isInteger()) return false;
    const long long kind = function.getKey("/FunctionType").getIntValue();
    return number >= 1 && (kind == 0 || (kind >= 2 && kind <= 4));
}

}  // namespace

USES MISSINGPARTS::picture(QPDFObjectHandle picture) { return picture.isStream() ? 0 : INCOMPLETE; }

USES MISSINGPARTS::shading(QPDFObjectHandle shading)
{
    const bool drawn =
        shading.isStream() ? canBeDrawn(shading.getDict(), true) : shading.isDictionary() && canBeDrawn(shading, false);
    return drawn ? 0 : INCOMPLETE;
}
