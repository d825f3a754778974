// Pages and status through the installed server, with the stand-ins of HP's raster library and UniLib.

#include "shared/render/testing/profiles.h"
#include "tests/support/added_printer.h"
#include "tests/support/requests.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/standins.h"

#include "kxlib/items/server.h"
#include "kxlib/raster/ovimg.h"

#include <bit>
#include <csignal>
#include <future>
#include <gmock/gmock.h>
#include <set>
#include <spawn.h>
#include <sys/wait.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

class HpPrinters : public testing::Test {
protected:
    HpPrinters()
    {
        kit.set("hpldrlgl");
        kit.set("unilib");
    }
    void start()
    {
        server.addStandIns();
        server.useTestClock();
        server.start();
    }

    // The one paper that printers list from now on, with one print mode.
    void listOnly(const std::string& paper, const std::string& resolution = "300")
    {
        // The counter is simply the resolution. Going from Canvas at 300 to Canvas 2 at 600
        // therefore changes the counter too, while Vellum at 300 after Canvas at 300 leaves it as
        // it was.
        kit.set("unilib",
                R"({"counter": ")" + resolution +
                    R"(", "media": "<PrinterInfo><PrintModes><PrintMode type='Standard'><MediaTypeId uniqueId='77'>)" +
                    paper + R"(</MediaTypeId><PrinterResolution>)" + resolution +
                    R"(</PrinterResolution><ValidRasterFormatIds>11)"
                    R"(</ValidRasterFormatIds></PrintMode></PrintModes><RasterFormats><RasterFormat id='11'>)"
                    R"(<Plane layout='RRRRRRRRGGGGGGGGBBBBBBBB' hres=')" +
                    resolution + "' vres='" + resolution + R"('/></RasterFormat></RasterFormats></PrinterInfo>"})");
    }

    // What a command says of `input`, which it gets as its standard input. It must succeed.
    std::string filter(const std::string& command, const std::string& input) const
    {
        // The temporary stream is closed at the end of this statement, so the command finds the
        // whole input.
        std::ofstream(server.root / "input", std::ios::binary) << input;
        // The parentheses make the redirections hold for a whole pipeline: its first program reads
        // the input and its last one writes the output.
        const std::string line = "cd '" + server.root.string() + "' && (" + command + ") <input >output";
        EXPECT_EQ(std::system(line.c_str()), 0) << command;
        return contentOf(server.root / "output");
    }

    std::string xpath(const char* call, const std::string& expression) const
    {
        // Looks at the first recorded call of that name. The expression ends up between double
        // quotes in a shell command, so its own strings need single quotes. The expected texts end
        // in a newline because xmllint prints one.
        const std::string document = kit.calls("hpldrlgl", call).at(0)["text"].toString().toStdString();
        return filter("xmllint --xpath \"" + expression + "\" -", document);
    }

    // The pipeline's last dump of the page, which is the screened one where there is one. All dumps are removed.
    std::unique_ptr<OVIMG> takeDump() const
    {
        // The set sorts the paths by name, and the greatest name counts as the last dump.
        std::set<fs::path> dumps;
        for (const auto& entry : fs::directory_iterator(server.root / "raster"))
            if (entry.path().filename().string().starts_with("aaa_ovsepsDump")) dumps.insert(entry);
        auto dump = dumps.empty() ? nullptr : OVIMG_Open(*dumps.rbegin());
        // The dump was opened before its file goes away, and its lines are read later. Without the
        // removal, the next page could be compared with a dump of this one.
        for (const fs::path& path : dumps) fs::remove(path);
        return dump;
    }

    KITDATA kit;
    INSTALLATION server;
};

// Gives one sample of a dump line. With 8 bits a plane has a byte for each pixel; with fewer, a
// colour takes that many one-bit planes in a row, the lowest bit first. For 2 bits, colour 1 and
// pixel 10, it reads planes 2 and 3, byte 1, shifted right by 5; if the dot is set in plane 3
// alone, the sample is 2.
unsigned sampleOf(const SCANLINEBUF& line, unsigned plane, unsigned x, unsigned bits)
{
    if (bits == 8) return line.plane(plane)[x];
    unsigned sample = 0;
    for (unsigned bit = 0; bit < bits; ++bit)
        sample |= (line.plane(plane * bits + bit)[x / 8] >> (7 - x % 8) & 1) << bit;
    return sample;
}

