// Stages that change a page, each on a small page whose pixels are known.

#include "kxlib/files/files.h"
#include "kxlib/plugins/table.h"
#include "shared/render/steps/image_job.h"
#include "shared/render/steps/render_job.h"
#include "shared/render/stages/stages.h"
#include "tests/support/render_fixture.h"
#include "shared/render/testing/painted.h"
#include "shared/render/testing/profiles.h"

namespace {

using BYTES = std::vector<std::uint8_t>;

// Stands at the head of each test pipeline and makes up its lines instead of reading them. It can
// be copied, which sourceInit relies on to start each run from the same prepared page.
struct SOURCE final : ORDEREDSTAGE {
    int ReadScanline(const SCANLINEBUF&, SCANLINEBUF& output, unsigned line) override
    {
        // Without a tone function the painted page is used. A tone function writes one byte per
        // pixel, so it suits pages of 8 bits.
        if (!tone) return page.paint(output, line), 0;
        for (unsigned channel = 0; channel < output.channels; ++channel)
            for (unsigned x = 0; x < output.width; ++x) output.plane(channel)[x] = tone(x, line, channel);
        return 0;
    }
    PAINTEDPAGE page;
    std::uint8_t (*tone)(unsigned x, unsigned y, unsigned channel) = nullptr;  // in place of the painted page
};
// Appends whole lines, with their planes one after the other. In an 8-bit result, the sample x of
// a plane in line y is therefore at (y * planes + plane) * width + x, which is how the tests below
// find their pixels.
struct KEEPER final : ORDEREDSTAGE {
    int ReadScanline(const SCANLINEBUF& input, SCANLINEBUF&, unsigned) override
    {
        return kept.insert(kept.end(), input.pixels, input.pixels + input.bytes_per_line()), 0;
    }
    BYTES kept;
};

// A test calls page first, may then adjust prepared, and calls run last. Several runs can follow
// one page call.
class Effects : public Installation {
protected:
    // A source, the stage, then one that keeps what comes out. The result: lines times width times planes.
    static inline SOURCE prepared;
    static std::unique_ptr<RENDEROBJECT> sourceInit(const RENDEROBJECT&, KXJOB&, PAGESETUP&,
                                                    std::unique_ptr<RENDEROBJECT>)
    {
        // A copy, so that the run leaves prepared as it was.
        return std::make_unique<SOURCE>(prepared);
    }
    static std::unique_ptr<RENDEROBJECT> keeperInit(const RENDEROBJECT& producer, KXJOB&, PAGESETUP&,
                                                    std::unique_ptr<RENDEROBJECT>)
    {
        auto keeper = std::make_unique<KEEPER>();
        CopyRenderPipelineParameters(*keeper, producer);
        keeper->only_looks = true;
        return keeper;
    }
    static int always(const KXJOB&, const PAGESETUP&) { return 1; }

    static void page(unsigned width, unsigned height, SERVER_COLOURSPACE colourspace, unsigned channels,
                     unsigned bits = 8)
    {
        // Forgets the tone, colours, paper profile and flags of an earlier page, so a test has to
        // set its own after this call, not before.
        prepared = {};
        prepared.page = PAINTEDPAGE(std::to_string(width) + ' ' + std::to_string(height), 0);
        prepared.width = width;
        prepared.height = height;
        prepared.x_resolution = prepared.y_resolution = 100;
        prepared.colourspace = colourspace;
        // Counts all channels as colours. A test with alpha, or with several bit planes for one
        // plate, corrects one of the two numbers afterwards.
        prepared.channels = prepared.colour_channels = channels;
        prepared.output = {.width = width, .bits = bits, .channels = channels, .colourspace = colourspace};
    }
    // Empty when a stage fails.
    BYTES run(STAGEINIT init, PAGESETUP setup, KXJOB job = {})
    {
        // The tested stage stands alone between source and keeper, and all three conditions are
        // met for any job, so nothing else can change the pixels.
        const STAGEROW rows[] = {
            {sourceInit, always, "source"}, {init, always, "stage"}, {keeperInit, always, "keeper"}};
        ABORTFLAG abort = 0;
        RENDERPIPELINE pipeline(rows, job, setup, abort);
        // The page has to be set up before it can run. Either step failing gives an empty result,
        // which can't be mistaken for a page because the pages here have pixels.
        if (pipeline.initPage(job, setup) || pipeline.runPage(job)) return {};
        // The keeper took these over from the tested stage, so they are the size after its change.
        width = pipeline.stages.back()->width;
        height = pipeline.stages.back()->height;
        // The cast holds because the keeper is the last row. The bytes are copied out before the
        // pipeline goes away.
        return static_cast<KEEPER&>(*pipeline.stages.back()).kept;
    }
    unsigned width = 0, height = 0;
};

// What the painted page holds at a pixel of an 8-bit plate: x = 3, y = 2 in channel 1 gives 3 * 2
// + 2 = 8. Sums above 255 wrap around as bytes do.
std::uint8_t painted(unsigned x, unsigned y, unsigned channel = 0)
{
    return static_cast<std::uint8_t>(x * (channel + 1) + y);
}
constexpr unsigned square = 32;  // of one tone
// Six squares in a row and six rows give 36 tones in steps of 7, from 0 to 245; the channel adds
// its number, so plates can be told apart. At x = 40, y = 70 it is 7 * (1 + 6 * 2) = 91.
std::uint8_t squares(unsigned x, unsigned y, unsigned channel)
{
    return static_cast<std::uint8_t>(7 * (x / square + 6 * (y / square)) + channel);
}

}  // namespace

