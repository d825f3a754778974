/*
 * Compares each bare JPEG 2000 codestream with its picture's dictionary during the walk, and notes
 * those that differ. change() then corrects the dictionaries, which the handles share with the
 * document.
 */
#include "jpeg2000.h"

#include <string_view>

namespace {

QPDFObjectHandle spaceFor(int components)
{
    return QPDFObjectHandle::newName(components < 3 ? "/DeviceGray" : components == 3 ? "/DeviceRGB" : "/DeviceCMYK");
}

}  // namespace

USES BARECODESTREAMS::picture(QPDFObjectHandle picture)
{
    if (!picture.isStream() || !isPackedAs("/JPXDecode", picture)) return 0;
    const std::shared_ptr<Buffer> data = picture.getRawStreamData();
    constexpr std::string_view beginning = "\xFF\x4F\xFF\x51";  // the picture's size comes first
    constexpr std::size_t components = 40, depth = 42;          // places in it
    const std::string_view head(reinterpret_cast<const char*>(data->getBuffer()), data->getSize());
    if (!head.starts_with(beginning) || head.size() <= depth) return 0;
    // The top bit is the sign, the others the depth less one: 0x0B means 12 bits, which become 16.
    const int bits_stored = (head[depth] & 0x7F) + 1;
    const PICTURE known{picture.getDict(), bits_stored > 8 ? 16 : bits_stored,  // as Ghostscript unpacks them
                        std::uint8_t(head[components]) << 8 | std::uint8_t(head[components + 1])};
    // A missing colour space is enough to note the picture, even if the depth is right.
    QPDFObjectHandle bits = picture.getDict().getKey("/BitsPerComponent");
    if (!bits.isInteger() || bits.getIntValue() != known.bits || picture.getDict().getKey("/ColorSpace").isNull())
        pictures_.push_back(known);
    return 0;
}

bool BARECODESTREAMS::change()
{
    for (PICTURE& picture : pictures_) {
        picture.dictionary.replaceKey("/BitsPerComponent", QPDFObjectHandle::newInteger(picture.bits));
        // A colour space that the document gives is kept, whatever the number of components.
        if (picture.dictionary.getKey("/ColorSpace").isNull())
            picture.dictionary.replaceKey("/ColorSpace", spaceFor(picture.components));
    }
    return !pictures_.empty();
}
