// Patches of one colour from the imaged page to the print file, beside the inks that lcms2 answers.

#include "kxlib/colour/icc.h"
#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/files/files.h"
#include "kxlib/raster/ovimg.h"
#include "shared/render/steps/render_job.h"
#include "shared/render/testing/profiles.h"
#include "tests/support/render_fixture.h"

#include <lcms2.h>

namespace {

using INKS = std::vector<double>;  // of 255, or L*a*b* codes of 8 bits

// Names are relative to lib/icc. SetUp puts them there, except for match/cmyk.icc and
// monitors/sRGB.icc, which the installation must already have.
constexpr const char *press = "match/cmyk.icc", *monitor = "monitors/sRGB.icc", *other_press = "press.icc",
                     *seven = "7.icc", *six = "6.icc", *five = "5.icc", *printer_rgb = "printer_rgb.icc",
                     *printer_cmyk = "printer.icc", *printer_grey = "printer_gray.icc";

CMYKCOLOUR ink(BANDTYPE type) { return *KXBandTypeToColour(type); }
// The spots differ in how their look is given: sky by L*a*b*, gold by amounts of the four process
// inks, white by neither.
const CMYKCOLOUR sky{.name = "Sky", .channel = SEP_EXTRA, .flags = COLOUR_LAB, .L = 70, .a = -20, .b = -30},
    gold{.name = "Gold", .channel = SEP_EXTRA, .device = {0, 20, 80, 220}},  // K, C, M, Y
    white{.name = "White", .channel = SEP_EXTRA};
// The device colour of gold in the order that lcms2 takes: K 0, C 20, M 80, Y 220 becomes C 20, M
// 80, Y 220, K 0.
const INKS gold_cmyk{20, 80, 220, 0};
std::vector<CMYKCOLOUR> cmykAnd(std::vector<CMYKCOLOUR> spots)
{
    // Each ink goes in at the front, so the list is walked backwards: the plates end up as cyan,
    // magenta, yellow, black and then the spots.
    for (const BANDTYPE type : {BAND_BLACK, BAND_YELLOW, BAND_MAGENTA, BAND_CYAN})
        spots.insert(spots.begin(), ink(type));
    return spots;
}
std::vector<CMYKCOLOUR> rgbAnd(std::vector<CMYKCOLOUR> spots)
{
    const CMYKCOLOUR lights[] = {{.name = "Red", .channel = SEP_RED, .band_type = BAND_RED},
                                 {.name = "Green", .channel = SEP_GREEN, .band_type = BAND_RGB_GREEN},
                                 {.name = "Blue", .channel = SEP_BLUE, .band_type = BAND_BLUE}};
    spots.insert(spots.begin(), std::begin(lights), std::end(lights));
    return spots;
}

struct PATCH {
    const char* what;
    const char* driver;  // of testing/: its planes are those of the colour space, or light inks and white follow
    SERVER_COLOURSPACE setup;
    OVIMGTYPE type;
    std::vector<CMYKCOLOUR> colours;  // of separated plates
    // One for each plane, the same all over the page. Their number becomes the colour count of the
    // image, so it has to match the type and the colours.
    std::vector<unsigned> values;
    std::vector<CMYKCOLOUR> device_spots;
    const char* embedded;
    bool managed;
    // In the order of the print file's planes. Planes beyond the last value given here are not
    // compared.
    INKS expected;
    unsigned job_flags = 0;
};

// A test describes a PATCH, turns it into a set-up with setup(), adjusts that where needed, and
// renders it with print(). Since print() replaces the job member, the log, pages and preview found
// there belong to the latest call.
class Patches : public Installation {
protected:
    // At the 100 dpi that print() uses, the page is three inches wide: room for two patches of an
    // inch and a blank inch beside them.
    static constexpr unsigned WIDTH = 300, HEIGHT = 4;

