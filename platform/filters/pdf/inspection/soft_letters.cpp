/*
 * Makes the glyphs of Type 3 fonts that have a soft mask or an opacity below 1 in their resources
 * count as full drawings rather than mere shapes. font() gathers such fonts, and change() rewrites
 * the start of their glyph streams.
 */
#include "soft_letters.h"

#include <sstream>

namespace {

bool drawInFull(QPDFObjectHandle glyph)
{
    std::shared_ptr<Buffer> data;
    try {
        data = glyph.getStreamData(qpdf_dl_generalized);
    } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
        return false;
    }
    const std::string drawing(reinterpret_cast<const char*>(data->getBuffer()), data->getSize());
    std::istringstream words(drawing);
    std::string x, y, left, bottom, right, top, kind;
    words >> x >> y >> left >> bottom >> right >> top >> kind;
    // If d1 were the last word, tellg() would give -1 and substr() would throw. A glyph that was
    // rewritten through another font no longer has d1 as its seventh word and is left alone.
    if (kind != "d1" || words.eof()) return false;
    // d0 takes the widths alone, so the box goes: 500 0 0 0 480 700 d1 becomes 500 0 d0, and all
    // that follows stays.
    glyph.replaceStreamData(x + ' ' + y + " d0" + drawing.substr(std::size_t(words.tellg())),
                            QPDFObjectHandle::newNull(), QPDFObjectHandle::newNull());
    return true;
}

}  // namespace

USES SOFTLETTERS::font(const std::string&, QPDFObjectHandle font)
{
    QPDFObjectHandle resources = font.getKey("/Resources");
    if (!font.getKey("/Subtype").isNameAndEquals("/Type3") || !resources.isDictionary()) return 0;
    bool soft = false;
    forEach(resources.getKey("/ExtGState"), [&](const std::string&, QPDFObjectHandle state) {
        if (!state.isDictionary()) return;
        QPDFObjectHandle opacity = state.getKey("/ca");
        soft |= state.getKey("/SMask").isDictionary() || (opacity.isNumber() && opacity.getNumericValue() < 1);
    });
    if (soft) fonts_.push_back(font);
    return 0;
}

bool SOFTLETTERS::change()
{
    bool changed = false;
    for (QPDFObjectHandle& font : fonts_)
        forEach(font.getKey("/CharProcs"), [&](const std::string&, QPDFObjectHandle glyph) {
            if (glyph.isStream()) changed |= drawInFull(glyph);
        });
    return changed;
}
