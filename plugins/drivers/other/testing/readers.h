#pragma once
// Reads print files as their printers would, to the last byte. No code is shared with the drivers.
// Whatever a printer couldn't take throws std::runtime_error.

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace readers {

// The dots of one page. Inks are letters: C, M, Y and K; c and m for the light inks; O, G and B; W for white, and V for
// varnish or clear toner.
struct DOTS {
    unsigned width = 0, height = 0, bits = 1;
    std::size_t row_bytes = 0;
    std::string inks;                    // in the order of the file
    std::map<char, std::string> planes;  // rows of packed pixels, the first one in the top bits of a byte

    unsigned at(char ink, unsigned x, unsigned y) const;
};

struct OKIJOB {
    std::vector<std::string> pjl;  // the lines, without "@PJL "
    std::string setup;             // the PCL commands outside the raster, with "^" for the escape character
    std::vector<DOTS> pages;       // each is a whole number of bands high
};
OKIJOB readOki(std::string_view file);

// Unpacks rows that are compressed with OKI's method 131. A row of 4-bit pixels counts as four rows.
std::string unpackMethod131(std::string_view data, std::size_t row_bytes, unsigned rows, unsigned bits);

struct MIMAKIJOB {
    std::string order;                            // the names of the commands before the raster, each with a space
    std::map<std::string, std::string> commands;  // their payloads
    DOTS page;
};
MIMAKIJOB readMimaki(std::string_view file);

struct FLATBEDJOB {
    std::vector<std::uint32_t> header;  // without the zeros at its end
    DOTS page;
};
// The first word tells the maker. The files don't name their inks; `inks` has those that the printer is loaded with.
FLATBEDJOB readFlatbed(std::string_view file, const std::string& inks);

}  // namespace readers
