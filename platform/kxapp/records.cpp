/*
 * Joins a chart's patches with their results by position: result i belongs to patch i, so unequal
 * counts give an empty list.
 */
#include "kxapp/records.h"

#include "kxapp/colours.h"

std::vector<KXCOMBOCOLOUR> CALCHECKCHART_CC::toCombos(const CALCHECKCHART& chart, const CALCHECKRESULTS& results)
{
    if (results.measured.size() != chart.patches.size()) return {};
    std::vector<KXCOMBOCOLOUR> colours = chart.patches;
    for (std::size_t i = 0; i < colours.size(); ++i) {
        const KXCOMBOCOLOUR& measured = results.measured[i];
        SPECTROMEASUREMENT measurement;
        // Only the first measurement is taken; without one, a default record carries just the
        // L*a*b* value that is copied in below.
        if (!measured.measurements.empty()) measurement = measured.measurements.front();
        measurement.flags |= SPECTRO_HAS_LAB;
        copyLab(measured, measurement);
        colours[i].measurements = {std::move(measurement)};
        if (!KXCOMBOCOLOUR_CC::isLab(colours[i])) copyLab(measured, colours[i]);
    }
    return colours;
}
