// The colours of a page, beside what lcms2 answers for the same profiles.

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "shared/render/colourspace.h"
#include "shared/render/stages.h"
#include "shared/render/testing/installation.h"
#include "shared/render/testing/profiles.h"

#include <random>

namespace {

constexpr unsigned PIXELS = 3000;
using PLANES = std::vector<std::uint16_t>;             // 16 bits, whatever the line has

struct DIFFERENCE { double mean = 0, within2 = 0; };   // levels of 255; percent of the samples
// Samples are compared over the full 16 bits and the difference is divided by 257, because 65535 /
// 257 = 255. A difference of 642 is 2.498 levels and counts as within two; one of 643 is 2.502 and
// doesn't. Both sums are divided by the size of a, so when b is shorter, the samples without a
// partner lower within2.
DIFFERENCE compare(const PLANES& a, const PLANES& b)
{
    DIFFERENCE result;
    EXPECT_EQ(a.size(), b.size());
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
        const double off = std::abs(a[i] - b[i]) / 257.0;
        result.mean += off / static_cast<double>(a.size());
        result.within2 += off < 2.5 ? 100.0 / static_cast<double>(a.size()) : 0;
    }
    return result;
}

// Sets up an installation with profiles in lib/icc, sends a line through the stage under test and
// asks lcms2 for the same conversion with the same profiles. Samples pass between the helpers as
// 16-bit planes, one whole plane after another.
class Colours : public Installation {
protected:
    void SetUp() override
    {
        drivers = "ink_drivers";
        Installation::SetUp();
        std::filesystem::create_directories("lib/icc");
        // copy_file throws when the source is missing or the target exists, so the tests need
        // Ghostscript's profiles on the machine and a directory without copies from an earlier
        // run.
        for (const char* name : {"rgb", "cmyk", "gray"})
            std::filesystem::copy_file("/usr/share/color/icc/ghostscript/default_" + std::string(name) + ".icc", "lib/icc/" + std::string(name) + ".icc");
        TESTPROFILE::save("lib/icc/press.icc", cmsSigCmykData, 4);
        TESTPROFILE::save("lib/icc/5.icc", cmsSig5colorData, 5);
        TESTPROFILE::save("lib/icc/6.icc", cmsSig6colorData, 6);
        TESTPROFILE::save("lib/icc/7.icc", cmsSig7colorData, 7);
        TESTPROFILE::save("lib/icc/link.icc", cmsSigCmykData, 4, cmsSigCmykData);
    }

    // A set-up whose media and job ticket have had their say.
    PAGESETUP setup(SERVER_COLOURSPACE destination, const std::string& driver = "inks")
    {
        PAGESETUP copy = pagesetup(driver);
        copy.colourspace = destination;
        copy.rgb_profile = "rgb.icc";
        copy.press_profile = "press.icc";
        copy.output_profile = outputProfile(destination);
        // 1 is lcms2's INTENT_RELATIVE_COLORIMETRIC, the default of exactly(); with different
        // intents the two sides couldn't be compared.
        copy.intent = copy.intent_rgb = 1;
        copy.options2 = OPTION2_COLOUR_MANAGEMENT;
        copy.options3 = OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED;
        return copy;
    }
    // setup() and the expected values both take their profile from here, so the two sides can't
    // drift apart. CS_SIX_COLOUR falls to the four-channel default; the test makes its last two
    // planes itself.
    static std::string outputProfile(SERVER_COLOURSPACE destination)
    {
        switch (destination) {
        case CS_BLACK: case CS_GREY: return "gray.icc";
        case CS_RGB: return "rgb.icc";
        case CS_HEXACHROME: return "6.icc";
        case CS_NCOLOUR: return "5.icc";
        case CS_CMYKRGB: case CS_CMYKNCOLOUR: return "7.icc";
        default: return "cmyk.icc";
        }
    }

