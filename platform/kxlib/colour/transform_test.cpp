/*
 * Checks the table-based conversion against independent answers: lcms2 without its shortcuts,
 * Argyll's command line tools, and rules such as black staying black or white staying bare.
 * Helpers make small profiles with any number of inks up to eight, write them to scratch files and
 * delete these when the process ends. Colours travel through the helpers as planes of 16-bit
 * samples, whatever depth is under test, and are compared in levels of 255. The system's ICC
 * profiles, linkicc and xicclu have to be installed.
 */
#include "kxlib/colour/icc.h"
#include "kxlib/colour/transform.h"
#include "kxlib/items/server.h"
#include "kxlib/raster/imaging_settings.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/threads/parallel.h"
#include "tests/support/lcms_oracle.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>
#include <lcms2.h>
#include <random>
#include <unistd.h>

namespace {

const std::string system_profiles = "/usr/share/color/icc/";
// The process number is part of the scratch name, so runs side by side don't overwrite each
// other's profiles.
const std::string rgb = system_profiles + "ghostscript/default_rgb.icc",
                  cmyk = system_profiles + "ghostscript/default_cmyk.icc",
                  adobe = system_profiles + "compatibleWithAdobeRGB1998.icc",
                  grey = system_profiles + "ghostscript/default_gray.icc",
                  scratch = testing::TempDir() + "kx_colour_" + std::to_string(getpid());

// A global list, so its destructor removes the files at the end of the process. A path may be in
// it twice, since several tests make the same profile; the second unlink then merely fails.
struct MADE : std::vector<std::string> {  // profiles of this run
    ~MADE()
    {
        for (const std::string& path : *this) unlink(path.c_str());
    }
} made;

// L*a*b* of some overprinted inks: each takes its share of the light of three bands.
void printed(const double* inks, unsigned count, double lab[3])
{
    constexpr double passes[8][3] = {{.12, .45, .75}, {.75, .12, .35}, {.92, .85, .08}, {.05, .05, .05},
                                     {.95, .4, .05},  {.1, .6, .2},    {.3, .15, .6},   {.5, .5, .5}};
    double band[3] = {1, 1, 1};
    for (unsigned i = 0; i < count; ++i)
        for (int k = 0; k < 3; ++k) band[k] *= 1 - inks[i] * (1 - passes[i][k]);
    lab[0] = 116 * std::cbrt(.25 * band[0] + .65 * band[1] + .1 * band[2] + .002) - 16;
    lab[1] = 90 * (std::cbrt(band[0]) - std::cbrt(band[1]));
    lab[2] = 70 * (std::cbrt(band[1]) - std::cbrt(band[2]));
}
// A sampler that lcms2 calls for each node of a table; count points to the number of inks.
int toLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* count)
{
    double inks[8];
    cmsCIELab lab;
    for (unsigned i = 0; i < *static_cast<unsigned*>(count); ++i) inks[i] = in[i] / 65535.0;
    // The address of L serves as an array of three, since L, a and b follow each other in
    // cmsCIELab.
    printed(inks, *static_cast<unsigned*>(count), &lab.L);
    // Sixteen-bit tables of a version 2 profile hold L* 100 as 65280, not 65535, so the V2
    // encoding has to go with the version that makeProfile sets.
    cmsFloat2LabEncodedV2(out, &lab);
    return 1;
}
// Too much black ink is paler again.
int pallidToLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* count)
{
    // Of the nine nodes along black only the last is changed: the solid counts as 50000 and is
    // paler than its neighbour at 57343. Lightness then turns back before the end, which a search
    // for the matching black has to survive.
    const cmsUInt16Number inks[] = {in[0], in[1], in[2], in[3] == 65535 ? cmsUInt16Number{50000} : in[3]};
    return toLab(inks, out, count);
}
// The way back needn't invert printed(); it has to be smooth and leave white without ink. At L*
// 65280 or above, dark is 0 and so is each ink. At 32640 with a* at 32768, the first ink gets
// 65535 x 0.5 x (0.3 + 0.15) = 14745. The factor stays below 0.9, so nothing overflows.
int fromLab(const cmsUInt16Number in[], cmsUInt16Number out[], void* count)
{
    const double dark = 1 - std::min(in[0] / 65280.0, 1.0);
    // Inks take a* and b* in turn. In a device link the same formula reads the first three source
    // channels instead, so a link needs at least three.
    for (unsigned i = 0; i < *static_cast<unsigned*>(count); ++i)
        out[i] = static_cast<cmsUInt16Number>(65535 * dark * (0.3 + 0.6 * in[1 + i % 2] / 65535 * (i + 1) / (i + 2)));
    return 1;
}

