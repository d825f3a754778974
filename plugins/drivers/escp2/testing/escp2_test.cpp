/*
 * Prints small pages through the built driver libraries and compares the bytes they write with
 * known ones. A test stores options with pagesetupWith(), calls printPage() or an entry point of
 * the library, and lets ESCP2READER take the stream apart into commands and bands. Expected
 * parameters are written as hex text, with "-" for a command that is absent. Options are changed
 * by pairs of gadget number and value, so the numbers in the tables are those of the driver's
 * option list. Errors are checked through the text of lastError().
 */
#include "plugins/drivers/escp2/testing/fixture.h"

#include <algorithm>

using Escp2 = DriverTest;

namespace {

// Each test loads its library by these file names. They are pointers, which lets a later test
// compare them directly.
constexpr char P9500[] = "drv-epson-sc-p9500.so", P5000[] = "vav-erize-ro-r5000.so", P9000[] = "vez-adevi-va-r9000.so";

}  // namespace

// Each case changes some options and checks one command. With {3, 4}, for example, option 3, the
// paper source, gets value 4, a cut sheet.
TEST_F(Escp2, writesTheOptionsIntoTheHeader)
{
    // Makes the option for skipping the head on calibration jobs take effect: 150 mm at 300 dpi
    // are 1771.65 lines, rounded to 1772, or 0x06ec, in the (V command.
    const KXJOB chart{.flags = JOB_ICC_TARGET};
    // Longer than the field of the JS command, so the length check below shows where the name is
    // cut.
    const KXJOB longName{.name = std::string(200, 'n')};
    const struct {
        const char *what, *driver;
        std::vector<CHANGE> options;
        const char *command, *prefix, *parameters;
        KXJOB job = {};
        double x_dpi = 720, y_dpi = 720;  // where they are no option
        bool inline_label = false;
    } cases[] = {
        // 1000 x 100 pixels at 300 dpi, the first print mode of the P9500
        {"roll", P9500, {}, "(S", "", "2f 04 00 00 ab 00 00 00"},
        {"roll, margins", P9500, {}, "(c", "", "23 00 00 00 88 00 00 00"},
        {"borderless roll", P9500, {{3, 1}}, "(S", "", "e8 03 00 00 64 00 00 00"},
        {"borderless roll expands", P9500, {{3, 3}}, "FP", "", "00 dc ff"},
        {"A3 sheet", P9500, {{2, 2}, {3, 4}, {10, 2}}, "(S", "", "68 1b 00 00 28 26 00 00"},
        {"A3 sheet's code", P9500, {{3, 4}, {10, 2}}, "MI", "", "00 01 8b 3e"},
        {"own size that is A3", P9500, {{3, 4}, {10, 27}, {11, 297.05}, {12, 419.95}}, "MI", "", "00 01 8b 3e"},
        {"own size in cm that is A3",
         P9500,
         {{3, 4}, {10, 27}, {11, 29.7}, {12, 42}, {13, 2}},
         "MI",
         "",
         "00 01 8b 3e"},
        {"board", P9500, {{3, 6}}, "PP", "", "00 02 02"},
        {"paper source outside the table", P9500, {{3, 9}}, "PP", "", "00 03 00"},
        {"media outside the table", P9500, {{1, -1}}, "MI", "", "00 01 8b 63"},
        {"sheet mode code", P9500, {{2, 4}, {3, 4}}, "(m", "", "53 00 00 00"},
        {"units of 2400 x 1200 dpi", P9500, {{2, 11}}, "(U", "", "02 02 01 60 09"},
        {"feed 0.5 %", P9500, {{9, 0.5}}, "SN", "00 82", "00 82 97"},
        {"feed -0.7 %", P9500, {{9, -0.7}}, "SN", "00 82", "00 82 1f"},
        {"feed beyond the printer's range", P9500, {{9, 1.5}}, "SN", "00 82", "00 82 ab"},
        {"suction", P9500, {{18, -99}}, "SN", "00 05", "00 05 01"},
        {"platen gap", P9500, {{20, 3}}, "SN", "00 01", "00 01 07"},
        {"cutter off", P9500, {{4, 1}}, "AC", "", "00 00"},
        {"thickness of the media", P9500, {{1, 30}}, "PH", "", "00 82 00"},
        {"the printer's own thickness", P9500, {{29, 1}}, "PH", "", "00 ff ff"},
        {"custom thickness", P9500, {{29, 2}, {30, 0.4}}, "PH", "", "00 28 00"},
        {"head skipped, always", P9500, {{2, 6}, {21, 1}}, "(V", "", "af 1b 00 00"},
        {"head skipped, for charts only", P9500, {{22, 1}}, "(V", "", "00 00 00 00"},
        {"head skipped on a chart", P9500, {{22, 1}}, "(V", "", "ec 06 00 00", chart},
        {"never for a chart's label", P9500, {{21, 1}, {22, 1}}, "(V", "", "00 00 00 00", chart, 720, 720, true},
        {"name of 200 characters", P5000, {}, "JS", "", nullptr, longName},

        {"A3 sheet", P5000, {{2, 1}, {3, 1}, {11, 2}}, "(S", "", "c6 41 00 00 93 5b 00 00"},
        {"roll", P5000, {}, "(S", "", "92 04 00 00 0e 01 00 00"},
        {"own size that is SuperW A3", P5000, {{3, 0}, {11, 14}, {12, 329.05}, {13, 558.95}}, "MI", "", "00 01 89 9d"},
        {"violet and matte black", P5000, {{8, 1}, {9, 1}}, "IK", "", "00 59"},
        {"thickness", P5000, {{23, 12}}, "PH", "", "00 0c"},
        {"default thickness of canvas", P5000, {{1, 18}}, "PH", "", "00 05"},
        {"no overprint", P5000, {}, "(E", "", "-"},
        {"overprint", P5000, {{27, 3}}, "(E", "", "00 03"},
        {"weave", P5000, {}, "(i", "", "01 10 00"},

        {"A2 sheet", P9000, {{2, 0}, {10, 3}}, "(S", "", "82 2e 00 00 0e 41 00 00"},
        {"roll", P9000, {}, "(S", "", "90 04 00 00 0c 01 00 00"},
        {"fine microweave", P9000, {{19, 1}}, "(i", "", "01 f1 00", {}, 2880, 2880},
        {"microweave", P9000, {}, "(i", "", "01 f0 00", {}, 2880, 2880},
        {"manual feed", P9000, {{2, 0}}, "PP", "", "00 02 00"},
        {"printed and stored", P9000, {{29, 2}}, "JX", "", nullptr},
    };
    // A failed expectation does not stop the loop, and the trace names the driver and the case it
    // belongs to.
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.driver) + ", " + c.what);
        const DRIVER driver(c.driver);
        PAGESETUP pagesetup = pagesetupWith(driver, [&](USERGUI& options) { apply(options, c.options); });
        // A driver with this entry point takes the resolution from its print mode. For the others
        // the page setup has to give it, or the cases at 2880 dpi would not be reached.
        if (!ENTRY(driver, OutputDriverGetResolution))
            pagesetup.x_resolution = c.x_dpi, pagesetup.y_resolution = c.y_dpi;
        const ESCP2STREAM stream =
            ESCP2READER(printPage(driver, pagesetup, c.job, 1000, 100, {}, c.inline_label)).read();
        // The prefix picks one of several commands with the same name: SN occurs seven times, and
        // "00 82" selects the one with the paper feed.
        const std::string parameters = parametersOf(stream, c.command, c.prefix);
        // A null pointer marks the cases whose parameters are too long to spell out; they are
        // checked by the conditions that follow.
        if (c.parameters) {
            EXPECT_EQ(parameters, c.parameters);
        }
        if (c.command == std::string("JS")) {
            // The text has two digits per byte and a space between bytes, so 122 bytes make 122 *
            // 3 - 1 = 365 characters, however long the name is.
            EXPECT_EQ(parameters.size(), 122 * 3 - 1);
        }
        if (c.command == std::string("JX")) {
            // Looks for the storage item, tag 02 with 8 bytes, directly followed by the head of
            // the media name, tag 19 with 10 bytes.
            EXPECT_NE(parameters.find("02 08 01 01 00 00 00 00 00 00 19 0a"), parameters.npos) << parameters;
        }
    }
}