    void SetUp() override
    {
        drivers = "ink_drivers";
        Installation::SetUp();
        // These copies need lib/icc to exist, so they come after the base class's SetUp. They
        // throw if the system lacks the Ghostscript profiles, and the test then fails before it
        // renders anything.
        std::filesystem::copy_file("/usr/share/color/icc/ghostscript/a98.icc", "lib/icc/printer_rgb.icc");
        std::filesystem::copy_file("/usr/share/color/icc/ghostscript/sgray.icc", "lib/icc/printer_gray.icc");
        TESTPROFILE::save("lib/icc/press.icc", cmsSigCmykData, 4);
        TESTPROFILE::save("lib/icc/printer.icc", cmsSigCmykData, 4, cmsSigLabData, 33);
        TESTPROFILE::save("lib/icc/5.icc", cmsSig5colorData, 5);
        TESTPROFILE::save("lib/icc/6.icc", cmsSig6colorData, 6);
        TESTPROFILE::save("lib/icc/7.icc", cmsSig7colorData, 7);
        std::filesystem::create_directories("lib/readers");
        // A relative link target would be looked up from the directory of the link itself, so it
        // is built from the absolute path of the running test program.
        std::filesystem::create_symlink(std::filesystem::read_symlink("/proc/self/exe").parent_path() /
                                            "lib/readers/test_instrument.so",
                                        "lib/readers/test_instrument.so");
    }

    // What lcms2 makes of one colour.
    static INKS through(const std::string& from, const std::string& to, const INKS& colour)
    {
        // "Lab" stands for lcms2's built-in profile and not for a file, so a spot's L*a*b* can be
        // the source of a transform like any profile.
        const auto open = [](const std::string& name) {
            return name == "Lab" ? cmsCreateLab4Profile(nullptr)
                                 : cmsOpenProfileFromFile(("lib/icc/" + name).c_str(), "r");
        };
        // The pixel layout follows from the profile's own colour space, with 16 bits a sample, so
        // one function serves grey, RGB, CMYK, L*a*b* and the profiles of five to seven inks.
        const auto format = [](cmsHPROFILE profile) {
            const cmsColorSpaceSignature space = cmsGetColorSpace(profile);
            return COLORSPACE_SH(static_cast<unsigned>(_cmsLCMScolorSpace(space))) | CHANNELS_SH(cmsChannelsOf(space)) |
                   BYTES_SH(2);
        };
        const cmsHPROFILE source = open(from), target = open(to);
        // Without optimisation or cache, lcms2 evaluates the profiles themselves and not a
        // resampled table, so the reference carries no interpolation error of its own making.
        const cmsHTRANSFORM transform =
            cmsCreateTransform(source, format(source), target, format(target), INTENT_RELATIVE_COLORIMETRIC,
                               cmsFLAGS_NOOPTIMIZE | cmsFLAGS_NOCACHE);
        std::uint16_t in[16] = {}, out[16] = {};
        // A factor of 257 takes 255 to 65535 exactly, and the half rounds to the nearest code. A
        // neutral a* of 128 becomes 32896, which is 0x8080, the zero of the 16-bit encoding.
        for (std::size_t i = 0; i < colour.size(); ++i) in[i] = static_cast<std::uint16_t>(colour[i] * 257 + 0.5);
        cmsDoTransform(transform, in, out, 1);
        INKS answer;
        // Only as many samples as the target has channels are meaningful. They go back to the
        // scale of 255 but keep their fractions, so that a result can be the source of another
        // call.
        for (unsigned i = 0; i < cmsChannelsOf(cmsGetColorSpace(target)); ++i) answer.push_back(out[i] / 257.0);
        cmsDeleteTransform(transform);
        cmsCloseProfile(source);
        cmsCloseProfile(target);
        return answer;
    }
    // L* of 0 to 100 is stretched to 255, while a* and b* are shifted by 128: sky's 70, -20, -30
    // becomes 178.5, 108, 98.
    static INKS labOf(const CMYKCOLOUR& colour) { return {colour.L * 2.55, colour.a + 128, colour.b + 128}; }
    // Another ink of that coverage over what is there.
    static INKS over(INKS inks, const INKS& solid, double coverage)
    {
        // What the first inks leave uncovered is reduced by the share that the new ink covers. On
        // bare paper, 200 of a solid 255 gives 255 - 255 * (1 - 200/255) = 200, and a plane where
        // the solid is 0 stays as it was. The solid needs a value for each plane.
        for (std::size_t i = 0; i < inks.size(); ++i)
            inks[i] = 255 - (255 - inks[i]) * (1 - coverage / 255 * solid[i] / 255);
        return inks;
    }