// `planes` has the letters of the dump's planes; the printer's other channels stay empty.
void expectTheSamePicture(const PAMIMAGE& picture, OVIMG& dump, const std::string& planes)
{
    const OVIMGHEADER& header = OVIMG_Header(dump);
    // The greatest sample value tells the depth: 1 gives 1 bit, 3 gives 2 and 255 gives 8.
    const unsigned bits = std::bit_width(picture.maxval);
    const auto line = scanlinebufAlloc(OVIMG_Format(header));
    ASSERT_EQ(picture.height, header.height);
    // Below 8 bits a printed row fills whole bytes, so a page 37 pixels wide comes out 40 wide.
    // The comparison below stops at the dump's own width.
    ASSERT_EQ(picture.width, bits < 8 ? (header.width + 7) / 8 * 8 : header.width);
    // The dump must have exactly the planes named by the caller: five letters at 1 bit make 5 bits
    // a pixel, and three letters at 8 bits make 24.
    ASSERT_EQ(line->bits * scanlinebufColours(*line), bits * planes.size());
    for (unsigned y = 0; y < picture.height; ++y) {
        ASSERT_EQ(OVIMG_ReadScanlineSB(dump, *line, y), 0);
        for (unsigned channel = 0; channel < picture.depth; ++channel) {
            // A channel without a letter in the dump must be zero everywhere. For a black page on
            // the dj2500, this covers each channel other than n and k.
            const std::size_t plane = planes.find(picture.channels[channel]);
            for (unsigned x = 0; x < header.width; ++x)
                if (picture.at(x, y, channel) != (plane == planes.npos ? 0 : sampleOf(*line, unsigned(plane), x, bits)))
                    FAIL() << "channel " << picture.channels[channel] << " at " << x << ", " << y;
        }
    }
    // Two empty pages would agree as well, so the picture must have at least two different values.
    EXPECT_NE(std::ranges::min(picture.samples), std::ranges::max(picture.samples));
}

// Four bars, one for each of the CMYK inks at 70 percent, 8 wide and 5 high. Ink 2 starts at 18
// across and 2 up. As each bar has its own place and height above the edge, swapped, shifted or
// mirrored planes show in the comparison, and the tint gives the screening something to do.
constexpr const char* strip =
    "%!PS\n<</PageSize[37 9]>>setpagedevice 0 1 3 { /ink exch def\n"
    "0 1 3 { ink eq { 0.7 } { 0 } ifelse } for setcmykcolor ink 9 mul ink 8 5 rectfill } for showpage\n";

TEST_F(HpPrinters, everyDriverPrintsWhatThePipelineGaveIt)
{
    // clang-format off
    const struct { const char *driver, *colours, *planes; std::vector<std::string> options = {}; } cases[] = {
        {"dj2530",         "cmyk",    "CMYnk"},
        {"dj2500",         "black",   "nk"},
        {"dj790",          "ncolour", "CMYnk", {"Paper type=Satin Photo Paper", "Print mode=1200x600dpi 12 Pass Unidirectional"}},
        {"z5600",          "cmyk",    "CMYk"},
        {"z5600",          "ncolour", "CMYkR"},
        {"d5800",          "cmyk",    "CMYK"},
        {"d5800",          "black",   "K"},
        {"pagewide-xl",    "rgb",     "RGB"},
        {"stitch-s500",    "cmyk",    "CMYK"},
        {"dj2530-contone", "cmyk",    "CMYK", {"Printmode selection=Advanced"}},
        {"dj2500-contone", "rgb",     "RGB"},
        {"z6800-contone",  "cmyk",    "CMYK"},
        {"z5600-contone",  "rgb",     "RGB"},
        {"d5800-contone",  "rgb",     "RGB"},
        {"dj120-contone",  "cmyk",    "CMYK"},
        {"dj520-contone",  "rgb",     "RGB"},
        {"dj790-contone",  "rgb",     "RGB"},
        {"dj650-contone",  "rgb",     "RGB"},
        {"dj830-contone",  "rgb",     "RGB"},
        {"latex360",       "cmyk",    "CMYK"},
        {"latex560",       "cmyk",    "CMYK"},
    };
    // clang-format on
    TESTPROFILE::save(server.root / "lib/icc/printers/five.icc", cmsSig5colorData, 5);
    start();
    // Without these two settings the pipeline would leave no dump for takeDump to find.
    server.client("set system options+=" + std::to_string(SETTING_DUMP_SCREENING | SETTING_DUMP_COLOURSPACE));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver + std::string(", ") + c.colours);
        const ADDEDPRINTER printer(server, std::string("drv-hp-") + c.driver, {c.colours, c.options});
        // Both sides must not be bare pointers, or the addresses would be compared instead of the
        // text. The N-colour cases have five planes, hence the profile with five channels.
        if (c.colours == std::string("ncolour"))
            server.client("set media " + printer.name + " output_profile=printers/five.icc");
        const PRINTOUT out = printer.printDocument(strip);
        const auto dump = takeDump();
        EXPECT_TRUE(out.printed && out.files.size() == 1 && dump) << out.messages;
        // The expectation above does not end the test, so a case without a file or a dump is left
        // here and the other drivers still get their turn.
        if (out.files.empty() || !dump) continue;
        // A second opinion from the netpbm tools, which do not share the reader used by these
        // tests.
        EXPECT_THAT(filter("pamfile", out.files[0]), HasSubstr("PAM"));
        expectTheSamePicture(readPam(out.files[0]).at(0), *dump, c.planes);
    }
}

