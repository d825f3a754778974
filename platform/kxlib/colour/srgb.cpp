/*
 * Sends a coarse grid of 64 RGB colours through an exact transform from the profile to sRGB and
 * asks that each comes back almost unchanged. The first channel that strays ends it with false.
 */
#include "kxlib/colour/srgb.h"

#include "kxlib/colour/profile.h"

#include <array>
#include <cstdlib>

bool isSrgbProfile(const std::string& path)
{
    const PROFILEPOINTER profile = openProfile(path);
    if (!profile || profile->colourspace != cmsSigRgbData) return false;
    const auto to_srgb =
        EXACTTRANSFORM::make({.source = cmsSigRgbData, .destination = cmsSigRgbData}, profile, srgbProfile());
    if (!to_srgb) return false;

    // These are levels 0, 85, 170 and 255 in 16 bits. A tolerance of 514 lets 85 come back as 83
    // to 87.
    constexpr std::array<std::uint16_t, 4> steps = {0, 0x5555, 0xAAAA, 0xFFFF};
    constexpr int rounding = 2 * 0x101;  // 2 of 255
    for (const std::uint16_t red : steps)
        for (const std::uint16_t green : steps)
            for (const std::uint16_t blue : steps) {
                const std::uint16_t colour[] = {red, green, blue};
                std::uint16_t srgb[3] = {};
                if (to_srgb->convert(colour, srgb, 1) != 0) return false;
                for (int i = 0; i < 3; ++i)
                    if (std::abs(srgb[i] - colour[i]) > rounding) return false;
            }
    return true;
}