// A printer's profile with any number of inks, or a device link.
std::string makeProfile(unsigned inks, cmsColorSpaceSignature space, bool link = false, cmsSAMPLER16 seen = toLab)
{
    const std::string path = scratch + "_" + std::to_string(inks) +
                             (link            ? "link"
                              : seen == toLab ? ""
                                              : "pallid") +
                             ".icc";
    const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    // A version below 4 makes lcms2 write the tables as 16-bit ones in the old L*a*b* encoding
    // that toLab uses.
    cmsSetProfileVersion(profile, 2.4);
    cmsSetDeviceClass(profile, link ? cmsSigLinkClass : cmsSigOutputClass);
    cmsSetColorSpace(profile, space);
    // In a device link the field for the connection space names the output's space instead.
    cmsSetPCS(profile, link ? cmsSigCmykData : cmsSigLabData);
    // A paper far from neutral, so that the absolute intent gives other colours than the relative
    // one. The test of mapped white rests on this.
    const cmsCIEXYZ yellowish{0.80, 0.83, 0.55};
    cmsWriteTag(profile, cmsSigMediaWhitePointTag, &yellowish);
    // Builds a table of `points` nodes an axis, filled by the sampler, and writes it under the
    // tag. count is the lambda's own copy, and its address is used only while sampling.
    const auto add = [&](cmsTagSignature tag, unsigned from, unsigned to, unsigned points, cmsSAMPLER16 sampler,
                         unsigned count) {
        cmsPipeline* steps = cmsPipelineAlloc(nullptr, from, to);
        cmsStage* table = cmsStageAllocCLut16bit(nullptr, points, from, to, nullptr);
        cmsStageSampleCLut16bit(table, sampler, &count, 0);
        // The pipeline owns the stage from here on, so freeing the pipeline frees both. The
        // profile keeps its own copy of what is written.
        cmsPipelineInsertStage(steps, cmsAT_END, table);
        cmsWriteTag(profile, tag, steps);
        cmsPipelineFree(steps);
    };
    if (link) {
        // Nodes multiply with each ink: five points and eight inks make 390625, nine points would
        // make 43 million.
        add(cmsSigAToB0Tag, inks, 4, inks > 5 ? 5 : 9, fromLab, 4);
    } else {
        add(cmsSigAToB0Tag, inks, 3, inks > 5 ? 5 : 9, seen, inks);
        // From L*a*b* there are three inputs however many inks come out, so 17 points are just
        // 4913 nodes.
        add(cmsSigBToA0Tag, 3, inks, 17, fromLab, inks);
    }
    cmsSaveProfileToFile(profile, path.c_str());
    cmsCloseProfile(profile);
    made.push_back(path);
    return path;
}

// The device link that lcms2's own tool makes of two profiles.
std::string makeLink(const std::string& from, const std::string& to)
{
    // The list only grows, so its length gives each link a name of its own.
    made.push_back(scratch + "_linked" + std::to_string(made.size()) + ".icc");
    // If linkicc fails or isn't there, the test goes on from here and then fails where the link
    // can't be opened.
    EXPECT_EQ(std::system(("linkicc -t1 -o " + made.back() + ' ' + from + ' ' + to + " >/dev/null 2>&1").c_str()), 0);
    return made.back();
}

// Argyll's lookup tool, relative colorimetric: forwards to L*a*b*, or backwards from there.
std::vector<double> askArgyll(const std::string& profile, char direction, const std::vector<double>& colour)
{
    std::string command = "echo";
    for (const double value : colour) command += ' ' + std::to_string(value);
    FILE* const answer = popen((command + " | xicclu -v0 -ir -pl -f" + direction + ' ' + profile).c_str(), "r");
    std::vector<double> values;
    // Reading ends at the first thing that isn't a number, or at the end of the output.
    for (double value; std::fscanf(answer, "%lf", &value) == 1;) values.push_back(value);
    pclose(answer);
    return values;
}

// One conversion, described twice: formats for lcms2 and signatures for the request. An empty
// `from` means L*a*b*, an empty `to` that `from` is a device link.
struct PAIR {
    const char* what;
    std::string from, to;  // a device link stands alone
    cmsUInt32Number from_format, to_format;
    unsigned from_signature, to_signature;
};

