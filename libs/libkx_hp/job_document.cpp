/*
 * Builds the XML document that opens a job in HP's raster library. getStartJobXML() adds one
 * element after another from the job, the user's options and the printer's capabilities, and
 * leaves out what the printer doesn't support. The print mode comes last: a table for the
 * printer's kind of mode says which settings are copied from the printer's own description, under
 * which name and in which order. The helpers append straight to the element they are given, so the
 * order of the calls is the order in the document.
 */
#include "libs/libkx_hp/job_document.h"

#include "libs/libkx_hp/options.h"
#include "libs/libovserver/users.h"

#include "kxlib/output/page_data.h"
#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"

#include <QString>
#include <cstdio>

namespace hpraster {
namespace {

// A setting that goes from the printer's print mode into the job's.
struct COPY {
    // UNLESS_EMPTY drops a setting that is there but has no text. The other rules copy such a
    // setting as it stands, so an empty Direction goes into a contone job but not into a halftone
    // one.
    enum RULE { AS_IT_IS, UNLESS_EMPTY, RENAMED };  // RENAMED: the text of the other name goes under the first
    const char* name;
    // Looked up only when the mode lacks the first name. Unless the rule is RENAMED, the setting
    // found keeps this other name in the job.
    const char* other_name = "";
    // The capability without which the row is skipped. The default means that the row applies to
    // every printer.
    CAPABILITY needs = {};
    RULE rule = AS_IT_IS;
};

// clang-format off
constexpr COPY halftone_settings[] = {
    // name               other name           needs
    {"Passes"},
    {"PassesNumber"},
    {"Direction",         "",                  {}, COPY::UNLESS_EMPTY},
    {"InkLevel",          "",                  HAS_INK_LEVEL},
    {"Bpp",               "",                  HAS_BPP},
    {"HorizResolution",   "PrinterResolution"},
    {"VertResolution",    "",                  HAS_VERTICAL_RESOLUTION},
    {"ExtraPasses",       "",                  HAS_EXTRA_PASSES},
    {"GlossEnhancer",     "",                  HAS_GLOSS_ENHANCER},
    {"EconoMode",         "",                  HAS_ECONOMODE},
    {"ExtendedPM",        "",                  HAS_EXTENDED_MODES},
    {"Speed",             "speed",             HAS_SPEED, COPY::RENAMED},
    {"InkSet",            "inkSet",            HAS_INK_SET},
};
// Here "Speed" stands in for a missing "speed" and is copied under its own name, while the
// halftone table renames "speed" to "Speed".
constexpr COPY contone_settings[] = {
    {"InkDensity",        "",                  HAS_INK_DENSITY},
    {"EfficiencyMode",    "",                  HAS_EFFICIENCY_MODE},
    {"Bpp",               "",                  HAS_BPP},
    {"Color",             "color"},
    {"Direction"},
    {"HorizResolution",   "PrinterResolution"},
    {"PassesNumber"},
    {"printQuality",      "PrintQuality"},
    {"InkSet",            "inkSet",            HAS_INK_SET},
    {"speed",             "Speed",             HAS_SPEED},
    {"VertResolution",    "",                  HAS_VERTICAL_RESOLUTION},
    {"EconoMode",         "",                  HAS_ECONOMODE},
    {"InkSet",            "inkSet",            HAS_INK_SET},  // printers have always had it twice
};
// The resolution is sought the other way round than in the tables above: "PrinterResolution" wins
// and "HorizResolution" is the substitute.
constexpr COPY standard_settings[] = {
    {"PrinterResolution", "HorizResolution"},
    {"Quality"},
    {"ExtraPasses",       "",                  HAS_EXTRA_PASSES},
    {"GlossEnhancer",     "",                  HAS_GLOSS_ENHANCER},
    {"VertResolution",    "",                  HAS_VERTICAL_RESOLUTION},
    {"EconoMode",         "",                  HAS_ECONOMODE},
    {"ExtendedPM",        "",                  HAS_EXTENDED_MODES},
    {"InkSet",            "inkSet",            HAS_INK_SET},
};
// clang-format on

std::span<const COPY> settingsOf(HPRASTERLIB_PRINTMODETYPE type)
{
    if (type == HPRASTERLIB_PRINTMODETYPE::STANDARD) return standard_settings;
    if (type == HPRASTERLIB_PRINTMODETYPE::CONTONE) return contone_settings;
    return halftone_settings;
}

void addMediaTypeId(XMLELEMENT& to, const HPRasterlib& printer, const XMLELEMENT& media)
{
    // A refusal outweighs the other two capabilities, and a printer with none of the three gets no
    // media element either.
    if (printer.has(MEDIA_ID_REFUSED) || !(printer.has(MEDIA_ID_WANTED) || printer.has(MEDIA_ID_OPTIONAL))) return;
    // A unique id becomes the text of a new element: uniqueId="7" around "Plain" turns into an
    // element with the text 7. Without an id the printer's element is copied whole. If there is no
    // element at all, the default id fills in, unless the printer can do without.
    if (!media.attribute("uniqueId").empty()) to.add("MediaTypeId", media.attribute("uniqueId"));
    else if (media) to.append(media);
    else if (!printer.has(MEDIA_ID_OPTIONAL)) to.add("MediaTypeId", DEFAULT_MEDIA_ID);
}

void addPrintmode(XMLELEMENT& info, const HPRasterlib& printer, const XMLELEMENT& mode)
{
    XMLELEMENT& to = info.add("PrintMode").set("type", mode.attribute("type"));
    addMediaTypeId(to, printer, mode.child("MediaTypeId"));
    // The printer's kind of mode chooses the table, not the type attribute of the mode itself.
    // Settings that the table doesn't name are left behind.
    for (const COPY& copy : settingsOf(printer.printmodeType())) {
        if (copy.needs && !printer.has(copy.needs)) continue;
        const XMLELEMENT &setting = mode.child(copy.name), &other = mode.child(copy.other_name);
        if (setting) {
            // A setting that is present but empty ends the search here, so the other name is not
            // tried in its place.
            if (copy.rule != COPY::UNLESS_EMPTY || !setting.text.empty()) to.append(setting);
        } else if (copy.rule == COPY::RENAMED) {
            if (!other.text.empty()) to.add(copy.name, other.text);
        } else if (other) {
            to.append(other);
        }
    }
}

std::string addressText(void* address)
{
    // Enough for a 64-bit pointer, which takes "0x", 16 digits and the final zero. The library has
    // to turn the text back into a pointer, which works only within this process.
    char text[32];
    std::snprintf(text, sizeof text, "%p", address);
    return text;
}

std::string choiceOr(const USERGUI* options, OPTIONID id, const char* otherwise)
{
    const std::string chosen = optionText(options, id);
    return chosen.empty() ? otherwise : chosen;
}

// The option's first choice leaves the setting to the printer; `texts` are those of the others.
void addUnlessDefault(XMLELEMENT& info, const char* name, int value, std::initializer_list<const char*> texts)
{
    // Choice 0 and choices past the list add nothing, and choice 1 takes the first text. For
    // two-sided printing choice 3 gives "Side B".
    if (value > 0 && value <= std::ssize(texts)) info.add(name, texts.begin()[value - 1]);
}

// The owner's name. Without accounts all jobs are the superuser's, and only the sender may have named a user.
std::string accountableUserName(const KXJOB& job)
{
    // A job without ownership counts as the superuser's, uid 0. For that uid the name sent with
    // the job goes before the account's, while for others the account's goes first. A job of uid 7
    // with neither name is accounted to "uid 7".
    const int uid = job.ownership ? job.ownership->uid : 0;
    const std::string owner = userName(uid);
    if (uid != 0 && !owner.empty()) return owner;
    if (!job.user.empty()) return job.user;
    if (!owner.empty()) return owner;
    return uid ? "uid " + std::to_string(uid) : "orvane";
}

void addAccounting(XMLELEMENT& info, const KXJOB& job)
{
    XMLELEMENT& accounting = info.add("Accounting");
    accounting.add("ApplicationVersion", "9.1");
    accounting.add("Application", "Kelvaro Orvane");
    accounting.add("AccountableUserName", accountableUserName(job));
}

void addPrivacy(XMLELEMENT& info, const USERGUI* options)
{
    constexpr const char* levels[] = {"Public", "Delete", "Personal", "Pin"};
    // The choice is used as an index without a further check, so optionChoice() has to answer with
    // 0 to 3. The order of the levels is that of the option's choices.
    const std::string level = levels[optionChoice(options, PRIVACY_LEVEL, std::size(levels), 0, 0)];
    info.add("PrivacyLevel", level);
    if (level != "Pin") return;

    constexpr int longest_pin = 7;
    const USERGUIGADGET* const pin = KXUserGuiFindGadget(PIN_NUMBER, options);
    // Short numbers are padded to four digits, so 42 becomes "0042". Longer ones keep their first
    // seven digits, so 12345678 becomes "1234567". The default serves when the options have no
    // such gadget.
    info.add("PrivacyPin", pin ? QString::asprintf("%04d", pin->value).left(longest_pin).toStdString()
                               : KXMakerValues().hp_default_pin);
}

void addDestination(XMLELEMENT& info, const HPRasterlib& printer, const USERGUI* options)
{
    const std::string destination = mediaDestinationName(options);
    info.add("MediaDestination", destination);
    // Folding details go only with the folder as destination, and only to printers that can fold.
    // Others still get the destination's name.
    if (destination != "Folder" || !printer.has(CAN_FOLD)) return;
    XMLELEMENT& folder = info.add("FolderInfo");
    folder.add("FoldingMethodType", "Standard");
    folder.add("FoldingMethodEnum", foldingCode(options));
}

void addMargins(XMLELEMENT& info, const HPRasterlib& printer, const USERGUI* options)
{
    // Indexed by the margin kind, so the names must stay in the order of that enumeration.
    constexpr const char* names[] = {"Small", "Normal", "Extended", "NoMargins"};
    const hp::MARGINKIND kind = getMarginKind(printer, options);
    XMLELEMENT& margins = info.add("MarginType", names[int(kind)]);
    if (kind != hp::MARGINKIND::BORDERLESS) {
        // This must agree with RASTERJOB::startJob(), which reads the same option with the same
        // default: "Excluded" goes with margins added to the page size, "Included" with a page
        // size left as it is.
        margins.set("method", optionValue(options, CLIP_CONTENT, 0) ? "Included" : "Excluded");
        return;
    }
    const auto& overspray = printer.info().overspray;
    // Borderless pages say how far the ink goes past each edge. With 300 on the left and 100 on
    // the right, the page width that RASTERJOB sends is 400 units smaller.
    margins.set("method", "Crop")
        .set("oversprayLeft", std::to_string(overspray.left))
        .set("oversprayRight", std::to_string(overspray.right))
        .set("oversprayTop", std::to_string(overspray.top))
        .set("oversprayBottom", std::to_string(overspray.bottom));
}

}  // namespace

XMLELEMENT getStartJobXML(const HPRasterlib& printer, const KXJOB& job, const XMLELEMENT& printmode,
                          const USERGUI* options, hp::RGBNUMBERS numbers, DATACALLBACK callback)
{
    XMLELEMENT info{"JobInfo"};
    info.add("PrinterModel", printer.model());
    info.add("JobTitle", job.name);
    // The library gets its callback as text: the address of the function and the pointer that is
    // handed back to it as its last argument.
    info.add("PrinterDataProcCallback")
        .set("address", addressText(reinterpret_cast<void*>(callback.write)))
        .set("userData", addressText(callback.user_data))
        .set("cadence", "65536");

    if (!printer.paperSources().empty()) info.add("MediaSource", choiceOr(options, PAPER_SOURCE, "AutoSelect"));
    // Without a choice the cutter is left as the printer has it, and no element is sent.
    const int cutter = optionValue(options, PAPER_CUTTER, CUTTER_AS_PRINTER);
    if (printer.has(CAN_CUT) && cutter != CUTTER_AS_PRINTER) info.add("Cutter", cutter == CUTTER_OFF ? "Off" : "On");
    if (printer.has(HAS_TWO_SIDES))
        addUnlessDefault(info, "DualSidePrinting", optionValue(options, DOUBLE_SIDED, 0), {"Off", "Side A", "Side B"});
    // This comes from the printer's information and not from a capability as its neighbours do.
    if (printer.info().continuousPrinting)
        addUnlessDefault(info, "TailGating", optionValue(options, CONTINUOUS_PRINTING, 0), {"Off", "On"});
    if (printer.has(HAS_ACCOUNTING)) addAccounting(info, job);
    if (printer.has(HAS_PRINT_AREA)) info.add("PrintAreaMode", choiceOr(options, PRINT_AREA, "FullArea"));
    if (printer.has(HAS_DRYING_TIME)) info.add("DryTime", optionValue(options, DRYING_TIME, 100));
    info.add("CompressionControl", "0");
    if (printer.has(HAS_PRIVACY)) addPrivacy(info, options);
    if (printer.has(HAS_DESTINATIONS)) addDestination(info, printer, options);
    if (printer.has(HAS_INK_VOLUME)) info.add("InkVolume", optionValue(options, INK_VOLUME, 100));
    // A halftone printer is told nothing about RGB, even if it could manage it.
    if (printer.printmodeType() != HPRASTERLIB_PRINTMODETYPE::HALFTONE && printer.has(MANAGES_RGB))
        info.add("RGBColorManagement", rgbColourspaceName(printer, options, numbers));
    addMargins(info, printer, options);
    addPrintmode(info, printer, printmode);
    return info;
}

}  // namespace hpraster
