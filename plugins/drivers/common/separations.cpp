/*
 * Checks a request, sorts the bands of the printer's profile into inks and plates, and prepares
 * what is needed to fill their planes line by line. makeSeparation does this once, and
 * convertSeparation then only reads the result. Both rely on one layout: inks first, then plates,
 * each plane pixels * bits / 8 bytes long. Plates are made from the inks after conversion, or from
 * the page's own spots where it has some. Failures are logged while the separation is made;
 * converting just returns -1.
 */
#include "plugins/drivers/common/separations.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/output/paperprofile.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cstring>

namespace {

bool isAccepted(const SEPARATIONREQUEST& request)
{
    if (request.bits != 8 && request.bits != 16)
        KXLOG(LOG_LEVEL_ERROR, "%u bits per pixel is not supported", request.bits);
    else if (std::ranges::find(request.sources, request.source) == request.sources.end())
        KXLOG(LOG_LEVEL_ERROR, "%s %s", request.refusal, colourspaceHumanReadableName(request.source));
    else if (request.source == CS_BLACK && request.pagesetup.colourspace != CS_BLACK)
        KXLOG(LOG_LEVEL_ERROR, "Gray not supported");
    else return true;
    return false;
}

// Takes the generated plates off the end of the profile's bands; the inks remain.
std::vector<ColourSepsInfo::PLATE> takePlates(const SEPARATIONREQUEST& request, PAPERPROFILE& profile)
{
    std::vector<ColourSepsInfo::PLATE> plates;
    // Works backwards and stops at the first band that isn't a requested plate, so a white in
    // front of an ink stays among the inks. Of cyan, magenta, yellow, black, white and clear, with
    // both plates requested, four inks remain.
    for (; !profile.bands.empty(); profile.bands.pop_back()) {
        const auto wanted = std::ranges::find(request.plates, profile.bands.back().band_type, &GENERATEDPLATE::band);
        if (wanted == request.plates.end()) break;
        ColourSepsInfo::PLATE plate{.generation = wanted->generation};
        // An index into device_spots is also that of the plane in spot_planes. Several spots of
        // one kind are all kept.
        for (unsigned spot = 0; spot < request.device_spots.size(); ++spot)
            if (request.device_spots[spot].band_type == wanted->band) plate.spots.push_back(spot);
        // Inserted in front, as the walk runs backwards, to keep the order of the bands.
        plates.insert(plates.begin(), std::move(plate));
    }
    return plates;
}

std::unique_ptr<COLOURSEPS> separateInto(const PAPERPROFILE& inks, const SEPARATIONREQUEST& request)
{
    PAGESETUP source = request.pagesetup;
    source.colourspace = request.source;
    const auto channels = defaultColourspacePaperProfileFromPagesetup(source, request.bits, 256, &inks);
    auto seps =
        channels ? colourSepsInitFromPaperprofile(*channels, inks, request.bits, request.device_spots) : nullptr;
    if (!seps) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot generate separation table");
        return nullptr;
    }
    std::string missing;
    for (const CMYKCOLOUR& colour : PaperprofileToColourList(*channels)) {
        if (findBandindexInPaperprofile(inks, colour.band_type) >= 0) continue;
        // A missing band up to BAND_BLACK ends the check at once; others are gathered, so that one
        // message names them all.
        if (colour.band_type <= BAND_BLACK) {
            KXLOG(LOG_LEVEL_ERROR, "Encountered incomplete separation table");
            return nullptr;
        }
        missing += (missing.empty() ? "" : " and ") + colour.name;
    }
    if (missing.empty()) return seps;
    KXLOG(
        LOG_LEVEL_ERROR,
        "The printer has no %s ink, which pages of the colour space %s need. Choose another \"Ink Set\" in the options "
        "of the media set-up, or another colour space",
        missing.c_str(), colourspaceHumanReadableName(request.source));
    return nullptr;
}

// The white of a JPEG has traces of ink beside edges, and would get specks of white or varnish there. What is pale by
// intent has more than 1 % of a tone.
std::vector<unsigned> tracesOf(const PAPERPROFILE& inks, unsigned bits)
{
    std::vector<unsigned> traces;
    // In 8 bits, an ink of strength 1 gets 2.55, cut down to 2. A weaker ink gets a higher limit,
    // as it takes more of it to be seen.
    for (const PAPERPROFILEBAND& ink : inks.bands)
        traces.push_back(unsigned((bits == 16 ? 65535 : 255) * 0.01 / strengthOfInk(ink.band_type)));
    return traces;
}

