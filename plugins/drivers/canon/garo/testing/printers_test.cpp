// The GARO drivers in the installed server.

#include "plugins/drivers/canon/common/testing/pipeline_dump.h"
#include "plugins/drivers/canon/garo/testing/garo_printer.h"
#include "plugins/drivers/canon/garo/testing/print_file_reader.h"
#include "tests/support/added_printer.h"
#include "tests/support/scripted_printer.h"

#include "kxlib/items/server.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>

using namespace canon::fixture;
using testing::AllOf;
using testing::HasSubstr;

namespace {

// From the bottom, the page has a ramp of each of cyan, magenta, yellow and black. Its top left corner is blank, its
// rows end within a byte, and it is wider than the smallest paper.
constexpr double page_width = 613, page_height = 5;  // points
// Each ink has a row one point high, cyan at 0 to 1 and black at 3 to 4, so the point above them
// stays blank. Step x covers 16 points from x * 16 with x / 36 of the ink: step 18 lies at 288 and
// has half the ink, step 36 ends at 592 with all of it. The first 16 points on the left get no
// ink.
constexpr const char* ramps = "%!PS\n<</PageSize[613 5]>>setpagedevice 0 1 3 { /ink exch def 1 1 36 { /x exch def\n"
                              "0 1 3 { ink eq { x 36 div } { 0 } ifelse } for setcmykcolor\n"
                              "x 16 mul ink 16 1 rectfill } for } for showpage\n";

}  // namespace

// Each case prints the same page through another driver, then compares the print file with the
// dump that the pipeline made of that job. The cases differ in the depth, resolution, number of
// tables and planes they expect.
TEST(GaroPrinters, eachPrintsWhatThePipelineGaveIt)
{
    // This server starts without the media library, so that the first check can see the -htm
    // driver fail for want of it, while the plain ipf780 prints. Both checks have to stay above
    // addStandIns.
    INSTALLATION server;
    server.start();
    EXPECT_THAT(ADDEDPRINTER(server, "drv-canon-ipf780-htm").said, HasSubstr("Could not create Canon media library"));
    EXPECT_TRUE(ADDEDPRINTER(server, "drv-canon-ipf780").printDocument().printed);
    server.addStandIns();
    // The dumps are switched on before the first case, because takeDump has to find one for every
    // job.
    server.client("set system options+=" + std::to_string(SETTING_DUMP_SCREENING | SETTING_DUMP_COLOURSPACE));
    // If this name went into XML as it is, it would end a CDATA section and open a tag. The job
    // name in the print file must still contain all of it.
    const std::filesystem::path page = server.root / "a]]><b";
    std::ofstream(page) << ramps;

    // See expectTheSamePicture for `sources`.
    // clang-format off
    const struct { std::string driver, colours, medium; unsigned bits, x_dpi, y_dpi, tables; const char* sources; const char* option = "Paper Save=On"; } cases[] = {
        {"ipf780",        "cmyk",  "Canon Coated Paper",  1, 2400, 1200, 0, "3012"},
        {"ipf830",        "black", "Plain Paper",         1, 1200, 1200, 0, "0---"},
        {"ipf8400se",     "cmyk",  "Plain Paper",         1, 1200, 1200, 0, "3012", "Borderless printing=On"},
        {"ipf780-htm",    "rgb",   "Glossy Photo Paper", 10,  600,  600, 6, "012"},
        {"ipf780-htm",    "grey",  "Glossy Photo Paper", 10,  600,  600, 6, "0"},
        {"ipf830-htm",    "grey",  "Plain Paper",         8,  300,  300, 6, "0",    "Paper Source=Manual Feed Tray"},
        {"ipf8400se-htm", "cmyk",  "Glossy Photo Paper",  8,  600,  600, 4, "3012"},
        {"ipf815-htm",    "rgb",   "Coated Paper",        8,  600,  600, 6, "012"},
        {"ipf815-htm",    "cmyk",  "Coated Paper",        8,  600,  600, 4, "3012"},
    };
    // clang-format on
    for (const auto& c : cases) {
        // Some drivers have two cases, so the colours are needed to tell which one failed.
        SCOPED_TRACE(c.driver + ' ' + c.colours);
        // The last option is Paper Save=On unless a case names another, as those for borderless
        // printing and the manual feed tray do.
        const ADDEDPRINTER printer(
            server, "drv-canon-" + c.driver,
            {.colours = c.colours, .options = {"Media Type=" + c.medium, "Print Quality=Normal", c.option}});
        // The dump is taken straight after its job, before the next case prints.
        const PRINTOUT out = printer.print(page);
        const auto dump = takeDump(server);
        // What follows reads the only file and the dump, so a job without them ends the test here,
        // and the cases after it don't run.
        ASSERT_TRUE(out.printed && out.files.size() == 1 && dump) << out.messages;
        const GAROFILE file(out.files[0]);
        EXPECT_THAT(file.job_name, HasSubstr(page.filename()));
        // As tuples, the four values appear together when one of them is wrong.
        EXPECT_EQ(std::tuple(file.bits, file.x_dpi, file.y_dpi, file.tables.size()),
                  std::tuple(c.bits, c.x_dpi, c.y_dpi, c.tables));
        // These are tenths of a millimetre: 613 points are 613 * 254 / 72, or about 2162.5. What
        // is left of the paper between its side margins must be that wide, give or take one for
        // rounding.
        EXPECT_NEAR(int(file.paper_width) - 2 * file.side, page_width * 254 / 72, 1);
        // Five points are 83.3 rows at 1200 dpi and 20.8 at 300 dpi, so the count may be rounded
        // either way.
        EXPECT_NEAR(file.rows.size(), page_height * c.y_dpi / 72, 1);
        expectTheSamePicture(file.rows, c.bits, c.sources, *dump);

        // Blank paper is no ink, or all the light.
        const unsigned paper = file.planes == 4 ? 0 : (1u << c.bits) - 1;
        // The first pixel of the first row lies in the blank corner. With four planes it must be
        // 0; with one or three it must have all its bits set, which is 1023 for 10 bits and 255
        // for 8.
        for (const std::string& plane : file.rows.at(0)) EXPECT_EQ(pixelOf(plane, 0, c.bits), paper);
    }
}

