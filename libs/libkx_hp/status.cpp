/*
 * Turns a printer's XML status into a PRINTERSTATUS: lines of information, faults, inks and one
 * overall state. readStatusDocument clears the old lines, then has cartridges, printheads and
 * paper read in turn, each adding to the same status through addInfo and addFault. The overall
 * state belongs to the step that sets it last, so the order of the steps matters. Cartridges,
 * printheads and paper paths that lack required elements are passed over silently.
 */
#include "libs/libkx_hp/status.h"

#include "libs/hp_common/print_mode.h"

#include "kxlib/output/printerstatus.h"
#include "kxlib/system/units.h"

#include <QByteArray>
#include <algorithm>

namespace hpraster {
namespace {

// A name must equal the printer's Color attribute exactly. Both blacks share BAND_BLACK, and a
// name that isn't listed leaves the ink's colour at its default.
constexpr struct {
    const char* name;
    BANDTYPE band;
} ink_colours[] = {
    {"Cyan", BAND_CYAN},
    {"Magenta", BAND_MAGENTA},
    {"Yellow", BAND_YELLOW},
    {"Photo black", BAND_BLACK},
    {"Matte black", BAND_BLACK},
    {"Light cyan", BAND_LIGHT_CYAN},
    {"Light magenta", BAND_LIGHT_MAGENTA},
    {"Medium gray", BAND_GREY},
    {"Light gray", BAND_LIGHT_GREY},
    {"Red", BAND_RED},
    {"Green", BAND_RGB_GREEN},
    {"Violet", BAND_BLUE},
    {"Gloss enhancer", BAND_CLEAR},
};

// The values index the two lines in addCartridgeFaults, so they must stay 0 and 1.
enum SEVERITY { WARNING, ERROR };
// A row applies when the code shares a bit with it. Where several apply, the last one gives the
// state, so the order of the rows matters: 132 is 4 and 128, and ends as INK_REPLACE, not
// INK_EMPTY. The final row takes the bits above 4096, such as 8192.
struct CARTRIDGEFAULT {
    unsigned bits;
    SEVERITY severity;
    PRINTERINKSTATE state;
    const char* text;
};
// These hold in any combination.
// clang-format off
constexpr CARTRIDGEFAULT cartridge_faults[] = {
    // bits    severity state        text
    {1,        ERROR,   INK_UNKNOWN, "cartridge is not installed"},
    {2,        ERROR,   INK_EMPTY,   "cartridge is empty"},
    {4,        ERROR,   INK_EMPTY,   "cartridge needs replacing"},
    {8,        WARNING, INK_LOW,     "cartridge is low"},
    {16,       ERROR,   INK_UNKNOWN, "cartridge is not inserted correctly"},
    {32,       ERROR,   INK_LOW,     "cartridge has an unknown error"},
    {64,       WARNING, INK_LOW,     "cartridge is low"},
    {128,      WARNING, INK_REPLACE, "cartridge has expired"},
    {256,      WARNING, INK_UNKNOWN, "cartridge is not in the correct location"},
    {512,      WARNING, INK_UNKNOWN, "cartridge is for a different region"},
    {1024,     WARNING, INK_UNKNOWN, "cartridge is not a HP cartridge"},
    {2048,     WARNING, INK_UNKNOWN, "cartridge has been altered"},
    {4096,     WARNING, INK_UNKNOWN, "cartridge is for a different model of printer"},
    {~0x1FFFu, ERROR,   INK_UNKNOWN, "cartridge has an unknown error"},
};
// clang-format on

void addInfo(PRINTERSTATUS& status, const std::string& name, const std::string& value)
{
    appendInfoPrinterstatus(status, 0, LINE_GENERAL, name + " : " + value);
}

void addFault(PRINTERSTATUS& status, SEVERITY severity, const std::string& text)
{
    if (severity == ERROR) appendErrorPrinterstatus(status, 0, LINE_INK, text);
    else appendWarningPrinterstatus(status, 0, LINE_INK, text);
}

// Tells whether a cartridge or a printhead has its colour and its status.
bool isDescribed(const XMLELEMENT& part)
{
    // The presence of Id and Description counts, not their text: an empty Description is enough.
    const XMLELEMENT& status = part.child("Status");
    return !part.attribute("Color").empty() && status.child("Id") && status.child("Description");
}

// Text that isn't a whole number, or is too large for one, comes back from toUInt as 0, which the
// callers take as no fault.
unsigned statusCode(const XMLELEMENT& part)
{
    return QByteArray::fromStdString(part.child("Status").child("Id").text).trimmed().toUInt();
}

// Joins the faults into one line per severity, with the ink's name just once at its start: code 3
// gives "Red cartridge is not installed, cartridge is empty".
void addCartridgeFaults(PRINTERSTATUS& status, PRINTERINKINFO& ink, unsigned code)
{
    std::string lines[2];  // by severity
    for (const CARTRIDGEFAULT& fault : cartridge_faults) {
        if (!(code & fault.bits)) continue;
        std::string& line = lines[fault.severity];
        line += line.empty() ? ink.name + ' ' : ", ";
        line += fault.text;
        ink.state = fault.state;
    }
    for (const SEVERITY severity : {ERROR, WARNING})
        if (!lines[severity].empty()) addFault(status, severity, lines[severity]);
}

// Inks are written by position, not matched by name: the first described cartridge replaces the
// first ink, and the list grows only when place reaches its end.
void readCartridges(const XMLELEMENT& cartridges, PRINTERSTATUS& status)
{
    std::size_t place = 0;
    for (const XMLELEMENT& cartridge : cartridges.all("Cartridge")) {
        if (!isDescribed(cartridge)) continue;
        PRINTERINKINFO ink{.name = cartridge.attribute("Color"),
                           .capacity = hp::number(cartridge.child("Capacity").text)};
        for (const auto& colour : ink_colours)
            if (ink.name == colour.name) ink.colour = colour.band;
        // With 270 of 300 consumed, 100 - 270 / 300 * 100 leaves 10 percent; consumption beyond
        // the capacity is held at 0. Without a capacity there is nothing to divide by, and the
        // ink's state is unknown.
        if (ink.capacity > 0)
            ink.level =
                std::clamp(100 - hp::number(cartridge.child("Ink_Consumed").text) / ink.capacity * 100, 0.0, 100.0);
        else ink.state = INK_UNKNOWN;
        // Comes after the level, so that the state of a reported fault replaces the INK_UNKNOWN of
        // a missing capacity.
        addCartridgeFaults(status, ink, statusCode(cartridge));

        if (place == status.inks.size()) status.inks.emplace_back();
        status.inks[place++] = std::move(ink);
    }
}

// Unlike a cartridge's, this code is compared as a whole: 3 is an unknown error, not 1 and 2
// together. The caller has to hold back 0, which would end there too.
const char* printheadFault(unsigned code)
{
    switch (code) {
    case 1: return " printhead is not installed";
    case 2: return " printhead needs replacing";
    case 4: return " printhead is not inserted correctly";
    case 8: return " printhead is not working correctly. Please replace the printhead";
    default: return " printhead has an unknown error";
    }
}

void readPrintheads(const XMLELEMENT& printheads, PRINTERSTATUS& status)
{
    for (const XMLELEMENT& head : printheads.all("Printhead"))
        if (isDescribed(head) && statusCode(head) != 0)
            addFault(status, ERROR, head.attribute("Color") + printheadFault(statusCode(head)));
}

// The facts of a paper are taken from any depth of its path.
const std::string& paperFact(const XMLELEMENT& path, const char* name)
{
    // The first match wins. When there is none, the text of what child gives for a missing name
    // still lets the function return a reference.
    const std::vector<const XMLELEMENT*> found = path.descendants(name);
    return found.empty() ? path.child(name).text : found.front()->text;
}

// ", 610.00 mm x 914.40 mm", or as much of it as the printer knows.
std::string paperSize(const XMLELEMENT& path)
{
    constexpr double usual_units = 3600;  // an inch
    const double stated = hp::number(paperFact(path, "Media_Factor_For_Inches"));
    std::string text;
    for (const char* side : {"Media_Width", "Media_Length"}) {
        // A side of 86400 at 3600 units an inch is 24 inches, or 609.60 mm. A factor that is
        // missing or 0 must not become the divisor. A side without a size is left out, so a lone
        // width reads ", 254.00 mm".
        const double size =
            InchesToMillimetres(hp::number(paperFact(path, side)) / (stated > 0 ? stated : usual_units));
        if (size > 0) text += (text.empty() ? ", " : " x ") + QByteArray::number(size, 'f', 2).toStdString() + " mm";
    }
    return text;
}

void readPaper(const XMLELEMENT& loaded, PRINTERSTATUS& status)
{
    const std::string& in_use = loaded.attribute("defaultPaperPathId");
    // Without a default path nothing is reported, not even the paper in other paths.
    if (in_use.empty()) return;
    for (const XMLELEMENT& path : loaded.all("PaperPath")) {
        const XMLELEMENT& media = path.child("Media_Type_Selected").child("Media");
        if (path.attribute("id").empty() || path.attribute("type").empty() || !path.child("PaperPath_Name") ||
            !path.child("Paper_Status") || !media)
            continue;
        const std::string &name = media.attribute("name"), &format = paperFact(path, "Media_Format");
        // Only the path in use can change the printer's state or raise a fault; other complete
        // paths just get their line of information below.
        if (path.attribute("id") == in_use) {
            const std::string& state = path.child("Paper_Status").child("Description").text;
            const std::string line = state + ' ' + format + ", " + name;
            if (state == "Initializing" || state == "Loading") status.state = PRINTERSTATE_LOADING;
            else if (state == "Almost out of paper") addFault(status, WARNING, line);
            else if (state == "Out of paper" || state == "Error") addFault(status, ERROR, line);
        }
        addInfo(status, format + " Loaded", name + paperSize(path));
    }
}

}  // namespace

// A foreign document is turned away before the status is touched, so the caller keeps what it had.
bool readStatusDocument(const XMLELEMENT& document, const std::string& address, PRINTERSTATUS& status)
{
    if (document.name != "Serviceability") return false;
    // The helpers append, so without this the lines of earlier documents would pile up.
    resetPrinterstatus(status);
    status.state = PRINTERSTATE_READY;

    for (const char* name : {"Product_Name", "Serial_Number", "Product_Number", "FW_Version"})
        if (const XMLELEMENT& fact = document.child("Current_Printer_Configuration").child(name))
            addInfo(status, name, fact.text);
    addInfo(status, "Address", address);
    status.model = document.child("Current_Printer_Configuration").child("Product_Name").text;

    const XMLELEMENT& printer = document.child("Printer_Status");
    if (const XMLELEMENT& engine = printer.child("PrintEngine").child("Status")) {
        addInfo(status, "Status", engine.allText());
        if (engine.allText() == "Sleeping") status.state = PRINTERSTATE_SLEEPING;
    }
    readCartridges(printer.child("Cartridges"), status);
    readPrintheads(printer.child("Printheads"), status);
    // Runs after the check for sleep, so paper that is being loaded replaces
    // PRINTERSTATE_SLEEPING.
    readPaper(printer.child("Paper_Loaded_Info"), status);
    return true;
}

}  // namespace hpraster
