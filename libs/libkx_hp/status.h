#pragma once

#include "kxlib/plugins/printer_status.h"

#include <string>
#include <string_view>

namespace hpraster {

// Renews the status from the document that the printer's web server gives. Inks that the printer named before and no
// longer does stay in the list. The answer is false when the text is no status document.
bool readStatusDocument(std::string_view document, const std::string& address, PRINTERSTATUS& status);

}  // namespace hpraster
