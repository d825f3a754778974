/*
 * Sorts the /Separation and /DeviceN spaces of a document into spot inks, mixtures and register
 * marks, and keeps mixtures from being split into plates. colourSpace fills spots and mixtures_ as
 * the walk meets each space, guided by the kind of plates wanted and by the printer's inks. change
 * needs both complete, since a spot met last still affects a mixture met first. Names are compared
 * with the printer's through inkKey, while spots keeps them as they are written.
 */
#include "inks.h"

#include <algorithm>
#include <qpdf/QUtil.hh>

namespace {

// Takes names with their slash. /None and /All are no inks, but belong here so that they never
// count as spots.
bool isProcessInk(const std::string& name)
{
    static const char* const names[] = {"/Cyan", "/Magenta", "/Yellow", "/Black", "/None", "/All"};
    return std::find(std::begin(names), std::end(names), name) != std::end(names);
}

// The last value of a function of one number, where the document has it as it is; else none.
std::vector<double> solidOf(QPDFObjectHandle function)
{
    std::vector<double> solid;
    QPDFObjectHandle dictionary = function.isStream() ? function.getDict() : function;
    if (!dictionary.isDictionary() || !dictionary.getKey("/FunctionType").isInteger()) return solid;
    const auto numbers = [&](const char* key) {
        std::vector<double> list;
        QPDFObjectHandle array = dictionary.getKey(key);
        // What isn't a number becomes 0, so that the later entries keep their places.
        for (int i = 0; array.isArray() && i < array.getArrayNItems(); ++i)
            list.push_back(array.getArrayItem(i).isNumber() ? array.getArrayItem(i).getNumericValue() : 0);
        return list;
    };
    const long long type = dictionary.getKey("/FunctionType").getIntValue();
    // An exponential function reaches /C1 at input 1, whatever its exponent.
    if (type == 2) return numbers("/C1");
    if (type != 0 || !function.isStream()) return solid;
    const std::vector<double> range = numbers("/Range");
    const std::vector<double> decode = dictionary.hasKey("/Decode") ? numbers("/Decode") : range;
    const std::vector<double> size = numbers("/Size"), encode = numbers("/Encode");
    QPDFObjectHandle bits = dictionary.getKey("/BitsPerSample");
    if (size.size() != 1 || !bits.isInteger() || bits.getIntValue() != 8 || decode.size() != range.size()) return solid;
    const std::size_t channels = range.size() / 2;
    // The sample for full ink. With /Size [256] and no /Encode it is 255; an /Encode of [255 0]
    // runs backwards and makes it 0.
    const double last = encode.size() == 2 ? encode[1] : size[0] - 1;
    std::shared_ptr<Buffer> samples;
    try {
        samples = function.getStreamData(qpdf_dl_generalized);
    } catch (const std::exception&) {  // it is damaged, and Ghostscript will say so
        return solid;
    }
    // Written as a negation so that NaN fails as well. Three channels and a last sample of 255
    // need 256 * 3 = 768 bytes, and the values start at byte 765.
    if (!(last >= 0) || (last + 1) * double(channels) > double(samples->getSize())) return solid;
    const unsigned char* const sample = samples->getBuffer() + std::size_t(last) * channels;
    // Stretches 0 to 255 over the pair in decode: for -128 to 127, a byte of 128 gives -128 + 128
    // / 255 * 255 = 0.
    for (std::size_t i = 0; i < channels; ++i)
        solid.push_back(decode[2 * i] + sample[i] / 255. * (decode[2 * i + 1] - decode[2 * i]));
    return solid;
}

// All 0 stands for unknown: the alternate space isn't /Lab, or solidOf found no three values.
LAB labOf(QPDFObjectHandle space)
{
    QPDFObjectHandle shown = space.getArrayNItems() > 3 ? space.getArrayItem(2) : QPDFObjectHandle::newNull();
    if (!shown.isArray() || !shown.getArrayNItems() || !shown.getArrayItem(0).isNameAndEquals("/Lab")) return {};
    const std::vector<double> solid = solidOf(space.getArrayItem(3));
    return solid.size() == 3 ? LAB{solid[0], solid[1], solid[2]} : LAB{};
}

}  // namespace