// What lcms2 answers without any shortcut.
std::vector<std::uint16_t> exactly(const PAIR& pair, unsigned intent, const std::vector<std::uint16_t>& planes,
                                   unsigned pixels)
{
    const cmsHPROFILE from =
        pair.from.empty() ? cmsCreateLab4Profile(nullptr) : cmsOpenProfileFromFile(pair.from.c_str(), "r");
    const cmsHPROFILE to = pair.to.empty() ? nullptr : cmsOpenProfileFromFile(pair.to.c_str(), "r");
    // Without these flags lcms2 may put a resampled table in place of the profiles' own steps, and
    // one approximation would be judged by another. A null `to` makes a transform of the link
    // alone.
    const cmsHTRANSFORM transform =
        cmsCreateTransform(from, pair.from_format, to, pair.to_format, intent, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
    std::vector<std::uint16_t> answer = convertPlanes(transform, planes, pixels);
    cmsDeleteTransform(transform);
    cmsCloseProfile(from);
    if (to) cmsCloseProfile(to);
    return answer;
}

// Random colours, all below `top`, which is dark for light and pale for inks.
std::vector<std::uint16_t> colours(unsigned channels, unsigned pixels, unsigned bits, unsigned top)
{
    // Seeded by top, so each run and each pair sees the same colours.
    std::mt19937 random(top);
    std::vector<std::uint16_t> planes(std::size_t{channels} * pixels);
    // For 8 bits the values are whole levels times 257, which the 8-bit path can represent without
    // loss. With top at 64 they end at 63 x 257 = 16191; 16-bit values end at 16383.
    for (auto& value : planes)
        value = static_cast<std::uint16_t>(bits == 8 ? random() % top * 257 : random() % (top * 256));
    return planes;
}

// Lets 8-bit and 16-bit conversions be compared in one form: samples are narrowed on the way in
// and widened on the way out.
std::vector<std::uint16_t> converted(const KXCMS& cms, unsigned bits, unsigned outputs,
                                     const std::vector<std::uint16_t>& planes, unsigned pixels)
{
    std::vector<std::uint16_t> answer(std::size_t{pixels} * outputs);
    if (bits == 16) {
        EXPECT_EQ(KXCMSConvert(cms, planes.data(), answer.data(), pixels), 0);
        return answer;
    }
    std::vector<std::uint8_t> from(planes.size()), to(answer.size());
    // The upper byte of v x 257 is v itself: 200 becomes 51400, and 51400 >> 8 is 200 again.
    for (std::size_t i = 0; i < from.size(); ++i) from[i] = static_cast<std::uint8_t>(planes[i] >> 8);
    EXPECT_EQ(KXCMSConvert(cms, from.data(), to.data(), pixels), 0);
    for (std::size_t i = 0; i < to.size(); ++i) answer[i] = static_cast<std::uint16_t>(to[i] * 257);
    return answer;
}

// in levels of 255, and percent of the colours
struct DIFFERENCE {
    double mean = 0, within2 = 0;
};
// mean runs over single samples, while within2 judges a colour by its worst channel, so one bad
// ink is enough to count a colour as off.
DIFFERENCE compare(const std::vector<std::uint16_t>& a, const std::vector<std::uint16_t>& b, unsigned pixels)
{
    DIFFERENCE result;
    std::vector<double> largest(pixels);
    for (std::size_t i = 0; i < a.size(); ++i) {
        // Adding 128 rounds to the nearest level instead of down. The levels are ints, so their
        // difference may be negative before abs.
        const double off = std::abs((a[i] + 128) / 257 - (b[i] + 128) / 257);
        result.mean += off / static_cast<double>(a.size());
        // Planes follow each other, so the index modulo pixels finds the same pixel in each
        // channel.
        largest[i % pixels] = std::max(largest[i % pixels], off);
    }
    for (const double off : largest) result.within2 += off <= 2 ? 100.0 / pixels : 0;
    return result;
}

}  // namespace

