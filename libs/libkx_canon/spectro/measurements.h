#pragma once
// What the built-in spectrophotometer has measured.

#include "kxlib/colour/colours.h"
#include "libs/libkx_canon/cpca2/connection.h"

namespace canon {

// Fetches the data from the printer's measurement port into the connection's buffer. 0, or below 0.
int canonGetMeasurementData(CPCA2INFO& connection);

// The L*a*b* colours in the order of the chart, named by their index; none, with a message, if the data is unsound.
std::vector<KXCOMBOCOLOUR> canonMeasurementDataToKXCOMBOCOLOUR(BYTES data);

// Shows the data on standard output, for diagnosis. 0 or -1.
int canonDumpMeasurementData(BYTES data);

}  // namespace canon
