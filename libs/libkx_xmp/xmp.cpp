/*
 * Collects the spot colours that an XMP packet or a PDF file describes. Swatches come from the
 * packet's colorant lists, and spotOf checks and converts them one at a time, leaving out those
 * that don't qualify. For a PDF file the measured colours are then added, and each displaces a
 * colour of the same name that is already there.
 */
#include "libs/libkx_xmp/xmp.h"

#include "kxapp/colour_text.h"
#include "kxapp/colours.h"
#include "kxlib/colour/lists.h"
#include "libs/libkx_pdf/queries.h"

#include <list>
#include <map>

using namespace colour_text;

namespace {

constexpr std::size_t longest_name = 255;  // bytes

// No UTF-8 character is cut in two.
std::string shortened(const std::string& name)
{
    if (name.size() <= longest_name) return name;
    // name[size] is the first byte to go. If it continues a character, the cut moves back to that
    // character's first byte: one of three bytes that begins at 254 is dropped whole, and 254
    // bytes remain.
    std::size_t size = longest_name;
    while (size > 0 && (name[size] & 0xC0) == 0x80) --size;
    return name.substr(0, size);
}

std::optional<CMYKCOLOUR> spotOf(const XMLELEMENT& swatch, unsigned modes)
{
    const auto numbers = [&](std::initializer_list<const char*> names) { return childNumbers(swatch, "xmpG:", names); };
    const std::string &name = swatch.child("xmpG:swatchName").text, &mode = swatch.child("xmpG:mode").text;
    const auto tint = numbers({"tint"});
    if (swatch.attribute("rdf:parseType") != "Resource" || swatch.child("xmpG:type").text != "SPOT" || name.empty() ||
        !tint)
        return std::nullopt;

    CMYKCOLOUR spot{.name = shortened(name), .channel = SEP_EXTRA, .tint = wholeNumber(tint->front() + 0.5, INT32_MAX)};
    // A mode that the caller hasn't asked for falls through to the last branch, and the swatch is
    // dropped.
    if (mode == "LAB" && (modes & XMP_LAB)) {
        const auto lab = numbers({"L", "A", "B"});
        if (!lab) return std::nullopt;
        spot.flags = COLOUR_LAB;
        spot.L = lab->at(0);
        spot.a = lab->at(1);
        spot.b = lab->at(2);
    } else if (mode == "CMYK" && (modes & XMP_CMYK)) {
        // The names stand in the order of `device`, which has black first.
        const auto kcmy = numbers({"black", "cyan", "magenta", "yellow"});
        if (!kcmy) return std::nullopt;
        spot.flags = COLOUR_16BIT;
        for (std::size_t i = 0; i < 4; ++i) spot.device[i] = KXColourUtil::percentTo16bit(kcmy->at(i));
    } else if (mode == "RGB" && (modes & XMP_RGB)) {
        const auto rgb = numbers({"red", "green", "blue"});
        if (!rgb) return std::nullopt;
        spot.flags = COLOUR_RGB;
        // Red, green and blue go to device[1] to device[3]; device[0] isn't set here.
        for (std::size_t i = 0; i < 3; ++i) spot.device[i + 1] = wholeNumber(rgb->at(i), 255);
    } else {
        return std::nullopt;
    }
    return spot;
}

}  // namespace

std::vector<CMYKCOLOUR> spotsFromXMP_MemBuf(const KXMEMBUF* packet, unsigned modes)
{
    if (!packet) return {};
    XMLELEMENT document;
    document.append(KXXmlRead({reinterpret_cast<const char*>(packet->readPtr()), packet->readSize()}));
    std::vector<CMYKCOLOUR> spots;
    // The pointers lead into `document`, which has to stay alive and unchanged during the loop.
    for (const XMLELEMENT* const colorants : document.descendants("xmpG:Colorants"))
        for (const XMLELEMENT& sequence : colorants->all("rdf:Seq"))
            for (const XMLELEMENT& swatch : sequence.all("rdf:li"))
                if (auto spot = spotOf(swatch, modes)) spots.push_back(std::move(*spot));
    return spots;
}

std::unique_ptr<KXMEMBUF> xmpFromPDF(const char* path) { return KX_pdfXMPObject(path); }

std::vector<CMYKCOLOUR> spotsFromXMP_PDF(const char* path, unsigned modes)
{
    const PDFOWNER pdf(KX_pdfOpen(path));
    // This is a list because by_name keeps iterators into it, and they stay valid while other
    // colours are added or erased.
    std::list<CMYKCOLOUR> spots;
    std::multimap<std::string, std::list<CMYKCOLOUR>::iterator> by_name;
    const auto append = [&](const CMYKCOLOUR& spot) { by_name.emplace(spot.name, spots.insert(spots.end(), spot)); };

    for (const CMYKCOLOUR& swatch : spotsFromXMP_MemBuf(KX_pdfXMPObjectf(pdf.get()).get(), modes)) append(swatch);
    for (const KXCOMBOCOLOUR& measured : KX_pdfSpectralDataf(pdf.get())) {
        // lower_bound finds the earliest of equal names, so a measured colour displaces one colour
        // at most. With two swatches "Gold" and one measured "Gold", the first swatch goes, the
        // second stays and the measured colour comes last.
        if (const auto same = by_name.lower_bound(measured.name);
            same != by_name.end() && same->first == measured.name) {
            // The list entry has to go first, since erasing `same` destroys the iterator that
            // leads to it.
            spots.erase(same->second);
            by_name.erase(same);
        }
        append(KXCOMBOCOLOURToCMYKCOLOUR(measured));
    }
    return {spots.begin(), spots.end()};
}
