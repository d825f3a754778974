// Servers and render nodes, several of them on this machine.
#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/small_disk.h"

#include "kxlib/colour/colours.h"
#include "kxlib/items/output.h"
#include "kxlib/net/socket.h"
#include "libs/libovserver/unfinished_restore.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <functional>
#include <future>
#include <gtest/gtest.h>
#include <thread>
#include <numeric>
#include <set>
#include <sys/mount.h>

namespace fs = std::filesystem;

namespace {

constexpr int quarter_of_a_second = 250;  // the server's second while it watches over a node

// Part of the log line that the server writes when it keeps jobs from a node because of its fonts.
// The test on fonts looks for it twice: it has to be absent after pages that need no system fonts,
// and to appear after one that does.
constexpr const char* system_fonts_differ = "gets no jobs that need the system's fonts";

// A file in the node's raster directory is the sign that a job is in work there. The node has to
// be started before, because is_empty throws for a directory that does not exist. A failed
// ASSERT_TRUE leaves just this function: the test that called it goes on, though it counts as
// failed.
void worksOnAJob(const INSTALLATION& node)
{
    ASSERT_TRUE(waitUntil([&] { return !fs::is_empty(workDirectory(node, "raster")); }));
}

// The node runs these commands before it draws a document.
void switchOnWith(INSTALLATION& node, const std::string& before_drawing)
{
    // The node finds this script before the real gs, because its directory comes first in the PATH
    // that the node inherits. PATH is put back right after the start, so a server that starts
    // later draws without the script. With exec, gs takes over the script's process, and a signal
    // to that process reaches gs itself.
    fs::create_directory(node.root / "programs");
    std::ofstream(node.root / "programs/gs") << "#!/bin/sh\n" << before_drawing << "\nexec /usr/bin/gs \"$@\"\n";
    // A file from an ofstream has no right to be executed, and the search through PATH would pass
    // over it.
    fs::permissions(node.root / "programs/gs", fs::perms::owner_all);
    // Copied into a string, since the pointer from getenv need not stay valid once setenv has
    // replaced the value.
    const std::string programs = std::getenv("PATH");
    ::setenv("PATH", ((node.root / "programs").string() + ':' + programs).c_str(), 1);
    switchOn(node);
    ::setenv("PATH", programs.c_str(), 1);
}

// Its documents stay in work, however fast it is, until letDraw.
void switchOnHeld(INSTALLATION& node)
{
    // The script turns in a loop for as long as the file "held" exists. The file comes after the
    // start, so a document has to be printed after this function has returned to be held. Its
    // content does not matter, and letDraw ends all the loops by removing it.
    switchOnWith(node, "while [ -e '" + (node.root / "held").string() + "' ]; do :; done");
    std::ofstream(node.root / "held") << "";
}
void letDraw(const INSTALLATION& node) { fs::remove(node.root / "held"); }

// Gives magenta a curve that scales each tone and rounds down: at 60 percent tone 255 becomes 153
// and tone 1 becomes 0. A percentage above 100 would not fit into the eight bits of an entry for
// the highest tones. Each call adds another item and points the page set-up to it.
void useCurve(const INSTALLATION& server, int percent)
{
    KXDOTGAINCURVE curve;
    for (int tone = 0; tone < 256; ++tone) curve.table.push_back(static_cast<std::uint8_t>(tone * percent / 100));
    const KXKEY_ELEMENT key = add<TYPE_KXDOTGAINCURVE>(server, "Curve", curve);
    change<TYPE_PAGESETUP>(server, [&](PAGESETUP& setup) { setup.dotgain_magenta_key = key; });
}

// The pixels are the six numbers of a plain PPM image of two by one, red, green and blue for each.
// A second call writes to the same path and sets the same values in the page set-up, so the
// content of the file is all that tells the two logos apart.
void useLogo(const INSTALLATION& server, const std::string& pixels)
{
    fs::create_directories(server.root / "lib/logos");
    std::ofstream(server.root / "lib/logos/logo.ppm") << "P3 2 1 255 " << pixels << '\n';
    change<TYPE_PAGESETUP>(server, [&](PAGESETUP& setup) {
        setup.options2 |= OPTION2_LOGO;
        setup.logo = LOGO{.path = server.root / "lib/logos/logo.ppm", .x = 1, .y = 1, .width = 0.5, .height = 0.25};
    });
}

// The set names its profiles by path instead of by key. The node in the test below has other files
// under these same two names, so a node that looked them up at home would work with the wrong
// ones.
void useTweaks(const INSTALLATION& server)
{
    ICCTWEAKSET tweaks{.source_profile = "match/cmyk.icc", .destination_profile = "printers/printer.icc"};
    tweaks.tweaks.fill({.lightness = 8});
    const KXKEY_ELEMENT key = add<TYPE_ICCTWEAKSET>(server, "Lighter", tweaks);
    change<TYPE_MEDIASETUP>(server, [&](MEDIASETUP& media) { media.icc_tweak_key = key; });
}

// The page set-up names test_instrument.so, which has to lie in lib/readers of each daemon before
// it starts; the test below copies it there. The chart has a single patch, a grey given in Lab
// with a lightness of 50.
void useChart(const INSTALLATION& server)
{
    const CALCHECKCHART chart{.name = "Greys", .patches = {{.name = "Grey", .flags = COLOUR_LAB, .L = 50}}};
    const KXKEY_ELEMENT key = add<TYPE_CALCHECKCHART>(server, chart.name, chart);
    change<TYPE_PAGESETUP>(server, [&](PAGESETUP& setup) {
        setup.options2 |= OPTION2_CALCHECK_CHART;
        setup.chart_key = key;
        setup.measuring_file_name = "test_instrument.so";
    });
}

// From here on the page set-up refers to a job ticket. The case with the template changes a ticket
// as well, and so it stands after this one in the list.
void useTicket(const INSTALLATION& server)
{
    const JOBTICKET ticket{
        .press_profile = "match/cmyk.icc", .rgb_profile = "monitors/sRGB.icc", .options2 = OPTION2_COLOUR_MANAGEMENT};
    const KXKEY_ELEMENT key = add<TYPE_JOBTICKET>(server, "Plain", ticket);
    change<TYPE_PAGESETUP>(server, [&](PAGESETUP& setup) { setup.jobticket_key = key; });
}

// Two copies on a sheet of 8 by 8, so that there is more than one page to nest. The sheet stays in
// the media set-up for the case that follows.
void useSheets(const INSTALLATION& server)
{
    change<TYPE_MEDIASETUP>(server, [](MEDIASETUP& media) { media.sheet_width = media.sheet_height = 8; });
    change<TYPE_PAGESETUP>(server, [](PAGESETUP& setup) {
        setup.options3 |= OPTION3_NESTING;
        setup.copies = 2;
    });
}

// Both frames fit on the sheet that useSheets has set: the second begins at 4 and is 3 wide, so it
// ends at 7 of 8. It is turned by 90 degrees, which makes the two frames differ in more than their
// place.
void useTemplate(const INSTALLATION& server)
{
    const std::vector<DRAXELFRAME> frames{{.width = 3, .height = 3},
                                          {.x = 4, .width = 3, .height = 3, .rotation = DRAXEL_90}};
    const KXKEY_ELEMENT key = add<TYPE_DRAXELFRAME>(server, "Two frames", frames);
    change<TYPE_JOBTICKET>(server, [&](JOBTICKET& ticket) {
        ticket.flags |= JOBTICKET_DRAXEL;
        ticket.draxel_template_key = key;
    });
    // assets are made at home
    change<TYPE_SYSTEMSETTINGS>(server, [](SYSTEMSETTINGS& settings) { settings.image_slots = 1; });
}

// Screen printing takes one size of dot.
void usePlates(const INSTALLATION& server)
{
    // Two bits could hold four values, but there are just two levels: tone 0 gives dot value 0 and
    // tone 1 gives dot value 3. So each ink has one size of dot, as the separation into plates
    // needs it.
    PAPERPROFILE profile{
        .driver_file_name = "vez-adevi-va-r9000.so", .colourspace = CS_CMYK, .x_resolution = 720, .y_resolution = 720};
    for (const BANDTYPE ink : {BAND_BLACK, BAND_CYAN, BAND_MAGENTA, BAND_YELLOW})
        profile.bands.push_back(
            {.bits = 2, .levels = 2, .tone_values = {0, 1}, .dot_values = {0, 3}, .band_type = ink});
    const KXKEY_ELEMENT key = add<TYPE_PAPERPROFILE>(server, "Large dots", profile);
    change<TYPE_MEDIASETUP>(server, [&](MEDIASETUP& media) { media.paper_profile_key = key; });
    change<TYPE_PAGESETUP>(server, [](PAGESETUP& setup) { setup.options2 |= OPTION2_SCREENPRINT; });
}

// Takes back both changes of usePlates. The cases add up, and without this the later ones would be
// printed as plates, too. The mask clears this one option and keeps the others.
void useNoPlates(const INSTALLATION& server)
{
    change<TYPE_MEDIASETUP>(server, [](MEDIASETUP& media) { media.paper_profile_key = {}; });
    change<TYPE_PAGESETUP>(server, [](PAGESETUP& setup) { setup.options2 &= ~OPTION2_SCREENPRINT; });
}

}  // namespace