    PAGESETUP setup(const PATCH& patch)
    {
        PAGESETUP made = pagesetup(patch.driver);
        made.colourspace = patch.setup;
        // The expected inks in the tests are computed with these same profiles, so a change here
        // has to be made there too. N-colour means five inks, CMYK with N-colour seven; CMYK falls
        // through to the last choice.
        made.output_profile = patch.setup == CS_RGB                               ? printer_rgb
                              : patch.setup == CS_NCOLOUR                         ? five
                              : patch.setup == CS_CMYKNCOLOUR                     ? seven
                              : patch.setup == CS_BLACK || patch.setup == CS_GREY ? printer_grey
                                                                                  : printer_cmyk;
        made.intent = made.intent_rgb = 1;
        made.device_spots = patch.device_spots;
        // Both option words are assigned as a whole, so tests that need further flags have to add
        // them after this call.
        made.options2 = patch.managed ? unsigned{OPTION2_COLOUR_MANAGEMENT} : 0;
        made.options3 = OPTION3_MEDIA_MERGED | OPTION3_JOBTICKET_MERGED | OPTION3_EMBEDDED_ICC;
        return made;
    }

    // The print file's bytes; none: it failed.
    std::vector<std::uint8_t> print(const PATCH& patch, const PAGESETUP& pagesetup)
    {
        OVIMGHEADER header{.width = WIDTH,
                           .height = HEIGHT,
                           .image_type = patch.type,
                           .x_resolution = 100,
                           .y_resolution = 100,
                           .colours = patch.colours,
                           .colour_count = static_cast<unsigned>(patch.values.size())};
        // The bytes of the profile travel inside the page image, so the renderer meets them as it
        // would those of a document.
        if (patch.embedded) {
            std::ifstream file("lib/icc/" + std::string(patch.embedded), std::ios::binary);
            header.icc_profile = KXSHAREDBYTES(std::vector<unsigned char>{std::istreambuf_iterator<char>(file), {}});
        }
        auto page = OVIMG_Create("page.ovg", header);
        std::vector<std::uint8_t> line;
        // A scanline holds its planes one after the other, WIDTH bytes each: values of 0, 0, 0,
        // 50, 200 make 1500 bytes, the last 300 of them 200.
        for (const unsigned value : patch.values) line.insert(line.end(), WIDTH, static_cast<std::uint8_t>(value));
        for (unsigned y = 0; y < HEIGHT; ++y) OVIMG_WriteScanline(*page, line.data(), y);
        // The image has to be closed before the job runs, as the renderer opens it again by its
        // path.
        EXPECT_EQ(OVIMG_Close(std::move(page)), 0);

        // A fresh job for each call, so that neither log messages nor output pages of an earlier
        // patch can satisfy a later check.
        job = {.name = "patch",
               .id = AllocateJobNo(),
               .status = JOBSTATUS_ACTIVE,
               .queue = QUEUE_RENDER,
               .pagesetup_key = pagesetup.key};
        job.flags = patch.job_flags;
        job.output_pages = {{.width = WIDTH,
                             .height = HEIGHT,
                             .x_resolution = 100,
                             .y_resolution = 100,
                             .type = PAGE_IMAGED,
                             .files = {{.path = "page.ovg"}},
                             .colours = patch.colours}};
        EXPECT_EQ(KXJobAddToQueue(job), 0);
        ABORTFLAG abort = 0;
        // Any non-zero result counts as failure and gives an empty vector, which then fails the
        // size checks of the callers.
        if (RenderJob(job, abort, KXSTEPLOG(job.id), pagesetup)) return {};
        std::ifstream file(KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT)->files.at(0).path, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }
    static void expectInks(const std::vector<std::uint8_t>& printed, std::size_t first, unsigned width,
                           const INKS& expected)
    {
        // Stops before reading past the end of a short or missing print, with the last error as
        // the reason. It leaves only this helper, so a test with several patches goes on to the
        // next one.
        ASSERT_GE(printed.size(), first + expected.size() * width) << lastError();
        // The first argument picks a byte within the first plane, and steps of one plane's width
        // lead to the same pixel in the others. The tolerance leaves room for rounding and for
        // tables that interpolate.
        for (std::size_t i = 0; i < expected.size(); ++i)
            EXPECT_NEAR(printed[first + i * width], expected[i], 2.5) << "plane " << i;
    }

