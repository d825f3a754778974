#pragma once

#include "libs/libkx_canon/cpca2/monitor.h"

namespace garo {

// Rebuilds the record after a poll: it asks the printer for its inks, tanks, rolls, media, model and serial number.
// What the printer doesn't answer, or not whole, is left out. The result is the serial number's line, if there is one.
std::string processCanonStatusReply(canon::CPCA2INFO& connection, PRINTERSTATUS& status);

}  // namespace garo
