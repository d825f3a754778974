/*
 * Finds the ruling and angle for a plate in three steps: the set-up's list of entries, then its
 * fields for each ink, then usual values worked out from the resolution. A ruling of 0 or less
 * counts as not stored and leads to the last step.
 */
#include "shared/render/screening/halftone.h"

#include "kxlib/output/pagesetup.h"

#include <algorithm>

int screeningMethod(const PAGESETUP& pagesetup)
{
    return pagesetupSimulatesScreening(pagesetup) ? static_cast<int>(pagesetup.simulated_screening_method)
                                                  : pagesetup.screening_method;
}

static double usualAngle(unsigned separation_type)
{
    return separation_type == SEP_CYAN      ? 15
           : separation_type == SEP_MAGENTA ? 75
           : separation_type == SEP_YELLOW  ? 90
                                            : 45;
}

// The type whose screen a plate shares that has no entry of its own in the list: further plates take turns with those
// that it has.
static unsigned substitute(const std::vector<HALFTONEENTRY>& list, unsigned type)
{
    if (type == SEP_GREY) return SEP_BLACK;
    if (type == SEP_GREEN || type == SEP_BLUE) type += 13;
    if (type <= SEP_EXTRA) return SEP_EXTRA;
    unsigned last = SEP_EXTRA;
    for (const HALFTONEENTRY& entry : list) last = std::max(last, entry.separation_type);
    // Starting from SEP_EXTRA keeps the divisor at 1 or more. If SEP_EXTRA is 16 and the highest
    // entry 17, type 19 gets 16 + 3 % 2 = 17.
    return SEP_EXTRA + (type - SEP_EXTRA) % (last - SEP_EXTRA + 1);
}

static HALFTONE storedHalftone(const PAGESETUP& pagesetup, unsigned type)
{
    const std::vector<HALFTONEENTRY>& list = pagesetup.halftones;
    const auto find = [&](unsigned wanted) { return std::ranges::find(list, wanted, &HALFTONEENTRY::separation_type); };
    if (!list.empty()) {
        auto entry = find(type);
        // The type itself is replaced, so when the substitute has no entry either, the fields
        // below are chosen for the substitute and not for the plate's own type.
        if (entry == list.end()) entry = find(type = substitute(list, type));
        if (entry != list.end()) return {entry->ruling, entry->angle};
    }
    HALFTONE halftone{pagesetup.default_ruling, pagesetup.default_angle};
    if (type == SEP_CYAN) halftone = {pagesetup.cyan_ruling, pagesetup.cyan_angle};
    if (type == SEP_MAGENTA) halftone = {pagesetup.magenta_ruling, pagesetup.magenta_angle};
    if (type == SEP_YELLOW) halftone = {pagesetup.yellow_ruling, pagesetup.yellow_angle};
    if (type == SEP_BLACK) halftone = {pagesetup.black_ruling, pagesetup.black_angle};
    // Only angles from the fields are overruled; a list entry has already returned with its own.
    if (screeningMethod(pagesetup) == 7) halftone.angle = usualAngle(type);
    return halftone;
}

HALFTONE GetHalftoneSettingsForSeptype(const PAGESETUP& pagesetup, unsigned separation_type, double resolution)
{
    const HALFTONE stored = storedHalftone(pagesetup, separation_type);
    if (stored.ruling > 0) return stored;
    // The stored angle is dropped with the ruling. 360 dpi gives 45 lines, 8 dpi gives 1, raised
    // to 2, and an unknown resolution 22.5.
    return {resolution > 0 ? std::max(2.0, resolution / 8) : 22.5, usualAngle(separation_type)};
}