    KXJOB job;
};

}  // namespace

TEST_F(Patches, printInTheInksThatLcmsAnswers)
{
    const auto for_ink = [](const CMYKCOLOUR& spot, BANDTYPE type) {
        // A device spot is tied to the page's spot by name and says which of the printer's inks
        // takes its plate. Sky at 200 on cyan, for example, prints as 200 in the cyan plane with
        // no conversion.
        return std::vector<CMYKCOLOUR>{{.name = spot.name, .band_type = type}};
    };
    // The tint is what 102 of black leaves of white, a monitor grey of 153. The grey printer is
    // expected to get it as light, the black one as ink, hence 255 - tint[0] in its row.
    const INKS paper(4), gold_printed = through(press, printer_cmyk, gold_cmyk), six_inks = {20, 90, 10, 0, 130, 40},
                         no_ink = through(monitor, printer_cmyk, INKS(3, 255)),
                         tint = through(monitor, printer_grey, INKS(3, 255 - 102));
    // Plates hold coverage, but pages of lights hold light in their spot planes as well: there 0
    // is a solid spot, and 55 is a coverage of 255 - 55 = 200.
    constexpr OVIMGTYPE PLATES = OVIMG_TYPE_SEPARATIONS, LIGHTS = OVIMG_TYPE_NCOLOUR;
    const std::vector<CMYKCOLOUR> six_plates =
        cmykAnd({{.name = "Ink 5", .channel = SEP_EXTRA}, {.name = "Ink 6", .channel = SEP_EXTRA + 1}});
    // The page gets the very numbers that went through lcms2. They are whole, so nothing is lost
    // in the conversion.
    const std::vector<unsigned> six_values(six_inks.begin(), six_inks.end());
    // clang-format off
    // what, driver, set-up, the page's planes, their values, device spots, the document's profile, colour management, inks
    const PATCH patches[] = {
        {"a driver without separation",         "inks",   CS_CMYK,    PLATES, cmykAnd({sky}),   {0, 0, 0, 50, 200},  for_ink(sky, BAND_CYAN),     nullptr,     false, {200, 0, 0, 50}},
        {"black first",                         "kcmy",   CS_CMYK,    PLATES, cmykAnd({sky}),   {30, 0, 0, 0, 200},  for_ink(sky, BAND_BLACK),    nullptr,     false, {200, 30, 0, 0}},
        {"white below the driver's separation", "splits", CS_CMYK,    PLATES, cmykAnd({white}), {0, 0, 100, 0, 200}, for_ink(white, BAND_WHITE),  nullptr,     false, {0, 0, 100, 0, 0, 0, 200}},
        {"an ink that can't be mixed",          "inks",   CS_CMYK,    PLATES, cmykAnd({white}), {0, 0, 100, 0, 200}, for_ink(white, BAND_WHITE),  nullptr,     false, {0, 0, 100, 0}},
        {"N-colour",                            "inks",   CS_NCOLOUR, PLATES, cmykAnd({sky}),   {0, 0, 0, 0, 200},   for_ink(sky, BAND_ORANGE),   nullptr,     true,  over(through(press, five, paper), {0, 0, 0, 0, 255}, 200)},
        {"black ink alone",                     "inks",   CS_BLACK,   PLATES, {ink(BAND_BLACK), sky}, {0, 200},      for_ink(sky, BAND_BLACK),    nullptr,     false, {200}},
        {"an ink that RGB printers lack",       "inks",   CS_RGB,     PLATES, cmykAnd({sky}),   {0, 0, 0, 0, 255},   for_ink(sky, BAND_CYAN),     nullptr,     true,  through("Lab", printer_rgb, labOf(sky))},
        {"an ink that grey printers lack",      "inks",   CS_GREY,    PLATES, cmykAnd({gold}),  {0, 0, 0, 0, 255},   for_ink(gold, BAND_CYAN),    nullptr,     true,  through(press, printer_grey, gold_cmyk)},
        {"an ink that this mode lacks",         "inks",   CS_CMYK,    PLATES, cmykAnd({gold}),  {0, 0, 0, 0, 255},   for_ink(gold, BAND_ORANGE),  nullptr,     true,  gold_printed},
        {"a spot beside RGB",                   "inks",   CS_CMYK,    LIGHTS, rgbAnd({gold}),   {255, 255, 255, 0},  {},                          nullptr,     true,  over(no_ink, gold_printed, 255)},
        {"a device spot beside RGB",            "inks",   CS_CMYK,    LIGHTS, rgbAnd({gold}),   {255, 255, 255, 55}, for_ink(gold, BAND_MAGENTA), nullptr,     true,  over(no_ink, {0, 255, 0, 0}, 200)},
        {"a spot beside an embedded profile",   "inks",   CS_CMYK,    PLATES, cmykAnd({gold}),  {0, 0, 0, 0, 255},   {},                          other_press, true,  through(other_press, printer_cmyk, through(press, other_press, gold_cmyk))},
        {"the same in light",                   "inks",   CS_RGB,     PLATES, cmykAnd({gold}),  {0, 0, 0, 0, 255},   {},                          other_press, true,  through(press, printer_rgb, gold_cmyk)},
        {"L*a*b* in more inks than the press",  "inks",   CS_CMYKNCOLOUR, PLATES, cmykAnd({sky}), {0, 0, 0, 0, 255}, {},                       nullptr,     true,  through("Lab", seven, labOf(sky))},
        {"the same of CMYK",                    "inks",   CS_CMYKNCOLOUR, PLATES, cmykAnd({gold}), {0, 0, 0, 0, 255}, {},                      nullptr,     true,  through(press, seven, gold_cmyk)},
        {"black ink, black printer",            "inks",   CS_BLACK,   OVIMG_TYPE_CMYK, {},      {0, 0, 0, 255},      {},                          nullptr,     true,  {255}},
        {"a tint of it",                        "inks",   CS_BLACK,   OVIMG_TYPE_CMYK, {},      {0, 0, 0, 102},      {},                          nullptr,     true,  {255 - tint[0]}},
        {"a tint on a grey printer",            "inks",   CS_GREY,    PLATES, cmykAnd({sky}),   {0, 0, 0, 102, 0},   {},                          nullptr,     true,  tint},
        {"six inks with their profile",         "inks",   CS_CMYK,    PLATES, six_plates,       six_values,          {},                          six,         true,  through(six, printer_cmyk, six_inks)},
        {"the same in light",                   "inks",   CS_RGB,     PLATES, six_plates,       six_values,          {},                          six,         true,  through(six, printer_rgb, six_inks)},
        {"one spot plate",                      "inks",   CS_CMYK,    PLATES, {gold},           {255},               {},                          nullptr,     true,  gold_printed},
        {"one spot plate, N-colour",            "inks",   CS_NCOLOUR, PLATES, {gold},           {255},               {},                          nullptr,     true,  through(press, five, gold_cmyk)},
        {"a target of the printer's own inks",  "inks",   CS_NCOLOUR, OVIMG_TYPE_CMYK, {},      {10, 20, 30, 40},    {},                          nullptr,     false, {10, 20, 30, 40}, JOB_ICC_TARGET},
    };
    // clang-format on
    for (const PATCH& patch : patches) {
        SCOPED_TRACE(patch.what);
        PAGESETUP pagesetup = setup(patch);
        // setup() gives N-colour the profile of five inks, but the target has four planes and is
        // expected to come out unchanged as 10, 20, 30, 40.
        if (patch.job_flags & JOB_ICC_TARGET) pagesetup.output_profile = printer_cmyk;  // four inks
        expectInks(print(patch, pagesetup), 0, WIDTH, patch.expected);
        // The names of the rows take part in the test: one that begins with these words must log
        // the missing ink, and any other must not. Renaming a row can thus change what it demands.
        const bool lacks_ink = std::string(patch.what).starts_with("an ink that ");
        const auto tells = [](const LOGMESSAGE& message) { return message.text.starts_with("The printer has no "); };
        EXPECT_EQ(std::ranges::any_of(job.log, tells), lacks_ink);
    }
}

