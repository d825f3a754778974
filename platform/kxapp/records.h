#pragma once
// Functions over the records of the core library.

#include "kxlib/draw/calcheck.h"

#include <vector>

namespace CALCHECKCHART_CC {
// The result is the chart's patches in order, each with its measurement, or empty if the results don't match the chart.
// A patch that is given in L*a*b* keeps that value; one of device values gets the measured L*a*b*.
std::vector<KXCOMBOCOLOUR> toCombos(const CALCHECKCHART&, const CALCHECKRESULTS&);
}  // namespace CALCHECKCHART_CC
