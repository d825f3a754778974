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

// Appends the text of the first row with that code; 1, and no line, when there is none.
int processErrorcodePrinterstatus(PRINTERSTATUS&, unsigned code, std::span<const STATUSCODEENTRY>);
int processWarningcodePrinterstatus(PRINTERSTATUS&, unsigned code, std::span<const STATUSCODEENTRY>);
int processInfocodePrinterstatus(PRINTERSTATUS&, unsigned code, std::span<const STATUSCODEENTRY>);

// An empty name fits every entry; a missing entry is no error.
void updateInkStatePrinterstatus(PRINTERSTATUS&, std::string_view name, BANDTYPE, PRINTERINKSTATE);
void updateTankStatePrinterstatus(PRINTERSTATUS&, unsigned index, PRINTERINKSTATE);
bool hasInkPrinterstatus(const PRINTERSTATUS&, std::string_view name, BANDTYPE);
