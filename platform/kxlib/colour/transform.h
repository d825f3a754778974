#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/items/attached.h"

#include <array>
#include <memory>
#include <string>

struct CMSREQUEST {
    unsigned source = 0, destination = 0;                       // ICC signatures; 0xFFFFFFFF fails
    std::string source_profile = {}, destination_profile = {};  // paths; 'Lab ' has none
    std::string devicelink_profile = {};                        // in place of the two
    unsigned intent = 1, bits = 8;                              // ICC intent; 8 or 16 on both sides
    // retain_black: from CMYK, black ink alone stays black ink alone; in light it becomes an even grey. black_point:
    // black point compensation.
    bool retain_black = false, black_point = false;
    unsigned black_channel = 3;  // of the destination, where that has other inks than CMYK
    // benchmark: made anew, and computed even where the colours stay as they are
    bool planar = true, benchmark = false;
    // white_point: L*a*b* of the paper, for the absolute intent
    ICCTWEAK tweak = {};
    std::array<double, 3> white_point = {};
};

// Made once, then only read: any thread may convert lines with it. Tables are kept and found again by the profiles'
// content.
KX_OPAQUE(KXCMS);

// Null after logging: a profile can't be read, or doesn't fit its signature (CMYK fits 4CLR, MCHn fits nCLR).
std::unique_ptr<KXCMS> KXCMSInit(const CMSREQUEST&);
int KXCMSConvert(const KXCMS&, const void* from, void* to, unsigned pixels);  // not in place

// A chart's line through the output profile: three values a pixel, L* x 655.35, (a* + 128) x 257, (b* + 128) x 257.
// Where L* is 0, and beyond `width`, the line stays as it is. -1 for a device link.
int KXCMSLabToLine(const KXCMS&, const unsigned* lab, unsigned width, void* to, unsigned pixels);

// For a table that carries on where this one ends: its points an axis (0: none of its own, or several in a row), and a
// text that names all that its answers depend on.
unsigned KXCMSGridPoints(const KXCMS&);  // with as many it is most exact
const std::string& KXCMSContent(const KXCMS&);

// Zeros for an unset key.
std::array<double, 3> ICCTweakGetWhitepointUsingKey(KXKEYTO<TYPE_ICCTWEAKSET>);
