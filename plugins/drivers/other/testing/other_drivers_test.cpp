// The drivers as their host calls them, with lines that the test makes.

#include "plugins/drivers/common/testing/driver_fixture.h"
#include "plugins/drivers/other/testing/readers.h"

#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"

#include <gmock/gmock.h>
#include <random>

using namespace readers;
using namespace std::string_literals;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

using OtherDrivers = DriverTest;
using BYTES = std::vector<std::uint8_t>;

constexpr const char *OKI = "drv-oki-pro-9000.so", *MIMAKI = "drv-mimaki-jv400.so", *Q5 = "drv-cet-q5.so",
                     *K2 = "drv-cet-k2.so", *TECKWIN = "drv-teckwin-ts2513l.so", *NANOO = "drv-xp6090.so";

// One step of a user: the id of an option and its new value. The value is a double because sheet
// widths such as 8.5 go the same way as choices from a list.
struct CHOICE {
    unsigned gadget;
    double value;
};
using CHOICES = std::vector<CHOICE>;

// The choices are made one after the other, as in a client: one may bring up the next.
PAGESETUP choose(const DRIVER& driver, const CHOICES& choices, SERVER_COLOURSPACE colourspace = CS_CMYK)
{
    // Both fields are set since the id does not tell a list from a decimal: 8.5 becomes 8 in value
    // and stays 8.5 in float_value.
    const auto change = [&](USERGUI& options) {
        for (const auto [id, value] : choices) {
            USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, &options);
            // A failed assertion leaves this lambda only. The page setup is still made, with the
            // choices up to that point, so the test goes on but is marked as failed.
            ASSERT_TRUE(gadget) << id;
            gadget->value = int(value);
            gadget->float_value = value;
            // Looked up for each driver, because the entry may be absent. The item id is 0, as the
            // options being edited here belong to no stored printer.
            if (const auto update = ENTRY(driver, OutputDriverUpdateCustomData)) update(0, options, colourspace);
        }
    };
    return pagesetupWith(driver, change, colourspace);
}

// Puts the profile into the database and returns its key, which is how a page setup refers to it.
// A failed write throws in value().
KXKEY_ELEMENT stored(const PAPERPROFILE& profile)
{
    return KXPutNewDBFile<TYPE_PAPERPROFILE>("profile", profile).value().key;
}

// Needs at least one message in the log, since back() on an empty list is undefined.
std::string lastMessage() { return GetErrorMessagesWithBacklog(600).back().text; }
// Sets every bit, so each ink has its largest dot everywhere: 1 with one bit per dot, 3 with two.
void solid(BYTES& line, unsigned) { std::ranges::fill(line, 0xFF); }

// The rows of a plane, from the top, whose first pixel has ink.
unsigned inkedRows(const DOTS& page, char ink)
{
    // Counts inked rows over the whole height, without stopping at the first bare one. That leaves
    // out the empty rows with which a page may be filled up at its end.
    unsigned rows = 0;
    for (unsigned y = 0; y < page.height; ++y) rows += page.at(ink, 0, y) != 0;
    return rows;
}

// Compares the raw bytes of the default settings. A command is two letters, a byte with the length
// of its payload, then the payload: QK has the length 8 and eight bytes after it, and Q@ has
// length 0 and none.
TEST_F(OtherDrivers, aMimakiJobStartsWithItsSettings)
{
    const DRIVER driver(MIMAKI);
    const std::string stream = printPage(driver, pagesetupWith(driver, {}), {}, 1000, 500);
    // The s at the end makes the joined literal a std::string with its full length. As a plain C
    // string it would end at the first zero byte, and the comparison would cover hardly more than
    // QK.
    const std::string start = "QK\x08\xFF\xFF\xFF\0\0\0\0\xFF"
                              "Q@\0"
                              "QP\x0D\0\x84\x03\x84\x03\xFF\xFF\0\x01\xFF\0\0\xFF"
                              "QC\x0B\x01\0\0\0\0\xFF\xFF\xFF\0\xFF\0"
                              "QS\x08\x57\x03\0\0\x4B\x05\0\0"
                              "QA\x03\xFF\0\0"s;
    EXPECT_EQ(stream.substr(0, start.size()), start);
    EXPECT_TRUE(stream.ends_with("QR\x01\0QR\x01\x01QE\0"s));
    EXPECT_EQ(readMimaki(stream).page.inks, "KCMY");
}

