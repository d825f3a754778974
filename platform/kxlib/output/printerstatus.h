#pragma once

#include "kxlib/plugins/printer_status.h"

#include <span>
#include <string_view>

// Clears the lines and sets every ink and tank to INK_OK (else "low" would outlive a new cartridge); keeps the lists,
// names and levels.
void resetPrinterstatus(PRINTERSTATUS&);

// 0; the text is never a format.
int appendInfoPrinterstatus(PRINTERSTATUS&, unsigned code, PRINTERLINECATEGORY, std::string_view text);
int appendWarningPrinterstatus(PRINTERSTATUS&, unsigned code, PRINTERLINECATEGORY, std::string_view text);
int appendErrorPrinterstatus(PRINTERSTATUS&, unsigned code, PRINTERLINECATEGORY, std::string_view text);

// Appends the text of the first row with that code. When there is none, the answer is 1, and errors and warnings are
// shown as their number, with so many hexadecimal digits as the printer's manual has; 0: decimal.
int processErrorcodePrinterstatus(PRINTERSTATUS&, unsigned code, std::span<const STATUSCODEENTRY>, int hex_digits = 0);
int processWarningcodePrinterstatus(PRINTERSTATUS&, unsigned code, std::span<const STATUSCODEENTRY>,
                                    int hex_digits = 0);
int processInfocodePrinterstatus(PRINTERSTATUS&, unsigned code, std::span<const STATUSCODEENTRY>);

// Puts blanks in their place, in every text of the status.
void removeControlCharacters(PRINTERSTATUS&);

// An empty name fits every entry; a missing entry is no error.
void updateInkStatePrinterstatus(PRINTERSTATUS&, std::string_view name, BANDTYPE, PRINTERINKSTATE);
void updateTankStatePrinterstatus(PRINTERSTATUS&, unsigned index, PRINTERINKSTATE);
bool hasInkPrinterstatus(const PRINTERSTATUS&, std::string_view name, BANDTYPE);
