#pragma once
// Printers that computers on the local network find by themselves (DNS-SD): each announces its raw TCP port and the IPP
// service.

#include "programs/ovserver/inputs/inputs.h"

#include <string>

// Returns at once: the input's task registers both services, which takes a second, and withdraws them when it ends.
int ZeroconfPrinterAdd(const std::shared_ptr<KXINPUT>& input);

// "Proof A3 @ atelier", at most 63 bytes. From the second try on, when that is taken, it ends in " (2)" and so on.
std::string zeroconfInstanceName(const std::string& input_name, int attempt = 1);
