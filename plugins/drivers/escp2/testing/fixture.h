/*
 * Prints pages with changed driver options and reduces the result to short texts that a test can
 * compare with a literal. Changes are applied by option id to a USERGUI, which ends up in a
 * PAGESETUP; the printed bytes, once read into an ESCP2STREAM, are searched for a command or
 * listed by name. A separate path prints to a device that refuses every write, where the driver's
 * own return codes are the result.
 */
#pragma once
// What the tests of the direct Epson drivers share.

#include "plugins/drivers/common/testing/driver_fixture.h"
#include "plugins/drivers/escp2/testing/stream_reader.h"

#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"

#include <numeric>

inline std::string hex(std::string_view bytes)
{
    std::string text;
    char two[4];
    // The cast stops a negative char from being widened with its sign: 0xcf gives "cf", not
    // "ffffffcf".
    for (const char byte : bytes) std::snprintf(two, sizeof two, "%02x ", std::uint8_t(byte)), text += two;
    return text.substr(0, text.empty() ? 0 : text.size() - 1);
}

// Parameters of a command that begin with a prefix ("00 01" finds the setting 1 of "SN"); "-" when there is none.
inline std::string parametersOf(const ESCP2STREAM& stream, const std::string& name, const std::string& prefix)
{
    // The first match wins, and an empty prefix takes the first command of that name.
    for (const ESCP2COMMAND& command : stream.commands)
        if (command.name == name && hex(command.parameters).starts_with(prefix)) return hex(command.parameters);
    return "-";
}

struct CHANGE {
    unsigned id;
    double value;
};
inline void apply(USERGUI& options, const std::vector<CHANGE>& changes)
{
    // The gadget's kind decides which field is set, and an int drops the fraction. An unknown id
    // is appended as a UG_FLOAT.
    for (const CHANGE& change : changes)
        if (USERGUIGADGET* const gadget = KXUserGuiFindGadget(change.id, &options))
            gadget->kind == UG_FLOAT ? void(gadget->float_value = change.value)
                                     : void(gadget->value = int(change.value));
        else options.gadgets.push_back({.kind = UG_FLOAT, .id = change.id, .float_value = change.value});
}

inline std::string names(const ESCP2STREAM& stream)
{
    std::string text;
    for (const ESCP2COMMAND& command : stream.commands) text += (command.name == "\f" ? "FF" : command.name) + " ";
    return text;
}

inline std::string lastError()
{
    const auto messages = GetErrorMessagesWithBacklog(60);
    return messages.empty() ? "" : messages.back().text;
}

inline PAGESETUP changedPagesetup(const DRIVER& driver, const std::vector<CHANGE>& changes,
                                  SERVER_COLOURSPACE colourspace = CS_CMYK)
{
    return pagesetupWith(
        driver, [&](USERGUI& options) { apply(options, changes); }, colourspace);
}

// The disk is full from the first line on. The result tells whether the driver took the page for printed.
inline bool printsOnFullDisk(const DRIVER& driver, const PAGESETUP& pagesetup, unsigned width, unsigned height)
{
    const auto noise = [](std::vector<std::uint8_t>& line, unsigned y) {
        std::iota(line.begin(), line.end(), std::uint8_t(y));
    };
    // Stays true if Init fails, so a caller that expects false notices that nothing was tested.
    bool printed = true;
    printWith(driver, pagesetup, {}, width, height, [&](OutputDriverObject& object) {
        if (ENTRY(driver, OutputDriverInit)(object) != 0) return false;
        object.files.front() = KX_fopen("/dev/full", "wb");
        // Buffered bytes may fail only when they are flushed, so the result of Close counts too.
        printed = writeLines(driver, object, noise) && ENTRY(driver, OutputDriverClose)(object) == 0;
        return false;
    });
    return printed;
}
