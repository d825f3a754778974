// Pages through the E-module drivers, as the module's stand-in gets them.

#include "plugins/drivers/epson_modules/emodule/common/driver.h"
#include "plugins/drivers/epson_modules/emodule/common/modules.h"
#include "plugins/drivers/epson_modules/emodule/testing/fixture.h"
#include "tests/support/installation.h"
#include "tests/support/peers.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/standins.h"

#include "kxlib/files/unique_fd.h"

#include <fcntl.h>
#include <future>
#include <sstream>
#include <sys/file.h>
#include <thread>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// The height is deliberately no multiple of a band's 64 lines: 130 = 2 * 64 + 2, so a page takes
// three BandOut calls and the last has two lines. Several expected values below rest on these two
// numbers.
constexpr unsigned WIDTH = 100, HEIGHT = 130;

class EmodulePrinting : public DriverTest {
protected:
    void SetUp() override { kit.set("emodule"); }
    // installModule() changes the working folder of the whole process, and the drivers find lib/
    // and raster/ relative to it. Without the way back, whatever runs next would start in one of
    // the bare installations.
    void TearDown() override { fs::current_path(folder()); }

    // Goes on in an installation whose only modules are those of the SC-P9500 for RGB pages; the first is that file.
    static void installModule(const fs::path& code)
    {
        static int made = 0;  // each has a path of its own, since the process remembers modules by their paths
        // Has to be worked out before the working folder changes. `code` ought to be absolute as
        // well, since a relative target of a symbolic link counts from the folder of the link.
        const fs::path installation = fs::path(folder()) / ("bare" + std::to_string(++made));
        fs::create_directories(installation / "raster");
        fs::current_path(installation);
        for (const fs::path modules :
             {"lib/epson/plugins/drv-epson-sc-p9500/rgb", "lib/epson/plugins/drv-epson-sc-p9500/rgb.vsd8"}) {
            // Empty folders are enough for the second and third module, as these tests only need
            // their paths to exist; the first is the one that gets loaded.
            fs::create_directories(modules / "E_JHC817_NAE_RGB.plugin");
            fs::create_directories(modules / "E_JIRF19_NAE_RGB.plugin");
            fs::create_symlink(code, modules / "E_JHM3AG_NAE_RGB.plugin");
        }
    }

    std::string callNames() const
    {
        std::string names;
        for (const std::string& name : kit.callNames("emodule")) names += (names.empty() ? "" : " ") + name;
        return names;
    }

    KITDATA kit;
    const fs::path least_module = fs::path(KX_TREE).parent_path() / "tests/emodule_least.so";
};

// The id 77 comes back as job.jobId=77 from the printers that are told of it; for the others the
// expected value is 0.
KXJOB namedJob(const std::string& name = "Poster")
{
    KXJOB job;
    job.name = name;
    job.id = 77;
    return job;
}

// `expected` is a list like "bottom=70|jobFlags=0x20|module2=*end of the path|borderless=-", where "-" is a null
// pointer.
void expectFields(const std::string& print_file, const std::string& expected)
{
    // The print file is read as an image whose comments hold the fields. Exactly one page is
    // required, because only pages[0] is looked at below.
    const std::vector<PAMIMAGE> pages = readPam(print_file);
    ASSERT_EQ(pages.size(), 1u);
    std::istringstream list(expected);
    // Splits at '=' and then at '|', so neither sign may occur within a name or a value. A value
    // may be empty, as in "module2=|", but not at the very end of the list: reading it would fail
    // there and end the loop before the comparison.
    for (std::string name, value; std::getline(list, name, '=') && std::getline(list, value, '|');) {
        const auto field = pages[0].comments.find(name);
        const std::string found = field == pages[0].comments.end() ? "-" : field->second;
        // The comments hold decimal numbers, so 0x20 is turned into "32" before the comparison.
        if (value.starts_with("0x")) value = std::to_string(std::stoul(value, nullptr, 16));
        // Paths begin with the folder of the test run, which isn't known beforehand, so only their
        // end is compared.
        if (value.starts_with('*')) EXPECT_THAT(found, testing::EndsWith(value.substr(1))) << name;
        else EXPECT_EQ(found, value) << name;
    }
}

}  // namespace

