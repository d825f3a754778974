#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/items/attached.h"

#include <array>
#include <memory>
#include <string>

struct CMSREQUEST {
    unsigned source = 0, destination = 0;  // ICC signatures; 0xFFFFFFFF fails
    std::string source_profile = {}, destination_profile = {};  // paths; 'Lab ' has no source profile
    std::string devicelink_profile = {};  // in place of the two
    unsigned intent = 1, bits = 8;  // ICC intent; 8 or 16 on both sides
    bool retain_black = false, black_point = false;        // black_point: option 8
    bool planar = true, benchmark = false;  // benchmark: option 64; outside the cache, computes even an identity
    ICCTWEAK tweak = {}; std::array<double, 3> white_point = {};
};
KX_OPAQUE(KXCMS);
std::unique_ptr<KXCMS> KXCMSInit(const CMSREQUEST&);
int KXCMSConvert(const KXCMS&, const void* from, void* to, unsigned pixels);  // pure, not in place
int KXCMSLabToLine(const KXCMS&, const unsigned* lab, unsigned width, void* to, unsigned pixels);  // pure

// For a table that carries on where this one ends: its points an axis (0: none of its own, or several in a row), and a
// text that names all that its answers depend on.
unsigned KXCMSGridPoints(const KXCMS&);
const std::string& KXCMSContent(const KXCMS&);

// Zeros for an unset key.
std::array<double, 3> ICCTweakGetWhitepointUsingKey(KXKEYTO<TYPE_ICCTWEAKSET>);