TEST_F(Patches, specialColoursOfOtherInksPrintAsTheyLook)
{
    // The recipe asks for a sixth ink, which neither of the printers below has, so only the L*a*b*
    // values can say how the colour should look.
    const std::vector<KXCOMBOCOLOUR> special{
        {.name = "Sky", .flags = COLOUR_NCOLOUR, .L = sky.L, .a = sky.a, .b = sky.b, .ncolour = {0, 0, 0, 0, 0, 255}}};
    const auto stored = KXPutNewDBFile<TYPE_KXCOMBOCOLOUR>("special", special);
    // The two paths differ: for CMYK the colour is first expressed in the press's inks and then
    // converted to the printer's, while the five inks are reached straight from L*a*b*.
    const INKS in_cmyk = through(press, printer_cmyk, through("Lab", press, labOf(sky))),
               in_five = through("Lab", five, labOf(sky));
    for (const auto& [space, inks] : {std::pair(CS_CMYK, in_cmyk), {CS_NCOLOUR, in_five}}) {
        const PATCH patch{"",      "inks", space, OVIMG_TYPE_SEPARATIONS, cmykAnd({sky}), {0, 0, 0, 0, 255}, {},
                          nullptr, true,   {}};
        PAGESETUP pagesetup = setup(patch);
        // Set after setup(), which makes a new set-up for each colour space.
        pagesetup.special_colours_key = stored->key;
        expectInks(print(patch, pagesetup), 0, WIDTH, inks);
    }
}

