// Translates a printer's replies into the server's status record: its state, its messages, its
// inks and its maintenance tanks. Inks are found by colour and name in the list that the cartridge
// reply builds, so that reply has to be processed before capacities and before status codes that
// name an ink. Processing it after the status codes would also overwrite the ink states they set.
// Replies are checked against their length as they are read; a short one gives -1, and entries
// read before the cut keep their new values.
#define KX_LOG_SOURCE "cpca2"
#include "libs/libkx_canon/cpca2/status.h"

#include "kxlib/log/log.h"
#include "kxlib/output/printerstatus.h"
#include "libs/libkx_canon/cpca2/status_codes.h"

#include <algorithm>

namespace canon {

namespace {

// A known cartridge. The default values describe one whose code isn't in the table, so a lookup
// always has a usable result.
struct CARTRIDGE {
    unsigned code = 0;
    const char* short_name = "";
    const char* name = "Unknown";
    BANDTYPE colour = BAND_UNKNOWN;
    // Shared by an ink and its photo variant: Cyan and Photo Cyan both have 3, and the photo flag
    // tells them apart. No row uses 0.
    unsigned ink_number = 0;  // by which status codes name it
    bool photo = false;
};
// clang-format off
constexpr CARTRIDGE cartridges[] = {
    // code  short  name             colour              ink number  photo
    { 1,     "BK",  "Photo Black",   BAND_BLACK,         4},
    { 2,     "R",   "Red",           BAND_RED,           7},
    { 3,     "G",   "Green",         BAND_RGB_GREEN,     8},
    { 4,     "B",   "Blue",          BAND_BLUE,          9},
    { 7,     "C",   "Cyan",          BAND_CYAN,          3},
    { 8,     "M",   "Magenta",       BAND_MAGENTA,       2},
    { 9,     "Y",   "Yellow",        BAND_YELLOW,        1},
    {12,     "PC",  "Photo Cyan",    BAND_LIGHT_CYAN,    3,          true},
    {13,     "PM",  "Photo Magenta", BAND_LIGHT_MAGENTA, 2,          true},
    {15,     "GY",  "Gray",          BAND_GREY,          5},
    {16,     "PGY", "Photo Gray",    BAND_LIGHT_GREY,    5,          true},
    {21,     "MBK", "Matte Black",   BAND_BLACK,         6},
};

// The errors that name an ink in their low byte.
constexpr struct INKERROR {
    // Compared with the status code after its low byte, which names the ink, has been cleared.
    unsigned code;
    const char *before_name, *after_name;
    PRINTERINKSTATE state;  // INK_OK: the ink's entry stays as it is
} ink_errors[] = {
    // code      before the name         after it                            state
    {0x03810100, "",                     " cartridge is empty",              INK_EMPTY},
    {0x03810200, "There is not enough ", " ink for the requested operation", INK_OK},
    {0x03830100, "",                     " cartridge removed",               INK_UNKNOWN},
    {0x03830200, "Wrong ",               " ink installed",                   INK_OK},
    {0x03830300, "",                     " ink EEPROM error",                INK_OK},
};

// Several of the printer's states fall together on the server's side, such as 4 and 7. A number
// without a row leaves the state unknown.
constexpr std::pair<unsigned, PRINTERSTATE> states[] = {
    // the printer's, the server's
    { 3, PRINTERSTATE_STARTING},
    { 4, PRINTERSTATE_PROCESSING},
    { 5, PRINTERSTATE_SLEEPING},
    { 6, PRINTERSTATE_READY},
    { 7, PRINTERSTATE_PROCESSING},
    { 8, PRINTERSTATE_WAITING},
    { 9, PRINTERSTATE_ERROR},
    {10, PRINTERSTATE_ERROR},
};
// clang-format on

constexpr int code_digits = 8;
// A level entry is a code, a level and a byte that isn't read; a capacity entry is a code and a
// 16-bit number. Both take three bytes.
constexpr std::size_t entry_size = 3;
constexpr std::uint8_t level_missing = 255;

CARTRIDGE cartridgeWithCode(unsigned code)
{
    const auto row = std::ranges::find(cartridges, code, &CARTRIDGE::code);
    return row == std::end(cartridges) ? CARTRIDGE{} : *row;
}

// The photo mark means nothing for an ink that has no photo variant.
CARTRIDGE cartridgeOfStatusCode(unsigned code)
{
    const bool photo = code & 0xF0;
    CARTRIDGE found;
    // The last matching row wins, so a photo variant must stand below its plain ink in the table.
    // Code 0x13 first finds Cyan and then Photo Cyan, 0x03 finds only Cyan, and 0x14 finds Photo
    // Black, whose row isn't marked as a variant.
    for (const CARTRIDGE& row : cartridges)
        if (row.ink_number == (code & 0x0F) && (photo || !row.photo)) found = row;
    return found;
}

PRINTERINKINFO* entryOf(PRINTERSTATUS& status, const CARTRIDGE& cartridge)
{
    for (PRINTERINKINFO& ink : status.inks)
        if (ink.colour == cartridge.colour && ink.name == cartridge.name) return &ink;
    return nullptr;
}

void canonProcessErrorReply(PRINTERSTATUS& status, unsigned code)
{
    // For 0x03810103 the search is for 0x03810100, and the low byte 03 names Cyan. If the printer
    // has listed that ink, the message is "Cyan cartridge is empty" and its entry becomes empty
    // with level 0.
    const auto error = std::ranges::find(ink_errors, code & ~0xFFu, &INKERROR::code);
    PRINTERINKINFO* const ink = entryOf(status, cartridgeOfStatusCode(code));
    // An error that names no ink, or an ink that isn't in the list, is reported through the
    // general table of errors instead.
    if (error == std::end(ink_errors) || !ink) {
        processErrorcodePrinterstatus(status, code, CANON_ERRORS, code_digits);
        return;
    }
    if (error->state != INK_OK) {
        ink->state = error->state;
        ink->level = 0;
    }
    appendErrorPrinterstatus(status, code, LINE_INK, error->before_name + ink->name + error->after_name);
}

void processStatusCode(PRINTERSTATUS& status, unsigned code)
{
    // The top byte is the severity: 0 is information, 1 and 2 are warnings, 3 and 4 are errors.
    // Anything else is reported as a warning without a table of texts.
    switch (code >> 24) {
    case 0: processInfocodePrinterstatus(status, code, CANON_INFOS); break;
    case 1:
    case 2: processWarningcodePrinterstatus(status, code, CANON_WARNINGS, code_digits); break;
    case 3:
    case 4: canonProcessErrorReply(status, code); break;
    default: processWarningcodePrinterstatus(status, code, {}, code_digits);
    }
}

// Reads a count and so many entries of a code and a level. `describe` names an entry by its code.
int readLevels(std::vector<PRINTERINKINFO>& list, BYTES data, void (*describe)(PRINTERINKINFO&, unsigned code))
{
    if (data.size() < 2) return -1;
    const std::size_t count = numberAt(data, 0, 2);
    data = data.subspan(2);
    // The list grows but never shrinks. A smaller count updates the first entries and leaves the
    // rest as they were, while growing resets every entry, so capacities have to be read again.
    if (count > list.size()) {
        // The list lasts as long as the monitor, so its length isn't taken from a reply that is cut off.
        if (data.size() < count * entry_size) return -1;
        list.assign(count, {});
    }
    for (PRINTERINKINFO& entry : std::span(list).first(count)) {
        if (data.size() < entry_size) return -1;
        describe(entry, data[0]);
        const std::uint8_t level = data[1];
        // 255 means that no level is known and is stored as 0, so the state is what distinguishes
        // it from an empty cartridge. A level of 80 is stored as it is, with INK_OK.
        entry.state = level == level_missing ? INK_UNKNOWN : level == 0 ? INK_EMPTY : INK_OK;
        entry.level = level == level_missing ? 0 : level;
        data = data.subspan(entry_size);
    }
    return 0;
}

}  // namespace

void canonProcessStatusCodeReply(PRINTERSTATUS& status, const CPCA2INFO& connection)
{
    // Set first so that a state from an earlier poll doesn't survive when the printer reports a
    // number missing from the table.
    status.state = PRINTERSTATE_UNKNOWN;
    for (const auto& [reported, state] : states)
        if (reported == connection.printerState) status.state = state;
    processStatusCode(status, connection.statusCode1);
    // The two codes may be equal, and processing both would then report the same condition twice.
    if (connection.statusCode2 != connection.statusCode1) processStatusCode(status, connection.statusCode2);
}

int canonProcessInkCartridgeInfoReply(PRINTERSTATUS& status, BYTES data)
{
    return readLevels(status.inks, data, [](PRINTERINKINFO& ink, unsigned code) {
        const CARTRIDGE cartridge = cartridgeWithCode(code);
        ink.name = cartridge.name;
        ink.short_name = cartridge.short_name;
        ink.colour = cartridge.colour;
    });
}

int canonProcessInkCartridgeCapacityReply(PRINTERSTATUS& status, BYTES data)
{
    // Without a list of inks there is nothing to attach a capacity to, so this counts as a
    // failure.
    if (data.empty() || status.inks.empty()) return -1;
    for (std::size_t index = 0; index < data[0]; ++index) {
        // Here the count is a single byte, unlike in the level replies. Entry 0 starts at byte 1
        // and entry 1 at byte 4, which needs at least 7 bytes of data.
        const std::size_t entry = 1 + index * entry_size;
        if (data.size() < entry + entry_size) return -1;
        // A cartridge that isn't in the list is passed over. The bytes 07 01 4A give Cyan a
        // capacity of 0x014A = 330.
        if (PRINTERINKINFO* ink = entryOf(status, cartridgeWithCode(data[entry])))
            ink->capacity = numberAt(data, entry + 1, 2);
    }
    return 0;
}

int canonProcessMaintenanceTankInfoReply(PRINTERSTATUS& status, BYTES data)
{
    // The code is ignored, so several tanks all get the same name and differ only by their
    // position in the list.
    return readLevels(status.tanks, data, [](PRINTERINKINFO& tank, unsigned) { tank.name = "Maintenance Tank"; });
}

}  // namespace canon
