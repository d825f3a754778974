/*
 * Turns channel planes into the planes of a printer's plates and back, and derives white and clear
 * plates from planes of ink. Building a COLOURSEPS first pairs channels with plates, then works
 * out a curve for each plate that has a channel, and lastly takes the lookup tables and the lists
 * of spots. Conversion then only reads that object: a plate is its channel through its table, or
 * zero, with its spots laid over it. The strengths in hueOf steer both the curves and the way
 * back, so a change there alters both alike.
 */
#include "kxlib/colour/seps.h"

#include "kxlib/colour/lut.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/scratch.h"

#include <algorithm>
#include <cmath>
#include <cstring>

// The plates stand in the order of the printer's bands, which is also the order of the planes that
// a conversion writes. The channel count serves to size the copy made for a conversion in place.
class COLOURSEPS {
public:
    // A channel of -1 marks a plate that no channel feeds; spots may still print on it. One
    // channel may feed several plates, each through a different curve.
    struct PLATE {  // the channel that it prints, through its curve, and the device spots that come on top
        int channel = -1;
        KXDOTGAINCURVE curve;
        const void* table = nullptr;
        std::vector<unsigned> spots;
    };
    unsigned bits = 8, channels = 0;
    std::vector<PLATE> plates;
};
// The header leaves the class incomplete, so the deletion has to be compiled here, where its
// destructor is known.
void std::default_delete<COLOURSEPS>::operator()(COLOURSEPS* seps) const { delete seps; }

namespace {

// A strength below 1 is what marks an ink as a lighter one, both when channels are shared out and
// when inks are joined.
struct HUE {  // the ink whose channel prints it, and how much of that ink its solid stands for
    BANDTYPE main;
    double strength;
};
HUE hueOf(BANDTYPE type)
{
    switch (type) {
    case BAND_LIGHT_CYAN: return {BAND_CYAN, 0.35};
    case BAND_LIGHT_MAGENTA: return {BAND_MAGENTA, 0.35};
    case BAND_GREY: return {BAND_BLACK, 0.45};
    case BAND_LIGHT_GREY: return {BAND_BLACK, 0.20};
    case BAND_PALE_GREY: return {BAND_BLACK, 0.12};
    default: return {type, 1};
    }
}

// The part of one ink in a channel that several inks print: full where its own strength is reached, nothing from the
// next stronger one's on. Together they give the channel's tone.
KXDOTGAINCURVE partOf(double ink, std::vector<double> all, unsigned bits)
{
    // With black 1, grey 0.45 and light grey 0.20, tone 100 of 255 lies between the two greys:
    // light grey falls to (114.75 - 100) / 0.25 = 59 and grey rises to (100 - 51) / 0.25 = 196.
    // 0.20 * 59 + 0.45 * 196 gives 100 again.
    KXDOTGAINCURVE curve;
    // Strengths count relative to the strongest ink present. A light ink that has the channel to
    // itself thus becomes 1 and prints the tone unchanged.
    const double strongest = *std::max_element(all.begin(), all.end());
    double weaker = 0, stronger = 0;
    for (const double other : all) {
        // Both comparisons are strict, so inks of equal strength don't count as neighbours and
        // neither division below can be by zero. The weakest ink keeps 0 as its lower end.
        if (other < ink) weaker = std::max(weaker, other / strongest);
        if (other > ink) stronger = stronger == 0 ? other / strongest : std::min(stronger, other / strongest);
    }
    ink /= strongest;
    const unsigned top = bits == 16 ? 65535 : 255;
    const auto value = [&](unsigned v) {
        const double tone = double(v) / top;
        // For the strongest ink the tone never exceeds its strength of 1, so the second branch,
        // where `stronger` would still be 0, isn't reached. Tones beyond a neighbour give values
        // outside 0 to 1, which the clamp makes empty.
        const double part = tone <= ink ? (tone - weaker) / (ink - weaker) : (stronger - tone) / (stronger - ink);
        return std::lround(std::clamp(part, 0.0, 1.0) * top);
    };
    if (bits == 16) curve.table16.resize(65536);
    else curve.table.resize(256);
    for (unsigned v = 0; v <= top; ++v)
        if (bits == 16) curve.table16[v] = static_cast<std::uint16_t>(value(v));
        else curve.table[v] = static_cast<std::uint8_t>(value(v));
    return curve;
}

template <class Sample> constexpr std::uint32_t full = static_cast<Sample>(-1);

template <class Sample> void overprint(Sample* plate, const Sample* spot, unsigned pixels)
{
    for (unsigned x = 0; x < pixels; ++x) {
        // The sum has to be unsigned with 32 bits: 65535 * 65535 + 32767 just fits, while a signed
        // int would overflow.
        const std::uint32_t a = plate[x], b = spot[x];
        // Adding half of full rounds the product: 128 over 128 is 256 - 64 = 192. The result can't
        // pass full, since a full plate takes away exactly what the spot adds.
        plate[x] = static_cast<Sample>(a + b - (a * b + full<Sample> / 2) / full<Sample>);
    }
}

// `finish` makes a sample of the smallest, or heaviest, ink of a pixel.
template <class Sample, bool Heaviest, class Finish>
void fromInks(void* plate_, const void* inks_, unsigned count, unsigned pixels, Finish finish)
{
    // The plate must not overlap the inks, as the compiler is told that it doesn't.
    Sample* __restrict plate = static_cast<Sample*>(plate_);
    const Sample* __restrict inks = static_cast<const Sample*>(inks_);
    // The smallest ink is sought from full downwards, the heaviest from 0 upwards. Without planes
    // both start at 0, so that no ink counts as bare paper and the white for opaque media comes
    // out full.
    std::fill_n(plate, pixels, static_cast<Sample>(count && !Heaviest ? full<Sample> : 0));
    for (unsigned i = 0; i < count; ++i, inks += pixels)
        for (unsigned x = 0; x < pixels; ++x)
            plate[x] = Heaviest ? std::max(plate[x], inks[x]) : std::min(plate[x], inks[x]);
    for (unsigned x = 0; x < pixels; ++x) plate[x] = static_cast<Sample>(finish(plate[x]));
}

}  // namespace

