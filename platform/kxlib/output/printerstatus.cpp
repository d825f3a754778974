/*
 * Fills and edits the message lines and the ink and tank states of a printer status. Everything
 * that adds a line ends in one helper, which pushes it onto the infos, warnings or errors; the
 * functions that take a bare code first look up its text in a table that the caller supplies. A
 * reset has to come before a new reading is filled in, because the other functions only append
 * lines or overwrite single states. No lock is taken here, so threads that share a status must
 * arrange that themselves.
 */
#include "kxlib/output/printerstatus.h"

#include "kxlib/system/plain_text.h"

#include <algorithm>
#include <cstdio>

namespace {

int append(std::vector<PRINTERSTATUSLINE>& lines, unsigned code, PRINTERLINECATEGORY category, std::string_view text)
{
    lines.push_back({code, category, std::string(text)});
    return 0;
}

// Searches from the front, so the table needs no order and the earlier of two rows with one code
// wins. An unknown code adds nothing and answers 1, which the function below takes as its cue to
// write the number.
int appendFromTable(std::vector<PRINTERSTATUSLINE>& lines, unsigned code, std::span<const STATUSCODEENTRY> table)
{
    const auto row = std::ranges::find(table, code, &STATUSCODEENTRY::code);
    return row == table.end() ? 1 : append(lines, code, LINE_GENERAL, row->text);
}

// The answer 1 means that the table lacks the code, not that nothing was added: a line with the
// number is there all the same.
int appendFromTableOrNumber(std::vector<PRINTERSTATUSLINE>& lines, unsigned code,
                            std::span<const STATUSCODEENTRY> table, int hex_digits)
{
    if (appendFromTable(lines, code, table) == 0) return 0;
    char text[40];
    // The width comes from hex_digits and is filled with zeros: code 26 gives "Code 001A" with 4
    // digits and "Code 26" with 0. A longer number is not cut.
    if (hex_digits > 0) std::snprintf(text, sizeof text, "Code %0*X", hex_digits, code);
    else std::snprintf(text, sizeof text, "Code %u", code);
    append(lines, code, LINE_GENERAL, text);
    return 1;
}

// The colour has to match even when the name is empty, so an empty name stands for all inks of
// that colour, not for all inks.
bool isNamed(const PRINTERINKINFO& ink, std::string_view name, BANDTYPE colour)
{
    return ink.colour == colour && (name.empty() || ink.name == name);
}

}  // namespace

void resetPrinterstatus(PRINTERSTATUS& status)
{
    status.infos.clear();
    status.warnings.clear();
    status.errors.clear();
    for (PRINTERINKINFO& ink : status.inks) ink.state = INK_OK;
    for (PRINTERINKINFO& tank : status.tanks) tank.state = INK_OK;
}

int appendInfoPrinterstatus(PRINTERSTATUS& status, unsigned code, PRINTERLINECATEGORY category, std::string_view text)
{
    return append(status.infos, code, category, text);
}
int appendWarningPrinterstatus(PRINTERSTATUS& status, unsigned code, PRINTERLINECATEGORY category,
                               std::string_view text)
{
    return append(status.warnings, code, category, text);
}
int appendErrorPrinterstatus(PRINTERSTATUS& status, unsigned code, PRINTERLINECATEGORY category, std::string_view text)
{
    return append(status.errors, code, category, text);
}

int processErrorcodePrinterstatus(PRINTERSTATUS& status, unsigned code, std::span<const STATUSCODEENTRY> table,
                                  int hex_digits)
{
    return appendFromTableOrNumber(status.errors, code, table, hex_digits);
}
int processWarningcodePrinterstatus(PRINTERSTATUS& status, unsigned code, std::span<const STATUSCODEENTRY> table,
                                    int hex_digits)
{
    return appendFromTableOrNumber(status.warnings, code, table, hex_digits);
}
int processInfocodePrinterstatus(PRINTERSTATUS& status, unsigned code, std::span<const STATUSCODEENTRY> table)
{
    return appendFromTable(status.infos, code, table);
}

void removeControlCharacters(PRINTERSTATUS& status)
{
    status.jobname = KXPlainText(status.jobname);
    // The lists are taken by pointer, since a braced list of the vectors themselves would hold
    // copies and the cleaned texts would be lost.
    for (auto* const lines : {&status.infos, &status.warnings, &status.errors})
        for (PRINTERSTATUSLINE& line : *lines) line.text = KXPlainText(line.text);
    for (auto* const parts : {&status.inks, &status.tanks})
        for (PRINTERINKINFO& part : *parts) {
            part.name = KXPlainText(part.name);
            part.short_name = KXPlainText(part.short_name);
        }
    for (PRINTERHEATERINFO& heater : status.heaters) {
        heater.name = KXPlainText(heater.name);
        heater.short_name = KXPlainText(heater.short_name);
    }
}

void updateInkStatePrinterstatus(PRINTERSTATUS& status, std::string_view name, BANDTYPE colour, PRINTERINKSTATE state)
{
    // Does not stop at the first match, so entries that share name and colour all change.
    for (PRINTERINKINFO& ink : status.inks)
        if (isNamed(ink, name, colour)) ink.state = state;
}

void updateTankStatePrinterstatus(PRINTERSTATUS& status, unsigned index, PRINTERINKSTATE state)
{
    // Counts from 0: with two tanks, index 2 is ignored.
    if (index < status.tanks.size()) status.tanks[index].state = state;
}

bool hasInkPrinterstatus(const PRINTERSTATUS& status, std::string_view name, BANDTYPE colour)
{
    // Matches as updateInkStatePrinterstatus does, so true means that an update with the same
    // arguments would reach at least one ink.
    return std::ranges::any_of(status.inks, [&](const PRINTERINKINFO& ink) { return isNamed(ink, name, colour); });
}
