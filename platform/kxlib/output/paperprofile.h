#pragma once

#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/plugin_info.h"

#include <optional>

// Fill what is unset: driver file name, colour space, resolution, driver_options, ink_limits; below 8 bits levels (2 to
// the power of the bits when 0) and as many tone_values (even steps to 1) and dot_values (0, 1, 2...). What the driver
// set stays; the result passes the driver's own checks.
void RepairPaperProfile(PAPERPROFILE&, const MEDIASETUP&);
void RepairPaperProfileUsingPagesetup(PAPERPROFILE&, const PAGESETUP&);

// 100, 200, 300..., one a band.
void EnsurePaperProfileHasLInklimitArray(PAPERPROFILE&);

// A band for each channel of the colour space; 8 and 18: one black band; 16: CMYK, then the printer's further colour
// inks (no light inks, greys, special bands); 11: the printer's colour inks. CreateDefaultPaperProfileFromPagesetup is
// the same with null.
std::optional<PAPERPROFILE> defaultColourspacePaperProfileFromPagesetup(const PAGESETUP&, unsigned bits, unsigned levels, const PAPERPROFILE* printer);
std::optional<PAPERPROFILE> CreateDefaultPaperProfileFromPagesetup(const PAGESETUP&, unsigned bits, unsigned levels);

// A driver that is not screened: every band bits and 2 levels.
void UpdatePaperProfileForContoneDevices(PAPERPROFILE&, const OUTPUTDRIVERINFO&, unsigned bits);

// With a custom separation: band types 1 to 4 first, the rest in their order.
void sortCustomPaperProfileChannels(PAPERPROFILE&);

// Null, -1 when absent.
PAPERPROFILEBAND* findBandInPaperprofile(PAPERPROFILE&, BANDTYPE);
int findBandindexInPaperprofile(const PAPERPROFILE&, BANDTYPE);