    static RENDEROBJECT page(SERVER_COLOURSPACE colourspace, unsigned channels, unsigned bits)
    {
        RENDEROBJECT producer;
        producer.colourspace = producer.output.colourspace = colourspace;
        producer.channels = producer.colour_channels = producer.output.channels = channels;
        producer.output.bits = bits;
        producer.output.width = producer.width = PIXELS;
        producer.height = 1;
        producer.x_resolution = producer.y_resolution = 100;
        const bool light = colourspace == CS_RGB_SEPARATIONS;
        for (unsigned i = 0; i < channels; ++i)
            producer.colours.push_back(KXBandTypeToColour(bandTypeFromColourspaceAndChannel(light ? CS_RGB : CS_CMYK, i)).value_or(CMYKCOLOUR{.name = "Spot"}));
        return producer;
    }
    static PLANES randomPlanes(unsigned channels, unsigned bits)
    {
        // Seeded with the channel count, so each run and each destination gets the same samples
        // for a given count and depth.
        std::mt19937 random(channels);
        PLANES planes(std::size_t{channels} * PIXELS);
        // An 8-bit value is spread over 16 bits by 257: 18 becomes 4626, or 0x1212, and 255
        // becomes 65535.
        for (auto& value : planes) value = static_cast<std::uint16_t>(bits == 8 ? random() % 256 * 257 : random());
        return planes;
    }

    // The stage's answer to a line, or nothing when it can't be made.
    PLANES convert(const RENDEROBJECT& producer, PAGESETUP pagesetup, const PLANES& from, KXJOB job = {})
    {
        stage = colourspaceInit(producer, job, pagesetup, nullptr);
        if (!stage) return {};
        const auto input = scanlinebufAlloc(producer.output), output = scanlinebufAlloc(stage->output);
        const auto put = [&](std::size_t i) { input->bits == 16 ? reinterpret_cast<std::uint16_t*>(input->pixels)[i] = from[i] : input->pixels[i] = to8bit(from[i]); };
        for (std::size_t i = 0; i < from.size(); ++i) put(i);
        const std::vector<std::uint8_t> before(input->pixels, input->pixels + input->bytes_per_line());
        EXPECT_EQ(static_cast<PURESTAGE&>(*stage).ReadScanline(*input, *output, 0), 0);
        EXPECT_TRUE(std::equal(before.begin(), before.end(), input->pixels)) << "other stages read this line";
        PLANES answer(std::size_t{output->channels} * output->width);
        for (std::size_t i = 0; i < answer.size(); ++i)
            answer[i] = output->bits == 16 ? reinterpret_cast<std::uint16_t*>(output->pixels)[i] : static_cast<std::uint16_t>(output->pixels[i] * 257);
        return answer;
    }

    // What lcms2 makes of the first planes, without any shortcut.
    static PLANES exactly(const std::string& from_profile, const std::string& to_profile, const PLANES& planes, unsigned intent = INTENT_RELATIVE_COLORIMETRIC, unsigned pixels = PIXELS)
    {
        // Lab has no file among the profiles; a null white point gives lcms2's D50 default.
        const auto open = [](const std::string& name) { return name == "Lab" ? cmsCreateLab4Profile(nullptr) : cmsOpenProfileFromFile(("lib/icc/" + name).c_str(), "r"); };
        // Without a second profile the first is used alone and the answer is in its connection
        // space, which for a device link is the output space.
        const cmsHPROFILE from = open(from_profile), to = to_profile.empty() ? nullptr : open(to_profile);
        const unsigned inputs = cmsChannelsOf(cmsGetColorSpace(from)), outputs = cmsChannelsOf(to ? cmsGetColorSpace(to) : cmsGetPCS(from));
        const auto format = [](cmsColorSpaceSignature space) { return COLORSPACE_SH(static_cast<unsigned>(_cmsLCMScolorSpace(space))) | CHANNELS_SH(cmsChannelsOf(space)) | BYTES_SH(2); };
        cmsHPROFILE both[] = {from, to};
        // The flags turn off lcms2's optimisation and its one-pixel cache, so that each pixel goes
        // through the whole pipeline and not through a resampled grid.
        const cmsHTRANSFORM transform = cmsCreateMultiprofileTransform(both, to ? 2 : 1, format(cmsGetColorSpace(from)), format(to ? cmsGetColorSpace(to) : cmsGetPCS(from)),
                                                                       intent, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
        PLANES answer(std::size_t{outputs} * pixels);
        for (unsigned x = 0; x < pixels; ++x) {
            std::uint16_t in[16], out[16];
            // lcms2 gets interleaved samples here, so pixel x is gathered from the planes: with
            // 3000 pixels, channel 2 of pixel 5 is at 2 * 3000 + 5 = 6005. Planes beyond the
            // profile's own channels aren't read, which lets a page with two sets of inks pass its
            // first four.
            for (unsigned i = 0; i < inputs; ++i) in[i] = planes[std::size_t{i} * pixels + x];
            cmsDoTransform(transform, in, out, 1);
            for (unsigned i = 0; i < outputs; ++i) answer[std::size_t{i} * pixels + x] = out[i];
        }
        cmsDeleteTransform(transform);
        cmsCloseProfile(from);
        if (to) cmsCloseProfile(to);
        return answer;
    }
    static void invert(PLANES& planes)
    {
        for (auto& value : planes) value = static_cast<std::uint16_t>(~value);
    }
    static std::string lastError()
    {
        const auto messages = GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_ERROR, 60, 0);
        return messages.empty() ? "" : messages.back().text;
    }

