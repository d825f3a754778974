// Pages through the HTM2 drivers: what the module is told, the pixels that it gets, and modules that fail.

#include "plugins/drivers/epson_modules/htm2/testing/fixture.h"
#include "tests/support/scripted_printer.h"

#include <QJsonDocument>
#include <cstring>

namespace fs = std::filesystem;
using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// The values that were set, as "ID=VALUE" in their order, with "|" for the start of the job.
std::string parametersIn(const KITDATA& kit)
{
    std::string all;
    for (const QJsonObject& call : kit.calls("htm2")) {
        if (call["call"] == "EPHR_StartJob") all += "| ";
        if (call["call"] != "EPHR_SetValue") continue;
        std::string value =
            call["text"].toString().toStdString() + (call.contains("bytes") ? kit.bytes(call["bytes"]) : "");
        for (const QJsonValue number : call["values"].toArray())
            value += (value.empty() ? "" : ",") + std::to_string(number.toInt());
        all += std::to_string(call["id"].toInt()) + '=' + value + ' ';
    }
    return all;
}

unsigned sampleAt(unsigned x, unsigned y, unsigned plane, unsigned bits)
{
    return (x * 4099 + y * 263 + plane * 9001 + 1) % (1u << bits);
}

FILLLINE patternOf(unsigned width, unsigned bits)
{
    return [=](std::vector<std::uint8_t>& line, unsigned y) {
        for (unsigned i = 0; i < line.size() / (bits / 8); ++i) {
            const unsigned sample = sampleAt(i % width, y, i / width, bits);
            std::memcpy(&line[i * (bits / 8)], &sample, bits / 8);
        }
    };
}

TEST_F(Htm2, eachPrinterSendsItsParametersInItsOrder)
{
    // clang-format off
    const struct { const char* driver; VALUES options; const char *files, *parameters; } cases[] = {
        {r5000,  {},                                             "scr5000/cmyk/",  "504=Paper/Oth | 421=1 102=601100 306=1 411=1 339=20 "},
        {r5000,  {{10, 2}, {11, 9}, {12, 1}, {13, 0}, {14, 0.1}, {15, 150}}, "",   "504=Film | 421=1 102=401109 306=0 411=1 339=100 619=128,128,128,128 "},
        {f10000, {{10, 2}, {11, 2}, {13, 50}, {14, 20}},         "scf10000/cmyk/", "504=Rigid | 421=50 102=700100 306=1 411=1 619=8192,8192,8192,8192 "},
        {f6300,  {{14, 0.5}, {13, 7}},                           "scf6300/cmyk/",  "504=Fabric | 421=1 102=700000 708=121 701=7 306=0 403=1 411=1 "},
        {f6400,  {{10, 1}, {17, 2}, {18, 0}, {14, -2}},          "scf6400/cmyk/",  "504=Thick Fab | 421=1 102=700200 708=1 701=0 306=0 403=0 311=1 411=0 "},
        {f6400h, {{19, 1}, {10, 2}, {17, 0}, {14, 0.7}},         "_OrVi.ini",      "504=Rigid | 421=1 102=700102 708=141 701=0 306=0 403=0 411=1 "},
        {f6400h, {{19, 2}, {11, 22}, {17, 3}},                   "_FpFy.ini",      "504=Thin Fabr | 421=1 102=700081 708=0 701=0 306=0 403=1 411=1 "},
        {f9300,  {{17, 0}, {12, 0}, {16, 1.5}},                  "scf9300/cmyk/",  "504=Fabric | 421=1 102=700000 708=0 701=0 306=1 411=0 619=1536,1536,1536,1536 "},
        {f9400,  {{11, 20}},                                     "scf9400/cmyk/",  "504=Fabric | 421=1 102=700061 708=0 701=0 306=0 411=1 "},
        {s40600, {{10, 2}, {11, 2}, {15, 4}},                    "sc40600/cmyk/",  "504=Backlit F | 421=4 102=401102 708=0 701=0 306=0 "},
        {s60600, {{10, 6}, {11, 8}},                             "sc60600/cmyk/",  "504=Other | 421=1 102=601108 708=0 701=0 306=0 "},
        {s80600, {{17, 1}, {20, 1}, {16, 2}},                    "sc80600/cmyk/",  "504=Vinyl | 421=1 102=400020 708=0 434=1 701=0 306=0 619=2048,2048,2048,2048,2048,2048 "},
        {s80600, {{17, 2}, {10, 4}},                             "",               "504=Canvas | 421=1 102=300350 708=0 701=0 306=0 "},
    };
    // clang-format on
    KXJOB job;
    job.name = std::string(200, 'n');
    const std::string texts =
        "500=" + job.name.substr(0, 125) + " 501=orvane 505=localhost 502=Kelvaro Orvane version 9.1 503=Mac OS X ";
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const DRIVER driver(c.driver);
        const PAGESETUP pagesetup = pagesetupOf(driver, c.options);
        kit.set("htm2");
        ASSERT_FALSE(printPage(driver, pagesetup, job, 3, 2).empty()) << takeLog();
        EXPECT_EQ(parametersIn(kit), texts + c.parameters);
        EXPECT_EQ(kit.calls("htm2", "EPHR_SetValue").at(0)["count"], 126);
        EXPECT_THAT(kit.calls("htm2", "EPHR_CreateInstance").at(0)["settings"].toString().toStdString(),
                    HasSubstr(c.files));
    }
}