// The job name has room for 32 bytes, and a character of several bytes must not be split at that
// limit.
TEST_F(Escp2, cutsNamesBetweenTwoCharacters)
{
    const DRIVER driver(P9500);
    const KXJOB job{.name = "Café: メニュー、春夏秋冬"};
    const std::string stream = printPage(driver, pagesetupWith(driver, {}), job, 100, 16);
    // The text up to the third of the four last characters takes 7 + 12 + 3 + 9 = 31 bytes, hence
    // the length 0x1F. One more character of 3 bytes would make 34. The next tag follows at once,
    // so the spare byte is not padded.
    EXPECT_NE(stream.find("\x08\x1F"
                          "Café: メニュー、春夏秋"
                          "\x0C"),
              stream.npos);
}

// Guards the sequence as a whole, which the checks of single commands can't do. The pages are
// blank and use the default options.
TEST_F(Escp2, writesTheCommandsOfEachPrinterInTheirOrder)
{
    const struct {
        const char *driver, *names;
    } cases[] = {
        {P9500,
         "@ JX MI SN SN SN SN SN SN SN FP DR DR EX AC AC PH PP EX @ (G (U U (K (i (e (c (S (D (m (V ($ FF @ JX LD JX "},
        {P5000,
         "@ JS JH JU HD HD MI SN SN SN SN SN SN SN EX FP DR DR IK EX AC AC AC PH PP US ST @ (G (U U (K (i (e (c (S (D (V FF @ LD JE @ "},
        {P9000,
         "@ JX MI SN SN SN SN SN SN SN EX FP DR DR IK EX AC AC PH PP ST @ (G (U U (K (i (e (c (S (D (V FF @ LD JX "},
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        // names() ends each name with a space, which is why the expected strings end with one too.
        EXPECT_EQ(names(ESCP2READER(printPage(driver, pagesetupWith(driver, {}), {}, 100, 16)).read()), c.names)
            << c.driver;
    }
}

