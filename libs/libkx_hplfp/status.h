#pragma once
// From the documents in which a printer tells of itself to its status record. Each reader takes the missing element
// too, and tells whether the document has said anything.

#include "kxlib/plugins/printer_status.h"
#include "kxlib/xml/xml.h"

namespace hplfp {

// Inks that an earlier document named stay when this one has fewer.
bool readInkSystem(const XMLELEMENT& document, PRINTERSTATUS& status);
bool readConfiguration(const XMLELEMENT& document, const std::string& address, PRINTERSTATUS& status);
bool readActivity(const XMLELEMENT& document, PRINTERSTATUS& status);

// Alerts about cartridges also set the state of their inks, so the ink system is read first.
bool readAlerts(const XMLELEMENT& document, PRINTERSTATUS& status);

struct INKNAME {
    const char* key;  // as the printer writes it
    BANDTYPE colour;
    const char* name;
};
const INKNAME& inkNamed(std::string_view key);  // a key that isn't known gives the ink "Unknown"

}  // namespace hplfp
