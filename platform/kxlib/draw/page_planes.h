#pragma once
// What the planes of a page stand for, and how those of an imaged page become them: device spot colours come last,
// process plates become their colour space, and other spots are painted into it, unless they are wanted as they are.
// A second set of planes holds spots in the printer's own inks, which the press might lack: those that the page set-up
// gives in these inks or in L*a*b*, and where the printer has more than CMYK also the document's own in L*a*b*.

#include "kxlib/colour/icc.h"
#include "kxlib/colour/paper_profile.h"
#include "kxlib/colour/plates.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"
#include "kxlib/raster/scanlinebuf.h"

#include <memory>
#include <vector>

// Found once, when the imaged page is opened. Whoever converts, shows or measures the page reads it here.
struct PAGECOLOURS {
    SERVER_COLOURSPACE colourspace = CS_BLACK;  // of the colour planes together
    // One a colour plane: process inks, and spots with the colour that stands for them; then the planes that go to inks
    // of the printer as they are. On a page of light they are light too: an empty one is all ones.
    std::vector<CMYKCOLOUR> colours, device_spots;
    KXSHAREDBYTES icc_profile;  // the document's, when the numbers belong to it; null: they belong to the page set-up's
};

enum SPOTHANDLING {
    SPOTS_PAINTED,  // into the process colours
    SPOTS_KEPT,     // as plates behind them, which the output paints itself
    PLATES_KEPT,    // even where all of them together are a colour space
    NEGATIVE_MADE   // spots are painted, and the page is inverted as light; device spots stay as they are
};

class PAGEPLANES {
public:
    // Changes `page` to what it describes then. `inks`: of the printer, for CS_CMYKNCOLOUR and CS_NCOLOUR. Null after
    // logging: a colour can't be converted.
    static std::unique_ptr<PAGEPLANES> make(RIPJOBPAGE& page, const SCANLINEBUF& line, const PAGESETUP&,
                                            const PAPERPROFILE* inks, SPOTHANDLING);

    bool changes() const;  // false: lines can be taken as they are
    int convert(const SCANLINEBUF& from, SCANLINEBUF& to) const;
    const std::string& cmykProfile();  // path of the profile that CMYK on this page belongs to

    SCANLINEBUF format;  // of the page's lines, alpha included; without pixels
    PAGECOLOURS colours;

private:
    struct PLATE {
        unsigned plane = 0;  // of the imaged page
        CMYKCOLOUR colour;
        bool is_listed = false;     // the page set-up gives its colour
        bool printer_inks = false;  // in values of the printer's inks
    };
    struct SECONDPAINT {
        unsigned plane = 0;
        std::vector<std::vector<float>> inks;  // of each plane of the second set: 0 to 255, for 256 tints
        bool shows_paper = false;              // the press's, from the first tint on
    };
    struct SECONDSET {
        SERVER_COLOURSPACE both = CS_CMYK;  // CS_CMYK: the printer takes none
        std::vector<CMYKCOLOUR> inks;
    };
    static SECONDSET secondSetFor(const PAGESETUP&, const PAPERPROFILE* inks);
    static void defineSpots(std::vector<PLATE>&, const PAGESETUP&, std::size_t printer_inks);
    static void tellOfMissingInks(const std::vector<PLATE>&);
    static SERVER_COLOURSPACE spaceOf(const std::vector<PLATE>&);
    static std::vector<PLATE> takeDeviceSpots(std::vector<PLATE>& plates, const PAGESETUP&);
    static std::vector<PLATE> takeSpots(std::vector<PLATE>& plates);
    static void describe(RIPJOBPAGE&, const PAGECOLOURS&, unsigned bits);
    void addPlane(unsigned plane, std::optional<KXDOTGAINCURVE>);
    void addSecondSet(std::vector<PLATE>& plates, std::vector<PLATE>& spots, SECONDSET, const PAGESETUP&);
    bool paint(const std::vector<PLATE>& spots, const PAGESETUP&);
    void invert(const SCANLINEBUF& line) const;

    SCANLINEBUF source_;
    std::string press_profile_;                    // the page set-up's
    std::unique_ptr<SCRATCHPROFILE> own_profile_;  // the document's, where that is for CMYK and was asked for
    std::vector<unsigned> from_;                   // the plane that each of ours is
    std::vector<KXDOTGAINCURVE> curves_;
    std::vector<const void*> tables_;  // of each plane, null: as it is
    std::vector<unsigned> painted_;    // planes that are painted over the process colours
    std::unique_ptr<PLATESRENDERER> painter_;
    std::vector<SECONDPAINT> second_;  // into the planes after the first four
    bool negative_ = false;
};
