#pragma once
// What no profile's rounding may touch: grey that is printed with black ink alone, and the white of L*a*b*.

#include <lcms2.h>

// The transform, if one of these stands for it. Null: it is of another kind.
[[gnu::visibility("hidden")]] cmsHTRANSFORM createKeepingTransform(cmsHPROFILE from, cmsUInt32Number in, cmsHPROFILE to,
                                                                   cmsUInt32Number out, cmsUInt32Number intent,
                                                                   cmsUInt32Number flags);
// As cmsDoTransform. False: the transform is none of these.
[[gnu::visibility("hidden")]] bool convertKeeping(cmsHTRANSFORM, const void* from, void* to, cmsUInt32Number pixels);