// Each case makes a few choices and compares the whole payload of one command, so a byte that
// should have kept its default is noticed as well. In the QC case the pass drying of 20000 arrives
// as C8, which is 200, and the drying of 300 as 2C 01, low byte first.
TEST_F(OtherDrivers, mimakiOptionsReachTheirBytes)
{
    // The ids of the driver's options. They have gaps, so CUTTER and DROP are numbered by hand.
    enum : unsigned { QUALITY = 10, OVERPRINT, PRE, PLATEN, POST, DIRECTION, DRYING, PASS_DRYING };
    enum : unsigned { INKS = 20, WHITE_PRINTS, CUTTER = 23, DROP = 26 };
    // clang-format off
    const struct { CHOICES choices; const char* command; std::string payload; double x_dpi = 900; } cases[] = {
        {{{PRE, 17}, {PLATEN, 1}, {POST, 37}},               "QK", "\x23\0\x37\0\0\0\0\xFF"s},
        {{{QUALITY, 3}, {INKS, 3}},                          "QP", "\0\x84\x03\xB0\x04\x40\xFF\0\x01\xFF\x02\0\xFF"s, 1200},
        {{{QUALITY, 2}, {DROP, 4}},                          "QP", "\x01\x84\x03\x84\x03\x0C\x01\0\x01\xFF\0\0\xFF"s},
        {{{QUALITY, 1}, {INKS, 1}, {DROP, 1}, {OVERPRINT, 8}}, "QP", "\x12\x84\x03\x84\x03\x0C\xFF\0\x09\xFF\0\0\xFF"s},
        {{{QUALITY, 7}, {DIRECTION, 5}, {DROP, 9}},          "QP", "\0\x84\x03\x84\x03\xFF\xFF\x01\x01\xFF\0\0\xFF"s},
        {{{CUTTER, 1}, {PASS_DRYING, 20000}, {DRYING, 300}}, "QC", "\x01\x01\xC8\x2C\x01\xFF\xFF\xFF\0\xFF\0"s},
        {{{INKS, 2}},                                        "PL", "\x01\x01\x01\0\0\0"s},
        {{{INKS, 2}, {WHITE_PRINTS, 1}},                     "PL", "\x01\x01\0\0\0\0"s},
    };
    // clang-format on
    const DRIVER driver(MIMAKI);
    for (const auto& c : cases) {
        PAGESETUP pagesetup = choose(driver, c.choices);
        // The resolution belongs to the page setup and is set beside the quality. In the QP
        // payload 84 03 is 900 and B0 04 is 1200, so quality 3 needs a page of 1200 dpi to give
        // the expected bytes.
        pagesetup.x_resolution = c.x_dpi;
        const MIMAKIJOB job = readMimaki(printPage(driver, pagesetup, {}, 20, 3));
        EXPECT_EQ(job.commands.at(c.command), c.payload) << "case " << &c - cases;
        // PL is sent only if white is among the inks, and then between QC and QS. Without white
        // the other commands keep their order.
        EXPECT_EQ(job.order, job.page.inks.ends_with('W') ? "QK Q@ QP QC PL QS QA " : "QK Q@ QP QC QS QA ");
    }
}