// The sizes are in dots. The second case is an A4 sheet at 720 dpi: 297 mm / 25.4 * 720 gives
// paperLength=8419, from which margins of 0.1181 and 0.5512 inch take 85 and 397 and leave
// length=7937. In width, 5953 less 85 on either side is 5783. The sheet is given as 210.05 x
// 297.05 mm and still counts as A4. In the first case no sheet is set, so the paper is the image
// plus its margins: 100 + 2 * 85 = 270.
TEST_F(EmodulePrinting, recordsAreThoseOfEachPrinter)
{
    // A resolution of 0 is that of the print mode.
    // clang-format off
    const struct { const char* driver; SERVER_COLOURSPACE colourspace; CHANGES changes; double dpi; const char* fields; } cases[] = {
        {P9500, CS_RGB, {{22, 1}, {7, 1}}, 720,
         "version=9|format=7|output=101|xdpi=720|modeXdpi=600|paperWidth=270|paperLength=300|width=100|length2=130|top=0|bottom=70|"
         "media=360|bits=2|modeFlags=0x903|jobFlags=0x80000020|source=530|sheet=256|allOnes=0xFFFF|extra=16|kind=1|borderless=-|"
         "module1=*/lib/epson/plugins/drv-epson-sc-p9500/rgb.vsd8/E_JHM3AG_NAE_RGB.plugin|module3=*/E_JIRF19_NAE_RGB.plugin|"
         "paths.version=3|paths.module4=*/E_JCDG01_NAE_RGB.plugin|paths.module5=*/E_DBRS00_NAE_RGB.plugin|paths.address=127.0.0.1|"
         "paths.folder=*/lib/media/epson/drv-epson-sc-p9500|adjust.version=9|adjust.mask=0|job.version=5|job.one=01|job.jobId=77|"
         "job.application=Kelvaro Orvane|job.document=Poster|job.host=localhost|job.maker=Kelvaro|job.system=Mac OS X|"
         "job.paper=Premium Lu|job.output=00010001|page.version=3|page.colour=6|page.page=3|page.intent=220|abwp.one=-"},
        {P9500, CS_CMYK, {{22, 1}, {38, 0}, {8, 4}, {11, 26}, {12, 210.05}, {13, 297.05}, {23, 1}, {9, 2}, {2, 1}, {4, 9}, {5, 8}, {10, -2}, {17, 100}, {18, 3}, {19, 900}, {20, 2}, {21, 0}}, 720,
         "format=4|paperWidth=5953|paperLength=8419|width=5783|length=7937|source=4|sheet=9|modeFlags=0x107|jobFlags=0x80000040|"
         "module1=*/cmyk/E_KHM3AG_NAE.plugin|job.output=01010000|page.colour=4|adjust.mask=0x4DF|adjust.inkDuty=900|adjust.feed=-128|"
         "adjust.dryPerPass=8|adjust.thickness=0|adjust.suction=166|adjust.dryTime=9|adjust.platenGap=7|adjust.rollTension=2"},
        {P9500, CS_BLACK, {{6, 37}, {7, 1}, {3, 1}, {8, 3}, {17, -99}, {25, -7}, {27, 7}, {33, 1}}, 0,
         "format=7|output=50|output2=101|extra=0|xdpi=1200|paperWidth=100|paperLength=130|modeFlags=0x183|jobFlags=0x80000431|source=257|"
         "borderless=0x20001|adjust.suction=40|page.colour=7|abwp.one=1|abwp.x=-7|abwp.gamma=220|abwp.highlightPoint=1"},
        {P9500, CS_RGB, {{8, 5}, {11, 26}, {14, 1}, {13, 2}}, 720, "paperWidth=100|paperLength=1440|width=269|length=958|source=264|sheet=256"},
        {P5000, CS_RGB, {{33, 1}, {5, 4}, {9, 1}, {7, 1}, {15, -120}, {16, 4}}, 0,
         "output=16|output2=16|paperWidth=5953|paperLength=8235|width=100|length=130|bottom=84|source=7|sheet=9|modeFlags=0x101|jobFlags=0x80000830|kind=0|"
         "module1=-|module2=*/rgb/E_JHC810_LBE_RGB.plugin|paths.module4=*/E_JCDG00_LBE_RGB.plugin|paths.module5=-|adjust.version=4|"
         "adjust.suction=-90|adjust.platenGap=4|job.version=4|job.jobId=0|job.output=-"},
        {P5000, CS_CMYK, {{5, 1}, {6, 0}}, 0, "paperWidth=100|paperLength=130|bottom=0|jobFlags=0x80000410|borderless=0x20001|kind=1|module2=*/cmyk/E_KHC810_LAE.plugin"},
        {P5300, CS_RGB, {{1, 25}, {0, 0}, {14, 1}, {15, 1}, {11, 2000}, {12, 3}}, 0,
         "version=12|xdpi=360|top=42|bottom=0|modeFlags=0x10101|extra=0x180|identifier=1|module2=|adjust.mask=0x100008|adjust.inkDuty=0|adjust.channelDuty=* 2000 2000|"
         "job.version=7|job.application=Orvane|job.maker=Kelvaro/Orvane/9.1|job.system=macOS|page.version=5"},
        {P5300, CS_CMYK, {{3, 9}, {0, 4}}, 0, "version=9|paperWidth=5953|paperLength=8235|modeFlags=0x103|jobFlags=0x80010030|source=0x11E|identifier=5|extra=0|adjust.channelDuty=* 0 0"},
        {P9000, CS_RGB, {{5, 97}, {34, 2}, {9, 10}, {12, 2}, {10, 21}, {11, 29.7}, {6, 4}, {25, 0}}, 0,
         "media=360|modeYdpi=1440|modeFlags=0x183|sheet=9|kind=0|module2=*/vez-adevi-va-r9000/rgb/E_JHC810_KBE_RGB.plugin|paths.version=2|paths.address=-|"
         "job.version=5|job.jobId=0|job.output=00010001|page.colour=7|abwp.gamma=160"},
        {ZORBLX, CS_CMYK, {{9, 10}, {10, 210}, {11, 297}, {6, 4}}, 0, "media=284|sheet=256|paperLength=8419|paths.module4=*/cmyk/E_JCDG00_KCE.plugin"},
        {P20000, CS_RGB, {{5, 27}, {6, 1}, {7, 4}, {10, 1}}, 0,
         "xdpi=300|bottom=35|paperWidth=2480|width=2410|modeFlags=0x902|extra=16|adjust.version=7|job.jobId=77|paths.module5=*/E_DBRS00_HAE_RGB.plugin"},
        {P20000, CS_RGB, {{5, 34}}, 0, "modeFlags=0x183|page.colour=7"},
        {P20500, CS_RGB, {{5, 39}, {23, 1}}, 0, "modeFlags=0x983|extra=0x80|module2=-|module3=-|paths.version=-"},
        {P20500, CS_CMYK, {{23, 1}}, 0, "modeFlags=0x903|extra=0"},
        {T5100, CS_RGB, {{21, 1}, {16, 8}, {7, 6}}, 0,
         "modeXdpi=2400|bits=1|modeFlags=1|source=0x117|paperLength=7016|length=6473|adjust.version=8|adjust.mask=0x10|adjust.suction=168|"
         "adjust.channelDuty=* 1024 1024|job.version=6|job.jobId=77|job.output=-|page.colour=0|page.page=16"},
        {T5400, CS_BLACK, {{21, 1}, {7, 5}}, 0, "source=0x108|kind=1|adjust.mask=0|page.colour=4|module3=*/t5400/rgb/E_JIRF16_MBE_RGB.plugin"},
        {P8500, CS_RGB, {{3, 43}, {4, 3}, {5, 10}, {18, 5}}, 0,
         "modeFlags=0x883|jobFlags=0x80000021|source=0x218|extra=0x210|module2=|job.version=8|job.one=-|job.maker=Kelvaro Software/Orvane/9.1|"
         "page.page=3|abwp.brightness=5|abwp.gamma=220"},
        {P8500, CS_BLACK, {{3, 33}}, 0, "page.colour=7"},
        {T7700, CS_RGB, {{3, 19}, {12, 1}, {11, 500}}, 0, "source=0x215|extra=0x200|adjust.mask=1|adjust.inkDuty=500|adjust.channelDuty=* 1024|page.colour=14|page.page=6"},
        {P700, CS_RGB, {{3, 1}, {4, 2}, {10, 1}, {11, 1}, {12, 33}, {13, 1}, {6, 1}}, 0,
         "version=12|paperWidth=2976|width=3258|bottom=0|modeFlags=0x10001|jobFlags=0x80010010|source=0x103|sheet=260|extra=0x180|identifier=3|"
         "borderless=-|paths.version=-|adjust.mask=1|adjust.inkDuty=338|job.version=7|job.host=-|page.version=6"},
        {P700, CS_BLACK, {{3, 0}, {4, 0}, {5, 4}}, 0, "xdpi=360|bottom=42|paperWidth=185|paperLength=895|length=130|sheet=256|jobFlags=0x80000000|adjust.mask=0"},
        {P600, CS_RGB, {{4, 28}, {6, 0}, {5, 1}, {11, 1}, {16, 3}}, 0,
         "version=8|output=9|paperWidth=6120|paperLength=7736|bottom=84|modeFlags=0x81|source=0x117|sheet=1|adjust.version=2|adjust.mask=0|job.version=2|abwp.x=3"},
        {P800, CS_CMYK, {{4, 29}, {5, 3}}, 0, "paperWidth=268|modeFlags=1|page.colour=4|module3=*/scp800/cmyk/E_KIRCH0_GJE.plugin"},
    };
    // clang-format on
    for (const auto& c : cases) {
        // Several cases share a driver, so the position in the table is needed to tell which one
        // failed.
        SCOPED_TRACE(std::string(c.driver) + ", case " + std::to_string(&c - cases));
        const DRIVER driver(c.driver);
        PAGESETUP pagesetup = changedPagesetup(driver, c.changes, c.colourspace);
        // Changes the page but not the chosen mode; that's why the first case expects xdpi=720
        // beside modeXdpi=600.
        if (c.dpi > 0) pagesetup.x_resolution = pagesetup.y_resolution = c.dpi;
        expectFields(printPage(driver, pagesetup, namedJob(), WIDTH, HEIGHT), c.fields);
    }
}

