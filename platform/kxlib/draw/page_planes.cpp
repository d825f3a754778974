#include "page_planes.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/lut.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/scratch.h"
#include "kxlib/store/store.h"
#include "kxlib/system/start.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr unsigned NO_PLANE = ~0u;

// The colours that the set-up gives to plates by their name; first those that replace a plate, name and all.
void defineSpots(std::vector<CMYKCOLOUR>& colours, const PAGESETUP& pagesetup)
{
    const auto replacing = KXGetDBFileUsingKey(pagesetup.replace_colours_key);
    const auto known = KXGetDBFileUsingKey(pagesetup.special_colours_key);
    const auto take = [](CMYKCOLOUR& plate, const KXCOMBOCOLOUR& colour) {
        const CMYKCOLOUR before = std::exchange(plate, KXCOMBOCOLOURToCMYKCOLOUR(colour));
        plate.channel = before.channel;
        if (!plate.dotgain_key.isSet())
            plate.dotgain_key = before.dotgain_key;
    };
    for (CMYKCOLOUR& plate : colours) {
        if (replacing)
            for (const KXCOMBOCOLOUR& colour : *replacing)
                if (isSameInkName(colour.source_name, plate.name)) {
                    take(plate, colour);
                    break;
                }
        if (known && plate.channel >= SEP_EXTRA)
            for (const KXCOMBOCOLOUR& colour : *known)
                if (isSameInkName(colour.name, plate.name)) {
                    take(plate, colour);
                    break;
                }
    }
}

KXKEYTO<TYPE_KXDOTGAINCURVE> dotgainOf(const PAGESETUP& pagesetup, BANDTYPE ink)
{
    switch (ink) {
    case BAND_CYAN: return pagesetup.dotgain_cyan_key;
    case BAND_MAGENTA: return pagesetup.dotgain_magenta_key;
    case BAND_YELLOW: return pagesetup.dotgain_yellow_key;
    case BAND_BLACK: return pagesetup.dotgain_black_key;
    default: return pagesetup.dotgain_spot_key;
    }
}

std::string pressProfile(const PAGESETUP& pagesetup)
{
    const std::string chosen = pagesetup.press_profile.empty() ? std::string() : iccPath(pagesetup.press_profile);
    const SERVERVARIABLES& server = *KXGetVariables();
    return ICCColourspaceFromFile(chosen) == 0x434D594B ? chosen : server.icc_match_dir + "/" + server.match_profile;   // "CMYK"
}

} // namespace

std::unique_ptr<PAGEPLANES> PAGEPLANES::make(RIPJOBPAGE& page, const SCANLINEBUF& line, const PAGESETUP& pagesetup, bool keep_plates)
{
    auto planes = std::make_unique<PAGEPLANES>();
    planes->format = line;
    planes->source_ = line;
    planes->plates = scanlinebufColours(line);
    std::vector<CMYKCOLOUR> colours = KXPageToColourList(page);
    const bool separations = line.colourspace == CS_SEPARATIONS && line.bits >= 8 && colours.size() == planes->plates;
    if (separations)
        defineSpots(colours, pagesetup);
    for (CMYKCOLOUR& colour : colours)
        if (!colour.dotgain_key.isSet())
            colour.dotgain_key = dotgainOf(pagesetup, colour.band_type);

    std::vector<PLATE> all, painted;
    for (unsigned i = 0; i < planes->plates; ++i)
        all.push_back({i, i < colours.size() ? std::move(colours[i]) : CMYKCOLOUR{}});
    if (separations) {
        const auto device = std::stable_partition(all.begin(), all.end(), [&](const PLATE& plate) {
            std::vector<CMYKCOLOUR> one{plate.colour};
            return extractDeviceSpotColours(one, pagesetup.device_spots).empty();
        });
        std::vector<PLATE> spots(std::make_move_iterator(device), std::make_move_iterator(all.end()));
        all.erase(device, all.end());
        if (!keep_plates) {
            planes->format.colourspace = spaceOf(all);
            if (planes->format.colourspace == CS_SEPARATIONS && all.size() > 1) {
                painted = takeSpots(all);
                planes->format.colourspace = CS_CMYK;
            }
        }
        planes->plates = unsigned(all.size());
        planes->device_spots = unsigned(spots.size());
        all.insert(all.end(), std::make_move_iterator(spots.begin()), std::make_move_iterator(spots.end()));
    }

    // Whoever renders plates applies their dot gain; inks of a colour space get it here.
    const SERVER_COLOURSPACE space = planes->format.colourspace;
    planes->curves_.resize(all.size());
    for (unsigned i = 0; i < all.size(); ++i) {
        planes->from_.push_back(all[i].plane);
        planes->tables_.push_back(nullptr);
        if (i >= planes->plates || line.bits < 8 || space == CS_SEPARATIONS || isAdditiveColourspace(space))
            continue;
        if (auto curve = KXGetDBFileUsingKey(std::exchange(all[i].colour.dotgain_key, {}))) {
            planes->curves_[i] = std::move(*curve);
            planes->tables_[i] = curveTable(planes->curves_[i], line.bits);
        }
    }
    if (!painted.empty() && planes->paint(painted, pagesetup) != 0)
        return nullptr;
    if (scanlinebufHaveAlpha(line)) {
        planes->from_.push_back(line.channels - 1);
        planes->tables_.push_back(nullptr);
    }
    planes->format.channels = unsigned(planes->from_.size());
    if (separations)
        describe(page, all, line.bits);
    return planes;
}

