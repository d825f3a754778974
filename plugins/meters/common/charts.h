#pragma once
// What the charts of all instruments share, in printing and in reading. Lengths are millimetres.

#include "kxlib/draw/chart.h"
#include "kxlib/system/units.h"
#include "plugins/meters/common/instrument.h"

#include <algorithm>
#include <functional>

namespace meters {

inline constexpr double hairline = MillimetresToInches(0.18);

// How the patches of a chart fall into rows.
struct ROWS {
    unsigned patches;
    unsigned per_row;  // may be more than the patches

    unsigned count() const { return (patches + per_row - 1) / per_row; }
    unsigned first(unsigned row) const { return row * per_row; }
    unsigned length(unsigned row) const { return std::min(per_row, patches - first(row)); }
};

// These two keep at least two patches in every row. They answer nothing after saying why.
std::optional<ROWS> rowsToPaint(std::size_t patches, unsigned wanted_per_row, unsigned maximum);
std::optional<ROWS> rowsToRead(const CHARTREQUEST& chart, unsigned maximum, const MESSAGES& messages);

inline bool isLight(const KXCOMBOCOLOUR& colour) { return colour.L > 60; }
// The colour difference between a patch and the next of its row, or the paper after the last.
double differenceToNext(const std::vector<KXCOMBOCOLOUR>& colours, const ROWS& rows, unsigned patch);

void numberColumns(CHARTFRAME& frame, const ROWS& rows, double x, double y, double pitch);
void drawCropMarks(CHARTFRAME& frame, double margin_x, double margin_y);

struct EDGES {
    double left, top, right, bottom;
};
EDGES extentsOf(CHARTFRAME& frame);
// This frames all that is drawn, moves the frame's corner to the origin and puts the footer below.
void frameWithFooter(CHARTFRAME& frame, const EDGES& margins);

// One attempt to scan a row.
struct STRIP {
    enum { SCANNED, AGAIN, CANCELLED, FAILED } outcome;  // The scan has sent the message for AGAIN and FAILED.
    std::vector<SPECTROMEASUREMENT> patches;             // the whole row, from left to right
};
STRIP stripOfWrongLength(const MESSAGES& messages, unsigned expected, int got);
void promptForStrip(const MESSAGES& messages, unsigned row);

// This has every row scanned that holds a patch after the skipped ones, until it succeeds, and reports the patches.
int readStrips(const READ& read, const ROWS& rows, unsigned skip, const std::function<STRIP(unsigned row)>& scan);

}  // namespace meters
