#pragma once
// Turns the lines of a page's colour space into the inks of the printer, before they are screened: each ink is a
// channel of the source through a curve, with the device spots of its kind on top. White and clear plates follow the
// inks.

#include "kxlib/colour/seps.h"
#include "kxlib/items/setup.h"

#include <functional>
#include <memory>
#include <optional>
#include <span>

// In the order in which drivers offer them.
enum PLATEGENERATION : unsigned {
    PLATE_FILL,
    PLATE_FOR_CLEAR_MEDIA,
    PLATE_FOR_OPAQUE_MEDIA,
    PLATE_NONE,
    PLATE_CLEAR_COATING
};
struct GENERATEDPLATE {
    BANDTYPE band = BAND_UNKNOWN;
    PLATEGENERATION generation = PLATE_NONE;
};

struct SEPARATIONREQUEST {
    SERVER_COLOURSPACE source = CS_CMYK;  // of the lines
    const PAGESETUP& pagesetup;
    unsigned bits = 8;
    std::vector<CMYKCOLOUR> device_spots = {};
    std::span<const SERVER_COLOURSPACE> sources = {};  // that the driver separates; black only for black pages
    const char* refusal = "Unsupported colourspace";   // of any other source; its name follows
    std::vector<GENERATEDPLATE> plates = {};           // a page's own spots of a plate's kind take its place
    // the driver's paper profile: the planes, in their order
    std::function<std::optional<PAPERPROFILE>()> printer = {};
};

struct ColourSepsInfo {  // what the entry points hand around; only read once it is made
    struct PLATE {
        PLATEGENERATION generation = PLATE_NONE;
        std::vector<unsigned> spots;
    };
    std::unique_ptr<COLOURSEPS> seps;  // null: the source has a plane for each ink already
    unsigned bits = 8, inks = 0;
    std::vector<unsigned> traces;  // of each ink, the most that nobody sees
    std::vector<PLATE> plates;
    bool no_colour = false;  // CMYK for a black, grey or RGB page: made to ask for the profile, not to convert
};

// Null after logging. `profile` becomes the printer's, or empty with a failure.
std::unique_ptr<ColourSepsInfo> makeSeparation(const SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile);
int convertSeparation(const ColourSepsInfo* info, const std::uint8_t* source, std::uint8_t* destination,
                      unsigned pixels, const std::uint8_t* spot_planes);