TEST_F(HpPrinters, inksFollowThePaperProfileInWhateverOrder)
{
    start();
    SERVERCONNECTION client("localhost", server.port);
    const struct {
        const char *driver, *inks;  // of a page in cyan and in black
    } cases[] = {{"z5600", "Ck"}, {"dj2530", "Ck"}, {"d5800", "CK"}, {"dj2530-contone", "CK"}, {"stitch-s500", "CK"}};
    for (const auto& c : cases) {
        const ADDEDPRINTER printer(server, std::string("drv-hp-") + c.driver, {"cmyk"});
        const DBASEFILEINFO item = itemNamed(client, TYPE_MEDIASETUP, printer.name);
        // The profile that the server itself proposes for this media set-up; the turned ones are
        // made from it, so they differ in the order of the bands alone.
        const PAPERPROFILE usual =
            client.askFor<TYPE_PAPERPROFILE>(KXLP_GET_NEW_DENSITY_LUT, {one<TYPE_DBREQUEST>({.id = item.id})});
        for (const int turns : {0, 1, 3}) {
            SCOPED_TRACE(c.driver + std::string(", turned by ") + std::to_string(turns));
            PAPERPROFILE profile = usual;
            // Brings the last bands to the front. Four bands C M Y K become K C M Y after 1 turn
            // and M Y K C after 3; with 0 turns the stored copy keeps the usual order.
            std::ranges::rotate(profile.bands, profile.bands.end() - turns);
            // Fetched anew for each order and written back under the same id, so that nothing but
            // the profile's key changes.
            MEDIASETUP media = storedItem<TYPE_MEDIASETUP>(client, item.id);
            media.paper_profile_key =
                add(client, printer.name + std::to_string(turns), one<TYPE_PAPERPROFILE>(profile)).key;
            client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = item.id}), one<TYPE_MEDIASETUP>(media)});

            std::string inks;
            for (const char* const colour : {"1 0 0 0", "0 0 0 1"}) {
                const PRINTOUT out =
                    printer.printDocument("%!PS\n<</PageSize[9 9]>>setpagedevice " + std::string(colour) +
                                          " setcmykcolor clippath fill showpage\n");
                ASSERT_TRUE(out.printed) << out.messages;
                const PAMIMAGE page = readPam(out.files.at(0)).at(0);
                // The page is filled to its edges, so one pixel inside it is enough. Cyan must add
                // one letter and black one more, whatever the order of the bands; a plane sent to
                // the wrong ink changes the string.
                for (unsigned channel = 0; channel < page.depth; ++channel)
                    if (page.at(9, 9, channel)) inks += page.channels[channel];
            }
            EXPECT_EQ(inks, c.inks);
        }
    }
}