TEST_F(Effects, pluginsChangeThePage)
{
    // The test plug-ins lie in a folder beside the running program, so the test doesn't depend on
    // the working directory.
    const std::filesystem::path plugins = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "effects";
    // Fills the table that the stage searches by file name and takes its directory from.
    rendereffects = {plugins.string(), KXGetPluginList<RENDEREFFECTINFO>(plugins.string(), "RenderEffectGetInfo")};
    PAGESETUP setup = pagesetup("contone");
    // The first plug-in isn't among those found, so the stage has to pass over it and still run
    // the second.
    setup.render_effects = {{.plugin_file_name = "unknown.so"}, {.plugin_file_name = "frame.so"}};
    page(20, 30, CS_CMYK, 4);

    // The runs on this setup differ just in the name of the job, and the plug-in's behaviour
    // changes with it.
    const BYTES framed = run(renderEffectInit, setup, {.name = "frame"});
    // Three pixels on the left and right make 20 into 26, two lines above and below make 30 into
    // 34.
    ASSERT_EQ(framed.size(), 26u * 34 * 4);
    for (unsigned y = 0; y < 34; ++y)
        for (unsigned x = 0; x < 26; ++x) {
            const bool inside = x >= 3 && x < 23 && y >= 2 && y < 32;
            // Looks at plane 1 of 4. Inside the frame the page has moved by 3 and 2, so x = 3, y =
            // 2 must show the page's first pixel; the frame itself is 200.
            ASSERT_EQ(framed[(y * 4 + 1) * 26 + x], inside ? painted(x - 3, y - 2, 1) : 200) << x << ", " << y;
        }
    PAGESETUP twice = setup;
    // The second effect gets the framed page as its input and frames that again: 26 grows to 32
    // and 34 to 38, and the page now starts at 6 and 4.
    twice.render_effects.push_back({.plugin_file_name = "frame.so"});
    const BYTES doubled = run(renderEffectInit, twice, {.name = "frame"});
    ASSERT_EQ(doubled.size(), 32u * 38 * 4);
    for (unsigned y = 0; y < 38; ++y)
        for (unsigned x = 0; x < 32; ++x) {
            const bool inside = x >= 6 && x < 26 && y >= 4 && y < 34;
            ASSERT_EQ(doubled[(y * 4 + 1) * 32 + x], inside ? painted(x - 6, y - 4, 1) : 200)
                << "a frame around the frame: " << x << ", " << y;
        }
    const BYTES halved = run(renderEffectInit, setup, {.name = "half"});
    ASSERT_EQ(halved.size(), 20u * 15 * 4);
    EXPECT_EQ(halved[14 * 20 * 4], painted(0, 29));

    const BYTES same = run(renderEffectInit, setup, {.name = "idle"});
    ASSERT_EQ(same.size(), 20u * 30 * 4);
    EXPECT_EQ(same[29 * 20 * 4 + 5], painted(5, 29));
    // This name makes the stage fail, and the empty result shows it.
    EXPECT_TRUE(run(renderEffectInit, setup, {.name = "big"}).empty());

    KXJOB draxel{.name = "frame"};
    // Makes it a job of the kind for which the stage removes effects that don't carry the matching
    // flag. The name would ask for a frame, yet the result has to equal the idle run.
    draxel.draxel_frame.emplace();
    EXPECT_EQ(run(renderEffectInit, setup, draxel), same) << "the plug-in isn't made for it";
}

