#pragma once

#include "kxlib/xml/xml.h"

#include <string>
#include <utility>

namespace hp {

// Which printer answers at an address. Another one may take the address over between two polls.
class IDENTITY {
public:
    // Takes the element "Current_Printer_Configuration". True: it is of another printer than the last one. The missing
    // element tells nothing.
    bool changes(const XMLELEMENT& configuration)
    {
        if (!configuration) return false;
        const std::string printer =
            configuration.child("Product_Name").text + '\n' + configuration.child("Serial_Number").text;
        const std::string before = std::exchange(printer_, printer);
        return !before.empty() && before != printer;
    }

private:
    std::string printer_;
};

}  // namespace hp