int PAGEPLANES::paint(const std::vector<PLATE>& spots, const PAGESETUP& pagesetup)
{
    PLATESREQUEST request{.output_profile = pressProfile(pagesetup), .bits = source_.bits, .paint_over = true};
    for (const PLATE& spot : spots) {
        painted_.push_back(spot.plane);
        request.colours.push_back(spot.colour);
        request.dotgain.push_back(KXGetDBFileUsingKey(spot.colour.dotgain_key).value_or(KXDOTGAINCURVE{}));
    }
    painter_ = KX_PlatesRendererInitCMYKCOLOUR(request);
    if (painter_)
        return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot create spot colour renderer");
    return -1;
}

SERVER_COLOURSPACE PAGEPLANES::spaceOf(const std::vector<PLATE>& plates)
{
    RIPJOBPAGE page;
    for (const PLATE& plate : plates)
        page.colours.push_back(plate.colour);
    return fundamentalServerColourspace(page);
}

// Leaves cyan, magenta, yellow and black, of which some may be missing in the page.
std::vector<PAGEPLANES::PLATE> PAGEPLANES::takeSpots(std::vector<PLATE>& plates)
{
    std::vector<PLATE> process, spots;
    for (const BANDTYPE ink : {BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK})
        process.push_back({NO_PLANE, KXBandTypeToColour(ink).value_or(CMYKCOLOUR{})});
    for (PLATE& plate : plates) {
        const unsigned ink = plate.colour.band_type - BAND_CYAN;
        if (ink < process.size() && process[ink].plane == NO_PLANE)
            process[ink] = std::move(plate);
        else
            spots.push_back(std::move(plate));
    }
    plates = std::move(process);
    return spots;
}

void PAGEPLANES::describe(RIPJOBPAGE& page, const std::vector<PLATE>& plates, unsigned bits)
{
    std::vector<PAGEFILETYPE> types;
    page.colours.clear();
    for (const PLATE& plate : plates) {
        page.colours.push_back(plate.colour);
        types.push_back({plate.colour.channel, plate.colour.channel});
    }
    page.bits.assign(plates.size(), bits);
    if (!page.files.empty())
        page.files[0].plates = std::move(types);
}

bool PAGEPLANES::changes() const
{
    bool same = from_.size() == source_.channels && painted_.empty();
    for (unsigned i = 0; same && i < from_.size(); ++i)
        same = from_[i] == i && !tables_[i];
    return !same;
}

int PAGEPLANES::convert(const SCANLINEBUF& from, SCANLINEBUF& to) const
{
    const std::size_t plane = from.bytes_per_plane_line();
    for (unsigned i = 0; i < from_.size(); ++i)
        if (from_[i] == NO_PLANE)
            std::memset(to.plane(i), 0, plane);
        else
            applyLUT(from.plane(from_[i]), to.plane(i), from.width, tables_[i], from.bits);
    if (painted_.empty())
        return 0;
    SCRATCH scratch;
    std::uint8_t* const spots = scratch.bytes(plane * painted_.size());
    for (std::size_t i = 0; i < painted_.size(); ++i)
        std::memcpy(spots + i * plane, from.plane(painted_[i]), plane);
    return KX_PlatesRendererPaint(*painter_, CS_CMYK, to.pixels, plane, spots, plane, from.width);
}