// With option 36 of P9500 the page grows from 130 to 3673 lines. The 3543 lines skipped are 150 mm
// at 600 dpi, and an inline label leaves them out. Option 37 does the same only for a chart that
// the printer itself measures.
TEST_F(EmodulePrinting, theJobDecidesNameAddressSkipAndMeasuring)
{
    KXJOB chart = namedJob();
    chart.flags2 = JOB2_CALCHECK_CHART;
    // Besides the flag of the job, the chart has an output page marked as measured by the printer.
    // Such a job doesn't change the flags for P20000, unlike P9500 with option 37.
    chart.output_pages.push_back({.type = PAGE_CALCHECK, .flags = PAGEFLAG_MEASURED_BY_PRINTER});
    PAGESETUP of_printer;
    // The address reaches the driver by way of keys: the job names a stored page setup, and that
    // names the stored printer. The module's data folder then ends in that address too.
    of_printer.printer_key = KXGetDBFINFO(storeNetworkPrinter("127.0.0.9", P5300)).value().key;
    KXJOB networked = namedJob();
    networked.pagesetup_key = KXPutNewDBFile<TYPE_PAGESETUP>("networked", of_printer).value().key;
    // clang-format off
    const struct { const char* driver; CHANGES changes; KXJOB job; const char* fields; bool inline_label = false; } cases[] = {
        {P9500,  {{36, 1}}, namedJob(), "length=3673|paperLength=3815"},
        {P9500,  {{36, 1}}, namedJob(), "length=130", true},
        {P9500,  {{37, 1}}, namedJob(), "length=130"},
        {P9500,  {{37, 1}}, chart,      "length=3673|jobFlags=0xA0800020"},
        {P20000, {},        chart,      "jobFlags=0x80000020"},
        {P5300,  {},        networked,  "paths.address=127.0.0.9|paths.folder=*/lib/media/epson/scp5300/127.0.0.9"},
        {T7700,  {},        namedJob("A name that is cut just before ä"), "job.document=A name that is cut just before "},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const std::string file =
            printPage(driver, changedPagesetup(driver, c.changes), c.job, WIDTH, HEIGHT, {}, c.inline_label);
        expectFields(file, c.fields);
        // The page is black, and what is skipped before it is white.
        const PAMIMAGE page = readPam(file).at(0);
        // Black is 0 in each of the three samples of a pixel, so an intact page has 100 * 130 * 3
        // = 39000 zeros, whatever is skipped before it.
        EXPECT_EQ(std::ranges::count(page.samples, 0), WIDTH * HEIGHT * 3);
        EXPECT_EQ(page.at(0, page.height - 1, 0), 0u);
    }
}

