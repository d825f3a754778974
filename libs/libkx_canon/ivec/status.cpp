// Fills a PRINTERSTATUS from an IVEC reply that has been parsed to XML. processPrinterStatus works
// in a fixed order: it stores the cartridges, sets the state, goes through the status details,
// which look up the stored inks to mark them low or empty, and ends with the paper lengths.
// readInputBins supplies the map from bin ids to names for that last step. The values arrive as
// text, and the number parsers turn missing or unreadable text into 0, so code that must tell
// absent from zero tests the text first.
#define KX_LOG_SOURCE "ivec-accounting"
#include "libs/libkx_canon/ivec/status.h"

#include "kxlib/log/log.h"
#include "kxlib/output/printerstatus.h"
#include "kxlib/store/settings.h"
#include "kxlib/system/units.h"
#include "libs/libkx_canon/ivec/command.h"
#include "libs/libkx_canon/ivec/support_codes.h"

#include <QString>
#include <algorithm>
#include <cmath>

namespace canon {

namespace {

// The defaults describe a cartridge whose abbreviation isn't in the table; cartridgeOf returns
// them instead of failing.
struct CARTRIDGE {
    std::string_view abbreviation;
    const char* name = "Unknown";
    BANDTYPE colour = BAND_UNKNOWN;
};
// clang-format off
constexpr CARTRIDGE cartridges[] = {
    // abbreviation, name, colour
    {"C",   "Cyan",             BAND_CYAN},
    {"PC",  "Photo Cyan",       BAND_LIGHT_CYAN},
    {"M",   "Magenta",          BAND_MAGENTA},
    {"PM",  "Photo Magenta",    BAND_LIGHT_MAGENTA},
    {"Y",   "Yellow",           BAND_YELLOW},
    {"MBK", "Matte Black",      BAND_BLACK},
    {"PBK", "Photo Black",      BAND_BLACK},
    {"BK",  "Photo Black",      BAND_BLACK},
    {"GY",  "Gray",             BAND_GREY},
    {"PGY", "Photo Gray",       BAND_LIGHT_GREY},
    {"R",   "Red",              BAND_RED},
    {"B",   "Blue",             BAND_BLUE},
    {"CO",  "Chroma Optimiser", BAND_CLEAR},
    {"G",   "Green",            BAND_GREEN},
    {"O",   "Orange",           BAND_ORANGE},
    {"V",   "Violet",           BAND_VIOLET},
    {"FP",  "Fluorescent Pink", BAND_NEON_PINK},
};

// A word that isn't listed here leaves the state of the record as it was, though the word itself
// is still added as an info line.
constexpr std::pair<const char*, PRINTERSTATE> states[] = {
    // the printer's word, the server's state
    {"idle",        PRINTERSTATE_READY},
    {"processing",  PRINTERSTATE_PRINTING},
    {"stopped",     PRINTERSTATE_STOPPED},
    {"sleep",       PRINTERSTATE_SLEEPING},
    {"interaction", PRINTERSTATE_ERROR},
};
// clang-format on

enum : unsigned { SEVERITY_SERVICE_CALL = 0x10, SEVERITY_ERROR = 0x20, SEVERITY_WARNING = 0x30 };
// Looked up for every detail of severity 0x10, whatever code the printer sent with it.
constexpr unsigned service_call_code = 0xFFFF;
// These are compared with the printer's error code after it has been read as hexadecimal, so the
// text "1570" matches 0x1570 here.
constexpr unsigned codes_of_low_ink[] = {0x1500, 0x1570, 0x1600, 0x3250};
constexpr unsigned codes_of_empty_ink[] = {0x1720, 0x1751, 0x1752, 0x1753};

// The match is exact, including case. PBK and BK lead to the same name, so a later search by name
// can't tell these two apart.
CARTRIDGE cartridgeOf(const std::string& abbreviation)
{
    const auto row = std::ranges::find(cartridges, abbreviation, &CARTRIDGE::abbreviation);
    return row == std::end(cartridges) ? CARTRIDGE{} : *row;
}

std::string textOf(const XMLELEMENT& parent, const char* name) { return withoutLineEnds(parent.child(name).text); }

// 0 if the text isn't a number.
double decimal(const std::string& text)
{
    const double number = QString::fromStdString(text).toDouble();
    return std::isfinite(number) ? number : 0;
}

// Text that isn't a hexadecimal number gives 0, which processStatusDetail takes as "no code".
unsigned hexadecimal(const std::string& text) { return QString::fromStdString(text).toUInt(nullptr, 16); }

void addInfo(PRINTERSTATUS& status, const std::string& line) { appendInfoPrinterstatus(status, 0, LINE_GENERAL, line); }

// The inks, then the maintenance cartridges, whose level is the room that is left in them.
std::vector<PRINTERINKINFO> readCartridges(const XMLELEMENT& reply, double default_capacity)
{
    std::vector<PRINTERINKINFO> found;
    const XMLELEMENT& markers = reply.child("ivec:marker_info");
    // Without ivec:marker_info the list stays empty, even if the reply has waste ink items.
    if (!markers) return found;
    for (const XMLELEMENT& ink : markers.all("ivec:ink")) {
        const std::string colour = textOf(ink, "ivec:color"), level = textOf(ink, "ivec:level");
        const std::string capacity = textOf(ink, "ivec:capacity");
        if (colour.empty()) continue;
        const CARTRIDGE cartridge = cartridgeOf(colour);
        // A missing level gives INK_UNKNOWN with level 0, while a reported "0" gives INK_OK with
        // level 0. The default capacity replaces only a missing capacity; one that is present but
        // unreadable becomes 0.
        found.push_back({.name = cartridge.name,
                         .colour = cartridge.colour,
                         .state = level.empty() ? INK_UNKNOWN : INK_OK,
                         .level = decimal(level),
                         .capacity = capacity.empty() ? default_capacity : decimal(capacity)});
    }
    // The printer tells how full the waste cartridge is, so a level of 30 is stored as 70. Items
    // without a level are left out, since 100 - 0 would show them as empty and unused.
    for (const XMLELEMENT& item : reply.child("ivec:wasteink").all("ivec:item"))
        if (const std::string level = textOf(item, "ivec:level"); !level.empty())
            found.push_back({.name = "Maintenance cartridge", .level = 100 - decimal(level)});
    return found;
}

// Marks the inks that a status detail is about, and adds a line for each.
void processInkDetail(PRINTERSTATUS& status, const XMLELEMENT& item, unsigned severity, unsigned code)
{
    // The summary decides whether a detail concerns ink at all; the code only decides below how
    // the ink is marked.
    const std::string summary = textOf(item, "ivec:summary");
    if (!QString::fromStdString(summary).contains("Ink", Qt::CaseInsensitive)) return;
    // The line goes to the list that fits the severity: errors for 0x10 and 0x20, warnings for
    // 0x30, and infos for the rest.
    auto* append = appendInfoPrinterstatus;
    if (severity == SEVERITY_SERVICE_CALL || severity == SEVERITY_ERROR) append = appendErrorPrinterstatus;
    if (severity == SEVERITY_WARNING) append = appendWarningPrinterstatus;

    for (const XMLELEMENT& info : item.all("ivec:additional_info"))
        for (const XMLELEMENT& colour : info.all("ivec:color")) {
            if (colour.text.empty()) continue;
            // The stored inks keep the name and not the abbreviation, so "PM" must become "Photo
            // Magenta" before the search.
            const std::string name = cartridgeOf(colour.text).name;
            if (const auto ink = std::ranges::find(status.inks, name, &PRINTERINKINFO::name);
                ink != status.inks.end()) {
                // Code 0x1570 marks the ink low and 0x1751 marks it empty. Other codes leave its
                // state alone, and the line is added even if no stored ink has that name.
                if (std::ranges::count(codes_of_low_ink, code)) ink->state = INK_LOW;
                if (std::ranges::count(codes_of_empty_ink, code)) ink->state = INK_EMPTY;
            }
            append(status, code, LINE_INK, name + ' ' + summary);
        }
}

// True if the detail has told something.
bool processStatusDetail(PRINTERSTATUS& status, const XMLELEMENT& item)
{
    const unsigned severity = hexadecimal(textOf(item, "ivec:severity"));
    const unsigned code = hexadecimal(textOf(item, "ivec:error_code"));
    // The total before the lookups is compared with the total afterwards, which shows whether
    // either the code tables or the ink detail added a line.
    const std::size_t lines = status.infos.size() + status.warnings.size() + status.errors.size();
    constexpr int code_digits = 4;
    // An error or a warning with code 0 has nothing to look up in its own table and falls through
    // to the infos, as do all other severities.
    if (severity == SEVERITY_SERVICE_CALL) processErrorcodePrinterstatus(status, service_call_code, IVEC_ERRORS);
    else if (severity == SEVERITY_ERROR && code) processErrorcodePrinterstatus(status, code, IVEC_ERRORS, code_digits);
    else if (severity == SEVERITY_WARNING && code)
        processWarningcodePrinterstatus(status, code, IVEC_WARNINGS, code_digits);
    else processInfocodePrinterstatus(status, code, IVEC_INFOS);
    processInkDetail(status, item, severity, code);
    return status.infos.size() + status.warnings.size() + status.errors.size() > lines;
}

// Feet and inches for the four imperial settings, metres for everything else: 12340 mm becomes
// "12.34 m" or "40 ft 5 in".
std::string remainingLength(const std::string& bin, double millimetres)
{
    const OV_UNITS units = KXGetSystemSettings().value_or(SYSTEMSETTINGS{}).units;
    // The label goes into arg() together with the numbers, which replaces all places in one pass;
    // a bin name that contains "%2" therefore stays intact.
    const QString label = QString::fromStdString(bin);
    if (units != UNITS_INCHES && units != UNITS_POINTS && units != UNITS_PICAS && units != UNITS_FEET)
        return QString("%1 : %2 m remaining").arg(label, QString::number(millimetres / 1000, 'f', 2)).toStdString();
    // The cap comes before the cast because converting a double beyond the range of long long is
    // undefined. The cast drops the fraction: 1000 mm is 39.37 inches, hence 39, shown as 3 ft 3
    // in.
    const auto inches = static_cast<long long>(std::min(MillimetresToInches(millimetres), 1e15));
    return QString("%1 : %2 ft %3 in remaining")
        .arg(label, QString::number(inches / 12), QString::number(inches % 12))
        .toStdString();
}

void processInputBins(PRINTERSTATUS& status, const XMLELEMENT& reply, const INPUTBINS& bins)
{
    for (const XMLELEMENT& item : reply.child("ivec:inputbin_status").all("ivec:item")) {
        const std::string& id = item.attribute("physicalinputbin");
        if (id.empty() || textOf(item, "ivec:detection") != "detected") continue;
        // The length arrives in hundredths of a millimetre, so 1234000 means 12340 mm. A negative
        // length or percentage drops the bin, whereas a missing one reads as 0 and passes.
        const double millimetres = decimal(textOf(item, "ivec:linger_length")) / 100;
        if (millimetres < 0 || decimal(textOf(item, "ivec:linger_percent")) < 0) continue;
        // A bin without a known name is shown by its id.
        addInfo(status, remainingLength(bins.contains(id) ? bins.at(id) : id, millimetres));
    }
}

}  // namespace

INPUTBINS readInputBins(const XMLELEMENT& printer_info)
{
    INPUTBINS bins;
    // If an id occurs twice, emplace keeps the first name.
    for (const XMLELEMENT& bin : printer_info.all("ivec:physicalinputbinid"))
        if (const std::string& id = bin.attribute("physicalinputbin"); !id.empty() && !bin.text.empty())
            bins.emplace(id, bin.text);
    return bins;
}

bool processPrinterStatus(PRINTERSTATUS& status, const XMLELEMENT& reply, double default_ink_capacity,
                          const INPUTBINS& bins)
{
    // This must come before the details, because processInkDetail searches status.inks. A reply
    // without cartridges keeps the inks that the record already had, and the details then mark
    // those.
    const std::vector<PRINTERINKINFO> inks = readCartridges(reply, default_ink_capacity);
    if (!inks.empty()) status.inks = inks;
    bool recorded = !inks.empty();

    if (const std::string word = textOf(reply, "ivec:status"); !word.empty()) {
        addInfo(status, "Status : " + word);
        for (const auto& [known, state] : states)
            if (word == known) status.state = state;
        recorded = true;
    }
    // The list is read only if ivec:status_detail has text. The |= evaluates its right side each
    // time, so every item is processed even after one has been recorded.
    if (!textOf(reply, "ivec:status_detail").empty())
        for (const XMLELEMENT& details : reply.all("ivec:status_detail_list"))
            for (const XMLELEMENT& item : details.all("ivec:item")) recorded |= processStatusDetail(status, item);
    processInputBins(status, reply, bins);
    return recorded;
}

bool processDeviceInfo(PRINTERSTATUS& status, const XMLELEMENT& reply, const std::string& address)
{
    // An existing reply always yields true, since the address line is added even if the printer
    // sent none of the other items.
    if (!reply) return false;
    const auto addItem = [&](const std::string& label, const char* name) {
        if (const XMLELEMENT& item = reply.child(name)) addInfo(status, label + " : " + item.text);
    };
    addItem("Manufacturer", "ivec:manufacturer");
    addItem("Model", "ivec:model");
    addItem("Serial Number", "ivec:product_serialnumber");
    addInfo(status, "Address : " + address);
    addItem("Firmware version", "ivec:firmver");
    return true;
}

bool processInkCounters(PRINTERSTATUS& status, const XMLELEMENT& reply)
{
    bool any = false;
    for (const XMLELEMENT& item : reply.child("ivec:ink_accumulated_info").all("ivec:item")) {
        const std::string colour = textOf(item, "ivec:color"), amount = textOf(item, "ivec:amount");
        if (colour.empty() || amount.empty()) continue;
        // The heading waits for the first usable counter, so that a reply without any leaves no
        // heading behind.
        if (!any) {
            addInfo(status, " ");
            addInfo(status, "Accumulated ink usage");
        }
        addInfo(status, std::string("    ") + cartridgeOf(colour).name + " : " + amount + " ml");
        any = true;
    }
    return any;
}

}  // namespace canon