namespace oki {
// The ids from the driver's option table, which run from 1 to 13 without a gap up to ORDER. The
// order here must follow those ids, not the order in which the options are shown.
enum : unsigned {
    MODEL = 1,
    SOURCE,
    TYPE,
    WEIGHT,
    QUALITY,
    STACKING,
    BINDING,
    SIZE,
    WIDTH,
    HEIGHT,
    UNITS,
    INKS,
    ORDER
};
// Rows of the table of sheet sizes, used as values for SIZE.
enum { A4 = 5, A6 = 7, USER_DEFINED = 48 };

// Sheet size 0 means that no size is known. The job then carries the custom page size 101 and
// dimensions of 0.00, where a new printer's A4 would have given 26.
TEST_F(OtherDrivers, anOkiJobStartsWithItsSettings)
{
    const DRIVER driver(OKI);
    KXJOB job;
    job.name = "Menu";
    const OKIJOB read = readOki(printPage(driver, choose(driver, {{SIZE, 0}}), job, 100, 300));
    EXPECT_THAT(read.pjl,
                ElementsAre("", "JOB NAME = \"Menu\"", testing::StartsWith("COMMENT OKI Pro Driver "),
                            "OKIAUXJOBINFO DATA=\"DocumentName=Menu\"",
                            "OKIAUXJOBINFO DATA=\"ApplicationName=Kelvaro Orvane version 9.1\"", "SET MANUALFEED=OFF",
                            "SET MEDIASRCMANUAL=2", "SET MEDIASRCINTRAY1=4", "SET MEDIASRCINTRAY2=1",
                            "SET MEDIASRCINTRAY3=5", "SET MEDIASRCINTRAY4=6", "SET MEDIASRCINTRAY5=20",
                            "SET MEDIASRCINTRAY6=21", "SET MEDIASRCINTRAY7=22", "SET OKIPAPERSIZECHECK=ENABLE",
                            "SET OKICUPAPERSIZECHECK=ENABLE", "SET QTY=1", "SET COPIES=1", "SET OKIAUTOTRAYSWITCH=ON",
                            "SET OKIRESOLUTION=X600Y600LEVEL2", "SET RENDERMODE=COLOR", "SET OKIEXTRACOLORABLE=DISABLE",
                            "SET OKIUNITOFMEASURE=MILLIMETER", "SET OKIXDIMENSIONMILLIMETER=0.00",
                            "SET OKIYDIMENSIONMILLIMETER=0.00", "SET OUTBIN=UPPER ", "ENTER LANGUAGE=PCL"));
    // The reader writes ^ for the escape character. The 100 dots of a line are filled up to whole
    // bytes, hence 104 in the raster width, and 7 is the code for choosing the tray automatically.
    EXPECT_EQ(read.setup, "^&a0P^&l0O^&l7H^&l101A^&l0S^/l1O^*r0F^*b131M^*r104S^*r128T^/r4WCMYK^*r32768A");
    // The page is sent in bands of 128 rows, so 300 lines take three bands and the reader sees 384
    // rows.
    EXPECT_EQ(read.pages.at(0).height, 3 * 128u);
}

// Each text is a piece of the stream that holds the option's command, often with its neighbour,
// which fixes their order too. 210 x 297 mm and 8.5 x 11 inches must come out as A4 and Letter,
// while 10.05 x 20 cm fits no size and is sent as 100.50 x 200.00 mm. The cases with two models
// check that white survives a change from C941 to C942, that clear does not, and that a C931 drops
// both. The last case is a bare line: an empty row for each of the four toners, closed by W on the
// last.
TEST_F(OtherDrivers, okiOptionsReachTheirCommands)
{
    // clang-format off
    const struct { CHOICES choices; const char* text; } cases[] = {
        {{{SOURCE, 2}, {WEIGHT, 4}},                                 "\n@PJL SET OKIMEDIAINTRAY1=MEDIUM     \n"},
        {{{WEIGHT, 4}, {SIZE, A4}, {STACKING, 1}},                   "=DISABLE\n@PJL SET OUTBIN=LOWER \n"},
        {{{SOURCE, 4}, {TYPE, 5}},                                   "\x1B&l20H\x1B&n11WdCard Stock\x1B"},
        {{{TYPE, 31}},                                               "\x1B&n11WdUSERTYPE20\x1B"},
        {{{SIZE, USER_DEFINED}, {WIDTH, 210}, {HEIGHT, 297}},        "\x1B&l26A"},
        {{{SIZE, USER_DEFINED}, {UNITS, 1}, {WIDTH, 8.5}, {HEIGHT, 11}}, "\x1B&l2A"},
        {{{SIZE, USER_DEFINED}, {UNITS, 2}, {WIDTH, 10.05}, {HEIGHT, 20}}, "=100.50\n@PJL SET OKIYDIMENSIONMILLIMETER=200.00\n"},
        {{{QUALITY, 2}},                                             "\x1B*b179M"},
        {{{MODEL, 2}, {INKS, 1}},                                    "=ENABLE\n@PJL SET OKIEXTRACOLORORDER=TOP\n"},
        {{{MODEL, 1}, {INKS, 2}, {ORDER, 0}},                        "=ENABLE\n@PJL SET OKIEXTRACOLORORDER=BOTTOM\n"},
        {{{MODEL, 1}, {INKS, 2}},                                    "\x1B/r5WCMYKL"},
        {{{MODEL, 1}, {INKS, 2}, {MODEL, 2}},                        "\x1B/r4WCMYK"},
        {{{MODEL, 1}, {INKS, 1}, {MODEL, 2}},                        "\x1B/r5WCMYKW"},
        {{{MODEL, 1}, {INKS, 1}, {MODEL, 0}},                        "\x1B/r4WCMYK"},
        {{},                                                         "\x1B*b0V\x1B*b0V\x1B*b0V\x1B*b0W\x1B*rC"},
    };
    // clang-format on
    const DRIVER driver(OKI);
    for (const auto& c : cases) EXPECT_THAT(printPage(driver, choose(driver, c.choices), {}, 8, 1), HasSubstr(c.text));
}

// Checks where the options of the fifth toner appear and how they are labelled after each change
// of model or ink.
TEST_F(OtherDrivers, theOptionsOfTheFifthTonerStandBehindTheStacking)
{
    const DRIVER driver(OKI);
    const auto labelsBehindStacking = [&](const CHOICES& choices) {
        // Reads the options back by their key, so the labels are those that were stored and not
        // those in the test's memory.
        const USERGUI options = KXGetDBFileUsingKey<TYPE_USERGUI>(choose(driver, choices).driver_options_key).value();
        std::string labels;
        // Collects whatever lies between stacking and binding. If binding were missing, at() would
        // throw at the end of the list instead of running past it.
        for (int i = KXUserGuiPositionAfterGadget(STACKING, options); options.gadgets.at(i).id != BINDING; ++i)
            labels += options.gadgets[i].label + ": " + options.gadgets[i].choices.at(options.gadgets[i].value) + "; ";
        return labels;
    };
    EXPECT_EQ(labelsBehindStacking({}), "");
    EXPECT_EQ(labelsBehindStacking({{MODEL, 2}}), "Inks to use: CMYK; ");
    // Choosing white and then clear must rewrite the rows, not add a second pair. The print order
    // keeps its choice, "last", while the name of the toner in it changes.
    EXPECT_EQ(labelsBehindStacking({{MODEL, 1}, {INKS, 1}, {INKS, 2}}),
              "Inks to use: CMYK + Clear; Print order: Clear last; Clear Ink Generation: None; ");
}

// The printable area ends 100 dots of 600 dpi before each edge: A4 has 4960 x 7014 dots, which
// leaves 4760 x 6814. At 1200 x 600 an A6 sheet is 4960 x 3496, and 200 dots go on the left and
// right but 100 at the top and bottom, leaving 4560 x 3296. A smaller page is not stretched, so A4
// across keeps its 4961 rows. With no size nothing is cut, and 2001 dots are only filled up to
// 2008.
TEST_F(OtherDrivers, anOkiPageIsCutToThePrintableAreaOfItsSheet)
{
    // clang-format off
    const struct { const char* what; CHOICES choices; unsigned width, height, printed_width, printed_rows; } cases[] = {
        {"A4, long edge",         {{SIZE, A4}},               4760, 6814, 4760, 6814},
        {"A4, short edge",        {{SIZE, A4}, {BINDING, 1}}, 4760, 6814, 4760, 6814},
        {"210 x 297 mm on A4",    {{SIZE, A4}},               4961, 7016, 4760, 6814},
        {"A4 across",             {{SIZE, A4}},               7016, 4961, 4760, 4961},
        {"upright at 1200 x 600", {{SIZE, A6}, {QUALITY, 2}}, 4961, 3497, 4560, 3296},
        {"no size, at 1200 dpi",  {{QUALITY, 1}},             2001, 1500, 2008, 1500},
    };
    // clang-format on
    const DRIVER driver(OKI);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const std::string stream =
            printSides(driver, choose(driver, c.choices, CS_BLACK), {}, c.width, c.height, 2, solid);
        const OKIJOB job = readOki(stream);
        // Looks at the last choice of the case, so a case for the short edge must name BINDING
        // last, and no case may have an empty list.
        EXPECT_THAT(job.setup, HasSubstr(c.choices.back().gadget == BINDING ? "^&l2S" : "^&l1S"));
        EXPECT_THAT(job.pjl, Contains("SET RENDERMODE=GRAYSCALE"));
        EXPECT_EQ(job.pages.size(), 2u);
        for (const DOTS& side : job.pages) {
            EXPECT_EQ(side.width, c.printed_width);
            // The rows with ink are counted because the height of a side includes the empty rows
            // that complete its last band. The solid page makes each printed row count.
            EXPECT_EQ(inkedRows(side, 'K'), c.printed_rows);
        }
    }
}

