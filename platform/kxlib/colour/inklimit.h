#pragma once
// Keeps the ink of each pixel within what the paper takes.
//
// The total in units of the heaviest ink says how many inks overlap: 1 for an ink alone, 2 for two alike. The profile's
// ink limits, read there, say how much may lie on the paper. Above that all inks but black shrink alike, and black only
// when they are gone. Special inks (PAPERBAND_SPECIAL) neither count nor shrink.

#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/attached.h"

#include <memory>

KX_OPAQUE(INKLIMIT);
std::unique_ptr<INKLIMIT> InkLimitInit(const PAPERPROFILE&, unsigned bits);  // null after logging
// any thread; may be one buffer
void InkLimitConvertBuffer(const INKLIMIT&, const void* from, void* to, unsigned pixels);
// the form for any processor; the same bytes
void InkLimitConvertBufferPlain(const INKLIMIT&, const void* from, void* to, unsigned pixels);
