#pragma once
// A printer's status in words, for people.

#include "kxlib/plugins/printer_status.h"

#include <string>
#include <vector>

// "ready", "printing" and so on, "no answer since" and the local time, or "gives no status" for an empty status.
std::string printerStateText(const PRINTERSTATUS& status);

struct STATUSTEXT {
    const char* subject;  // "Error", "Ink" and so on; empty for mere information
    std::string text;
};
// Its job, messages, inks, tanks and heaters.
std::vector<STATUSTEXT> describePrinterStatus(const PRINTERSTATUS& status);
