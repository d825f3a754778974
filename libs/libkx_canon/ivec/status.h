#pragma once
// Turns an IVEC printer's replies into the server's status record. Each function takes a reply's ivec:param_set, which
// may be the missing element; those that add to the record tell whether they found anything.

#include "kxlib/plugins/printer_status.h"
#include "kxlib/xml/xml.h"

#include <map>

namespace canon {

// The names of the rolls and trays by their ids.
using INPUTBINS = std::map<std::string, std::string>;
INPUTBINS readInputBins(const XMLELEMENT& printer_info);

// Inks, maintenance cartridges, the state, support codes and the paper that is left. The capacity is in millilitres.
bool processPrinterStatus(PRINTERSTATUS& status, const XMLELEMENT& reply, double default_ink_capacity,
                          const INPUTBINS& bins);
bool processDeviceInfo(PRINTERSTATUS& status, const XMLELEMENT& reply, const std::string& address);
bool processInkCounters(PRINTERSTATUS& status, const XMLELEMENT& reply);

}  // namespace canon
