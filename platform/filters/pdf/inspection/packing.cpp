/*
 * Gives streams whose /Filter and /DecodeParms don't match in form or length two lists of equal
 * length. drawing() and picture() merely set uneven_ when they meet such a stream; if one was met,
 * change() goes through all objects of the document.
 */
#include "packing.h"

#include <qpdf/QPDF.hh>

namespace {

bool isUneven(QPDFObjectHandle stream)
{
    if (!stream.isStream()) return false;
    QPDFObjectHandle methods = stream.getDict().getKey("/Filter"), all = stream.getDict().getKey("/DecodeParms");
    // Without methods or parameters there is nothing to match. Otherwise a single method goes with
    // parameters in no list, and a list of methods with a list just as long.
    if (methods.isNull() || all.isNull()) return false;
    if (!methods.isArray()) return all.isArray();
    return !all.isArray() || all.getArrayNItems() != methods.getArrayNItems();
}

// Each method gets its own parameters, or those that stand there for all.
void makeEven(QPDFObjectHandle dictionary)
{
    QPDFObjectHandle methods = dictionary.getKey("/Filter"), all = dictionary.getKey("/DecodeParms");
    if (!methods.isArray()) methods = QPDFObjectHandle::newArray({methods});
    const std::size_t count = methods.getArrayAsVector().size();
    // For two methods, a lone P becomes [P P], but the list [P] becomes [P null]. A list that is
    // too long loses its end.
    std::vector<QPDFObjectHandle> each = all.isArray() ? all.getArrayAsVector() : std::vector(count, all);
    each.resize(count, QPDFObjectHandle::newNull());
    dictionary.replaceKey("/Filter", methods);
    dictionary.replaceKey("/DecodeParms", QPDFObjectHandle::newArray(each));
}

}  // namespace

USES PACKING::drawing(QPDFObjectHandle streams, QPDFObjectHandle)
{
    for (const QPDFObjectHandle& stream : partsOf(streams)) uneven_ |= isUneven(stream);
    return 0;
}

USES PACKING::picture(QPDFObjectHandle picture)
{
    if (picture.isStream()) uneven_ |= isUneven(picture) || isUneven(picture.getDict().getKey("/SMask"));
    return 0;
}

// A program that writes one so writes others so, too: fonts, profiles, masks.
bool PACKING::change()
{
    if (!uneven_) return false;
    for (QPDFObjectHandle& object : document_.getAllObjects())
        if (isUneven(object)) makeEven(object.getDict());
    return true;
}
