/*
 * Turns measurements into colours: it reads patches from CGATS text and computes L*a*b* or XYZ
 * from spectra. The reader finds the columns of a table, makes a colour of each row, brings
 * reflectances to fractions and computes L*a*b* only where the table has none. Both spectral
 * functions share one summation over the observer table, which either lights a surface with D50 or
 * takes the values as light themselves. Spectra it can't use are refused with false, which the
 * reader turns into an empty list.
 */
#include "kxlib/colour/measure.h"

#include "kxlib/colour/profile.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdlib>
#include <strings.h>

namespace {

// CIE 1931 observer of 2 degrees, 360 to 830 nm in steps of 5: x, y, z. Below 360 nm the eye sees nothing.
constexpr double observer[95][3] = {
    {0.0001299, 3.917e-06, 0.0006061},
    {0.0002321, 6.965e-06, 0.001086},
    {0.0004149, 1.239e-05, 0.001946},
    {0.0007416, 2.202e-05, 0.003486},
    {0.001368, 3.9e-05, 0.00645},
    {0.002236, 6.4e-05, 0.01055},
    {0.004243, 0.00012, 0.02005},
    {0.00765, 0.000217, 0.03621},
    {0.01431, 0.000396, 0.06785},
    {0.02319, 0.00064, 0.1102},
    {0.04351, 0.00121, 0.2074},
    {0.07763, 0.00218, 0.3713},
    {0.13438, 0.004, 0.6456},
    {0.21477, 0.0073, 1.03905},
    {0.2839, 0.0116, 1.3856},
    {0.3285, 0.01684, 1.62296},
    {0.34828, 0.023, 1.74706},
    {0.34806, 0.0298, 1.7826},
    {0.3362, 0.038, 1.77211},
    {0.3187, 0.048, 1.7441},
    {0.2908, 0.06, 1.6692},
    {0.2511, 0.0739, 1.5281},
    {0.19536, 0.09098, 1.28764},
    {0.1421, 0.1126, 1.0419},
    {0.09564, 0.13902, 0.81295},
    {0.05795, 0.1693, 0.6162},
    {0.03201, 0.20802, 0.46518},
    {0.0147, 0.2586, 0.3533},
    {0.0049, 0.323, 0.272},
    {0.0024, 0.4073, 0.2123},
    {0.0093, 0.503, 0.1582},
    {0.0291, 0.6082, 0.1117},
    {0.06327, 0.71, 0.07825},
    {0.1096, 0.7932, 0.05725},
    {0.1655, 0.862, 0.04216},
    {0.22575, 0.91485, 0.02984},
    {0.2904, 0.954, 0.0203},
    {0.3597, 0.9803, 0.0134},
    {0.43345, 0.99495, 0.00875},
    {0.51205, 1, 0.00575},
    {0.5945, 0.995, 0.0039},
    {0.6784, 0.9786, 0.00275},
    {0.7621, 0.952, 0.0021},
    {0.8425, 0.9154, 0.0018},
    {0.9163, 0.87, 0.00165},
    {0.9786, 0.8163, 0.0014},
    {1.0263, 0.757, 0.0011},
    {1.0567, 0.6949, 0.001},
    {1.0622, 0.631, 0.0008},
    {1.0456, 0.5668, 0.0006},
    {1.0026, 0.503, 0.00034},
    {0.9384, 0.4412, 0.00024},
    {0.85445, 0.381, 0.00019},
    {0.7514, 0.321, 0.0001},
    {0.6424, 0.265, 5e-05},
    {0.5419, 0.217, 3e-05},
    {0.4479, 0.175, 2e-05},
    {0.3608, 0.1382, 1e-05},
    {0.2835, 0.107, 0},
    {0.2187, 0.0816, 0},
    {0.1649, 0.061, 0},
    {0.1212, 0.04458, 0},
    {0.0874, 0.032, 0},
    {0.0636, 0.0232, 0},
    {0.04677, 0.017, 0},
    {0.0329, 0.01192, 0},
    {0.0227, 0.00821, 0},
    {0.01584, 0.005723, 0},
    {0.0113592, 0.004102, 0},
    {0.00811092, 0.002929, 0},
    {0.00579035, 0.002091, 0},
    {0.00410946, 0.001484, 0},
    {0.00289933, 0.001047, 0},
    {0.00204919, 0.00074, 0},
    {0.00143997, 0.00052, 0},
    {0.000999949, 0.0003611, 0},
    {0.000690079, 0.0002492, 0},
    {0.000476021, 0.0001719, 0},
    {0.000332301, 0.00012, 0},
    {0.000234826, 8.48e-05, 0},
    {0.000166151, 6e-05, 0},
    {0.000117413, 4.24e-05, 0},
    {8.30753e-05, 3e-05, 0},
    {5.87065e-05, 2.12e-05, 0},
    {4.15099e-05, 1.499e-05, 0},
    {2.93533e-05, 1.06e-05, 0},
    {2.06738e-05, 7.4657e-06, 0},
    {1.45598e-05, 5.2578e-06, 0},
    {1.0254e-05, 3.7029e-06, 0},
    {7.22146e-06, 2.6078e-06, 0},
    {5.08587e-06, 1.8366e-06, 0},
    {3.58165e-06, 1.2934e-06, 0},
    {2.52253e-06, 9.1093e-07, 0},
    {1.77651e-06, 6.4153e-07, 0},
    {1.25114e-06, 4.5181e-07, 0},
};
// CIE illuminant D50, in steps of 10; between them it is linear by definition.
constexpr double d50[48] = {
    23.9413, 26.9606, 24.4875, 29.8697, 49.308,  56.5128, 60.0338, 57.8175, 74.8249, 87.2478, 90.6128, 91.3681,
    95.109,  91.9627, 95.7241, 96.6143, 97.128,  102.101, 100.753, 102.318, 100,     97.7364, 98.9184, 93.498,
    97.6884, 99.2687, 99.0419, 95.7221, 98.8578, 95.6667, 98.1921, 103.001, 99.1337, 87.3818, 91.6028, 92.8894,
    76.8547, 86.5105, 92.5804, 78.2283, 57.6934, 82.9213, 78.2757, 79.543,  73.4017, 63.9027, 70.7816, 74.44,
};

// The value at a wavelength: cubic between the measured ones. Beyond them a surface goes on as it ends, a light is
// dark.
double valueAt(std::span<const double> values, double place, bool emissive)
{
    const int last = static_cast<int>(values.size()) - 1;
    // `place` counts in samples from the first one, so 405 nm in a spectrum from 380 nm in steps
    // of 10 is place 2.5.
    if (emissive && (place < 0 || place > last)) return 0;
    const int below = static_cast<int>(std::floor(place));
    const double t = place - below;
    // The clamp lets the cubic ask for neighbours beyond either end, where it gets the end value
    // again.
    const auto at = [&](int i) { return values[static_cast<std::size_t>(std::clamp(i, 0, last))]; };
    if (t == 0) return at(below);
    // A Catmull-Rom curve through b and c, with slopes taken from their neighbours. Halfway it
    // gives (9 * (b + c) - a - d) / 16.
    const double a = at(below - 1), b = at(below), c = at(below + 1), d = at(below + 2);
    return b + 0.5 * t * (c - a + t * (2 * a - 5 * b + 4 * c - d + t * (3 * (b - c) + d - a)));
}

// Sums spectrum times observer at 95 wavelengths. A surface is scaled so that one reflecting
// everything has Y = 1; a light keeps its absolute scale. When it returns false, xyz has not been
// touched.
bool toXYZ(std::span<const double> values, int first_nm, int step_nm, bool emissive, double xyz[3])
{
    // The steps that pass are 1, 2, 4, 5, 10 and 20 nm. Testing for less than 1 first keeps the
    // remainder from dividing by zero, and the last wavelength is worked out in double so that a
    // long spectrum can't overflow an int.
    if (values.empty() || step_nm < 1 || 20 % step_nm != 0 || first_nm < 340 ||
        first_nm + (static_cast<double>(values.size()) - 1) * step_nm > 830)
        return false;
    // A single NaN or infinity would spread through the sums into all three results.
    if (!std::all_of(values.begin(), values.end(), [](double value) { return std::isfinite(value); })) return false;
    double white = 0;
    std::fill_n(xyz, 3, 0.0);
    for (std::size_t i = 0; i < std::size(observer); ++i) {
        // An even i hits a D50 entry, which is averaged with itself; an odd one falls between two.
        // At 365 nm, i = 1, it is the mean of 23.9413 and 26.9606.
        const double light = emissive ? 1 : (d50[i / 2] + d50[(i + 1) / 2]) / 2;
        const double value =
            light * valueAt(values, (360.0 + 5.0 * static_cast<double>(i) - first_nm) / step_nm, emissive);
        for (int k = 0; k < 3; ++k) xyz[k] += value * observer[i][k];
        // This is the Y of a surface reflecting everything under the same light, the divisor for
        // reflectances below.
        white += light * observer[i][1];
    }
    for (int k = 0; k < 3; ++k) xyz[k] *= emissive ? 683 * 5 / 100.0 : 1 / white;  // 683 lumens a watt
    return true;
}

// Where a table keeps its values, as column indices; -1 stands for a column that is absent.
struct COLUMNS {
    int lab[3] = {-1, -1, -1}, name = -1;
    std::vector<std::pair<int, int>> spectrum;  // wavelength and column
    bool hasLab() const { return lab[0] >= 0 && lab[1] >= 0 && lab[2] >= 0; }
    // Taken from the first two wavelengths, so it means something only once the spectrum is
    // sorted. With a single wavelength it is 0, which toXYZ refuses.
    int step() const { return spectrum.size() < 2 ? 0 : spectrum[1].first - spectrum[0].first; }
};

// LAB_L or LAB_L_M0; SPEC_380, SPECTRAL_NM380, NM_380, R_380 ...
COLUMNS columnsOf(cmsHANDLE text)
{
    COLUMNS columns;
    char** names = nullptr;
    const int count = cmsIT8EnumDataFormat(text, &names);
    for (int i = 0; i < count; ++i) {
        if (!names[i]) continue;
        const std::string_view name = names[i];
        // Comparing five characters lets a suffix such as _M0 through. The first matching column
        // wins, so later sets of L*a*b* in the same table are ignored.
        for (int k = 0; k < 3; ++k)
            if (columns.lab[k] < 0 &&
                strncasecmp(names[i], std::array{"LAB_L", "LAB_A", "LAB_B"}[static_cast<std::size_t>(k)], 5) == 0)
                columns.lab[k] = i;
        if (columns.name < 0 && (strcasecmp(names[i], "SAMPLE_NAME") == 0 || strcasecmp(names[i], "SAMPLE_ID") == 0))
            columns.name = i;
        // Index of the first trailing digit: 5 for "SPEC_380", from where atoi reads 380. A name
        // without trailing digits gives its own length, and one of digits alone gives 0, as npos +
        // 1 wraps round.
        const std::size_t digits = name.find_last_not_of("0123456789") + 1;
        const bool spectral = strncasecmp(names[i], "SPEC", 4) == 0 || strncasecmp(names[i], "NM", 2) == 0 ||
                              strncasecmp(names[i], "R_", 2) == 0;
        if (spectral && digits < name.size()) columns.spectrum.emplace_back(std::atoi(names[i] + digits), i);
    }
    // Columns may stand in any order in the text; each wavelength carries its column along.
    std::sort(columns.spectrum.begin(), columns.spectrum.end());
    // Only one step is stored for a measurement, so an uneven spectrum is dropped whole: 380, 390,
    // 410 fails at the gap of 20. Clearing it also ends the loop.
    for (std::size_t i = 1; i < columns.spectrum.size(); ++i)
        if (columns.spectrum[i].first - columns.spectrum[i - 1].first != columns.step()) columns.spectrum.clear();
    return columns;
}

// Without L*a*b* columns the colour is already flagged COLOUR_LAB here, though its L, a and b are
// filled in only later by labFromSpectrum.
KXCOMBOCOLOUR colourOfRow(cmsHANDLE text, const COLUMNS& columns, int row)
{
    KXCOMBOCOLOUR colour{.flags = COLOUR_LAB};
    if (const char* name = columns.name >= 0 ? cmsIT8GetDataRowCol(text, row, columns.name) : nullptr)
        colour.name = name;
    if (columns.hasLab()) {
        colour.L = cmsIT8GetDataRowColDbl(text, row, columns.lab[0]);
        colour.a = cmsIT8GetDataRowColDbl(text, row, columns.lab[1]);
        colour.b = cmsIT8GetDataRowColDbl(text, row, columns.lab[2]);
    }
    if (columns.spectrum.empty()) return colour;
    SPECTROMEASUREMENT& measured = colour.measurements.emplace_back();
    measured.flags = SPECTRO_HAS_SPECTRUM;
    measured.first_wavelength = columns.spectrum[0].first;
    measured.wavelength_step = columns.step();
    for (const auto& [wavelength, column] : columns.spectrum)
        measured.values.push_back(cmsIT8GetDataRowColDbl(text, row, column));
    return colour;
}

// Reflectances come as fractions or as percentages.
void spectraToFractions(std::vector<KXCOMBOCOLOUR>& colours)
{
    // Needs a measurement with at least one value in every colour, which holds because it is
    // called only when the table has spectral columns.
    const auto above = [](const KXCOMBOCOLOUR& colour) { return std::ranges::max(colour.measurements[0].values) > 5; };
    if (std::ranges::none_of(colours, above)) return;
    // One value above 5 settles the scale for the whole table. Judged by itself, a black patch
    // peaking at 3.2 percent would pass for fractions; beside a white of 85 it becomes 0.032.
    for (KXCOMBOCOLOUR& colour : colours)
        for (double& value : colour.measurements[0].values) value /= 100;
}

// Expects the values as fractions already, so spectraToFractions has to run before it.
bool labFromSpectrum(KXCOMBOCOLOUR& colour)
{
    const SPECTROMEASUREMENT& measured = colour.measurements[0];
    double lab[3];
    if (!KXCMS_spectralToLab(measured.values, static_cast<int>(measured.first_wavelength),
                             static_cast<int>(measured.wavelength_step), lab)) {
        KXLOG(LOG_LEVEL_ERROR, "The spectra from %g nm in steps of %g nm can't be used", measured.first_wavelength,
              measured.wavelength_step);
        return false;
    }
    colour.L = lab[0];
    colour.a = lab[1];
    colour.b = lab[2];
    return true;
}

}  // namespace