TEST_F(Htm2, aLongJobNameIsCutBetweenTwoCharacters)
{
    const DRIVER driver(f6400);
    const PAGESETUP pagesetup = pagesetupOf(driver, {});
    KXJOB job;
    job.name = std::string(124, 'n') + "ä";
    kit.set("htm2");
    ASSERT_FALSE(printPage(driver, pagesetup, job, 3, 2).empty()) << takeLog();
    EXPECT_THAT(parametersIn(kit), testing::StartsWith("500=" + std::string(124, 'n') + " 501="));
}

TEST_F(Htm2, theModuleGetsEverySampleInItsPlace)
{
    constexpr int none = -1;
    // clang-format off
    const struct { const char* driver; SERVER_COLOURSPACE colourspace; VALUES options; const char* channels; std::vector<int> planes; } cases[] = {
        {r5000,  CS_CMYK,  {},                  "CMYK",   {0, 1, 2, 3}},
        {f10000, CS_BLACK, {},                  "CMYK",   {none, none, none, 0}},
        {s40600, CS_RGB,   {},                  "RGB",    {0, 1, 2}},
        {s80600, CS_RGB,   {{17, 1}},           "RGB",    {0, 1, 2}},
        {s80600, CS_CMYK,  {{17, 1}},           "CMYKW",  {0, 1, 2, 3, 4}},
        {s80600, CS_CMYK,  {{17, 2}, {18, 1}},  "SCMYK",  {4, 0, 1, 2, 3}},
        {s80600, CS_BLACK, {{17, 1}},           "CMYKW",  {none, none, none, 0, 1}},
        {f6400h, CS_CMYK,  {{19, 2}, {11, 21}}, "CMYKpy", {0, 1, 2, 3, 4, 5}},
        {f9400,  CS_BLACK, {{18, 1}},           "CMYKpy", {none, none, none, 0, 1, 2}},
    };
    // clang-format on
    constexpr unsigned width = 37, height = 130;
    for (const auto& c : cases)
        for (const unsigned bits : {8, 16}) {
            SCOPED_TRACE(std::string(c.driver) + ' ' + c.channels + ' ' + std::to_string(bits));
            const DRIVER driver(c.driver);
            PAGESETUP pagesetup = pagesetupOf(driver, c.options, c.colourspace);
            if (bits == 16) pagesetup.options3 |= OPTION3_16BIT;
            const auto pages = readPam(printPage(driver, pagesetup, {}, width, height, patternOf(width, bits)));
            ASSERT_EQ(pages.size(), 1u) << takeLog();
            EXPECT_EQ(pages[0].channels, c.channels);
            std::vector<std::uint16_t> expected;
            for (unsigned pixel = 0; pixel < width * height; ++pixel)
                for (const int plane : c.planes)
                    expected.push_back(plane == none ? 0 : sampleAt(pixel % width, pixel / width, plane, bits));
            EXPECT_TRUE(pages[0].samples == expected);
        }
}