// A value of 0 by itself doesn't turn the conversion off. Stored along with flags of 0, as earlier
// options have it, it still gives page.colour=6, even after another option has been changed. Only
// when a client sets it to 0 afterwards does the page get 4.
TEST_F(EmodulePrinting, coloursAreConvertedThoughAnEarlierVersionHadThatOff)
{
    const DRIVER driver(P700);
    constexpr unsigned COLOUR_MANAGEMENT = 1;
    USERGUI options = ENTRY(driver, OutputDriverGetCustomData)(0).value();
    USERGUIGADGET& earlier = *KXUserGuiFindGadget(COLOUR_MANAGEMENT, &options);
    earlier.value = 0;
    earlier.flags = 0;
    // Takes `options` by reference, so each call prints with what the steps in between have made
    // of them. The options replace the driver's defaults as a whole, without going through
    // change().
    const auto print = [&] {
        const auto store = [&](USERGUI& stored) { stored = options; };
        return printPage(driver, pagesetupWith(driver, store, CS_RGB), {}, WIDTH, HEIGHT);
    };
    expectFields(print(), "page.colour=6");
    // Any change has the driver update the options, and that update must not take the old 0 for a
    // choice of the user.
    change(driver, options, {{2, 1}});
    expectFields(print(), "page.colour=6");
    change(driver, options, {{COLOUR_MANAGEMENT, 0}});
    expectFields(print(), "page.colour=4");
}