// The maker's data for a series list its papers, and say what each can do.
TEST(GaroPrinters, storeNoOptionsThatFailEachJobAndFindTheirPaperByItsName)
{
    // Unlike in the test above, the library is there before the start, since an -htm printer is
    // added at once.
    INSTALLATION server;
    server.addStandIns();
    server.start();
    const ADDEDPRINTER printer(server, "drv-canon-ipf780-htm",
                               {.options = {"Media Type=Coated Paper", "Print Priority=Office Document"}});
    // Without options the command only shows the settings, so `before` can be compared with what
    // is stored after a refusal.
    const std::string settings = "settings media " + printer.name, before = server.client(settings);
    // The new paper doesn't go with the print priority that is already stored. The change must be
    // refused with the reason, and leave the settings as they were.
    EXPECT_THAT(server.client(settings + " 'Media Type=Glossy Photo Paper'"),
                HasSubstr("Office Document print priority"));
    EXPECT_EQ(server.client(settings), before);
    EXPECT_THAT(server.client(settings + " 'Borderless printing=On' 'Paper Source=Manual Feed Tray'"),
                HasSubstr("\"Borderless printing\" can't be \"On\" with the other settings"));
    // The same paper is taken when the priority changes with it, so the options of one command
    // have to be judged together and not one by one.
    EXPECT_THAT(server.client(settings + " 'Media Type=Glossy Photo Paper' 'Print Priority=Image'"),
                HasSubstr("Media Type is now Glossy Photo Paper"));

    const std::filesystem::path data = server.root / "lib/canon/iPF780/ipfm.json";
    const std::string papers = contentOf(data), glossy = "Glossy Photo Paper", list = "\"media\": [";
    // `first` is where the list's first paper begins. The search for the second starts ten
    // characters later, so that it doesn't find the first again.
    const std::size_t first = papers.find(list) + list.size(), second = papers.find("{\"name\"", first + 10);
    // A copy of the first paper goes in front, which moves the others down by one place. The
    // stream is a temporary and closes at the end of the statement, so the whole file is written
    // before the job starts.
    std::ofstream(data) << std::string(papers).insert(first, papers.substr(first, second - first));
    const PRINTOUT out = printer.printDocument();
    ASSERT_TRUE(out.printed) << out.messages;
    EXPECT_THAT(GAROFILE(out.files.at(0)).packets, HasSubstr("24: 08 A6 01 01 49\n")) << "it has moved in the list";
    // This starts from the untouched text, so the copy is gone again, and the paper that the
    // printer's settings name is now called something else. The job must fail and name the paper
    // it looked for.
    std::ofstream(data) << std::string(papers).replace(papers.find(glossy), glossy.size(), "Canvas");
    EXPECT_THAT(printer.printDocument().messages, HasSubstr("lacks the paper \"" + glossy + '"'));
}

