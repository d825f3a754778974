// The SC-P20000, and the production printers of the SC-F and SC-S series.

#include "plugins/drivers/escp2/testing/fixture.h"

using Escp2Models = DriverTest;
using namespace std::string_literals;

namespace {

constexpr char P20000[] = "ruz-uvodo-di-r20000.so", F7200[] = "drv-epson-sc-f7200.so",
               F9300[] = "drv-epson-sc-f9300.so", F9400[] = "drv-epson-sc-f9400.so",
               S80600[] = "drv-epson-sc-s80600.so", S60600[] = "drv-epson-sc-s60600.so",
               S40600[] = "drv-epson-sc-s40600.so";

// Each band as ID@LINExROWS, with the colour id in hexadecimal.
std::string bandsOf(const ESCP2STREAM& stream)
{
    std::string text;
    for (const ESCP2BAND& band : stream.bands)
        text += hex(std::string(1, char(band.colour_id))) + '@' + std::to_string(band.line) + 'x' +
                std::to_string(band.rows) + ' ';
    // The total closes the text, so padding shows: 20 lines that end "to 32" were filled up with
    // 12 more.
    return text + "to " + std::to_string(stream.lines);
}

}  // namespace

// Each row prints one page with a few options changed and compares the parameters of a single
// command. Rows are independent, as each builds its own driver and page setup.
TEST_F(Escp2Models, writeTheOptionsIntoTheHeader)
{
    const struct {
        const char *what, *driver;
        std::vector<CHANGE> options;
        // The prefix picks one setting where a command occurs several times, as SN does; with an
        // empty prefix the first command of that name is compared. "-" as parameters expects that
        // the command is absent.
        const char *command, *prefix, *parameters;
        // Numbers of several bytes have the low byte first. 190 mm at 1200 dpi is 8976.4, and "10
        // 23 00 00" is 0x2310, or 8976. The plain roll has 0x102c by 0xf0, or 4140 by 240, which
        // is 140 more than the page each way. "dc ff" in the borderless row is -36 as a signed
        // number.
        SERVER_COLOURSPACE colourspace = CS_CMYK;
    } cases[] = {
        // clang-format off
        // The page has 4000 x 100 pixels.
        {"A3 at 1200 dpi",         P20000, {{2, 2}, {3, 0}, {10, 2}}, "(S", "", "cf 36 00 00 4f 4c 00 00"},
        {"own size that is A4",    P20000, {{3, 0}, {10, 10}, {11, 210}, {12, 297}}, "MI", "", "00 01 0b 00"},
        {"roll",                   P20000, {}, "(S", "", "2c 10 00 00 f0 00 00 00"},
        {"borderless roll",        P20000, {{16, 1}}, "SN", "00 84", "00 84 02"},
        {"borderless sheet",       P20000, {{16, 1}, {3, 0}}, "SN", "00 84", "00 84 00"},
        {"borderless expands",     P20000, {{16, 1}, {3, 0}}, "FP", "", "00 dc ff"},
        {"front feed",             P20000, {{3, 2}}, "PP", "", "00 02 01"},
        {"source outside",         P20000, {{3, 3}}, "PP", "", "00 03 00"},
        {"190 mm skipped",         P20000, {{2, 2}, {22, 1}}, "(V", "", "10 23 00 00"},
        {"fine",                   P20000, {{2, 7}}, "FM", "", "00 01"},
        {"not fine",               P20000, {{2, 8}}, "FM", "", "00 00"},
        {"fine art modes",         P20000, {{1, 21}, {2, 7}}, "(i", "", "01 f1 00"},
        {"end of job",             P20000, {}, "JX", "00 00 01 01 02", "00 00 01 01 02 10 02 01 00"},

        {"720 x 1440 dpi",         F7200, {{2, 6}}, "(U", "", "02 02 04 40 0b"},
        {"its page",               F7200, {{2, 6}}, "(S", "", "78 21 00 00 9b 02 00 00"},
        {"its margins",            F7200, {{2, 6}}, "(c", "", "1c 01 00 00 7f 01 00 00"},
        {"mode outside",           F7200, {{2, 11}}, "(i", "", "01 f1 00"},
        {"mode of the F9200",      F7200, {{1, 2}, {2, 12}}, "(e", "", "00 12"},
        {"feed is truncated",      F7200, {{10, 0.29}}, "SN", "00 04", "00 04 81"},
        {"most feed",              F7200, {{10, 2}}, "SN", "00 04", "00 04 fe"},
        {"feed offset",            F7200, {{11, -0.7}}, "SN", "00 82", "00 82 01"},
        {"default suction",        F7200, {}, "SN", "00 05", "00 05 00"},
        {"suction",                F7200, {{9, 84}}, "SN", "00 05", "00 05 2b"},
        {"tension",                F7200, {{15, 20}}, "SN", "00 89", "00 89 94"},
        {"no tension, F6200",      F7200, {{1, 0}, {15, 20}}, "SN", "00 89", "00 89 00"},
        {"heater at 45 degrees",   F7200, {{5, 17}}, "SN", "00 92", "00 92 2d"},
        {"default thickness",      F7200, {}, "PH", "", "00 80"},
        {"thickness",              F7200, {{14, 16}}, "PH", "", "00 0f"},
        {"feed to cut",            F7200, {{17, 1}}, "AC", "", "00 41"},
        {"cutter of the F6200",    F7200, {{1, 0}, {22, 0}}, "AC", "", "00 01"},
        {"cutter of the F6300",    F9300, {{1, 0}, {14, 2}}, "AC", "", "00 02"},
        {"cut at end of page",     F9300, {{14, 0}}, "AC", "", "00 40"},
        {"rigid, mode outside",    F9300, {{5, 1}, {2, 9}}, "(i", "", "01 f3 00"},
        {"feed of stored options", F9300, {{7, 0.5}}, "SN", "00 04", "00 04 97"},
        {"four colours",           F9400, {}, "(i", "", "01 f1 00"},
        {"six colours",            F9400, {}, "(i", "", "01 f7 00", CS_NCOLOUR},

        {"white",                  S80600, {{16, 1}}, "IK", "", "00 61"},
        {"metallic",               S80600, {{16, 2}}, "IK", "", "00 81"},
        {"no white on banners",    S80600, {{10, 1}, {16, 1}}, "IK", "", "-"},
        {"metallic on film",       S80600, {{10, 3}, {16, 2}, {11, 4}}, "(i", "", "01 f2 00"},
        {"custom paper",           S80600, {{15, 30}}, "EX", "", "00 00 00 00 1c 1e 00"},
        {"no feed offset",         S60600, {}, "SN", "00 82", "00 82 47"},
        {"feed offset",            S60600, {{14, 0.29}}, "SN", "00 82", "00 82 63"},
        {"banner, mode outside",   S60600, {{10, 1}, {11, 8}}, "(D", "", "40 0b 04 08"},
        {"banner",                 S40600, {{10, 1}, {11, 8}}, "(i", "", "01 f9 00"},
        // clang-format on
    };
    // Fractions are cut, not rounded. For SN 82 no offset is 0x47, or 71, and 0.29 gives 0x63, or
    // 99: a hundred times 0.29 falls just short of 29 in binary, so 28 is added. On the F7200,
    // -0.7 takes 70 away from the same 71 and leaves 01.
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const std::string bytes = printPage(driver, changedPagesetup(driver, c.options, c.colourspace), {}, 4000, 100);
        // The driver and the row's title are printed on failure, since many rows share both
        // command and driver.
        EXPECT_EQ(parametersOf(ESCP2READER(bytes).read(), c.command, c.prefix), c.parameters)
            << c.driver << ", " << c.what;
    }
}