TEST_F(Htm2, describesThePageAndHandsItOverInBands)
{
    const struct {
        const char* driver;
        VALUES options;
        const char* page;
    } cases[] = {
        {f10000, {{11, 4}}, R"({"paperWidth": 168, "paperLength": 183, "groups": [],
            "images": [{"xdpi": 600, "ydpi": 600, "width": 100, "height": 130, "cspace": 2, "inkset": [51], "bytesPerPixel": 4}],
            "converts": [{"index": 0, "inkset": [100], "reprod": 4}]})"},
        {f6400h, {{19, 2}, {11, 21}}, R"({"paperWidth": 262, "paperLength": 298, "groups": [],
            "images": [{"xdpi": 300, "ydpi": 300, "width": 100, "height": 130, "cspace": 3, "inkset": [100], "bytesPerPixel": 6}],
            "converts": [{"index": 0, "inkset": [100], "reprod": 4}]})"},
        {s80600, {{17, 1}, {18, 1}}, R"({"paperWidth": 192, "paperLength": 207,
            "groups": [{"inkset": [218], "index": [0]}, {"inkset": [100], "index": [1]}],
            "images": [{"xdpi": 720, "ydpi": 720, "width": 100, "height": 130, "cspace": 3, "inkset": [218], "bytesPerPixel": 1},
                       {"xdpi": 720, "ydpi": 720, "width": 100, "height": 130, "cspace": 2, "inkset": [51], "bytesPerPixel": 4}],
            "converts": [{"index": 0, "inkset": [218], "reprod": 4}, {"index": 1, "inkset": [100], "reprod": 4}]})"},
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        const PAGESETUP pagesetup = pagesetupOf(driver, c.options);
        kit.set("htm2");
        ASSERT_FALSE(printPage(driver, pagesetup, {}, 100, 130).empty()) << takeLog();
        QJsonObject page = kit.calls("htm2", "EPHR_StartPage").at(0);
        page.remove("call");
        page.remove("result");
        EXPECT_EQ(QJsonDocument(page).toJson().toStdString(), QJsonDocument::fromJson(c.page).toJson().toStdString());

        std::vector<std::string> calls = kit.callNames("htm2");
        calls.erase(calls.begin(), std::ranges::find(calls, "EPHR_StartPage"));
        EXPECT_THAT(calls, ElementsAre("EPHR_StartPage", "EPHR_BandOut", "EPHR_BandOut", "EPHR_BandOut", "EPHR_EndPage",
                                       "EPHR_EndJob", "EPHR_DeleteInstance"));
        EXPECT_EQ(kit.calls("htm2", "EPHR_BandOut").at(2)["top"], 128);
        EXPECT_EQ(kit.calls("htm2", "EPHR_EndPage").at(0)["value"], 1);
    }
}

TEST_F(Htm2, passesOnTheMediaDataThatThePrinterReported)
{
    const struct {
        const char *driver, *address, *file;
        std::size_t size;
        bool sent;
    } cases[] = {
        {f6400h, "10.0.0.1", "scf6400H/10.0.0.1", 512, true},
        {s80600, "10.0.0.2", "scs80600/10.0.0.2", 513, false},
        {s80600, "10.0.0.3", "scs80600/10.0.0.4", 5, false},
        {s80600, "../secret", "secret", 5, false},
    };
    for (const auto& c : cases) {
        const DRIVER driver(c.driver);
        PAGESETUP pagesetup = pagesetupOf(driver, {});
        pagesetup.printer_key = KXGetDBFINFO(storeNetworkPrinter(c.address, c.driver)).value().key;
        KXJOB job;
        job.pagesetup_key = KXPutNewDBFile<TYPE_PAGESETUP>(c.address, pagesetup).value().key;
        const fs::path file = fs::path("lib/media/epson") / c.file;
        fs::create_directories(file.parent_path());
        std::ofstream(file) << std::string(c.size, 'm');
        kit.set("htm2");
        ASSERT_FALSE(printPage(driver, pagesetup, job, 3, 2).empty()) << takeLog();
        EXPECT_EQ(parametersIn(kit).ends_with("613=" + std::string(c.size, 'm') + ' '), c.sent) << c.address;
    }
}

