#pragma once

#include "kxlib/colour/colours.h"

#include <span>
#include <string_view>
#include <vector>

// An L*a*b* colour for each measurement in file order, from LAB columns, else from spectra; stops at patches + 1, so a
// wrong count shows; empty when unreadable.
std::vector<KXCOMBOCOLOUR> CgatsToKXCOMBOCOLOUR(std::string_view text, unsigned patches);

// CIE 1976.
double KXCMS_ColourDiff_DeltaE(const double lab1[3], const double lab2[3]);

// Reflectances (fractions of 1) under D50, 2 degrees. False outside 340 to 830 nm and for steps other than 1, 2, 4, 5,
// 10 and 20.
bool KXCMS_spectralToLab(std::span<const double>, int first_nm, int step_nm, double lab[3]);

// Light of its own, in watts a steradian, square metre and nanometre: Y 1 is a display of 100 candela a square metre.
bool KXCMS_spectralToXYZ(std::span<const double>, int first_nm, int step_nm, double xyz[3]);