// Compares the whole sequence of command names, so a command that is added, lost or moved fails
// the row even if its parameters are right.
TEST_F(Escp2Models, writeTheirCommandsInOrder)
{
    // The parts that rows have in common. The P20000 row shares only the middle one, because it
    // opens with "@ JX" and has "($" among its page commands. The F series rows add a last "@"
    // after the page, the S series rows do not.
    const std::string job = "@ JS JH JU HD HD EX ", mode = "@ (G (U U (K (i (e ", page = "(c (S (D (V FF @ LD JE ";
    const struct {
        const char* driver;
        std::vector<CHANGE> options;
        unsigned flags;
        // Ends in a blank, as names() puts one after each command, the last included.
        std::string commands;
    } cases[] = {
        // clang-format off
        {P20000, {}, 0xb31889, "@ JX MI SN SN SN SN SN SN SN EX FP DR DR EX AC AC PH PP EX FM " + mode + "(c (S (D (V ($ FF @ LD JX "},
        {F7200, {{1, 0}}, 0x231089, job + "SN SN SN SN SN SN FP AC EX EX DR PH " + mode + page + "@ "},
        {F7200, {{1, 2}}, 0x231089, job + "SN SN SN SN SN SN SN SN SN FP AC EX EX SN SN DR DR PH EX " + mode + "(E " + page + "@ "},
        {F9300, {{1, 0}}, 0xa31089, job + "SN SN SN FP AC EX DR PH " + mode + page + "@ "},
        {F9400, {}, 0xb31889, job + "SN SN SN FP AC EX DR PH " + mode + "(E " + page + "@ "},
        {S80600, {{16, 1}}, 0x331889, job + "SN SN DR IK " + mode + page},
        {S60600, {}, 0x231089, job + "SN SN DR " + mode + page},
        // clang-format on
    };
    // These printers measure nothing, so a chart for an instrument is a page like any other.
    KXJOB chart;
    chart.output_pages.push_back({.type = PAGE_CALCHECK, .flags = PAGEFLAG_MEASURED_BY_PRINTER});
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        // One line of 8 pixels is enough here, since only the order of the commands is compared
        // and not their contents.
        const ESCP2STREAM stream =
            ESCP2READER(printPage(driver, changedPagesetup(driver, c.options), chart, 8, 1)).read();
        EXPECT_EQ(names(stream), c.commands) << c.driver;
        EXPECT_EQ(stream.wake_up, 16384u) << c.driver;
        // The flags are compared as a whole, so a change to any bit has to be made in the table as
        // well.
        EXPECT_EQ(ENTRY(driver, OutputDriverGetInfo)().value().flags, c.flags) << c.driver;
    }
}