// Each pair runs at both depths and over two sets of colours, the full range and the quarter near
// zero, with lcms2 as the judge. White is then checked by itself, and exactly, since a trace of
// ink on bare paper shows.
TEST(Transform, isAsExactAsPromised)
{
    // Between them the pairs reach one, three, four, six and eight input channels, links, and
    // L*a*b* as a source, hence both the single table and the two in a row.
    const PAIR pairs[] = {
        {"RGB to CMYK", rgb, cmyk, TYPE_RGB_16, TYPE_CMYK_16, cmsSigRgbData, cmsSigCmykData},
        {"wide RGB to CMYK", adobe, cmyk, TYPE_RGB_16, TYPE_CMYK_16, cmsSigRgbData, cmsSigCmykData},
        {"RGB to RGB", adobe, rgb, TYPE_RGB_16, TYPE_RGB_16, cmsSigRgbData, cmsSigRgbData},
        {"grey to CMYK", grey, cmyk, TYPE_GRAY_16, TYPE_CMYK_16, cmsSigGrayData, cmsSigCmykData},
        {"CMYK to RGB", cmyk, rgb, TYPE_CMYK_16, TYPE_RGB_16, cmsSigCmykData, cmsSigRgbData},
        {"CMYK to CMYK", makeProfile(4, cmsSigCmykData), cmyk, TYPE_CMYK_16, TYPE_CMYK_16, cmsSigCmykData,
         cmsSigCmykData},
        {"a press to a simple CMYK", cmyk, system_profiles + "ghostscript/ps_cmyk.icc", TYPE_CMYK_16, TYPE_CMYK_16,
         cmsSigCmykData, cmsSigCmykData},
        {"a link from RGB", makeLink(rgb, cmyk), "", TYPE_RGB_16, TYPE_CMYK_16, cmsSigRgbData, cmsSigCmykData},
        {"a link from CMYK", makeLink(cmyk, cmyk), "", TYPE_CMYK_16, TYPE_CMYK_16, cmsSigCmykData, cmsSigCmykData},
        {"a link from 6 inks", makeProfile(6, cmsSig6colorData, true), "", TYPE_CMYK6_16, TYPE_CMYK_16,
         cmsSig6colorData, cmsSigCmykData},
        {"L*a*b* to CMYK", "", cmyk, TYPE_Lab_16, TYPE_CMYK_16, cmsSigLabData, cmsSigCmykData},
        {"RGB to 6 inks", rgb, makeProfile(6, cmsSig6colorData), TYPE_RGB_16, TYPE_CMYK6_16, cmsSigRgbData,
         cmsSigMCH6Data},
        {"6 inks to CMYK", makeProfile(6, cmsSig6colorData), cmyk, TYPE_CMYK6_16, TYPE_CMYK_16, cmsSig6colorData,
         cmsSigCmykData},
        {"8 inks to RGB", makeProfile(8, cmsSig8colorData), rgb, TYPE_CMYK8_16, TYPE_RGB_16, cmsSig8colorData,
         cmsSigRgbData},
    };
    constexpr unsigned pixels = 30000;
    for (const PAIR& pair : pairs)
        for (const unsigned bits : {8u, 16u}) {
            // The intent stays at its default of 1, which is also what exactly() is given.
            CMSREQUEST request{.source = pair.from_signature,
                               .destination = pair.to_signature,
                               .destination_profile = pair.to,
                               .bits = bits};
            (pair.to.empty() ? request.devicelink_profile : request.source_profile) = pair.from;
            const auto cms = KXCMSInit(request);
            ASSERT_TRUE(cms) << pair.what;
            const unsigned inputs = T_CHANNELS(pair.from_format), outputs = T_CHANNELS(pair.to_format);
            for (const unsigned top : {256u, 64u}) {
                auto from = colours(inputs, pixels, bits, top);
                // L* is squeezed into levels 60 to 187, about 24 to 73, and a* and b* into 98 to
                // 161, around the neutral 128. The result is still whole levels, as 8 bits need.
                if (pair.from_signature == cmsSigLabData)  // what a page holds, not what no eye sees
                    for (std::size_t i = 0; i < from.size(); ++i)
                        from[i] = static_cast<std::uint16_t>((i < pixels ? 60 : 98) * 257 +
                                                             from[i] / 257 / (i < pixels ? 2 : 4) * 257);
                const DIFFERENCE off =
                    compare(converted(*cms, bits, outputs, from, pixels), exactly(pair, 1, from, pixels), pixels);
                EXPECT_LE(off.mean, 0.5) << pair.what << ", " << bits << " bits";
                // Near zero, where light is dark and errors show more in levels, 97 percent of the
                // colours are enough.
                EXPECT_GE(off.within2, top == 256 ? 99 : 97) << pair.what << ", " << bits << " bits";
            }
            // White is full light for RGB, grey and L*a*b*, but no ink for the others.
            std::vector<std::uint16_t> white(inputs, pair.from_signature == cmsSigRgbData ||
                                                             pair.from_signature == cmsSigGrayData ||
                                                             pair.from_signature == cmsSigLabData
                                                         ? 65535
                                                         : 0);
            // At 65535 a* and b* would be far from neutral; zero is encoded as 128 x 257.
            if (pair.from_signature == cmsSigLabData) white[1] = white[2] = 128 * 257;
            auto paper = exactly(pair, 1, white, 1);
            const auto ours = converted(*cms, bits, outputs, white, 1);
            // Between two profiles white must come out as bare paper, even where lcms2 would leave
            // a little ink. A link has its white in its own table, so there lcms2's answer stands.
            if (!pair.to.empty()) paper.assign(outputs, pair.to_signature == cmsSigRgbData ? 65535 : 0);  // no trace
            for (unsigned i = 0; i < outputs; ++i)
                EXPECT_EQ((ours[i] + 128) / 257, (paper[i] + 128) / 257) << "white of " << pair.what;
        }
}

