#pragma once
// Which planes a rendered page gets from those of an imaged one: device spot colours come last, process plates become
// their colour space, and other spots are painted into it, unless the plates are wanted as they are. Spots whose colour
// the page set-up gives in the printer's own inks are painted into a second set of planes, which no profile changes.

#include "kxlib/colour/paper_profile.h"
#include "kxlib/colour/plates.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/raster/scanlinebuf.h"

#include <memory>
#include <vector>

class PAGEPLANES {
public:
    // Changes `page` to what it describes then. Null after logging: a colour can't be converted.
    static std::unique_ptr<PAGEPLANES> make(RIPJOBPAGE& page, const SCANLINEBUF& line, const PAGESETUP&,
                                            const PAPERPROFILE* colourspace_profile, bool keep_plates);

    bool changes() const;  // false: lines can be taken as they are
    int convert(const SCANLINEBUF& from, SCANLINEBUF& to) const;

    SCANLINEBUF format;  // of the page's lines, alpha included; without pixels
    unsigned plates = 0, device_spots = 0;

private:
    struct PLATE {
        unsigned plane = 0;  // of the imaged page
        CMYKCOLOUR colour;
        bool printer_inks = false;  // its values are those of the printer's inks
    };
    // of each plane of the second set, 0 to 1
    struct SECONDPAINT {
        unsigned plane = 0;
        std::vector<float> solid;
    };
    static void defineSpots(std::vector<PLATE>&, const PAGESETUP&);
    static SERVER_COLOURSPACE spaceOf(const std::vector<PLATE>&);
    static std::vector<PLATE> takeSpots(std::vector<PLATE>& plates);
    static void describe(RIPJOBPAGE&, const std::vector<PLATE>&, unsigned bits);
    int paint(const std::vector<PLATE>& spots, const PAGESETUP&);
    void addSecondSet(std::vector<PLATE>& plates, std::vector<PLATE>& spots, const PAGESETUP&,
                      const PAPERPROFILE* colourspace_profile);

    SCANLINEBUF source_;
    std::vector<unsigned> from_;  // the plane that each of ours is
    std::vector<KXDOTGAINCURVE> curves_;
    std::vector<const void*> tables_;  // of each plane, null: as it is
    std::vector<unsigned> painted_;    // planes that are painted over the process colours
    std::unique_ptr<PLATESRENDERER> painter_;
    std::vector<SECONDPAINT> second_;  // into the planes after the first four
};