// Checks how the lines after the last full band of 16 are written, and under which colour id each
// plane goes out.
TEST_F(Escp2Models, writeTheLastBandInTheirOwnForm)
{
    // The first and the last plane have ink on line 3, the last one alone on line 17.
    const auto fill = [](std::vector<std::uint8_t>& line, unsigned y) {
        line.front() = y == 3;
        line.back() = y == 3 || y == 17;
    };
    const struct {
        const char* driver;
        std::vector<CHANGE> options;
        SERVER_COLOURSPACE colourspace;
        unsigned height;  // that is announced; 20 lines come
        const char* bands;
    } cases[] = {
        // clang-format off
        {F7200,  {},                 CS_CMYK,    20, "00@0x16 02@0x16 00@17x1 to 20"},
        {S60600, {},                 CS_BLACK,   20, "00@0x16 00@17x1 to 20"},
        {F9400,  {},                 CS_NCOLOUR, 20, "02@0x16 24@0x16 24@16x16 to 32"},
        {S80600, {{16, 1}},          CS_CMYK,    20, "52@0x16 3f@0x16 3f@17x1 to 20"},
        {S80600, {{16, 2}, {17, 1}}, CS_CMYK,    20, "12@0x16 7f@0x16 7f@17x1 to 20"},
        {S80600, {{17, 1}},          CS_NCOLOUR, 99, "12@0x16 0a@0x16 0a@17x1 to 20"},
        // clang-format on
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const std::string bytes =
            printWith(driver, changedPagesetup(driver, c.options, c.colourspace), {}, 16, c.height,
                      [&](OutputDriverObject& object) {
                          if (ENTRY(driver, OutputDriverInit)(object) != 0) return false;
                          // Changed only after Init, which has already seen the announced height.
                          // The row with 99 therefore gets fewer lines than it was told, and must
                          // still end at 20.
                          object.height = 20;
                          return writeLines(driver, object, fill) && ENTRY(driver, OutputDriverClose)(object) == 0;
                      });
        EXPECT_EQ(bandsOf(ESCP2READER(bytes).read()), c.bands) << c.driver;
    }
}

