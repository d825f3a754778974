#pragma once
// Printer shares for an SMB server: a drop folder that is shared as a printer. The server writes "lib/smb.conf", which
// also shares the ICC profile directories; running the SMB server is the administrator's.

#include "programs/ovserver/inputs/inputs.h"

int SMBAddPrinter(const std::shared_ptr<KXINPUT>& input);  // after the item's drop folder
void SMBRemovePrinter(KXINPUT& input);
int SMBUpdateConfFile();  // after those two; 0, or -1 after logging