TEST_F(HpPrinters, declareTheColoursThatTheirPagesHave)
{
    TESTPROFILE::save(server.root / "lib/icc/printers/own.icc", cmsSigRgbData, 3);
    start();
    const ADDEDPRINTER printer(server, "drv-hp-z6800-contone", {.colours = "rgb", .resolution = "300"});
    const auto declared = [&] {
        const PRINTOUT out = printer.printDocument(strip);
        // A failed job returns its messages, so the comparison that follows shows the reason.
        return out.printed ? readPam(out.files.at(0)).at(0).comments["JobInfo/RGBColorManagement"] : out.messages;
    };
    EXPECT_EQ(declared(), "sRGB");
    server.client("set media " + printer.name + " output_profile=printers/own.icc");
    // A profile of the user's own means that the colours are no longer sRGB; the choice made by
    // hand further down outranks that.
    EXPECT_EQ(declared(), "DeviceRGB");
    server.client("settings media " + printer.name + " 'RGB colourspace=sRGB'");
    EXPECT_EQ(declared(), "sRGB") << "by hand";
    // Three jobs ran by now, and the library may have been asked for its description once at most.
    EXPECT_LE(kit.calls("hpldrlgl", "HPDRLGL_QueryPrinterInfo").size(), 1u) << "it is described once";
}

TEST_F(HpPrinters, sheetsDeclareTheColoursOfTheirPages)
{
    start();
    const ADDEDPRINTER printer(server, "drv-hp-pagewide-xl", {.resolution = "300"});
    const auto declared = [&](const std::string& changes) {
        // The changes stay in the stored page set-up from one call to the next, which is why the
        // flag added first has to be taken away again.
        server.client("set pagesetup " + printer.name + " duplex=on " + changes);
        const PRINTOUT out = printer.printDocument(strip);
        return out.printed ? readPam(out.files.at(0)).at(0).comments["JobInfo/RGBColorManagement"] : out.messages;
    };
    const std::string chart_for_a_profile = std::to_string(JOB_ICC_TARGET);
    EXPECT_EQ(declared("job_flags+=" + chart_for_a_profile), "DeviceRGB");
    EXPECT_EQ(declared("job_flags-=" + chart_for_a_profile), "sRGB");
    TESTPROFILE::save(server.root / "lib/icc/printers/rgb.icc", cmsSigRgbData, 3);  // in place of the general profile
    // The flag is off by now and nothing else was changed, so the new answer can come from the
    // replaced profile alone.
    EXPECT_EQ(declared(""), "DeviceRGB");
}

TEST_F(HpPrinters, aJobCarriesItsOptionsAndAPreviewButNoLogItsPin)
{
    start();
    const ADDEDPRINTER printer(server, "drv-hp-dj2530",
                               {.options = {"Paper Source=Sheet", "Margins=Small", "Drying time (%)=35",
                                            "Privacy Level=Private Job", "Pin number=7391"}});
    const PRINTOUT out = printer.printDocument();
    ASSERT_TRUE(out.printed) << out.messages;
    // All the values are fetched as one string, so a missing element leaves a gap in it and fails
    // the comparison.
    EXPECT_EQ(xpath("HPDRLGL_JobStart",
                    "concat(//MediaSource, ' ', //MarginType, ' ', //DryTime, ' ', //PrivacyPin, ' ', "
                    "//PrintMode/MediaTypeId)"),
              "Sheet Small 35 7391 1010\n");
    EXPECT_EQ(xpath("HPDRLGL_PageStart", "concat(/PageInfo/Width, ' ', /PageInfo/Height)"), "10560 14880\n");
    // The job above carries the PIN to the printer, but the log, which more people may read, must
    // not show it.
    EXPECT_THAT(server.log(), testing::Not(HasSubstr("7391")));
    EXPECT_THAT(server.log(), testing::Not(HasSubstr("Cannot get hardware margins")));

    // The page's quarters, from the top left: yellow, black, cyan, magenta.
    const std::string jpeg = kit.bytes(kit.calls("hpldrlgl", "HPDRLGL_EmbedPrintPreview").at(0)["jpeg"]);
    // The preview is a JPEG; the two programs turn it into the PAM that readPam understands.
    const PAMIMAGE preview = readPam(filter("djpeg -pnm | pamtopam", jpeg)).at(0);
    ASSERT_EQ(std::pair(preview.width, preview.height), std::pair(1200u, 1200u));
    std::string bright;
    for (const unsigned y : {300, 900})
        for (const unsigned x : {300, 900}) {
            // Writes a letter for each bright channel and a dash for each dark one. Yellow is red
            // and green light, hence "RG-"; cyan gives "-GB" and magenta "R-B". The points at 300
            // and 900 are the middles of the quarters of a 1200 pixel square, away from their
            // blurred borders.
            for (unsigned channel = 0; channel < 3; ++channel)
                bright += preview.at(x, y, channel) > 110 ? "RGB"[channel] : '-';
            bright += ' ';
        }
    EXPECT_EQ(bright, "RG- --- -GB R-B ");
}

