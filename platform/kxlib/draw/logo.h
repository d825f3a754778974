#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/colour/transform.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/raster/scanlinebuf.h"
#include "kxlib/system/decoder.h"

#include <memory>
#include <vector>

struct LOGOPART {  // pixels of the page
    std::uint32_t x = 0, y = 0, width = 0, height = 0;
};

struct LOGOLOOK {
    bool mirrored = false;
    bool turned = false;  // anticlockwise by a quarter, after it was mirrored
    bool negative = false;
    bool is_on_film = false;  // of one ink of the page
    KXSHAREDBYTES picture;    // taken for what its file holds
};

KXSHAREDBYTES readLogo(const std::string& path);                  // empty: it can't be read, or is too large to be kept
KXSHAREDBYTES keptLogoOf(const KXJOB&, const std::string& path);  // empty: the job has kept none of that path

// A picture in the colours and at the resolution of a page, painted over its lines. It is decoded in a process of its
// own, and comes line by line.
class LOGOPICTURE {
public:
    // Its colours are converted as those of the page. `cmyk_profile`: path of the page's, if its lines are CMYK.
    // `planes`: what the page's separations stand for. Null after logging.
    static std::unique_ptr<LOGOPICTURE> load(const LOGO&, const PAGESETUP&, const std::string& cmyk_profile,
                                             const SCANLINEBUF& page, const std::vector<CMYKCOLOUR>& planes,
                                             double x_resolution, double y_resolution, const LOGOLOOK& = {},
                                             const ABORTFLAG* abort = nullptr);
    unsigned width() const { return part_.width; }  // as a whole, until `choose` is called
    unsigned height() const { return part_.height; }
    // What is printed of it; before the first line.
    int choose(const LOGOPART&);
    int paint(SCANLINEBUF& lines, unsigned x);  // the part's next lines at `x` of those; non-zero: they don't come

private:
    bool chooseColours(const PAGESETUP&, const std::string& cmyk_profile, const SCANLINEBUF& page,
                       const std::vector<CMYKCOLOUR>& planes, const LOGOLOOK&);
    int readLine(SCANLINEBUF& line);
    void paintLine(const SCANLINEBUF& from, const SCANLINEBUF& to, unsigned x) const;

    std::unique_ptr<KXDECODER> decoder_;
    LOGOPART part_;
    std::vector<int> planes_;           // of the page, for each of the logo's colours; -1: it has none
    std::unique_ptr<KXCMS> transform_;  // null: the page is light, or has one colour
    bool is_ink_ = false;               // that colour
    bool negative_ = false, is_on_film_ = false;
    unsigned empty_ = 0;  // what the page's further planes get
};
