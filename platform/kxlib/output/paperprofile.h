#pragma once
// Paper profiles that are made rather than stored.

#include "kxlib/colour/paper_profile.h"
#include "kxlib/items/setup.h"
#include "kxlib/plugins/plugin_info.h"

#include <optional>

// Fill what is unset: driver file name, colour space, resolution, driver_options and ink_limits; in bands of fewer than
// 8 bits levels (2 to the power of the bits), tone_values (even steps to 1) and dot_values (0, 1, 2...). What is set
// stays.
void RepairPaperProfile(PAPERPROFILE&, const MEDIASETUP&);
void RepairPaperProfileUsingPagesetup(PAPERPROFILE&, const PAGESETUP&);

// 100, 200, 300..., one a band.
void EnsurePaperProfileHasLInklimitArray(PAPERPROFILE&);

// A band for each channel of the page set-up's colour space. CS_CMYKNCOLOUR: CMYK, then the printer's further colour
// inks (no light inks, greys or special bands); CS_NCOLOUR: the printer's colour inks; both are CMYK without a printer,
// as in the second form. Separations: one black band.
std::optional<PAPERPROFILE> defaultColourspacePaperProfileFromPagesetup(const PAGESETUP&, unsigned bits,
                                                                        unsigned levels, const PAPERPROFILE* printer);
std::optional<PAPERPROFILE> CreateDefaultPaperProfileFromPagesetup(const PAGESETUP&, unsigned bits, unsigned levels);

// White, clear and metallic ink lie under or over the colours. Output profiles have no channel for them.
bool isCoating(BANDTYPE);

// For a driver that takes no halftoned planes: every band gets the bits and 2 levels.
void UpdatePaperProfileForContoneDevices(PAPERPROFILE&, const OUTPUTDRIVERINFO&, unsigned bits);

// In a profile with a custom separation cyan, magenta, yellow and black come first, the rest in their order.
void sortCustomPaperProfileChannels(PAPERPROFILE&);

// The first band of that type; -1 without one.
int findBandindexInPaperprofile(const PAPERPROFILE&, BANDTYPE);
