/*
 * Builds colour records from percentages, channel values and spectra, and converts between
 * channels and one packed 64-bit number. pack and unpack are the two directions of that, and both
 * must be told the same width: the number itself doesn't show it, only COLOUR_16BIT in the record
 * does. The questions about a colour's kind put it into exactly one of four, and the counts rest
 * on them.
 */
#include "kxapp/colours.h"

#include <algorithm>

namespace {

unsigned largestValue(bool sixteenBit) { return sixteenBit ? 0xFFFF : 0xFF; }
unsigned widthFlag(bool sixteenBit) { return sixteenBit ? unsigned{COLOUR_16BIT} : 0; }

unsigned channelFromPercent(double percent, bool sixteenBit)
{
    // Written this way round, the test also sends NaN to 0; it would pass `percent <= 0` and reach
    // the cast.
    if (!(percent > 0)) return 0;
    if (percent >= 100) return largestValue(sixteenBit);
    // The added 0.5 rounds to the nearest channel value: in 8 bits 50 % is 127.5 and gives 128,
    // and 25 % is 63.75 and gives 64.
    return static_cast<unsigned>((sixteenBit ? percent * 655.35 : percent * 255 / 100) + 0.5);
}

// The first channel is the most significant.
std::uint64_t pack(std::initializer_list<unsigned> channels, bool sixteenBit)
{
    std::uint64_t packed = 0;
    for (const unsigned channel : channels)
        packed = packed << (sixteenBit ? 16 : 8) | (channel & largestValue(sixteenBit));
    return packed;
}

// Channels come off the low end, so the last is filled first: 0x010203 with three 8-bit channels
// gives 1, 2, 3. Asked for four, it gives 0, 1, 2, 3.
template <std::size_t Count> std::array<unsigned, Count> unpack(std::uint64_t packed, bool sixteenBit)
{
    std::array<unsigned, Count> channels;
    for (std::size_t i = Count; i-- > 0; packed >>= sixteenBit ? 16 : 8)
        channels[i] = packed & largestValue(sixteenBit);
    return channels;
}

std::uint64_t packPercents(double c, double m, double y, double k, bool sixteenBit)
{
    const auto channel = [&](double percent) { return channelFromPercent(percent, sixteenBit); };
    return pack({channel(c), channel(m), channel(y), channel(k)}, sixteenBit);
}

}  // namespace

namespace SwatchImporter {

KXCOMBOCOLOUR getComboLAB(const std::string& name, double L, double a, double b)
{
    return {.name = name, .flags = COLOUR_LAB, .L = L, .a = a, .b = b};
}

KXCOMBOCOLOUR getComboCMYKFromPercent(const std::string& name, double c, double m, double y, double k, bool sixteenBit)
{
    return {.name = name, .flags = widthFlag(sixteenBit), .device = packPercents(c, m, y, k, sixteenBit)};
}

KXCOMBOCOLOUR getComboRGB(const std::string& name, unsigned r, unsigned g, unsigned b, bool sixteenBit)
{
    // pack only masks, so the channels are limited before it: 256 in 8 bits becomes 255 here,
    // where the mask alone would make it 0.
    const unsigned largest = largestValue(sixteenBit);
    return {.name = name,
            .flags = COLOUR_RGB | widthFlag(sixteenBit),
            .device = pack({std::min(r, largest), std::min(g, largest), std::min(b, largest)}, sixteenBit)};
}

KXCOMBOCOLOUR getComboNColour(const std::string& name, std::vector<std::uint16_t> values, bool sixteenBit)
{
    for (std::uint16_t& value : values) value = std::min<unsigned>(value, largestValue(sixteenBit));
    return {.name = name, .flags = COLOUR_NCOLOUR | widthFlag(sixteenBit), .ncolour = std::move(values)};
}

KXCOMBOCOLOUR getComboSpectrum(const std::string& name, double first_wavelength, double step,
                               std::vector<double> values)
{
    // The zeros only fill the record. The measurement goes without SPECTRO_HAS_LAB, so they don't
    // pass for measured values.
    KXCOMBOCOLOUR colour = getComboLAB(name, 0, 0, 0);
    colour.measurements.push_back({.flags = SPECTRO_HAS_SPECTRUM,
                                   .first_wavelength = first_wavelength,
                                   .wavelength_step = step,
                                   .values = std::move(values)});
    return colour;
}

std::optional<KXCOMBOCOLOUR> joinLabAndSpectrum(std::optional<KXCOMBOCOLOUR> lab, std::optional<KXCOMBOCOLOUR> spectrum)
{
    if (!lab) return spectrum;
    if (!spectrum) return lab;
    // The name, the flags and the L*a*b* values stay those of the first colour, but measurements
    // it had of its own are replaced. SPECTRO_HAS_LAB is added to the flags, which keeps the
    // spectrum marked.
    lab->measurements = std::move(spectrum->measurements);
    for (SPECTROMEASUREMENT& measurement : lab->measurements) {
        measurement.flags |= SPECTRO_HAS_LAB;
        copyLab(*lab, measurement);
    }
    return lab;
}

}  // namespace SwatchImporter

