// Thumbnails and print previews of a page that is paper but for its upper left quarter.

#include "kxlib/colour/lists.h"
#include "kxlib/colour/spaces.h"
#include "kxlib/raster/imaging_settings.h"
#include "shared/render/previews/preview.h"
#include "shared/render/stages/stages.h"
#include "tests/support/render_fixture.h"

#include <lcms2.h>

namespace {

using SAMPLES = std::vector<int>;  // of a pixel, 8 bits

// A picture file read whole into memory, so that single pixels can be compared after the file is
// closed.
struct PICTURE {
    explicit PICTURE(const std::string& path)
    {
        const auto file = OVIMG_Open(path);
        if (!file) throw std::runtime_error("no picture " + path);
        header = OVIMG_Header(*file);
        SCANLINEBUF format = OVIMG_Format(header);
        format.lines = header.height;
        lines = scanlinebufAlloc(format);
        EXPECT_EQ(OVIMG_ReadScanlineSB(*file, *lines, 0), 0);
    }
    // One sample a channel, in plane order. Neither coordinate is checked, so callers must stay
    // inside the picture.
    SAMPLES at(unsigned x, unsigned y) const
    {
        SAMPLES pixel;
        for (unsigned channel = 0; channel < lines->channels; ++channel)
            pixel.push_back(lines->line(y).plane(channel)[x]);
        return pixel;
    }
    // Two pixels from the middle of the page, so that a blurred or shifted edge shows.
    SAMPLES inside() const { return at(header.width / 2 - 2, header.height / 2 - 2); }
    // In a thumbnail of 512 x 256 the painted quarter ends at column 255 and row 127. inside()
    // then reads (254, 126), beside() (258, 126) and below() (254, 130).
    SAMPLES beside() const { return at(header.width / 2 + 2, header.height / 2 - 2); }
    SAMPLES below() const { return at(header.width / 2 - 2, header.height / 2 + 2); }

    OVIMGHEADER header;
    std::unique_ptr<SCANLINEBUF> lines;
};

// Allows each sample to be off by 3, for the rounding of colour conversions. A different number of
// samples fails too, so an RGB picture with alpha never passes for one without.
testing::AssertionResult near(const SAMPLES& ours, const SAMPLES& wanted)
{
    if (std::ranges::equal(ours, wanted, [](int a, int b) { return std::abs(a - b) <= 3; }))
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << testing::PrintToString(ours) << " instead of "
                                       << testing::PrintToString(wanted);
}

// On the screen, as lcms2 says. Without a profile the colour is L*a*b*.
SAMPLES shown(const char* profile, std::vector<std::uint8_t> colour)
{
    const cmsHPROFILE from = profile ? cmsOpenProfileFromFile(profile, "r") : cmsCreateLab4Profile(nullptr);
    const cmsHPROFILE to = cmsOpenProfileFromFile("lib/icc/monitors/sRGB.icc", "r");
    // Without a profile the bytes are L*a*b*. Otherwise their number decides: four are CMYK, one
    // is grey, and anything else is read as RGB.
    const cmsUInt32Number format = !profile             ? TYPE_Lab_8
                                   : colour.size() == 4 ? TYPE_CMYK_8
                                   : colour.size() == 1 ? TYPE_GRAY_8
                                                        : TYPE_RGB_8;
    // Without optimisation lcms2 works out the colour through the full transform and not through a
    // precalculated table, which makes it the stricter reference.
    const cmsHTRANSFORM transform =
        cmsCreateTransform(from, format, to, TYPE_RGB_8, INTENT_RELATIVE_COLORIMETRIC, cmsFLAGS_NOOPTIMIZE);
    std::uint8_t rgb[3];
    cmsDoTransform(transform, colour.data(), rgb, 1);
    cmsDeleteTransform(transform);
    cmsCloseProfile(from);
    cmsCloseProfile(to);
    return {rgb[0], rgb[1], rgb[2]};
}
SAMPLES shownCmyk(std::vector<std::uint8_t> inks) { return shown("lib/icc/match/cmyk.icc", std::move(inks)); }
// Turns the ink's L*a*b* values into the 8 bit encoding lcms2 expects: L from 0 to 100 is
// stretched to 0 to 255, while a and b are moved up by 128. Gold, with 60, 10 and 40, becomes 153,
// 138 and 168.
SAMPLES shownInk(const CMYKCOLOUR& ink)
{
    const auto code = [](double value) { return static_cast<std::uint8_t>(value + 0.5); };
    return shown(nullptr, {code(ink.L * 2.55), code(ink.a + 128), code(ink.b + 128)});
}

const SAMPLES white{255, 255, 255};
// An ink outside the process colours. It carries its own L*a*b* values, so its look on the screen
// can be foretold without a press profile.
const CMYKCOLOUR gold{.name = "Gold", .channel = SEP_EXTRA, .flags = COLOUR_LAB, .L = 60, .a = 10, .b = 40};

// Holds the page setup and the last job, so a test can look at the files which that job names
// after run() has returned.
class Previews : public Installation {
protected:
    void SetUp() override
    {
        Installation::SetUp();
        setup = pagesetup("contone");
        setup.press_profile = "match/cmyk.icc";
        // Intent 1 is relative colorimetric in lcms2's numbering, the same one shown() uses. With
        // another intent the expected colours would not match.
        setup.intent = setup.intent_rgb = 1;
    }

