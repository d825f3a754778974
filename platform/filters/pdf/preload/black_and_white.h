#pragma once
// What no profile's rounding may touch: black that is printed with black ink alone, and the white of L*a*b*.

#include <lcms2.h>

// True: the page is drawn with the inks of a press, but the printer has none (KX_INKS_ARE_SEEN_AS_LIGHT is set). Black
// then takes all inks, since the black one alone is a dark grey.
[[gnu::visibility("hidden")]] bool inksAreSeenAsLight();

// True: the profile is Ghostscript's own, for greys that have none in the document.
[[gnu::visibility("hidden")]] bool isDeviceGrey(cmsHPROFILE);

// KX_BLACK_INK_IS_BLACK is set when the page is drawn in RGB, and black ink alone is the printer's black there, not the
// dark grey of a press. KX_MARK_BLACK_INK is set when the page is converted into inks afterwards (tints.h). Its value
// is the rendering intent of that, which compensates for the black point if KX_BLACK_POINT is set.

// Pictures come with intents of their own. This gives the one that is meant.
[[gnu::visibility("hidden")]] cmsUInt32Number usualIntent(cmsUInt32Number);

// The transform, if one of these stands for it. Null: it is of another kind.
[[gnu::visibility("hidden")]] cmsHTRANSFORM createKeepingTransform(cmsHPROFILE from, cmsUInt32Number in, cmsHPROFILE to,
                                                                   cmsUInt32Number out, cmsUInt32Number intent,
                                                                   cmsUInt32Number flags);
// As cmsDoTransform. False: the transform is none of these.
[[gnu::visibility("hidden")]] bool convertKeeping(cmsHTRANSFORM, const void* from, void* to, cmsUInt32Number pixels);
