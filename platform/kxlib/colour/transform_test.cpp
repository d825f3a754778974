#include "kxlib/colour/icc.h"
#include "kxlib/colour/transform.h"

#include <cmath>
#include <cstring>
#include <filesystem>
#include <gtest/gtest.h>
#include <lcms2.h>
#include <random>

namespace {

const std::string system_profiles = "/usr/share/color/icc/";
const std::string rgb = system_profiles + "ghostscript/default_rgb.icc", cmyk = system_profiles + "ghostscript/default_cmyk.icc",
                  adobe = system_profiles + "compatibleWithAdobeRGB1998.icc", grey = system_profiles + "ghostscript/default_gray.icc",
                  scratch = testing::TempDir() + "kx_colour_" + std::to_string(getpid());

// L*a*b* of some overprinted inks: each takes its share of the light of three bands.
void printed(const double* inks, unsigned count, double lab[3])
{
    constexpr double passes[8][3] = {{.12, .45, .75}, {.75, .12, .35}, {.92, .85, .08}, {.05, .05, .05}, {.95, .4, .05}, {.1, .6, .2}, {.3, .15, .6}, {.5, .5, .5}};
    double band[3] = {1, 1, 1};
    for (unsigned i = 0; i < count; ++i)
        for (int k = 0; k < 3; ++k) band[k] *= 1 - inks[i] * (1 - passes[i][k]);
    lab[0] = 116 * std::cbrt(.25 * band[0] + .65 * band[1] + .1 * band[2] + .002) - 16;
    lab[1] = 90 * (std::cbrt(band[0]) - std::cbrt(band[1]));
    lab[2] = 70 * (std::cbrt(band[1]) - std::cbrt(band[2]));
}
int toLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* count)
{
    double inks[8];
    cmsCIELab lab;
    for (unsigned i = 0; i < *static_cast<unsigned*>(count); ++i) inks[i] = in[i] / 65535.0;
    printed(inks, *static_cast<unsigned*>(count), &lab.L);
    cmsFloat2LabEncodedV2(out, &lab);
    return 1;
}
int fromLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* count)
{
    const double dark = 1 - std::min(in[0] / 65280.0, 1.0);
    for (unsigned i = 0; i < *static_cast<unsigned*>(count); ++i) out[i] = static_cast<cmsUInt16Number>(65535 * dark * (0.3 + 0.6 * in[1 + i % 2] / 65535 * (i + 1) / (i + 2)));
    return 1;
}

// A printer's profile with any number of inks, or a device link.
std::string makeProfile(unsigned inks, cmsColorSpaceSignature space, bool link = false)
{
    const std::string path = scratch + "_" + std::to_string(inks) + (link ? "link" : "") + ".icc";
    const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    cmsSetProfileVersion(profile, 2.4);
    cmsSetDeviceClass(profile, link ? cmsSigLinkClass : cmsSigOutputClass);
    cmsSetColorSpace(profile, space);
    cmsSetPCS(profile, link ? cmsSigCmykData : cmsSigLabData);
    const auto add = [&](cmsTagSignature tag, unsigned from, unsigned to, unsigned points, cmsSAMPLER16 sampler, unsigned count) {
        cmsPipeline* steps = cmsPipelineAlloc(nullptr, from, to);
        cmsStage* table = cmsStageAllocCLut16bit(nullptr, points, from, to, nullptr);
        cmsStageSampleCLut16bit(table, sampler, &count, 0);
        cmsPipelineInsertStage(steps, cmsAT_END, table);
        cmsWriteTag(profile, tag, steps);
        cmsPipelineFree(steps);
    };
    if (link) {
        add(cmsSigAToB0Tag, inks, 4, 9, fromLab, 4);
    } else {
        add(cmsSigAToB0Tag, inks, 3, inks > 5 ? 5 : 9, toLab, inks);
        add(cmsSigBToA0Tag, 3, inks, 17, fromLab, inks);
    }
    cmsSaveProfileToFile(profile, path.c_str());
    cmsCloseProfile(profile);
    return path;
}

struct PAIR {
    const char* what;
    std::string from, to;
    cmsUInt32Number from_format, to_format;
    unsigned from_signature, to_signature;
};

