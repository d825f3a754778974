// What the media library tells about media and print modes.

#include "kxlib/log/log.h"
#include "kxlib/store/store.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_canon/ivec/command.h"
#include "libs/libkx_canon/ivec/medialib.h"

#include <QStringList>
#include <cmath>
#include <optional>
#include <set>

namespace canon {

namespace {

// How a print-mode type is named in the records.
struct MODEWORDS {
    // The three words apply at different depths of a record: medium is compared with the type of a
    // medium element, colour_mode with the type of a printcolormode inside it, and quality is the
    // name of the elements inside a print_purpose. The rows of mode_words are indexed by the print
    // mode type, so their order must follow that enum.
    const char *medium, *quality, *colour_mode;
};
// clang-format off
constexpr MODEWORDS mode_words[] = {
    // medium     quality element            colour mode
    {"contone",  "printquality_rgb",        "color"},
    {"contone",  "printquality_cmyk_4DLUT", "color"},
    {"halftone", "printquality_index",      "color"},
    {"abwp",     "printquality_rgb",        "monochrome"},
};
// clang-format on

const MODEWORDS& wordsOf(IVEC_MEDIALIB_PRINTMODETYPE type)
{
    // A type beyond the table takes the halftone row instead of reading past the end of the array.
    return mode_words[type < std::size(mode_words) ? type : IVEC_MEDIALIB_PRINTMODE_HALFTONE];
}

// Code first, English name second. blackInkName and blackInkCode search the same pairs in opposite
// directions, so neither column may hold a duplicate if one is to undo the other.
constexpr std::pair<const char*, const char*> black_inks[] = {{"MBK", "Matte Black"}, {"PBK", "Photo Black"}};

std::vector<std::string> splitAtCommas(const std::string& text)
{
    std::vector<std::string> parts;
    // Empty parts are dropped, but blanks are kept: "MBK,,PBK" gives two codes, while the second
    // part of "MBK, PBK" starts with a blank and would equal no known code.
    for (const QString& part : QString::fromStdString(text).split(',', Qt::SkipEmptyParts))
        parts.push_back(part.toStdString());
    return parts;
}

// The English names under which a record is offered; none if it is hidden.
std::vector<std::string> offeredNames(const XMLELEMENT& media)
{
    std::vector<std::string> names;
    if (media.attribute("id").empty() || withoutLineEnds(media.child("ivec:visible").text) != "ON") return names;
    // Each non-empty English name counts, so one record may be offered under several names.
    for (const XMLELEMENT& item : media.child("medianame").all("medianame_item"))
        if (item.attribute("language") == "EN" && !item.text.empty()) names.push_back(item.text);
    return names;
}

// The codes of the black inks that a medium takes; nothing if it isn't printed in that way.
std::optional<std::vector<std::string>> blackInksOf(const XMLELEMENT& media, IVEC_MEDIALIB_PRINTMODETYPE type)
{
    // The first medium element of the wanted type that has inks decides. Elements without inks are
    // passed over, so a medium with no others counts as not printed in this mode.
    for (const XMLELEMENT& medium : media.all("medium"))
        if (const std::string& inks = medium.child("bk_ink_type").text;
            medium.attribute("type") == wordsOf(type).medium && !inks.empty())
            return splitAtCommas(inks);
    return std::nullopt;
}

bool isFor(const XMLELEMENT& element, const std::string& type)
{
    return element.attribute("type") == "all" || element.attribute("type") == type;
}

}  // namespace

std::string IVECMedia::blackInkName(const std::string& code)
{
    for (const auto& [known, name] : black_inks)
        if (code == known) return name;
    // An unknown code serves as its own name, and blackInkCode returns an unknown name unchanged,
    // so an ink outside the table survives the way to the options and back.
    return code;
}

std::string IVECMedia::blackInkCode(const std::string& name)
{
    for (const auto& [code, known] : black_inks)
        if (name == known) return code;
    return name;
}

std::vector<std::string> IVECMedialib::availablePrintQualityTypes()
{
    // Monochrome is left out because its row has the same quality element as RGB and would only
    // add a duplicate.
    return {mode_words[IVEC_MEDIALIB_PRINTMODE_RGB].quality, mode_words[IVEC_MEDIALIB_PRINTMODE_CMYK].quality,
            mode_words[IVEC_MEDIALIB_PRINTMODE_HALFTONE].quality};
}

std::vector<IVECMedia> IVECMedialib::supportedMedia() const
{
    std::vector<IVECMedia> offered;
    // Records without inks for the current print mode type are skipped. The others give one entry
    // per offered name, in the order of the records, so entries may share an id.
    for (const XMLELEMENT& media : paperInfoList->all("ivec:papertype_info"))
        if (const auto inks = blackInksOf(media, printmodeType))
            for (const std::string& name : offeredNames(media)) offered.push_back({media.attribute("id"), name, *inks});
    return offered;
}

std::vector<LISTEDPAPER> IVECMedialib::listedPapers() const
{
    std::vector<LISTEDPAPER> papers;
    // Visibility and print modes aren't checked here, so this list can hold papers that
    // supportedMedia leaves out.
    for (const XMLELEMENT& media : paperInfoList->all("ivec:papertype_info"))
        papers.push_back({media.attribute("id"), medianame(media)});
    // These have no name to go by and can be recognised by their id alone.
    for (const XMLELEMENT& media : paperInfoList->all(HIDDEN_MEDIUM)) papers.push_back({media.attribute("id"), ""});
    return papers;
}

const XMLELEMENT& IVECMedialib::findMediabyId(const std::string& id) const
{
    // A hidden record is found too, unlike in the search by name, which sees offered names only.
    for (const XMLELEMENT& media : paperInfoList->all("ivec:papertype_info"))
        if (media.attribute("id") == id) return media;
    return none;
}

const XMLELEMENT& IVECMedialib::findMedia(const std::string& name) const
{
    // If two records are offered under one name, the earlier one wins.
    for (const XMLELEMENT& media : paperInfoList->all("ivec:papertype_info"))
        if (std::ranges::count(offeredNames(media), name) > 0) return media;
    return none;
}

const XMLELEMENT& IVECMedialib::findMedia(const USERGUI* options) const
{
    const LISTEDPAPER paper = chosenPaper(KXUserGuiFindGadget(IVEC_GADGET_PAPERTYPE, options));
    // The id takes precedence because a name may change while the id stays. The name serves only
    // when the choice carries no id.
    return paper.id.empty() ? findMedia(paper.name) : findMediabyId(paper.id);
}

std::vector<std::string> IVECMedialib::blackInks() const
{
    // The result is empty both for a medium that isn't printed in this mode and when none is
    // selected. The pointer isn't checked, so it must point to an element at all times.
    return blackInksOf(*currentMedia, printmodeType).value_or(std::vector<std::string>());
}

std::string IVECMedialib::mediaid() const { return currentMedia->attribute("id"); }

std::string IVECMedialib::medianame(const XMLELEMENT& media)
{
    // The first English item is taken even if its text is empty, and whether the record is visible
    // plays no part.
    for (const XMLELEMENT& item : media.child("medianame").all("medianame_item"))
        if (item.attribute("language") == "EN") return item.text;
    return "";
}

bool IVECMedialib::useMatteBlack() const
{
    if (printmodeType != IVEC_MEDIALIB_PRINTMODE_HALFTONE || !*currentMedia) return false;
    // An ink chosen in the options overrules the record. Without one, the first ink listed
    // decides: "MBK,PBK" means matte black, "PBK,MBK" doesn't.
    if (!blackInkType.empty()) return blackInkType == "MBK";
    return std::ranges::any_of(currentMedia->all("medium"), [&](const XMLELEMENT& medium) {
        return medium.attribute("type") == wordsOf(printmodeType).medium &&
               medium.child("bk_ink_type").text.starts_with("MBK");
    });
}

// The borderlessprint elements of the selected medium.
std::vector<const XMLELEMENT*> IVECMedialib::borderlessModes(bool of_any_colour_mode) const
{
    // The pointers returned here and by qualities lead into the records themselves, so they hold
    // only as long as those stay in place.
    const MODEWORDS& words = wordsOf(printmodeType);
    std::vector<const XMLELEMENT*> found;
    for (const XMLELEMENT& medium : currentMedia->all("medium")) {
        if (medium.attribute("type") != words.medium) continue;
        for (const XMLELEMENT& colour_mode : medium.all("printcolormode")) {
            // With the flag set, modes of the other colour types count as well. findPrintquality
            // searches that widely, whereas the lists offered to the user keep to the current
            // type.
            if (!of_any_colour_mode && !isFor(colour_mode, words.colour_mode)) continue;
            for (const XMLELEMENT& borderless : colour_mode.all("borderlessprint")) found.push_back(&borderless);
        }
    }
    return found;
}

// The print-quality elements of the selected medium and purpose.
std::vector<const XMLELEMENT*> IVECMedialib::qualities(bool of_any_colour_mode) const
{
    std::vector<const XMLELEMENT*> found;
    for (const XMLELEMENT* borderless : borderlessModes(of_any_colour_mode))
        for (const XMLELEMENT& purpose : borderless->all("print_purpose")) {
            // The result depends on printPurpose, which must therefore be set before a quality is
            // looked up.
            if (!isFor(purpose, printPurpose)) continue;
            for (const XMLELEMENT& quality : purpose.all(wordsOf(printmodeType).quality)) found.push_back(&quality);
        }
    return found;
}

std::vector<std::string> IVECMedialib::supportedPrintpurpose() const
{
    // The set removes duplicates and sorts: "poster,photo" in one element and "photo" in another
    // give photo, poster.
    std::set<std::string> names;
    for (const XMLELEMENT* borderless : borderlessModes(false))
        for (const XMLELEMENT& available : borderless->all("availableprint_purpose"))
            for (const std::string& name : splitAtCommas(available.text)) names.insert(name);
    return {names.begin(), names.end()};
}

std::vector<std::string> IVECMedialib::supportedPrintqualities() const
{
    std::set<std::string> names;
    // A quality without a type isn't offered, though findPrintquality would still find it by its
    // name.
    for (const XMLELEMENT* quality : qualities(false))
        if (!quality->attribute("threeposition").empty() && !quality->attribute("type").empty())
            names.insert(quality->attribute("threeposition"));
    return {names.begin(), names.end()};
}

const XMLELEMENT& IVECMedialib::findPrintquality(const std::string& name) const
{
    // An empty name must find nothing; otherwise it would match the first element that lacks a
    // threeposition attribute.
    for (const XMLELEMENT* quality : qualities(true))
        if (!name.empty() && quality->attribute("threeposition") == name) return *quality;
    return none;
}

void IVECMedialib::selectPrintquality(const USERGUI* options)
{
    // The purpose comes first because findPrintquality filters by it. Without a medium the former
    // purpose is kept.
    if (*currentMedia) printPurpose = optionText(options, IVEC_GADGET_PRINTPURPOSE);
    currentPrintquality = &findPrintquality(optionText(options, IVEC_GADGET_PRINTQUALITY));
}

int IVECMedialib::setPrintquality(const USERGUI* options)
{
    if (!options) return -1;
    // The medium, ink, purpose and quality are replaced step by step and not put back on failure,
    // so after -1 the object may hold a mixture of new and former values.
    currentMedia = &findMedia(options);
    if (!*currentMedia) return -1;  // the caller knows more of why the paper is missing
    // The options hold the name that the user sees, and useMatteBlack compares codes: "Photo
    // Black" becomes "PBK".
    blackInkType = IVECMedia::blackInkCode(optionText(options, IVEC_GADGET_BLACKINK));
    selectPrintquality(options);

    // A quality that wasn't found ends here as well, since it has no bit element.
    const std::string& bits = currentPrintquality->child("bit").text;
    if (bits.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "bpp was not found in current printmode");
        return -1;
    }
    bitsPerPixel = QString::fromStdString(bits).toUInt();
    const std::string& resolution = currentPrintquality->child("availableresolution").text;
    if (resolution.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "No available resolution tag found");
        return -1;
    }
    const double dpi = QString::fromStdString(resolution).toDouble();
    // Text that isn't a number gives 0, and infinite or negative values are turned into 0 too, so
    // 0 means that no usable resolution is known. The call succeeds all the same.
    xResolution = yResolution = std::isfinite(dpi) && dpi > 0 ? dpi : 0;
    printqualityType = currentPrintquality->attribute("type");
    return 0;
}