TEST_F(EmodulePrinting, theLastBandIsWholeOnlyForEscP3)
{
    const DRIVER driver(P9500);
    for (const auto& [colourspace, bottom] : {std::pair{CS_RGB, 192}, {CS_CMYK, 130}}) {
        // Clears the calls noted so far; otherwise those of the RGB page would stand before those
        // of the CMYK page.
        kit.set("emodule");
        // The stand-in refuses a band whose padding isn't zero.
        EXPECT_NE(printPage(driver, changedPagesetup(driver, {}, colourspace), {}, WIDTH, HEIGHT,
                            [](std::vector<std::uint8_t>& line, unsigned) { std::ranges::fill(line, 9); }),
                  "");
        // Has to stop the test on a difference, since back() below needs at least one BandOut
        // call.
        ASSERT_EQ(callNames(), "InitJob InitPage BandOut BandOut BandOut TerminatePageEx DestroyJob");
        const QJsonObject last = kit.calls("emodule", "BandOut").back();
        EXPECT_EQ(last["lines"].toInt(), 2);
        EXPECT_EQ(last["top"].toInt(), 128);
        EXPECT_EQ(last["bottom"].toInt(), bottom);
    }
}

TEST_F(EmodulePrinting, aFailingModuleFailsThePageAndIsWoundUp)
{
    // clang-format off
    const struct { const char *play, *message, *calls; } cases[] = {
        {R"("call": "InitJob")",           "Failed InitJob() error = 7",                  "InitJob"},
        {R"("call": "InitPage")",          "Failed InitPage(), error = 7",                "InitJob InitPage DestroyJob"},
        {R"("call": "BandOut", "nth": 2)", "Error 7 while writing band for scanline 127", "InitJob InitPage BandOut BandOut TerminatePageEx DestroyJob"},
        {R"("call": "TerminatePageEx")",   "Failed TerminatePage(), error = 7",           "InitJob InitPage BandOut BandOut BandOut TerminatePageEx TerminatePageEx DestroyJob"},
        {R"("call": "DestroyJob")",        "Failed DestroyJob(), error = 7",              "InitJob InitPage BandOut BandOut BandOut TerminatePageEx DestroyJob"},
    };
    // clang-format on
    const DRIVER driver(P5000);
    for (const auto& c : cases) {
        // Puts the case into a script such as {"play": [{"result": 7, "call": "InitJob"}]}, which
        // lets that call return 7. It also clears the calls of the case before.
        kit.set("emodule", std::string(R"({"play": [{"result": 7, )") + c.play + "}]}");
        const LOGGED logged;
        EXPECT_EQ(printPage(driver, changedPagesetup(driver, {}), {}, WIDTH, HEIGHT), "") << c.play;
        EXPECT_THAT(logged.text, HasSubstr(c.message));
        EXPECT_EQ(callNames(), c.calls);
        // The unfinished print file must be gone as well, whichever call failed.
        EXPECT_TRUE(fs::is_empty("raster"));
    }
}