// Plates find their press ink by name; one that the press doesn't have follows them, an ink without a plate stays
// empty.
TEST_F(Effects, platesAreSortedLikeThePressInks)
{
    // A profile of five colours, which makes the press a multicolour one whose inks have to be
    // known by name.
    TESTPROFILE::save("lib/icc/press.icc", cmsSig5colorData, 5);
    PAGESETUP setup = pagesetup("contone");
    setup.press_profile = "press.icc";
    // Runs a page of one line with a plate for each name and tells which plate ended up in each
    // output plane. Plate n, counted from 0, holds n + 1 at pixel 1, so a 0 in the result stands
    // for an ink without a plate.
    const auto sorted = [&](const std::vector<std::string>& names) {
        page(20, 1, CS_SEPARATIONS, static_cast<unsigned>(names.size()));
        for (const std::string& name : names) prepared.colours.push_back({.name = name});
        const BYTES line = run(NColourShufflePlatesInit, setup);
        BYTES planes;  // pixel 1 of a painted plate holds its number, from 1
        // Starts at pixel 1 and goes on by 20, the width, to meet the same pixel in each plane.
        for (std::size_t i = 1; i < line.size(); i += 20) planes.push_back(line[i]);
        return planes;
    };
    // No ink list has been stored yet, so the stage has nothing to match the names with and has to
    // fail.
    EXPECT_EQ(sorted({"Cyan"}), BYTES{});
    EXPECT_TRUE(lastError().starts_with("You have selected a multicolour ICC profile"));

    std::vector<KXCOMBOCOLOUR> inks = {
        {.name = "cyan"}, {.name = "magenta"}, {.name = "yellow"}, {.name = "black"}, {.name = "orange"}};
    // Listed but not a press ink, so its plate must be handled like one that the press doesn't
    // have.
    inks.push_back({.name = "varnish", .flags = COLOUR_NOT_PRESS});
    setup.press_inks_key = KXPutNewDBFile<TYPE_KXCOMBOCOLOUR>("press", inks)->key;
    // Gold to Varnish are plates 1 to 5. Cyan takes 3, magenta and yellow stay 0, black takes 4
    // and orange 2, as capitals and the trailing space don't count. Gold and Varnish follow in the
    // order they came in.
    EXPECT_EQ(sorted({"Gold", "Orange ", "Cyan", "BLACK", "Varnish"}), (BYTES{3, 0, 0, 4, 2, 1, 5}));
    // Both names mean the same ink once capitals are ignored, and one plane can't take two plates.
    EXPECT_EQ(sorted({"Cyan", "cyan"}), BYTES{});
    EXPECT_EQ(lastError(), "2 input plates map to the same process channel cyan");
    page(20, 1, CS_RGB, 3);
    // Twenty pixels in three planes: the RGB page comes through in its full size though it has no
    // names to sort.
    EXPECT_EQ(run(NColourShufflePlatesInit, setup).size(), 60u) << "light passes";
}

// One separation is printed with the chosen inks.
TEST_F(Effects, screenPrinting)
{
    // 1 the film, -1 its negative, else the byte
    const struct {
        const char* what;
        SERVER_COLOURSPACE colourspace;
        // Bit n chooses plane n: 4 is the third plane, 2 the second. Zero leaves the choice to the
        // stage, which the cases expect to be the first plane of CMYK and all three of RGB.
        unsigned mask;
        unsigned simulated;
        // What each output plane must hold. For light, 255 means no ink, so planes that weren't
        // chosen are full there but 0 in CMYK.
        std::vector<int> planes;
    } cases[] = {
        {"yellow", CS_CMYK, 4, 0, {0, 0, 1, 0}},
        {"no choice", CS_CMYK, 0, 0, {1, 0, 0, 0}},
        {"light", CS_RGB, 0, 0, {-1, -1, -1}},
        {"one light", CS_RGB, 2, 0, {255, -1, 255}},
        {"screened already", CS_RGB, 2, 8, {255, 1, 255}},
    };
    PAGESETUP setup = pagesetup("contone");
    setup.options2 |= OPTION2_SCREENPRINT;
    for (const auto& c : cases) {
        setup.colourspace = c.colourspace;
        setup.screenprint_mask = c.mask;
        setup.simulated_screening_method = c.simulated;
        page(20, 3, CS_SEPARATIONS, 1);
        const BYTES printed = run(screenprintInit, setup);
        ASSERT_EQ(printed.size(), 20 * 3 * c.planes.size()) << c.what;
        for (unsigned plane = 0; plane < c.planes.size(); ++plane)
            for (unsigned x = 0; x < 20; ++x) {
                const int film = painted(x, 2), wanted = c.planes[plane];
                // Checks the last of the three lines, which starts after 2 lines of all planes. At
                // x = 5 the film is 5 + 2 = 7 and its negative 248.
                ASSERT_EQ(printed[(2 * c.planes.size() + plane) * 20 + x], wanted == 1    ? film
                                                                           : wanted == -1 ? 255 - film
                                                                                          : wanted)
                    << c.what << ", plane " << plane;
            }
    }
    // Two plates at once can't be one film, so the stage must refuse them.
    page(20, 3, CS_SEPARATIONS, 2);
    EXPECT_TRUE(run(screenprintInit, setup).empty());
}

