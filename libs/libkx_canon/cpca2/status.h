#pragma once
// Turns what a CPCA2 printer reports into the server's status record.

#include "kxlib/plugins/printer_status.h"
#include "libs/libkx_canon/cpca2/connection.h"

namespace canon {

// Sets the state and adds the lines of the connection's last printer status. Errors about an ink also mark its entry.
void canonProcessStatusCodeReply(PRINTERSTATUS& status, const CPCA2INFO& connection);

// These read the element data of a reply, and give 0 or -1. The list of inks or of tanks grows with the
// replies and never shrinks.
int canonProcessInkCartridgeInfoReply(PRINTERSTATUS& status, BYTES data);
int canonProcessInkCartridgeCapacityReply(PRINTERSTATUS& status, BYTES data);
int canonProcessMaintenanceTankInfoReply(PRINTERSTATUS& status, BYTES data);

const char* canonMediaNameFromCode(unsigned code);

}  // namespace canon
