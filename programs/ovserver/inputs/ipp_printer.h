#pragma once
// What an input says of itself as an IPP printer.

#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/inputs/ipp_message.h"

#include <string>

// The attributes that the request asks for. Without an input: those that all printers share.
void appendIPPPrinterGroup(IPPREPLY& reply, const IPPREQUEST& request, const KXINPUT* input);

// Makes the description that all printers share that of one input, for print queues; without an input it stays.
void fitPPDToInput(std::string& ppd, const KXINPUT* input);