TEST_F(HpPrinters, bothSidesOfEverySheetAreOneJob)
{
    start();
    const ADDEDPRINTER printer(server, "drv-hp-pagewide-xl", {.resolution = "300"});
    server.client("set pagesetup " + printer.name + " job_flags2+=" + std::to_string(JOB2_DUPLEX));
    // Three pages, black, white and black, on two-sided sheets leave the fourth side without a
    // page.
    std::ofstream(server.root / "book.ps")
        << "%!PS\n<</PageSize[12 6]>>setpagedevice [0 1 0] { setgray clippath fill showpage } forall\n";
    server.client("print --no-wait --to " + printer.name + " '" + (server.root / "book.ps").string() + "'");
    fs::path file;
    ASSERT_TRUE(waitUntil([&] {
        // The folder may not exist before the first print; with an error code the loop then has no
        // entries instead of throwing.
        std::error_code none_yet;
        for (const auto& entry : fs::directory_iterator(server.root / "prints", none_yet))
            if (entry.path().extension() == ".rtl") file = entry;
        return !file.empty();
    })) << server.client("jobs")
        << server.log();

    std::string sides;
    // A side without a page is known by its width of 1 and must be tested first, as it has no
    // pixel at 9, 9.
    for (const PAMIMAGE& side : readPam(contentOf(file)))
        sides += side.width == 1 ? "blank " : side.at(9, 9, 0) > 127 ? "white " : "black ";
    EXPECT_EQ(sides, "black white black blank ");
    EXPECT_EQ(kit.calls("hpldrlgl", "HPDRLGL_JobStart").size(), 1u);
}

TEST_F(HpPrinters, twoPrintersRenderAtOnceAndASlowOneStopsNothing)
{
    start();
    const ADDEDPRINTER slow(server, "drv-hp-latex560", {.resolution = "300"}),
        other(server, "drv-hp-dj120-contone", {.resolution = "300"});
    // Makes the library linger in a raster call for three seconds, long enough to do other things
    // in the meantime.
    kit.set("hpldrlgl", R"({"play": [{"call": "HPDRLGL_RasterRow", "delay_ms": 3000}]})");
    std::ofstream(server.root / "strip.ps") << strip;
    const auto print = [&](const ADDEDPRINTER& printer) {
        // The launch policy forces a thread of its own for each job; a deferred one would not
        // begin before get was called.
        return std::async(std::launch::async, [&] { return printer.print(server.root / "strip.ps"); });
    };
    auto first = print(slow);
    // The second job may start only when the first is held inside the library, or the two might
    // simply run one after the other.
    ASSERT_TRUE(waitUntil([&] { return kit.waits("hpldrlgl", "HPDRLGL_RasterRow"); }));
    auto second = print(other);
    // The server must answer its clients while a driver is busy.
    EXPECT_THAT(server.client("printers"), HasSubstr(other.name));
    EXPECT_TRUE(first.get().printed);
    EXPECT_TRUE(second.get().printed);
    EXPECT_EQ(kit.calls("hpldrlgl", "HPDRLGL_JobEnd").size(), 2u);
}

TEST_F(HpPrinters, withoutTheKitAJobFailsWithItsName)
{
    start();
    const ADDEDPRINTER printer(server, "drv-hp-z5600");
    server.end(SIGTERM);
    // The libraries are removed while the server is down, so the next start has to do without
    // them. The printer was added before, when they were still there.
    fs::remove_all(server.root / "Frameworks");
    server.start();
    // The driver is still listed by its name; the missing library shows when a job needs it.
    EXPECT_THAT(server.client("plugins drivers"), HasSubstr("HP Designjet Z2600/Z5600"));
    const PRINTOUT out = printer.printDocument(strip);
    EXPECT_FALSE(out.printed);
    EXPECT_THAT(out.messages, HasSubstr("libhpldrlgl.so"));
}