double strengthOfInk(BANDTYPE type) { return hueOf(type).strength; }

bool EnsureCurveHasListofKXDOTGAINCURVE(const SEPARATIONTABLE& table)
{
    // The 8-bit table may come with a 16-bit one or alone, and the 16-bit one may stand alone; a
    // table of another length spoils the whole list.
    const auto usable = [](const KXDOTGAINCURVE& curve) {
        return (curve.table.size() == 256 && (curve.table16.empty() || curve.table16.size() == 65536)) ||
               (curve.table.empty() && curve.table16.size() == 65536);
    };
    return !table.curves.empty() && std::all_of(table.curves.begin(), table.curves.end(), usable);
}

std::unique_ptr<COLOURSEPS> colourSepsInitFromPaperprofile(const PAPERPROFILE& colourspace, const PAPERPROFILE& printer,
                                                           unsigned bits, const std::vector<CMYKCOLOUR>& device_spots)
{
    if ((bits != 8 && bits != 16) || colourspace.bands.empty() || printer.bands.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot separate %zu channels of %u bits into %zu inks", colourspace.bands.size(), bits,
              printer.bands.size());
        return nullptr;
    }
    std::unique_ptr<COLOURSEPS> seps(new COLOURSEPS);
    seps->bits = bits;
    seps->channels = static_cast<unsigned>(colourspace.bands.size());
    seps->plates.resize(printer.bands.size());

    // A channel prints the plate of its own type; of several of one type, the first prints the first.
    std::vector<bool> taken(colourspace.bands.size());
    // Exact matches for all plates come first, so that a light ink with a channel of its own is no
    // longer free when the hues are shared out below.
    for (std::size_t plate = 0; plate < printer.bands.size(); ++plate)
        for (std::size_t channel = 0; channel < taken.size() && seps->plates[plate].channel < 0; ++channel)
            if (!taken[channel] && colourspace.bands[channel].band_type == printer.bands[plate].band_type) {
                taken[channel] = true;
                seps->plates[plate].channel = static_cast<int>(channel);
            }
    // The lighter inks of its hue that have no channel of their own share it.
    for (std::size_t channel = 0; channel < taken.size(); ++channel) {
        const BANDTYPE type = colourspace.bands[channel].band_type;
        std::vector<std::size_t> sharing;
        std::vector<double> strengths;
        for (std::size_t plate = 0; plate < printer.bands.size(); ++plate) {
            const HUE hue = hueOf(printer.bands[plate].band_type);
            const int from = seps->plates[plate].channel;
            // A second plate of a full-strength type finds no channel here and stays without one,
            // because only strengths below 1 may share. A light ink goes to the first channel of
            // its hue, as its channel is then no longer negative.
            if (from == static_cast<int>(channel) || (from < 0 && hue.main == type && hue.strength < 1)) {
                seps->plates[plate].channel = static_cast<int>(channel);
                sharing.push_back(plate);
                strengths.push_back(hue.strength);
            }
        }
        // The curves need the strengths of all sharing inks, hence a second pass. A channel
        // without plates skips it, and partOf never sees an empty list.
        for (const std::size_t plate : sharing)
            seps->plates[plate].curve = partOf(hueOf(printer.bands[plate].band_type).strength, strengths, bits);
    }
    for (std::size_t plate = 0; plate < printer.bands.size(); ++plate) {
        // Taken only now that the curve has its final contents; a plate without a channel has an
        // empty curve, and its table is not used in the conversion.
        seps->plates[plate].table = curveTable(seps->plates[plate].curve, bits);
        for (std::size_t spot = 0; spot < device_spots.size(); ++spot)
            if (device_spots[spot].band_type == printer.bands[plate].band_type)
                seps->plates[plate].spots.push_back(static_cast<unsigned>(spot));
    }
    return seps;
}

