/*
 * Supplies the colour values of a patch, from the data's list or else by formula, and prints them
 * as a CGATS table. cgats() builds its rows from patchLab() and patchSpectrum(), so single
 * readings and the table agree.
 */
#include "kits/common/measurements.h"

#include <algorithm>

namespace standin {
namespace {

QJsonArray listed(const KIT& kit, unsigned patch, const char* key)
{
    // The patch number wraps around the list: with 10 patches, patch 12 reads entry 2. A missing
    // key gives an empty list.
    const QJsonArray patches = kit["patches"].toArray();
    return patches.isEmpty() ? QJsonArray() : patches[static_cast<int>(patch) % patches.size()][key].toArray();
}

std::string column(double value) { return '\t' + QByteArray::number(value, 'f', 4).toStdString(); }

}  // namespace

std::array<double, 3> patchLab(const KIT& kit, unsigned patch)
{
    const QJsonArray lab = listed(kit, patch, "lab");
    if (lab.size() == 3) return {lab[0].toDouble(), lab[1].toDouble(), lab[2].toDouble()};
    // Patch 93 gives 92, 2 and -3. The doubles in front keep the unsigned remainders from wrapping
    // below zero.
    return {95.0 - patch % 90, static_cast<double>(patch % 7), 0.0 - patch % 5};
}

std::vector<double> patchSpectrum(const KIT& kit, unsigned patch, unsigned bands)
{
    // The flat spectrum stays when none is listed; L* 95 gives 0.95 in each band.
    std::vector<double> spectrum(bands, patchLab(kit, patch)[0] / 100);
    const QJsonArray values = listed(kit, patch, "spectrum");
    for (unsigned band = 0; band < bands && !values.isEmpty(); ++band)
        spectrum[band] = values[std::min(static_cast<int>(band), values.size() - 1)].toDouble();
    return spectrum;
}

std::string cgats(const KIT& kit, unsigned patches, const SPECTRALCOLUMNS& spectral)
{
    // The 4 counts SAMPLE_ID and the three LAB columns.
    std::string text = "CGATS.17\nORIGINATOR\t\"Stand-in\"\nNUMBER_OF_FIELDS\t" + std::to_string(4 + spectral.bands) +
                       "\nBEGIN_DATA_FORMAT\nSAMPLE_ID\tLAB_L\tLAB_A\tLAB_B";
    // With the defaults, band 2 is named SPECTRAL_NM400.
    for (unsigned band = 0; band < spectral.bands; ++band)
        text += '\t' + spectral.prefix + std::to_string(spectral.first_nm + 10 * band);
    text += "\nEND_DATA_FORMAT\nNUMBER_OF_SETS\t" + std::to_string(patches) + "\nBEGIN_DATA\n";
    for (unsigned patch = 0; patch < patches; ++patch) {
        text += std::to_string(patch + 1);
        for (const double value : patchLab(kit, patch)) text += column(value);
        for (const double value : patchSpectrum(kit, patch, spectral.bands)) text += column(value);
        text += '\n';
    }
    return text + "END_DATA\n";
}

}  // namespace standin
