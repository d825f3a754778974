#pragma once

#include "kxlib/items/setup.h"
#include "kxlib/raster/picture_memory.h"
#include "kxlib/raster/scanlinebuf.h"

#include <memory>
#include <vector>

// A picture in the colours and at the resolution of a page, painted over its lines.
class LOGOPICTURE {
public:
    // `cmyk_profile`: path of the page's, if its lines are CMYK. `turned`: clockwise by a quarter, after it was
    // mirrored. Null after logging.
    static std::unique_ptr<LOGOPICTURE> load(const LOGO&, const ICCFILE& rgb_profile, const std::string& cmyk_profile,
                                             const SCANLINEBUF& page, double x_resolution, double y_resolution,
                                             bool turned = false, bool mirrored = false,
                                             const ABORTFLAG* abort = nullptr);
    unsigned width() const { return line_.width; }
    unsigned height() const { return line_.lines; }
    // Its lines from `first` on and its columns from `left` on, at `x` of those lines.
    void paint(SCANLINEBUF& lines, unsigned x, unsigned first, unsigned left = 0) const;

private:
    SCANLINEBUF line_;  // all lines; the last plane is alpha
    std::vector<std::uint8_t> pixels_;
    PICTUREMEMORY memory_;
};