// A second judge with no code in common with lcms2. Three values are RGB on the way to CMYK, four
// are CMYK on the way to RGB.
TEST(Transform, agreesWithArgyll)
{
    const std::vector<double> cases[] = {
        {1, 1, 1},        {0, 0, 0},         {1, 0, 0},    {0, 0.6, 0.2},      {0.2, 0.3, 0.8},      {0.5, 0.5, 0.5},
        {0.9, 0.75, 0.6}, {0.1, 0.08, 0.06}, {0, 0, 0, 0}, {0.2, 0.5, 0.1, 0}, {0.4, 0.3, 0.7, 0.2}, {0, 0, 0, 0.6}};
    for (const std::vector<double>& colour : cases) {
        const bool light = colour.size() == 3;
        const std::string &source = light ? rgb : cmyk, &destination = light ? cmyk : rgb;
        const auto cms = KXCMSInit({.source = light ? cmsSigRgbData : cmsSigCmykData,
                                    .destination = light ? cmsSigCmykData : cmsSigRgbData,
                                    .source_profile = source,
                                    .destination_profile = destination,
                                    .bits = 16});
        ASSERT_TRUE(cms);
        std::uint16_t from[4], to[4];
        std::ranges::transform(colour, from, [](double value) { return static_cast<std::uint16_t>(value * 65535); });
        // With a single pixel, planes and chunky pixels are the same bytes, so plain arrays of
        // channels will do.
        ASSERT_EQ(KXCMSConvert(*cms, from, to, 1), 0);
        // First forwards through the source to L*a*b*, then backwards through the destination.
        const std::vector<double> expected = askArgyll(destination, 'b', askArgyll(source, 'f', colour));
        ASSERT_EQ(expected.size(), light ? 4u : 3u);
        // 0.015 of the full range is just under 4 levels of 255.
        for (std::size_t i = 0; i < expected.size(); ++i)
            EXPECT_NEAR(to[i] / 65535.0, expected[i], 0.015) << testing::PrintToString(colour) << ", channel " << i;
    }
}

// Sends a ramp of black ink alone through each printer, once with retain_black and once without.
// The run without it must show other inks, which proves that the flag and not the profiles keeps
// them away.
TEST(Transform, blackAloneStaysBlackAlone)
{
    const std::string press = makeProfile(4, cmsSigCmykData),
                      pallid = makeProfile(4, cmsSigCmykData, false, pallidToLab);
    for (const auto& [printer, intent] : {std::pair(cmyk, 0u), {cmyk, 1u}, {cmyk, 3u}, {pallid, 1u}})
        for (const bool retain : {true, false}) {
            const auto cms = KXCMSInit({.source = cmsSigCmykData,
                                        .destination = cmsSigCmykData,
                                        .source_profile = press,
                                        .destination_profile = printer,
                                        .intent = intent,
                                        .retain_black = retain});
            ASSERT_TRUE(cms);
            // The buffers start as zeros and only the fourth plane gets the ramp, so cyan, magenta
            // and yellow are empty.
            std::vector<std::uint8_t> from(4 * 256), to(4 * 256);
            for (unsigned v = 0; v < 256; ++v) from[3 * 256 + v] = static_cast<std::uint8_t>(v);
            ASSERT_EQ(KXCMSConvert(*cms, from.data(), to.data(), 256), 0);
            unsigned colour = 0, falls = 0;
            // Counts begin at 8, so what happens to the palest tints isn't judged here. falls
            // counts each step at which more black going in gives less coming out.
            for (unsigned v = 8; v < 256; ++v) {
                colour += to[v] + to[256 + v] + to[512 + v];
                falls += to[3 * 256 + v] < to[3 * 256 + v - 1];
            }
            EXPECT_EQ(colour == 0, retain) << "intent " << intent;
            if (!retain) continue;
            EXPECT_EQ(falls, 0u);
            // The last two samples of the black plane are levels 254 and 255. The solid must be
            // full even on the pallid printer, whose darkest black lies below it.
            EXPECT_GT(to[4 * 256 - 2], 200);
            EXPECT_EQ(to[4 * 256 - 1], 255) << "a solid has no holes";
        }
}