TEST_F(Htm2, aCallThatFailsEndsThePageAndWhatIsOpen)
{
    // clang-format off
    const struct { const char* call; int nth; const char* message; std::size_t pages_ended, jobs_ended; } cases[] = {
        {"CreateInstance", 1, "error 2a while calling CreateInstance\nFailed to create an instance of the HTM2 module", 0, 0},
        {"SetValue 504",   1, "error 2a while setting parameter with id 504",       0, 0},
        {"StartJob",       1, "Call to StartJob failed",                            0, 0},
        {"SetValue 102",   1, "error 2a while setting parameter with id 102",       0, 1},
        {"GetValue",       1, "error 2a while reading integer array with id 619",   0, 1},
        {"StartPage",      1, "Called to StartPage failed",                         0, 1},
        {"BandOut",        2, "Error 2a while writing band for scanline 127",       1, 1},
        {"EndPage",        1, "error 2a while calling EndPage",                     1, 1},
        {"EndJob",         1, "error 2a while calling EndJob",                      1, 1},
    };
    // clang-format on
    const DRIVER driver(s80600);
    const PAGESETUP pagesetup = pagesetupOf(driver, {{16, 2}});
    for (const auto& c : cases) {
        SCOPED_TRACE(c.call);
        kit.set("htm2", std::string(R"({"play": [{"result": 42, "call": "EPHR_)") + c.call + R"(", "nth": )" +
                            std::to_string(c.nth) + "}]}");
        EXPECT_EQ(printPage(driver, pagesetup, {}, 10, 130), "");
        EXPECT_THAT(takeLog(), HasSubstr(c.message));
        EXPECT_EQ(kit.calls("htm2", "EPHR_EndPage").size(), c.pages_ended);
        EXPECT_EQ(kit.calls("htm2", "EPHR_EndJob").size(), c.jobs_ended);
        EXPECT_EQ(kit.callNames("htm2").back() == "EPHR_DeleteInstance", c.call != std::string("CreateInstance"));
    }
}

TEST_F(Htm2, aModuleThatCannotBeUsedIsNamed)
{
    const fs::path folder = "lib/epson/plugins/scf9300/cmyk", code = folder / "EPHR_KG10.plugin/EPHR_KG10.so";
    // The bundle becomes a plain file, since the process may still hold the stand-in under the old name.
    const auto replaceCode = [&](const std::string& bytes) {
        fs::remove_all(code.parent_path());
        std::ofstream(code.parent_path()) << bytes;
    };
    // A list is asked for its length and then for its numbers.
    const auto failWhenAskedForNumbers = [&](const std::string& list) {
        std::string play;
        for (int nth = 2; nth <= 20; nth += 2)
            play += (nth > 2 ? ", " : "") + (R"({"result": 42, "call": ")" + list) + R"(", "nth": )" +
                    std::to_string(nth) + "}";
        kit.set("htm2", R"({"play": [)" + play + "]}");
    };
    constexpr std::size_t elf_machine = 18;
    const struct {
        std::function<void()> damage;
        const char* message;
    } cases[] = {
        {[&] { fs::remove_all(folder); }, "EPHR_KG10.plugin does not exist"},
        {[&] { fs::remove(folder / "EPHR_MODULE_MACUB.ini"); }, "EPHR_MODULE_MACUB.ini does not exist"},
        {[&] { replaceCode(contentOf(code).replace(elf_machine, 1, "\x08")); }, "Could not init plugin"},
        {[&] { replaceCode(contentOf(KX_TREE "/../tests/kits/htm2_incomplete.so")); }, "Could not load plugin"},
        {[&] { kit.set("htm2", R"({"modes": []})"); }, "No printmodes available"},
        {[&] { failWhenAskedForNumbers("EPHR_EnumPmIndex"); }, "Cannot get printmodes"},
        {[&] { failWhenAskedForNumbers("EPHR_EnumPmInfoID"); }, "Cannot get paramd_ids"},
        {[&] { kit.set("htm2", R"({"modes": [{"first": 700000, "dpi": [""]}]})"); }, "No valid print modes found"},
        {[&] { kit.set("htm2", R"({"modes": [{"first": 7, "dpi": ["1x1"]}]})"); }, "configured print mode 700000"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.message);
        restoreModules();
        c.damage();
        const DRIVER driver(f9300);
        PAGESETUP pagesetup;
        pagesetup.x_resolution = pagesetup.y_resolution = 360;
        EXPECT_THAT(ENTRY(driver, OutputDriverDownloadExtrasPath)(), ElementsAre("lib/epson/plugins/scf9300"));
        EXPECT_FALSE(ENTRY(driver, OutputDriverGetCustomData)(0));
        EXPECT_EQ(ENTRY(driver, OutputDriverGetResolution)(pagesetup), -1);
        takeLog();
        EXPECT_EQ(printPage(driver, pagesetup, {}, 10, 10), "");
        EXPECT_THAT(takeLog(),
                    testing::AllOf(HasSubstr(c.message), HasSubstr("Could not load printer driver configuration")));
    }
}

TEST_F(Htm2, aPrintModeThatANewModuleLacksIsReplaced)
{
    kit.set("htm2", R"({"modes": [{"first": 700001, "dpi": ["720x720"]}]})");
    const DRIVER driver(f9300);
    EXPECT_NE(printPage(driver, pagesetupOf(driver, {}), {}, 10, 10), "");
    EXPECT_THAT(parametersIn(kit), HasSubstr("102=700001 "));
    EXPECT_THAT(takeLog(), HasSubstr("takes its place"));
}

TEST_F(Htm2, aPageThatCannotBeWrittenFails)
{
    const DRIVER driver(r5000);
    const PAGESETUP pagesetup = pagesetupOf(driver, {});
    const struct {
        const char* file;
        unsigned side;  // the large page fills the disk before its last line
        const char* message;
    } cases[] = {
        {"/dev/full", 10, "Disk full?"},
        {"/dev/full", 2000, "Error 11 while writing band"},
        {"/missing/file", 10, "Failed to open file"},
    };
    for (const auto& c : cases) {
        printWith(driver, pagesetup, {}, c.side, c.side, [&](OutputDriverObject& object) {
            fs::remove(object.file_names.at(0));
            fs::create_symlink(c.file, object.file_names.at(0));
            EXPECT_EQ(ENTRY(driver, OutputDriverInit)(object), 0);
            writeLines(driver, object, {});
            EXPECT_EQ(ENTRY(driver, OutputDriverClose)(object), -1);
            return false;
        });
        EXPECT_THAT(takeLog(), HasSubstr(c.message));
    }
}

TEST_F(Htm2, refusesWhatThePrinterCannotTake)
{
    const DRIVER driver(r5000);
    PAGESETUP pagesetup = pagesetupOf(driver, {});
    EXPECT_NE(printWith(driver, pagesetup, {}, 1, 64,
                        [&](OutputDriverObject& object) {
                            const std::uint8_t line[4] = {};
                            return ENTRY(driver, OutputDriverInit)(object) == 0 && writeLines(driver, object, {}) &&
                                   ENTRY(driver, OutputDriverWriteScanline)(object, line) == -1 &&
                                   ENTRY(driver, OutputDriverClose)(object) == 0;
                        }),
              "");
    EXPECT_THAT(takeLog(), HasSubstr("line 64 is larger than the print height of 64 lines"));

    KXJOB job;
    job.imaged_preview = "lost.ovg";
    EXPECT_EQ(printPage(driver, pagesetup, job, 1, 1), "");
    EXPECT_THAT(takeLog(), HasSubstr("Failed to embed thumbnail into the print file"));

    pagesetup.colourspace = CS_RGB;
    EXPECT_EQ(printPage(driver, pagesetup, {}, 1, 1), "");
    EXPECT_THAT(takeLog(), HasSubstr("Unsupported colourspace"));
}

}  // namespace
