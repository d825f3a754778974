/*
 * Turns the printer's XML documents about its inks, its configuration and its activity into one
 * PRINTERSTATUS. Each of the three read functions checks the name of the root element first and
 * returns false, with the status untouched, if the document is of another kind. The printer's
 * words are looked up in constant tables, which give the state to store and, for inks, the text of
 * a message and whether it is a warning or an error.
 */
#include "libs/libkx_hplfp/status.h"

#include "kxlib/output/printerstatus.h"
#include "libs/hp_common/print_mode.h"

#include <algorithm>

namespace hplfp {
namespace {

// How a word for an ink's condition is shown and judged. The state and is_accepted are
// independent: "Non HP ink" and "Need replace" are both INK_REPLACE, but only the second is an
// error.
struct INKSTATUS {
    const char* key;
    PRINTERINKSTATE state;
    const char* word;          // follows the ink's name in a line
    bool is_accepted = false;  // the printer goes on with it, so it is no error, which would keep jobs away
};
struct ACTIVITY {
    const char* key;
    PRINTERSTATE state;
};

// clang-format off
constexpr INKNAME hplfpsdklib_inknames[] = {
    // key, colour, name; the last row stands for all other keys
    {"red",               BAND_RED,           "Red"},
    {"green",             BAND_RGB_GREEN,     "Green"},
    {"blue",              BAND_BLUE,          "Blue"},
    {"cyan",              BAND_CYAN,          "Cyan"},
    {"light-cyan",        BAND_LIGHT_CYAN,    "Light Cyan"},
    {"magenta",           BAND_MAGENTA,       "Magenta"},
    {"light-magenta",     BAND_LIGHT_MAGENTA, "Light Magenta"},
    {"yellow",            BAND_YELLOW,        "Yellow"},
    {"black",             BAND_BLACK,         "Black"},
    {"photo-black",       BAND_BLACK,         "Photo Black"},
    {"matte-black",       BAND_BLACK,         "Matte Black"},
    {"white",             BAND_WHITE,         "White"},
    {"fixer",             BAND_CLEAR,         "fixer"},
    {"gray",              BAND_GREY,          "Gray"},
    {"light-gray",        BAND_LIGHT_GREY,    "Light Gray"},
    {"dark-gray",         BAND_GREY,          "Dark Gray"},
    {"orange",            BAND_ORANGE,        "Orange"},
    {"violet",            BAND_VIOLET,        "Violet"},
    {"pre-treatment",     BAND_CLEAR,         "pre-treatment"},
    {"post-treatment",    BAND_CLEAR,         "post-treatment"},
    {"digital-blue-1",    BAND_BLUE,          "digital-blue-1"},
    {"digital-blue-2",    BAND_BLUE,          "digital-blue-2"},
    {"scratch-agent",     BAND_CLEAR,         "scratch-agent"},
    {"light-orange",      BAND_ORANGE,        "light-orange"},
    {"light-red",         BAND_RED,           "light-red"},
    {"light-green",       BAND_RGB_GREEN,     "light-green"},
    {"light-blue",        BAND_BLUE,          "light-blue"},
    {"light-violet",      BAND_VIOLET,        "light-violet"},
    {"transparent-color", BAND_CLEAR,         "transparent-color"},
    {"chromatic-red",     BAND_RED,           "Chromatic Red"},
    {"chromatic-blue",    BAND_BLUE,          "Chromatic Blue"},
    {"chromatic-green",   BAND_RGB_GREEN,     "Chromatic Green"},
    {"undefined",         BAND_UNKNOWN,       "Unknown"},
    {"none",              BAND_UNKNOWN,       "none"},
    {"unknown",           BAND_UNKNOWN,       "Unknown"},
};
constexpr INKSTATUS hplfpsdklib_inkstatus[] = {
    // key, state, word, is accepted
    {"Ok",             INK_OK,      "Ok"},
    {"Low level",      INK_LOW,     "Ink Low",      true},
    {"Very low level", INK_LOW,     "Ink Very Low", true},
    {"Empty",          INK_EMPTY,   "Empty"},
    {"Warning",        INK_LOW,     "Warning",      true},
    {"Error",          INK_EMPTY,   "Error"},
    {"Not present",    INK_UNKNOWN, "Not present"},
    {"Non HP ink",     INK_REPLACE, "Non HP ink",   true},
    {"Altered",        INK_LOW,     "Altered",      true},
    {"Safe stop CISS", INK_UNKNOWN, "Safe stop CISS"},
    {"Reseat",         INK_UNKNOWN, "Reseat"},
    {"Need replace",   INK_REPLACE, "Need replace"},
    {"Expired",        INK_REPLACE, "Expired",      true},
    {"Out of agent",   INK_EMPTY,   "Out of agent"},
    {"Unknown",        INK_UNKNOWN, "Unknown"},
};
constexpr ACTIVITY hplfpsdklib_printerstatus[] = {
    // key, state
    {"No activity",           PRINTERSTATE_READY},
    {"Processing",            PRINTERSTATE_PROCESSING},
    {"Printing",              PRINTERSTATE_PRINTING},
    {"Scanning",              PRINTERSTATE_SCANNING},
    {"Replacing consumables", PRINTERSTATE_LOADING},
    {"Maintenance",           PRINTERSTATE_STOPPED},
    {"Reshipping",            PRINTERSTATE_STOPPED},
    {"Device optimizing",     PRINTERSTATE_PROCESSING},
    {"Upgrade",               PRINTERSTATE_STOPPED},
    {"Installing accesory",   PRINTERSTATE_STOPPED},
    {"Unknown",               PRINTERSTATE_UNKNOWN},
};
// clang-format on

template <class Row, std::size_t Count> const Row* rowOf(const Row (&table)[Count], std::string_view key)
{
    // Compares characters, not addresses, because the key is a string_view. The match is exact, so
    // case and spaces in the tables matter.
    const Row* const row = std::ranges::find(table, key, &Row::key);
    return row == std::end(table) ? nullptr : row;
}

// In millilitres.
double capacityOf(const XMLELEMENT& capacity)
{
    // Used when the printer gives no capacity or gives it in units that aren't known here.
    constexpr double usual = 60;
    const std::string& units = capacity.attribute("units");
    if (!capacity) return usual;
    // A picolitre is a billionth of a millilitre, so 130000000000 pl become 130. Cubic centimetres
    // equal millilitres and need no conversion, and a number without units is taken as such.
    if (units == "pl") return hp::number(capacity.text) * 1e-9;
    return units.empty() || units == "cc" ? hp::number(capacity.text) : usual;
}

// Fills one ink from its slot and adds a line to the status if the ink needs attention. The name
// is set first because that line begins with it.
void readSlotGroup(const XMLELEMENT& group, PRINTERINKINFO& ink, PRINTERSTATUS& status)
{
    const XMLELEMENT& overview = group.child("Overview");
    const INKNAME& known = inkNamed(group.child("Color").text);
    ink.name = known.name;
    ink.colour = known.colour;
    ink.capacity = capacityOf(overview.child("Capacity"));
    ink.level = hp::number(overview.child("LevelPercentage").text);

    const INKSTATUS* const said = rowOf(hplfpsdklib_inkstatus, overview.child("Status").text);
    // A word that isn't in the table changes neither the state nor the messages.
    if (!said) return;
    ink.state = said->state;
    if (ink.state == INK_OK) return;
    // For cyan, "Low level" adds the warning "Cyan Ink Low", while "Empty" adds the error "Cyan
    // Empty".
    const auto append = said->is_accepted ? appendWarningPrinterstatus : appendErrorPrinterstatus;
    append(status, 0, LINE_INK, ink.name + ' ' + said->word);
}

}  // namespace

// Always finds a row, so callers need no check. The reference is to a constant table and stays
// valid.
const INKNAME& inkNamed(std::string_view key)
{
    const INKNAME* const ink = rowOf(hplfpsdklib_inknames, key);
    return ink ? *ink : *std::rbegin(hplfpsdklib_inknames);
}

// True only if at least one slot was read, so a document of the right kind without usable slots
// also gives false.
bool readInkSystem(const XMLELEMENT& document, PRINTERSTATUS& status)
{
    if (document.name != "InkSystem") return false;
    std::size_t count = 0;
    for (const XMLELEMENT& group : document.all("SlotGroup")) {
        // A slot counts only if it names its colour and reports a status. Others are skipped
        // without leaving a gap in the list of inks.
        if (group.child("Color").text.empty() || !group.child("Overview").child("Status")) continue;
        // Inks from an earlier reading are overwritten in the document's order, and the list grows
        // only when it is too short. It grows before the reference to the ink is taken, which
        // growing could make invalid.
        if (count == status.inks.size()) status.inks.emplace_back();
        readSlotGroup(group, status.inks[count++], status);
    }
    return count > 0;
}

bool readConfiguration(const XMLELEMENT& document, const std::string& address, PRINTERSTATUS& status)
{
    if (document.name != "Current_Printer_Configuration") return false;
    status.model = document.child("Product_Name").text;
    const auto tell = [&](const char* caption, const char* name) {
        // An element that the document lacks adds no line, rather than a caption with nothing
        // after it.
        if (const XMLELEMENT& element = document.child(name))
            appendInfoPrinterstatus(status, 0, LINE_GENERAL, caption + element.text);
    };
    tell("Model : ", "Product_Name");
    tell("SN : ", "Serial_Number");
    // Comes from the caller and not from the document, so this line is always added. The order of
    // these calls is that of the lines.
    appendInfoPrinterstatus(status, 0, LINE_GENERAL, "Address : " + address);
    tell("Firmware Version : ", "FW_Version");
    tell("Firmware Date : ", "FW_Date");
    tell("Product No : ", "Product_Number");
    return true;
}

// Takes the first activity that isn't idle: "No activity" followed by "Printing" gives
// PRINTERSTATE_PRINTING, and a "Scanning" after that isn't looked at.
bool readActivity(const XMLELEMENT& document, PRINTERSTATUS& status)
{
    if (document.name != "PrinterStatus") return false;
    // Stays if no activity has a name, but the result is false then, so the caller can tell this
    // from a printer that says it is idle.
    status.state = PRINTERSTATE_READY;
    bool named = false;
    for (const XMLELEMENT& activity : document.child("ActivityList").all("Activity")) {
        const std::string& name = activity.attribute("name");
        if (name.empty()) continue;
        named = true;
        const ACTIVITY* const known = rowOf(hplfpsdklib_printerstatus, name);
        // A name that isn't in the table also ends the search, as the unknown state differs from
        // ready.
        status.state = known ? known->state : PRINTERSTATE_UNKNOWN;
        if (status.state != PRINTERSTATE_READY) break;
    }
    return named;
}

}  // namespace hplfp