// One change after the other, on a server with a node and on one without: the node never works with what it has had
// before.
TEST(Cluster, aNodePrintsTheSameBytesWhateverIsChanged)
{
    // The order counts, since each case works on what the ones before it have left on the servers.
    // useNoPlates undoes usePlates, the second logo replaces the first, and the template needs the
    // ticket and the sheet of the two cases before it.
    const struct {
        const char* what;
        std::function<void(const INSTALLATION&)> change;
    } cases[] = {
        // first: their names hold the job's number, which is still the same on both
        {"a job for each plate", usePlates},
        {"the server's profiles, not the node's", useNoPlates},
        {"a curve", [](const INSTALLATION& server) { useCurve(server, 60); }},
        {"a logo", [](const INSTALLATION& server) { useLogo(server, "255 0 0 0 0 255"); }},
        {"another logo in the same file", [](const INSTALLATION& server) { useLogo(server, "0 255 0 0 0 255"); }},
        {"tweaks, which name their profiles", useTweaks},
        {"a check chart", useChart},
        {"a job ticket", useTicket},
        {"pages that share a sheet", useSheets},
        {"a page in the frames of a template", useTemplate},
    };
    // Two servers that get the same changes and documents: master has the node, and alone does its
    // work itself, which gives the prints to compare with. The node's own copies of the two
    // profiles are spoilt before it starts, so a node that used them could not print the same
    // bytes.
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}})), alone(itemsWith({}, 2));
    for (const char* const profile : {"match/cmyk.icc", "printers/printer.icc"})
        std::ofstream(node.root / "lib/icc" / profile) << "another one with the same name";
    for (const INSTALLATION* const daemon : {&node, &alone, &master}) {
        fs::create_directories(daemon->root / "lib/readers");
        fs::copy(fs::path(KX_TREE).parent_path() / "tests/lib/readers/test_instrument.so",
                 daemon->root / "lib/readers");
    }
    switchOn(node);
    alone.start();
    master.start();

    // Holds the prints of the case before. The comparison with it shows that a change has had an
    // effect on the print at all; without that, equal bytes from both servers would prove nothing.
    // It is empty for the first case, so there any print will do.
    PRINTS before;
    for (const auto& c : cases) {
        for (const INSTALLATION* const server : {&master, &alone}) {
            c.change(*server);
            print(*server, document({magenta_bar + " 1 0 0 rg 30 90 80 80 re f"}));
        }
        const PRINTS expected = takePrints(alone);
        EXPECT_TRUE(!expected.empty() && expected != before) << c.what << " shows in the print";
        EXPECT_TRUE(takePrints(master) == expected) << c.what;
        before = expected;
    }
    // The jobs for the plates of one page share an origin_id, so the set has one entry for each
    // page that was separated. One document of one page was printed as plates, hence the size of
    // 1. The same number on both servers shows that they have counted their jobs alike.
    const auto pagesOfPlates = [](const INSTALLATION& server) {
        std::set<unsigned> pages;
        for (const KXJOB& job : jobsIn(server, QUEUE_DONE))
            if (job.flags & JOB_SEPARATED) pages.insert(job.origin_id);
        return pages;
    };
    EXPECT_EQ(pagesOfPlates(alone).size(), 1u);
    EXPECT_EQ(pagesOfPlates(master), pagesOfPlates(alone)) << "which answer to its number";
    EXPECT_TRUE(holdsNoFiles(node));
    EXPECT_EQ(master.end(SIGTERM), 0);
    EXPECT_EQ(node.end(SIGTERM), 0);
    // After an orderly end the directory for the servers' profiles is empty, but still there:
    // is_empty would throw if it were missing.
    EXPECT_TRUE(fs::is_empty(node.root / "lib/icc/_slave_icc_dir_"));
}

TEST(Cluster, aPageGoesToThePrinterThatANodeRendersItFor)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    const std::string page = document({magenta_bar}, 1500);
    print(master, page);
    // The page has to be in the middle of its rendering when the node is stopped. Then its job
    // stays in the render queue for as long as the printer is changed, and goes on after SIGCONT
    // with the printer that it was rendered for.
    ASSERT_TRUE(waitUntil([&] {
        const std::vector<KXJOB> jobs = jobsIn(master, QUEUE_RENDER);
        return !jobs.empty() && jobs[0].status == JOBSTATUS_ACTIVE && jobs[0].percent > 0;
    }));
    ::kill(node.process(), SIGSTOP);
    const KXKEY_ELEMENT other = add<TYPE_PRINTER>(
        master, "Other",
        {.flags = PRINTER_ENABLED, .driver_file_name = "vez-adevi-va-r9000.so"});  // it delivers nowhere
    change<TYPE_PAGESETUP>(master, [&](PAGESETUP& pagesetup) { pagesetup.printer_key = other; });
    // Had the page left the queue before the node was stopped, the change of the printer would
    // have come too late to test anything.
    EXPECT_FALSE(jobsIn(master, QUEUE_RENDER).empty()) << "the node was faster";
    ::kill(node.process(), SIGCONT);
    EXPECT_TRUE(takePrints(master) == printedAlone(page));
    EXPECT_EQ(master.end(SIGTERM), 0);
    EXPECT_EQ(node.end(SIGTERM), 0);
}