TEST_F(HpPrinters, papersThatThePrinterSuppliesAreAwaitedAndSurviveARestart)
{
    listOnly("Canvas");
    const SHORTPAUSES pauses;
    NETWORK network;
    SCRIPTEDPRINTER host(network);
    host.onHttp(80, [&](const HTTPREQUEST&) {
        // The slow answer makes sure that adding the printer really waits for its papers and does
        // not get them by luck.
        host.pause(std::chrono::seconds(2));
        return httpAnswer("<Serviceability/>");
    });
    start();
    const ADDEDPRINTER printer(server, "drv-hp-z6800-contone",
                               {.colours = "rgb", .resolution = "300", .address = host.address + ":9100"});
    const auto papers = [&] { return server.client("settings media " + printer.name); };
    EXPECT_THAT(printer.said, HasSubstr("It has 1 paper, and prints on Canvas;"));
    ASSERT_THAT(papers(), HasSubstr("Canvas"));

    // From here on nobody answers, so the paper shown after the restart must come from what the
    // server stored.
    host.switchOff();
    server.end(SIGTERM);
    server.start();
    EXPECT_THAT(papers(), HasSubstr("Canvas"));
    // A change of another option makes the driver work out its options again, which must not lose
    // the supplied paper.
    server.client("settings media " + printer.name + " 'Margins=Small'");
    EXPECT_THAT(papers(), HasSubstr("Canvas"));
}

TEST_F(HpPrinters, papersOfAnotherModelAreNotThoseOfTheSetupAndItsPagesAreNotPrintedInSilence)
{
    listOnly("Canvas");
    const SHORTPAUSES pauses;
    NETWORK network;
    SCRIPTEDPRINTER host(network);
    // Atomic because the handler may read it in another thread while the test exchanges the
    // printer.
    std::atomic<const char*> product = "HP Designjet Z6800";
    host.onHttp(80, [&](const HTTPREQUEST&) {
        return httpAnswer("<Serviceability><Current_Printer_Configuration><Product_Name>" + std::string(product) +
                          "</Product_Name></Current_Printer_Configuration></Serviceability>");
    });
    host.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    start();
    const ADDEDPRINTER printer(server, "drv-hp-z6800-contone",
                               {.colours = "rgb",
                                .options = {"Printer model=HP Designjet Z6800", "Paper type=Canvas"},
                                .resolution = "300",
                                .address = host.address});
    // As long as model and paper agree with the set-up, a job must not warn.
    EXPECT_THAT(printer.printDocument(strip).messages, testing::Not(HasSubstr("If it was exchanged"))) << printer.said;

    listOnly("Vellum");
    // The address stays the same while another model with another paper now answers there, as when
    // a device is exchanged.
    product = "HP Designjet Z5600";
    EXPECT_TRUE(waitUntil([&] { return server.log().find("but its media set-up is for an HP") != std::string::npos; }));
    EXPECT_THAT(server.client("settings media " + printer.name), testing::Not(HasSubstr("Vellum")));
    EXPECT_THAT(printer.printDocument(strip).messages, HasSubstr("its paper \"Canvas\". If it was exchanged"));
}

TEST_F(HpPrinters, printWithThePaperAndPrintModeThatTheSettingsShow)
{
    listOnly("Canvas");
    const SHORTPAUSES pauses;
    NETWORK network;
    SCRIPTEDPRINTER host(network);
    start();
    // The host has no handlers yet, so the set-up is made without any paper from the printer.
    const ADDEDPRINTER printer(server, "drv-hp-z6800-contone", {.address = host.address});  // while it is off
    const std::string settings = "settings media " + printer.name;
    const auto expectToPrintWith = [&](const std::string& paper, const std::string& mode) {
        // Looks for a part of the text. "Canvas 2" is therefore not found while the old "Canvas"
        // still stands.
        ASSERT_TRUE(waitUntil([&] { return server.client(settings).find(paper) != std::string::npos; }));
        EXPECT_THAT(server.client(settings), HasSubstr(mode));
        const PRINTOUT out = printer.printDocument(strip);
        EXPECT_TRUE(out.printed) << out.messages;
    };
    host.onHttp(80, [](const HTTPREQUEST&) { return httpAnswer("<Serviceability/>"); });
    host.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    expectToPrintWith("Canvas", "300dpi");

    // Now the paper is a choice made by hand, and the next list no longer has it.
    server.client(settings + " 'Paper type=Canvas'");
    listOnly("Canvas 2", "600");
    server.end(SIGTERM);
    server.start();  // which makes a new look at the papers due
    expectToPrintWith("Canvas 2", "600dpi");
    // The job prints with the new paper, but its messages have to say that something was replaced.
    EXPECT_THAT(printer.printDocument(strip).messages, HasSubstr("lacks the print mode"));
}

