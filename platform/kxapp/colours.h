#pragma once
// Making and asking colour records. Percentages are limited to 0 to 100, and channels to what their width holds.

#include "kxlib/colour/colours.h"

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace SwatchImporter {
KXCOMBOCOLOUR getComboLAB(const std::string& name, double L, double a, double b);
KXCOMBOCOLOUR getComboCMYKFromPercent(const std::string& name, double c, double m, double y, double k, bool sixteenBit);
KXCOMBOCOLOUR getComboRGB(const std::string& name, unsigned r, unsigned g, unsigned b, bool sixteenBit);
KXCOMBOCOLOUR getComboNColour(const std::string& name, std::vector<std::uint16_t> values, bool sixteenBit);
// The result is an L*a*b* colour of 0, 0, 0 whose measurement holds the spectrum alone. Wavelengths are nanometres.
KXCOMBOCOLOUR getComboSpectrum(const std::string& name, double first_wavelength, double step,
                               std::vector<double> values);
// The result is whichever colour exists. Of both it is the first, measured with its own L*a*b* and the other's
// spectrum.
std::optional<KXCOMBOCOLOUR> joinLabAndSpectrum(std::optional<KXCOMBOCOLOUR> lab,
                                                std::optional<KXCOMBOCOLOUR> spectrum);
}  // namespace SwatchImporter

namespace KXCOMBOCOLOUR_CC {
bool isCMYK(const KXCOMBOCOLOUR&), isLab(const KXCOMBOCOLOUR&), isRGB(const KXCOMBOCOLOUR&),
    isNColour(const KXCOMBOCOLOUR&);
bool is16bit(const KXCOMBOCOLOUR&), isHeader(const KXCOMBOCOLOUR&);  // header: a spot ink with tints on substrate
unsigned countCMYK(std::span<const KXCOMBOCOLOUR>), countLab(std::span<const KXCOMBOCOLOUR>);
unsigned countRGB(std::span<const KXCOMBOCOLOUR>), countNColour(std::span<const KXCOMBOCOLOUR>);
bool allMeasured(std::span<const KXCOMBOCOLOUR>);  // false for an empty list
bool allMeasuredSpectral(std::span<const KXCOMBOCOLOUR>);
void ensure16bit(KXCOMBOCOLOUR&);                                       // 8-bit channels x 257, sets COLOUR_16BIT
void setLabMultiTintName(KXCOMBOCOLOUR& tint, const std::string& ink);  // "<ink> <tint>%"
}  // namespace KXCOMBOCOLOUR_CC

namespace KXColourUtil {
std::uint16_t percentTo16bit(double percent);
std::uint64_t encodeCMYK16bitFromPercent(double c, double m, double y, double k);
std::uint64_t encodeRGB(unsigned r, unsigned g, unsigned b, bool sixteenBit = false);  // low byte (16 bits) of each
std::array<double, 4> decodeCMYKToPercent(std::uint64_t value, bool sixteenBit);
std::array<unsigned, 3> decodeRGB(std::uint64_t value, bool sixteenBit);
}  // namespace KXColourUtil

// This copies L*, a* and b* between colours and measurements.
template <class From, class To> void copyLab(const From& from, To& to)
{
    to.L = from.L;
    to.a = from.a;
    to.b = from.b;
}