// Six inks have the same black as the press; light is as grey as an RGB document's.
TEST(Transform, blackAloneKeepsItsTintsInOtherInksAndInLight)
{
    const std::string press = makeProfile(4, cmsSigCmykData), six = makeProfile(6, cmsSig6colorData);
    // The profile is held by reference, so the strings must outlive the array; press, six and the
    // globals do.
    const struct {
        const std::string& profile;
        unsigned space, channels;
        bool light;
    } cases[] = {{six, cmsSig6colorData, 6, false}, {rgb, cmsSigRgbData, 3, true}, {grey, cmsSigGrayData, 1, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.profile);
        const auto cms = KXCMSInit({.source = cmsSigCmykData,
                                    .destination = c.space,
                                    .source_profile = press,
                                    .destination_profile = c.profile,
                                    .retain_black = true});
        ASSERT_TRUE(cms);
        std::vector<std::uint8_t> from(4 * 256), to(std::size_t{c.channels} * 256);
        for (unsigned tint = 0; tint < 256; ++tint) from[3 * 256 + tint] = static_cast<std::uint8_t>(tint);
        ASSERT_EQ(KXCMSConvert(*cms, from.data(), to.data(), 256), 0);
        for (unsigned channel = 0; channel < c.channels; ++channel)
            for (const unsigned tint : {16u, 64u, 128u, 200u, 255u}) {
                // In light, a tint of 64 becomes 191 in each channel. In six inks the fourth plane
                // carries the tint and the others stay empty.
                const unsigned expected = c.light ? 255 - tint : channel == 3 ? tint : 0;
                // The solid has to be exact, other tints may be off by 3 levels.
                EXPECT_NEAR(to[channel * 256 + tint], expected, tint == 255 ? 0 : 3) << "tint " << tint;
            }
    }
}

// Pairs requests that must work with ones that must not, so that a check which refuses too much
// fails here as well.
TEST(Transform, saysNoToWhatDoesNotFit)
{
    // This link starts from RGB, which is why the same file passes in one case and is refused as
    // CMYK in the next.
    const std::string link = makeProfile(3, cmsSigRgbData, true), six = makeProfile(6, cmsSig6colorData);
    const unsigned none = 0xFFFFFFFF;
    const struct {
        const char* what;
        CMSREQUEST request;
        bool made;
    } cases[] = {
        {"four inks are CMYK",
         {.source = cmsSig4colorData, .destination = cmsSigRgbData, .source_profile = cmyk, .destination_profile = rgb},
         true},
        {"MCH6 is 6CLR",
         {.source = cmsSigRgbData, .destination = cmsSigMCH6Data, .source_profile = rgb, .destination_profile = six},
         true},
        {"a device link", {.source = cmsSigRgbData, .destination = cmsSigCmykData, .devicelink_profile = link}, true},
        {"a link that starts elsewhere",
         {.source = cmsSigCmykData, .destination = cmsSigCmykData, .devicelink_profile = link},
         false},
        {"no link", {.source = cmsSigRgbData, .destination = cmsSigLabData, .devicelink_profile = rgb}, false},
        {"RGB isn't CMYK",
         {.source = cmsSigCmykData, .destination = cmsSigCmykData, .source_profile = rgb, .destination_profile = cmyk},
         false},
        {"no signature",
         {.source = cmsSigRgbData, .destination = none, .source_profile = rgb, .destination_profile = cmyk},
         false},
        {"no file",
         {.source = cmsSigRgbData,
          .destination = cmsSigCmykData,
          .source_profile = rgb,
          .destination_profile = "/nowhere.icc"},
         false},
        {"no profile",
         {.source = cmsSigRgbData,
          .destination = cmsSigCmykData,
          .source_profile = rgb,
          .destination_profile = "/etc/passwd"},
         false},
        {"12 bits",
         {.source = cmsSigRgbData,
          .destination = cmsSigCmykData,
          .source_profile = rgb,
          .destination_profile = cmyk,
          .bits = 12},
         false},
    };
    // A refusal is a null result, so the comparison needs nothing but that.
    for (const auto& c : cases) EXPECT_EQ(KXCMSInit(c.request) != nullptr, c.made) << c.what;
}