// The name holds a quote, a line break and the escape sequence that leaves PJL. Quote, line break
// and escape character are dropped, so what remains is plain text inside the quotes and cannot
// close the string or begin a command of its own. Both places that carry the name are checked.
TEST_F(OtherDrivers, aJobNameCannotEndAPjlJob)
{
    const DRIVER driver(OKI);
    KXJOB job;
    job.name = "a\"\n@PJL EOJ\x1B%-12345Xb";
    const std::string stream = printPage(driver, pagesetupWith(driver, {}), job, 100, 20);
    EXPECT_TRUE(stream.starts_with("\x1B%-12345X@PJL \n@PJL JOB NAME = \"a@PJL EOJ%-12345Xb\"\n")) << stream;
    EXPECT_THAT(readOki(stream).pjl, Contains("OKIAUXJOBINFO DATA=\"DocumentName=a@PJL EOJ%-12345Xb\""));
}
}  // namespace oki

namespace flatbed {
// Option ids that the flatbed drivers have in common, counted from 0.
enum : unsigned { INK_TYPE, WHITE_GENERATION, VARNISH_GENERATION, VARIABLE_DOT };

// Compares whole headers, including their number of fields. The page of 100 x 3 dots shows up as
// 100 and 3 in each. For Q5 and K2 the last two fields are the number of inks and the bits per
// dot: ten inks give 10, and turning the variable dot off changes 2 to 1. Ink type 77 on the K2
// comes out as plain CMYK.
TEST_F(OtherDrivers, flatbedHeadersDescribeThePage)
{
    // clang-format off
    const struct { const char* driver; CHOICES choices; const char* inks; std::vector<std::uint32_t> header; } cases[] = {
        {Q5,      {{INK_TYPE, 0}, {VARIABLE_DOT, 0}}, "CMYK",       {0x355132, 600, 300, 16, 3, 100, 0, 0, 0, 4, 1}},
        {Q5,      {{INK_TYPE, 9}},                    "CMYKcmOGBW", {0x355132, 600, 300, 32, 3, 100, 0, 0, 0, 10, 2}},
        {K2,      {{INK_TYPE, 77}},                   "CMYK",       {0x4331, 498, 300, 32, 3, 100, 0, 0, 0, 4, 2}},
        {TECKWIN, {{INK_TYPE, 2}},                    "KCMYV",      {0xFAFA, 0, 720, 720, 32, 3, 100, 4, 41}},
        {TECKWIN, {{INK_TYPE, 9}},                    "KCMYcmW",    {0xFAFA, 0, 720, 720, 32, 3, 100, 4, 72}},
        {NANOO,   {{INK_TYPE, 1}},                    "KCMYW",      {0x5555, 720, 720, 32, 3, 100, 0, 5, 2, 6}},
        {NANOO,   {},                                 "KCMYcm",     {0x5555, 720, 720, 32, 3, 100, 0, 6, 2, 6}},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        // The letters are handed to the reader, which gives them to the planes in the order in
        // which the driver writes them.
        EXPECT_EQ(readFlatbed(printPage(driver, choose(driver, c.choices), {}, 100, 3), c.inks).header, c.header);
    }
}

// The job's name decides: only the exact name gets white, and only with generation 0. The page
// itself is bare, so all white in it comes from the driver.
TEST_F(OtherDrivers, aDensityChartStandsOnSolidWhite)
{
    // clang-format off
    const struct { const char* name; double generation; unsigned white; } cases[] = {
        {"Density calibration chart",   0, 3},
        {"Density calibration chart",   3, 0},
        {"Density calibration chart 2", 0, 0},
    };
    // clang-format on
    const DRIVER driver(TECKWIN);
    for (const auto& c : cases) {
        KXJOB job;
        job.name = c.name;
        const PAGESETUP pagesetup = choose(driver, {{INK_TYPE, 8}, {WHITE_GENERATION, c.generation}});
        const DOTS page = readFlatbed(printPage(driver, pagesetup, job, 64, 2), "KCMYcmWV").page;
        // The last dot of the last line is examined, so a white that stops short of the corner is
        // noticed. The varnish and the colours must stay at 0 there.
        for (const char ink : page.inks) EXPECT_EQ(page.at(ink, 63, 1), ink == 'W' ? c.white : 0) << c.name << ink;
    }
}

// The profile is made with the default options and the page setup with the variable dot off. A dot
// of 3 needs two bits, so the profile has won over the option.
TEST_F(OtherDrivers, aStoredProfileDecidesTheSizeOfCetsDots)
{
    const DRIVER driver(Q5);
    PAGESETUP pagesetup = choose(driver, {{VARIABLE_DOT, 0}});
    pagesetup.paper_profile_key = stored(paperProfileOf(driver, choose(driver, {})).value());
    const DOTS page = readFlatbed(printPage(driver, pagesetup, {}, 64, 2, solid), "CMYKcm").page;
    EXPECT_EQ(page.at('m', 63, 1), 3u);
}
}  // namespace flatbed

