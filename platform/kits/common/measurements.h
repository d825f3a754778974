#pragma once
// What the stand-ins of instruments measure. The data may list it as "patches": [{"lab": [L, a, b], "spectrum":
// [...]}], which is repeated when the chart is longer. Otherwise patch i has L* = 95 - (i mod 90), a* = i mod 7 and b*
// = -(i mod 5). A patch without a spectrum has a flat one of L*/100.

#include "kits/common/kit.h"

#include <array>
#include <string>
#include <vector>

namespace standin {

// A list of the data, even an empty one, or else the default.
inline QJsonArray listOr(const QJsonValue& value, const QJsonArray& otherwise)
{
    return value.isArray() ? value.toArray() : otherwise;
}

std::array<double, 3> patchLab(const KIT& kit, unsigned patch);
// A listed spectrum that is too short goes on with its last value.
std::vector<double> patchSpectrum(const KIT& kit, unsigned patch, unsigned bands);

// The spectral columns of a CGATS text, 10 nm apart; a column is named by the prefix and its wavelength.
struct SPECTRALCOLUMNS {
    unsigned bands = 0;
    unsigned first_nm = 380;
    std::string prefix = "SPECTRAL_NM";
};

// A CGATS text with SAMPLE_ID (from 1), LAB_L, LAB_A and LAB_B of that many patches.
std::string cgats(const KIT& kit, unsigned patches, const SPECTRALCOLUMNS& spectral = {});

}  // namespace standin
