/*
 * Turns one-bit pictures with an indexed RGB table of pure black and white into pictures whose
 * table is in DeviceGray. picture() remembers the dictionary of a picture that fits and the grey
 * bytes made from its table; change() later puts a new colour space into those dictionaries. The
 * bits of the picture stay as they are, since each index keeps its place in the table.
 */
#include "line_art.h"

#include <algorithm>

namespace {

std::string tableOf(QPDFObjectHandle table)
{
    if (table.isString()) return table.getStringValue();
    if (!table.isStream()) return "";
    try {
        const std::shared_ptr<Buffer> data = table.getStreamData(qpdf_dl_generalized);
        return {reinterpret_cast<const char*>(data->getBuffer()), data->getSize()};
    } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
        return "";
    }
}

// Empty: there are colours in it.
std::string greysOf(const std::string& table)
{
    // Two colours are enough for one bit, and one byte stands for each: 00 00 00 FF FF FF becomes
    // 00 FF. A table shorter than three bytes gives an empty string, as a coloured one does.
    std::string greys;
    constexpr std::size_t channels = 3;
    for (std::size_t at = 0; at + channels <= table.size() && greys.size() < 2; at += channels) {
        const bool is_even = table[at] == table[at + 1] && table[at] == table[at + 2];
        if (!is_even || (table[at] != '\0' && table[at] != '\xFF')) return "";
        greys += table[at];
    }
    return greys;
}

}  // namespace

USES LINEART::picture(QPDFObjectHandle picture)
{
    if (!picture.isStream()) return 0;
    QPDFObjectHandle dictionary = picture.getDict(), bits = dictionary.getKey("/BitsPerComponent"),
                     space = dictionary.getKey("/ColorSpace");
    if (!bits.isInteger() || bits.getIntValue() != 1 || !space.isArray() || space.getArrayNItems() != 4 ||
        !space.getArrayItem(0).isNameAndEquals("/Indexed") || !isRgb(space.getArrayItem(1)))
        return 0;
    if (std::string greys = greysOf(tableOf(space.getArrayItem(3))); !greys.empty())
        pictures_.push_back({dictionary, std::move(greys)});
    return 0;
}

bool LINEART::change()
{
    // The highest index is one less than the number of colours: 1 for two, 0 for one.
    for (PICTURE& picture : pictures_)
        picture.dictionary.replaceKey(
            "/ColorSpace",
            QPDFObjectHandle::newArray({QPDFObjectHandle::newName("/Indexed"), QPDFObjectHandle::newName("/DeviceGray"),
                                        QPDFObjectHandle::newInteger(std::int64_t(picture.greys.size()) - 1),
                                        QPDFObjectHandle::newString(picture.greys)}));
    return !pictures_.empty();
}
