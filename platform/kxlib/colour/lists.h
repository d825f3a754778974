#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/job.h"

#include <optional>
#include <vector>

bool isSameInkName(const std::string& a, const std::string& b);    // any case, trailing blanks aside

// Name, band type, L*a*b* of the ink's usual solid; channel 11 to 14 for 1 to 4, else 16 (callers renumber).
std::optional<CMYKCOLOUR> KXBandTypeToColour(BANDTYPE);

// One a band, in order, named by custom name, name or band type; channel 11 to 14 for band types 1 to 4, the others 16
// 17... by place.
std::vector<CMYKCOLOUR> PaperprofileToColourList(const PAPERPROFILE&);

// The page's colours, else made from its plate types.
std::vector<CMYKCOLOUR> KXPageToColourList(const RIPJOBPAGE&);

// Name, model, values, L*a*b*, tint, dot-gain key; channel 16.
CMYKCOLOUR KXCOMBOCOLOURToCMYKCOLOUR(const KXCOMBOCOLOUR&);

// Display_rgb: from L*a*b* when there is one, RGB as it is, CMYK through the server's default profile.
void KXComboColourToRgb(KXCOMBOCOLOUR&);

// One type: 1, 6, 7, 9, 14, 15, 0x200001 give 2, 1, 14, 7, 0, 4, 12; plates 11, 12, 13, 14 in order give 2; any of 3
// 4, 5 gives 18; all else 8.
SERVER_COLOURSPACE canonicalServerColourspace(const PAGEFILE&);

// The space whose channels are exactly the colours' band types in order (0, 1, 2, 7, 12, 14), else 8.
SERVER_COLOURSPACE fundamentalServerColourspace(const RIPJOBPAGE&);

// Plates named Red, Green or Blue (any case) get the types 3, 4, 5, unless they stand beside process inks.
void RIPJOBPAGEToRgb(RIPJOBPAGE&);

// Colours named like a device spot (any case, trailing blanks aside) take its band type, dot-gain key and
// COLOUR_DEVICE_SPOT; the second moves them out, in order.
void identifyDeviceSpotColours(std::vector<CMYKCOLOUR>&, const std::vector<CMYKCOLOUR>& device_spots);
std::vector<CMYKCOLOUR> extractDeviceSpotColours(std::vector<CMYKCOLOUR>&, const std::vector<CMYKCOLOUR>& device_spots);