// Of the 100 lines written, 64 fill a band and are handed over; the other 36 are still waiting
// when the page is cancelled and must be dropped. That's why a single BandOut is expected, while
// the module is still wound up in full.
TEST_F(EmodulePrinting, theRestOfACancelledPageIsNotWritten)
{
    const DRIVER driver(P9500);
    printWith(driver, changedPagesetup(driver, {}), {}, 1000, 10000, [&](OutputDriverObject& object) {
        const std::vector<std::uint8_t> line(object.bytes_per_line);
        EXPECT_EQ(ENTRY(driver, OutputDriverInit)(object), 0);
        for (int y = 0; y < 100; ++y) EXPECT_EQ(ENTRY(driver, OutputDriverWriteScanline)(object, line.data()), 0);
        // Cleans up without OutputDriverClose, as happens on cancelling. The exchange leaves a
        // null pointer in the object, so that the data can't be released a second time through it.
        ENTRY(driver, OutputDriverCleanup)(std::exchange(object.private_data, nullptr));
        // Even uncompressed, 100 lines are the most that may be there; filling up to the announced
        // 10000 would go far beyond.
        EXPECT_LE(fs::file_size(object.file_names.front()), 100 * line.size());
        return false;
    });
    EXPECT_EQ(callNames(), "InitJob InitPage BandOut TerminatePageEx DestroyJob");
}

TEST_F(EmodulePrinting, aFullDiskOrALineTooManyFails)
{
    const DRIVER driver(P9500);
    const PAGESETUP pagesetup = changedPagesetup(driver, {});
    const LOGGED logged;
    printWith(driver, pagesetup, {}, WIDTH, HEIGHT, [&](OutputDriverObject& object) {
        fs::remove(object.file_names.front());
        // Every write to /dev/full fails for want of space. The link has to be in place before
        // OutputDriverInit, to which the object with this file name is given.
        fs::create_symlink("/dev/full", object.file_names.front());
        // Output may be buffered, so the error can show at the start, at a line or only on
        // closing. It's enough that one of the three fails, and && keeps the later ones from
        // running after it.
        EXPECT_FALSE(ENTRY(driver, OutputDriverInit)(object) == 0 && writeLines(driver, object, {}) &&
                     ENTRY(driver, OutputDriverClose)(object) == 0);
        return false;
    });
    EXPECT_THAT(logged.text, HasSubstr("Disk full?"));
    printWith(driver, pagesetup, {}, WIDTH, HEIGHT, [&](OutputDriverObject& object) {
        EXPECT_TRUE(ENTRY(driver, OutputDriverInit)(object) == 0 && writeLines(driver, object, {}));
        // The first round has written all 130 lines, numbered 0 to 129, so the next line would be
        // 130, the number in the message below.
        EXPECT_FALSE(writeLines(driver, object, {}));
        return false;
    });
    EXPECT_THAT(logged.text, HasSubstr("attempted to write past end of job line = 130"));
}