// The number of a choice is its place in a list that depends on other options, so the same name
// can move. On the F7200, option 2 is set to 3 and then option 1 changes; the choice is afterwards
// number 4, still "720x720dpi High Speed 3 Pass".
TEST_F(Escp2Models, keepAChoiceByItsNameWhenAnotherOptionChanges)
{
    const struct {
        const char* driver;
        std::vector<CHANGE> changes;  // one after the other
        unsigned id;
        int value;
        // Compared along with the number, because a number alone would not show that it now means
        // another choice.
        const char* text;
        SERVER_COLOURSPACE colourspace = CS_CMYK;
    } cases[] = {
        // clang-format off
        {P20000, {{2, 1}},                   2,  1, " 600x 600dpi - Speed - Fine"},
        {F7200,  {{1, 2}, {2, 3}, {1, 1}},   2,  4, "720x720dpi High Speed 3 Pass"},
        {F7200,  {{1, 2}, {2, 11}, {1, 1}},  2,  9, "720x1440dpi High Quality 6 Pass"},
        {F9300,  {{5, 1}, {2, 1}, {5, 0}},   2, 14, "720x1440dpi  8 Pass High Quality"},
        {F9300,  {{1, 0}, {14, 0}, {1, 1}}, 14,  1, "Cut at end of data"},
        {F9300,  {{14, 0}, {1, 0}},         14,  0, "Auto Cutting Off"},
        {F9400,  {{5, 1}},                   2,  1, "720x1440dpi  12 Pass High Quality", CS_CMYKNCOLOUR},
        {S60600, {{11, 7}, {10, 2}},        11,  0, "1440x1440dpi - 12 Pass"},
        {S80600, {{11, 3}},                 11,  3, "720x720dpi - 8 Pass - High Quality"},
        {S80600, {{16, 1}, {10, 1}},        16,  0, "Colour"},
        // clang-format on
    };
    for (const auto& c : cases) {
        // The suffix makes a std::string of the separator; two plain character pointers could not
        // be added.
        SCOPED_TRACE(c.driver + ", "s + c.text);
        const DRIVER driver(c.driver);
        // Every row stores a media setup of its own, so options stored by one row do not reach the
        // next.
        const int media = KXPutNewDBFile<TYPE_MEDIASETUP>("media", MEDIASETUP{.colourspace = c.colourspace}).value().id;
        USERGUI options = ENTRY(driver, OutputDriverGetCustomData)(media).value();
        for (const CHANGE& change : c.changes) {
            // The driver updates after each single change, as it would with a user at the dialog.
            // Applying all changes first would hide the state in which the choice was made.
            apply(options, {change});
            // A failed ASSERT leaves the whole test, so the rows after it are not run.
            ASSERT_EQ(ENTRY(driver, OutputDriverUpdateCustomData)(media, options, c.colourspace), 0);
        }
        ASSERT_EQ(ENTRY(driver, OutputDriverPutCustomData)(media, options), 0);
        // Read back from storage rather than taken from the options at hand, so the check covers
        // Put and Get as well as Update.
        const USERGUI stored = ENTRY(driver, OutputDriverGetCustomData)(media).value();
        // The fallback -1 is no expected value in the table, so a missing option cannot pass for a
        // choice.
        EXPECT_EQ(optionValue(&stored, c.id, -1), c.value);
        EXPECT_EQ(optionText(&stored, c.id), c.text);
    }
}

TEST_F(Escp2Models, refuseOptionsAndProfilesThatDoNotFit)
{
    const DRIVER f9400(F9400), s80600(S80600);
    EXPECT_FALSE(ENTRY(f9400, OutputDriverGetCustomData)(99999));
    // Has to follow the failing call directly, because lastError() sees only the newest message.
    EXPECT_NE(lastError().find("Cannot find mediasetup id = 99999"), std::string::npos);
    USERGUI without_paper_type;
    // The options are empty, so the driver finds no gadget to work from and must answer with an
    // error code.
    EXPECT_EQ(ENTRY(f9400, OutputDriverUpdateCustomData)(0, without_paper_type, CS_CMYK), -1);

    // A profile made with option 16 at 1 is stored and then named by a page setup that leaves this
    // option at its default. The two disagree about the inks, so the lookup must fail, and the
    // message must say which setting differs.
    const PAPERPROFILE white = paperProfileOf(s80600, changedPagesetup(s80600, {{16, 1}})).value();
    PAGESETUP colour = changedPagesetup(s80600, {});
    colour.paper_profile_key = KXPutNewDBFile<TYPE_PAPERPROFILE>("white", white).value().key;
    EXPECT_FALSE(paperProfileOf(s80600, colour));
    EXPECT_NE(lastError().find("(inktype)"), std::string::npos);
}