TEST(Cluster, aDocumentGoesOnBehindPagesThatFailOnTheOnlyNode)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    master.start();
    print(master, document({magenta_bar}));
    // No node runs yet, so the job stays in the image queue, and its received file can be taken
    // away before anybody reads it. The server has looked for its node at the start without
    // finding it, which is why askNodes follows once the node is on.
    ASSERT_TRUE(waitUntil([&] { return !jobsIn(master, QUEUE_IMAGE).empty(); }));
    const KXJOB lost = jobsIn(master, QUEUE_IMAGE).at(0);
    fs::remove(master.root / lost.input_pages.at(0).received_files.at(0).path);
    switchOn(node);
    askNodes(master);
    ASSERT_TRUE(waitUntil([&] { return jobsIn(master, QUEUE_IMAGE).at(0).status == JOBSTATUS_FAILED; }));
    EXPECT_EQ(jobsIn(master, QUEUE_IMAGE).size(), 1u) << "without its file, it has no further pages";

    // A page with an inline image that claims to be a JPEG but holds junk, so that drawing it
    // fails. Of the four pages the first and third fail and the other two are printed: two jobs
    // are done, and the image queue holds the two failed pages and the lost job from above, which
    // makes three.
    const std::string damaged = "99 0 0 99 0 0 cm BI/W 9/H 9/BPC 8/CS/G/F/DCT ID junk\nEI";
    print(master, document({damaged, magenta_bar, damaged, cyan_bar}));
    EXPECT_TRUE(waitUntil([&] {
        return jobsIn(master, QUEUE_DONE).size() == 2 && jobsIn(master, QUEUE_IMAGE).size() == 3;
    })) << master.client("jobs");

    // One good page, and then an operator that does not exist. The variable hides the function
    // document() for the rest of this test. The filter below needs the number because the failed
    // jobs from above are still in the same queue.
    const unsigned document = print(master, "%!PS\nshowpage nosuchoperator");
    const auto rest = [&] {
        std::vector<KXJOB> jobs = jobsIn(master, QUEUE_IMAGE);
        std::erase_if(jobs, [&](const KXJOB& job) { return job.document != document; });
        return jobs;
    };
    ASSERT_TRUE(waitUntil([&] { return rest().size() == 1 && rest()[0].status == JOBSTATUS_FAILED; }));
    master.client("cancel " + std::to_string(rest()[0].id));
    EXPECT_TRUE(rest().empty()) << "nobody can read what is behind the error";
}

// The node has the makers' libraries and modules, but none of the data that printers and installers have put on the
// servers.
TEST(Cluster, aNodePrintsTheSameBytesForEveryFamilyOfDrivers)
{
    constexpr const char* drivers[] = {
        "drv-epson-sc-p9500",   "drv-epson-wf-c869r",   "drv-epson-sc-f9400-htm", "drv-epson-sc-p9500-htm",
        "drv-canon-ipf780-htm", "drv-canon-ipf815-htm", "drv-canon-pro4000-htm",  "drv-hp-dj2530",
        "drv-hp-z9-contone",    "drv-mimaki-jv400",     "drv-oki-pro-9000",       "drv-cet-q5",
    };
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}})), alone(itemsWith({}, 2));
    for (const INSTALLATION* const daemon : {&node, &master, &alone}) daemon->addStandIns();
    // Removed from the node alone, after addStandIns has given all three daemons the same files.
    // What the node needs of this data it has to get from its server.
    for (const char* const data : {"lib/media/canon", "lib/canon"}) fs::remove_all(node.root / data);
    for (const INSTALLATION* const server : {&master, &alone}) {
        fs::create_directories(server->root / "lib/epson/resources");
        std::ofstream(server->root / "lib/epson/resources/sc-p9500.bin") << std::string(52294, 'r');
        std::ofstream(server->root / "etc/kx.conf", std::ios::app)
            << "canon_application_key = 12345678\nhp_partner_id = partner\n";
    }
    switchOn(node);
    alone.start();
    master.start();
    // Some print files hold the time, a number of their own, or where the modules lie.
    const auto withoutPaths = [&](std::string content) {
        // Takes out the directory of each daemon, whose length may differ from one to the next and
        // would upset the comparison of sizes. The slash is part of the search but stays in the
        // text: so /tmp/a1 is not found within /tmp/a10/. The search begins anew after each
        // removal until nothing is left.
        for (const INSTALLATION* const daemon : {&alone, &master, &node})
            for (std::size_t at; (at = content.find(daemon->root.string() + '/')) != content.npos;)
                content.erase(at, daemon->root.string().size());
        return content;
    };
    constexpr std::ptrdiff_t bytes_of_time = 64;
    // The inner product adds up the places where the two files differ. It reads as many bytes from
    // the second as the first has, so the sizes have to be compared before it. Up to 64 differing
    // bytes in the whole file count as the same, wherever they are.
    const auto sameButForTime = [&](const std::string& one, const std::string& other) {
        const std::string a = withoutPaths(one), b = withoutPaths(other);
        return a.size() == b.size() && std::inner_product(a.begin(), a.end(), b.begin(), std::ptrdiff_t{0}, std::plus(),
                                                          std::not_equal_to()) <= bytes_of_time;
    };
    for (const char* const driver : drivers) {
        const PRINTOUT expected = ADDEDPRINTER(alone, driver).printDocument(),
                       printed = ADDEDPRINTER(master, driver).printDocument();
        EXPECT_TRUE(expected.printed && printed.printed) << driver << expected.messages << printed.messages;
        // This also fails when the two servers have made different numbers of files.
        EXPECT_TRUE(std::ranges::equal(printed.files, expected.files, sameButForTime)) << driver;
    }
    EXPECT_FALSE(hasLogged(master, "is tried once more"));
}

TEST(Cluster, aNodeHasWhatThePrinterHasToldItsServer)
{
    KXLISTENER printer;
    ASSERT_EQ(printer.open(0, 5), 0);
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    for (const INSTALLATION* const daemon : {&node, &master}) daemon->addStandIns();
    // Written on the server and not on the node. The file has the address of the printer as its
    // name, and the printer added below has just that address, 127.0.0.1.
    fs::create_directories(master.root / "lib/media/epson/scf9400");  // by the status monitor, for each address
    std::ofstream(master.root / "lib/media/epson/scf9400/127.0.0.1") << "its media";
    switchOn(node);
    master.start();
    // Plays the printer on a thread of its own, since adding the printer and printing both connect
    // to it while this test waits for them. A connection that brings no data is the trial of the
    // port, and the loop waits for the next one. If nobody connects for 60 seconds it gives up and
    // returns an empty text.
    auto received = std::async(std::launch::async, [&] {
        const ABORTFLAG never = 0;
        std::string content;
        while (content.empty()) {  // whoever adds a printer tries its port first
            std::optional<KXPEER> peer = printer.accept(std::chrono::seconds(60), never);
            if (!peer) break;
            char block[4096];
            for (int got; (got = KX_recv(peer->socket, block, sizeof block, std::chrono::seconds(60))) > 0;)
                content.append(block, static_cast<std::size_t>(got));
            KX_closesocket(peer->socket);
        }
        return content;
    });
    const ADDEDPRINTER added(master, "drv-epson-sc-f9400-htm",
                             {.address = "127.0.0.1:" + std::to_string(printer.port())});
    const std::string messages = added.printDocument().messages;
    // get() waits until the connection with the data has been closed, so the whole print file is
    // searched.
    EXPECT_NE(received.get().find("\n#613: "), std::string::npos) << added.said << messages;
}

