#pragma once
// Where a page lies on a cut sheet, and whether it is turned to lie there. A driver's page is what lies between the
// sheet's margins.

#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"

constexpr double usual_bleed = 2 * 5 / 25.4;  // inches, of both edges: nobody misses it where it is cut off

// One direction of a sheet, in inches. A margin below 0 is an overhang.
struct SHEETEXTENT {
    double length = 0;  // 0: nothing limits the page
    double before = 0, after = 0;
    bool turned_behind = false;  // the other side is printed too, and has these margins the other way round
    bool centred = false;        // the page, so that its other side lies behind it whichever edge is bound

    unsigned room(double resolution) const;  // pixels that fit between the margins

    // Where a page begins, in pixels from the first margin. Unless it is centred, one that fits between the margins
    // begins there, one that is as large as the sheet begins at the sheet's edge, and one of a size between these
    // begins between them.
    int startOf(unsigned pixels, double resolution) const;

    double lost(int start, unsigned pixels, double resolution) const;  // of what begins there, beyond both edges
    // What begins there loses more than what lies in the margins, or than the bleed of a page without margins.
    bool cutsOff(int start, unsigned pixels, double resolution) const;
    // The page ends with the sheet, where the printer prints beyond the edge.
    bool lacksBleed(unsigned pixels, double resolution) const;

    // Where a picture begins that would begin at `start`: it is moved out of a margin. One that reaches beyond the
    // sheet stays where it is, and so does one that doesn't fit between the margins, such as a frame round the page.
    int startBetweenMargins(int start, unsigned pixels, double resolution) const;
};

struct CUTSHEET {
    SHEETEXTENT across, down;
    bool shared = false;    // by several pages
    double roll_width = 0;  // inches, where there is no sheet. 0: unknown

    bool isKnown() const { return across.length > 0 && down.length > 0; }
    // On a roll: more of the page is lost than where it is to reach the edges.
    bool isTooWideForRoll(double width) const;
    // On a roll: a page that ends in its margins or a little beyond is cropped from both sides, as on a sheet. No other
    // one is cropped or moved there.
    void endWithRoll(double start, double width);
    // The page lies across the sheet, so it is turned by a quarter. On a shared sheet it isn't, if it fits as it is. On
    // a roll it is turned only where it is too wide and then isn't any more.
    bool turns(double width, double height) const;
};

// The page is wider than high, and not just because its size was rounded.
bool isLying(double width, double height);

// That of the job's page, as the driver has reported it with the job's media set-up; without lengths on a roll, whose
// width the media set-up may name.
CUTSHEET cutSheetOf(const KXJOB& job);
