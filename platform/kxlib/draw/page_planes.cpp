#include "kxlib/draw/page_planes.h"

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
    // "CMYK"
    return ICCColourspaceFromFile(chosen) == 0x434D594B ? chosen : server.icc_match_dir + "/" + server.match_profile;
}

// Where the plate lies over what is there, both are seen.
template <class Sample>
void paintOver(Sample* __restrict to, const Sample* __restrict plate, unsigned width, float solid)
{
    constexpr float full = Sample(-1);
    for (unsigned x = 0; solid > 0 && x < width; ++x)
        to[x] = Sample(to[x] + plate[x] * solid * (1 - to[x] / full) + 0.5f);
}

}  // namespace

// The colours that the set-up gives to plates by their name; first those that replace a plate, name and all.
void PAGEPLANES::defineSpots(std::vector<PLATE>& plates, const PAGESETUP& pagesetup)
{
    const auto replacing = KXGetDBFileUsingKey(pagesetup.replace_colours_key);
    const auto known = KXGetDBFileUsingKey(pagesetup.special_colours_key);
    const auto take = [](PLATE& plate, const std::optional<std::vector<KXCOMBOCOLOUR>>& colours,
                         std::string KXCOMBOCOLOUR::*name) {
        if (!colours) return;
        const auto colour = std::find_if(colours->begin(), colours->end(), [&](const KXCOMBOCOLOUR& each) {
            return isSameInkName(each.*name, plate.colour.name);
        });
        if (colour == colours->end()) return;
        const CMYKCOLOUR before = std::exchange(plate.colour, KXCOMBOCOLOURToCMYKCOLOUR(*colour));
        plate.colour.channel = before.channel;
        if (!plate.colour.dotgain_key.isSet()) plate.colour.dotgain_key = before.dotgain_key;
        plate.printer_inks = !(colour->flags & (COLOUR_LAB | COLOUR_RGB));
    };
    for (PLATE& plate : plates) {
        take(plate, replacing, &KXCOMBOCOLOUR::source_name);
        if (plate.colour.channel >= SEP_EXTRA) take(plate, known, &KXCOMBOCOLOUR::name);
    }
}

std::unique_ptr<PAGEPLANES> PAGEPLANES::make(RIPJOBPAGE& page, const SCANLINEBUF& line, const PAGESETUP& pagesetup,
                                             const PAPERPROFILE* colourspace_profile, bool keep_plates)
{
    auto planes = std::make_unique<PAGEPLANES>();
    planes->format = line;
    planes->source_ = line;
    planes->plates = scanlinebufColours(line);
    std::vector<CMYKCOLOUR> colours = KXPageToColourList(page);
    const bool separations = line.colourspace == CS_SEPARATIONS && line.bits >= 8 && colours.size() == planes->plates;
    std::vector<PLATE> all, painted;
    for (unsigned i = 0; i < planes->plates; ++i)
        all.push_back({i, i < colours.size() ? std::move(colours[i]) : CMYKCOLOUR{}});
    if (separations) defineSpots(all, pagesetup);
    for (PLATE& plate : all)
        if (!plate.colour.dotgain_key.isSet()) plate.colour.dotgain_key = dotgainOf(pagesetup, plate.colour.band_type);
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
                planes->addSecondSet(all, painted, pagesetup, colourspace_profile);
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
        if (i >= planes->plates || line.bits < 8 || space == CS_SEPARATIONS || isAdditiveColourspace(space)) continue;
        if (auto curve = KXGetDBFileUsingKey(std::exchange(all[i].colour.dotgain_key, {}))) {
            planes->curves_[i] = std::move(*curve);
            planes->tables_[i] = curveTable(planes->curves_[i], line.bits);
        }
    }
    if (!painted.empty() && planes->paint(painted, pagesetup) != 0) return nullptr;
    if (scanlinebufHaveAlpha(line)) {
        planes->from_.push_back(line.channels - 1);
        planes->tables_.push_back(nullptr);
    }
    planes->format.channels = unsigned(planes->from_.size());
    if (separations) describe(page, all, line.bits);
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
    if (painter_) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot create spot colour renderer");
    return -1;
}