// A resource of the right size must be sent as it is; a damaged one must not change the length of
// the data.
TEST_F(Escp2, takesThePrintResourceFromTheInstallation)
{
    const DRIVER driver(P9500);
    const PAGESETUP pagesetup = pagesetupWith(driver, {});
    // The size must equal the one that the driver asks for with sc-p9500.bin, or the first half of
    // the test fails.
    const std::string resource(52294, 'r');
    std::filesystem::create_directories("lib/epson/resources");
    // The temporary stream is closed at the end of the statement, so the file is complete before
    // the page is printed.
    std::ofstream("lib/epson/resources/sc-p9500.bin") << resource;
    EXPECT_NE(printPage(driver, pagesetup, {}, 100, 16).find(resource), std::string::npos);

    // A single byte too many is enough for the file to be rejected.
    std::ofstream("lib/epson/resources/sc-p9500.bin") << resource << 'r';
    // The page is still printed, with as many zeros as the resource should have bytes, and the
    // error names the file.
    EXPECT_NE(printPage(driver, pagesetup, {}, 100, 16).find(std::string(resource.size(), '\0')), std::string::npos);
    EXPECT_NE(lastError().find("sc-p9500.bin is missing or damaged"), std::string::npos) << lastError();
}

// The expected values are in inches and in the order left, top, right, bottom; negative ones reach
// past the edge of the paper.
TEST_F(Escp2, tellsTheMarginsOfThePaperSource)
{
    const struct {
        const char* driver;
        std::vector<CHANGE> options;
        std::array<double, 4> inches;
    } cases[] = {
        {P9500, {{3, 3}}, {-0.1181, 0, -0.1181, 0}},
        {P9500, {{3, 5}}, {-0.1181, 0.1181, -0.1181, 0.5512}},
        {P5000, {{3, 1}, {17, 1}, {18, 0}}, {-3 / 25.4, 3 / 25.4, -3 / 25.4, 17 / 25.4}},
        {P9000, {{2, 0}, {17, 1}}, {0.117, 0.117, 0.117, 0.55}},
        {P9000, {{2, 0}, {10, 1}}, {0.117, 0.117, 0.117, 0.117 + 6.5 / 25.4}},  // the printer isn't told all of an A4
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        MEDIASETUP media;
        // The entry point gets no page setup, only a media setup with the key of the stored
        // options, and reads the paper source from those.
        media.driver_options_key =
            pagesetupWith(driver, [&](USERGUI& options) { apply(options, c.options); }).driver_options_key;
        ASSERT_EQ(ENTRY(driver, OutputDriverGetHardwareMargins)(media), 0);
        const double margins[] = {media.hardware_margin_left, media.hardware_margin_top, media.hardware_margin_right,
                                  media.hardware_margin_bottom};
        for (std::size_t side = 0; side < 4; ++side)
            EXPECT_NEAR(margins[side], c.inches[side], 1e-9) << c.driver << ", side " << side;
    }
}