// What lcms2 answers without any shortcut.
std::vector<std::uint16_t> exactly(const PAIR& pair, unsigned intent, const std::vector<std::uint16_t>& planes, unsigned pixels)
{
    const cmsHPROFILE from = pair.from.empty() ? cmsCreateLab4Profile(nullptr) : cmsOpenProfileFromFile(pair.from.c_str(), "r"), to = cmsOpenProfileFromFile(pair.to.c_str(), "r");
    const cmsHTRANSFORM transform = cmsCreateTransform(from, pair.from_format, to, pair.to_format, intent, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
    const unsigned inputs = T_CHANNELS(pair.from_format), outputs = T_CHANNELS(pair.to_format);
    std::vector<std::uint16_t> answer(std::size_t{pixels} * outputs);
    for (unsigned x = 0; x < pixels; ++x) {
        std::uint16_t in[16], out[16];
        for (unsigned i = 0; i < inputs; ++i) in[i] = planes[std::size_t{i} * pixels + x];
        cmsDoTransform(transform, in, out, 1);
        for (unsigned i = 0; i < outputs; ++i) answer[std::size_t{i} * pixels + x] = out[i];
    }
    cmsDeleteTransform(transform);
    cmsCloseProfile(from);
    cmsCloseProfile(to);
    return answer;
}

// Random colours, all below `top`, which is dark for light and pale for inks.
std::vector<std::uint16_t> colours(unsigned channels, unsigned pixels, unsigned bits, unsigned top)
{
    std::mt19937 random(top);
    std::vector<std::uint16_t> planes(std::size_t{channels} * pixels);
    for (auto& value : planes) value = static_cast<std::uint16_t>(bits == 8 ? random() % top * 257 : random() % (top * 256));
    return planes;
}

std::vector<std::uint16_t> converted(const KXCMS& cms, unsigned bits, unsigned outputs, const std::vector<std::uint16_t>& planes, unsigned pixels)
{
    std::vector<std::uint16_t> answer(std::size_t{pixels} * outputs);
    if (bits == 16) {
        EXPECT_EQ(KXCMSConvert(cms, planes.data(), answer.data(), pixels), 0);
        return answer;
    }
    std::vector<std::uint8_t> from(planes.size()), to(answer.size());
    for (std::size_t i = 0; i < from.size(); ++i) from[i] = static_cast<std::uint8_t>(planes[i] >> 8);
    EXPECT_EQ(KXCMSConvert(cms, from.data(), to.data(), pixels), 0);
    for (std::size_t i = 0; i < to.size(); ++i) answer[i] = static_cast<std::uint16_t>(to[i] * 257);
    return answer;
}

struct DIFFERENCE { double mean = 0, within2 = 0; };          // in levels of 255, and percent of the colours
DIFFERENCE compare(const std::vector<std::uint16_t>& a, const std::vector<std::uint16_t>& b, unsigned pixels)
{
    DIFFERENCE result;
    std::vector<double> largest(pixels);
    for (std::size_t i = 0; i < a.size(); ++i) {
        const double off = std::abs((a[i] + 128) / 257 - (b[i] + 128) / 257);
        result.mean += off / static_cast<double>(a.size());
        largest[i % pixels] = std::max(largest[i % pixels], off);
    }
    for (const double off : largest) result.within2 += off <= 2 ? 100.0 / pixels : 0;
    return result;
}

}

TEST(Transform, isAsExactAsPromised)
{
    const PAIR pairs[] = {
        {"RGB to CMYK", rgb, cmyk, TYPE_RGB_16, TYPE_CMYK_16, cmsSigRgbData, cmsSigCmykData},
        {"wide RGB to CMYK", adobe, cmyk, TYPE_RGB_16, TYPE_CMYK_16, cmsSigRgbData, cmsSigCmykData},
        {"RGB to RGB", adobe, rgb, TYPE_RGB_16, TYPE_RGB_16, cmsSigRgbData, cmsSigRgbData},
        {"grey to CMYK", grey, cmyk, TYPE_GRAY_16, TYPE_CMYK_16, cmsSigGrayData, cmsSigCmykData},
        {"CMYK to RGB", cmyk, rgb, TYPE_CMYK_16, TYPE_RGB_16, cmsSigCmykData, cmsSigRgbData},
        {"CMYK to CMYK", makeProfile(4, cmsSigCmykData), cmyk, TYPE_CMYK_16, TYPE_CMYK_16, cmsSigCmykData, cmsSigCmykData},
        {"L*a*b* to CMYK", "", cmyk, TYPE_Lab_16, TYPE_CMYK_16, cmsSigLabData, cmsSigCmykData},
        {"RGB to 6 inks", rgb, makeProfile(6, cmsSig6colorData), TYPE_RGB_16, TYPE_CMYK6_16, cmsSigRgbData, cmsSigMCH6Data},
        {"6 inks to CMYK", makeProfile(6, cmsSig6colorData), cmyk, TYPE_CMYK6_16, TYPE_CMYK_16, cmsSig6colorData, cmsSigCmykData},
        {"8 inks to RGB", makeProfile(8, cmsSig8colorData), rgb, TYPE_CMYK8_16, TYPE_RGB_16, cmsSig8colorData, cmsSigRgbData},
    };
    constexpr unsigned pixels = 30000;
    for (const PAIR& pair : pairs)
        for (const unsigned bits : {8u, 16u}) {
            const auto cms = KXCMSInit({.source = pair.from_signature, .destination = pair.to_signature, .source_profile = pair.from, .destination_profile = pair.to, .bits = bits});
            ASSERT_TRUE(cms) << pair.what;
            const unsigned inputs = T_CHANNELS(pair.from_format), outputs = T_CHANNELS(pair.to_format);
            for (const unsigned top : {256u, 64u}) {
                auto from = colours(inputs, pixels, bits, top);
                if (pair.from_signature == cmsSigLabData)                   // what a page holds, not what no eye sees
                    for (std::size_t i = 0; i < from.size(); ++i) from[i] = static_cast<std::uint16_t>((i < pixels ? 60 : 98) * 257 + from[i] / 257 / (i < pixels ? 2 : 4) * 257);
                const DIFFERENCE off = compare(converted(*cms, bits, outputs, from, pixels), exactly(pair, 1, from, pixels), pixels);
                std::printf("%s, %u bits, %s: mean %.3f, within 2: %.2f %%\n", pair.what, bits, top == 256 ? "all" : "dark or pale", off.mean, off.within2);
                EXPECT_LE(off.mean, 0.5) << pair.what << ", " << bits << " bits";
                EXPECT_GE(off.within2, top == 256 ? 99 : 97) << pair.what << ", " << bits << " bits";
            }
            std::vector<std::uint16_t> white(inputs, pair.from_signature == cmsSigRgbData || pair.from_signature == cmsSigGrayData || pair.from_signature == cmsSigLabData ? 65535 : 0);
            if (pair.from_signature == cmsSigLabData) white[1] = white[2] = 128 * 257;
            const auto paper = exactly(pair, 1, white, 1), ours = converted(*cms, bits, outputs, white, 1);
            for (unsigned i = 0; i < outputs; ++i) EXPECT_EQ((ours[i] + 128) / 257, (paper[i] + 128) / 257) << "white of " << pair.what;
        }
}
