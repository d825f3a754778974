#pragma once
// Printers that computers on the local network find by themselves (DNS-SD): each announces its raw TCP port and the IPP service.

#include "programs/ovserver/inputs/inputs.h"

#include <string>

int  ZeroconfPrinterAdd(const std::shared_ptr<KXINPUT>& input);
void ZeroconfPrinterRemove(KXINPUT& input);

std::string zeroconfInstanceName(const std::string& input_name);   // "Proof A3 @ atelier", at most 63 bytes