// The heaviest ink of each pixel, without traces.
template <class Sample> void findSeenInk(const void* planes, const ColourSepsInfo& info, unsigned pixels, void* seen_)
{
    const Sample* __restrict ink = static_cast<const Sample*>(planes);
    Sample* __restrict seen = static_cast<Sample*>(seen_);
    std::fill_n(seen, pixels, Sample{});
    for (const unsigned trace : info.traces) {
        // A value equal to the limit is still a trace.
        for (unsigned x = 0; x < pixels; ++x) seen[x] = ink[x] > trace ? std::max(seen[x], ink[x]) : seen[x];
        ink += pixels;
    }
}

void generate(PLATEGENERATION generation, std::uint8_t* plate, const std::uint8_t* inks, const ColourSepsInfo& info,
              unsigned pixels)
{
    SCRATCH scratch;
    std::uint8_t* seen = nullptr;
    if (generation == PLATE_FOR_CLEAR_MEDIA || generation == PLATE_CLEAR_COATING) {
        seen = scratch.bytes(std::size_t(pixels) * info.bits / 8);
        if (info.bits == 16) findSeenInk<std::uint16_t>(inks, info, pixels, seen);
        else findSeenInk<std::uint8_t>(inks, info, pixels, seen);
    }
    switch (generation) {
    // `seen` is a single plane, hence 1 and not info.inks. The plate for opaque media reads all
    // the inks, traces included.
    case PLATE_FOR_CLEAR_MEDIA: return autogenerateWhitePlateForClearMedia(plate, seen, 1, pixels, info.bits);
    case PLATE_FOR_OPAQUE_MEDIA: return autogenerateWhitePlateForOpaqueMedia(plate, inks, info.inks, pixels, info.bits);
    case PLATE_CLEAR_COATING: return autogenerateClearCoatingPlate(plate, seen, 1, pixels, info.bits);
    default: std::memset(plate, generation == PLATE_FILL ? 0xFF : 0, std::size_t(pixels) * info.bits / 8);
    }
}

}  // namespace

std::unique_ptr<ColourSepsInfo> makeSeparation(const SEPARATIONREQUEST& request, std::optional<PAPERPROFILE>& profile)
{
    profile.reset();
    // The driver is asked for its profile only once the request is accepted.
    std::optional<PAPERPROFILE> printer = isAccepted(request) ? request.printer() : std::nullopt;
    if (!printer) return nullptr;

    PAPERPROFILE inks = *printer;
    auto info = std::make_unique<ColourSepsInfo>();
    // The plates have to go before the inks are counted, given their limits and separated.
    info->plates = takePlates(request, inks);
    info->bits = request.bits;
    info->inks = unsigned(inks.bands.size());
    info->traces = tracesOf(inks, request.bits);
    const SERVER_COLOURSPACE page = request.pagesetup.colourspace;
    info->no_colour = request.source != page && isLightOrBlack(page);
    if (request.source != CS_NCOLOUR && !info->no_colour && !(info->seps = separateInto(inks, request))) return nullptr;
    // Handed over after the last way to fail, and with its plates still in it, as they were taken
    // from the copy.
    profile = std::move(printer);
    return info;
}

int convertSeparation(const ColourSepsInfo* info, const std::uint8_t* source, std::uint8_t* destination,
                      unsigned pixels, const std::uint8_t* spot_planes)
{
    if (!info || info->no_colour) return -1;
    const std::size_t plane_bytes = std::size_t(pixels) * info->bits / 8;
    if (info->seps && colourSepsConvert(*info->seps, source, destination, pixels, spot_planes) != 0) return -1;
    // Without a table a caller may convert in place; memcpy must not get the same buffer twice.
    if (!info->seps && source != destination) std::memcpy(destination, source, plane_bytes * info->inks);

    std::uint8_t* to = destination + plane_bytes * info->inks;
    for (const ColourSepsInfo::PLATE& plate : info->plates) {
        // The page's own spots start from an empty plane and are laid over each other: in 8 bits,
        // 51 on 51 gives 92, not 102.
        const bool from_spots = spot_planes && !plate.spots.empty();
        generate(from_spots ? PLATE_NONE : plate.generation, to, destination, *info, pixels);
        if (from_spots)
            for (const unsigned spot : plate.spots)
                KX_SpotColoursOverPrintToBuffer(to, spot_planes + plane_bytes * spot, pixels, info->bits);
        to += plane_bytes;
    }
    return 0;
}