// Takes one pixel through Init, Convert and Free, and compares the amount of every ink in the
// order of the profile's bands.
TEST_F(Escp2Models, separateExtraAndSpecialInks)
{
    const struct {
        const char *what, *driver;
        std::vector<CHANGE> options;
        SERVER_COLOURSPACE colourspace;
        std::vector<BANDTYPE> spots;  // each at half its strength
        // Sources that start with a zero byte need the s suffix; without it the literal would end
        // at that byte and the string would be empty.
        std::string source, inks;     // of one pixel
    } cases[] = {
        // clang-format off
        {"no white",        S80600, {{16, 1}},          CS_CMYK,        {}, "\0\0\x30\0"s, "00 00 00 00 30 00 00 00"},
        {"white fill",      S80600, {{16, 1}, {18, 0}}, CS_BLACK,       {}, "\xFF", "00 ff ff"},
        {"two white spots", S80600, {{16, 1}, {18, 0}}, CS_CMYK,        {BAND_WHITE, BAND_WHITE}, "\0\0\0\0"s, "00 00 00 00 00 00 00 c0"},
        {"red and orange",  S80600, {{16, 2}, {18, 1}}, CS_CMYKNCOLOUR, {}, "\0\0\0\0\x11\x22"s, "00 00 00 00 00 00 00 11 22 ff"},
        {"fluorescent",     F9400,  {},                 CS_CMYKNCOLOUR, {}, "\1\2\3\4\5\6", "01 02 03 04 05 06"},
        // clang-format on
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        std::vector<CMYKCOLOUR> spots;
        for (const BANDTYPE band : c.spots) spots.emplace_back().band_type = band;
        // One byte per spot, as there is one pixel; 0x80 is about half of 0xff. Two white spots do
        // not add up to more than full: the second covers half of what the first left, 255 - 127 *
        // 127 / 255, which is about 192, or c0.
        const std::vector<std::uint8_t> source(c.source.begin(), c.source.end()), spot_planes(spots.size(), 0x80);
        std::optional<PAPERPROFILE> profile;
        ColourSepsInfo* const seps = ENTRY(driver, OutputDriverColourSepsInit)(
            c.colourspace, changedPagesetup(driver, c.options, c.colourspace), 8, spots, profile);
        // Must stop the test here, since the next lines use both the handle and the profile that
        // Init filled in.
        ASSERT_TRUE(seps) << c.what;
        // The profile decides how many inks come out, from 3 in the CS_BLACK row to 10 in the one
        // with red and orange, so the buffer can be sized only after Init.
        std::vector<std::uint8_t> inks(profile->bands.size());
        EXPECT_EQ(ENTRY(driver, OutputDriverColourSepsConvert)(seps, source.data(), inks.data(), 1, spot_planes.data()),
                  0);
        EXPECT_EQ(hex(std::string(inks.begin(), inks.end())), c.inks) << c.what;
        // The handle belongs to the caller until this call, so it comes after the last Convert.
        ENTRY(driver, OutputDriverColourSepsFree)(seps);
    }
}

TEST_F(Escp2Models, failThePageOnAFullDisk)
{
    // With one line the bytes can stay in the buffer, so the error may not appear until the stream
    // is flushed at the end; with 1000 lines of 8000 pixels writing can fail while lines are still
    // coming. Both have to be reported.
    for (const char* const name : {P20000, F7200, F9300, F9400, S80600, S60600, S40600})
        for (const unsigned height : {1, 1000}) {  // the first fits into the stream's buffer
            const DRIVER driver(name);
            EXPECT_FALSE(printsOnFullDisk(driver, changedPagesetup(driver, {}), height * 8, height)) << name;
            // A return code is not enough: the user must also get a message that points to the
            // disk.
            EXPECT_NE(lastError().find("Disk full?"), std::string::npos) << name;
        }
}
