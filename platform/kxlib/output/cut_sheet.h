#pragma once
// Where a page lies on a cut sheet. A driver's page is what lies between the sheet's margins.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"

struct PAGECUT {  // pixels that a page loses at either end
    unsigned before = 0, after = 0;
};

// One direction of a sheet, in inches. A margin below 0 is an overhang.
struct SHEETEXTENT {
    double length = 0;  // 0: nothing limits the page
    double before = 0, after = 0;

    unsigned room(double resolution) const;  // pixels that fit between the margins

    // A page that was laid out between the margins stays whole. One that reaches into them loses what lies there, in
    // proportion to both, but never more than that.
    PAGECUT cut(unsigned pixels, double resolution) const;
};

struct CUTSHEET {
    SHEETEXTENT across, down;
};

// That of the job's page, as the driver has reported it with the job's media set-up; without lengths on a roll.
CUTSHEET cutSheetOf(const KXJOB& job);
