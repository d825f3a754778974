#pragma once
// What an input says of itself as an IPP printer.

#include "programs/ovserver/inputs/inputs.h"
#include "programs/ovserver/inputs/ipp_message.h"

// The attributes that the request asks for. Without an input: those that all printers share.
void appendIPPPrinterGroup(IPPREPLY& reply, const IPPREQUEST& request, const KXINPUT* input);
