// What a check chart holds, and what came of measuring it.

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/profile.h"
#include "kxlib/draw/checkchart.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <lcms2.h>

namespace {

struct LABCOLOUR {
    double L, a, b;
};
constexpr LABCOLOUR paper{95, 0, -2};

LABCOLOUR tintOf(const LABCOLOUR& solid, double share)
{
    const auto xyz = [](const LABCOLOUR& colour) {
        const cmsCIELab lab{colour.L, colour.a, colour.b};
        cmsCIEXYZ xyz;
        cmsLab2XYZ(nullptr, &xyz, &lab);
        return xyz;
    };
    const cmsCIEXYZ ground = xyz(paper), full = xyz(solid);  // dots and paper between them add up as light
    const cmsCIEXYZ mixed{full.X * share + ground.X * (1 - share), full.Y * share + ground.Y * (1 - share),
                          full.Z * share + ground.Z * (1 - share)};
    cmsCIELab lab;
    cmsXYZ2Lab(nullptr, &lab, &mixed);
    return {lab.L, lab.a, lab.b};
}

cmsCIELab labOf(const KXCOMBOCOLOUR& colour) { return {colour.L, colour.a, colour.b}; }

// CMC takes its weights from the first colour, so the wanted colour goes first and the measured
// one second. A value outside the enumeration falls to the 1976 formula.
double deltaE(DELTAETYPE type, const cmsCIELab& a, const cmsCIELab& b)
{
    switch (type) {
    case DELTAE_1994: return cmsCIE94DeltaE(&a, &b);
    case DELTAE_CMC: return cmsCMCdeltaE(&a, &b, 2, 1);
    case DELTAE_2000: return cmsCIE2000DeltaE(&a, &b, 1, 1, 1);
    default: return cmsDeltaE(&a, &b);
    }
}
double deltaChroma(const cmsCIELab& a, const cmsCIELab& b) { return std::hypot(a.a - b.a, a.b - b.b); }
double deltaHue(const cmsCIELab& a, const cmsCIELab& b)
{
    // What remains of the a*b* distance without the chroma difference: (30, 0) against (0, 40) has
    // distance 50 and chroma difference 10, so sqrt(2500 - 100) = 49. Rounding can push the
    // difference of squares below 0 when the hues agree, hence the floor.
    const double chroma = std::hypot(a.a, a.b) - std::hypot(b.a, b.b), both = deltaChroma(a, b);
    return std::sqrt(std::max(0., both * both - chroma * chroma));
}

// What a patch shows, by its colour: a chart doesn't say.
double CALCHECKDELTAS::*kindOf(const cmsCIELab& lab)
{
    // Hue means little this close to the neutral axis, so lightness decides. L 88 and L 25
    // themselves are gray.
    if (std::hypot(lab.a, lab.b) < 8)
        return lab.L > 88 ? &CALCHECKDELTAS::paper : lab.L < 25 ? &CALCHECKDELTAS::black : &CALCHECKDELTAS::gray;
    // atan2 gives -180 to 180 degrees, the table below counts from 0 to 360: magenta at (72, -5)
    // is -4, thus 356.
    const double hue = std::fmod(std::atan2(lab.b, lab.a) * 180 / M_PI + 360, 360);
    const std::pair<double, double CALCHECKDELTAS::*> inks[] = {
        {233, &CALCHECKDELTAS::cyan}, {356, &CALCHECKDELTAS::magenta}, {94, &CALCHECKDELTAS::yellow}};
    // Goes the short way round the circle: hue 5 is 351 from magenta's 356, so 9 counts and it
    // matches. The windows don't overlap, so the order of the table doesn't matter.
    for (const auto& [ink, kind] : inks)
        if (const double apart = std::abs(hue - ink); std::min(apart, 360 - apart) < 15) return kind;
    return nullptr;
}

// Sorts by the wanted colour, so a badly printed patch still counts for the ink it was meant to
// be. Needs at least one measured colour and a chart patch for each; calcheckResults checks both.
template <class Delta>
CALCHECKDELTAS deltasOf(const CALCHECKCHART& chart, const std::vector<KXCOMBOCOLOUR>& measured, const Delta& delta)
{
    CALCHECKDELTAS deltas;
    std::vector<std::pair<double CALCHECKDELTAS::*, unsigned>> counts;
    double sum = 0, squares = 0;
    for (std::size_t i = 0; i < measured.size(); ++i) {
        const cmsCIELab wanted = labOf(chart.patches[i]), found = labOf(measured[i]);
        const double value = delta(wanted, found);
        sum += value;
        squares += value * value;
        deltas.maximum = std::max(deltas.maximum, value);
        if (const auto kind = kindOf(wanted)) {
            deltas.*kind += value;
            auto count = std::find_if(counts.begin(), counts.end(), [&](const auto& one) { return one.first == kind; });
            // The insertion may move the storage, so the returned iterator replaces the old one.
            if (count == counts.end()) count = counts.insert(count, {kind, 0});
            ++count->second;
        }
    }
    // Turns sums into means. Only kinds that occurred have an entry, so no count is 0; the others
    // keep their 0.
    for (const auto& [kind, count] : counts) deltas.*kind /= count;
    deltas.average = sum / double(measured.size());
    // Mean of the squares less the square of the mean: values 1 and 3 give 5 - 4, so a deviation
    // of 1.
    deltas.standard_deviation =
        std::sqrt(std::max(0., squares / double(measured.size()) - deltas.average * deltas.average));
    return deltas;
}

void tolerate(CALCHECKDELTAS& deltas, double paper_patch, double average, double single)
{
    deltas.paper_tolerance = paper_patch;
    deltas.average_tolerance = average;
    deltas.maximum_tolerance = single;
}

}  // namespace

