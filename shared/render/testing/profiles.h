/*
 * Writes small ICC profiles to disk with lcms2, their colours following from formulas instead of
 * measurements. TESTPROFILE::save sets up the header and the white point, then has addTable fill a
 * 16-bit table by calling a sampler at each grid point: seen or mixed on the way from the inks,
 * separated on the way back from L*a*b*. The samplers learn their channel counts from the CHANNELS
 * passed as cargo.
 */
#pragma once
// ICC profiles of printers with any number of inks, made on the spot.

#include <algorithm>
#include <cmath>
#include <lcms2.h>
#include <string>

class TESTPROFILE {
public:
    // `link`: leads to that colour space instead of L*a*b*. `lab_points`: of the table from L*a*b* to the inks.
    static void save(const std::string& path, cmsColorSpaceSignature space, unsigned inks,
                     cmsColorSpaceSignature link = cmsSigLabData, unsigned lab_points = 17,
                     const cmsCIELab& paper = {100, 0, 0})
    {
        const bool is_link = link != cmsSigLabData;
        const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
        cmsSetProfileVersion(profile, 2.4);
        cmsSetDeviceClass(profile, is_link ? cmsSigLinkClass : cmsSigOutputClass);
        cmsSetColorSpace(profile, space);
        cmsSetPCS(profile, link);
        cmsCIEXYZ white;
        cmsLab2XYZ(nullptr, &white, &paper);
        cmsWriteTag(profile, cmsSigMediaWhitePointTag, &white);
        // The table has as many nodes as points to the power of inks, so the grid gets coarser as
        // inks are added: 9^5 is 59049, 5^8 is 390625, 3^12 is 531441 and 2^15 is 32768.
        addTable(profile, cmsSigAToB0Tag, inks, is_link ? cmsChannelsOf(link) : 3,
                 inks > 12  ? 2
                 : inks > 8 ? 3
                 : inks > 5 ? 5
                            : 9,
                 is_link ? mixed : seen);
        if (!is_link) addTable(profile, cmsSigBToA0Tag, 3, inks, lab_points, separated);
        cmsSaveProfileToFile(profile, path.c_str());
        cmsCloseProfile(profile);
    }

private:
    struct CHANNELS {
        unsigned from, to;
    };
    static void addTable(cmsHPROFILE profile, cmsTagSignature tag, unsigned from, unsigned to, unsigned points,
                         cmsSAMPLER16 sampler)
    {
        CHANNELS channels{from, to};
        cmsPipeline* const steps = cmsPipelineAlloc(nullptr, from, to);
        cmsStage* const table = cmsStageAllocCLut16bit(nullptr, points, from, to, nullptr);
        cmsStageSampleCLut16bit(table, sampler, &channels, 0);
        // The pipeline owns the table from here on, so cmsPipelineFree releases both; the profile
        // keeps its own copy of the tag.
        cmsPipelineInsertStage(steps, cmsAT_END, table);
        cmsWriteTag(profile, tag, steps);
        cmsPipelineFree(steps);
    }
    // each ink takes lightness and pulls to a hue of its own
    static int seen(const cmsUInt16Number inks[], cmsUInt16Number out[], void* cargo)
    {
        cmsCIELab lab{100, 0, 0};
        for (unsigned i = 0; i < static_cast<CHANNELS*>(cargo)->from; ++i) {
            const double ink = inks[i] / 65535.0, hue = i * 2.4 + 3.7, chroma = i == 3 ? 0 : 45;
            // Ink 3 alone at full strength leaves L at 10, any other at 65, and two of those
            // others at 42.25.
            lab.L *= 1 - ink * (i == 3 ? 0.9 : 0.35);
            lab.a += chroma * ink * std::cos(hue);
            lab.b += chroma * ink * std::sin(hue);
        }
        cmsFloat2LabEncodedV2(out, &lab);
        return 1;
    }
    static int separated(const cmsUInt16Number in[], cmsUInt16Number inks[], void* cargo)
    {
        cmsCIELab lab;
        cmsLabEncoded2FloatV2(&lab, in);
        const double dark = 1 - lab.L / 100;
        for (unsigned i = 0; i < static_cast<CHANNELS*>(cargo)->to; ++i) {
            // At L 50 with a and b 0, dark is 0.5: ink 3 gets 0.25 and the others 0.3. At L 100 no
            // ink is laid. The clamp keeps strong colours within 16 bits.
            const double hue = i * 2.4 + 3.7, pull = (lab.a * std::cos(hue) + lab.b * std::sin(hue)) / 120;
            inks[i] =
                static_cast<cmsUInt16Number>(65535 * std::clamp(i == 3 ? dark * dark : dark * (0.6 + pull), 0.0, 1.0));
        }
        return 1;
    }
    static int mixed(const cmsUInt16Number in[], cmsUInt16Number out[], void* cargo)
    {
        const auto [from, to] = *static_cast<CHANNELS*>(cargo);
        // Three quarters of one input and a quarter of the next; the modulo allows more outputs
        // than inputs.
        for (unsigned i = 0; i < to; ++i)
            out[i] = static_cast<cmsUInt16Number>((in[i % from] * 3 + in[(i + 1) % from]) / 4);
        return 1;
    }
};