    // Describes a page as a stage before the previews would hand it over. The default of 1200 x
    // 600 pixels is twice as wide as high and so gives a thumbnail of 512 x 256. All channels
    // count as colour here; a test with alpha has to lower colour_channels itself.
    static RENDEROBJECT page(SERVER_COLOURSPACE colourspace, std::size_t channels, unsigned width = 1200,
                             unsigned height = 600, double resolution = 392)
    {
        RENDEROBJECT made;
        made.colourspace = colourspace;
        made.channels = made.colour_channels = static_cast<unsigned>(channels);
        made.output = {.width = width,
                       .channels = made.channels,
                       .fill = fillcharFromColourspace(colourspace),
                       .colourspace = colourspace};
        made.width = width;
        made.height = height;
        made.x_resolution = made.y_resolution = resolution;
        return made;
    }
    // The process inks of a colour space in channel order, with gold last. The order has to match
    // the planes of the lines, because a colour belongs to the plane with the same index.
    static std::vector<CMYKCOLOUR> inksAndGold(SERVER_COLOURSPACE space)
    {
        std::vector<CMYKCOLOUR> colours;
        for (unsigned i = 0; i < NumberofBandsFromColourSpace(space); ++i) {
            colours.push_back(*KXBandTypeToColour(bandTypeFromColourspaceAndChannel(space, i)));
            // For RGB the channel is set by hand, so the three plates are told apart as red, green
            // and blue in the plate types a test reads back.
            if (space == CS_RGB) colours.back().channel = SEP_RED + i;
        }
        colours.push_back(gold);
        return colours;
    }

    // Sends the page through the stage, for a new job in that queue.
    bool run(STAGEINIT init, KXQUEUE queue, const RENDEROBJECT& producer, const SAMPLES& colour, unsigned job_flags = 0,
             unsigned job_flags2 = 0)
    {
        // Each call replaces the job, so paths a test still needs have to be copied or used before
        // the next run.
        job = {.name = "a/page", .queue = queue, .flags = job_flags, .flags2 = job_flags2};
        const auto stage = init(producer, job, setup, nullptr);
        if (!stage) return false;
        const auto painted = scanlinebufAlloc(producer.output), paper = scanlinebufAlloc(producer.output);
        const unsigned sample = painted->bytes_per_sample();
        // An empty colour skips this loop. Tests that expect the stage to be refused pass one, as
        // no line gets that far.
        for (unsigned i = 0; i < colour.size(); ++i) {
            // One fill value serves every plane, but L*a*b* paper needs 128 in a and b to be
            // neutral.
            if (producer.colourspace == CS_LAB && i) std::fill_n(paper->plane(i), producer.width, 128);
            std::copy_n(paper->plane(i), producer.width * sample, painted->plane(i));
            // Only the left half is painted. The count is in bytes, so in 16 bits both bytes of a
            // sample get the same value: 70 becomes 70 * 257, which is 70 again in 8 bits.
            std::fill_n(painted->plane(i), producer.width / 2 * sample, colour[i]);
        }
        // Lines go in strict order from 0, and the same buffer serves as input and output. The
        // upper half of the page uses the painted line and the lower half the plain one.
        for (unsigned y = 0; y < producer.height; ++y) {
            SCANLINEBUF& line = y < producer.height / 2 ? *painted : *paper;
            if (static_cast<ORDEREDSTAGE&>(*stage).ReadScanline(line, line, y)) return false;
        }
        // PostPage comes after the last line, and its failure counts as a failure of the whole
        // run.
        return stage->PostPage() == 0;
    }
    // Throws if the job has no output page, so a missing preview ends the test and is not read out
    // of bounds.
    const RIPJOBPAGE& printPreview() const { return job.output_pages.at(0); }