// Converts the same picture twice, as planes in one call and as chunky pixels in pieces of 100
// from several threads. The first call crosses blocks of 512, nine full ones and one of 392, which
// the pieces never fill. RGB takes the single table, six inks the two in a row.
TEST(Transform, pixelsPlanesAndBlocksGiveTheSameBytes)
{
    constexpr unsigned pixels = 5000;
    for (const unsigned bits : {8u, 16u})
        for (const auto& [source, profile, channels] :
             {std::tuple{cmsSigRgbData, rgb, 3u}, std::tuple{cmsSig6colorData, makeProfile(6, cmsSig6colorData), 6u}}) {
            CMSREQUEST request{.source = source,
                               .destination = cmsSigCmykData,
                               .source_profile = profile,
                               .destination_profile = cmyk,
                               .bits = bits};
            const auto planar = KXCMSInit(request);
            request.planar = false;
            const auto chunky = KXCMSInit(request);
            ASSERT_TRUE(planar && chunky);
            const std::size_t sample = bits / 8;
            std::vector<std::uint8_t> planes(channels * pixels * sample), interleaved(planes.size()),
                to(4 * pixels * sample), to_interleaved(to.size()), back(to.size());
            // An arbitrary but repeatable pattern. It fills bytes, so 16-bit samples get unlike
            // halves and aren't just whole levels.
            for (std::size_t i = 0; i < planes.size(); ++i) planes[i] = static_cast<std::uint8_t>(i * i / 977);
            KX_interleavedLineToPixel(planes.data(), interleaved.data(), pixels, 1, channels, bits);
            ASSERT_EQ(KXCMSConvert(*planar, planes.data(), to.data(), pixels), 0);
            KXParallelFor(pixels / 100, 1, [&](std::size_t first, std::size_t end) {
                // Each piece reads and writes its own range, with 100 pixels of four inks making
                // 400 samples.
                for (std::size_t i = first; i < end; ++i)
                    KXCMSConvert(*chunky, interleaved.data() + i * 100 * channels * sample,
                                 to_interleaved.data() + i * 400 * sample, 100);
            });
            // Brought back to planes, so that the buffers can be compared byte for byte.
            KX_pixelToInterleavedLine(to_interleaved.data(), back.data(), pixels, 1, 4, bits);
            EXPECT_EQ(to, back) << channels << " channels, " << bits << " bits";
        }
}

TEST(Transform, chartsPaintOnlyTheirPatches)
{
    const auto cms = KXCMSInit(
        {.source = cmsSigRgbData, .destination = cmsSigCmykData, .source_profile = rgb, .destination_profile = cmyk});
    // The darkest patch has an L* of 1, because 0 means that the pixel isn't painted.
    const unsigned paper[] = {65535, 128 * 257, 128 * 257}, nothing[] = {0, 1, 1}, black[] = {1, 128 * 257, 128 * 257};
    std::vector<unsigned> lab;
    for (const auto* colour : {paper, nothing, black, black}) lab.insert(lab.end(), colour, colour + 3);
    // A line of five pixels in four planes, filled with 99 to show what was left alone. Of the
    // four colours given, width admits three.
    std::vector<std::uint8_t> line(4 * 5, 99);
    ASSERT_EQ(KXCMSLabToLine(*cms, lab.data(), 3, line.data(), 5), 0);
    for (unsigned ink = 0; ink < 4; ++ink) {
        // Pixel 0 is paper and gets no ink, 1 has no L*, 2 is black, and 3 and 4 lie beyond the
        // width.
        EXPECT_EQ(line[ink * 5], 0);
        EXPECT_GT(line[ink * 5 + 2], 150);
        for (const unsigned untouched : {1u, 3u, 4u}) EXPECT_EQ(line[ink * 5 + untouched], 99);
    }
    // what is measured keeps its darkness, whatever pictures do
    const auto compensating = KXCMSInit({.source = cmsSigRgbData,
                                         .destination = cmsSigCmykData,
                                         .source_profile = rgb,
                                         .destination_profile = cmyk,
                                         .black_point = true});
    // 20 x 655 is an L* of about 20, dark enough for black point compensation to move it if the
    // chart's transform kept the flag.
    const unsigned dark[] = {20 * 655, 128 * 257, 128 * 257};
    std::vector<std::uint8_t> plain(4), compensated(4);
    ASSERT_EQ(KXCMSLabToLine(*cms, dark, 1, plain.data(), 1), 0);
    ASSERT_EQ(KXCMSLabToLine(*compensating, dark, 1, compensated.data(), 1), 0);
    EXPECT_EQ(compensated, plain);

    // A link has no output profile to go to from L*a*b*, so the chart is refused although the link
    // itself converts.
    const auto link = KXCMSInit({.source = cmsSigRgbData,
                                 .destination = cmsSigCmykData,
                                 .devicelink_profile = makeProfile(3, cmsSigRgbData, true)});
    EXPECT_EQ(KXCMSLabToLine(*link, lab.data(), 3, line.data(), 5), -1);
}

