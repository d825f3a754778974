#pragma once

#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/attached.h"

#include <memory>

KX_OPAQUE(INKLIMIT);


// For each pixel: total T and heaviest ink m give the overlap e = T / m; the limit is ink_limits read at e (entry 0 at
// e = 1, linear between). Above it all inks but black shrink alike, black only when they are gone; PAPERBAND_SPECIAL
// bands neither count nor shrink.
std::unique_ptr<INKLIMIT> InkLimitInit(const PAPERPROFILE&, unsigned bits);
void InkLimitConvertBuffer(const INKLIMIT&, const void* from, void* to, unsigned pixels);