// Every plate of a page becomes a job and a film, black like the others. A grey page is the film of its black ink.
TEST_F(Effects, eachPlateIsPrintedAsAFilm)
{
    PAGESETUP setup = pagesetup("contone");
    setup.options2 |= OPTION2_SCREENPRINT;
    // Chooses plane 1 for the ink, which is where the films are looked up below.
    setup.screenprint_mask = 2;
    const struct {
        const char* page;
        // Half opacity halves the ink and rounds up: 38 becomes 19 and 45 becomes 23. The negative
        // is 255 minus that, and a grey page turns its light into ink in the same way, 255 - 38.
        std::vector<int> films;  // the ink of a pixel on each
        unsigned look = 0;
    } cases[] = {
        {"20 3", {38, 45, 52, 59}},
        {"20 3 alpha", {19, 23, 26, 30}},  // half transparent
        {"20 3 alpha", {255 - 19, 255 - 23, 255 - 26, 255 - 30}, OPTION1_NEGATIVE},
        {"20 3 grey", {255 - 38}},
    };
    JOBSLOT slot;
    for (const auto& c : cases) {
        setup.options1 = c.look;
        // Stored again in each round, since the job names its page setup by key and the look has
        // just changed.
        KXPutDBFileUsingKey<TYPE_PAGESETUP>(setup.key, setup);
        // The document is one line of text that describes the painted page, written to the working
        // directory under the name the job gives as its received file.
        std::ofstream("shirt") << c.page << '\n';
        KXJOB job{.name = "shirt",
                  .id = AllocateJobNo(),
                  .status = JOBSTATUS_ACTIVE,
                  .queue = QUEUE_IMAGE,
                  .pagesetup_key = setup.key};
        job.type = PAINTED_DOCUMENT;
        job.input_pages = {{.received_files = {{.path = "shirt"}}}};
        KXSTEPLOG log(job.id);
        // Both steps must give 0. If queueing fails, the image step isn't run.
        ASSERT_EQ(KXJobAddToQueue(job) || ImageJob(job, slot, log), 0);
        // A page of several plates has a render job of its own ahead of the films. The grey page
        // skips this, as its first job in the queue is already the film.
        if (c.films.size() > 1) {
            job = *KXJobGetNextJob(QUEUE_RENDER);
            ASSERT_EQ(RenderJob(job, slot.abort_flag, log), 0);
        }
        // The films have to come out of the queue in the order of the plates, or the tones
        // wouldn't match.
        for (const int tone : c.films) {
            job = *KXJobGetNextJob(QUEUE_RENDER);
            ASSERT_EQ(RenderJob(job, slot.abort_flag, log), 0) << job.name << ": " << lastError();
            std::ifstream file(KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT)->files.at(0).path,
                               std::ios::binary);
            const BYTES film{std::istreambuf_iterator<char>(file), {}};
            // Twenty pixels by three lines in four inks of one byte each.
            ASSERT_EQ(film.size(), 20u * 3 * 4) << job.name;
            for (unsigned ink = 0; ink < 4; ++ink)
                EXPECT_EQ(film[ink * 20 + 7], ink == 1 ? tone : 0) << c.page << ", " << job.name;
        }
    }
}