TEST(Cluster, unfitNodesFailNoJob)
{
    INSTALLATION without_library({}, "ovslave"), without_ghostscript({}, "ovslave");
    INSTALLATION master(itemsWith({{without_library.port}, {without_ghostscript.port}}, 1));
    for (const INSTALLATION* const machine : {&master, &without_ghostscript}) machine->addStandIns();
    const std::string programs = std::getenv("PATH");
    ::setenv("PATH", "/nowhere", 1);
    switchOn(without_ghostscript);
    ::setenv("PATH", programs.c_str(), 1);
    switchOn(without_library);
    master.start();
    const ADDEDPRINTER printer(master, "drv-hp-dj2530");
    // Twelve jobs without waiting for any of them, so that there is work for several machines at
    // once. All twelve have to come out, though neither node can do them, and none of them may
    // have been tried on a node first.
    for (int i = 0; i < 12; ++i) {
        std::ofstream(master.root / "page.pdf") << document({magenta_bar});
        master.client("print --to " + printer.name + " --no-wait " + (master.root / "page.pdf").string());
    }
    EXPECT_EQ(takePrints(master).size(), 12u);
    EXPECT_TRUE(hasLogged(master, "gets no jobs that need Frameworks/libhpldrlgl.so"));
    EXPECT_FALSE(hasLogged(master, "is tried once more")) << "a node says beforehand what it lacks";
    const std::string nodes = master.client("server");
    for (const std::string lack : {"Frameworks/libhpldrlgl.so", "gs"})
        EXPECT_NE(nodes.find("gets no jobs that need " + lack), std::string::npos) << nodes;

    // The same node, started with the ordinary PATH. The server has noted the lack of gs and has
    // to drop it again once it has asked anew.
    EXPECT_EQ(without_ghostscript.end(SIGTERM), 0);
    switchOn(without_ghostscript);
    askNodes(master);
    EXPECT_TRUE(waitUntil([&] { return master.client("server").find("need gs") == std::string::npos; })) << "mended";
}

TEST(Cluster, aNodeAsksItsServerManagerForTheModulesThatItLacks)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    master.addStandIns();
    // The program gets another name, and a script takes its place that writes what the node prints
    // to the file "told". A path is streamed with quotation marks around it, which the shell needs
    // as well. With exec the node keeps the process number of the script, so that signals still
    // reach it.
    const fs::path started = node.root / "bin/ovslave", program = node.root / "bin/node", told = node.root / "told";
    fs::rename(started, program);
    std::ofstream(started) << "#!/bin/sh\nexec " << program << " \"$@\" >" << told << '\n';
    fs::permissions(started, fs::perms::owner_all);
    switchOn(node);
    master.start();
    const ADDEDPRINTER printer(master, "drv-epson-sc-t5100-htm");
    master.client("print --no-wait --to " + printer.name + " --test welcome.pdf");
    EXPECT_TRUE(waitUntil([&] {
        return contentOf(told).find("<installDownloadExtras = lib/epson/plugins/t5100>\n") != std::string::npos;
    })) << contentOf(told)
        << master.client("server");
}

// The other node has one font more, in a linked folder and with a name in capitals.
TEST(Cluster, onlyPagesThatUseTheSystemsFontsNeedANodeWithTheSameOnes)
{
    INSTALLATION other({}, "ovslave"), same({}, "ovslave"), master(itemsWith({{other.port}, {same.port}}));
    for (const char* const folder : {"fonts", "home/fonts"}) fs::create_directories(other.root / folder);
    fs::copy_file("/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf", other.root / "fonts/SHOP.TTF");
    fs::create_directory_symlink(other.root / "fonts", other.root / "home/fonts/linked");
    ::setenv("XDG_DATA_HOME", (other.root / "home").c_str(), 1);
    // XDG_DATA_HOME is set for this start alone, so the extra font belongs to this node and
    // neither to the server nor to the second node. It is reached by way of home/fonts/linked, a
    // link to the folder that holds SHOP.TTF.
    switchOn(other);
    ::unsetenv("XDG_DATA_HOME");
    master.start();

    // pdfwrite puts the font into the file, so this page can be drawn by the node whose fonts
    // differ. The second node is listed but not yet on, and so all that is printed up to there
    // comes from the first.
    const std::string embedded = master.root / "embedded.pdf";
    const std::string text = "/DejaVuSans findfont 20 scalefont setfont 20 20 moveto (Poster) show showpage";
    ASSERT_EQ(std::system(("gs -q -sDEVICE=pdfwrite -o " + embedded + " -c '" + text + "'").c_str()), 0);
    print(master, contentOf(embedded));
    EXPECT_EQ(takePrints(master).size(), 1u) << "a font that is embedded";
    print(master, "%!PS\n10 10 100 50 rectfill showpage\n");
    EXPECT_EQ(takePrints(master).size(), 1u) << "PostScript without text";
    EXPECT_FALSE(hasLogged(master, system_fonts_differ));

    // The middle page names Helvetica without embedding it, so it needs a font of the system. The
    // page before it can go ahead; the middle one and the last stay together in one job, which is
    // the 1 that is expected in the image queue.
    const std::string mixed = document({magenta_bar, "BT /F 20 Tf 10 10 Td (Poster) Tj ET", cyan_bar}, 200, 0,
                                       "/Font<</F<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>>>");
    print(master, mixed);
    EXPECT_TRUE(logs(master, system_fonts_differ));
    EXPECT_EQ(jobsIn(master, QUEUE_IMAGE).size(), 1u) << "the rest of the document waits for a node that has them";
    switchOn(same);
    askNodes(master);
    EXPECT_TRUE(takePrints(master) == printedAlone(mixed));
}