SERVER_COLOURSPACE PAGEPLANES::spaceOf(const std::vector<PLATE>& plates)
{
    RIPJOBPAGE page;
    for (const PLATE& plate : plates) page.colours.push_back(plate.colour);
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
        if (ink < process.size() && process[ink].plane == NO_PLANE) process[ink] = std::move(plate);
        else spots.push_back(std::move(plate));
    }
    plates = std::move(process);
    return spots;
}

void PAGEPLANES::addSecondSet(std::vector<PLATE>& plates, std::vector<PLATE>& spots, const PAGESETUP& pagesetup,
                              const PAPERPROFILE* colourspace_profile)
{
    std::vector<CMYKCOLOUR> inks;  // of the printer's colour space
    SERVER_COLOURSPACE both = CS_CMYK_AND_CMYK, second = CS_CMYK;
    switch (pagesetup.colourspace) {
    case CS_CMYK:
    case CS_SIX_COLOUR: break;
    case CS_HEXACHROME:
        both = CS_CMYK_AND_HEXACHROME;
        second = CS_HEXACHROME;
        break;
    case CS_CMYKRGB:
        both = CS_CMYK_AND_CMYKRGB;
        second = CS_CMYKRGB;
        break;
    case CS_CMYKNCOLOUR:
        if (!colourspace_profile) return;
        both = CS_CMYK_AND_NCOLOUR;
        inks = PaperprofileToColourList(*colourspace_profile);
        break;
    default: return;
    }
    for (unsigned i = 0; both != CS_CMYK_AND_NCOLOUR && i < NumberofBandsFromColourSpace(second); ++i)
        inks.push_back(KXBandTypeToColour(bandTypeFromColourspaceAndChannel(second, i)).value_or(CMYKCOLOUR{}));

    const auto own =
        std::stable_partition(spots.begin(), spots.end(), [](const PLATE& spot) { return !spot.printer_inks; });
    for (auto spot = own; spot != spots.end(); ++spot) {
        const CMYKCOLOUR& colour = spot->colour;
        const float full = colour.flags & COLOUR_16BIT ? 65535 : 255;
        SECONDPAINT paint{spot->plane, std::vector<float>(inks.size())};
        for (std::size_t i = 0; i < inks.size(); ++i)
            if (colour.flags & COLOUR_NCOLOUR)
                paint.solid[i] = i < colour.ncolour.size() ? float(colour.ncolour[i]) / full : 0;
            else if (inks[i].band_type >= BAND_CYAN && inks[i].band_type <= BAND_BLACK)
                paint.solid[i] = float(colour.device[inks[i].band_type % 4]) / full;  // K, C, M, Y
        second_.push_back(std::move(paint));
    }
    spots.erase(own, spots.end());
    if (second_.empty()) return;
    for (CMYKCOLOUR& ink : inks) plates.push_back({NO_PLANE, std::move(ink)});
    format.colourspace = both;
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
    if (!page.files.empty()) page.files[0].plates = std::move(types);
}

bool PAGEPLANES::changes() const
{
    bool same = from_.size() == source_.channels && painted_.empty() && second_.empty();
    for (unsigned i = 0; same && i < from_.size(); ++i) same = from_[i] == i && !tables_[i];
    return !same;
}

int PAGEPLANES::convert(const SCANLINEBUF& from, SCANLINEBUF& to) const
{
    const std::size_t plane = from.bytes_per_plane_line();
    for (unsigned i = 0; i < from_.size(); ++i)
        if (from_[i] == NO_PLANE) std::memset(to.plane(i), 0, plane);
        else applyLUT(from.plane(from_[i]), to.plane(i), from.width, tables_[i], from.bits);
    for (const SECONDPAINT& paint : second_)
        for (unsigned i = 0; i < paint.solid.size(); ++i)
            if (from.bits == 16)
                paintOver(reinterpret_cast<std::uint16_t*>(to.plane(4 + i)),
                          reinterpret_cast<const std::uint16_t*>(from.plane(paint.plane)), from.width, paint.solid[i]);
            else paintOver(to.plane(4 + i), from.plane(paint.plane), from.width, paint.solid[i]);
    if (painted_.empty()) return 0;
    SCRATCH scratch;
    std::uint8_t* const spots = scratch.bytes(plane * painted_.size());
    for (std::size_t i = 0; i < painted_.size(); ++i) std::memcpy(spots + i * plane, from.plane(painted_[i]), plane);
    return KX_PlatesRendererPaint(*painter_, CS_CMYK, to.pixels, plane, spots, plane, from.width);
}