// Uses the first table that has rows and either L*a*b* or a usable spectrum. At most patches + 1
// rows are read, so a result longer than `patches` tells the caller that the table holds more than
// that.
std::vector<KXCOMBOCOLOUR> CgatsToKXCOMBOCOLOUR(std::string_view text, unsigned patches)
{
    std::string copy(text);  // lcms2 wants it to be writable
    // The handle is freed on every way out; for a null one unique_ptr doesn't call the deleter.
    const std::unique_ptr<void, decltype(&cmsIT8Free)> file(
        copy.empty() ? nullptr
                     : cmsIT8LoadFromMem(lcmsContext(), copy.data(), static_cast<cmsUInt32Number>(copy.size())),
        cmsIT8Free);
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "The measurements are no CGATS text");
        return {};
    }
    for (cmsUInt32Number table = 0; table < cmsIT8TableCount(file.get()); ++table) {
        // Selects the table that the lcms2 calls after it read from, so it has to come before
        // columnsOf.
        cmsIT8SetTable(file.get(), table);
        const COLUMNS columns = columnsOf(file.get());
        const double sets = cmsIT8GetPropertyDbl(file.get(), "NUMBER_OF_SETS");
        // Written as a negation so that a NaN count is skipped too.
        if ((!columns.hasLab() && columns.spectrum.empty()) || !(sets >= 1)) continue;
        std::vector<KXCOMBOCOLOUR> colours;
        for (int row = 0; row < sets && colours.size() <= patches; ++row)
            colours.push_back(colourOfRow(file.get(), columns, row));
        if (!columns.spectrum.empty()) spectraToFractions(colours);
        // L*a*b* values in the table take precedence, and the spectrum then just stays with the
        // colour. Otherwise one spectrum that fails discards the whole result, so callers get no
        // partly filled list.
        for (KXCOMBOCOLOUR& colour : colours)
            if (!columns.hasLab() && !labFromSpectrum(colour)) return {};
        return colours;
    }
    KXLOG(LOG_LEVEL_ERROR, "The measurements have neither L*a*b* values nor spectra");
    return {};
}

