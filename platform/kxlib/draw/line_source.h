#pragma once
// Where the lines of a display item come from, one step after the other: the reader, what is left of its page after
// cropping, turned, scaled. Lines are asked for in order; each step allocates in its making only.

#include "kxlib/raster/scanlinebuf.h"

#include <cstdint>
#include <functional>
#include <memory>

class LINESOURCE {
public:
    virtual ~LINESOURCE() = default;
    virtual int read(SCANLINEBUF& to, unsigned line) = 0;  // one line in `format`
    SCANLINEBUF format;                                    // without pixels
    unsigned height = 0;
};
using LINESOURCEPTR = std::unique_ptr<LINESOURCE>;

// Copies columns from `first` on to `x`, as many as both lines have. Dots of screened pages move by whole bytes.
void copyColumns(const SCANLINEBUF& from, unsigned first, SCANLINEBUF& to, unsigned x);

LINESOURCEPTR readLines(const SCANLINEBUF& format, unsigned height, std::function<int(SCANLINEBUF&, unsigned)> read);

// Whether a crop leaves anything of the page's `side`; if not, the log says so.
bool leavesSomething(unsigned first, unsigned last, unsigned size, const char* side);

// Pixels that go at each side. Null after logging: nothing would be left.
LINESOURCEPTR cropLines(LINESOURCEPTR from, unsigned left, unsigned top, unsigned right, unsigned bottom);

// The same lines, of which the page keeps `width` columns and `lines` lines from `left` and `top` on. Once the last of
// those has been read, `loses_ink` tells whether anything of the others isn't blank. What is as pale as a scanner's lid
// is blank; if `shade_counts`, only what is nearly white.
LINESOURCEPTR watchEdges(LINESOURCEPTR from, unsigned left, unsigned top, unsigned width, unsigned lines,
                         bool& loses_ink, bool shade_counts = false);

// Clockwise by 90, 180 or 270 degrees, or by any other angle on a larger page of empty pixels. Keeps the whole page in
// a file without a name. Null after logging: there is no room for it, or dots of a screened page would be turned.
LINESOURCEPTR turnLines(LINESOURCEPTR from, double degrees);

// Null after logging: screened pages can't be scaled, and no page is larger than a page file can be.
LINESOURCEPTR scaleLines(LINESOURCEPTR from, unsigned width, unsigned height);
bool isPageSize(std::int64_t width, std::int64_t height);  // in pixels; false after logging: it is too large