std::optional<CALCHECKRESULTS> calcheckResults(const CALCHECKCHART& chart, const std::vector<KXCOMBOCOLOUR>& measured,
                                               std::string_view instrument, SPECTRO_ILLUMINATION_CONDITION condition)
{
    // Patches and measurements are paired by index from here on, and the averages divide by their
    // number.
    if (measured.empty() || measured.size() != chart.patches.size()) {
        KXLOG(LOG_LEVEL_ERROR, "The chart %s has %zu patches, %zu were measured", chart.name.c_str(),
              chart.patches.size(), measured.size());
        return std::nullopt;
    }
    CALCHECKRESULTS results{.date = std::time(nullptr),
                            .measured = measured,
                            .instrument = std::string(instrument),
                            .condition = condition};
    const auto difference = [&](const cmsCIELab& a, const cmsCIELab& b) { return deltaE(chart.deltae_type, a, b); };
    results.delta_e = deltasOf(chart, measured, difference);
    const bool old = chart.deltae_type == DELTAE_1976;
    tolerate(*results.delta_e, 3, old ? 3 : 2.5, old ? 6 : 5);
    // Hue and chroma are judged by their average alone; a tolerance of 0 switches the other two
    // tests off.
    results.delta_h = deltasOf(chart, measured, deltaHue);
    tolerate(*results.delta_h, 0, 1.5, 0);
    results.delta_ch = deltasOf(chart, measured, deltaChroma);
    tolerate(*results.delta_ch, 0, 2, 0);
    std::size_t within = 0;
    // Needs the limit that tolerate has set above. With 36 of 48 patches within it the score is
    // 75; calcheckPasses doesn't look at the score.
    for (std::size_t i = 0; i < measured.size(); ++i)
        within += difference(labOf(chart.patches[i]), labOf(measured[i])) <= results.delta_e->maximum_tolerance;
    results.score = 100. * double(within) / double(measured.size());
    return results;
}

std::array<bool, 6> hasPatchTypes(const CALCHECKCHART& chart)
{
    // This order gives the indices of the returned array their meaning.
    constexpr double CALCHECKDELTAS::*kinds[] = {&CALCHECKDELTAS::cyan,   &CALCHECKDELTAS::magenta,
                                                 &CALCHECKDELTAS::yellow, &CALCHECKDELTAS::black,
                                                 &CALCHECKDELTAS::gray,   &CALCHECKDELTAS::paper};
    std::array<bool, 6> has{};
    for (const KXCOMBOCOLOUR& patch : chart.patches) {
        const auto kind = kindOf(labOf(patch));
        for (std::size_t i = 0; i < has.size(); ++i) has[i] = has[i] || (kind && kind == kinds[i]);
    }
    return has;
}

bool calcheckDeltaPasses(const CALCHECKDELTAS& deltas)
{
    const auto within = [](double value, double tolerance) { return tolerance <= 0 || value <= tolerance; };
    return within(deltas.paper, deltas.paper_tolerance) && within(deltas.average, deltas.average_tolerance) &&
           within(deltas.maximum, deltas.maximum_tolerance);
}

bool calcheckPasses(const CALCHECKRESULTS& results)
{
    // A set that is absent doesn't fail the check, so results without any set pass.
    for (const auto* deltas : {&results.delta_e, &results.delta_h, &results.delta_ch})
        if (*deltas && !calcheckDeltaPasses(**deltas)) return false;
    return true;
}