namespace KXCOMBOCOLOUR_CC {

// A record with several kind flags has one kind still: L*a*b* goes before RGB, and RGB before
// n-colour. CMYK has no flag of its own and is what remains when the three are absent.
bool isLab(const KXCOMBOCOLOUR& colour) { return colour.flags & COLOUR_LAB; }
bool isRGB(const KXCOMBOCOLOUR& colour) { return !isLab(colour) && (colour.flags & COLOUR_RGB); }
bool isNColour(const KXCOMBOCOLOUR& colour)
{
    return !isLab(colour) && !isRGB(colour) && (colour.flags & COLOUR_NCOLOUR);
}
bool isCMYK(const KXCOMBOCOLOUR& colour) { return !(colour.flags & (COLOUR_LAB | COLOUR_RGB | COLOUR_NCOLOUR)); }
bool is16bit(const KXCOMBOCOLOUR& colour) { return colour.flags & COLOUR_16BIT; }
bool isHeader(const KXCOMBOCOLOUR& colour) { return !colour.substrate_tints.empty(); }

unsigned countCMYK(std::span<const KXCOMBOCOLOUR> colours) { return std::ranges::count_if(colours, isCMYK); }
unsigned countLab(std::span<const KXCOMBOCOLOUR> colours) { return std::ranges::count_if(colours, isLab); }
unsigned countRGB(std::span<const KXCOMBOCOLOUR> colours) { return std::ranges::count_if(colours, isRGB); }
unsigned countNColour(std::span<const KXCOMBOCOLOUR> colours) { return std::ranges::count_if(colours, isNColour); }

bool allMeasured(std::span<const KXCOMBOCOLOUR> colours)
{
    // none_of is true for an empty list, so that case needs its own test.
    return !colours.empty() &&
           std::ranges::none_of(colours, [](const KXCOMBOCOLOUR& colour) { return colour.measurements.empty(); });
}

bool allMeasuredSpectral(std::span<const KXCOMBOCOLOUR> colours)
{
    // allMeasured has to come first, because front() on an empty list of measurements is
    // undefined. Only the first measurement of a colour is asked for its spectrum.
    return allMeasured(colours) && std::ranges::all_of(colours, [](const KXCOMBOCOLOUR& colour) {
               return (colour.measurements.front().flags & SPECTRO_HAS_SPECTRUM) != 0;
           });
}

void ensure16bit(KXCOMBOCOLOUR& colour)
{
    // Without this return a second call would scale the channels again.
    if (is16bit(colour)) return;
    // An RGB value is packed like a CMYK value without its first channel.
    const auto channels = unpack<4>(colour.device, false);
    // 257 is 65535 / 255, so the full 255 becomes the full 65535, and 128 becomes 32896. For RGB
    // the first channel is 0 and stays so.
    colour.device = pack({channels[0] * 257, channels[1] * 257, channels[2] * 257, channels[3] * 257}, true);
    for (std::uint16_t& value : colour.ncolour) value *= 257;
    colour.flags |= COLOUR_16BIT;
}

void setLabMultiTintName(KXCOMBOCOLOUR& tint, const std::string& ink)
{
    tint.name = ink + ' ' + std::to_string(tint.tint) + '%';
}

}  // namespace KXCOMBOCOLOUR_CC

namespace KXColourUtil {

std::uint16_t percentTo16bit(double percent) { return channelFromPercent(percent, true); }

std::uint64_t encodeCMYK16bitFromPercent(double c, double m, double y, double k)
{
    return packPercents(c, m, y, k, true);
}

std::uint64_t encodeRGB(unsigned r, unsigned g, unsigned b, bool sixteenBit) { return pack({r, g, b}, sixteenBit); }

std::array<double, 4> decodeCMYKToPercent(std::uint64_t value, bool sixteenBit)
{
    std::array<double, 4> percents;
    // Channels are whole numbers, so a percentage doesn't come back exactly: 50 % is stored in 8
    // bits as 128, which gives about 50.2.
    std::ranges::transform(unpack<4>(value, sixteenBit), percents.begin(),
                           [&](unsigned channel) { return channel * 100.0 / largestValue(sixteenBit); });
    return percents;
}

std::array<unsigned, 3> decodeRGB(std::uint64_t value, bool sixteenBit) { return unpack<3>(value, sixteenBit); }

}  // namespace KXColourUtil