// Makes a profile with one set of options, perhaps alters it, and prints with it under the default
// options. A case without a message must print; the others must give no output and log the
// expected text.
TEST_F(OtherDrivers, aPaperProfileThatDoesNotFitIsRefused)
{
    using CHANGE = void (*)(PAPERPROFILE&);
    // For the cases whose mismatch comes from the options alone: quality 1, say, makes a profile
    // for another resolution than the default page setup has.
    constexpr CHANGE as_made = [](PAPERPROFILE&) {};
    // clang-format off
    const struct { const char* driver; CHOICES made_with; CHANGE change; const char* message; } cases[] = {
        {OKI,    {},                 as_made,                                                  nullptr},
        {OKI,    {{1, 1}, {12, 1}},  as_made,                                                  "(inktype) setting does not match pagesetup's"},
        {OKI,    {{5, 1}},           as_made,                                                  "(resolution mismatch). Please change it in the media editor"},
        {OKI,    {},                 [](PAPERPROFILE& p) { p.bands[1].band_type = BAND_GREEN; }, "Unknown bandtype 6 encountered"},
        {OKI,    {},                 [](PAPERPROFILE& p) { p.bands[3].bits = 2; },             "Unsupported 2 bpp encountered"},
        {OKI,    {},                 [](PAPERPROFILE& p) { p.bands.resize(7, p.bands[0]); },   "has 7 bands for 4 toners"},
        {MIMAKI, {},                 as_made,                                                  nullptr},
        {MIMAKI, {{20, 2}},          as_made,                                                  "(inktype) setting does not match media's"},
        {MIMAKI, {{26, 4}},          as_made,                                                  "(drop type) setting does not match media's"},
        {MIMAKI, {},                 [](PAPERPROFILE& p) { p.bands[0].dot_values.clear(); },   "is corrupt(screenlevels"},
        {MIMAKI, {},                 [](PAPERPROFILE& p) { p.bands.clear(); },                 "seems to be damaged"},
        {Q5,     {},                 as_made,                                                  nullptr},
        {Q5,     {},                 [](PAPERPROFILE& p) { p.driver_file_name = K2; },         "is for a different printer driver. Please change it in the pagesetup"},
        {Q5,     {{0, 1}},           as_made,                                                  "inktype setting does not match media's"},
        {K2,     {},                 [](PAPERPROFILE& p) { p.colourspace = CS_NCOLOUR; },      "is incompatible with current colourspace. "},
        {NANOO,  {},                 [](PAPERPROFILE& p) { p.bands.pop_back(); },              "lacks an ink"},
        {NANOO,  {},                 [](PAPERPROFILE& p) { p.bands[2].bits = 1; },             "has 1 bits for bandtype 10"},
    };
    // clang-format on
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &c - cases);
        const DRIVER driver(c.driver);
        PAPERPROFILE profile = paperProfileOf(driver, choose(driver, c.made_with)).value();
        // The change has to come before stored(), because the driver gets the profile through its
        // key and would not see a later change to this copy.
        c.change(profile);
        PAGESETUP pagesetup = choose(driver, {});
        pagesetup.paper_profile_key = stored(profile);
        EXPECT_EQ(printPage(driver, pagesetup, {}, 64, 2).empty(), c.message != nullptr);
        if (c.message) {
            EXPECT_THAT(lastMessage(), HasSubstr(c.message));
        }
    }
}

