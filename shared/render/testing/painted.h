/*
 * Paints pages by formula, one line at a time, so that a test can work out a pixel without a
 * stored picture. A PAINTEDPAGE is read from a text such as "200 100 margins spot": width, height,
 * then words that switch features on. Its paint keeps nothing between calls, so lines may be asked
 * for in any order.
 */
#pragma once
// Pages whose every pixel is known, for the tests of the pipeline and the plug-ins that they use.

#include "kxlib/raster/scanlinebuf.h"

#include <algorithm>
#include <sstream>
#include <string>
#include <vector>

constexpr unsigned PAINTED_DOCUMENT = 900;  // job type

struct PAINTEDPAGE {
    unsigned width = 0, height = 0, number = 0;
    std::vector<std::string> words;

    PAINTEDPAGE() = default;
    PAINTEDPAGE(const std::string& description, unsigned page) : number(page)
    {
        std::istringstream text(description);
        text >> width >> height;
        for (std::string word; text >> word;) words.push_back(word);
    }
    bool has(const std::string& word) const { return std::find(words.begin(), words.end(), word) != words.end(); }
    void paint(SCANLINEBUF& line, unsigned y) const
    {
        if (has("margins") || has("blank")) {  // 30 pixels left, 40 right, 10 lines above, 20 below
            scanlinebufClear(line);
            if (line.flags) std::fill_n(line.plane(0), 30, 255);  // ink that is clear
            if ((has("marks") && y == 5) || (has("lettering") && y == 60))
                for (unsigned ink = 0; ink < scanlinebufColours(line); ++ink) line.plane(ink)[100] = 255;
            if (has("spot") && y == 50) line.plane(scanlinebufColours(line) - 1)[100] = 255;
            // The edges get the faintest ink, 1 of 255, in two different planes: with a width of
            // 200, pixels 30 and 159 are set, which leaves 40 clear on the right.
            if (has("margins") && y >= 10 && y < height - 20) {
                line.plane(1)[30] = line.plane(2)[width - 41] = 1;
                if (line.flags) line.plane(4)[30] = line.plane(4)[width - 41] = 255;
            }
            return;
        }
        // At x 10 and y 5, channel 1 of page 2 gets 20 + 5 + 62 = 87; larger sums wrap at 256.
        for (unsigned channel = 0; channel < line.channels; ++channel)
            for (unsigned x = 0; x < std::min<std::size_t>(line.width, line.bytes_per_plane_line()); ++x)
                line.plane(channel)[x] = channel + 1 == line.channels && line.flags
                                             ? 128
                                             : static_cast<std::uint8_t>(x * (channel + 1) + y + 31 * number);
    }
};