int IVECMedialib::setPrintquality(KXKEY_ELEMENT options_key)
{
    // A key without a stored item leads to a null pointer, which the other overload answers with
    // -1.
    const auto stored = KXPeekDBItemUsingKey(options_key, TYPE_USERGUI);
    return setPrintquality(stored ? stored->get<TYPE_USERGUI>() : nullptr);
}

bool IVECMedialib::printerColourManagementAvailable() const
{
    return printmodeType != IVEC_MEDIALIB_PRINTMODE_HALFTONE && !currentPrintquality->child("output_icc").text.empty();
}

bool IVECMedialib::extractABWPMode(XMLELEMENT& medium)
{
    // The argument itself is cut down. Even modes marked "all" go, although isFor would accept
    // them for monochrome.
    medium.children.remove_if(
        [](const XMLELEMENT& mode) { return mode.name == "printcolormode" && mode.attribute("type") != "monochrome"; });
    bool any_kept = false;
    for (XMLELEMENT& colour_mode : medium.children)
        for (XMLELEMENT& borderless : colour_mode.children) {
            if (colour_mode.name != "printcolormode" || borderless.name != "borderlessprint") continue;
            // Only the last digit of the flag counts: "0001" keeps a purpose, "0010" or an empty
            // flag removes it.
            borderless.children.remove_if([](const XMLELEMENT& purpose) {
                return purpose.name == "print_purpose" && !purpose.child("operationflag").text.ends_with('1');
            });
            // Emptied borderlessprint elements stay in the tree, so the result, not the presence
            // of children, tells whether black-and-white printing is possible.
            if (borderless.child("print_purpose")) any_kept = true;
        }
    return any_kept;
}

}  // namespace canon