TEST(Cluster, onlyMachinesOfTheSameSourcesWorkTogether)
{
    const SHORTPAUSES pauses(quarter_of_a_second);
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    master.useTestClock();
    // Looks for the beginning of the state behind the address, and asks again until it is there,
    // because the server takes a while to notice a change in its node.
    const auto isListed = [&](const std::string& state) {
        return waitUntil([&] { return master.client("server").find("(127.0.0.1): " + state) != std::string::npos; });
    };
    const fs::path digest = node.root / "lib/built_from";
    // The right digest is put aside and another one is there when the node starts. Later the
    // rename puts it back over the false one while the node is off, and the node has to be started
    // anew to be accepted.
    fs::rename(digest, node.root / "digest");
    std::ofstream(digest) << "others\n";
    switchOn(node);
    master.start();
    print(master, document({magenta_bar}));
    EXPECT_TRUE(isListed("gets no jobs: it was built from other sources than this server"));
    EXPECT_EQ(jobsIn(master, QUEUE_IMAGE).size(), 1u);

    EXPECT_EQ(node.end(SIGTERM), 0);
    fs::rename(node.root / "digest", digest);
    switchOn(node);
    askNodes(master);
    EXPECT_EQ(takePrints(master).size(), 1u);
    EXPECT_TRUE(isListed("idle"));
    // A killed node cannot say goodbye, and no job is waiting whose failure could give it away.
    // The server has to find out by watching.
    node.end(SIGKILL);
    EXPECT_TRUE(isListed("offline")) << "though no job was offered to it";
}

// The server manager's switch makes a server of a node, and a node of a server, whatever state they are in.
TEST(Cluster, anInstallationKeepsItsOwnItemsAndJobsWhileItIsANode)
{
    INSTALLATION both(itemsWith({}, 2)), master(itemsWith({{both.port}}));
    both.start();
    const KXKEY_ELEMENT own = add<TYPE_KXDOTGAINCURVE>(both, "Own", {});
    // Without a slot the installation images nothing itself, so its document stays in the queue.
    // It has to be there still after the time as a node, and is printed once there is a slot
    // again.
    change<TYPE_SYSTEMSETTINGS>(both, [](SYSTEMSETTINGS& settings) { settings.image_slots = 0; });
    print(both, document({cyan_bar}));
    ASSERT_TRUE(waitUntil([&] { return jobsIn(both, QUEUE_IMAGE).size() == 1; }));
    EXPECT_EQ(both.end(SIGKILL), 128 + SIGKILL);

    // The server's program is moved away before the node's is copied to its name, because copy
    // refuses to overwrite a file. Further down a rename puts the server back, which does replace
    // the copy.
    fs::rename(both.root / "bin/ovserver", both.root / "bin/server");  // the installation starts what has that name
    fs::copy(both.root / "bin/ovslave", both.root / "bin/ovserver");
    both.start();
    master.start();
    add<TYPE_KXDOTGAINCURVE>(master, "Master's", {});
    print(master, longDocument(400));
    // The node has begun with the master's document, so the kill that follows leaves its files
    // behind. exists comes first, since is_empty throws for a missing directory.
    ASSERT_TRUE(
        waitUntil([&] { return fs::exists(both.root / "raster/.node") && !fs::is_empty(both.root / "raster/.node"); }));
    EXPECT_EQ(both.end(SIGKILL), 128 + SIGKILL);

    fs::rename(both.root / "bin/server", both.root / "bin/ovserver");
    both.start();
    SERVERCONNECTION connection("127.0.0.1", both.port);
    // The master has an item of the same type. Were it kept among the installation's own, or in
    // their place, another key could come first here.
    EXPECT_TRUE(firstItem(connection, TYPE_KXDOTGAINCURVE).key == own);
    EXPECT_FALSE(fs::exists(both.root / "raster/.node"));
    EXPECT_FALSE(fs::exists(both.root / "lib/icc/_slave_icc_dir_")) << "the master's profiles";
    ASSERT_EQ(jobsIn(both, QUEUE_IMAGE).size(), 1u);
    change<TYPE_SYSTEMSETTINGS>(both, [](SYSTEMSETTINGS& settings) { settings.image_slots = 1; });
    EXPECT_EQ(takePrints(both).size(), 1u);
}

TEST(Cluster, aNodeLeavesTheServersDataAloneHoweverItEnds)
{
    INSTALLATION both;
    both.start();
    EXPECT_EQ(both.end(SIGTERM), 0);
    const auto serversData = [&] {
        std::string all;
        for (const char* const file :
             {"lib/defaultkx.dbd/items.sqlite", "lib/defaultkx.jobs", "lib/backups/items-latest.sqlite"})
            all += contentOf(both.root / file);
        return all;
    };
    std::ofstream items(both.root / "items");
    for (const std::string& item : backup_items) items << item << '\n';
    // The shell commands below read this file with cat, so it has to be written out before they
    // run.
    items.close();
    // In the first case the configuration is a link to nothing, and timeout would turn a node that
    // hangs into another exit code than 10. In the second "items" is a named pipe: opening it for
    // writing waits until the node opens it for reading, so the kill arrives in the midst of the
    // restore, before any data. In the third the node is stopped once it has told step -1, its
    // last.
    const struct {
        const char *how, *commands;
        int exitcode;
    } ends[] = {
        {"without a configuration that it can read",
         "mv etc/kx.conf . && ln -s away etc/kx.conf; timeout 60 bin/ovslave etc/kx.conf; code=$?; mv kx.conf etc; "
         "exit $code",
         10},
        {"before it reads its configuration, while it undoes a restore",
         "mkdir snapshot; mkfifo snapshot/items; bin/ovslave etc/kx.conf & "
         "exec 3>snapshot/items; kill $!; cat items >&3; exec 3>&-; wait $!",
         0},
        {"after its start", "bin/ovslave etc/kx.conf & until grep -q -- -1 steps; do sleep 0.1; done; kill $!; wait $!",
         0},
    };
    for (const auto& end : ends) {
        const std::string before = serversData();
        // Each run empties the file "steps" first. Otherwise the third case could find the -1 of
        // an earlier run and stop the node too soon.
        const std::string commands = "cd '" + both.root.string() + "'; exec >steps; " + end.commands;
        EXPECT_EQ(WEXITSTATUS(std::system(commands.c_str())), end.exitcode) << end.how;
        EXPECT_TRUE(serversData() == before) << end.how;
    }
}

// As the guide adds it.
TEST(Cluster, anEntryWithoutMoreThanItsHostIsANode)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({}, 0));
    switchOn(node);
    master.start();
    // Neither entry has a product or a number of jobs, and the first has no port either. The node
    // answers at its port plus 3, which the second entry gives. "up to 0 jobs" would show that the
    // missing number had been taken for none.
    std::ofstream(master.root / "nodes")
        << R"([{"host": "localhost", "node_flags": 31}, {"host": "127.0.0.1", "port": )" << node.port + 3
        << R"(, "node_flags": 7}])";
    EXPECT_EQ(master.client("change cluster SlaveConfig <" + (master.root / "nodes").string()), "");
    print(master, document({magenta_bar}));
    EXPECT_EQ(takePrints(master).size(), 1u);
    const std::string nodes = master.client("server");
    EXPECT_NE(nodes.find("(127.0.0.1): idle"), std::string::npos) << nodes;
    EXPECT_EQ(nodes.find("up to 0 jobs"), std::string::npos) << nodes;
}