// The destination needs room for one plane a plate, the source for one a channel; a buffer used
// for both must hold the larger number. Apart from being the same, the two must not overlap.
int colourSepsConvert(const COLOURSEPS& seps, const void* from, void* to, unsigned pixels, const void* spot_planes)
{
    const std::size_t plane = std::size_t{pixels} * seps.bits / 8;
    const auto* source = static_cast<const std::uint8_t*>(from);
    auto* destination = static_cast<std::uint8_t*>(to);
    SCRATCH scratch;
    // Plates are written in the printer's order, and one channel may be read for several of them,
    // so writing in place would destroy channels that are still needed.
    if (from == to) {
        auto* copy = scratch.bytes(plane * seps.channels);
        std::memcpy(copy, from, plane * seps.channels);
        source = copy;
    }
    for (const COLOURSEPS::PLATE& plate : seps.plates) {
        if (plate.channel >= 0)
            applyLUT(source + plane * static_cast<unsigned>(plate.channel), destination, pixels, plate.table,
                     seps.bits);
        else std::memset(destination, 0, plane);
        // Spots come after the channel, which overwrites the whole plane. Two spots of one type
        // both print, one over the other.
        if (spot_planes)
            for (const unsigned spot : plate.spots)
                KX_SpotColoursOverPrintToBuffer(
                    destination, static_cast<const std::uint8_t*>(spot_planes) + plane * spot, pixels, seps.bits);
        destination += plane;
    }
    return 0;
}

void joinLighterInks(const std::vector<CMYKCOLOUR>& colours, std::uint8_t* planes, std::size_t plane_bytes)
{
    for (std::size_t lighter = 0; lighter < colours.size(); ++lighter) {
        const HUE hue = hueOf(colours[lighter].band_type);
        const auto main = std::ranges::find(colours, hue.main, &CMYKCOLOUR::band_type);
        // A light ink whose main ink is not in the list keeps its plane. A strength of 1 means
        // that the ink is its own main, and going on would erase it.
        if (hue.strength == 1 || main == colours.end()) continue;
        std::uint8_t *from = planes + lighter * plane_bytes, *to = planes + (main - colours.begin()) * plane_bytes;
        // Full light grey over an empty black gives 0.20 * 255 = 51. Sums above 255 are cut off,
        // and several lighter inks are added and rounded one after the other.
        for (std::size_t x = 0; x < plane_bytes; ++x)
            to[x] = static_cast<std::uint8_t>(std::min(255L, std::lround(to[x] + hue.strength * from[x])));
        std::fill_n(from, plane_bytes, 0);
    }
}

void KX_SpotColoursOverPrintToBuffer(void* plate, const void* spot, unsigned pixels, unsigned bits)
{
    if (bits == 16) overprint(static_cast<std::uint16_t*>(plate), static_cast<const std::uint16_t*>(spot), pixels);
    else overprint(static_cast<std::uint8_t*>(plate), static_cast<const std::uint8_t*>(spot), pixels);
}

// Even the faintest ink gets full white below it: a heaviest ink of 1 gives 255, and 0 stays 0.
void autogenerateWhitePlateForClearMedia(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits)
{
    if (bits == 16)
        fromInks<std::uint16_t, true>(plate, inks, count, pixels, [](unsigned ink) { return ink ? 65535 : 0; });
    else fromInks<std::uint8_t, true>(plate, inks, count, pixels, [](unsigned ink) { return ink ? 255 : 0; });
}

// Inks of 10 and 30 on one pixel leave 255 - 10 = 245; a single missing ink makes the white full.
void autogenerateWhitePlateForOpaqueMedia(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits)
{
    if (bits == 16)
        fromInks<std::uint16_t, false>(plate, inks, count, pixels, [](unsigned ink) { return 65535 - ink; });
    else fromInks<std::uint8_t, false>(plate, inks, count, pixels, [](unsigned ink) { return 255 - ink; });
}

// The coating thins as the ink grows, from 255 at an ink of 1 to 128 at 255. Bare paper needs its
// own case, since the formula alone would give it the most.
void autogenerateClearCoatingPlate(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits)
{
    if (bits == 16)
        fromInks<std::uint16_t, true>(plate, inks, count, pixels,
                                      [](unsigned ink) { return ink ? 65535 - ink / 2 : 0; });
    else fromInks<std::uint8_t, true>(plate, inks, count, pixels, [](unsigned ink) { return ink ? 255 - ink / 2 : 0; });
}