// Both failures must leave the output empty instead of stopping halfway through a page.
TEST_F(Escp2, refusesPagesThatThePrinterCannotBeTold)
{
    const DRIVER driver(P9000);
    PAGESETUP pagesetup = pagesetupWith(driver, {});
    // That is 262144 pixels in a single line, so the width alone causes the refusal.
    EXPECT_EQ(printPage(driver, pagesetup, {}, 4 * 65536, 1), "");
    EXPECT_NE(lastError().find("too wide"), std::string::npos) << lastError();
    // Only the horizontal resolution changes, which gives a pair that has no weave mode.
    pagesetup.x_resolution = 1440;
    EXPECT_EQ(printPage(driver, pagesetup, {}, 100, 1), "");
    EXPECT_EQ(lastError(), "Cannot fetch epson weave modes");
}

// Follows single dots from the driver's input to the packed rows, including their place in the
// bands and the trailer.
TEST_F(Escp2, writesTheInksOfEachBand)
{
    const DRIVER driver(P9500);
    const PAGESETUP pagesetup = pagesetupWith(driver, [](USERGUI& options) { apply(options, {{2, 2}}); });
    // 20 lines: yellow, the fifth plane, has the dots 0 1 2 3 and again on lines 3 and 18
    const auto fill = [](std::vector<std::uint8_t>& line, unsigned y) {
        std::ranges::fill(line, std::uint8_t(0));
        // A plane has 16 pixels of 2 bits, or 4 bytes, so the fifth starts at byte 4 * 4. Its
        // first 2 bytes hold the low bits and the next 2 the high bits: 0x55 is 0101 0101 and 0x33
        // is 0011 0011, which together give the dots 0 1 2 3 0 1 2 3.
        if (y == 3 || y == 18) line[4 * 4] = 0x55, line[4 * 4 + 2] = 0x33;
    };
    const ESCP2STREAM stream = ESCP2READER(printPage(driver, pagesetup, {}, 16, 20, fill)).read();
    EXPECT_EQ(stream.wake_up, 16384u);
    // The 20 lines are filled up to two whole bands of 16.
    EXPECT_EQ(stream.lines, 32u);
    ASSERT_EQ(stream.bands.size(), 2u);
    for (const ESCP2BAND& band : stream.bands) {
        EXPECT_EQ(band.colour_id, 4u);
        EXPECT_EQ(band.compression, 5u);
        EXPECT_EQ(band.rows, 16u);
        // Here the 2 bits of a pixel lie side by side: the dots 0 1 2 3 are 00 01 10 11, or 0x1b.
        // The last 8 pixels are blank, as are the rows that only fill up the band.
        for (unsigned row = 0; row < 16; ++row)
            EXPECT_EQ(hex(band.pixels[row]),
                      band.line + row == 3 || band.line + row == 18 ? "1b 1b 00 00" : "00 00 00 00")
                << row;
    }
    // The last command is the JX that closes a normal page; a measured page would end with other
    // parameters.
    EXPECT_EQ(hex(stream.commands.back().parameters), "00 00 01 01 02");

    const PAGESETUP fine = pagesetupWith(driver, [](USERGUI& options) { apply(options, {{2, 5}}); });
    const ESCP2STREAM large = ESCP2READER(printPage(driver, fine, {}, 16, 20, fill)).read();
    ASSERT_EQ(large.bands.size(), 2u);
    // The same input now gives 00 01 11 11, or 0x1f: dot 2 has become dot 3.
    EXPECT_EQ(hex(large.bands[0].pixels[3]), "1f 1f 00 00") << "at 1200 dpi medium dots are large ones";
}

