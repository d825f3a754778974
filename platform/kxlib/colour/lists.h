#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/job.h"

#include <optional>
#include <vector>

bool isSameInkName(const std::string& a, const std::string& b);  // any case, UTF-8 or Latin-1, trailing blanks aside

// The ink's usual name and solid. Its plate number is SEP_EXTRA unless it is cyan, magenta, yellow or black. Empty: no
// ink.
std::optional<CMYKCOLOUR> KXBandTypeToColour(BANDTYPE);

// One colour a band, in order, by the user's name for it, its own or the ink's. Further plates count on from SEP_EXTRA.
std::vector<CMYKCOLOUR> PaperprofileToColourList(const PAPERPROFILE&);

// The page's colours, else made from its plate types.
std::vector<CMYKCOLOUR> KXPageToColourList(const RIPJOBPAGE&);

CMYKCOLOUR KXCOMBOCOLOURToCMYKCOLOUR(const KXCOMBOCOLOUR&);  // as plate SEP_EXTRA

// Fills display_rgb: from L*a*b* when there is one, RGB as it is, CMYK through the server's match profile.
void KXComboColourToRgb(KXCOMBOCOLOUR&);

// What the plates of a file are together; CS_SEPARATIONS when they are no whole space.
SERVER_COLOURSPACE canonicalServerColourspace(const PAGEFILE&);
// The same by the inks of the page's colours, which must be a space's channels in order.
SERVER_COLOURSPACE fundamentalServerColourspace(const RIPJOBPAGE&);

// Plates named Red, Green or Blue (any case) get those types, unless they stand beside process inks.
void RIPJOBPAGEToRgb(RIPJOBPAGE&);

// Colours named like a device spot become that: they look like its ink and get its band type, its dot-gain key and
// COLOUR_DEVICE_SPOT. The second moves them out, in order.
void identifyDeviceSpotColours(std::vector<CMYKCOLOUR>&, const std::vector<CMYKCOLOUR>& device_spots);
std::vector<CMYKCOLOUR> extractDeviceSpotColours(std::vector<CMYKCOLOUR>&, const std::vector<CMYKCOLOUR>& device_spots);