// A dot of any size becomes the plate's only one.
TEST_F(Effects, screenPrintingWithDots)
{
    // Builds a band of two bits per pixel whose second dot value is the given one, so tests can
    // vary the number of levels and the dot by themselves.
    const auto band = [](std::uint16_t levels, std::uint16_t dot) {
        return PAPERPROFILEBAND{.bits = 2, .levels = levels, .tone_values = {0, 1}, .dot_values = {0, dot}};
    };
    PAGESETUP setup = pagesetup("dots");
    setup.options2 |= OPTION2_SCREENPRINT;
    setup.screenprint_mask = 2;
    page(16, 1, CS_SEPARATIONS, 1, 1);
    // One plate, but two bit planes for it, so channels rises to 2 while colour_channels stays 1.
    prepared.output.channels = 2;
    prepared.paper_profile = PAPERPROFILE{.bands = {band(2, 3), band(2, 3), band(2, 2)}};
    // Sixteen pixels of one bit are 2 bytes, and there are two planes. The line is painted here as
    // well, so the test knows which dots go into the stage.
    BYTES source(4);
    SCANLINEBUF line = prepared.output;
    line.pixels = source.data();
    prepared.page.paint(line, 0);
    const BYTES printed = run(screenprintInit, setup);
    // Three bands of two planes each, with 2 bytes in a plane. The mask picks the second band, so
    // its planes are bytes 4 to 7.
    ASSERT_EQ(printed.size(), 12u);
    for (unsigned x = 0; x < 2; ++x) {
        // A pixel with a bit in either source plane has a dot. The band's dot value is 3, binary
        // 11, so that dot must appear in both output planes.
        EXPECT_EQ(printed[4 + x], source[x] | source[2 + x]);
        EXPECT_EQ(printed[6 + x], source[x] | source[2 + x]);
    }
    // The planes of the first and third bands, which the mask leaves out.
    for (const unsigned empty : {0, 1, 2, 3, 8, 9, 10, 11}) EXPECT_EQ(printed[empty], 0) << empty;
    // With four levels the chosen band has more than one dot size, so there is no single dot to
    // turn the film into and the stage has to fail.
    prepared.paper_profile->bands[1] = band(4, 1);
    EXPECT_TRUE(run(screenprintInit, setup).empty()) << "more than one size";
}

// A shadow of solid ink that is more and more opaque: the dots follow its opacity.
TEST_F(Effects, screensLayWhatIsTransparentOnPaper)
{
    constexpr unsigned size = 6 * square;
    // Two screening methods that give bits, then a simulated screen that gives bytes; the last
    // value, when not 0, selects the simulation.
    for (const auto& [driver, method, simulated] : {std::tuple{"dots", 3, 0u}, {"dots", 8, 0u}, {"contone", 0, 3u}}) {
        PAGESETUP setup = pagesetup(driver);
        setup.screening_method = method;
        setup.simulated_screening_method = simulated;
        setup.default_ruling = 25;
        page(size, size, CS_SEPARATIONS, 2);
        // The second channel is alpha, so it doesn't count as a colour. The flag below tells the
        // stage the same.
        prepared.colour_channels = 1;
        prepared.output.flags = SCANLINE_ALPHA;
        // The ink is solid all over and just its opacity changes from square to square, so the
        // dots have to come from the alpha channel.
        prepared.tone = [](unsigned x, unsigned y, unsigned channel) {
            return channel ? squares(x, y, 0) : std::uint8_t{255};
        };
        prepared.paper_profile =
            PAPERPROFILE{.bands = {{.bits = 1, .levels = 2, .tone_values = {0, 1}, .dot_values = {0, 1}}}};
        const BYTES out = run(screeningInit, setup);
        // 192 x 192 pixels give 36864 bytes when simulated and 4608 as bits; a plane for alpha
        // would double that.
        ASSERT_EQ(out.size(), size * size / (simulated ? 1 : 8)) << "one plane, without alpha";
        for (unsigned top = 0; top < size; top += square)
            for (unsigned left = 0; left < size; left += square) {
                double printed = 0;
                for (unsigned y = top; y < top + square; ++y)
                    for (unsigned x = left; x < left + square; ++x)
                        printed += simulated ? out[y * size + x] / 255 : out[(y * size + x) / 8] >> (7 - x % 8) & 1;
                // A square has 1024 pixels, so the share of dots may miss the tone by about 12 of
                // them.
                EXPECT_NEAR(printed / (square * square), squares(left, top, 0) / 255.0, 0.012)
                    << "method " << method << " at " << left << ", " << top;
            }
    }
}