// A band can combine inks of different strength, and the driver has to split it into one print
// band for each ink.
TEST_F(Escp2, drivesLightAndDarkInksFromOneBand)
{
    const DRIVER driver(P9000);
    const PAGESETUP pagesetup = pagesetupWith(driver, [](USERGUI& options) { apply(options, {{6, 1}, {21, 0}}); });
    const auto profile = ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup);
    ASSERT_TRUE(profile);
    std::vector<unsigned> bits;
    for (const PAPERPROFILEBAND& band : profile->bands) bits.push_back(band.bits);
    // At 2 bits per ink these are two cyans, two magentas, one yellow and three blacks, eight inks
    // in four bands.
    EXPECT_EQ(bits, (std::vector<unsigned>{4, 4, 2, 6}));

    // With all bits set each ink has dots in it, so none is left out of the stream.
    const auto fill = [](std::vector<std::uint8_t>& line, unsigned) { std::ranges::fill(line, std::uint8_t(0xff)); };
    const ESCP2STREAM stream = ESCP2READER(printPage(driver, pagesetup, {}, 64, 16, fill)).read();
    std::vector<unsigned> inks;
    for (const ESCP2BAND& band : stream.bands) inks.push_back(band.colour_id);
    // Within a band the light ink comes before the dark one, such as 0x12 before 0x02 for cyan.
    EXPECT_EQ(inks, (std::vector<unsigned>{0x12, 0x02, 0x11, 0x01, 0x04, 0x30, 0x10, 0x00}));
}

// Gradients must not jump back where the screen goes on from the light ink to the dark one.
TEST_F(Escp2, listsTheDotsOfInksInOneBandByTheirTone)
{
    using CODES = std::vector<std::uint16_t>;
    using TONES = std::vector<double>;
    // At 720 dpi a code has 2 bits per ink with the lightest lowest: 8 is dot 2 of the second ink,
    // 12 its dot 3, and 32 and 48 are the same dots of a third. At 2880 dpi one bit per ink is
    // left, so three blacks give 1, 2 and 4.
    const struct {
        double dpi;
        double three_blacks;
        CODES cyan, black;
        TONES black_tones;
    } cases[] = {
        {720, 0, {0, 1, 2, 3, 8, 12}, {0, 1, 2, 3, 8, 12}, {0, 0.15, 0.3, 0.45, 0.667, 1}},
        {720, 1, {0, 1, 2, 3, 8, 12}, {0, 1, 2, 3, 8, 12, 32, 48}, {0, 0.067, 0.133, 0.2, 0.3, 0.45, 0.667, 1}},
        {2880, 0, {0, 1, 2}, {0, 1, 2}, {0, 0.45, 1}},
        {2880, 1, {0, 1, 2}, {0, 1, 2, 4}, {0, 0.2, 0.45, 1}},
    };
    const DRIVER driver(P9000);
    for (const auto& c : cases) {
        // The distance from the start of the array is the number of the case, as the table has no
        // names.
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        PAGESETUP pagesetup = pagesetupWith(driver, [&](USERGUI& options) {
            apply(options, {{21, 0}, {18, c.three_blacks}});
        });
        // Must be set before the profile is fetched, because the dot codes depend on the
        // resolution.
        pagesetup.x_resolution = pagesetup.y_resolution = c.dpi;
        const auto profile = ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup);
        // Stops here if a band is missing, since the next line takes the first and the fourth
        // without a check.
        ASSERT_TRUE(profile && profile->bands.size() == 4);
        const PAPERPROFILEBAND &cyan = profile->bands[0], &black = profile->bands[3];
        EXPECT_EQ(cyan.dot_values, c.cyan);
        EXPECT_EQ(black.dot_values, c.black);
        EXPECT_EQ(black.levels, c.black.size());
        // The sizes must agree before the loop below uses one index for both lists.
        ASSERT_EQ(black.tone_values.size(), c.black_tones.size());
        for (std::size_t i = 0; i < c.black_tones.size(); ++i)
            EXPECT_NEAR(black.tone_values[i], c.black_tones[i], 0.001);
    }
}