// The first page is on its way while the others are imaged.
TEST(Cluster, aDocumentPrintsPageByPage)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    const unsigned job = print(master, longDocument(60));
    // The directory for the prints may not exist yet. With an error code the iterator then equals
    // the end instead of throwing, and the wait goes on.
    EXPECT_TRUE(waitUntil([&] {
        std::error_code none_yet;
        return fs::directory_iterator(master.root / "prints", none_yet) != fs::directory_iterator();
    }));
    const std::vector<KXJOB> imaging = jobsIn(master, QUEUE_IMAGE);
    ASSERT_EQ(imaging.size(), 1u) << "the rest of the document";
    // The first page has gone ahead, and the pages behind it are in a job of their own with a
    // higher number. That job is cancelled here, while the page on its way is still printed.
    EXPECT_GT(imaging.front().id, job);
    master.client("cancel --document " + std::to_string(imaging.front().id));
    EXPECT_GT(takePrints(master).size(), 0u);
    EXPECT_TRUE(waitUntil([&] { return holdsNoFiles(node); }));
}

TEST(Cluster, aNodeTellsTheServerManagerItsSteps)
{
    // Turns the lines for the server manager into one text that is easy to compare. "<progress = "
    // has 12 characters and the bracket at the end is one more: "<progress = 10>" has 15, so 15 -
    // 13 = 2 of them are taken, from the twelfth on, which is "10". Other lines than progress and
    // speed are passed over.
    const auto progress = [](const std::vector<std::string>& lines) {
        std::string values;
        for (const std::string& line : lines) {
            if (line.starts_with("<progress = ")) values += line.substr(12, line.size() - 13) + ' ';
            if (line.starts_with("<speed = ")) values += "speed ";
        }
        return values;
    };
    INSTALLATION node({}, "ovslave");
    EXPECT_EQ(progress(node.start()), "0 1 2 3 4 4 5 7 8 9 speed 10 -1 ");
    std::optional<PRODUCTINFO> answer;
    waitUntil(
        [&] { return (answer = KX_getProductInfo("127.0.0.1", node.port + 3, std::chrono::seconds(1))).has_value(); });
    // The server's program, started where a node already runs, has to give up with exit code 1 and
    // leave the node running, which ends in good order afterwards.
    EXPECT_EQ(WEXITSTATUS(std::system((node.root / "bin/ovserver").c_str())), 1) << "the installation is the node's";
    EXPECT_EQ(node.end(SIGTERM), 0);
    // This start leaves out step 3, and such a node does not answer the question for its product
    // either.
    EXPECT_EQ(progress(node.start({"-safe", "etc/kx.conf"})), "0 1 2 4 4 5 7 8 9 speed 10 -1 ");
    EXPECT_FALSE(KX_getProductInfo("127.0.0.1", node.port + 3, std::chrono::seconds(1)));
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->product, "Kelvaro Orvane Cluster Node");
    EXPECT_EQ(answer->port, node.port + 3);
}

TEST(Cluster, theListLosesWhatIsNoNodeAndTellsOfAMissingPool)
{
    INSTALLATION master(itemsWith({{1}}));
    master.start();
    // The listed node gets the key of a pool that does not exist, and a second entry is added
    // whose product is not that of a node. The first has to stay in the list, though disabled, and
    // the second has to go. Names that end in .invalid are reserved and lead to no machine.
    change<TYPE_PRODUCTINFO>(master, [](std::vector<PRODUCTINFO>& nodes) {
        nodes.back().pool_key = KXKEY_ELEMENT{1, 1};
        nodes.push_back({.product = "Kelvaro Orvane", .host = "a.server.invalid"});
    });
    EXPECT_TRUE(logs(master, "Could not load slave pagesetup pool, disabling slave 127.0.0.1"));
    const std::string list = master.client("show productinfo SlaveConfig");
    EXPECT_TRUE(list.find("127.0.0.1") != list.npos && list.find("a.server") == list.npos) << list;
}

TEST(Cluster, whatAKilledNodeLeavesIsDoneElsewhere)
{
    const std::string book = longDocument(3);
    const PRINTS expected = printedAlone(book);
    ASSERT_EQ(expected.size(), 3u);

    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    print(master, book);
    const auto hasProgress = [](const KXJOB& job) { return job.percent > 0; };  // by then its files are on record
    ASSERT_TRUE(waitUntil([&] { return std::ranges::any_of(jobsIn(master, QUEUE_IMAGE), hasProgress); }));
    EXPECT_EQ(node.end(SIGKILL), 128 + SIGKILL);
    // The server gets slots of its own after the node is dead, so that the pages which the node
    // had begun can be finished without it.
    change<TYPE_SYSTEMSETTINGS>(master,
                                [](SYSTEMSETTINGS& settings) { settings.image_slots = settings.render_slots = 2; });
    EXPECT_TRUE(takePrints(master) == expected);
    EXPECT_TRUE(hasLogged(master, lost_text));
    switchOn(node);
    EXPECT_TRUE(holdsNoFiles(node));
}

TEST(Cluster, aNodeThatDiesAgainAndAgainFailsNothing)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}, 1));
    master.start();
    constexpr std::size_t books = 4, pages = 12;
    for (std::size_t book = 0; book < books; ++book) print(master, longDocument(pages));
    // The start of a node clears away what it had left when it was killed, so files in its
    // directory mean that it has a new job. After the third death no node is left, and the server
    // still has to deliver all 4 * 12 = 48 pages.
    for (int deaths = 0; deaths < 3; ++deaths) {
        switchOn(node);
        askNodes(master);
        worksOnAJob(node);
        node.end(SIGKILL);
    }
    EXPECT_EQ(takePrints(master).size(), books * pages);
    EXPECT_TRUE(hasLogged(master, lost_text));
}

// Its machine still answers for the connection.
TEST(Cluster, aFrozenNodeLosesItsJob)
{
    const SHORTPAUSES pauses(100);
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    master.useTestClock();
    // The document has to be in work still when the node is stopped; a fast node could be through
    // with it by then. A stopped process keeps its connections open, so the server gets no error
    // from them and has to go by the silence.
    switchOnHeld(node);
    master.start();
    print(master, longDocument(3));
    ASSERT_TRUE(logs(master, "sent to node node"));
    ::kill(node.process(), SIGSTOP);
    change<TYPE_SYSTEMSETTINGS>(master,
                                [](SYSTEMSETTINGS& settings) { settings.image_slots = settings.render_slots = 2; });
    EXPECT_EQ(takePrints(master).size(), 3u);
    EXPECT_TRUE(hasLogged(master, "no longer answers"));
    ::kill(node.process(), SIGCONT);
}

