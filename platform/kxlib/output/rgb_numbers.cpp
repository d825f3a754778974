/*
 * Decides from the setup's colour space and profiles and the job's flags whether RGB numbers count
 * as sRGB or as the printer's own; the first case that fits wins.
 */
#include "kxlib/output/rgb_numbers.h"

#include "kxlib/colour/icc.h"
#include "kxlib/colour/srgb.h"
#include "kxlib/items/job.h"
#include "kxlib/items/setup.h"

RGBNUMBERS rgbNumbersOf(const PAGESETUP& pagesetup, const KXJOB& job)
{
    if (pagesetup.colourspace != CS_RGB) return RGBNUMBERS::SRGB;  // what printers are told where it means nothing
    if (job.flags & JOB_ICC_TARGET || !pagesetup.devicelink_profile.empty()) return RGBNUMBERS::DEVICE;
    // The empty name is tested first, so no profile path is made from it.
    const bool srgb = pagesetup.output_profile.empty() || isSrgbProfile(iccPath(pagesetup.output_profile));
    return srgb ? RGBNUMBERS::SRGB : RGBNUMBERS::DEVICE;
}