// Pages that the printer measures itself leave out commands that normal pages have.
TEST_F(Escp2, leavesOutWhatTheInstrumentWouldReadPast)
{
    // The flag on the output page, not an option, makes the driver treat the page as measured.
    const KXJOB job{.name = "chart",
                    .output_pages = {RIPJOBPAGE{.type = PAGE_CALCHECK, .flags = PAGEFLAG_MEASURED_BY_PRINTER}}};
    for (const char* const name : {P9500, P5000, P9000}) {
        SCOPED_TRACE(name);
        const DRIVER driver(name);
        const ESCP2STREAM stream = ESCP2READER(printPage(driver, pagesetupWith(driver, {}), job, 100, 16)).read();
        // Normal pages have 16384 here.
        EXPECT_EQ(stream.wake_up, 0u);
        EXPECT_EQ(parametersOf(stream, "LD", ""), "-");
        EXPECT_EQ(parametersOf(stream, "JS", ""), "-");
        // Compares pointers, which works because the loop runs over these same constants. P5000 is
        // excluded because it has no JX.
        if (name != P5000) {
            // After two zero bytes the media name, item 0x19 with 10 bytes, comes first, so the
            // storage, user and host items are gone.
            EXPECT_TRUE(parametersOf(stream, "JX", "").starts_with("00 00 19 0a 50 72 65 6d"))
                << parametersOf(stream, "JX", "");
        }
    }
}

// Each case spoils either the profile or the page setup, and the driver has to refuse the pair
// with a message that names the reason.
TEST_F(Escp2, refusesStoredProfilesThatDoNotFit)
{
    const DRIVER driver(P9000);
    const PAGESETUP made = pagesetupWith(driver, {});
    const auto profile = ENTRY(driver, OutputDriverGetPaperProfile)(made);
    ASSERT_TRUE(profile);
    const struct {
        const char *what, *message;
        // Gets both sides, so one table can hold damaged profiles as well as page setups that no
        // longer match.
        std::function<void(PAPERPROFILE&, PAGESETUP&)> change;
    } cases[] = {
        {"no bands", "damaged", [](PAPERPROFILE& p, PAGESETUP&) { p.bands.clear(); }},
        {"other driver", "different printer driver",
         [](PAPERPROFILE& p, PAGESETUP&) { p.driver_file_name = "drv-zorblx-42.so"; }},
        {"resolution", "resolution mismatch", [](PAPERPROFILE&, PAGESETUP& s) { s.y_resolution = 1440; }},
        {"colour space", "current colourspace. Please", [](PAPERPROFILE&, PAGESETUP& s) { s.colourspace = CS_BLACK; }},
        {"light inks", "(use light inks)",
         [&](PAPERPROFILE&, PAGESETUP& s) {
             s = pagesetupWith(driver, [](USERGUI& options) { apply(options, {{8, 0}, {18, 0}, {6, 1}}); });
         }},
        {"ink set", "inkset",
         [&](PAPERPROFILE&, PAGESETUP& s) {
             s = pagesetupWith(driver, [](USERGUI& options) { apply(options, {{6, 2}}); });
         }},
        {"not a colour space of the printer", "Unsupported colourspace",
         [](PAPERPROFILE&, PAGESETUP& s) { s.colourspace = CS_RGB; }},
    };
    for (const auto& c : cases) {
        // Fresh copies keep the change of one case out of the next.
        PAPERPROFILE stored = *profile;
        PAGESETUP pagesetup = made;
        c.change(stored, pagesetup);
        // The key is set after the change, because some cases replace the whole page setup and
        // would otherwise lose it.
        pagesetup.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("profile", stored)->key;
        EXPECT_FALSE(ENTRY(driver, OutputDriverGetPaperProfile)(pagesetup)) << c.what;
        EXPECT_NE(lastError().find(c.message), std::string::npos) << c.what << ": " << lastError();
    }
    PAGESETUP gone = made;
    // No profile is stored under this key. That is no error, unlike a profile that exists but
    // doesn't fit.
    gone.paper_profile_key = KXKEY_ELEMENT{1, 1};
    EXPECT_EQ(ENTRY(driver, OutputDriverGetPaperProfile)(gone), profile) << "a deleted profile: the built-in one";
}