// Every write to /dev/full fails for want of space, but the failure shows only when the buffer is
// flushed. One line stays in the buffer until the file is closed; 6000 lines overflow it while
// they are being written. Both ways must end in the same message.
TEST_F(OtherDrivers, aFullDiskFailsThePage)
{
    for (const char* name : {OKI, MIMAKI, Q5, TECKWIN})
        for (const unsigned height : {1, 6000}) {  // the small page fails when it is closed, the large one on its way
            SCOPED_TRACE(testing::Message() << name << ", " << height << " lines");
            const DRIVER driver(name);
            // The generator starts from its fixed default seed, so each run writes the same noise.
            // Noise hardly compresses, which keeps the large page large even if a driver packs its
            // lines.
            std::minstd_rand noise;
            printWith(driver, pagesetupWith(driver, {}), {}, 4000, height, [&](OutputDriverObject& object) {
                EXPECT_EQ(ENTRY(driver, OutputDriverInit)(object), 0);
                object.files.at(0) = KX_fopen("/dev/full", "wb");
                const bool lines_taken = writeLines(driver, object, [&](BYTES& line, unsigned) {
                    std::ranges::generate(line, [&] { return std::uint8_t(noise() >> 8); });
                });
                EXPECT_EQ(lines_taken, height == 1);
                // Close is called only if all lines were taken, and must then report the failure
                // itself.
                EXPECT_TRUE(!lines_taken || ENTRY(driver, OutputDriverClose)(object) == -1);
                return false;
            });
            EXPECT_EQ(lastMessage(), "Error writing to file, Disk full?");
        }
}

}  // namespace