// A scripted printer answers the server's questions, so the test can check both what the server
// shows of it and which packets it gets for maintenance.
TEST(GaroPrinters, showTheirStatusAndAreMaintained)
{
    NETWORK network;
    // The printer is declared before the server and so is destroyed after it: its address stays
    // good as long as the server may ask.
    SCRIPTEDPRINTER printer(network);
    printer.onDatagram(administration_port, [](const std::string& asked) { return answerTo(asked, usualAnswers()); });
    printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    INSTALLATION server;
    server.start();
    // The printer calls itself iPF785, which the ipf780 driver accepts. An attempt to add it as an
    // iPF830 must be answered with the name it gave.
    const ADDEDPRINTER added(server, "drv-canon-ipf780", {.address = printer.address});
    ASSERT_TRUE(added.added()) << added.said;
    EXPECT_THAT(ADDEDPRINTER(server, "iPF830", {.address = printer.address}).said, HasSubstr("it calls itself iPF785"));

    const auto shown = [&] { return server.client("printer " + added.name); };
    // The status comes some time after the printer is added. The checks below ask only once, so
    // they have to wait for it here.
    EXPECT_TRUE(waitUntil([&] { return shown().find("Serial Number") != std::string::npos; }));
    EXPECT_THAT(shown(), AllOf(testing::ContainsRegex("State .*[sS]leep"), HasSubstr("Cyan, 40 %"),
                               HasSubstr("Matte Black, 0 %, empty"), HasSubstr("Maintenance Tank, 60 %"),
                               HasSubstr("Media Loaded : 50000.00 x 914.40 mm"), HasSubstr("Canon iPF785")));

    const std::pair<std::string, std::string> functions[] = {
        {"Print Nozzle Check Pattern", "00 67 71"},
        {"Head Clean", "00 68 01 01 0E"},
        {"Auto Nozzle Check", "00 67 8E"},
        {"Paper Feed Amount Adjustment", "00 67 75"},
    };
    server.client("switch " + added.name + " off");  // while its owner looks for the cause of streaks
    for (const auto& [name, method] : functions) {
        // Each function is asked for twice, and what the server said is kept for the failure
        // message.
        const std::string command = "maintain " + added.name + " '" + name + "'",
                          said = server.client(command) + server.client(command);
        // A request must start with these six bytes, and from byte 20 on it must be exactly the
        // wanted ones. The bytes between aren't compared.
        const auto isIt = [wanted = hex("00 00 02 59 " + method)](const std::string& packet) {
            return packet.starts_with(hex("CD CA 10 00 00 1D")) && packet.substr(20) == wanted;
        };
        // All packets since the start are counted, so only those of this function may match. Both
        // requests must arrive, although the printer is switched off in the server.
        EXPECT_TRUE(waitUntil([&] { return std::ranges::count_if(printer.received(administration_port), isIt) == 2; }))
            << name << ": " << said;
    }
    server.client("switch " + added.name + " on");
    const PRINTOUT out = added.printDocument();
    EXPECT_TRUE(out.printed) << out.messages;
    EXPECT_EQ(server.end(SIGTERM), 0);
}
