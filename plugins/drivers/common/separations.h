#pragma once
// Turns the lines of a page's colour space into the inks of the printer, before they are screened.

#include "kxlib/colour/seps.h"
#include "kxlib/items/setup.h"

#include <memory>
#include <optional>
#include <span>

struct SEPARATIONREQUEST {
    SERVER_COLOURSPACE source = CS_CMYK;                           // of the lines
    const PAGESETUP& pagesetup;
    unsigned bits = 8;
    std::span<const SERVER_COLOURSPACE> sources = {};              // that the driver separates, beside black for black pages
    const char* refusal = "Unsupported colourspace %s";            // of any other source
};

struct ColourSepsInfo {                  // what the entry points hand around; only read once it is made
    std::unique_ptr<COLOURSEPS> seps;    // null: the source has a plane for each ink already
    unsigned planes = 0, bytes_per_sample = 1;
    bool no_colour = false;              // a colour source for a black page: made to ask for the profile, not to convert
};

// 0 when the driver separates that source; else -1 after logging why not. A driver asks before it fetches its profile.
int checkSeparation(const SEPARATIONREQUEST& request);
// Null after logging. `printer` gives the planes, in their order.
std::unique_ptr<ColourSepsInfo> makeSeparation(const SEPARATIONREQUEST& request, const PAPERPROFILE& printer, const std::vector<CMYKCOLOUR>& device_spots);
int convertSeparation(const ColourSepsInfo* info, const std::uint8_t* source, std::uint8_t* destination, unsigned pixels, const std::uint8_t* spot_planes);