// These pages have to be turned down before any module is called, which the empty list of calls
// after the loop confirms for all cases together. In the last one the sheet is 5 mm long, but its
// margins of 0.1181 and 0.5512 inch already need 17 mm.
TEST_F(EmodulePrinting, pagesThatThePrinterCannotTakeAreRefused)
{
    // clang-format off
    const struct { const char* driver; SERVER_COLOURSPACE colourspace; CHANGES changes; const char* message; } cases[] = {
        {P9500, CS_HEXACHROME, {},                          "Unsupported colourspace"},
        {P600,  CS_CMYK,       {},                          "Unsupported colourspace"},
        {T5100, CS_CMYK,       {},                          "t5100/cmyk/ does not exist"},
        {P8500, CS_CMYK,       {{3, 33}},                   "Advanced Black and White mode is only supported in RGB colourspaces"},
        {P9500, CS_RGB,        {{8, 4}, {11, 26}, {13, 5}}, "The sheet is smaller than its margins"},
    };
    // clang-format on
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const LOGGED logged;
        EXPECT_EQ(printPage(driver, changedPagesetup(driver, c.changes, c.colourspace), {}, WIDTH, HEIGHT), "");
        EXPECT_THAT(logged.text, HasSubstr(c.message));
    }
    EXPECT_EQ(callNames(), "");
}

TEST_F(EmodulePrinting, unusableModulesAreNamed)
{
    std::string foreign = contentOf(least_module);
    // The machine is at offset 18, behind the 16 identifying bytes and the two of the file type.
    // With one bit changed the file belongs to another processor, and the loader won't take it.
    foreign[18] ^= 1;  // the machine in the ELF header
    std::ofstream("foreign.so", std::ios::binary) << foreign;
    std::string incomplete = contentOf(least_module);
    // Overwriting one letter keeps the length, so all offsets in the file stay valid and the
    // library still loads; only the search for ResetJob fails. The name must occur in the file, or
    // the index would be invalid.
    incomplete[incomplete.find("ResetJob")] = 'X';  // the first is in the table of exported names
    std::ofstream("incomplete.so", std::ios::binary) << incomplete;
    // clang-format off
    const struct { fs::path code; const char* message; } cases[] = {
        {"nowhere",                          "E_JHM3AG_NAE_RGB.plugin does not exist"},
        {fs::absolute("foreign.so"),         "Could not init plugin"},
        {fs::absolute("incomplete.so"),      "Could not load plugin"},
        {least_module,                       "Error -1 while writing band for scanline 63"},
    };
    // clang-format on
    const DRIVER driver(P9500);
    for (const auto& c : cases) {
        installModule(c.code);
        const LOGGED logged;
        EXPECT_EQ(printPage(driver, changedPagesetup(driver, {}), {}, WIDTH, HEIGHT), "");
        EXPECT_THAT(logged.text, HasSubstr(c.message));
    }
    // Works in the installation of the last case, where the first module is usable. A missing
    // third module must therefore be noticed for its own sake.
    fs::remove("lib/epson/plugins/drv-epson-sc-p9500/rgb.vsd8/E_JIRF19_NAE_RGB.plugin");
    const LOGGED logged;
    EXPECT_EQ(printPage(driver, changedPagesetup(driver, {}), {}, WIDTH, HEIGHT), "");
    EXPECT_THAT(logged.text, HasSubstr("E_JIRF19_NAE_RGB.plugin does not exist"));
}