    PAGESETUP setup;
    KXJOB job;
};

}  // namespace

TEST(Thumbnail, fitsItsBoxWithSquarePixels)
{
    // 7200 x 3600 at 720 x 360 is ten inches each way, so it becomes a square of 384 at 38.4. The
    // strip of 10000 x 100 shrinks by 512 / 10000, which leaves 5.12 rows and so 5. One of 100000
    // x 2 would have 0.01 rows but keeps one. 64 x 64 at 10 is enlarged. A resolution of 0 counts
    // as square pixels and stays 0.
    const struct {
        unsigned width, height;
        double x_resolution, y_resolution;
        PREVIEWSIZE size;
    } cases[] = {
        {10000, 100, 100, 100, {512, 5, 5.12, 5.12}}, {7200, 3600, 720, 360, {384, 384, 38.4, 38.4}},
        {64, 64, 10, 10, {384, 384, 60, 60}},         {100000, 2, 100, 100, {512, 1, 0.512, 0.512}},
        {1024, 512, 0, 0, {512, 256, 0, 0}},
    };
    for (const auto& c : cases) {
        const PREVIEWSIZE size = thumbnailSize(c.width, c.height, c.x_resolution, c.y_resolution);
        EXPECT_EQ(size.width, c.size.width) << c.width;
        EXPECT_EQ(size.height, c.size.height) << c.width;
        EXPECT_NEAR(size.x_resolution, c.size.x_resolution, 1e-9) << c.width;
        EXPECT_NEAR(size.y_resolution, c.size.y_resolution, 1e-9) << c.width;
    }
}