// The threshold matrix counts on dots of ink that spread.
TEST_F(Effects, aPageOfLightIsScreenedLikeItsInk)
{
    constexpr unsigned size = 6 * square;
    PAGESETUP setup = pagesetup("contone");
    setup.simulated_screening_method = 7;
    // Runs the same screen on one channel, with the colour space and the tones as the difference
    // between the two calls.
    const auto printed = [&](SERVER_COLOURSPACE colourspace, std::uint8_t (*tone)(unsigned, unsigned, unsigned)) {
        page(size, size, colourspace, 1);
        prepared.tone = tone;
        prepared.paper_profile = PAPERPROFILE{.bands = {{.bits = 8}}};
        return run(screeningInit, setup);
    };
    const BYTES ink = printed(CS_BLACK, squares);
    // The grey page is the exact opposite of the ink page, tone for tone, so both describe the
    // same amount of ink.
    BYTES light = printed(CS_GREY, [](unsigned x, unsigned y, unsigned channel) {
        return static_cast<std::uint8_t>(255 - squares(x, y, channel));
    });
    // Turns light back into ink; after that the two results have to agree in each byte, not just
    // on average.
    for (std::uint8_t& sample : light) sample ^= 255;
    ASSERT_EQ(ink.size(), size * size);
    EXPECT_TRUE(ink == light);
}

// Dots of one and of several sizes, and screens simulated for a printer that takes tones: averaged over squares they
// are the page.
TEST_F(Effects, screensKeepTheTones)
{
    constexpr unsigned size = 6 * square;
    const PAPERPROFILEBAND one{.bits = 1, .levels = 2, .tone_values = {0, 1}, .dot_values = {0, 1}};
    // Three dot sizes in two bits. The tones aren't evenly spaced, so a screen that counted a dot
    // by its number instead of its tone would miss the averages below.
    const PAPERPROFILEBAND three{.bits = 2, .levels = 4, .tone_values = {0, 0.3, 0.6, 1}, .dot_values = {0, 1, 2, 3}};
    const struct {
        const char *what, *driver;
        int method;
        unsigned simulated;
    } cases[] = {
        {"error diffusion", "dots", 3, 0},
        {"clustered dots", "dots", 8, 0},
        {"simulated", "contone", 0, 3},
    };
    for (const auto& c : cases) {
        PAGESETUP setup = pagesetup(c.driver);
        setup.screening_method = c.method;
        setup.simulated_screening_method = c.simulated;
        setup.default_ruling = 25;  // dots of 4 pixels
        page(size, size, CS_SEPARATIONS, 3);
        prepared.tone = squares;
        // The plates need 1, 2 and 1 planes. The wide one stands in the middle, so the third plate
        // is right just when the planes before it are counted properly.
        prepared.paper_profile = PAPERPROFILE{.bands = {one, three, one}};
        const BYTES out = run(screeningInit, setup);
        const bool dots = !c.simulated;
        // Dots take 24 bytes for each of the four planes, 96 in all; the simulated screen gives
        // one byte per pixel and plate, 576.
        const std::size_t line = dots ? size / 8 * 4 : size * 3;
        ASSERT_EQ(out.size(), line * size) << c.what;
        const auto tone = [&](unsigned x, unsigned y, unsigned plate) {
            const std::uint8_t* const from = &out[line * y];
            if (!dots) return from[plate * size + x] / 255.0;
            const auto bit = [&](unsigned plane) { return from[plane * size / 8 + x / 8] >> (7 - x % 8) & 1; };
            // The middle plate has its low bit in plane 1 and its high bit in plane 2: bits 0 and
            // 1 make level 2, a tone of 0.6. The first plate is plane 0, and the last is plane 3,
            // not 2.
            return plate == 1 ? three.tone_values[static_cast<std::size_t>(bit(1) + 2 * bit(2))]
                              : static_cast<double>(bit(plate ? 3 : 0));
        };
        for (unsigned plate = 0; plate < 3; ++plate)
            for (unsigned top = 0; top < size; top += square)
                for (unsigned left = 0; left < size; left += square) {
                    // Sums the tones of the dots over one square. The average must come back to
                    // the tone of the page, which also differs by 1 from plate to plate.
                    double printed = 0;
                    for (unsigned y = top; y < top + square; ++y)
                        for (unsigned x = left; x < left + square; ++x) printed += tone(x, y, plate);
                    EXPECT_NEAR(printed / (square * square), squares(left, top, plate) / 255.0, 0.012)
                        << c.what << ", plate " << plate << " at " << left << ", " << top;
                }
    }
}