// This program has the description of the SC-P9500 linked in.
TEST_F(EmodulePrinting, calibrationDataAreFetchedWhole)
{
    ABORTFLAG stop = 0;
    const fs::path saved = "lib/media/epson/drv-epson-sc-p9500";
    // Holds `stop` by reference, so a later KXAbort(stop) also reaches a fetch that is already
    // running in another thread.
    const auto fetch = [&](const char* address) {
        return emodule::fetchCalibrationData(emodule::model, address, stop, [] { return true; });
    };
    kit.set("emodule", R"({"play": [{"call": "GetCalibData", "result": 7}]})");
    // The failed fetch leaves its folder behind, which fs::canonical() below relies on, since it
    // throws for a path that doesn't exist.
    EXPECT_EQ(fetch("10.0.0.7"), -1);
    kit.set("emodule");
    {
        // The folder is locked until two processes wait for it.
        const fs::path data = fs::canonical(saved / "10.0.0.7");
        const UniqueFd lock(::open(data.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        ASSERT_EQ(::flock(lock.get(), LOCK_EX), 0);
        // Both fetches run in this process, but flock() belongs to the open file and not to the
        // process, so each waits with a descriptor of its own.
        auto one = std::async(std::launch::async, fetch, "10.0.0.7"),
             other = std::async(std::launch::async, fetch, "10.0.0.7");
        // Counts the open descriptors that lead to the folder. There are three once both fetches
        // have opened it: theirs and that of `lock`. Only then is the lock given up, so that the
        // two really overlap.
        const std::string count_users = "find /proc/[0-9]*/fd -lname " + KXShellWord(data) + " 2>/dev/null | wc -l";
        EXPECT_TRUE(waitUntil([&] { return shell(count_users).output == "3\n"; }));
        ::flock(lock.get(), LOCK_UN);
        EXPECT_EQ(one.get(), 0);
        EXPECT_EQ(other.get(), 0);
    }
    // Two fetches succeeded with one call to the module: the one that waited made do with the data
    // that the other had brought meanwhile.
    EXPECT_EQ(callNames(), "GetCalibData");
    EXPECT_EQ(contentOf(saved / "10.0.0.7/calibration.txt"), "10.0.0.7\n");
    // The address becomes the name of a folder, so one that leads out of the data folder is
    // refused.
    EXPECT_EQ(fetch("../away"), -1);

    // The former data are there until all new ones have come.
    std::ofstream(saved / "10.0.0.7/calibration.txt") << "of another printer";
    // A fetch that didn't have to wait for another asks the module again even though data exist.
    // Its failure must show in the result and leave the existing file as it was.
    kit.set("emodule", R"({"play": [{"call": "GetCalibData", "result": 7}]})");
    EXPECT_EQ(fetch("10.0.0.7"), -1);
    EXPECT_EQ(contentOf(saved / "10.0.0.7/calibration.txt"), "of another printer");
    kit.set("emodule");
    EXPECT_EQ(fetch("10.0.0.7"), 0);
    EXPECT_EQ(contentOf(saved / "10.0.0.7/calibration.txt"), "10.0.0.7\n");
    // The new data must not leave a second folder next to the one of the address, whether the
    // fetch failed or succeeded.
    EXPECT_EQ(std::ranges::distance(fs::directory_iterator(saved)), 1) << "nothing stays beside them";

    // A printer that keeps the module waiting holds up neither a page nor a stop.
    const fs::path folder = saved / "10.0.0.9";
    fs::create_directories(folder);
    std::ofstream(folder / "calibration.txt") << "10.0";  // an earlier version was ended while it fetched them
    kit.set("emodule", R"({"play": [{"call": "GetCalibData", "delay_ms": 60000}]})");
    const auto begun = std::chrono::steady_clock::now();
    // The future of std::async waits for its thread when it is destroyed, so `stop`, which was
    // declared earlier, outlives the thread even if an assertion ends the test.
    auto waiting = std::async(std::launch::async, fetch, "10.0.0.9");
    // Waits up to 3000 * 10 ms = 30 s for the fetch to be inside the module; before that, the
    // checks below would prove nothing.
    for (int wait = 0; wait < 3000 && !kit.waits("emodule", "GetCalibData"); ++wait)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    ASSERT_TRUE(kit.waits("emodule", "GetCalibData"));
    EXPECT_TRUE(fs::is_empty(folder)) << "its pages would use half the data";
    const DRIVER driver(P9500);
    // Prints while the fetch is still held up, so a page may not wait for the calibration of
    // another address.
    EXPECT_NE(printPage(driver, changedPagesetup(driver, {}), {}, WIDTH, HEIGHT), "");
    KXAbort(stop);
    EXPECT_EQ(waiting.get(), -1);
    // The module alone would take 60 s, so staying under 30 s shows that the stop ended the fetch
    // and not the end of the delay.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(30));
    // Without this the next fetch would find the stop still set and fail for that reason instead
    // of the module's.
    stop = 0;

    // The installation is a new one, so its data folder starts out empty. A module that can't
    // deliver must fail the fetch and leave an empty folder rather than partial data.
    installModule(least_module);
    EXPECT_EQ(fetch("10.0.0.8"), -1);
    EXPECT_TRUE(fs::is_empty("lib/media/epson/drv-epson-sc-p9500/10.0.0.8"));
}
