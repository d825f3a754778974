/*
 * Collects streams with a /Filter whose /Length is the integer 0, then has change() rewrite them.
 */
#include "empty_drawings.h"

USES EMPTYDRAWINGS::drawing(QPDFObjectHandle streams, QPDFObjectHandle)
{
    for (QPDFObjectHandle stream : partsOf(streams)) {
        if (!stream.isStream() || !stream.getDict().hasKey("/Filter")) continue;
        QPDFObjectHandle length = stream.getDict().getKey("/Length");
        if (length.isInteger() && length.getIntValue() == 0) empty_.push_back(stream);
    }
    return 0;
}

bool EMPTYDRAWINGS::change()
{
    // Null for the filter and its parameters removes both entries, leaving a plain empty stream.
    for (QPDFObjectHandle& stream : empty_)
        stream.replaceStreamData("", QPDFObjectHandle::newNull(), QPDFObjectHandle::newNull());
    return !empty_.empty();
}
