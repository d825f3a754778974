#pragma once

#include "kxlib/colour/colours.h"
#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/attached.h"

#include <cstdint>
#include <memory>
#include <vector>

KX_OPAQUE(COLOURSEPS);

// A curve for each band, none without bands. Inks of one hue share a channel: 1 and 9; 2 and 10; 4, 12, 16 and 27.
// Strengths: main ink 1, light cyan and magenta 0.35, the greys 0.45, 0.20, 0.12. An ink's curve rises from the next
// weaker one's strength to full at its own and falls to 0 at the next stronger one's.
SEPARATIONTABLE createSepTableFromPaperprofile(const PAPERPROFILE&, unsigned bits);

// 0, or 1 when missing (callers add the results up).
int findAndCopySeparationCurve(const SEPARATIONTABLE&, BANDTYPE, KXDOTGAINCURVE& to);

// True: curves are there, every table has its right length.
bool EnsureCurveHasListofKXDOTGAINCURVE(const SEPARATIONTABLE&);

// Each channel goes to the printer bands of its ink, split by the curves above; device spots go to the band of their
// type; bands without a source stay empty.
std::unique_ptr<COLOURSEPS> colourSepsInitFromPaperprofile(const PAPERPROFILE& colourspace, const PAPERPROFILE& printer, unsigned bits, const std::vector<CMYKCOLOUR>& device_spots);
int colourSepsConvert(const COLOURSEPS&, const void* from, void* to, unsigned pixels, const void* spot_planes);

// 1 - (1 - a)(1 - b).
void KX_SpotColoursOverPrintToBuffer(void* plate, const void* spot, unsigned pixels, unsigned bits);

// Full where any ink lies, else 0.
void autogenerateWhitePlateForClearMedia(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits);

// Full less the smallest ink: white stands under all colours and for the paper.
void autogenerateWhitePlateForOpaqueMedia(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits);

// Full less half the heaviest ink, 0 on bare paper.
void autogenerateClearCoatingPlate(void* plate, const void* inks, unsigned count, unsigned pixels, unsigned bits);
