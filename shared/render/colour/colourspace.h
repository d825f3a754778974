#pragma once
// What turns the lines of a page into the planes of its printer: the colour transform, spot plates that are painted
// over its answers, then the device chain of curves, separation and ink limit. Made once a page; afterwards many
// threads read it.

#include "kxlib/colour/inklimit.h"
#include "kxlib/colour/interpolate.h"
#include "kxlib/colour/plates.h"
#include "kxlib/colour/seps.h"
#include "kxlib/colour/transform.h"
#include "kxlib/draw/checkchart.h"
#include "shared/render/hosts/printer_driver.h"
#include "shared/render/pipeline/stage.h"

#include <memory>
#include <string>
#include <vector>

struct COLOURSPACEOBJECT {
    COLOURSPACEOBJECT() = default;
    COLOURSPACEOBJECT(const COLOURSPACEOBJECT&) = delete;
    ~COLOURSPACEOBJECT();  // gives the driver's converters back before the driver goes

    SERVER_COLOURSPACE source_colourspace = CS_BLACK, destination_colourspace = CS_BLACK;
    unsigned source_signature = 0xFFFFFFFF, output_signature = 0xFFFFFFFF;  // of the profiles
    unsigned bits = 8;
    unsigned icc_intent = 1;
    double x_resolution = 0, y_resolution = 0;

    // Colours. `convert` takes a line of the source without looking at its alpha; 0, or -1.
    int (*convert)(const COLOURSPACEOBJECT&, const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line) = nullptr;
    std::unique_ptr<KXCMS> transform;  // null: the colours stay as they are
    bool grey_as_rgb = false;          // the profile of grey lines has three channels
    unsigned source_channels = 0;      // with the planes of device spots, which come last
    unsigned profile_channels = 0;     // what follows them in a line of separated plates are spot colours
    unsigned device_spots = 0;
    std::unique_ptr<PLATESRENDERER> plate_renderer;
    std::vector<unsigned> coatings;  // white, clear and metallic channels of N-colour, which its profile lacks
    bool merge_without_masks = false;

    // The device chain.
    unsigned channels = 0;                             // of the destination colour space
    unsigned planes = 0;                               // of the printer
    unsigned extra_planes = 0;                         // that the driver's separation adds to them
    bool kcmy = false;                                 // the printer wants black first
    std::vector<KXDOTGAINCURVE> curves;                // of the channels, then of the device spots
    std::vector<const void*> channel_luts, spot_luts;  // into them; null: the identity
    struct OWNSPOT {
        unsigned plane, spot;
    };
    std::vector<OWNSPOT> own_spots;  // device spots that no separation lays on their ink's plane
    std::unique_ptr<PRINTERDRIVEROBJECT> driver;
    void* six_colour = nullptr;  // the driver's
    ColourSepsInfo* driver_seps = nullptr;
    DRIVERLUTS driver_luts;  // behind the six-colour converter; otherwise part of the curves
    bool driver_luts_active = false;
    std::unique_ptr<COLOURSEPS> custom_seps;
    std::unique_ptr<INKLIMIT> ink_limiter;
    PAPERPROFILE paper_profile, colourspace_paper_profile;
    bool hasCurves() const;
    bool separates() const { return six_colour || driver_seps || custom_seps; }
    void dropDeviceChain();  // separation and ink limit, once a table stands for them

    // One table in place of the device chain, or of the whole way.
    bool tables_allowed = true;
    std::unique_ptr<TABLEINTERPOLATOR> tables;
    bool tables_from_source = false;
    KXKEYTO<TYPE_SEPARATIONTABLE> first_separation_table_key, second_separation_table_key;
    KXKEYTO<TYPE_USERGUI> driver_options_key;
    KXKEYTO<TYPE_PAPERPROFILE> paper_profile_key;
    KXKEYTO<TYPE_MEDIASETUP> media_key;

    // A calibration-check chart of L*a*b* colours below the page.
    std::unique_ptr<CHECKCHART> chart;
    unsigned chart_first_line = 0;
    bool isChartLine(unsigned line) const { return chart && line >= chart_first_line; }
};

// behind four planes of CMYK its lines hold inks that are ready for the printer
bool hasSecondSet(SERVER_COLOURSPACE source);

// Paper profiles and the curves of the channels alone. Null after logging.
std::unique_ptr<COLOURSPACEOBJECT> CreateDefaultColourSpaceObject(const RENDEROBJECT& stage, const KXJOB& job,
                                                                  PAGESETUP& pagesetup, unsigned bits);

// Chooses profiles, transform, converters and the driver's part for lines from `producer`. Null after logging. The
// stage gets the paper profile of its output; an embedded profile that is used turns the page set-up's colour
// management on.
std::unique_ptr<COLOURSPACEOBJECT> CreateColourSpaceObject(RENDEROBJECT& stage, const RENDEROBJECT& producer,
                                                           const KXJOB& job, PAGESETUP& pagesetup);

// Once all is in place: puts a table where it does the same work, and gives up what it replaces. -1: it can't be made.
int ColourSpaceMakeTables(COLOURSPACEOBJECT& object);

// Once all else is in place: which device spots the printer's separation leaves out. -1: it fails.
int ColourSpaceFindOwnSpots(COLOURSPACEOBJECT& object, const RENDEROBJECT& stage);

std::string calculateCacheKeyForColourSpaceObject(const COLOURSPACEOBJECT& object);

// Curves, separation and ink limit: from the channels of the destination colour space to the printer's planes.
int ColourSpaceDeviceChain(const COLOURSPACEOBJECT& object, const SCANLINEBUF& colours, const SCANLINEBUF& output,
                           const std::uint8_t* spots);

// black, grey, RGB
int ColourSpaceConvertToLight(const COLOURSPACEOBJECT&, const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line);
int ColourSpaceConvertToInks(const COLOURSPACEOBJECT&, const SCANLINEBUF& input, SCANLINEBUF& output, unsigned line);