TEST_F(HpPrinters, aPaperThatNobodyHasChosenGivesWayWhenTheLibraryThatFetchesPapersComesLater)
{
    listOnly("Canvas");
    const SHORTPAUSES pauses;
    NETWORK network;
    SCRIPTEDPRINTER host(network);
    host.onHttp(80, [](const HTTPREQUEST&) { return httpAnswer("<Serviceability/>"); });
    host.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    start();
    server.end(SIGTERM);
    const fs::path library = server.root / "Frameworks/libunilib.so", elsewhere = server.root / "libunilib.so";
    // Takes the library away while the server is down, so that the printer below is added without
    // a paper list. It is put back during the next stop.
    fs::rename(library, elsewhere);
    server.start();
    const ADDEDPRINTER printer(server, "drv-hp-z6800-contone", {.address = host.address});
    server.end(SIGTERM);
    fs::rename(elsewhere, library);
    server.start();
    const std::string settings = "settings media " + printer.name;
    // Nobody chose a paper in between, so the listed one may take the place of the provisional one
    // without being asked for.
    ASSERT_TRUE(waitUntil([&] { return server.client(settings).find("Canvas") != std::string::npos; }));
    const PRINTOUT out = printer.printDocument(strip);
    EXPECT_TRUE(out.printed) << out.messages;
}

// Two printers of one model have different papers, and one of them later lists none.
TEST_F(HpPrinters, printOnTheirOwnPapersAlone)
{
    constexpr unsigned question_port = 8086;
    kit.set("unilib", R"({"port": )" + std::to_string(question_port) + "}");
    const SHORTPAUSES pauses;
    NETWORK network;
    SCRIPTEDPRINTER first(network), second(network);
    const auto switchOn = [&](SCRIPTEDPRINTER& one, const std::string& paper, const std::string& id) {
        one.onHttp(80, [](const HTTPREQUEST&) { return httpAnswer("<Serviceability/>"); });
        one.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
        // The handler outlives this call, so it keeps copies of the paper and the id instead of
        // references.
        one.onConnection(question_port, [=, this](PRINTERCONNECTION& peer) {
            // The id also serves as the counter. The first printer's new id 4000 below thus
            // announces a changed list.
            if (peer.readThrough("\n") == "counter\n") return void(peer.write(id));
            if (paper.empty()) return void(peer.write("<PrinterInfo/>"));
            const std::string usual = "uniqueId=\"1020\">Satin Photo Paper";
            std::string media = contentOf(server.root / "Frameworks/hpldrlgl/designjet.xml");
            // Replaces each mention of the usual paper, for example by number 3000 and the name
            // Canvas. The search goes on at the same place, and it ends because the new text does
            // not contain the old one.
            for (std::size_t at = 0; (at = media.find(usual, at)) != std::string::npos;)
                media.replace(at, usual.size(), "uniqueId=\"" + id + "\">" + paper);
            peer.write(media);
        });
    };
    switchOn(first, "Canvas", "3000");
    switchOn(second, "Vellum", "3001");
    start();
    const struct {
        SCRIPTEDPRINTER& host;
        ADDEDPRINTER added;
        std::string paper, id;
    } printers[] = {
        {first, {server, "drv-hp-z6800-contone", {.resolution = "300", .address = first.address}}, "Canvas", "3000"},
        {second, {server, "drv-hp-z6800-contone", {.resolution = "300", .address = second.address}}, "Vellum", "3001"}};
    const auto expectOwnPapers = [&] {
        for (const auto& c : printers) {
            const std::string settings = "settings media " + c.added.name;
            EXPECT_TRUE(waitUntil([&] { return server.client(settings).find(c.paper) != std::string::npos; }));
            server.client(settings + " 'Paper type=" + c.paper + "'");
            // Counted before the job, so that the wait below is for this job's data and not for
            // that of an earlier round.
            const std::size_t before = c.host.received(9100).size();
            const PRINTOUT out = c.added.printDocument(strip);
            ASSERT_TRUE(out.printed) << out.messages;
            ASSERT_TRUE(waitUntil([&] { return c.host.received(9100).size() > before; }));
            EXPECT_EQ(readPam(c.host.received(9100).back()).at(0).comments["JobInfo/PrintMode/MediaTypeId"], c.id);
        }
    };
    expectOwnPapers();

    first.switchOff();
    // The first printer now lists no papers at all; the second keeps its answers.
    switchOn(first, "", "4000");
    server.end(SIGTERM);
    server.start();  // which makes a new look at the papers due
    ASSERT_TRUE(waitUntil([&] { return server.log().find("has listed no papers") != std::string::npos; }));
    // An empty list must not wipe out known papers: the first printer still has to print on Canvas
    // with the id 3000.
    expectOwnPapers();

    // A job tries a copy of the media set-up, which no page set-up uses.
    for (const auto& c : printers) {
        const std::string &name = c.added.name, copy = "CopyOf" + name;
        server.client("copy media " + name + ' ' + copy);
        EXPECT_THAT(
            server.client("print --to " + name + " --media " + copy + " '" + (server.root / "page").string() + "'"),
            HasSubstr("is printed"));
    }
    EXPECT_THAT(server.log(), testing::Not(HasSubstr("Cannot get hardware margins")));
}