    std::unique_ptr<RENDEROBJECT> stage;
};

}   // namespace

TEST_F(Colours, everyPairOfColourSpacesConvertsLikeLcms)
{
    const std::vector<SERVER_COLOURSPACE> all = {CS_BLACK, CS_RGB, CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME, CS_NCOLOUR, CS_CMYKRGB, CS_GREY, CS_CMYKNCOLOUR};
    // second is the number of planes in a second set of inks, which follow the first four: 4 + 6 =
    // 10 channels, 4 + 7 = 11. Zero means there is only one set.
    const struct { SERVER_COLOURSPACE source; unsigned channels; const char* profile; unsigned second; std::vector<SERVER_COLOURSPACE> destinations; } rows[] = {
        {CS_BLACK, 1, "gray.icc", 0, all},
        {CS_GREY, 1, "gray.icc", 0, all},
        {CS_RGB, 3, "rgb.icc", 0, all},
        {CS_CMYK, 4, "press.icc", 0, all},
        {CS_LAB, 3, "Lab", 0, all},
        {CS_SEPARATIONS, 4, "press.icc", 0, all},
        {CS_RGB_SEPARATIONS, 3, "rgb.icc", 0, all},
        {CS_CMYK_AND_CMYK, 8, "press.icc", 4, {CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME, CS_CMYKRGB, CS_CMYKNCOLOUR}},
        {CS_CMYK_AND_HEXACHROME, 10, "press.icc", 6, {CS_HEXACHROME}},
        {CS_CMYK_AND_CMYKRGB, 11, "press.icc", 7, {CS_CMYKRGB}},
        {CS_CMYK_AND_NCOLOUR, 11, "press.icc", 7, {CS_CMYKNCOLOUR}},
    };
    for (const auto& row : rows)
        for (const SERVER_COLOURSPACE destination : row.destinations)
            for (const unsigned bits : {8u, 16u}) {
                const std::string what = std::string(colourspaceHumanReadableName(row.source)) + " -> " + colourspaceHumanReadableName(destination) + ", " + std::to_string(bits) + " bits";
                const PLANES from = randomPlanes(row.channels, bits);
                PAGESETUP pagesetup = setup(destination);
                if (row.source == CS_BLACK || row.source == CS_GREY) pagesetup.rgb_profile = row.profile;
                const PLANES ours = convert(page(row.source, row.channels, bits), pagesetup, from);
                ASSERT_FALSE(ours.empty()) << what << ": " << lastError();

                PLANES seen = from;
                // CS_BLACK counts ink where the grey profile counts light, so its samples are
                // turned round on the way in, and below on the way out.
                if (row.source == CS_BLACK) invert(seen);
                PLANES wanted = exactly(row.profile, outputProfile(destination), seen);
                if (destination == CS_BLACK) invert(wanted);
                // Lays the second set over the first: what the first leaves uncovered is covered
                // in proportion to the second. With 13107, or 20 percent, in both, 65535 - 52428 *
                // 0.8 gives 23592, or 36 percent.
                for (std::size_t i = 0; i < row.second * PIXELS; ++i) {
                    const double second = from[4 * PIXELS + i] / 65535.0;
                    wanted[i] = static_cast<std::uint16_t>(65535 - (65535 - wanted[i]) * (1 - second));
                }
                if (destination == CS_SIX_COLOUR) {
                    // Must come after the second set has been added, since planes 4 and 5 repeat
                    // planes 0 and 1 in their final state. The resize makes room for the copy.
                    wanted.resize(6 * PIXELS);
                    std::copy_n(wanted.begin(), 2 * PIXELS, wanted.begin() + 4 * PIXELS);
                }
                const DIFFERENCE off = compare(ours, wanted);
                // The mean may be off by 0.6 of 255 levels, and two percent of the samples may
                // miss the limit in compare(): 240 of the 12000 in a four-plane answer.
                EXPECT_LE(off.mean, 0.6) << what;
                EXPECT_GE(off.within2, 98) << what;
            }
}
