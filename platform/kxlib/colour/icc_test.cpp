/*
 * Tests the profile functions against Ghostscript's installed profiles and against files that lcms
 * writes into the test's temporary folder. Names and signatures are checked from tables of cases,
 * and the rest by opening real, cut or foreign files. The tests share constant paths and no
 * changing state, and remove the files they made at their end.
 */
#include "kxlib/colour/icc.h"
#include "kxlib/colour/srgb.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <lcms2.h>

namespace {

// The three paths are built from the first constant, which must stay in front of them. The tests
// that use them need these profiles to be installed.
const std::string profiles = "/usr/share/color/icc/ghostscript/", cmyk = profiles + "default_cmyk.icc",
                  rgb = profiles + "default_rgb.icc", grey = profiles + "default_gray.icc";

// A file that cannot be opened gives an empty vector and no error, so a missing profile shows up
// in the later expectations.
std::vector<std::uint8_t> bytesOf(const std::string& path)
{
    std::ifstream in(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

}  // namespace

TEST(Icc, namesStayBelowTheirFolder)
{
    const struct {
        std::string name;
        bool allowed;
    } cases[] = {{"sRGB.icc", true}, {"printers/a b.icc", true},     {"a..b/c.icc", true},
                 {"", false},        {"/etc/passwd", false},         {"..", false},
                 {"../x", false},    {"a/../../x", false},           {"a/..", false},
                 {"a\nb", false},    {std::string("a\0b", 3), false}};
    for (const auto& c : cases) EXPECT_EQ(!iccPath(c.name).empty(), c.allowed) << c.name;
    // Only the end is compared, as the root in front depends on the server's settings.
    EXPECT_TRUE(iccPath("match/cmyk.icc").ends_with("lib/icc/match/cmyk.icc"));
}

TEST(Icc, signaturesAndChannels)
{
    const struct {
        unsigned signature, channels;
    } cases[] = {{cmsSigGrayData, 1},
                 {cmsSigRgbData, 3},
                 {cmsSigLabData, 3},
                 {cmsSigCmykData, 4},
                 {cmsSigMCH6Data, 6},
                 {cmsSigMCHFData, 15},
                 {cmsSig1colorData, 1},
                 {cmsSig15colorData, 15},
                 {0x47434C52, 16},
                 {0x48434C52, 0},
                 {0, 0},
                 {0xFFFFFFFF, 0}};
    for (const auto& c : cases)
        EXPECT_EQ(numActualsChannelsFromIccColourspace(c.signature), c.channels) << std::hex << c.signature;
    // Each count from 1 to 16 must survive the way to nCLR and back, which covers the change from
    // '9' to 'A' between 9 and 10.
    for (unsigned channels = 1; channels <= 16; ++channels)
        EXPECT_EQ(numActualsChannelsFromIccColourspace(nclrSignature(channels)), channels);
    EXPECT_EQ(nclrSignature(0), 0xFFFFFFFF);
    EXPECT_EQ(nclrSignature(17), 0xFFFFFFFF);
}

TEST(Icc, knowsSrgbByItsColours)
{
    // The file name says nothing of sRGB, so a positive answer cannot come from it.
    const std::string copy = testing::TempDir() + "any name.icc";
    cmsHPROFILE srgb = cmsCreate_sRGBProfile();
    ASSERT_TRUE(cmsSaveProfileToFile(srgb, copy.c_str()));
    cmsCloseProfile(srgb);
    const cmsCIExyY white{0.3127, 0.3290, 1};
    // Red, blue and white are those of sRGB; green lies at 0.21, 0.71 where sRGB has 0.30, 0.60.
    // The profile thus differs in its colours while still being RGB.
    const cmsCIExyYTRIPLE wide{{0.64, 0.33, 1}, {0.21, 0.71, 1}, {0.15, 0.06, 1}};
    cmsToneCurve* const gamma = cmsBuildGamma(nullptr, 2.2);
    // One curve serves all three channels, so it is freed once.
    cmsToneCurve* const curves[] = {gamma, gamma, gamma};
    const std::string other = testing::TempDir() + "other.icc";
    cmsHPROFILE wide_gamut = cmsCreateRGBProfile(&white, &wide, curves);
    ASSERT_TRUE(cmsSaveProfileToFile(wide_gamut, other.c_str()));
    cmsCloseProfile(wide_gamut);
    cmsFreeToneCurve(gamma);

    EXPECT_TRUE(isSrgbProfile(copy));
    EXPECT_FALSE(isSrgbProfile(other));
    EXPECT_FALSE(isSrgbProfile(cmyk));
    EXPECT_FALSE(isSrgbProfile("missing.icc"));
    std::filesystem::remove(copy);
    std::filesystem::remove(other);
}

TEST(Icc, readsProfilesAndRefusesOthers)
{
    EXPECT_EQ(ICCColourspaceFromFile(cmyk), cmsSigCmykData);
    EXPECT_EQ(numChannelsICCProfile(grey), 1u);
    EXPECT_FALSE(isMulticolourICCProfile(cmyk));
    // An absolute path is accepted and the file is opened, but its content is no profile. The
    // relative name below fails earlier, when iccPath finds "..".
    EXPECT_EQ(ICCColourspaceFromFile("/etc/passwd"), 0xFFFFFFFF);
    EXPECT_EQ(numChannelsICCProfile("../../../etc/passwd"), 0u);
    EXPECT_FALSE(GetICCProfileInfoFromFile("/etc/passwd"));

    const auto bytes = bytesOf(cmyk);
    EXPECT_FALSE(iccDescription(bytes).empty());
    // Offset 36 holds "acsp", the mark that openProfile looks for.
    EXPECT_EQ(ICCReadHeaderFromProfileMembased(bytes)->at(36), 'a');
    const struct {
        SERVER_COLOURSPACE space;
        bool fits;
    } cases[] = {{CS_CMYK, true}, {CS_SEPARATIONS, true}, {CS_RGB, false}, {CS_HEXACHROME, false}, {CS_NCOLOUR, false}};
    for (const auto& c : cases)
        EXPECT_EQ(ICCProfileCompatibleWithColourspaceMembased(bytes, c.space), c.fits) << c.space;

    const std::string copy = ICCSaveScractchFileProfileMembased(bytes);
    EXPECT_EQ(bytesOf(copy), bytes);
    // A file that changes is read again.
    EXPECT_EQ(ICCColourspaceFromFile(copy), cmsSigCmykData);
    // The first answer for this path is already remembered, so the second is right only if the
    // changed size or time makes the entry stale.
    std::filesystem::copy_file(rgb, copy, std::filesystem::copy_options::overwrite_existing);
    EXPECT_EQ(ICCColourspaceFromFile(copy), cmsSigRgbData);
    std::filesystem::remove(copy);

    // 0 and 127 are below the 132 bytes that openProfile demands and must be refused. Whether lcms
    // opens the longer pieces is left open; they check that reading a cut profile ends well. The
    // profile itself must be at least 5000 bytes long.
    for (const std::size_t length : {std::size_t{0}, std::size_t{127}, std::size_t{200}, std::size_t{5000}}) {
        const std::span<const std::uint8_t> part(bytes.data(), length);
        EXPECT_TRUE(length >= 132 || !ICCReadHeaderFromProfileMembased(part));
        iccDescription(part);  // whatever it says, it stays inside the bytes
    }
}

TEST(Icc, tellsThePressInks)
{
    const std::string path = testing::TempDir() + "inks.icc";
    const cmsHPROFILE profile = cmsCreateProfilePlaceholder(nullptr);
    cmsSetDeviceClass(profile, cmsSigOutputClass);
    cmsSetColorSpace(profile, cmsSig6colorData);
    cmsSetPCS(profile, cmsSigLabData);
    cmsNAMEDCOLORLIST* inks = cmsAllocNamedColorList(nullptr, 2, 3, "", "");
    // The tag's older encoding has 652.8 steps for each unit of L and 256 for a and b, the latter
    // shifted by 128. 0x7F80 is 32640, so L is 50; 0x8000 gives a = 0; 0x4000 gives 64 - 128 =
    // -64.
    cmsUInt16Number blue[3] = {0x7F80, 0x8000, 0x4000}, device[cmsMAXCHANNELS] = {};
    cmsAppendNamedColor(inks, "Reflex Blue", blue, device);
    cmsWriteTag(profile, cmsSigColorantTableTag, inks);
    cmsSaveProfileToFile(profile, path.c_str());
    // cmsWriteTag stored a copy, so the list is still owned here.
    cmsFreeNamedColorList(inks);
    cmsCloseProfile(profile);

    const auto info = GetICCProfileInfoFromFile(path);
    ASSERT_TRUE(info);
    EXPECT_EQ(info->colourspace, cmsSig6colorData);
    EXPECT_EQ(info->output_colourspace, cmsSigLabData);
    // The list was made with room for two inks but holds one, and the count must follow what was
    // added.
    ASSERT_EQ(info->colorants.size(), 1u);
    EXPECT_EQ(info->colorants[0].name, "Reflex Blue");
    EXPECT_NEAR(info->colorants[0].L, 50, 0.1);
    EXPECT_NEAR(info->colorants[0].b, -64, 0.1);
    EXPECT_TRUE(isMulticolourICCProfile(path));
    std::filesystem::remove(path);
}
