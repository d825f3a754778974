#pragma once

#include "kxlib/colour/colourspace.h"
#include "kxlib/colour/paper_profile.h"

#include <cstdint>

unsigned NumberofBandsFromColourSpace(SERVER_COLOURSPACE);  // 0: counted from the profile or the plates
BANDTYPE bandTypeFromColourspaceAndChannel(SERVER_COLOURSPACE, unsigned channel);
const char* colourspaceHumanReadableName(SERVER_COLOURSPACE);
std::uint8_t fillcharFromColourspace(SERVER_COLOURSPACE);  // white paper: 255 in additive spaces, 0 in the others
unsigned KXBandTypeToSepType(BANDTYPE);
unsigned toIccIntent(int intent);  // an intent above 3 counts as 1
int fromIccIntent(unsigned intent);
bool isAdditiveColourspace(SERVER_COLOURSPACE);
bool isLightOrBlack(SERVER_COLOURSPACE);  // RGB, also in separated plates, grey, and black alone: no inks of a press

// The profile's bands for colour spaces without a fixed number of channels.
unsigned numberofBandsFromColourSpaceAndPaperprofile(SERVER_COLOURSPACE, const PAPERPROFILE&);