// Plays the user's steps in the options dialog: OutputDriverUpdateCustomData has to bring the
// gadgets back into agreement after each change.
TEST_F(Escp2, keepsPrintModeAndThicknessWithTheMedia)
{
    const DRIVER driver(P9500);
    USERGUI options = *ENTRY(driver, OutputDriverGetCustomData)(0);
    // The mode is number 9 in the list of the first medium, and the medium changes before the
    // driver is asked to update.
    apply(options, {{2, 9}, {1, 13}, {29, 2}});  // Dotproof on a glossy medium, then a matte one
    ASSERT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, 0), 0);
    EXPECT_EQ(optionText(&options, 2), "1200x1200dpi - High Quality - Dotproof");
    // The mode is kept by what it is, not by its number: the list of the matte medium has it at 8.
    EXPECT_EQ(optionValue(&options, 2, -1), 8);
    // The row for the custom thickness must follow the thickness directly, with no other gadget
    // between them.
    EXPECT_EQ(KXUserGuiPositionAfterGadget(29, options) + 1, KXUserGuiPositionAfterGadget(30, options));
    // A row that has just appeared starts with the default from the option table.
    EXPECT_EQ(optionFloat(&options, 30, 0), 0.25);
    apply(options, {{29, 0}});
    ASSERT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(0, options, 0), 0);
    // The row must go away again once Custom is no longer chosen.
    EXPECT_FALSE(KXUserGuiFindGadget(30, &options));
}

TEST_F(Escp2, separatesColoursIntoTheInksOfTheProfile)
{
    // The number of inks follows from the driver's table: three on each page, five more with
    // colour, orange and green with six colours, and violet on top, which makes 3, 8, 10 and 11.
    // Photo and matte black count once, as only one is in use.
    const struct {
        const char* what;
        SERVER_COLOURSPACE page, source;
        unsigned source_planes, inks;
    } cases[] = {
        {"black", CS_BLACK, CS_BLACK, 1, 3},
        {"CMYK", CS_CMYK, CS_CMYK, 4, 8},
        {"six colours", CS_HEXACHROME, CS_HEXACHROME, 6, 10},
        {"CMYK and more", CS_CMYKNCOLOUR, CS_CMYKNCOLOUR, 7, 11},
        {"N colours", CS_NCOLOUR, CS_NCOLOUR, 11, 11},
    };
    const DRIVER driver(P9500);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        std::optional<PAPERPROFILE> profile;
        // Fills in the profile as well as returning the handle; the number of its bands decides
        // how large the output must be.
        ColourSepsInfo* const seps =
            ENTRY(driver, OutputDriverColourSepsInit)(c.source, pagesetupWith(driver, {}, c.page), 8, {}, profile);
        ASSERT_TRUE(seps && profile);
        ASSERT_EQ(profile->bands.size(), c.inks);
        constexpr unsigned pixels = 3;
        // The filler 0x77 is none of the expected results, so an ink that is never written shows
        // up.
        std::vector<std::uint8_t> source(c.source_planes * pixels), inks(c.inks * pixels, 0x77);
        // The planes lie one after the other. Pixel 0 is blank, pixel 1 has 100 plus the number of
        // its plane, so that mixed-up planes are noticed, and pixel 2 is solid.
        for (unsigned plane = 0; plane < c.source_planes; ++plane)
            for (unsigned x = 0; x < pixels; ++x)
                source[plane * pixels + x] = std::uint8_t(x == 0 ? 0 : x == 1 ? 100 + plane : 255);
        EXPECT_EQ(ENTRY(driver, OutputDriverColourSepsConvert)(seps, source.data(), inks.data(), pixels, nullptr), 0);
        for (unsigned ink = 0; ink < c.inks; ++ink) {
            EXPECT_EQ(inks[ink * pixels], 0) << ink;
            const BANDTYPE type = profile->bands[ink].band_type;
            // Grey counts as light too, because a solid black is made of black ink alone.
            const bool light =
                type == BAND_LIGHT_CYAN || type == BAND_LIGHT_MAGENTA || type == BAND_LIGHT_GREY || type == BAND_GREY;
            if (c.source != CS_NCOLOUR) {
                EXPECT_EQ(inks[ink * pixels + 2], light ? 0 : 255) << ink << ": solid colours are made of dark ink";
            }
            if (type == BAND_YELLOW && c.source != CS_NCOLOUR) {
                // Yellow is plane 2, so its 100 + 2 comes through unchanged.
                EXPECT_EQ(inks[ink * pixels + 1], 102) << "yellow has no light ink";
            }
            if (type == BAND_VIOLET && c.source != CS_NCOLOUR) {
                // Violet is plane 6 of the source with seven planes; the smaller colour spaces
                // have no such band.
                EXPECT_EQ(inks[ink * pixels + 1], 106);
            }
            if (c.source == CS_NCOLOUR) {
                // In this colour space each plane already stands for one ink, so nothing is
                // divided between light and dark.
                EXPECT_EQ(inks[ink * pixels + 1], 100 + ink);
            }
        }
        // The handle belongs to the caller, and each loop makes a new one.
        ENTRY(driver, OutputDriverColourSepsFree)(seps);
    }
    std::optional<PAPERPROFILE> profile;
    const PAGESETUP colour = pagesetupWith(driver, {});
    // A black source can't serve a colour page; the next two calls are refused for the 12 in place
    // of 8 and for RGB.
    EXPECT_FALSE(ENTRY(driver, OutputDriverColourSepsInit)(CS_BLACK, colour, 8, {}, profile));
    EXPECT_FALSE(ENTRY(driver, OutputDriverColourSepsInit)(CS_CMYK, colour, 12, {}, profile));
    EXPECT_FALSE(ENTRY(driver, OutputDriverColourSepsInit)(CS_RGB, colour, 8, {}, profile));
    // The host asks with a CMYK source for the profile of a black page; it converts nothing with that.
    ColourSepsInfo* const asked =
        ENTRY(driver, OutputDriverColourSepsInit)(CS_CMYK, pagesetupWith(driver, {}, CS_BLACK), 8, {}, profile);
    ASSERT_TRUE(asked && profile);
    std::uint8_t line[16]{};
    // The handle exists only so that the profile can be read. Converting with it must fail, but it
    // still has to be freed.
    EXPECT_EQ(ENTRY(driver, OutputDriverColourSepsConvert)(asked, line, line, 1, nullptr), -1);
    ENTRY(driver, OutputDriverColourSepsFree)(asked);
}

