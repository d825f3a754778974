// The colours of a page, beside what lcms2 answers for the same profiles.

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/raster/kernels.h"
#include "kxlib/raster/ovimg.h"
#include "shared/render/colour/colourspace.h"
#include "shared/render/steps/render_job.h"
#include "shared/render/stages/stages.h"
#include "tests/support/lcms_oracle.h"
#include "tests/support/render_fixture.h"
#include "shared/render/testing/profiles.h"

#include <random>

namespace {

// Width of the lines that page() describes. Planes lie one after the other, so sample x of plane p
// is at p * PIXELS + x throughout.
constexpr unsigned PIXELS = 3000;
using PLANES = std::vector<std::uint16_t>;  // 16 bits, whatever the line has

// levels of 255; percent of the samples
struct DIFFERENCE {
    // mean is the average distance of two samples; within2 is the share that lies less than 2.5
    // levels apart.
    double mean = 0, within2 = 0;
};
// An 8-bit level is 257 steps of 16 bits, as 255 * 257 = 65535, so codes 514 apart count as 2
// levels. When the sizes differ the expectation fails and the loop covers the part that both have.
// Two empty vectors give a mean of 0, so a caller that needs an answer has to check its size as
// well.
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

// Tests take a set-up from setup(), a one-line page from page() and samples from randomPlanes() or
// solid(), run them through convert(), and hold the result against what exactly() gets from lcms2
// for the same files in lib/icc. Where the way has steps beside the profiles, the expected planes
// are worked out by hand with invert(), overprint() or besidePaper().
class Colours : public Installation {
protected:
    void SetUp() override
    {
        // Set before the base class sets up, so that the value is there while it runs.
        drivers = "ink_drivers";
        Installation::SetUp();
        std::filesystem::create_directories("lib/icc");
        for (const char* name : {"rgb", "cmyk", "gray"})
            std::filesystem::copy_file("/usr/share/color/icc/ghostscript/default_" + std::string(name) + ".icc",
                                       "lib/icc/" + std::string(name) + ".icc");
        std::filesystem::copy_file("/usr/share/color/icc/ghostscript/a98.icc", "lib/icc/printer_rgb.icc");
        std::filesystem::copy_file("/usr/share/color/icc/ghostscript/sgray.icc", "lib/icc/printer_gray.icc");
        // The number at the end is that of the channels. The profiles of 5, 6 and 7 channels serve
        // the multicolour destinations, and link.icc goes from CMYK straight to CMYK.
        TESTPROFILE::save("lib/icc/press.icc", cmsSigCmykData, 4);
        TESTPROFILE::save("lib/icc/5.icc", cmsSig5colorData, 5);
        TESTPROFILE::save("lib/icc/6.icc", cmsSig6colorData, 6);
        TESTPROFILE::save("lib/icc/7.icc", cmsSig7colorData, 7);
        TESTPROFILE::save("lib/icc/link.icc", cmsSigCmykData, 4, cmsSigCmykData);
    }

    // A set-up whose media and job ticket have had their say.
    PAGESETUP setup(SERVER_COLOURSPACE destination, const std::string& driver = "inks")
    {
        // Works on a copy of the fixture's set-up, so a test may change the result freely. Intent
        // 1 has the number of INTENT_RELATIVE_COLORIMETRIC, which is also what exactly() takes by
        // default; tests that set 3 compare with the absolute one. Setting options2 to 0
        // afterwards switches colour management off.
        PAGESETUP copy = pagesetup(driver);
        copy.colourspace = destination;
        copy.rgb_profile = "rgb.icc";
        copy.press_profile = "press.icc";
        copy.output_profile = outputProfile(destination);
        copy.intent = copy.intent_rgb = 1;
        copy.options2 = OPTION2_COLOUR_MANAGEMENT;
        copy.options3 = OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED;
        return copy;
    }
    // The profile must have as many channels as the destination has inks. CS_SIX_COLOUR falls to
    // the default: its profile has four channels, and the driver's converter makes six planes of
    // them.
    static std::string outputProfile(SERVER_COLOURSPACE destination)
    {
        switch (destination) {
        case CS_BLACK:
        case CS_GREY: return "printer_gray.icc";
        case CS_RGB: return "printer_rgb.icc";
        case CS_HEXACHROME: return "6.icc";
        case CS_NCOLOUR: return "5.icc";
        case CS_CMYKRGB:
        case CS_CMYKNCOLOUR: return "7.icc";
        default: return "cmyk.icc";
        }
    }

    static RENDEROBJECT page(SERVER_COLOURSPACE colourspace, unsigned channels, unsigned bits)
    {
        // A page one line high at 100 pixels an inch. Its colour list gets one entry per channel:
        // RGB bands for CS_RGB_SEPARATIONS, CMYK bands for the other spaces, and "Spot" where a
        // channel has no colour of that kind. Tests with device spots or spot plates change the
        // list afterwards, because its length has to fit the channels.
        RENDEROBJECT producer;
        producer.colourspace = producer.output.colourspace = colourspace;
        producer.channels = producer.colour_channels = producer.output.channels = channels;
        producer.output.bits = bits;
        producer.output.width = producer.width = PIXELS;
        producer.height = 1;
        producer.x_resolution = producer.y_resolution = 100;
        const bool light = colourspace == CS_RGB_SEPARATIONS;
        for (unsigned i = 0; i < channels; ++i)
            producer.colours.push_back(
                KXBandTypeToColour(bandTypeFromColourspaceAndChannel(light ? CS_RGB : CS_CMYK, i))
                    .value_or(CMYKCOLOUR{.name = "Spot"}));
        return producer;
    }
    static PLANES randomPlanes(unsigned channels, unsigned bits)
    {
        // The seed is the number of channels, so two calls with the same arguments give the same
        // planes, and tests rely on that when they convert a page twice. With 8 bits the values
        // are multiples of 257, so that going down to 8 bits and back loses nothing.
        std::mt19937 random(channels);
        PLANES planes(std::size_t{channels} * PIXELS);
        for (auto& value : planes) value = static_cast<std::uint16_t>(bits == 8 ? random() % 256 * 257 : random());
        return planes;
    }

    // The stage's answer to a line, or nothing when it can't be made.
    PLANES convert(const RENDEROBJECT& producer, PAGESETUP pagesetup, const PLANES& from, KXJOB job = {})
    {
        // The set-up came by value, so what the stage changes in it, such as turning colour
        // management on for an embedded profile, doesn't reach the caller's next conversion. A
        // refused page gives an empty answer, and lastError() then holds the reason.
        stage = colourspaceInit(producer, job, pagesetup, nullptr);
        if (!stage) return {};
        const auto input = scanlinebufAlloc(producer.output), output = scanlinebufAlloc(stage->output);
        const auto put = [&](std::size_t i) {
            input->bits == 16 ? reinterpret_cast<std::uint16_t*>(input->pixels)[i] = from[i]
                              : input->pixels[i] = to8bit(from[i]);
        };
        // `from` may be shorter than the line, or empty where a refusal is expected; the samples
        // behind it keep what scanlinebufAlloc left there.
        for (std::size_t i = 0; i < from.size(); ++i) put(i);
        // Kept to prove that the stage writes nothing into its input.
        const std::vector<std::uint8_t> before(input->pixels, input->pixels + input->bytes_per_line());
        EXPECT_EQ(static_cast<PURESTAGE&>(*stage).ReadScanline(*input, *output, 0), 0);
        EXPECT_TRUE(std::equal(before.begin(), before.end(), input->pixels)) << "other stages read this line";
        // Sized by the stage's own output, which may have more planes than the page, or be wider
        // when a chart stands below it.
        PLANES answer(std::size_t{output->channels} * output->width);
        for (std::size_t i = 0; i < answer.size(); ++i)
            answer[i] = output->bits == 16 ? reinterpret_cast<std::uint16_t*>(output->pixels)[i]
                                           : static_cast<std::uint16_t>(output->pixels[i] * 257);
        return answer;
    }

