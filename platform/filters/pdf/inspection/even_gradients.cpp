/*
 * Searches the functions of each shading for /Order, through arrays and nested /Functions, and
 * keeps their dictionaries until change() removes the entry.
 */
#include "even_gradients.h"

namespace {

QPDFObjectHandle dictionaryOf(QPDFObjectHandle object) { return object.isStream() ? object.getDict() : object; }

}  // namespace

USES EVENGRADIENTS::shading(QPDFObjectHandle shading)
{
    QPDFObjectHandle dictionary = dictionaryOf(shading);
    if (dictionary.isDictionary()) look(dictionary.getKey("/Function"), 0);
    return 0;
}

void EVENGRADIENTS::look(QPDFObjectHandle function, int depth)
{
    constexpr int deepest = 4;  // functions in functions
    // The limit also ends the search where a function contains itself.
    if (depth > deepest) return;
    if (function.isArray())
        for (QPDFObjectHandle& one : function.getArrayAsVector()) look(one, depth + 1);
    QPDFObjectHandle dictionary = dictionaryOf(function);
    if (!dictionary.isDictionary()) return;
    if (dictionary.hasKey("/Order")) curved_.push_back(dictionary);
    // Without /Functions this passes null, which is neither array nor dictionary, so the search
    // ends there.
    look(dictionary.getKey("/Functions"), depth + 1);
}

bool EVENGRADIENTS::change()
{
    for (QPDFObjectHandle& function : curved_) function.removeKey("/Order");
    return !curved_.empty();
}