// The thumbnail shows a page in the colours of the screen; the print preview keeps its plates, a second set joined with
// the first.
TEST_F(Previews, showEveryColourSpace)
{
    const SAMPLES orange = shownInk(*KXBandTypeToColour(BAND_ORANGE)), blue = shownInk(*KXBandTypeToColour(BAND_BLUE));
    const struct {
        const char* what;
        SERVER_COLOURSPACE colourspace;
        SAMPLES colour, on_screen;
        OVIMGTYPE image_type;
        std::vector<unsigned> plate_types;
        // What the print preview holds if it differs from `colour`; empty means the same numbers.
        // Two sets join as inks printed over each other, not as a sum: 128 and 128 leave 127/255
        // of 127/255 of the paper, about 63, and so give 192.
        SAMPLES kept = {};
    } cases[] = {
        {"black", CS_BLACK, {200}, {55, 55, 55}, OVIMG_TYPE_BLACK, {SEP_BLACK}},
        {"grey", CS_GREY, {200}, {200, 200, 200}, OVIMG_TYPE_GREY, {SEP_GREY}},
        {"RGB", CS_RGB, {200, 100, 0}, {200, 100, 0}, OVIMG_TYPE_RGB, {SEP_RGB}},
        {"L*a*b*", CS_LAB, {150, 160, 100}, shown(nullptr, {150, 160, 100}), OVIMG_TYPE_LAB, {SEP_LAB}},
        {"CMYK", CS_CMYK, {20, 200, 90, 30}, shownCmyk({20, 200, 90, 30}), OVIMG_TYPE_CMYK, {SEP_CMYK}},
        {"two sets",
         CS_CMYK_AND_CMYK,
         {128, 0, 0, 0, 128, 60, 0, 0},
         shownCmyk({192, 60, 0, 0}),
         OVIMG_TYPE_CMYK,
         {SEP_CMYK},
         {192, 60, 0, 0}},
        {"hexachrome", CS_HEXACHROME, {0, 0, 0, 0, 255, 0}, orange, OVIMG_TYPE_HEXACHROME, {SEP_HEXACHROME}},
        {"and a set of it",
         CS_CMYK_AND_HEXACHROME,
         {0, 0, 0, 0, 0, 0, 0, 0, 255, 0},
         orange,
         OVIMG_TYPE_HEXACHROME,
         {SEP_HEXACHROME},
         {0, 0, 0, 0, 255, 0}},
        {"CMYKRGB", CS_CMYKRGB, {0, 0, 0, 0, 0, 0, 255}, blue, OVIMG_TYPE_CMYKRGB, {SEP_CMYKRGB}},
        {"device spot", CS_CMYK, {0, 0, 0, 0, 255}, shownInk(gold), OVIMG_TYPE_SEPARATIONS, {11, 12, 13, 14, 16}},
        {"N-colour set",
         CS_CMYK_AND_NCOLOUR,
         {0, 0, 0, 0, 0, 0, 0, 0, 255},
         orange,
         OVIMG_TYPE_SEPARATIONS,
         {14, 11, 12, 13, 16},
         {0, 0, 0, 0, 255}},
        {"and CMYK beside it",
         CS_CMYK_AND_NCOLOUR,
         {20, 200, 90, 30, 0, 0, 0, 0, 0},
         shownCmyk({20, 200, 90, 30}),
         OVIMG_TYPE_SEPARATIONS,
         {14, 11, 12, 13, 16},
         {30, 20, 200, 90, 0}},
        {"plates", CS_SEPARATIONS, {0, 0, 0, 0, 255}, shownInk(gold), OVIMG_TYPE_NCOLOUR, {11, 12, 13, 14, 16}},
        {"plates of RGB", CS_RGB_SEPARATIONS, {200, 100, 0, 255}, {200, 100, 0}, OVIMG_TYPE_NCOLOUR, {3, 4, 5, 16}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        RENDEROBJECT producer = page(c.colourspace, c.colour.size());
        // Every page gets a list of colours, but RGB separations need the RGB one, so that their
        // fourth plane and not their fifth is gold.
        producer.colours = inksAndGold(c.colourspace == CS_RGB_SEPARATIONS ? CS_RGB : CS_CMYK);
        if (c.colourspace == CS_CMYK && c.colour.size() > 4) producer.device_spots = {gold};
        // The N-colour cases take their inks from these bands. Black comes first, so CMYK of 20,
        // 200, 90, 30 is kept as 30, 20, 200, 90 with 0 for orange. White is listed but gets no
        // plate: the second set has five planes.
        producer.colourspace_paper_profile.emplace();
        for (const BANDTYPE ink : {BAND_BLACK, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW, BAND_ORANGE, BAND_WHITE})
            producer.colourspace_paper_profile->bands.push_back({.band_type = ink});
        // Used for three thumbnails of the same page, which have to agree whichever way they were
        // made.
        const auto expectThumbnail = [&](const std::string& path) {
            const PICTURE thumbnail(path);
            EXPECT_EQ(std::pair(thumbnail.header.width, thumbnail.header.height), std::pair(512u, 256u));
            EXPECT_TRUE(near(thumbnail.inside(), c.on_screen));
            EXPECT_TRUE(near(thumbnail.beside(), white));
            EXPECT_TRUE(near(thumbnail.below(), white));
        };
        ASSERT_TRUE(run(previewInit, QUEUE_IMAGE, producer, c.colour));
        expectThumbnail(job.imaged_preview);

        ASSERT_TRUE(run(printPreviewInit, QUEUE_RENDER, producer, c.colour, JOB_NO_SEPARATIONS));
        expectThumbnail(job.rendered_preview);
        const PICTURE copy(printPreview().files.at(0).path);
        EXPECT_EQ(copy.header.image_type, c.image_type);
        // Compared exactly, unlike the thumbnail: plates are only made smaller, never converted,
        // and the pixel lies in an even area.
        EXPECT_EQ(copy.inside(), c.kept.empty() ? c.colour : c.kept);
        std::vector<unsigned> types;
        for (const PAGEFILETYPE& plate : printPreview().files[0].plates) types.push_back(plate.code);
        EXPECT_EQ(types, c.plate_types);

        // A job without an imaged page gets a new thumbnail from there.
        const std::string before = job.imaged_preview;
        ASSERT_EQ(KXGeneratePreview(job, setup), 0);
        expectThumbnail(job.imaged_preview);
        EXPECT_FALSE(std::filesystem::exists(before));
    }
}

TEST_F(Previews, printPreviewsHaveAtMostTheirResolution)
{
    // The size follows from the inches: 7200 pixels at 720 are ten inches, which makes 1500 at
    // 150. Each direction is worked out alone, so 1000 rows at 100 are enlarged to 1500 if the
    // other direction is reduced. If both are coarser than the limit, the page keeps its size. A
    // limit of 1 means none: 600 x 400 stays as it is.
    const struct {
        const char* what;
        double most;
        unsigned width, height;
        double x_resolution, y_resolution;
        unsigned bits, to_width, to_height;
    } cases[] = {
        {"reduced", 150, 7200, 7200, 720, 720, 8, 1500, 1500},
        {"in one direction enlarged", 150, 7200, 1000, 720, 100, 8, 1500, 1500},
        {"16 bits", 150, 1440, 1440, 720, 720, 16, 300, 300},
        {"coarser already", 150, 1000, 1000, 100, 100, 8, 1000, 1000},
        {"no limit", 1, 600, 400, 720, 720, 8, 600, 400},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        SYSTEMSETTINGS settings;
        settings.max_preview_resolution = c.most;
        // Only the 16 bit case goes without smaller levels, so the table covers both settings.
        settings.multiresolution = c.bits == 8;
        // These settings outlive the run and are not part of the job, so they have to be set
        // before the stage is made.
        setImagingSettings(settings);
        RENDEROBJECT producer = page(CS_GREY, 1, c.width, c.height, c.x_resolution);
        producer.y_resolution = c.y_resolution;
        producer.output.bits = c.bits;
        ASSERT_TRUE(run(printPreviewInit, QUEUE_RENDER, producer, {70}));
        const std::string& path = printPreview().files.at(0).path;
        EXPECT_EQ(std::pair(printPreview().width, printPreview().height), std::pair(c.to_width, c.to_height));
        // Asks for level 1 of the file. It is narrower than the full picture only if smaller
        // levels were stored.
        EXPECT_EQ(OVIMG_Header(*OVIMG_Open(path, 1)).width < c.to_width, settings.multiresolution != 0)
            << "smaller levels";
        // Grey has to come through untouched in both pictures, whether reduced, enlarged or cut
        // from 16 to 8 bits, so the first sample is compared exactly.
        for (const PICTURE& picture : {PICTURE(path), PICTURE(job.rendered_preview)}) {
            EXPECT_EQ(picture.inside()[0], 70);
            EXPECT_EQ(picture.beside()[0], 255);
            EXPECT_EQ(picture.below()[0], 255);
        }
    }
    // Puts the defaults back, or later tests would work with the last limit of the table.
    setImagingSettings({});
}

TEST_F(Previews, separatedPagesAreShownAsTheyWillBePrinted)
{
    // A single plate and a full set: the first is shown as black even though its ink is gold, the
    // second in the colours of its inks.
    RENDEROBJECT film = page(CS_SEPARATIONS, 1), plates = page(CS_SEPARATIONS, 5);
    film.colours = {gold};
    plates.colours = inksAndGold(CS_CMYK);
    ASSERT_TRUE(run(printPreviewInit, QUEUE_RENDER, film, {255}));
    EXPECT_EQ(PICTURE(job.rendered_preview).inside(), (SAMPLES{0, 0, 0})) << "a film is black";
    // The colour space of the setup must not change how the plates look, so both give the same
    // gold.
    for (const SERVER_COLOURSPACE space : {CS_CMYK, CS_RGB}) {
        setup.colourspace = space;
        ASSERT_TRUE(run(printPreviewInit, QUEUE_RENDER, plates, {0, 0, 0, 0, 255}));
        // near() also compares the number of samples, so this shows that the print preview itself
        // holds three channels of screen colour here and not five plates.
        EXPECT_TRUE(near(PICTURE(printPreview().files.at(0).path).inside(), shownInk(gold))) << space;
    }
    // With no colours listed, nothing says what the five planes are, so the page is refused.
    plates.colours.clear();
    EXPECT_FALSE(run(printPreviewInit, QUEUE_RENDER, plates, {}));
    EXPECT_EQ(lastError(), "Encountered multiple separations. Not supported");
}

TEST_F(Previews, showLightInksOfThePrinterAsTints)
{
    RENDEROBJECT plates = page(CS_SEPARATIONS, 5);
    plates.colours = inksAndGold(CS_CMYK);
    // Grey takes the place of gold. It can be seen as an ink of its own or as a tint of black.
    plates.colours.back() = *KXBandTypeToColour(BAND_GREY);
    // With this flag the inks count as the printer's, and full grey is shown like 115 of 255
    // black, about 45 %. The run below has the same plates without the flag and shows the grey by
    // its own L*a*b* values.
    ASSERT_TRUE(run(previewInit, QUEUE_IMAGE, plates, {0, 0, 0, 0, 255}, 0, JOB2_DRAXEL_NEST));
    EXPECT_TRUE(near(PICTURE(job.imaged_preview).inside(), shownCmyk({0, 0, 0, 115})));
    ASSERT_TRUE(run(previewInit, QUEUE_IMAGE, plates, {0, 0, 0, 0, 255}));
    EXPECT_TRUE(near(PICTURE(job.imaged_preview).inside(), shownInk(plates.colours.back()))) << "a document's own";
}

TEST_F(Previews, followAlphaAndEmbeddedProfiles)
{
    RENDEROBJECT clear = page(CS_CMYK, 5);
    // The fifth plane is alpha, so it must not be counted as an ink.
    clear.colour_channels = 4;
    clear.output.flags = 0x180;
    // The inks are already multiplied by alpha: 128 of magenta at an alpha of 128 is full magenta
    // that covers half. So the expected RGB is that of 255 magenta, halved, with 128 kept as
    // alpha.
    ASSERT_TRUE(run(previewInit, QUEUE_ASSET, clear, {0, 128, 0, 0, 128}));
    const SAMPLES magenta = shownCmyk({0, 255, 0, 0});
    const PICTURE thumbnail(job.imaged_preview);
    EXPECT_TRUE(near(thumbnail.inside(), {magenta[0] / 2, magenta[1] / 2, magenta[2] / 2, 128}));
    // Clear parts must stay 0 in all four channels. White here would hide whatever lies under the
    // picture.
    EXPECT_EQ(thumbnail.beside(), (SAMPLES{0, 0, 0, 0})) << "premultiplied like the page";

    // Without a profile the numbers go to the screen as they are; with one they have to match what
    // lcms2 makes of the same profile.
    const struct {
        SERVER_COLOURSPACE space;
        std::vector<std::uint8_t> colour;
        const char* profile;
        SAMPLES without;
    } cases[] = {
        {CS_RGB, {180, 100, 60}, "/usr/share/color/icc/ghostscript/a98.icc", {180, 100, 60}},
        {CS_GREY, {100}, "/usr/share/color/icc/ghostscript/ps_gray.icc", {100, 100, 100}},
    };
    for (const auto& c : cases) {
        std::ifstream file(c.profile, std::ios::binary);
        const KXSHAREDBYTES document(std::vector<unsigned char>{std::istreambuf_iterator<char>(file), {}});
        RENDEROBJECT photograph = page(c.space, c.colour.size());
        for (const bool honoured : {false, true}) {
            // The page keeps the profile once it is set, so the turn without one has to come
            // first.
            if (honoured) photograph.icc_profile = document;
            ASSERT_TRUE(run(printPreviewInit, QUEUE_RENDER, photograph, {c.colour.begin(), c.colour.end()}));
            EXPECT_TRUE(
                near(PICTURE(job.rendered_preview).inside(), honoured ? shown(c.profile, c.colour) : c.without));
            // The print preview keeps the page's own numbers, so it must carry the profile that
            // explains them, and none if the page had none.
            EXPECT_EQ(static_cast<bool>(PICTURE(printPreview().files.at(0).path).header.icc_profile), honoured);
        }
    }
}

TEST_F(Previews, failWithTheirReason)
{
    // Each message is read straight after its failure, before another call can replace it. The
    // colours are empty because no line should be reached.
    EXPECT_FALSE(run(previewInit, QUEUE_PRINT, page(CS_RGB, 3), {}));
    EXPECT_EQ(lastError(), "Job queue 3 is not valid for thumbnail generation");
    EXPECT_FALSE(run(previewInit, QUEUE_IMAGE, page(CS_SIX_COLOUR, 6), {}));
    EXPECT_EQ(lastError(), "Unknown colourspace Six colour encountered");
    // Works on the job the refused run above left behind, which has a name but no imaged page.
    EXPECT_EQ(KXGeneratePreview(job, setup), -1);
    EXPECT_EQ(lastError(), "job a/page contains no imaged pages");

    RENDEROBJECT plates = page(CS_SEPARATIONS, 1);
    plates.colours = {gold};
    // A key for which no curve can be loaded. The page has to be refused for it and not shown
    // without the curve.
    plates.colours[0].dotgain_key = KXKEY_ELEMENT{1, 2};
    EXPECT_FALSE(run(previewInit, QUEUE_IMAGE, plates, {}));
    EXPECT_EQ(lastError(), "Cannot load requested dotgain curve");
}