TEST(Cluster, aNodeThatAnswersButDoesNotWorkLosesItsJobAndASlowOneKeepsIt)
{
    // Both take far longer than a page needs. sleep uses no time of the processor, while the other
    // loop keeps it busy for 11 seconds before it draws. That difference is what the server has to
    // see, for both nodes go on answering.
    const struct {
        const char *node, *before_drawing;
        bool loses_job;
    } cases[] = {
        {"stands still", "sleep 1000", true},
        {"is slow", "end=$(($(date +%s) + 11)); while [ $(date +%s) -lt $end ]; do :; done", false},
    };
    const SHORTPAUSES pauses(quarter_of_a_second);
    for (const auto& c : cases) {
        INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
        master.useTestClock();
        std::ofstream(master.root / "etc/kx.conf", std::ios::app) << "ghostscript_time_limit = 20\n";
        switchOnWith(node, c.before_drawing);
        master.start();
        print(master, document({magenta_bar}));
        ASSERT_TRUE(logs(master, "sent to node node"));
        change<TYPE_SYSTEMSETTINGS>(master,
                                    [](SYSTEMSETTINGS& settings) { settings.image_slots = settings.render_slots = 2; });
        EXPECT_EQ(takePrints(master).size(), 1u) << c.node;
        // Fails in both directions: when the idle node keeps its job, and when the slow one loses
        // it although the server has slots to take over.
        EXPECT_EQ(hasLogged(master, "answers, but doesn't work"), c.loses_job) << c.node;
    }
}

TEST(Cluster, whatANodeHasMadeWaitsForRoomOnTheServer)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    // The small disk has to be in place before the server starts and puts files into its raster
    // directory.
    const SMALLDISK disk(master.root / "raster", "40m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    switchOnHeld(node);
    master.start();
    print(master, longDocument(3));
    ASSERT_TRUE(logs(master, "sent to node node"));
    // Filled while the node is held, so there is no room by the time it has something to deliver.
    // In the other order the pages could be on the server before the disk is full.
    disk.fill();
    letDraw(node);
    EXPECT_TRUE(waitUntil([&] {
        return std::ranges::any_of(jobsIn(master, QUEUE_IMAGE),
                                   [](const KXJOB& job) { return job.waits_for == "no room on the disk"; });
    }));
    std::filesystem::remove(disk.otherData());
    EXPECT_EQ(takePrints(master).size(), 3u);
}

TEST(Cluster, pagesWaitForRoomOnTheOnlyNode)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    master.useTestClock();
    const SMALLDISK disk(workDirectory(node, "raster"), "300m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    switchOnHeld(node);
    const SHORTPAUSES pauses(quarter_of_a_second);
    master.start();
    print(master, longDocument(3));
    ASSERT_TRUE(logs(master, "sent to node node"));
    disk.fill();
    letDraw(node);
    const auto tellsWhy = [&] {
        return std::ranges::any_of(jobsIn(master, QUEUE_IMAGE), [](const KXJOB& job) {
            return job.waits_for.starts_with("no room on the disk of node");
        });
    };
    EXPECT_TRUE(waitUntil(tellsWhy));
    EXPECT_TRUE(logs(node, "Not enough free raster disk space"));
    // Asked a second time after the node's own message. The reason has to stay with the job while
    // no node works on it.
    EXPECT_TRUE(waitUntil(tellsWhy)) << "also when the node no longer begins with the page";
    std::filesystem::remove(disk.otherData());
    EXPECT_EQ(takePrints(master).size(), 3u);
}

TEST(Cluster, aDocumentTooLargeForTheOnlyNodeHoldsUpNoOther)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    master.useTestClock();
    const SMALLDISK disk(workDirectory(node, "tmp"), "20m");
    if (!disk.mounted) GTEST_SKIP() << "no right to mount a disk";
    switchOn(node);
    const SHORTPAUSES pauses(quarter_of_a_second);
    master.start();
    // Writes blocks of 65000 bytes to a temporary file. The disk of 20 MB is full after some 322
    // of them, but the document catches each error and goes on in its loop without an end. The
    // second document has to be printed all the same.
    print(master, "%!PS\nnull (w) .tempfile /file exch def /data 65000 string def\n"
                  "{{file data writestring} stopped clear} loop\n");
    print(master, document({magenta_bar}));
    EXPECT_TRUE(waitUntil([&] { return jobsIn(master, QUEUE_DONE).size() == 1; }));
    EXPECT_TRUE(waitUntil([&] { return jobsIn(master, QUEUE_IMAGE).at(0).status == JOBSTATUS_FAILED; }));
}

TEST(Cluster, aServerThatIsKilledWhileItsNodeDeliversKeepsNoUnknownFiles)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    print(master, longDocument(8));
    // Counts what lies in the server's raster directory. A number that rises means that files are
    // arriving from the node, which is the moment for the kill.
    const auto files = [&] { return std::distance(fs::directory_iterator(master.root / "raster"), {}); };
    for (int kill = 0; kill < 2; ++kill) {  // a third in a row could lay the blame on the document
        const auto before = files();
        ASSERT_TRUE(waitUntil([&] { return files() > before; }));
        master.end(SIGKILL);
        master.start();
    }
    EXPECT_EQ(takePrints(master).size(), 8u);
    // With the jobs their files go as well. What is left in the directories after that would
    // belong to no job.
    for (const KXJOB& job : jobsIn(master, QUEUE_DONE)) master.client("cancel " + std::to_string(job.id));
    EXPECT_TRUE(waitUntil([&] { return holdsNoFiles(master); }, std::chrono::seconds(10)));
}

TEST(Cluster, aJobWaitsForItsNodeToComeBack)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    print(master, longDocument(3));
    worksOnAJob(node);
    EXPECT_EQ(node.end(SIGTERM), 0);
    EXPECT_TRUE(holdsNoFiles(node));
    // The server has to have noticed that the node is off before it is switched on again, or the
    // message that it is back online could not be expected.
    ASSERT_TRUE(logs(master, "Cluster Node node has gone offline"));
    switchOn(node);
    askNodes(master);
    EXPECT_EQ(takePrints(master).size(), 3u);
    EXPECT_TRUE(hasLogged(master, "Cluster Node node is now online"));
    EXPECT_FALSE(hasLogged(master, lost_text)) << "the node has said that it stops";
}

TEST(Cluster, aJobThatAStopOfItsServerInterruptsIsDoneAfterTheStart)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    print(master, longDocument(3));
    worksOnAJob(node);
    EXPECT_EQ(master.end(SIGTERM), 0);
    master.start();
    EXPECT_EQ(takePrints(master).size(), 3u);
    EXPECT_FALSE(hasLogged(master, lost_text));
}

TEST(Cluster, aCancelledJobEndsOnItsNodeAlsoWhenThatIsNoLongerListed)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    // The case without the entry comes second, because it takes the only node off the list for
    // good.
    for (const bool listed : {true, false}) {
        print(master, longDocument(400));
        worksOnAJob(node);
        if (!listed) change<TYPE_PRODUCTINFO>(master, [](std::vector<PRODUCTINFO>& nodes) { nodes.pop_back(); });
        EXPECT_TRUE(waitUntil([&] {  // a page that moves on just then has the rest of the document go on
            master.client("cancel image");
            return jobsIn(master, QUEUE_IMAGE).empty();
        }));
        // Pages that have moved on go, too: without a node none of them is printed.
        EXPECT_TRUE(waitUntil([&] {
            for (const char* const queue : {"render", "print", "done"}) master.client(std::string("cancel ") + queue);
            return holdsNoFiles(master);
        }));
        EXPECT_TRUE(waitUntil([&] { return holdsNoFiles(node); }));
    }
    // The node would have reached the last page if it had gone on with either document after the
    // cancel.
    EXPECT_FALSE(hasLogged(node, "page 400"));
    EXPECT_FALSE(hasLogged(master, lost_text));
}

