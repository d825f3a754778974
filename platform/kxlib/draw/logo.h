#pragma once

#include "kxlib/colour/transform.h"
#include "kxlib/items/setup.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/system/decoder.h"

#include <memory>

struct LOGOPART {  // pixels of the page
    std::uint32_t x = 0, y = 0, width = 0, height = 0;
};

// A picture in the colours and at the resolution of a page, painted over its lines. It is decoded in a process of its
// own, and comes line by line.
class LOGOPICTURE {
public:
    // Its colours are converted as those of the page. `cmyk_profile`: path of the page's, if its lines are CMYK.
    // `turned`: clockwise by a quarter, after it was mirrored. Null after logging.
    static std::unique_ptr<LOGOPICTURE> load(const LOGO&, const PAGESETUP&, const std::string& cmyk_profile,
                                             const SCANLINEBUF& page, double x_resolution, double y_resolution,
                                             bool turned = false, bool mirrored = false,
                                             const ABORTFLAG* abort = nullptr);
    unsigned width() const { return part_.width; }  // as a whole, until `choose` is called
    unsigned height() const { return part_.height; }
    // What is printed of it; before the first line.
    int choose(const LOGOPART&);
    int paint(SCANLINEBUF& lines, unsigned x);  // the part's next lines at `x` of those; non-zero: they don't come

private:
    int readLine(const SCANLINEBUF& line);
    void paintLine(const SCANLINEBUF& from, const SCANLINEBUF& to, unsigned x) const;

    std::unique_ptr<KXDECODER> decoder_;
    LOGOPART part_;
    SERVER_COLOURSPACE colourspace_ = CS_RGB;  // of the page
    unsigned colours_ = 3;
    std::unique_ptr<KXCMS> transform_;  // null: the page is light
};