TEST_F(HpPrinters, statusComesFromThePrintersWebServer)
{
    const fs::path site = server.root / "site", folder = site / "hp/device/webAccess";
    fs::create_directories(folder);
    fs::copy_file(KX_SOURCE "/libs/libkx_hp/testing/open_status.xml", folder / "open_status.xml");
    const SHORTPAUSES pauses;
    NETWORK network;
    const SCRIPTEDPRINTER host(network);
    // With exec, the process id belongs to timeout itself, which passes the final SIGTERM on to
    // the web server. The limit of 300 seconds ends the server even if the test never gets that
    // far.
    const std::string command = "exec timeout 300 python3 -m http.server 80 -d '" + site.string() + "' >/dev/null 2>&1";
    const char* const arguments[] = {"sh", "-c", command.c_str(), nullptr};
    pid_t web_server = 0;
    host.host.on([&] { ::posix_spawnp(&web_server, "sh", nullptr, nullptr, const_cast<char**>(arguments), environ); });
    // The test must not go on without a process of its own, since kill with the id 0 would signal
    // the whole process group.
    ASSERT_GT(web_server, 0);

    start();
    const ADDEDPRINTER printer(server, "drv-hp-z6800-contone",
                               {.options = {"Printer model=HP Designjet Z3100"}, .address = host.address + ":9100"});
    std::string said;
    // Each try keeps its answer, so a failure shows what the server said last.
    EXPECT_TRUE(waitUntil([&] { return (said = server.client("printer " + printer.name)).find("Heron") != said.npos; }))
        << printer.said << said;
    EXPECT_THAT(said, HasSubstr("Yellow printhead needs replacing"));
    EXPECT_THAT(said, HasSubstr("Matte black, 10 %, low"));
    // For this model the status has to come from the web pages alone, without a call to UniLib.
    EXPECT_THAT(kit.callNames("unilib"), testing::IsEmpty());

    server.client("settings media " + printer.name + " 'Printer model=HP Designjet Z6800'");
    const auto media = [&] { return kit.calls("hpldrlgl", "HPDRLGL_ReconfigureMediaSettingsByBuffer"); };
    EXPECT_TRUE(waitUntil([&] { return !media().empty(); }));
    // After the change of model, each request for media settings must carry the library's full
    // name of the new model, not the shorter name of the choice.
    for (const QJsonObject& call : media())
        EXPECT_EQ(call["model"].toString().toStdString(), "HP Designjet Z6800 Photo Production Printer");
    EXPECT_EQ(server.end(SIGTERM), 0);
    ::kill(web_server, SIGTERM);
    ::waitpid(web_server, nullptr, 0);
}

}  // namespace