TEST(Cluster, aJobThatFailsOnItsNodeKeepsItsFileAndSaysWhy)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    // the node has one of that name
    fs::rename(master.root / "lib/icc/printers/printer.icc", master.root / "away.icc");
    const unsigned job = print(master, document({magenta_bar}));
    ASSERT_TRUE(logs(master, "Job poster failed to render on node node"));
    // The node has a profile of that name itself, but the job has to fail, with the name in its
    // message, rather than be printed with the wrong one. Once the server has its file back,
    // releasing the job is enough: it still has what it needs to be printed.
    EXPECT_TRUE(waitUntil(
        [&] { return master.client("job " + std::to_string(job)).find("printer.icc") != std::string::npos; }));
    fs::rename(master.root / "away.icc", master.root / "lib/icc/printers/printer.icc");
    master.client("release " + std::to_string(job));
    EXPECT_EQ(takePrints(master).size(), 1u);
}

// The second is a copy of the first: their jobs have the same numbers, names and paths, and their items the same keys.
TEST(Cluster, aNodeKeepsTheFilesAndItemsOfTwoServersApart)
{
    INSTALLATION node({}, "ovslave"), first(itemsWith({{node.port}})), second(itemsWith({{node.port}}));
    switchOn(node);
    first.start();
    // Stopped so that its database is complete and at rest while it is copied. The second server
    // starts after that, on the copy, and gets its curve later still, so that equal keys stand for
    // different contents.
    EXPECT_EQ(first.end(SIGTERM), 0);
    for (const auto& entry : fs::directory_iterator(first.root / "lib"))
        if (entry.path().extension().string().starts_with(".db"))
            fs::copy(entry, second.root / "lib" / entry.path().filename(), fs::copy_options::recursive);
    first.start();
    second.start();
    useCurve(second, 50);

    const std::string documents[] = {document({magenta_bar, magenta_bar}), document({cyan_bar + ' ' + magenta_bar})};
    const INSTALLATION* const servers[] = {&first, &second};
    constexpr std::size_t times = 4;
    PRINTS expected[2];
    for (const int i : {0, 1}) {  // one server at a time
        print(*servers[i], documents[i]);
        // Each page is expected as often as its document is printed below: 2 pages make 8 prints
        // on the first server, and 1 page makes 4 on the second.
        for (const std::string& page : takePrints(*servers[i])) expected[i].insert(expected[i].end(), times, page);
    }
    print(first, documents[1]);
    // The first server prints the second one's document without the curve. If that looked the
    // same, a mix-up of their items would go unnoticed in the last comparison.
    EXPECT_TRUE(takePrints(first).at(0) != expected[1].at(0)) << "the curve shows";

    for (std::size_t n = 0; n < times; ++n)
        for (const int i : {0, 1}) print(*servers[i], documents[i]);
    for (const int i : {0, 1}) EXPECT_TRUE(takePrints(*servers[i]) == expected[i]) << "server " << i;
}

TEST(Cluster, aLongDocumentOnANodeHoldsUpNobody)
{
    INSTALLATION node({}, "ovslave"), first(itemsWith({{node.port, "127.0.0.1", 4}})),
        second(itemsWith({{node.port, "127.0.0.1", 4}}));
    switchOn(node);
    first.start();
    second.start();
    // Switches the option to the opposite of what it was, so that the two servers ask the same
    // node to work with different settings.
    change<TYPE_SYSTEMSETTINGS>(second, [](SYSTEMSETTINGS& settings) { settings.options ^= SETTING_DITHER; });
    const ADDEDPRINTER other(first, "drv-mimaki-jv400");
    const unsigned book = print(first, longDocument(100));
    worksOnAJob(node);
    useCurve(first, 50);  // in the set-up that the document has
    const PRINTOUT page = other.printDocument();
    EXPECT_TRUE(page.printed) << page.messages;
    print(second, document({magenta_bar}));
    EXPECT_EQ(takePrints(second).size(), 1u) << "another server";
    std::vector<KXJOB> rest;
    // A higher number at the front of the queue shows that a page has left the document while the
    // rest is still being imaged. An empty queue ends the wait as well, and the next check then
    // fails: the other jobs would have proved nothing if the document had been done before them.
    EXPECT_TRUE(waitUntil([&] {
        rest = jobsIn(first, QUEUE_IMAGE);
        return rest.empty() || rest[0].id > book;
    })) << "its pages are rendered one by one";
    ASSERT_EQ(rest.size(), 1u) << "the document is still in work";
    first.client("cancel --document " + std::to_string(rest[0].id));
}

TEST(Cluster, serverAndNodeMayShareTheirDirectories)
{
    const std::string poster = document({magenta_bar, cyan_bar});
    const PRINTS expected = printedAlone(poster);
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    const std::string shared = master.root / "shared";
    for (const char* const name : {"/spool", "/raster", "/tmp"}) fs::create_directories(shared + name);
    for (const INSTALLATION* const daemon : {&node, &master})
        std::ofstream(daemon->root / "etc/kx.conf", std::ios::app)
            << "spool_directory = " << shared << "/spool\nprint_directory = " << shared
            << "/raster\nproduction_temp_directory = " << shared << "/tmp\n";
    master.start();
    // Written before the node starts, because a node clears its own leftovers at the start. In a
    // shared directory it has to tell them from the files of the server.
    std::ofstream(shared + "/raster/page.part") << "the server is writing it";
    switchOn(node);
    EXPECT_TRUE(fs::exists(shared + "/raster/page.part")) << "no leftover of the node";
    askNodes(master);
    print(master, poster);
    EXPECT_TRUE(takePrints(master) == expected);
}

// Needs a disk of its own, so only a test run by root sees it.
TEST(Cluster, aFullNodeLeavesJobsToOthers)
{
    // Unmounts when the test ends, also when it is skipped; without a mount the call just fails.
    // The disk is declared after the installations and so goes before them, while the node may
    // have files open on it. MNT_DETACH takes it away even then.
    struct DISK {
        const fs::path path;
        ~DISK() { ::umount2(path.c_str(), MNT_DETACH); }
    };
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}, 2));
    const DISK disk{workDirectory(node, "raster")};
    fs::create_directories(disk.path);
    if (::mount("tmpfs", disk.path.c_str(), "tmpfs", 0, "size=100m") != 0) GTEST_SKIP() << "no right to mount a disk";
    switchOn(node);
    master.start();
    // Prints one page after another until the node has been offered one and has refused it for
    // lack of room. Each of them has to come out, whoever makes it, and the server must not take
    // the refusal for a node that has gone.
    EXPECT_TRUE(waitUntil([&] {  // the first ones may come before the server has found its node
        print(master, document({magenta_bar}));
        EXPECT_EQ(takePrints(master).size(), 1u);
        return hasLogged(node, "Not enough free raster disk space for job poster to process");
    }));
    EXPECT_FALSE(hasLogged(master, "has gone offline"));
}