CALCHECKCHART getDefaultCheckchart()
{
    CALCHECKCHART chart{.name = "Default", .deltae_type = DELTAE_2000, .patches_per_row = 16};
    const auto add = [&](const std::string& name, const LABCOLOUR& colour) {
        chart.patches.push_back({.name = name, .flags = COLOUR_LAB, .L = colour.L, .a = colour.a, .b = colour.b});
    };
    const std::pair<const char*, LABCOLOUR> solids[] = {
        {"Cyan", {54, -36, -49}}, {"Magenta", {46, 72, -5}}, {"Yellow", {87, -6, 90}}, {"Black", {16, 0, 0}},
        {"Red", {46, 67, 47}},    {"Green", {49, -66, 24}},  {"Blue", {24, 16, -45}}};
    add("Paper", paper);
    // Five patches for each of seven solids; with paper and twelve greys that makes 48, three full
    // rows of 16.
    for (const auto& [name, solid] : solids)
        for (const int tint : {100, 75, 50, 25, 10})
            add(std::string(name) + " " + std::to_string(tint), tintOf(solid, tint / 100.));
    // L falls from 90 to 24 in steps of 6 while b* goes from the paper's -2 to about -0.2, so the
    // dark end is nearly neutral.
    for (int step = 0; step < 12; ++step) add("Grey " + std::to_string(step + 1), {90 - step * 6., 0, -2 + step / 6.});
    return chart;
}

int CheckchartAppendSpotsFromKXJOB(CALCHECKCHART& chart, const KXJOB& job, const PAGESETUP&)
{
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_IMAGED);
    if (!page) return 0;
    for (const CMYKCOLOUR& spot : page->colours) {
        // A spot whose L*a*b* is all 0 gives nothing to compare a measurement with.
        if (spot.channel < SEP_EXTRA || spot.flags & COLOUR_DEVICE_SPOT || (spot.L == 0 && spot.a == 0 && spot.b == 0))
            continue;
        if (std::any_of(chart.patches.begin(), chart.patches.end(),
                        [&](const KXCOMBOCOLOUR& patch) { return isSameInkName(patch.name, spot.name); }))
            continue;
        const unsigned bits = spot.flags & COLOUR_16BIT ? 16 : 8;
        KXCOMBOCOLOUR patch{
            .name = spot.name, .flags = spot.flags & COLOUR_16BIT, .L = spot.L, .a = spot.a, .b = spot.b};
        // Entry 0 goes last and so lowest, where CHARTFRAME reads black: 8-bit entries 0x10, 0x20,
        // 0x30, 0x40 pack to 0x20304010.
        for (const unsigned ink : {1, 2, 3, 0}) patch.device = patch.device << bits | spot.device[ink];
        // An L*a*b* chart takes the spot by its colour; a device-colour chart takes it only if it
        // is CMYK and the packed value isn't 0.
        if (!(chart.flags & CALCHECK_DEVICE_COLOURS)) patch.flags |= COLOUR_LAB;
        else if (!(chart.flags & CALCHECK_CMYK) || !patch.device) continue;  // it has no such colour
        chart.patches.push_back(std::move(patch));
    }
    return 0;
}

// Changes the colours in place; without a usable output profile they stay as they are.
void coloursToRelative(std::vector<KXCOMBOCOLOUR>& colours, const std::string& output_profile)
{
    const PROFILEPOINTER profile = output_profile.empty() ? nullptr : openProfile(iccPath(output_profile));
    if (!profile || profile->device_class != cmsSigOutputClass) return;  // a display's white isn't a paper's
    const auto* const white = static_cast<const cmsCIEXYZ*>(cmsReadTag(profile->handle, cmsSigMediaWhitePointTag));
    if (!white || white->X <= 0 || white->Y <= 0 || white->Z <= 0) return;
    for (KXCOMBOCOLOUR& colour : colours) {
        if (colour.L <= 0 || colour.L >= 100) continue;  // not measured, or bare paper
        cmsCIELab lab = labOf(colour);
        cmsCIEXYZ xyz;
        cmsLab2XYZ(nullptr, &xyz, &lab);
        // The way to XYZ used D50, the way back uses the paper's white, so a colour equal to the
        // paper gets L 100 and a lighter one would exceed it.
        cmsXYZ2Lab(white, &lab, &xyz);
        colour.L = std::min(lab.L, 100.);
        colour.a = lab.a;
        colour.b = lab.b;
    }
}