// Tweaks are compared with the plain conversion rather than with fixed colours, so only direction
// and rough size matter.
TEST(Transform, tweaksAndWhitePoint)
{
    const CMSREQUEST plain{
        .source = cmsSigRgbData, .destination = cmsSigRgbData, .source_profile = adobe, .destination_profile = rgb};
    const auto convert = [](const CMSREQUEST& request, std::array<std::uint8_t, 3> colour) {
        const auto cms = KXCMSInit(request);
        std::array<std::uint8_t, 3> answer{};
        EXPECT_TRUE(cms && KXCMSConvert(*cms, colour.data(), answer.data(), 1) == 0);
        return answer;
    };
    const std::array<std::uint8_t, 3> dark{60, 60, 60}, light{200, 200, 200}, pink{200, 150, 160};
    // Red minus green: near 0 for greys, and it grows with a*.
    const auto saturation = [](const std::array<std::uint8_t, 3>& c) { return c[0] - c[1]; };
    CMSREQUEST tweaked = plain;
    tweaked.tweak.lightness = 10;
    EXPECT_GT(convert(tweaked, dark)[1], convert(plain, dark)[1] + 15);
    // Assigning a whole ICCTWEAK puts the lightness from before back to its default, so each
    // change is seen alone.
    tweaked.tweak = {.contrast = 30};
    EXPECT_LT(convert(tweaked, dark)[1], convert(plain, dark)[1] - 10);
    EXPECT_GT(convert(tweaked, light)[1], convert(plain, light)[1] + 10);
    tweaked.tweak = {.chroma = -100};
    EXPECT_NEAR(saturation(convert(tweaked, pink)), 0, 2);
    tweaked.tweak = {.a_shift = 20};
    EXPECT_GT(saturation(convert(tweaked, light)), 30);

    // On a paper as yellow as the white point, its colour is bare paper.
    CMSREQUEST proof{.source = cmsSigLabData,
                     .destination = cmsSigCmykData,
                     .destination_profile = cmyk,
                     .intent = 3,
                     .bits = 16,
                     .white_point = {92, 0, 8}};
    // The same colour as the white point: L* 92 is 60292, and b* 8 is (8 + 128) x 257 = 34952.
    const std::uint16_t paper[3] = {92 * 65535 / 100, 128 * 257, 136 * 257};
    std::uint16_t inks[4];
    ASSERT_EQ(KXCMSConvert(*KXCMSInit(proof), paper, inks, 1), 0);
    // 300 of 65535 is less than half a percent of ink.
    for (const std::uint16_t ink : inks) EXPECT_LT(ink, 300);
    // With zeros the white point is out of play and the same colour needs yellow ink to be
    // matched.
    proof.white_point = {};
    ASSERT_EQ(KXCMSConvert(*KXCMSInit(proof), paper, inks, 1), 0);
    EXPECT_GT(inks[2], 1000);
}

// Here 16-bit output must be 65535 to the last unit, not merely the right level of 255, with two
// different sRGB profiles.
TEST(Transform, whiteOfLabLeavesNoTraceOfInk)
{
    const std::uint16_t white[3] = {65535, 128 * 257, 128 * 257};
    for (const char* profile : {"sRGB.icc", "ghostscript/srgb.icc"}) {
        std::uint16_t paper[3];
        const auto cms = KXCMSInit({.source = cmsSigLabData,
                                    .destination = cmsSigRgbData,
                                    .destination_profile = system_profiles + profile,
                                    .bits = 16});
        ASSERT_EQ(KXCMSConvert(*cms, white, paper, 1), 0);
        for (const unsigned light : paper) EXPECT_EQ(light, 65535u) << profile;
    }
}

// Under the absolute intent the press's yellowish paper would be imitated with ink, unless the
// setting maps white to white.
TEST(Transform, whiteIsMappedWhenTheSettingsSaySo)
{
    SYSTEMSETTINGS settings;
    for (const bool map : {true, false}) {
        settings.options = map ? unsigned{SETTING_MAP_WHITE} : 0u;
        // The settings are global, so they go in before KXCMSInit. Both rounds make the same
        // request, so a table made under the first setting must not serve the second.
        setImagingSettings(settings);
        const auto cms = KXCMSInit({.source = cmsSigCmykData,
                                    .destination = cmsSigCmykData,
                                    .source_profile = makeProfile(4, cmsSigCmykData),
                                    .destination_profile = cmyk,
                                    .intent = 3});
        const std::uint8_t white[4] = {};
        std::uint8_t paper[4];
        ASSERT_EQ(KXCMSConvert(*cms, white, paper, 1), 0);
        // The sum is compared with zero first and that result with map: bare paper with the
        // setting, some ink without.
        EXPECT_EQ(paper[0] + paper[1] + paper[2] + paper[3] == 0, map);
    }
}
