#pragma once
// Questions over jobs and charts. Sizes and resolutions are 0 for a job without a page.

#include "kxlib/draw/calcheck.h"
#include "kxlib/items/job.h"

#include <array>
#include <string>
#include <vector>

namespace KXJOB_CC {
const RIPJOBPAGE* outputpageOfType(const KXJOB&, RIPJOBPAGETYPE type);  // first one, or null; points into the job
double width(const KXJOB&, unsigned queue = 0);                         // inches
double height(const KXJOB&, unsigned queue = 0);
double wres(const KXJOB&);
double hres(const KXJOB&);  // dpi, horizontal and vertical
double totalPrintInkWeightInGrams(const KXJOB&);
std::string commentText(const KXJOB&);  // empty when none
}  // namespace KXJOB_CC
namespace CALCHECKCHART_CC {
std::array<bool, 6> hasPatchTypes(const CALCHECKCHART&);  // cyan, magenta, yellow, black, gray, paper
std::vector<KXCOMBOCOLOUR> toCombos(const CALCHECKCHART&, const CALCHECKRESULTS&);
}  // namespace CALCHECKCHART_CC
template <class Item> std::vector<PACKETREFERENCE> getReferences(const Item&);
