#pragma once
// A colour space for transparency groups whose colours must blend as on a screen, on a page that is drawn in inks: its
// cyan, magenta and yellow are what red, green and blue light lack, and its black is black ink alone. So a black text
// keeps its one ink, whatever blends around it. The inspection puts its profile into the document, and this mark tells
// it from those of a press.

#include <lcms2.h>

constexpr unsigned LIGHT_PROFILE_MODEL = 0x6B78'6C74;  // of the device, in the profile's head

inline bool isLight(cmsHPROFILE profile) { return cmsGetHeaderModel(profile) == LIGHT_PROFILE_MODEL; }
