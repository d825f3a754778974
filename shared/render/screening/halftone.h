#pragma once

#include "kxlib/items/setup.h"

// lines an inch, degrees
struct HALFTONE {
    double ruling = 0, angle = 0;
};

int screeningMethod(const PAGESETUP& pagesetup);  // its own, or the one that it simulates

// Of the plates of that type (SEPTYPE): the page set-up's, or the usual ones for the lower of the two resolutions.
HALFTONE GetHalftoneSettingsForSeptype(const PAGESETUP& pagesetup, unsigned separation_type, double resolution);
