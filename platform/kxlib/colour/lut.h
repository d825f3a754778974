#pragma once
// A curve is a KXDOTGAINCURVE; a table is `const void*`: 256 bytes or 65,536 words, null for the identity.

#include "kxlib/colour/colours.h"

// Null copies, or does nothing in place.
void applyLUT(const void* from, void* to, unsigned pixels, const void* table, unsigned bits);

// Its table at that depth, widened first when only 8 bits are there (0 and 255 to 0 and 65535, between them
// interpolated); null when it is the identity.
const void* curveTable(KXDOTGAINCURVE&, unsigned bits);

// `first` becomes then[first[v]].
int mergeLUTs(KXDOTGAINCURVE& first, const KXDOTGAINCURVE& then, unsigned bits);

// From 0 to percent of full scale.
KXDOTGAINCURVE createLinearLUT(unsigned bits, double percent);