// Two patches, an inch each, keep their colours whatever stands above them.
TEST_F(Patches, chartsOfDeviceColoursFitEveryPage)
{
    // A device colour packs cyan, magenta, yellow and black from the top byte down: 0x0A141E28 is
    // 10, 20, 30, 40 and 0xC80000FF is 200, 0, 0, 255, the very values expected below.
    const auto chart = KXPutNewDBFile<TYPE_CALCHECKCHART>(
        "device",
        {.flags = CALCHECK_CMYK, .patches_per_row = 2, .patches = {{.device = 0x0A141E28}, {.device = 0xC80000FF}}});
    const struct {
        const char* what;
        OVIMGTYPE type;
        std::vector<unsigned> values;
        const char* embedded;
        unsigned options3;
    } pages[] = {
        {"CMYK", OVIMG_TYPE_CMYK, {1, 2, 3, 4}, nullptr, 0},
        {"RGB", OVIMG_TYPE_RGB, {100, 150, 200}, nullptr, 0},
        {"grey", OVIMG_TYPE_GREY, {100}, nullptr, 0},
        {"embedded profile", OVIMG_TYPE_CMYK, {1, 2, 3, 4}, other_press, 0},
        {"16 bits", OVIMG_TYPE_RGB, {100, 150, 200}, nullptr, OPTION3_16BIT},
    };
    for (const auto& page : pages) {
        SCOPED_TRACE(page.what);
        const PATCH patch{"", "inks", CS_CMYK, page.type, {}, page.values, {}, page.embedded, false, {}};
        PAGESETUP pagesetup = setup(patch);
        pagesetup.options2 |= OPTION2_CALCHECK_CHART;
        pagesetup.options3 |= page.options3;
        pagesetup.measuring_file_name = "test_instrument.so";
        pagesetup.chart_key = chart->key;
        const auto printed = print(patch, pagesetup);
        // The line checked lies 50 lines below the page, half an inch into the chart. A line has
        // four planes of 300 samples: 1200 bytes, or 2400 at 16 bits.
        const unsigned bytes = page.options3 ? 2 : 1, line = 4 * WIDTH * bytes, first = (HEIGHT + 50) * line;
        ASSERT_GE(printed.size(), std::size_t{HEIGHT + 100} * line) << lastError();
        // Columns 50 and 150 are the middles of the two patches, and 250 is the blank inch beside
        // them. At 16 bits the offset meets the first byte of a sample, and that byte alone is
        // compared.
        expectInks(printed, first + 50 * bytes, WIDTH * bytes, {10, 20, 30, 40});
        expectInks(printed, first + 150 * bytes, WIDTH * bytes, {200, 0, 0, 255});
        expectInks(printed, first + 250 * bytes, WIDTH * bytes, {0, 0, 0, 0});
        // The chart is listed as an output page of its own, starting right after the last line of
        // the page.
        const RIPJOBPAGE* const listed = KXFindRipJobPageOfType(job.output_pages, PAGE_CALCHECK);
        ASSERT_TRUE(listed);
        EXPECT_EQ(listed->y_position, int(HEIGHT));
    }
}