// The plain distance in L*a*b* (CIE 1976): 50, 3, 0 and 50, 0, 4 are 5 apart.
double KXCMS_ColourDiff_DeltaE(const double lab1[3], const double lab2[3])
{
    const cmsCIELab a{lab1[0], lab1[1], lab1[2]}, b{lab2[0], lab2[1], lab2[2]};
    return cmsDeltaE(&a, &b);
}

// Expects reflectances as fractions. A flat spectrum of 1 gives L* 100, and a flat 0.5 about 76,
// both with a* and b* at 0. On false, `lab` is left as it was.
bool KXCMS_spectralToLab(std::span<const double> values, int first_nm, int step_nm, double lab[3])
{
    // Worked out once, by the same sums as the samples, so that a perfect white comes out neutral
    // and free of differences from a rounded published white point. The single value 1.0 serves
    // for all wavelengths because valueAt repeats the end value.
    static const cmsCIEXYZ white = [] {
        double xyz[3];
        toXYZ(std::array{1.0}, 360, 5, false, xyz);
        return cmsCIEXYZ{xyz[0], xyz[1], xyz[2]};
    }();
    double seen[3];
    if (!toXYZ(values, first_nm, step_nm, false, seen)) return false;
    const cmsCIEXYZ xyz{seen[0], seen[1], seen[2]};
    cmsCIELab result;
    cmsXYZ2Lab(&white, &result, &xyz);
    lab[0] = result.L, lab[1] = result.a, lab[2] = result.b;
    return true;
}

// The values are taken as emitted light, so no illuminant comes in, Y isn't brought to 1, and
// wavelengths outside the measured range add nothing.
bool KXCMS_spectralToXYZ(std::span<const double> values, int first_nm, int step_nm, double xyz[3])
{
    return toXYZ(values, first_nm, step_nm, true, xyz);
}
