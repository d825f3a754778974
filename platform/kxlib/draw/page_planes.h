#pragma once
// Which planes a rendered page gets from those of an imaged one: device spot colours come last, process plates become
// their colour space, and other spots are painted into it, unless the plates are wanted as they are.

#include "kxlib/colour/plates.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/raster/scanlinebuf.h"

#include <memory>
#include <vector>

class PAGEPLANES {
public:
    // Changes `page` to what it describes then. Null after logging: a colour can't be converted.
    static std::unique_ptr<PAGEPLANES> make(RIPJOBPAGE& page, const SCANLINEBUF& line, const PAGESETUP&, bool keep_plates);

    bool changes() const;                // false: lines can be taken as they are
    int  convert(const SCANLINEBUF& from, SCANLINEBUF& to) const;

    SCANLINEBUF format;                  // of the page's lines, alpha included; without pixels
    unsigned plates = 0, device_spots = 0;

private:
    struct PLATE {
        unsigned   plane = 0;            // of the imaged page
        CMYKCOLOUR colour;
    };
    static SERVER_COLOURSPACE spaceOf(const std::vector<PLATE>&);
    static std::vector<PLATE> takeSpots(std::vector<PLATE>& plates);
    static void describe(RIPJOBPAGE&, const std::vector<PLATE>&, unsigned bits);
    int paint(const std::vector<PLATE>& spots, const PAGESETUP&);

    SCANLINEBUF source_;
    std::vector<unsigned> from_;         // the plane that each of ours is
    std::vector<KXDOTGAINCURVE> curves_;
    std::vector<const void*> tables_;    // of each plane, null: as it is
    std::vector<unsigned> painted_;      // planes that are painted over the process colours
    std::unique_ptr<PLATESRENDERER> painter_;
};