    // What lcms2 makes of the first planes, without any shortcut.
    static PLANES exactly(const std::string& from_profile, const std::string& to_profile, const PLANES& planes,
                          unsigned intent = INTENT_RELATIVE_COLORIMETRIC, unsigned pixels = PIXELS)
    {
        // "Lab" has no file; lcms2 makes that profile itself. An empty to_profile leaves the first
        // profile alone in the chain, as a device link needs, and the output format then comes
        // from its connection space.
        const auto open = [](const std::string& name) {
            return name == "Lab" ? cmsCreateLab4Profile(nullptr)
                                 : cmsOpenProfileFromFile(("lib/icc/" + name).c_str(), "r");
        };
        const cmsHPROFILE from = open(from_profile), to = to_profile.empty() ? nullptr : open(to_profile);
        // 16 bits a sample, with the channel count taken from the colour space. For L*a*b* this is
        // the encoding in which 65535 is a lightness of 100, and a and b are stored as (value +
        // 128) * 257.
        const auto format = [](cmsColorSpaceSignature space) {
            return COLORSPACE_SH(static_cast<unsigned>(_cmsLCMScolorSpace(space))) | CHANNELS_SH(cmsChannelsOf(space)) |
                   BYTES_SH(2);
        };
        cmsHPROFILE both[] = {from, to};
        // NOOPTIMIZE keeps lcms2 from folding the profiles into a table of its own, and NOCACHE
        // from reusing the last pixel. The reference thus has no interpolation error beyond that
        // of the profiles.
        const cmsHTRANSFORM transform = cmsCreateMultiprofileTransform(
            both, to ? 2 : 1, format(cmsGetColorSpace(from)), format(to ? cmsGetColorSpace(to) : cmsGetPCS(from)),
            intent, cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
        PLANES answer = convertPlanes(transform, planes, pixels);
        cmsDeleteTransform(transform);
        cmsCloseProfile(from);
        if (to) cmsCloseProfile(to);
        return answer;
    }
    static KXKEYTO<TYPE_SEPARATIONTABLE> halving(BANDTYPE ink)
    {
        // Integer halves: 80 becomes 40, 255 becomes 127 and 1 becomes 0. The curve acts on the
        // channel of the given ink alone, and the key of the stored table is ready for a set-up.
        KXDOTGAINCURVE half{.name = "half", .band_type = ink};
        for (unsigned v = 0; v < 256; ++v) half.table.push_back(static_cast<std::uint8_t>(v / 2));
        return KXPutNewDBFile<TYPE_SEPARATIONTABLE>("half", {{half}})->key;
    }
    static void invert(PLANES& planes)
    {
        // The complement of 16 bits is 65535 - value, which turns light into ink and back.
        for (auto& value : planes) value = static_cast<std::uint16_t>(~value);
    }
    static PLANES solid(const std::vector<unsigned>& colour)  // of 8 bits
    {
        // One plane of equal samples for each number: {10, 20} gives PIXELS times 2570, then
        // PIXELS times 5140.
        PLANES planes;
        for (const unsigned value : colour)
            planes.insert(planes.end(), PIXELS, static_cast<std::uint16_t>(value * 257));
        return planes;
    }
    // As seen beside a paper of that L*a*b*.
    static PLANES besidePaper(PLANES lab, const std::array<double, 3>& paper)
    {
        // The paper's L*a*b* becomes an XYZ white. Colours are taken to XYZ against the D50 white
        // that lcms2 uses for a null pointer, then back to L*a*b* against the paper.
        const cmsCIELab paper_lab{paper[0], paper[1], paper[2]};
        cmsCIEXYZ white;
        cmsLab2XYZ(nullptr, &white, &paper_lab);
        for (unsigned x = 0; x < PIXELS; ++x) {
            std::uint16_t codes[] = {lab[x], lab[PIXELS + x], lab[2 * PIXELS + x]};
            cmsCIELab colour;
            cmsCIEXYZ xyz;
            cmsLabEncoded2Float(&colour, codes);
            cmsLab2XYZ(nullptr, &xyz, &colour);
            // The paper's own colour becomes L* 100, a* 0, b* 0 here. A lighter one would exceed
            // 100 and is clipped by the encoding below.
            cmsXYZ2Lab(&white, &colour, &xyz);
            cmsFloat2LabEncoded(codes, &colour);
            for (unsigned i = 0; i < 3; ++i) lab[i * PIXELS + x] = codes[i];
        }
        return lab;
    }
    // Inks add up to at most their solid; light is taken away.
    static void overprint(PLANES& planes, const PLANES& solid, const std::uint16_t* coverage, bool light)
    {
        // The one plane of coverage serves all planes, hence i % PIXELS. For ink of 0.5 under a
        // spot whose solid is 0.8, at half coverage: 1 - 0.5 * (1 - 0.4) = 0.7. For light of 0.8
        // under a solid of 0.5 at full coverage: 0.8 * 0.5 = 0.4. Coverage 0 leaves both as they
        // are.
        for (std::size_t i = 0; i < planes.size(); ++i) {
            const double under = planes[i] / 65535.0, over = solid[i] / 65535.0, part = coverage[i % PIXELS] / 65535.0;
            planes[i] = static_cast<std::uint16_t>(
                65535 * (light ? under * (1 - part * (1 - over)) : 1 - (1 - under) * (1 - part * over)));
        }
    }

    // One kind of page with the destinations that must accept it; the remaining ones must refuse
    // it. `channels` includes the second set: 10 for CMYK and Hexachrome are 4 and 6.
    struct SOURCE {
        SERVER_COLOURSPACE colourspace;
        unsigned channels;
        const char* profile;  // null: the colours stay as they are
        unsigned second_set;  // the last channels
        std::vector<SERVER_COLOURSPACE> destinations;
    };
    // DEEP has 16 bits, the others 8. WHITE_POINT prints with the absolute intent for a given
    // paper, and SPOTS adds two plates of L*a*b* colours behind the page's own.
    enum VARIANT { PLAIN, DEEP, WHITE_POINT, SPOTS };
    void expectLikeLcms(const SOURCE& source, SERVER_COLOURSPACE destination, VARIANT variant)
    {
        constexpr std::array<double, 3> paper{94, 1, -4};
        // L*a*b* codes; they overlap everywhere
        const std::vector<unsigned> spots[] = {{153, 150, 170}, {102, 120, 90}};
        // The expected planes follow the order of the real way: black turned to light, the
        // profiles, the spots painted over, light turned back to black, then the second set, and
        // last the driver's six colours. Moving a step changes the numbers, as the spots and the
        // second set mix with what is there already.
        const unsigned bits = variant == DEEP ? 16 : 8, channels = source.channels + (variant == SPOTS ? 2 : 0);
        const bool light_source = source.colourspace == CS_RGB_SEPARATIONS;
        const PLANES from = randomPlanes(channels, bits);
        RENDEROBJECT producer = page(source.colourspace, channels, bits);
        // The codes above are those of 8-bit L*a*b*. The first spot, 153, 150, 170, becomes L* 60,
        // a* 22, b* 42, and solid() gives lcms2 the very same colour from the codes.
        for (unsigned i = source.channels; i < channels; ++i) {
            const std::vector<unsigned>& lab = spots[i - source.channels];
            producer.colours[i] = {.name = "Spot",
                                   .channel = SEP_EXTRA,
                                   .flags = COLOUR_LAB,
                                   .L = lab[0] / 2.55,
                                   .a = lab[1] - 128.0,
                                   .b = lab[2] - 128.0};
        }
        PAGESETUP pagesetup = setup(destination);
        // Pages of one channel need the grey profile in place of the RGB one from setup(). With
        // the RGB one they would be converted as three equal channels.
        if (source.channels == 1) pagesetup.rgb_profile = source.profile;
        // Seven ready inks need seven planes to land on. For CS_NCOLOUR setup() chose a profile of
        // five.
        if (source.second_set == 7) pagesetup.output_profile = "7.icc";
        if (variant == WHITE_POINT) {
            // 3 is the number of lcms2's absolute colorimetric intent. A fresh number in the name
            // below tells the tweak sets of the many pairs apart.
            pagesetup.intent = pagesetup.intent_rgb = 3;
            const ICCTWEAKSET tweaks{.source_profile = source.profile,
                                     .destination_profile = pagesetup.output_profile,
                                     .white_point = paper};
            pagesetup.icc_tweak_key =
                KXPutNewDBFile<TYPE_ICCTWEAKSET>("paper " + std::to_string(AllocateJobNo()), tweaks)->key;
        }
        const PLANES ours = convert(producer, pagesetup, from);
        ASSERT_FALSE(ours.empty()) << lastError();

        PLANES wanted = from;
        // CS_BLACK holds ink, while the grey profile describes light.
        if (source.colourspace == CS_BLACK) invert(wanted);
        const std::string& output = pagesetup.output_profile;
        // L*a*b* has no profile that a tweak set could be made for
        if (variant == WHITE_POINT && source.colourspace != CS_LAB)
            wanted = exactly("Lab", output,
                             besidePaper(exactly(source.profile, "Lab", wanted, INTENT_ABSOLUTE_COLORIMETRIC), paper));
        else if (source.profile)
            wanted = exactly(source.profile, output, wanted,
                             variant == WHITE_POINT ? INTENT_ABSOLUTE_COLORIMETRIC : INTENT_RELATIVE_COLORIMETRIC);
        for (unsigned i = source.channels; i < channels; ++i) {
            // The spot plates stand behind the source's channels in the same line. Those of an RGB
            // page hold light, where 65535 means no spot, so they are inverted to get the
            // coverage.
            PLANES coverage(&from[i * PIXELS], &from[i * PIXELS] + PIXELS);
            if (light_source) invert(coverage);
            // CS_BLACK counts as light at this point, because the wanted plane is still what the
            // grey profile answered; it turns into ink after the last spot.
            const bool light = isAdditiveColourspace(destination) || destination == CS_BLACK;
            overprint(wanted, exactly("Lab", output, solid(spots[i - source.channels])), coverage.data(), light);
        }
        if (destination == CS_BLACK) invert(wanted);
        // The ready inks begin behind the four planes of CMYK and are laid over the converted
        // ones: 0.2 from the profiles with 0.5 of the second set gives 1 - 0.8 * 0.5 = 0.6.
        for (std::size_t i = 0; i < source.second_set * PIXELS; ++i)
            wanted[i] = static_cast<std::uint16_t>(65535 - (65535 - wanted[i]) * (1 - from[4 * PIXELS + i] / 65535.0));
        // In six colours the last two planes repeat the first two. The vector grows first, since
        // the copy writes behind the four planes of the profile.
        if (destination == CS_SIX_COLOUR) {
            wanted.resize(6 * PIXELS);
            std::copy_n(wanted.begin(), 2 * PIXELS, wanted.begin() + 4 * PIXELS);
        }
        // Tables may differ slightly from lcms2: a mean of 0.6 of a level is allowed, with 98
        // percent of the samples less than 2.5 levels away.
        const DIFFERENCE off = compare(ours, wanted);
        EXPECT_LE(off.mean, 0.6);
        EXPECT_GE(off.within2, 98);
    }

    // The stage of the last convert(), kept so that a test can look at its size, flags and formats
    // or read further lines. The next convert() replaces it.
    std::unique_ptr<RENDEROBJECT> stage;
};

}  // namespace

// With 8 and 16 bits, for a paper with a white point of its own, and with spot colours printed over each other. All
// other pairs are refused.
TEST_F(Colours, everyPairOfColourSpacesConvertsLikeLcms)
{
    // The destinations that the sources are tried with. A pair that is not in a source's list
    // below has to be refused.
    const std::vector<SERVER_COLOURSPACE> all = {CS_BLACK,   CS_RGB,     CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME,
                                                 CS_NCOLOUR, CS_CMYKRGB, CS_GREY, CS_CMYKNCOLOUR};
    const SOURCE sources[] = {
        {CS_BLACK, 1, "gray.icc", 0, all},
        {CS_GREY, 1, "gray.icc", 0, all},
        {CS_RGB, 3, "rgb.icc", 0, all},
        {CS_CMYK, 4, "press.icc", 0, all},
        {CS_LAB, 3, "Lab", 0, all},
        {CS_SEPARATIONS, 4, "press.icc", 0, all},
        {CS_RGB_SEPARATIONS, 3, "rgb.icc", 0, all},
        {CS_HEXACHROME, 6, nullptr, 0, {CS_HEXACHROME}},
        {CS_CMYKRGB, 7, nullptr, 0, {CS_CMYKRGB}},
        {CS_CMYK_AND_CMYK, 8, "press.icc", 4, {CS_CMYK, CS_SIX_COLOUR, CS_HEXACHROME, CS_CMYKRGB, CS_CMYKNCOLOUR}},
        {CS_CMYK_AND_HEXACHROME, 10, "press.icc", 6, {CS_HEXACHROME}},
        {CS_CMYK_AND_CMYKRGB, 11, "press.icc", 7, {CS_CMYKRGB}},
        {CS_CMYK_AND_NCOLOUR, 11, "press.icc", 7, {CS_CMYKNCOLOUR, CS_NCOLOUR}},
    };
    for (const SOURCE& source : sources)
        for (const SERVER_COLOURSPACE destination : all) {
            SCOPED_TRACE(std::string(colourspaceHumanReadableName(source.colourspace)) + " -> " +
                         colourspaceHumanReadableName(destination));
            if (std::ranges::find(source.destinations, destination) == source.destinations.end()) {
                // The empty input does no harm to this check: a stage that is made would give a
                // full answer, so an empty one shows that the pair was turned down.
                EXPECT_TRUE(convert(page(source.colourspace, source.channels, 8), setup(destination), {}).empty());
                continue;
            }
            const bool plates = source.colourspace == CS_SEPARATIONS || source.colourspace == CS_RGB_SEPARATIONS;
            for (const auto& [variant, name] :
                 {std::pair(PLAIN, "8 bits"), {DEEP, "16 bits"}, {WHITE_POINT, "white point"}, {SPOTS, "spots"}}) {
                SCOPED_TRACE(name);
                // A white point needs a profile to act on, which leaves out the two multicolour
                // sources that pass as they are. Spots are tried just with the two kinds of page
                // made of plates.
                if (variant == WHITE_POINT ? source.profile != nullptr : variant != SPOTS || plates)
                    expectLikeLcms(source, destination, variant);
            }
        }
}

// Without profiles the colours are copied, padded with empty inks or turned between light and ink
// by simple arithmetic.
TEST_F(Colours, withoutColourManagementLikeSpacesStayAsTheyAre)
{
    // Red as grey is 76, which is 0.299 of 255, and as black ink 255 - 76 = 179. A grey of 70 is
    // 185 as black, and black ink of 70 is a light of 185 in each of R, G and B. Inks that CMYK
    // lacks stay 0.
    const struct {
        SERVER_COLOURSPACE source, destination;
        std::vector<unsigned> from, to;
    } cases[] = {
        {CS_CMYK, CS_CMYK, {10, 20, 30, 40}, {10, 20, 30, 40}},
        {CS_CMYK, CS_HEXACHROME, {10, 20, 30, 40}, {10, 20, 30, 40, 0, 0}},
        {CS_CMYK, CS_CMYKRGB, {10, 20, 30, 40}, {10, 20, 30, 40, 0, 0, 0}},
        {CS_HEXACHROME, CS_HEXACHROME, {1, 2, 3, 4, 5, 6}, {1, 2, 3, 4, 5, 6}},
        {CS_RGB, CS_RGB, {10, 20, 30}, {10, 20, 30}},
        {CS_RGB, CS_GREY, {255, 0, 0}, {76}},
        {CS_RGB, CS_BLACK, {255, 0, 0}, {179}},
        {CS_GREY, CS_RGB, {70}, {70, 70, 70}},
        {CS_BLACK, CS_RGB, {70}, {185, 185, 185}},
        {CS_GREY, CS_BLACK, {70}, {185}},
        {CS_BLACK, CS_BLACK, {70}, {70}},
    };
    for (const auto& c : cases)
        for (const unsigned bits : {8u, 16u}) {
            PAGESETUP pagesetup = setup(c.destination);
            pagesetup.options2 = 0;
            const PLANES from = solid(c.from), to = solid(c.to);
            const PLANES ours = convert(page(c.source, static_cast<unsigned>(c.from.size()), bits), pagesetup, from);
            // 8 bits must match exactly. With 16 bits the finer result may lie between two of
            // these whole levels, such as 76.245 for red beside the 76 in the list.
            EXPECT_LE(compare(ours, to).mean, bits == 8 ? 0 : 0.8)
                << colourspaceHumanReadableName(c.source) << " -> " << colourspaceHumanReadableName(c.destination)
                << ", " << bits;
        }
}

// What a set-up or a document may add to the way.
TEST_F(Colours, profilesLinksAndTweaksAreFollowed)
{
    // Stores a new set with each call and points the set-up at it, so one set-up can be tried with
    // several tweaks.
    const auto put = [&](PAGESETUP& pagesetup, ICCTWEAKSET set) {
        pagesetup.icc_tweak_key = KXPutNewDBFile<TYPE_ICCTWEAKSET>("tweaks", set)->key;
    };
    const PLANES cmyk = randomPlanes(4, 8), rgb = randomPlanes(3, 8), six = randomPlanes(6, 8),
                 grey = randomPlanes(1, 8);

    // A device link stands for both profiles, so the reference is the link alone. The same set-up
    // must fall back on its two profiles for an RGB page, as the link takes CMYK.
    PAGESETUP linked = setup(CS_CMYK);
    linked.devicelink_profile = "link.icc";
    EXPECT_LE(compare(convert(page(CS_CMYK, 4, 8), linked, cmyk), exactly("link.icc", "", cmyk)).mean, 0.6)
        << "device link";
    EXPECT_LE(compare(convert(page(CS_RGB, 3, 8), linked, rgb), exactly("rgb.icc", "cmyk.icc", rgb)).mean, 0.6)
        << "the link doesn't fit the page";

    // Plates are read with the press profile, which has six channels here to go with the six
    // plates.
    PAGESETUP many = setup(CS_CMYK);
    many.press_profile = "6.icc";
    EXPECT_LE(compare(convert(page(CS_SEPARATIONS, 6, 8), many, six), exactly("6.icc", "cmyk.icc", six)).mean, 0.6)
        << "plates of a multicolour profile";

    // The fifth channel is a device spot, so it leaves the colour list and goes to device_spots.
    // Sorted for a press of six inks the page has 6 + 1 channels; the reference takes the first
    // six through the profile, and the answer must have four planes.
    RENDEROBJECT with_white = page(CS_CMYK, 5, 8);
    with_white.colours.pop_back();
    with_white.device_spots = {{.name = "White", .band_type = BAND_WHITE}};
    const std::vector<KXCOMBOCOLOUR> press = {{.name = "Cyan"},  {.name = "Magenta"}, {.name = "Yellow"},
                                              {.name = "Black"}, {.name = "Red"},     {.name = "Blue"}};
    many.press_inks_key = KXPutNewDBFile<TYPE_KXCOMBOCOLOUR>("press", press)->key;
    KXJOB job;
    const auto sorted = NColourShufflePlatesInit(with_white, job, many, nullptr);
    ASSERT_TRUE(sorted) << lastError();
    EXPECT_EQ(sorted->channels, 7u);
    EXPECT_LE(compare(convert(*sorted, many, six), exactly("6.icc", "cmyk.icc", six)).mean, 0.6)
        << "a CMYK page for that press";

    // The RGB profile gets the grey plane three times, as R, G and B.
    PLANES as_rgb = grey;
    for (int i = 0; i < 2; ++i) as_rgb.insert(as_rgb.end(), grey.begin(), grey.end());
    EXPECT_LE(compare(convert(page(CS_GREY, 1, 8), setup(CS_CMYK), grey), exactly("rgb.icc", "cmyk.icc", as_rgb)).mean,
              0.6)
        << "grey page, RGB profile";

    std::ifstream file("lib/icc/press.icc", std::ios::binary);
    const KXSHAREDBYTES document(std::vector<unsigned char>{std::istreambuf_iterator<char>(file), {}});
    RENDEROBJECT with_profile = page(CS_CMYK, 4, 8);
    // Colour management is off, so the page comes out unchanged until it brings a profile of its
    // own. That one then takes the place of the set-up's press profile and is converted to the
    // set-up's output profile.
    PAGESETUP honours = setup(CS_CMYK);
    honours.press_profile = "cmyk.icc";
    honours.options2 = 0;
    EXPECT_EQ(convert(with_profile, honours, cmyk), cmyk) << "no profile";
    with_profile.icc_profile = document;
    EXPECT_LE(compare(convert(with_profile, honours, cmyk), exactly("press.icc", "cmyk.icc", cmyk)).mean, 0.6)
        << "embedded profile";
    EXPECT_TRUE(stage->flags & RENDER_PROFILE_USED);
    // The embedded profile has four channels and the page ten, so it can describe only the CMYK
    // set. Just those four planes are filled, and the reference takes the second set as empty.
    RENDEROBJECT two_sets = page(CS_CMYK_AND_HEXACHROME, 10, 8);
    two_sets.icc_profile = document;
    honours.colourspace = CS_HEXACHROME;
    honours.output_profile = "6.icc";
    EXPECT_LE(compare(convert(two_sets, honours, cmyk), exactly("press.icc", "6.icc", cmyk)).mean, 0.6)
        << "it describes the first of two sets";

    // A lighter page: between the profiles each colour gains 10 of lightness.
    PAGESETUP tweaked = setup(CS_CMYK);
    put(tweaked, {.source_profile = "rgb.icc",
                  .destination_profile = "cmyk.icc",
                  .tweaks = {ICCTWEAK{}, ICCTWEAK{.lightness = 10}, ICCTWEAK{}}});
    PLANES lab = exactly("rgb.icc", "Lab", rgb);
    // 10 of 100 in L* is 6553.5 of 65535. The first plane is L*, and its sum stops at white
    // instead of wrapping round.
    for (unsigned x = 0; x < PIXELS; ++x) lab[x] = static_cast<std::uint16_t>(std::min(65535, lab[x] + 6554));
    EXPECT_LE(compare(convert(page(CS_RGB, 3, 8), tweaked, rgb), exactly("Lab", "cmyk.icc", lab)).mean, 0.8) << "tweak";

    // The paper of an absolute proof prints nothing on a paper that is measured the same.
    PAGESETUP absolute = setup(CS_CMYK);
    // The page is RGB, so its intent is the one to change. Full light in three planes is the white
    // of the page.
    absolute.intent_rgb = 3;
    const PLANES white(3 * PIXELS, 65535);
    put(absolute,
        {.source_profile = "rgb.icc", .destination_profile = "cmyk.icc", .tweaks = {}, .white_point = {100, 0, 0}});
    EXPECT_LE(compare(convert(page(CS_RGB, 3, 8), absolute, white), PLANES(4 * PIXELS)).mean, 0.5) << "white point";
    // The white of the page is lighter than a paper of L* 90, and as ink can't lighten the paper,
    // the best answer is again no ink.
    put(absolute,
        {.source_profile = "rgb.icc", .destination_profile = "cmyk.icc", .tweaks = {}, .white_point = {90, 0, 0}});
    EXPECT_LE(compare(convert(page(CS_RGB, 3, 8), absolute, white), PLANES(4 * PIXELS)).mean, 0.5)
        << "a darker paper can't get lighter";
}

// The plate is given as an ink of the printer, so it changes the cyan plane and must leave
// magenta, yellow and black to the profiles.
TEST_F(Colours, spotsArePaintedOverTheConvertedPage)
{
    // Four process plates and a spot that is plain cyan on the printer: 1 - (1 - c)(1 - t) of cyan, all else as without
    // it.
    RENDEROBJECT plates = page(CS_SEPARATIONS, 5, 8);
    plates.colours[4] = {.name = "Sky", .channel = SEP_EXTRA, .band_type = BAND_CYAN};
    const PLANES from = randomPlanes(5, 8);
    PLANES wanted = exactly("press.icc", "cmyk.icc", from);
    // Converted cyan of 0.2 under a tint of 0.5 gives 1 - 0.8 * 0.5 = 0.6. With a tint of 0 the
    // converted value stays.
    for (unsigned x = 0; x < PIXELS; ++x)
        wanted[x] = static_cast<std::uint16_t>(65535 - (65535 - wanted[x]) * (1 - from[4 * PIXELS + x] / 65535.0));
    EXPECT_LE(compare(convert(plates, setup(CS_CMYK), from), wanted).mean, 0.6);

    // Four colours for five plates: the stage must refuse a page whose list and channels disagree,
    // instead of guessing which plate is which.
    plates.colours.pop_back();
    EXPECT_TRUE(convert(plates, setup(CS_CMYK), from).empty());
    EXPECT_EQ(lastError(), "Number of input seps is different to the colour list");
}

// White of the document goes to the printer's white ink as it is, whatever becomes of the colours.
TEST_F(Colours, deviceSpotsReachTheirOwnInk)
{
    // The fifth channel is listed as a device spot and not as a colour, so no profile may touch
    // it.
    RENDEROBJECT producer = page(CS_CMYK, 5, 8);
    producer.colours.pop_back();
    producer.device_spots = {{.name = "White", .band_type = BAND_WHITE}};
    const PLANES from = randomPlanes(5, 8);
    for (const SERVER_COLOURSPACE destination : {CS_CMYK, CS_BLACK}) {
        const PLANES ours = convert(producer, setup(destination, "splits"), from);
        // With this driver CMYK ends in 7 planes and black in 4, and the white ink is the last
        // plane both times. The comparison is exact, so neither a curve nor a table may have
        // changed the values on the way.
        ASSERT_EQ(ours.size(), (destination == CS_CMYK ? 7 : 4) * PIXELS) << lastError();
        EXPECT_TRUE(std::equal(from.end() - PIXELS, from.end(), ours.end() - PIXELS)) << destination;
    }
}

// A paper profile may put white or clear between the coloured inks. The channels of the output
// profile then have to skip these bands, and the bands stay empty.
TEST_F(Colours, whiteAndClearInksAreNoChannelsOfAProfile)
{
    // The first conversion, without a paper profile of its own, gives the five coloured planes.
    // The expected answer gets an empty plane behind cyan and another at the end, where the
    // profile below has its clear and white bands. The difference must be 0, as the coloured
    // planes are the same.
    PAGESETUP pagesetup = setup(CS_NCOLOUR);
    const PLANES from = randomPlanes(4, 8);
    PLANES wanted = convert(page(CS_CMYK, 4, 8), pagesetup, from);
    ASSERT_EQ(wanted.size(), 5 * PIXELS);
    wanted.insert(wanted.begin() + PIXELS, PIXELS, 0);
    wanted.insert(wanted.end(), PIXELS, 0);
    PAPERPROFILE own;
    for (const BANDTYPE ink : {BAND_CYAN, BAND_CLEAR, BAND_MAGENTA, BAND_YELLOW, BAND_BLACK, BAND_ORANGE, BAND_WHITE})
        own.bands.push_back({.bits = 8, .levels = 256, .band_type = ink});
    pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("own", own)->key;
    EXPECT_EQ(compare(convert(page(CS_CMYK, 4, 8), pagesetup, from), wanted).mean, 0) << lastError();
}

// One table in place of profiles, curves, separation and ink limit says what they say one after the other.
TEST_F(Colours, oneTableStandsForTheWholeWay)
{
    KXDOTGAINCURVE lighter{.name = "lighter", .band_type = BAND_MAGENTA};
    // Squared and scaled: 128 becomes 64, and 0 and 255 stay. A curve that bends shows whether the
    // table follows it between its points.
    for (unsigned v = 0; v < 256; ++v) lighter.table.push_back(static_cast<std::uint8_t>(v * v / 255));
    const KXKEYTO<TYPE_SEPARATIONTABLE> table = KXPutNewDBFile<TYPE_SEPARATIONTABLE>("lighter", {{lighter}})->key;
    // With colour management the table may run from the source to the inks; without it there is no
    // transform, and a table can stand for the device chain alone.
    for (const bool managed : {true, false}) {
        PAGESETUP pagesetup = setup(CS_CMYK, "splits");
        if (!managed) pagesetup.options2 = 0;
        pagesetup.first_separation_table_key = table;
        const PLANES from = randomPlanes(4, 8), ours = convert(page(CS_CMYK, 4, 8), pagesetup, from);

        RENDEROBJECT producer = page(CS_CMYK, 4, 8), target;
        CopyRenderPipelineParameters(target, producer);
        // Making the object doesn't put tables into it, as the next check shows: the separation
        // and the ink limit would be gone if one had replaced them. Its convert therefore takes
        // the steps one by one and serves as the reference.
        const auto steps = CreateColourSpaceObject(target, producer, {}, pagesetup);
        ASSERT_TRUE(steps && steps->ink_limiter && steps->driver_seps);
        // The output format comes from the stage that convert() has just made, so the lines of
        // both ways have the same layout.
        const auto input = scanlinebufAlloc(producer.output), output = scanlinebufAlloc(stage->output);
        for (std::size_t i = 0; i < from.size(); ++i) input->pixels[i] = to8bit(from[i]);
        ASSERT_EQ(steps->convert(*steps, *input, *output, 0), 0);
        PLANES wanted;
        for (std::size_t i = 0; i < ours.size(); ++i)
            wanted.push_back(static_cast<std::uint16_t>(output->pixels[i] * 257));
        const DIFFERENCE off = compare(ours, wanted);
        // The bounds are wider than beside lcms2, because the table rounds off the bend of the
        // curve and the corners of separation and ink limit.
        EXPECT_LE(off.mean, 0.8) << managed;
        EXPECT_GE(off.within2, 95) << managed;
    }
    // Tables are kept for the next page, but not when what they were made of has changed.
    lighter.table.assign(256, 0);
    // Same key, new content: magenta is now wiped out. The cache key carries the version of the
    // stored item and the digest carries the curves themselves, so an edited table must not meet
    // the old result. A single magenta sample other than 0 would betray it.
    ASSERT_EQ(KXPutDBFileUsingKey<TYPE_SEPARATIONTABLE>(table, {{lighter}}), 0);
    PAGESETUP pagesetup = setup(CS_CMYK, "splits");
    pagesetup.first_separation_table_key = table;
    const PLANES edited = convert(page(CS_CMYK, 4, 8), pagesetup, randomPlanes(4, 8));
    EXPECT_TRUE(std::all_of(edited.begin() + PIXELS, edited.begin() + 2 * PIXELS,
                            [](unsigned magenta) { return magenta == 0; }));
}

// Charts for calibration bypass separation and ink limit. They find the same items as the pages before them, but not
// their table.
TEST_F(Colours, aChartDoesNotGetTheTableOfPages)
{
    PAGESETUP pagesetup = setup(CS_CMYK, "splits");
    pagesetup.first_separation_table_key = halving(BAND_YELLOW);
    const PLANES from = randomPlanes(3, 8);
    // The first conversion puts a table for ordinary pages in the cache, with the same items in
    // its key as the chart has. The digest of contentOf notes which steps a page takes, and that
    // is what keeps the two apart.
    ASSERT_FALSE(convert(page(CS_RGB, 3, 8), pagesetup, from).empty());
    PLANES wanted = exactly("rgb.icc", "cmyk.icc", from);
    // The tone curve still holds for a chart, so yellow is halved. The planes that the separation
    // would have filled stay empty: resize appends zeros up to the printer's seven.
    for (unsigned x = 0; x < PIXELS; ++x) wanted[2 * PIXELS + x] /= 2;
    wanted.resize(7 * PIXELS);
    EXPECT_LE(compare(convert(page(CS_RGB, 3, 8), pagesetup, from, {.flags = JOB_NO_SEPARATIONS}), wanted).mean, 0.6);
}

// This printer has black first and a table that halves yellow.
TEST_F(Colours, planesFollowThePrinter)
{
    const struct {
        const char* what;
        SERVER_COLOURSPACE source, destination;
        unsigned job_flags;
        std::vector<unsigned> from, to;
    } cases[] = {
        {"CMYK", CS_CMYK, CS_CMYK, 0, {10, 20, 80, 40}, {20, 10, 20, 40}},
        {"a chart", CS_CMYK, CS_CMYK, JOB_NO_SEPARATIONS, {10, 20, 80, 40}, {10, 20, 40, 20}},
        {"orange and green stay", CS_HEXACHROME, CS_HEXACHROME, 0, {10, 20, 80, 40, 50, 60}, {20, 10, 20, 40, 50, 60}},
        {"N-colour has the printer's order",
         CS_SEPARATIONS,
         CS_NCOLOUR,
         JOB_ICC_TARGET,
         {40, 20, 80, 10, 50},
         {20, 20, 80, 10, 50}},
    };
    // Black is halved by the set-up's table, so a chart of 10, 20, 80, 40 becomes 10, 20, 40, 20
    // in its own order. An ordinary page then has black moved to the front: 20, 10, 20, 40.
    // N-colour starts with black already, so 40 turns into 20 where it stands and nothing moves.
    const auto half_black = halving(BAND_BLACK);
    for (const auto& c : cases) {
        PAGESETUP pagesetup = setup(c.destination, "kcmy");
        pagesetup.options2 = 0;
        pagesetup.second_separation_table_key = half_black;
        const RENDEROBJECT producer = page(c.source, static_cast<unsigned>(c.from.size()), 8);
        EXPECT_EQ(compare(convert(producer, pagesetup, solid(c.from), {.flags = c.job_flags}), solid(c.to)).mean, 0)
            << c.what;
    }
    // The set-up is the same but the page has 16 bits, which this driver must refuse by name of
    // the reason.
    EXPECT_TRUE(convert(page(CS_CMYK, 4, 16), setup(CS_CMYK, "kcmy"), {}).empty());
    EXPECT_EQ(lastError(), "This printer driver is only supported when using 8 bit per pixel processing");
}

// A paper profile with a separation of its own prints the channels of N-colour with the inks of their hue, light ones
// too.
TEST_F(Colours, aPaperProfileMayBringItsSeparation)
{
    // Four channels go in, in the printer's order: black, cyan, magenta, yellow. Five bands come
    // out. At a cyan of 89 the light ink has just reached its solid and the dark one has not
    // begun, so cyan is 0 and light cyan 255, while the other three keep their values.
    PAGESETUP pagesetup = setup(CS_NCOLOUR);
    PAPERPROFILE own{.flags = PAPERPROFILE_CUSTOM_SEPARATION};
    for (const BANDTYPE ink : {BAND_BLACK, BAND_CYAN, BAND_LIGHT_CYAN, BAND_MAGENTA, BAND_YELLOW})
        own.bands.push_back({.bits = 8, .levels = 256, .band_type = ink});
    pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("own", own)->key;
    const PLANES ours =
        convert(page(CS_SEPARATIONS, 4, 8), pagesetup, solid({10, 89, 30, 40}), {.flags = JOB_ICC_TARGET});
    EXPECT_LE(compare(ours, solid({10, 0, 255, 30, 40})).mean, 0.5) << lastError();
}

// A driver that lays white under the ink does so at full strength from the first trace. This is
// the case for which makesSpecialInks refuses a table: interpolation would give a faint white for
// a faint tint.
TEST_F(Colours, whiteLiesFullyUnderTheFaintestTint)
{
    PAGESETUP pagesetup = setup(CS_CMYK, "white");
    pagesetup.options2 = 0;
    // Yellow of 2 in 255 already needs solid white in the seventh plane, and bare paper needs
    // none. `at` throws if the answer has fewer planes, so a refused page can't pass.
    EXPECT_EQ(convert(page(CS_CMYK, 4, 8), pagesetup, solid({0, 0, 2, 0})).at(6 * PIXELS), 65535);
    EXPECT_EQ(convert(page(CS_CMYK, 4, 8), pagesetup, solid({0, 0, 0, 0})).at(6 * PIXELS), 0);
}

// 9 points an axis would be 43 million nodes for 8 plates.
TEST_F(Colours, tablesOfManyInksStayWithinTheirLimit)
{
    constexpr double limit = 128;  // MB
    // The second number in statm is the resident size in pages, hence the page size and the 1 <<
    // 20.
    const auto megabytes = [] {
        double size = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> size >> resident;
        return resident * static_cast<double>(::getpagesize()) / (1 << 20);
    };
    // The pairs reach the limit from both sides: many plates multiply the nodes of a table, many
    // inks its size per node.
    for (const auto& [plates, inks] : {std::pair(8u, 4u), {4u, 15u}, {8u, 15u}, {15u, 15u}}) {
        SCOPED_TRACE(std::to_string(plates) + " plates, " + std::to_string(inks) + " inks");
        TESTPROFILE::save("lib/icc/plates.icc", static_cast<cmsColorSpaceSignature>(nclrSignature(plates)), plates);
        TESTPROFILE::save("lib/icc/inks.icc", static_cast<cmsColorSpaceSignature>(nclrSignature(inks)), inks,
                          cmsSigLabData, 9);
        PAGESETUP pagesetup = setup(CS_NCOLOUR);
        pagesetup.press_profile = "plates.icc";
        pagesetup.output_profile = "inks.icc";
        const PLANES from = randomPlanes(plates, 8);
        // Taken after the profiles and the input exist and before the conversion. The reference by
        // lcms2 is made after the check, so its memory doesn't count.
        const double before = megabytes();
        const PLANES ours = convert(page(CS_SEPARATIONS, plates, 8), pagesetup, from);
        EXPECT_LT(megabytes() - before, limit);
        // With 15 plates just the memory and the number of planes are checked, not the colours.
        if (plates <= 8) {
            EXPECT_LE(compare(ours, exactly("plates.icc", "inks.icc", from)).mean, 1);
        }
        EXPECT_EQ(ours.size(), inks * PIXELS) << lastError();
    }
}

// The cases fail while the stage is made, and the whole message is compared, because it is what
// tells the user what to change.
TEST_F(Colours, whatDoesNotGoTogetherFailsWithItsReason)
{
    PAGESETUP other_tweaks = setup(CS_CMYK), target = setup(CS_CMYK), gone = setup(CS_CMYK);
    // The set was made for rgb.icc to press.icc, while the set-up prints to cmyk.icc. Tweaks
    // belong to one pair of profiles, so the mismatch must stop the page.
    other_tweaks.icc_tweak_key =
        KXPutNewDBFile<TYPE_ICCTWEAKSET>("tweaks", {.source_profile = "rgb.icc", .destination_profile = "press.icc"})
            ->key;
    // A name that leads out of the folder of profiles, to a place where SetUp puts none.
    gone.output_profile = "../cmyk.icc";
    const struct {
        SERVER_COLOURSPACE source;
        unsigned channels;
        PAGESETUP pagesetup;
        unsigned job_flags;
        const char* message;
    } cases[] = {
        {CS_RGB, 3, other_tweaks, 0, "You are using rgb.icc -> cmyk.icc"},
        {CS_RGB, 3, gone, 0, "Cannot Initialise CMS"},
        {CS_HEXACHROME, 6, setup(CS_CMYK), 0,
         "Hexachrome input is only available when output is also hexachrome. Save the document in CMYK or RGB, or print "
         "it with a set-up for these inks"},
        {CS_CMYK_AND_CMYK, 8, setup(CS_RGB), 0, "Unknown dst colourspace CMYK + CMYK->RGB"},
        {CS_SIX_COLOUR, 6, setup(CS_CMYK), 0, "Unknown src colourspace Six colour"},
        {CS_SEPARATIONS, 8, target, JOB_ICC_TARGET, "Submitted ICC target has 8 channels, printer requires 4 channels"},
        {CS_SEPARATIONS, 3, setup(CS_CMYK), 0, "The page has 3 plates, its profile has 4"},
        {CS_RGB, 3, setup(CS_SIX_COLOUR, "splits"), 0, "No 6 colour callbacks found in printer driver"},
    };
    // The input is empty, as no case may get as far as reading a line.
    for (const auto& c : cases) {
        EXPECT_TRUE(convert(page(c.source, c.channels, 8), c.pagesetup, {}, {.flags = c.job_flags}).empty())
            << c.message;
        EXPECT_EQ(lastError(), c.message);
    }
    // With the right number of channels the same kind of job passes, and its values must be
    // untouched even though the set-up has colour management on.
    const PLANES chart = randomPlanes(4, 8);
    EXPECT_EQ(convert(page(CS_SEPARATIONS, 4, 8), target, chart, {.flags = JOB_ICC_TARGET}), chart)
        << "a chart for making a profile is printed as it is";
}

// Alpha goes along. Light is premultiplied towards black, ink towards paper, so a half-covered red stays red.
TEST_F(Colours, alphaSurvivesTheChangeFromLightToInk)
{
    // The fourth channel is the alpha, beside three of colour.
    RENDEROBJECT producer = page(CS_RGB, 4, 8);
    producer.output.flags = 0x180;
    producer.output.fill = 255;
    PLANES from(4 * PIXELS, 0), red(3 * PIXELS, 0);
    // Full red at an alpha of 128 is stored as red 128, green 0, blue 0. The profile has to see
    // 255, 0, 0, so the stage must divide by the alpha first and multiply the inks by it
    // afterwards. Converting 128, 0, 0 as it stands would give a dark red.
    std::fill_n(from.begin(), PIXELS, 128 * 257);  // red x 0.5
    std::fill_n(from.end() - PIXELS, PIXELS, 128 * 257);
    std::fill_n(red.begin(), PIXELS, 65535);
    PLANES wanted = exactly("rgb.icc", "cmyk.icc", red);
    // Half the inks of full red, since ink at no coverage is 0. Dividing by 2 instead of by 255 /
    // 128 is off by at most half a level, which the bound of 1 takes in.
    for (auto& ink : wanted) ink = static_cast<std::uint16_t>(ink / 2);
    wanted.insert(wanted.end(), PIXELS, 128 * 257);
    const PLANES ours = convert(producer, setup(CS_CMYK), from);
    ASSERT_EQ(ours.size(), wanted.size());
    EXPECT_LE(compare(ours, wanted).mean, 1);
    // Four inks; the alpha travels as a fifth plane and is not counted among the colours.
    EXPECT_EQ(stage->colour_channels, 4u);
}

// Covers the stages beside the main one: the film of a single screen-print plate, and the limit of
// coverage per ink.
TEST_F(Colours, platesAndInksGetTheirToneCurves)
{
    PAGESETUP screenprint = setup(CS_CMYK);
    screenprint.options2 = OPTION2_SCREENPRINT;
    screenprint.second_separation_table_key = halving(BAND_BLACK);
    KXJOB job;
    // Runs a finished stage over a handful of pixels. The width follows from the number of values
    // and the stage's input channels: three values make three pixels of one plate, four make one
    // pixel of CMYK.
    const auto line = [](const RENDEROBJECT& made, std::vector<std::uint8_t> pixels) {
        SCANLINEBUF format = made.input, out = made.output;
        format.width = out.width = static_cast<unsigned>(pixels.size()) / format.channels;
        const auto output = scanlinebufAlloc(out);
        format.pixels = pixels.data();
        EXPECT_EQ(static_cast<const PURESTAGE&>(made).ReadScanline(format, *output, 0), 0);
        return std::vector<std::uint8_t>(output->pixels, output->pixels + output->bytes_per_line());
    };
    const auto plate = colourspaceScreenprintInit(page(CS_SEPARATIONS, 1, 8), job, screenprint, nullptr);
    ASSERT_TRUE(plate) << lastError();
    // The curve halves in whole numbers: 100 to 50, 255 to 127.
    EXPECT_EQ(line(*plate, {0, 100, 255}), (std::vector<std::uint8_t>{0, 50, 127}));
    const auto grey = colourspaceScreenprintInit(page(CS_GREY, 1, 8), job, screenprint, nullptr);
    ASSERT_TRUE(grey) << lastError();
    // Grey is light, so it becomes ink before the curve: 155 is 100 of ink and then 50, and full
    // light is no ink at all.
    EXPECT_EQ(line(*grey, {255, 155, 0}), (std::vector<std::uint8_t>{0, 50, 127})) << "the film of its black ink";
    EXPECT_FALSE(colourspaceScreenprintInit(page(CS_SEPARATIONS, 2, 8), job, screenprint, nullptr));
    EXPECT_EQ(lastError(), "Expected one separation but got 2 instead");

    PAGESETUP contone = setup(CS_CMYK);
    RENDEROBJECT inks = page(CS_CMYK, 4, 8);
    // Without a paper profile there is no limit to apply, and the stage says that it leaves the
    // line alone.
    EXPECT_TRUE(maxCoverageInit(inks, job, contone, nullptr)->only_looks) << "nothing to limit";
    inks.paper_profile.emplace().bands.resize(4);
    // 80 percent of 255 is 204, for the third ink alone; the bands with their default value let
    // the solid through.
    inks.paper_profile->bands[2].maximum_coverage = 80;
    const auto limited = maxCoverageInit(inks, job, contone, nullptr);
    EXPECT_EQ(line(*limited, {255, 255, 255, 255}), (std::vector<std::uint8_t>{255, 255, 204, 255}));
    // Limits are matched to channels by position, so five bands for four inks must be refused.
    inks.paper_profile->bands.resize(5);
    EXPECT_FALSE(maxCoverageInit(inks, job, contone, nullptr));
    EXPECT_EQ(lastError(), "Inconsistency, source bands = 4, paperprofile bands = 5");
}

// Below a page of 3,000 pixels a chart of 4 patches, an inch each: its colours are printed for their L*a*b*, the page
// above as without it.
TEST_F(Colours, aChartStandsBelowThePage)
{
    // The set-up names its measuring instrument by file, so the library beside the running program
    // is linked into this installation.
    std::filesystem::create_directories("lib/readers");
    std::filesystem::create_symlink(std::filesystem::read_symlink("/proc/self/exe").parent_path() /
                                        "lib/readers/test_instrument.so",
                                    "lib/readers/test_instrument.so");
    // One row of 40 patches: L* runs from 20 to 98, a* from 30 down to -9 and b* from -10 to 29,
    // so neighbours differ in all three values.
    CALCHECKCHART chart{.name = "strip", .patches_per_row = 40};
    for (unsigned i = 0; i < 40; ++i)
        chart.patches.push_back({.flags = COLOUR_LAB, .L = 20 + 2.0 * i, .a = 30.0 - i, .b = i - 10.0});
    // `plain` differs from the other set-up in the chart alone. Both get the absolute intent, or
    // the page lines couldn't be compared.
    PAGESETUP pagesetup = setup(CS_CMYK), plain = pagesetup;
    pagesetup.intent_rgb = plain.intent_rgb = 3;
    pagesetup.options2 |= OPTION2_CALCHECK_CHART;
    pagesetup.measuring_file_name = "test_instrument.so";
    pagesetup.chart_key = KXPutNewDBFile<TYPE_CALCHECKCHART>("strip", chart)->key;
    // The chart's page is converted last, because the checks below look at its stage.
    const PLANES from = randomPlanes(3, 8), without = convert(page(CS_RGB, 3, 8), plain, from),
                 page_line = convert(page(CS_RGB, 3, 8), pagesetup, from);
    // 40 patches of 100 pixels are wider than the page of 3,000, so they set the width. The height
    // is the one line of the page and an inch of chart.
    ASSERT_EQ(stage->width, 4000u) << lastError();
    ASSERT_EQ(stage->height, 101u);
    // The two answers have planes of different length, 3,000 and 4,000, so the planes are compared
    // one at a time. The last pixel lies right of the page and must be bare paper.
    for (unsigned plane = 0; plane < 4; ++plane) {
        EXPECT_TRUE(std::equal(without.begin() + plane * PIXELS, without.begin() + (plane + 1) * PIXELS,
                               page_line.begin() + plane * 4000))
            << plane;
        EXPECT_EQ(page_line[plane * 4000 + 3999], 0) << "paper beside the page";
    }

    const auto input = scanlinebufAlloc(stage->input), output = scanlinebufAlloc(stage->output);
    ASSERT_EQ(static_cast<PURESTAGE&>(*stage).ReadScanline(*input, *output, 50), 0);
    PLANES lab;
    // L* first for the 40 patches, then a*, then b*, in the 16-bit codes of lcms2: L* 100 is
    // 65535, and an a* of 0 is 128 * 257.
    for (const auto value : {&KXCOMBOCOLOUR::L, &KXCOMBOCOLOUR::a, &KXCOMBOCOLOUR::b})
        for (const KXCOMBOCOLOUR& patch : chart.patches)
            lab.push_back(
                static_cast<std::uint16_t>(value == &KXCOMBOCOLOUR::L ? patch.L * 655.35 : (patch.*value + 128) * 257));
    const PLANES cmyk = exactly("Lab", "cmyk.icc", lab, INTENT_ABSOLUTE_COLORIMETRIC, 40);
    // i / 40 is the ink and i % 40 the patch. The sample is taken at the patch's middle, 50 pixels
    // in, away from its edges.
    for (unsigned i = 0; i < 4 * 40; ++i)
        EXPECT_NEAR(output->plane(i / 40)[i % 40 * 100 + 50], to8bit(cmyk[i]), 1) << i;
}

// From the imaged page through the whole chain into the print file.
TEST_F(Colours, aPrintedPageHasTheColoursOfItsProfiles)
{
    // Enough lines to have more than one shift of the colours pass through the steps of a job.
    constexpr unsigned height = 200;
    const PLANES colours = randomPlanes(3, 8);
    const auto file = [&] {
        auto writer = OVIMG_Create("page.ovg", {.width = PIXELS,
                                                .height = height,
                                                .image_type = OVIMG_TYPE_RGB,
                                                .x_resolution = 100,
                                                .y_resolution = 100,
                                                .colour_count = 3,
                                                .tiled = true});
        std::vector<std::uint8_t> line(3 * PIXELS);
        for (unsigned y = 0; y < height; ++y) {  // the same colours, one further to the right in each line
            for (unsigned i = 0; i < 3; ++i)
                for (unsigned x = 0; x < PIXELS; ++x)
                    line[i * PIXELS + x] = to8bit(colours[i * PIXELS + (x + PIXELS - y) % PIXELS]);
            OVIMG_WriteScanline(*writer, line.data(), y);
        }
        return OVIMG_Close(std::move(writer));
    }();
    ASSERT_EQ(file, 0);
    KXJOB job{.name = "page",
              .id = AllocateJobNo(),
              .status = JOBSTATUS_ACTIVE,
              .queue = QUEUE_RENDER,
              .pagesetup_key = pagesetups["inks"]};
    // The job begins as an imaged page, the state in which rendering takes it over. Size and
    // resolution repeat those of the file written above.
    job.output_pages = {{.width = PIXELS,
                         .height = height,
                         .x_resolution = 100,
                         .y_resolution = 100,
                         .type = PAGE_IMAGED,
                         .files = {{.path = "page.ovg", .plates = {{SEP_RGB, SEP_RGB}}}}}};
    // The job goes into the queue before it is rendered, so that the steps find it there under its
    // id.
    ASSERT_EQ(KXJobAddToQueue(job), 0);
    ABORTFLAG abort = 0;
    ASSERT_EQ(RenderJob(job, abort, KXSTEPLOG(job.id), setup(CS_CMYK)), 0) << lastError();

    // Rendering adds its result to the job's own list of pages, next to the imaged one.
    const RIPJOBPAGE* const page = KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT);
    ASSERT_TRUE(page && !page->files.empty());
    std::ifstream printed(page->files[0].path, std::ios::binary);
    const std::vector<char> bytes{std::istreambuf_iterator<char>(printed), {}};
    // One byte for each of the four inks of a pixel and nothing else, so the size alone shows a
    // missing line or plane.
    ASSERT_EQ(bytes.size(), std::size_t{4} * PIXELS * height);
    const PLANES wanted = exactly("rgb.icc", "cmyk.icc", colours);
    double off = 0;
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const std::size_t y = i / (4 * PIXELS), plane = i / PIXELS % 4, x = i % PIXELS;
        // Signed differences are made positive before they are summed, so errors in both
        // directions can't cancel out in the mean.
        off +=
            std::abs(static_cast<std::uint8_t>(bytes[i]) - wanted[plane * PIXELS + (x + PIXELS - y) % PIXELS] / 257.0) /
            static_cast<double>(bytes.size());
    }
    EXPECT_LT(off, 0.6);
}
