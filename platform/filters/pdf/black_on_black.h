#pragma once
// Black text is black ink alone, which keeps it sharp, but is lighter than the black of an area, which has all inks. So
// what somebody has blacked out could be read. Here such text takes the inks of the area that it lies on. The black of
// grey pictures is black ink alone, too. On pages that are drawn in inks it has a mark and stays as it is
// (preload/no_text.h). Else only the page's lines count, whatever has drawn them.

#include "kxlib/raster/scanlinebuf.h"

#include <array>
#include <string>
#include <vector>

class BLACKONBLACK {
public:
    // The profiles' black. Where it has no colours, text is as dark as an area.
    BLACKONBLACK(const std::string& rgb_profile, const std::string& press_profile, unsigned intent, bool black_point,
                 double x_resolution, double y_resolution);

    void startPage() { marks_.clear(); }
    // The page's lines from top to bottom: cyan, magenta, yellow, black and any further plates.
    void hideText(const SCANLINEBUF&);

private:
    template <class Sample> bool mark(const SCANLINEBUF&);  // true: there is text

    const unsigned widest_letter_;             // pixels
    const unsigned thickest_line_;             // lines of the page
    std::array<int, 4> area_{};                // inks of an area's black, of 255
    std::vector<std::uint8_t> marks_, above_;  // a pixel each, of this line and the one before
};
