#pragma once

#include "kxlib/plugins/printer_status.h"
#include "kxlib/xml/xml.h"

#include <string>

namespace hpraster {

// Renews the status from the document that the printer's web server gives. Inks that the printer named before and no
// longer does stay in the list. The answer is false when the element is no status document.
bool readStatusDocument(const XMLELEMENT& document, const std::string& address, PRINTERSTATUS& status);

}  // namespace hpraster
