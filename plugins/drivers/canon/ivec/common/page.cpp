// The print file of a page: the start documents, the raster stream in SendData chunks, the end document.

#include "libs/libovserver/network.h"
#include "plugins/drivers/canon/common/raster_page.h"
#include "plugins/drivers/canon/ivec/common/documents.h"
#include "plugins/drivers/canon/ivec/common/paper_profile.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/output/driverobject.h"
#include "kxlib/output/paperprofile.h"

namespace ivec {
namespace {

// In bytes, 131072.
constexpr std::size_t shortest_chunk = 128 << 10;

// The number goes to the printer as the first byte of the plane table in rasterPreamble.
enum PLANEKIND : std::uint8_t { RGB_PLANES = 2, CMYK_PLANES = 3, INK_PLANES = 4 };

// `codes` and `layout.planes` run parallel: entry i of one names the printer's ink, and entry i of
// the other the plane of the page's line that feeds it, or NO_PLANE.
struct PLANES {
    PLANEKIND kind = INK_PLANES;
    std::vector<INKCODE> codes;  // in the order of a row
    canon::ROWLAYOUT layout;
};

// This is the plane of a line that holds the band.
int planeOf(BANDTYPE band, const OutputDriverObject& object)
{
    const int index = findBandindexInPaperprofile(object.paper_profile, band);
    return index < 0 ? canon::NO_PLANE : index;
}

// The result tells whether the page's lines have the inks and the depth that the printer needs; if not, it logs why.
bool linesFit(const INKSET& inks, const PRINTQUALITY& quality, const OutputDriverObject& object)
{
    // This comes first because the loop over the depths would find nothing wrong with a page that
    // has no planes.
    if (object.planes == 0) {
        KXLOG(LOG_LEVEL_ERROR, "The paper profile has no bands");
        return false;
    }
    for (const unsigned bits : object.bits_per_plane)
        if (bits != quality.bits) {
            KXLOG(LOG_LEVEL_ERROR,
                  "The Paperprofile is not compatible with this media. expected %d bits per pixel, got %d instead.",
                  int(quality.bits), int(bits));
            return false;
        }
    for (const INKBAND& ink : inks.bands) {
        // An ink is demanded only if this page's colour space uses it. Inks for n-colour pages
        // alone, and all inks where bands are optional, may be missing; inkPlanes then gives them
        // NO_PLANE.
        const bool needed = !inks.bands_optional && ink.use != NCOLOUR_PAGES && isUsedOn(object.colourspace, ink.use);
        if (needed && planeOf(ink.type, object) == canon::NO_PLANE) {
            KXLOG(LOG_LEVEL_ERROR, "The paper profile has no band for bandtype %d", int(ink.type));
            return false;
        }
    }
    return true;
}

// The result is empty after logging, as is the next one.
std::optional<PLANES> inkPlanes(const INKSET& inks, const PRINTQUALITY& quality, const OutputDriverObject& object)
{
    if (!linesFit(inks, quality, object)) return std::nullopt;
    PLANES planes{.layout = {.printer_bits = quality.bits}};
    // The media prints with one black. The other keeps its place in the row but gets no data: with
    // matte black, INK_PHOTO_BLACK becomes NO_PLANE even if the profile has a band for it.
    const INKCODE unused_black = quality.matte_black ? INK_PHOTO_BLACK : INK_MATTE_BLACK;
    for (const PRINTERPLANE& plane : inks.planes) {
        planes.codes.push_back(plane.code);
        planes.layout.planes.push_back(plane.code == unused_black ? canon::NO_PLANE : planeOf(plane.band, object));
    }
    return planes;
}

std::optional<PLANES> contonePlanes(const PRINTQUALITY& quality, const OutputDriverObject& object)
{
    // Zero isn't blank here, since 0 in all three planes of RGB is black and not bare paper.
    const PLANES rgb{RGB_PLANES,
                     {INK_RED, INK_GREEN, INK_BLUE},
                     {.planes = {0, 1, 2}, .printer_bits = quality.bits, .zero_is_blank = false}};
    // The printer wants black first, while the page's lines have it last, hence 3, 0, 1, 2.
    const PLANES cmyk{CMYK_PLANES,
                      {INK_BLACK, INK_CYAN, INK_MAGENTA, INK_YELLOW},
                      {.planes = {3, 0, 1, 2}, .printer_bits = quality.bits}};
    const PLANES& planes = object.colourspace == CS_CMYK ? cmyk : rgb;
    // Comparing whole vectors checks number and depth at once: CMYK passes with exactly four
    // planes of 8 bits or four of 16. The depth sent to the printer is quality.bits, which may
    // differ from that of the lines.
    const auto allHave = [&](unsigned bits) { return object.bits_per_plane == std::vector(planes.codes.size(), bits); };
    if (allHave(8) || allHave(16)) return planes;
    KXLOG(LOG_LEVEL_ERROR, "The paper profile must have %zu bands of 8 or of 16 bits for %s", planes.codes.size(),
          colourspaceHumanReadableName(object.colourspace));
    return std::nullopt;
}

std::string rasterPreamble(const PLANES& planes, const OutputDriverObject& object)
{
    // The table has the kind, the number of planes, then a code and a depth for each. RGB at 8
    // bits gives 2, 3, 2, 8, 3, 8, 4, 8, which is 8 bytes and is announced as "$v8W".
    std::string table{char(planes.kind), char(planes.codes.size())};
    for (const INKCODE code : planes.codes) table += {char(code), char(planes.layout.printer_bits)};

    const std::string x = std::to_string(int(object.x_resolution)), y = std::to_string(int(object.y_resolution));
    // The last escape is octal because in "\x1BE" the E would be read as another hexadecimal
    // digit.
    std::string preamble = "\x1B%-12345X"
                           "\x1B%0A"
                           "\033E";
    preamble += "\x1B$v" + std::to_string(table.size()) + 'W' + table;
    // Equal resolutions take one command, as "*t600R" for 600 by 600; 1200 by 600 takes "$r1200X"
    // and "$r600Y".
    preamble += x == y ? "\x1B*t" + x + 'R' : "\x1B$r" + x + "X\x1B$r" + y + 'Y';
    return preamble + "\x1B*p0X\x1B*p0Y"  // at the top left
                      "\x1B*r1A"          // the raster begins
                      "\x1B*b2M";         // in PackBits
}

}  // namespace

// Each step needs the result of those before it, and the first that fails ends the page with null.
std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    // Drivers that screen in the RIP and those that don't have different tests for the colour
    // space; the condition picks the function that is then called.
    if (!(model.inks ? takesColoursOrPlates : takesColourspace)(object.colourspace, colourspaces())) return nullptr;
    SETTINGS settings = decodeOptions(object.driver_options_key, model.options);
    if (object.colourspace == CS_CMYK) settings.set(MONOCHROME, 0);  // stored before the colour space was changed
    const auto quality =
        chosenQuality(settings, object.driver_options_key, object.colourspace, addressOfPrinterFor(object.pagesetup));
    if (!quality) return nullptr;
    const auto planes = model.inks ? inkPlanes(*model.inks, *quality, object) : contonePlanes(*quality, object);
    if (!planes) return nullptr;
    const auto paper = paperOf(model.series, settings, object);
    // The scratch files come last, so that a page refused for its quality, planes or paper opens
    // none.
    if (!paper || OpenOutputDriverScratchFiles(object) != 0) return nullptr;

    const canon::FRAMING chunks{.shortest = shortest_chunk, .header = sendDataDocument};
    const TICKET ticket{settings, object.job.name, *quality, *paper};
    return canon::startRasterPage(object, {.layout = planes->layout,
                                           .framing = chunks,
                                           .opening = startDocuments(ticket),
                                           .head = rasterPreamble(*planes, object),
                                           .closing = endJobDocument()});
}

}  // namespace ivec
