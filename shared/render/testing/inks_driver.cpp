// A contone driver for every colour space, with the planes of that space. SEPARATES: light inks beside cyan and
// magenta, and a limit of ink. ODD: black comes first; without separation it halves yellow by a table, with it white
// lies under every ink.
#include "kxlib/colour/icc.h"
#include "kxlib/colour/seps.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/plugins/output_driver.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <cstring>

// Writes raw lines to one scratch file, which Init has to open before the first write, and
// describes the inks those lines hold. SEPARATES and ODD are fixed when the module is built.
// SEPARATES picks which set of conversion functions is compiled at the end, and the flags reported
// here follow the same switch, so the two must change together. The conversion into separations
// starts from the paper profile, whose bands set the order of the planes.
std::optional<OUTPUTDRIVERINFO> OutputDriverGetInfo()
{
    OUTPUTDRIVERINFO info{
        .display_name = NAME, .family = "raw", .version = "1", .extension = ".raw", .colourspaces = {CS_CMYK}};
    info.flags = OUTPUTDRIVER_PAPER_PROFILE | OUTPUTDRIVER_16BIT |
                 (SEPARATES ? OUTPUTDRIVER_COLOUR_SEPS : OUTPUTDRIVER_SIX_COLOUR);
    if (ODD && !SEPARATES) info.flags |= OUTPUTDRIVER_LUTS;
    return info;
}
int OutputDriverGetImagingModel() { return 1; }
int OutputDriverInit(OutputDriverObject& object) { return OpenOutputDriverScratchFiles(object); }
int OutputDriverWriteScanline(OutputDriverObject& object, const std::uint8_t* line)
{
    return std::fwrite(line, 1, object.bytes_per_line, object.files[0].get()) == object.bytes_per_line ? 0 : -1;
}
int OutputDriverClose(OutputDriverObject&) { return 0; }
void OutputDriverCleanup(void*) {}
std::optional<USERGUI> OutputDriverGetCustomData(int) { return USERGUI{}; }
int OutputDriverPutCustomData(int, USERGUI&) { return -1; }

// A stored profile wins and is returned as it is, without the added inks, the reordering or the
// limits set below. Otherwise the order of the list becomes the order of the bands.
std::optional<PAPERPROFILE> OutputDriverGetPaperProfile(const PAGESETUP& pagesetup)
{
    if (pagesetup.paper_profile_key.isSet()) return KXGetDBFileUsingKey(pagesetup.paper_profile_key);
    std::vector<BANDTYPE> inks;
    for (unsigned i = 0; i < NumberofBandsFromColourSpace(pagesetup.colourspace); ++i)
        inks.push_back(bandTypeFromColourspaceAndChannel(pagesetup.colourspace, i));
    if (pagesetup.colourspace == CS_NCOLOUR) {  // as many as the profile has
        inks = {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK};
        // This cuts the list as well as extending it: three channels leave cyan, magenta and
        // yellow, six add orange twice.
        inks.resize(numChannelsICCProfile(pagesetup.output_profile), BAND_ORANGE);
    }
    if (pagesetup.colourspace == CS_CMYKNCOLOUR)
        inks = {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_ORANGE, BAND_GREEN, BAND_VIOLET};
    if (SEPARATES) inks.insert(inks.end(), {BAND_LIGHT_CYAN, BAND_LIGHT_MAGENTA, BAND_WHITE});
    // Moves the fourth ink to the front and shifts the three before it back by one, so later inks
    // keep their places.
    if (ODD && inks.size() >= 4) std::rotate(inks.begin(), inks.begin() + 3, inks.begin() + 4);
    PAPERPROFILE profile;
    for (const BANDTYPE ink : inks) {
        PAPERPROFILEBAND& band = profile.bands.emplace_back();
        band.bits = 8;
        band.levels = 256;
        band.band_type = ink;
        if (ink == BAND_WHITE) band.flags = PAPERBAND_SPECIAL;
    }
    if (SEPARATES) profile.ink_limits = {100, 180, 240, 260};
    return profile;
}

#if SEPARATES
struct ColourSepsInfo {
    std::unique_ptr<COLOURSEPS> seps;
};
ColourSepsInfo* OutputDriverColourSepsInit(SERVER_COLOURSPACE source, const PAGESETUP& pagesetup, unsigned bits,
                                           const std::vector<CMYKCOLOUR>& device_spots,
                                           std::optional<PAPERPROFILE>& profile)
{
    PAGESETUP of_source = pagesetup;
    of_source.colourspace = source;
    // Has to come before the next statement, which dereferences the profile; the caller receives
    // it too, through the reference.
    profile = OutputDriverGetPaperProfile(pagesetup);
    return new ColourSepsInfo{colourSepsInitFromPaperprofile(
        *defaultColourspacePaperProfileFromPagesetup(of_source, bits, 256, &*profile), *profile, bits, device_spots)};
}
int OutputDriverColourSepsConvert(const ColourSepsInfo* info, const std::uint8_t* source, std::uint8_t* destination,
                                  unsigned pixels, const std::uint8_t* spots)
{
    const int result = colourSepsConvert(*info->seps, source, destination, pixels, spots);
    // White is the seventh plane for CMYK, after four inks and two light ones: with 100 pixels it
    // starts at byte 600. The offset is fixed, so it depends on the list in the paper profile.
    if (ODD) autogenerateWhitePlateForClearMedia(destination + std::size_t{pixels} * 6, source, 4, pixels, 8);
    return result;
}
void OutputDriverColourSepsFree(ColourSepsInfo* info) { delete info; }
#else
void OutputDriverGetLuts(const PAGESETUP&, DRIVERLUTS& luts)
{
    // Integer halving turns 255 into 127. The info asks for these tables only with ODD.
    for (std::uint8_t& yellow : luts[2]) yellow /= 2;
}
// The int holds no state and only gives a handle that isn't null.
void* OutputDriverInit6Colour(const PAGESETUP&, SERVER_COLOURSPACE, SERVER_COLOURSPACE) { return new int; }
// cyan and magenta twice
int OutputDriverConvert6Colour(void*, const std::uint8_t* source, std::uint8_t* destination, unsigned pixels)
{
    std::memcpy(destination, source, std::size_t{pixels} * 4);
    // The destination needs six bytes a pixel: with 10 pixels, bytes 0 to 19 are repeated at 40 to
    // 59.
    std::memcpy(destination + std::size_t{pixels} * 4, source, std::size_t{pixels} * 2);
    return 0;
}
void OutputDriverFree6Colour(void* converter) { delete static_cast<int*>(converter); }
#endif