std::string withoutCase(std::string name)
{
    // tolower is undefined for negative values, which a plain char can have beyond ASCII.
    std::ranges::transform(name, name.begin(), [](unsigned char c) { return char(std::tolower(c)); });
    return name;
}

std::string inkKey(std::string name)
{
    bool has_letters_beyond_ascii = false, is_utf8 = false, is_utf16 = false;
    QUtil::analyze_encoding(name, has_letters_beyond_ascii, is_utf8, is_utf16);
    if (has_letters_beyond_ascii && !is_utf8) name = QUtil::win_ansi_to_utf8(name);
    // For a name of blanks alone the search gives npos, and npos + 1 is 0, so the key is empty.
    name = withoutCase(name.substr(0, name.find_last_not_of(" \t") + 1));
    // Capitals from U+00C0 to U+00DE; among them is the multiplication sign.
    for (std::size_t i = 1; i < name.size(); ++i) {
        const auto second = static_cast<unsigned char>(name[i]);
        // In UTF-8 these capitals are C3 80 to C3 9E, and their small letters lie 0x20 higher. A
        // Latin-1 "GRÜN" has become C3 9C in the middle by now, and ends as "grün" with C3 BC.
        if (name[i - 1] == '\xC3' && second <= 0x9E && second != 0x97) name[i] = char(second + 0x20);
    }
    return name;
}

USES INKFINDER::colourSpace(SPACEPLACE place)
{
    QPDFObjectHandle space = place.space();
    if (!space.isArray() || space.getArrayNItems() < 2 ||
        !(space.getArrayItem(0).isNameAndEquals("/Separation") || space.getArrayItem(0).isNameAndEquals("/DeviceN")))
        return 0;
    QPDFObjectHandle names = space.getArrayItem(1);
    std::vector<std::string> inks;
    bool has_spots = false, has_printer_ink = false;
    for (QPDFObjectHandle name : names.isArray() ? names.getArrayAsVector() : std::vector{names}) {
        // /None leaves no ink, so [/Gold /None] counts as one ink and not as a mixture.
        if (!name.isName() || name.getName() == "/None") continue;
        inks.push_back(name.getName().substr(1));
        has_spots |= !isProcessInk(name.getName());
        has_printer_ink |= printer_inks_.contains(inkKey(inks.back()));
    }
    if (!has_spots) return plates_ == PLATES::FILMS && names.isNameAndEquals("/All") ? MARKS : 0;
    // Process inks count too: with PLATES::SPOTS, [/Black /Gold] is a mixture, unless Gold is an
    // ink of the printer.
    if (inks.size() > 1 && plates_ != PLATES::ALL && plates_ != PLATES::FILMS && !has_printer_ink) {
        mixtures_.push_back(space);
        return MIXTURES;
    }
    for (const std::string& ink : inks) {
        if (isProcessInk('/' + ink)) continue;
        // Makes the entry even if no colour is known. A later space with this ink alone can still
        // supply it, but a colour once found stays.
        LAB& lab = spots[ink];
        if (inks.size() == 1 && lab == LAB{}) lab = labOf(space);
    }
    return has_printer_ink || plates_ != PLATES::PRINTER_INKS ? SPOTS : 0;
}

// Ghostscript draws a mixture ink by ink when it has a plate for each of its names.
bool INKFINDER::change()
{
    // Without spots there are no plates that could split a mixture.
    if (spots.empty() || in_light_) return false;
    for (QPDFObjectHandle& space : mixtures_) {
        // Other spaces may share this array, and would be renamed with it.
        QPDFObjectHandle names = space.getArrayItem(1).shallowCopy();
        // No plate has this name, so Ghostscript falls back on the alternate space. The number of
        // names stays the same, as the function of the space expects one input for each.
        names.setArrayItem(0, QPDFObjectHandle::newName("/ mixture"));
        space.setArrayItem(1, names);
        while (space.getArrayNItems() > 4) space.eraseItem(4);  // tells more about its inks
    }
    return !mixtures_.empty();
}
