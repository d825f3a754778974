#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/attached.h"

#include <cstdint>
#include <memory>
#include <vector>

bool EnsureCurveHasListofKXDOTGAINCURVE(const SEPARATIONTABLE&);  // true: there are curves, all of the right length

// Each channel prints the plate of its own ink, and the lighter inks of its hue that have no channel: an ink is full
// where the tone reaches its own strength, and gone where it reaches that of the next stronger one.
// Device spots go over the plate of their type. A plate without a source stays empty. Null after logging.
KX_OPAQUE(COLOURSEPS);
std::unique_ptr<COLOURSEPS> colourSepsInitFromPaperprofile(const PAPERPROFILE& colourspace, const PAPERPROFILE& printer,
                                                           unsigned bits, const std::vector<CMYKCOLOUR>& device_spots);
// `spot_planes`: one a device spot, or null. Any thread; source and destination may be one buffer.
int colourSepsConvert(const COLOURSEPS&, const void* from, void* to, unsigned pixels, const void* spot_planes);
// How much of its hue's main ink the solid of an ink stands for: 1, or less for a lighter one.
double strengthOfInk(BANDTYPE);
// The way back, for 8 bits and one colour a plane: lighter inks go into the plate of their hue, and theirs are empty.
void joinLighterInks(const std::vector<CMYKCOLOUR>& colours, std::uint8_t* planes, std::size_t plane_bytes);

// 1 - (1 - a)(1 - b)
void KX_SpotColoursOverPrintToBuffer(void* plate, const void* spot, unsigned pixels, unsigned bits);

// From `count` planes of ink that follow each other.
// full where any ink lies
void autogenerateWhitePlateForClearMedia(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits);
// full less the smallest ink: also in place of the paper
void autogenerateWhitePlateForOpaqueMedia(void* plate, const void* inks, unsigned count, unsigned pixels,
                                          unsigned bits);
// full less half the heaviest ink, none on bare paper
void autogenerateClearCoatingPlate(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits);