// Covers both ways to get a maintenance job: by the number of a printer function and by the kind
// of nozzle check.
TEST_F(Escp2, writesMaintenanceJobs)
{
    const DRIVER driver(P9500);
    const auto function = ENTRY(driver, OutputDriverCreatePrinterFunctionJob);
    const struct {
        unsigned index;
        const char *command, *parameters, *names;
    } functions[] = {
        {0, "NC", "00 00", "@ @ @ NC LD FF @ @ "},
        {1, "NC", "00 01", "@ @ @ NC LD FF @ @ "},
        {2, "CH", "00 00", "@ @ @ CH LD "},
    };
    for (const auto& c : functions) {
        ASSERT_EQ(function(0, "function", c.index), 0);
        const ESCP2STREAM stream = ESCP2READER(contentOf("function")).read();
        // Maintenance jobs start with the same wake-up as normal pages.
        EXPECT_EQ(stream.wake_up, 16384u);
        EXPECT_EQ(names(stream), c.names);
        EXPECT_EQ(parametersOf(stream, c.command, ""), c.parameters);
    }
    // Three functions exist, 0 to 2, so 3 is refused. The next call fails because its folder is
    // missing.
    EXPECT_EQ(function(0, "function", 3), -1);
    EXPECT_EQ(function(0, "missing/function", 0), -1);

    // Unlike function 0, the nozzle checks made here also send VI after NC.
    const auto check = ENTRY(driver, OutputDriverCreateNozzleCheckJob);
    const struct {
        MAINTENANCEKIND kind;
        const char* names;
    } checks[] = {
        {MAINTENANCE_HEAD_CLEAN, "@ @ @ CH "},
        {MAINTENANCE_NOZZLE_PRINT, "@ @ @ NC VI LD FF @ @ "},
        {MAINTENANCE_NOZZLE_AUTO, "@ @ @ NC VI LD FF @ @ "},
    };
    for (const auto& c : checks) {
        ASSERT_EQ(check(0, "check", c.kind), 0);
        EXPECT_EQ(names(ESCP2READER(contentOf("check")).read()), c.names);
    }
    // A kind outside the three above must be refused and not treated as one of them.
    EXPECT_EQ(check(0, "check", MAINTENANCEKIND(3)), -1);
}