// Tickets for all printers ask for one even where nothing measures it.
TEST_F(Patches, aPageIsPrintedWithoutAChartThatCannotBeLaidOut)
{
    const auto inks = KXPutNewDBFile<TYPE_CALCHECKCHART>("inks", {.flags = CALCHECK_CMYK, .patches = {{}}});
    const PATCH patch{"", "inks", CS_CMYK, OVIMG_TYPE_CMYK, {}, {1, 2, 3, 4}, {}, nullptr, true, {}};
    PAGESETUP pagesetup = setup(patch);
    pagesetup.options2 |= OPTION2_CALCHECK_CHART;
    pagesetup.measuring_file_name = "printer.so";
    // First no chart at all, then one that doesn't say how many patches make a row.
    for (const KXKEY_ELEMENT& chart : {KXKEY_ELEMENT(), KXKEY_ELEMENT(inks->key)}) {
        pagesetup.chart_key = chart;
        // The size has to be exactly that of the page, 4 lines of 4 planes of 300 bytes or 4800,
        // so even one line of a chart would show.
        EXPECT_EQ(print(patch, pagesetup).size(), HEIGHT * 4 * WIDTH) << lastError();
    }
}

// The printer has other inks than the press, and the chart is mixed of them.
TEST_F(Patches, chartsOfThePrintersInksStayAsTheyAre)
{
    // Colour management is on and the page itself is CMYK, so the page has to be converted to five
    // inks while the chart's numbers pass untouched.
    const auto chart = KXPutNewDBFile<TYPE_CALCHECKCHART>(
        "inks", {.flags = CALCHECK_NCOLOUR,
                 .patches_per_row = 1,
                 .patches = {{.flags = COLOUR_NCOLOUR, .ncolour = {10, 0, 0, 40, 250}}}});
    const PATCH patch{"", "inks", CS_NCOLOUR, OVIMG_TYPE_CMYK, {}, {1, 2, 3, 4}, {}, nullptr, true, {}};
    PAGESETUP pagesetup = setup(patch);
    pagesetup.options2 |= OPTION2_CALCHECK_CHART;
    pagesetup.measuring_file_name = "test_instrument.so";
    pagesetup.chart_key = chart->key;
    expectInks(print(patch, pagesetup), (HEIGHT + 50) * 5 * WIDTH + 50, WIDTH, {10, 0, 0, 40, 250});
}

// The document shows its white as grey, which would be wrong in a picture of the print.
TEST_F(Patches, whiteInkIsShownAsItLiesOnPaper)
{
    // Half black stands for the white on screen. Were it taken at its word, the preview below
    // would come out grey.
    const CMYKCOLOUR grey{.name = "White", .channel = SEP_EXTRA, .device = {128, 0, 0, 0}};
    const PATCH patch{"",
                      "splits",
                      CS_CMYK,
                      OVIMG_TYPE_SEPARATIONS,
                      cmykAnd({grey}),
                      {0, 0, 0, 0, 255},
                      {{.name = "White", .band_type = BAND_WHITE}},
                      nullptr,
                      false,
                      {}};
    // White is the seventh plane of this driver, after the four process inks and two light ones.
    // The print also has to come first because it fills in the job's preview.
    expectInks(print(patch, setup(patch)), 0, WIDTH, {0, 0, 0, 0, 0, 0, 255});
    const auto preview = OVIMG_Open(job.rendered_preview);
    ASSERT_TRUE(preview);
    const auto line = scanlinebufAlloc(OVIMG_Format(OVIMG_Header(*preview)));
    ASSERT_EQ(OVIMG_ReadScanlineSB(*preview, *line, 0), 0);
    // Pixel 10 of the first line must be almost full light in all three channels; the small margin
    // allows for rounding.
    for (unsigned channel = 0; channel < 3; ++channel) EXPECT_GE(line->plane(channel)[10], 253);
}
