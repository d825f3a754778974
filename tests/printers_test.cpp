// Printers of every kind are set up with one command, and print rightly.
#include "kxlib/files/unique_fd.h"
#include "tests/support/added_printer.h"
#include "tests/support/cluster.h"

#include <csignal>
#include <fcntl.h>
#include <fstream>
#include <gmock/gmock.h>
#include <set>
#include <sstream>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// The test driver is built beside KX_TREE and goes in under the name heron.so, so the commands of
// the tests ask for it by "heron" or by a model such as 1400. The callers do this before the
// server is started.
void addRawDriver(const INSTALLATION& daemon)
{
    fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/raw_driver.so", daemon.root / "lib/drivers/heron.so");
    // The temporary stream is opened and closed at once and leaves an empty file. Without it,
    // addprinter answers that the Heron kit is missing, which nothingIsAddedWhenAStepFails brings
    // about on purpose.
    std::ofstream(daemon.root / "kit");
}

// GoogleTest builds a new fixture for each test, so each one has an installation and a running
// server of its own. Changed settings, stored items and printed files don't reach the next test.
class Printers : public testing::Test {
protected:
    void SetUp() override
    {
        addRawDriver(server);
        server.start();
    }
    // Joins the lists of five kinds of item into one text. Tests compare it from before and after
    // a command that must fail: equal texts mean that no item of these kinds was left behind, lost
    // or renamed. Kind 26 is asked for by its number.
    std::string allItems() const
    {
        std::string items;
        for (const std::string kind : {"destination", "printer", "media", "pagesetup", "26"})
            items += server.client("items " + kind);
        return items;
    }

    // Polls the queue, as the server works on jobs while the test goes on. If no such job turns up
    // in time, the test is marked as failed but goes on with the id "0". ASSERT_TRUE can't be used
    // here, since it returns without a value.
    std::string idOf(KXQUEUE queue, JOBSTATUS status) const  // of the first such job, once there is one
    {
        unsigned id = 0;
        EXPECT_TRUE(waitUntil([&] {
            // Once id is set, later jobs in the list no longer change it, so the earliest in the
            // list wins.
            for (const KXJOB& job : jobsIn(server, queue))
                if (job.status == status && !id) id = job.id;
            return id != 0;
        }));
        return std::to_string(id);
    }
    // Asks the client about the job until its description has the word "Ended". A timeout gives
    // false instead of failing the test, so callers have to check the result.
    bool getsDone(const std::string& id) const
    {
        return waitUntil([&] { return server.client("job " + id).find("Ended") != std::string::npos; });
    }

    INSTALLATION server;
};

// Each case names the driver in another way: by a part of the model's name, by its file name, or
// by that name without its ending. The answer of addprinter is checked first, then an item that it
// should have made.
TEST_F(Printers, oneCommandSetsUpWhatTheDriverAsksFor)
{
    // clang-format off
    const struct { const char *arguments, *said, *question, *answer; } cases[] = {
        {"A 1400", "Added A: Heron 1400, rgb, 144 x 72 dpi", "settings media A", "Heron 1400  "},
        {"B heron.so --colours black --resolution 60", "black, 72 x 72 dpi", "show media B --all", "\"screening_method\": 0"},
        {"C drv-epson-sc-p9500 127.0.0.1:9", "It prints to 127.0.0.1:9", "show printer C", "\"flags\": 2097156"},
        {"D drv-epson-sc-p9500 --resolution 1200 --set 'Cutter Control=Auto Cutting Off'", "cmyk, 1200 x 1200 dpi", "settings media D", "Auto Cutting Off  "},
    };
    // clang-format on
    for (const auto& c : cases) {
        EXPECT_THAT(server.client(std::string("addprinter ") + c.arguments), HasSubstr(c.said));
        EXPECT_THAT(server.client(c.question), HasSubstr(c.answer));
        // Takes one character of the arguments as the printer's name, for example "A" from "A
        // 1400", and looks for drop/A. So printers in this table need names of one letter.
        EXPECT_TRUE(fs::is_directory(server.root / "drop" / std::string(c.arguments, 1)));
    }
}

TEST_F(Printers, theReadyMadeOneIsWhatTheCommandMakes)
{
    // The installation already has a printer named SC-P9000. This one is made by the command for
    // the same model, and both then print the same page.
    const ADDEDPRINTER printer(server, "SC-P9000");
    const std::string page = document({"0.1 0.1 0.1 rg 0 0 36 36 re f"}, 36);
    const PRINTOUT out = printer.printDocument(page);
    ASSERT_THAT(out.files, testing::ElementsAre(HasSubstr("\x1b(G"))) << out.messages;
    // Sends the document that printDocument has left in the file "page" to the ready-made printer,
    // so both jobs start from the same bytes.
    server.client("print --to SC-P9000 " + (server.root / "page").string());
    // A set keeps equal contents once. Two finished jobs and one element therefore mean that both
    // printers wrote the very same bytes; without the count of jobs, a print that went missing
    // would pass too.
    std::set<std::string> different;
    for (const auto& file : fs::directory_iterator(server.root / "prints"))
        if (file.path().extension() == ".ep2") different.insert(contentOf(file));
    EXPECT_EQ(jobsIn(server, QUEUE_DONE).size(), 2u);
    EXPECT_EQ(different.size(), 1u);
    EXPECT_EQ(server.client("settings media 'Glossy paper, 720 dpi'"), server.client("settings media " + printer.name));
}

// At 8 dpi the page of 72 points is 8 x 8 pixels. Its left half is full black and its right half
// is a very dark grey, which must not end up with the same amount of ink.
TEST_F(Printers, darkColoursStayApart)
{
    const PRINTOUT out =
        ADDEDPRINTER(server, "heron", {.colours = "cmyk", .resolution = "8"})
            .printDocument(document({"0 0 0 rg 0 0 36 72 re f 0.12 0.12 0.12 rg 36 0 36 72 re f"}, 72));
    ASSERT_EQ(out.files.size(), 1u) << out.messages;
    // Each row of the file holds 8 bytes of one ink, then 8 of the next. So 3 * 8 is the leftmost
    // pixel of the fourth ink in the first row, and 7 more is the rightmost. The casts matter
    // where char is signed: 200 would be read as -56 otherwise.
    EXPECT_GT(std::uint8_t(out.files[0].at(3 * 8)), std::uint8_t(out.files[0].at(3 * 8 + 7)) + 15) << "black ink";
}

TEST_F(Printers, nothingIsAddedWhenAStepFails)
{
    // The kit is taken away while the server runs, and the restart lets it come up without the
    // kit.
    fs::remove(server.root / "kit");
    server.end(SIGTERM);
    server.start();
    // This page set-up claims the name A_B. A printer named A/B would get the same folder, as a
    // slash can't be part of a file name, and the second case expects to be refused for that.
    server.client("copy pagesetup SC-P9000 A_B");
    // Has to come after the copy above, or the page set-up A_B itself would count as a difference
    // in each case.
    const std::string before = allItems();
    const struct {
        std::string arguments;
        const char* said;
    } cases[] = {
        {"A heron.so", "The Heron kit is missing"},
        {"A/B drv-epson-sc-p9500", "would take files of A_B"},
        {"A 140", "\n    Heron 1400\n"},  // among the names that are like it
        {"A 1300 ipp://192.0.2.1", "Printers aren't reached by ipp"},
        {"A heron.so --colours extended", "cmyk | rgb | grey | black | ncolour"},
        {"A drv-epson-sc-p9500 --set 'Cutter Control=Perhaps'", "it can be"},
        {"SC-P9000 drv-epson-sc-p9500", "There is a printer named \"SC-P9000\""},
        {"A 1300 192.168.300.1", "Printers aren't reached at \"192.168.300.1\""},
        {"A 1300 'my printer'", "Printers aren't reached at \"my printer\""},
        {"A 1300 127.0.0.1:" + std::to_string(server.port), "is an input of this server"},
    };
    for (const auto& c : cases) {
        EXPECT_THAT(server.client("addprinter " + c.arguments), HasSubstr(c.said));
        // Compared after each case and not once at the end, so the message names the very command
        // that has left something behind.
        EXPECT_EQ(allItems(), before) << c.arguments;
    }
}

// Files that nobody has taken yet are still open, so they rest in their hot folders.
TEST_F(Printers, keepTheFilesInTheirHotFoldersToThemselves)
{
    // The answers checked below say "20 files" in plain text, so a change of this number has to be
    // made there too.
    constexpr int files = 20;
    // The hot folder of Posters is a link to a folder elsewhere. Adding the printer must keep the
    // link, and the hidden file in it must not be mistaken for something to print.
    const fs::path share = server.root / "share/posters", posters = server.root / "drop/Posters";
    fs::create_directories(share);
    std::ofstream(share / ".desktop") << "hidden";
    fs::create_directory_symlink(share, posters);
    server.client("addprinter Posters heron.so");
    EXPECT_TRUE(fs::is_symlink(posters));
    server.client("addprinter Banners heron.so");
    // Owns the descriptors of all 40 files. They are closed together by clear() further down, or
    // by the destructor if the test ends early.
    std::vector<UniqueFd> open;
    for (const std::string name : {"Posters", "Banners"})
        for (int number = 0; number < files; ++number) {
            const std::string file = name + std::to_string(number) + ".ps";
            server.drop(name, file, ADDEDPRINTER::small_page);
            // The leading colons are needed because the vector hides the function open. O_CLOEXEC
            // keeps the descriptors from programs that are started meanwhile, such as the server
            // after its restart; a copy there would hold the files open after clear().
            open.emplace_back(::open((server.root / "drop" / name / file).c_str(), O_WRONLY | O_CLOEXEC));
        }

    // The folder for the new name exists already, but has nothing in it except an empty folder.
    // That must not stop the renaming, and an answer without "kxclient" means that no further
    // command is suggested.
    fs::create_directories(server.root / "drop/Art/empty");
    EXPECT_THAT(server.client("rename printer Posters Art"), testing::Not(HasSubstr("kxclient")));
    const std::string removed = server.client("removeprinter Banners");
    EXPECT_THAT(removed, HasSubstr("20 files stay in its hot folder, " + (server.root / "drop/Banners").string()));
    server.end(SIGTERM);
    server.start();
    // The files of Posters went along to Art, so a new Posters starts with an empty folder. Those
    // of Banners stayed when it was removed, and the new Banners is told of them.
    EXPECT_THAT(server.client("addprinter Posters heron.so"), testing::Not(HasSubstr("files lay")));
    EXPECT_THAT(server.client("addprinter Banners heron.so"), HasSubstr("20 files lay in drop/Banners before"));
    // The answer of removeprinter has the command for undoing it between backticks. This cuts out
    // the part from "restore pagesetup" up to the closing backtick, leaving out the program's
    // name, which server.client supplies.
    const std::size_t restore = removed.find("restore pagesetup");
    const std::string restored = server.client(removed.substr(restore, removed.find('`', restore) - restore));
    // The name Banners is taken again by now, so the old printer has to come back under another
    // one. The empty string looks for the new name on its own, the others for it after each kind
    // of item.
    for (const char* const item : {"", "printer ", "destination ", "media "})
        EXPECT_THAT(restored, HasSubstr(item + std::string("Banners (restored)")));
    EXPECT_THAT(server.client("items plug-in-settings"), HasSubstr("Banners (restored)"));

    // From here on the files are no longer open for writing, so the server may take them. Those of
    // Posters must be printed as jobs of Art, those of Banners must be put aside unprinted.
    open.clear();
    EXPECT_TRUE(waitUntil([&] { return jobsIn(server, QUEUE_DONE).size() == files; }));
    for (const KXJOB& job : jobsIn(server, QUEUE_DONE)) EXPECT_THAT(job.source, HasSubstr("Art"));
    const fs::directory_iterator aside(server.root / "drop/Banners (not printed)");
    // std::distance uses up the iterator, as a directory can be read through it just once.
    // Counting again would need a new one.
    EXPECT_EQ(std::distance(begin(aside), end(aside)), files);
    EXPECT_TRUE(fs::is_empty(server.root / "drop/Banners"));
}

// Old is removed before New gets drop/shared, as two printers may not have the same hot folder at
// once. Restoring Old would lead to just that, so the answer has to say whose folder it is now.
TEST_F(Printers, aRestoredOneTakesNoHotFolderFromTheOneThatHasItNow)
{
    for (const char* const name : {"Old", "New"}) server.client(std::string("addprinter ") + name + " heron.so");
    server.client("set pagesetup Old drop_folder=drop/shared");
    const std::string removed = server.client("removeprinter Old");
    server.client("set pagesetup New drop_folder=drop/shared");
    const std::size_t restore = removed.find("restore pagesetup");
    EXPECT_THAT(server.client(removed.substr(restore, removed.find('`', restore) - restore)),
                HasSubstr("its hot folder is that of New now"));
}

// A/B has the folder drop/A_B. Old would get the same one under the name A_B, although the two
// names differ, so the comparison has to be made with folders and not with names.
TEST_F(Printers, aRenamedOneTakesNoHotFolderFromANewerOne)
{
    for (const char* const name : {"Old", "A/B"}) server.client(std::string("addprinter ") + name + " heron.so");
    const std::string before = allItems();
    EXPECT_THAT(server.client("rename printer Old A_B"), HasSubstr("drop/A_B would take files of A/B"));
    EXPECT_EQ(allItems(), before);
}

TEST_F(Printers, commandsInAnswersCanBeCopiedWhateverTheNameIs)
{
    // The name has an apostrophe and spaces, which the shell would split or misread unless the
    // suggested command quotes them properly.
    const std::string add = "addprinter \"Anna's 44 in\" heron.so", command = "`bin/kxclient ";
    server.client(add);
    // The same command again fails because the name is taken, and its answer suggests a command
    // for removing the printer.
    const std::string said = server.client(add);
    const std::size_t at = said.find(command);
    ASSERT_NE(at, said.npos) << said;
    // Cuts out what lies between "`bin/kxclient " and the last backtick of the answer. Running it
    // exactly as it stands proves that the quoting is right: the printer with this very name must
    // be gone afterwards.
    const std::string copied = said.substr(at + command.size(), said.rfind('`') - at - command.size());
    EXPECT_THAT(server.client(copied), HasSubstr("Removed printer Anna's 44 in"));
}

// It waits for the printer's papers until the user has enough.
TEST_F(Printers, nothingIsAddedWhenTheUserBreaksItOff)
{
    const std::string before = allItems(), client = (server.root / "bin/kxclient").string();
    // The shell starts the command in the background and polls until the media A is listed, so the
    // interruption comes in the middle of adding. $! is the process of timeout, which passes the
    // signal on to the client. wait returns its exit status, and that must not be 0.
    EXPECT_NE(std::system(("timeout -s INT 60 " + client +
                           " addprinter A PRO-2000 127.0.0.1:9 & client=$!; "
                           "until " +
                           client +
                           " items media | grep -q 'A$'; do sleep 0.1; done; "
                           "kill -INT $client; wait $client")
                              .c_str()),
              0);
    // The items may vanish a little after the client has ended, hence the waiting. On failure the
    // message lists what is left.
    EXPECT_TRUE(waitUntil([&] { return allItems() == before; })) << allItems();
}

// The power failed before the destination had its printer.
TEST_F(Printers, isAddedAlthoughAnEarlierTryHasLeftItsDestination)
{
    // Nothing has to crash for this: copying a destination to that name leaves the same item as a
    // broken-off try would.
    server.client("copy destination SC-P9000 'A (unfinished)'");
    EXPECT_THAT(server.client("addprinter A heron.so"), HasSubstr("Added A"));
    // The list must have A as a destination and nothing unfinished beside it. AllOf and Not need
    // no "testing::" here, as the compiler finds them through the type of their arguments.
    EXPECT_THAT(server.client("items destination"), AllOf(HasSubstr(" A\n"), Not(HasSubstr("unfinished"))));
}

TEST_F(Printers, aPageThatBecomesFilmsIsNotCalledPrinted)
{
    const ADDEDPRINTER printer(server, "heron", {.resolution = "8"});
    // "+=" adds the option to those that are set already, where "=" would replace them.
    server.client("set pagesetup " + printer.name + " options2+=" + std::to_string(OPTION2_SCREENPRINT));
    const PRINTOUT out = printer.printDocument();
    EXPECT_THAT(out.messages, HasSubstr("page is split into films"));
    EXPECT_THAT(out.messages, testing::Not(HasSubstr("page is printed")));
}

TEST_F(Printers, rgbAndGreyOfADocumentArriveAsTheyAre)
{
    // Three stripes of 24 points each: black, a grey of 0.4 and pure green. At 8 dpi each of them
    // is 2 2/3 pixels wide.
    const std::string page = document({"0 g 0 0 24 72 re f 0.4 g 24 0 24 72 re f 0 1 0 rg 48 0 24 72 re f"}, 72);
    const struct {
        const char* colours;
        std::vector<std::array<int, 3>> planes;  // black, grey and green in each
    } cases[] = {
        {"rgb", {{0, 102, 0}, {0, 102, 255}, {0, 102, 0}}},
        {"grey", {{0, 102, 220}}},
        {"black", {{255, 153, 35}}},
    };
    for (const auto& c : cases) {
        const PRINTOUT out =
            ADDEDPRINTER(server, "heron", {.colours = c.colours, .resolution = "8"}).printDocument(page);
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        // 8 x 8 pixels with one byte for each plane. The loop below reads by index without a check
        // of its own, so a file of another size has to end the test here.
        ASSERT_EQ(out.files[0].size(), 8 * 8 * c.planes.size());
        for (std::size_t plane = 0; plane < c.planes.size(); ++plane)
            for (std::size_t patch = 0; patch < 3; ++patch)
                EXPECT_NEAR(std::uint8_t(out.files[0][8 * plane + 3 * patch + 1]), c.planes[plane][patch], 1)
                    << c.colours << ", plane " << plane << ", patch " << patch;
    }
}

// With device spots, PostScript is drawn as plates of the press.
TEST_F(Printers, blackStaysBlackWhereAPageComesAsPlates)
{
    const ADDEDPRINTER printer(server, "heron", {.colours = "black", .resolution = "8"});
    server.client("set media " + printer.name + R"( 'device_spots=[{"name": "White", "band_type": 8}]')");
    const std::string page = "%!PS\n<</PageSize[72 72]>>setpagedevice 0 0 24 72 rectfill\n"
                             "0.4 setgray 24 0 24 72 rectfill\n";
    // The procedure leaves the tint on the stack and puts three zeros after it, so Gold is shown
    // as pure cyan of that strength. The page is tried with and without it, as a spot colour must
    // not change what becomes of black and grey.
    const std::string spot = "[/Separation /Gold /DeviceCMYK {0 0 0}] setcolorspace 1 setcolor 48 0 24 72 rectfill\n";
    for (const std::string& drawing : {page, page + spot}) {
        const PRINTOUT out = printer.printDocument(drawing + "showpage\n");
        ASSERT_EQ(out.files.size(), 1u) << out.messages;
        // Columns 1 and 4 are inside the black and the grey stripe. The second should have 255 *
        // (1 - 0.4) = 153 of ink; the allowed differences are wider than in the test above.
        EXPECT_NEAR(std::uint8_t(out.files[0].at(1)), 255, 6) << drawing;
        EXPECT_NEAR(std::uint8_t(out.files[0].at(4)), 153, 8) << drawing;
    }
}

TEST_F(Printers, aMediaSetupThatDoesNotFitFailsTheJobAndSaysWhy)
{
    const struct {
        const char *change, *said;
    } cases[] = {
        {"colourspace=11", "needs an output profile of your own"},
        {"driver_file_name=drv-epson-sc-p9500.so",
         "for the driver drv-epson-sc-p9500.so, but the printer of job page has heron.so"},
    };
    for (const auto& c : cases) {
        // Each case has a new printer, so the change of the first one can't be the reason why the
        // second fails.
        const ADDEDPRINTER printer(server, "heron");
        // The server stores these changes without complaint; it is the job that finds out. Changes
        // that are refused at once are in whatWouldFailEveryJobIsNotStored.
        server.client("set media " + printer.name + ' ' + c.change);
        const PRINTOUT out = printer.printDocument();
        EXPECT_FALSE(out.printed);
        EXPECT_THAT(out.messages, HasSubstr(c.said));
    }
}

TEST_F(Printers, aCurveWithoutEffectIsTold)
{
    const ADDEDPRINTER printer(server, "heron", {"cmyk"});
    std::ofstream(server.root / "curve") << R"({"curves": [{"band_type": 21, "table": [0, 50]}]})";
    server.client("add separation-table Light " + shellWord(server.root / "curve"));
    server.client("set media " + printer.name + " second_separation_table_key=Light");
    // The table has a curve for one band type that this cmyk paper doesn't use. The job has to say
    // so, since the print would look as if no table had been chosen.
    EXPECT_THAT(printer.printDocument().messages, HasSubstr("Light has no curve for this paper's colours"));
    // Removing the table also has to take it out of the media that names it. The last print proves
    // this, as a key that leads nowhere must not stop later jobs.
    EXPECT_THAT(server.client("remove separation-table Light"), HasSubstr("no longer prints with it"));
    EXPECT_TRUE(printer.printDocument().printed);
}

TEST_F(Printers, whatWouldFailEveryJobIsNotStored)
{
    const ADDEDPRINTER printer(server, "heron");
    // Gone becomes a media whose profile is deleted after it was stored. The file has to exist
    // while the profile is set, as a profile that isn't there is refused.
    server.client("copy media " + printer.name + " Gone");
    std::ofstream(server.root / "lib/icc/printers/gone.icc") << contentOf(server.root / "lib/icc/printers/printer.icc");
    server.client("set media Gone output_profile=printers/gone.icc");
    fs::remove(server.root / "lib/icc/printers/gone.icc");
    server.client("copy media " + printer.name + " Foreign");
    // A media may be for a driver that its page set-ups don't use. What is refused is choosing it
    // for a printer with another driver, as one of the cases does.
    server.client("set media Foreign driver_file_name=drv-epson-sc-p9500.so");
    const struct {
        const char *item, *change, *said;
    } cases[] = {
        {"media", "x_resolution=0 y_resolution=0", "resolution of 0 x 0 dpi"},
        {"media", "y_resolution=144", "144 x 144 dpi; it has 8 x 8, 72 x 72, 144 x 72"},
        {"media", "x_resolution=-3", "can't be below 0"},
        {"media", "output_profile=printers/nothing.icc", "There is no profile printers/nothing.icc"},
        {"media", "colourspace=19", "it can be 1 (RGB), "},
        {"media", "colourspace=", "not a whole number"},
        {"media", "screening_method=7", "simulated_screening_method in the page set-up"},
        {"media", "output_profile=monitors/sRGB.icc colourspace=2", "is for 3 inks or colours, but CMYK has 4"},
        {"pagesetup", "duplex=on", "doesn't print on both sides"},
        {"pagesetup", "calibration_check=on measuring_file_name=printer.so", "doesn't measure charts"},
        {"pagesetup", "intent=9", "There is no rendering intent 9"},
        {"pagesetup", "copies=100000", "999 are the most"},
        {"pagesetup", "press_profile=../../etc/kx.conf", "There is no profile"},
        {"pagesetup", "media_key=Foreign", "for the driver drv-epson-sc-p9500.so, but the printer has heron.so"},
        {"printer", "driver_file_name=heron", "There is no driver heron"},
        {"destination", "plugin_file_name=rawsocket.so address=ipp://printer", "Printers aren't reached by ipp"},
        {"destination", "address=printer", "rawsocket.so does"},
    };
    for (const auto& c : cases) {
        // The contents are taken anew for each case. They have to be the same after the refused
        // change, so a command with two changes must not store the first and refuse the second.
        const std::string item = std::string(c.item) + ' ' + printer.name, before = server.client("show --all " + item);
        EXPECT_THAT(server.client("set " + item + ' ' + c.change), HasSubstr(c.said)) << c.change;
        EXPECT_EQ(server.client("show --all " + item), before) << c.change;
    }
    EXPECT_THAT(server.client("set system match_profile=match/typo.icc"),
                HasSubstr("There is no profile match/typo.icc"));
    EXPECT_THAT(server.client("set system printer_profile=printers/rgb.icc"), HasSubstr("is for 3 inks or colours"));
    const std::string destination = "settings destination " + printer.name, folder = server.client(destination);
    EXPECT_THAT(server.client(destination + " Folder=/etc"), HasSubstr("allowed_directories"));
    // Prints that are written to the hot folder of a printer would be taken as new documents. So
    // the folder of a destination may be neither that folder nor one below it.
    const ADDEDPRINTER newer(server, "heron");
    for (const char* const overlapping : {"", "/below"})
        EXPECT_THAT(server.client(destination + " Folder=drop/" + newer.name + overlapping),
                    HasSubstr("The hot folder of " + newer.name));
    // One comparison covers all the refused folders above, as none of them may have changed the
    // settings.
    EXPECT_EQ(server.client(destination), folder);
    EXPECT_THAT(server.client("set pagesetup " + printer.name + " drop_folder=drop/" + newer.name),
                HasSubstr("The hot folder of " + newer.name));
    EXPECT_THAT(server.client("print --test --copies 1000 --to " + printer.name + " welcome.pdf"),
                HasSubstr("999 are the most"));
    // An empty answer means that the change was stored. The missing profile isn't part of this
    // change, so it must not keep the user from changing something else.
    EXPECT_EQ(server.client("set media Gone dot_shape=1"), "") << "its profile was deleted later";
    // An empty value sets these fields back, while "colourspace=" is refused above as no number.
    EXPECT_EQ(server.client("set media Gone halftones= cut_sheet_width="), "") << "back to what is usual";
    // 999 copies are the most that are accepted, and 1000 are refused for a single print above.
    // Emptying intent below brings back 1.
    EXPECT_EQ(server.client("set pagesetup " + printer.name + " copies=999 intent=3"), "");
    EXPECT_EQ(server.client("set pagesetup " + printer.name + " intent="), "");
    EXPECT_THAT(server.client("show pagesetup " + printer.name), HasSubstr("\"intent\": 1,"));
}

// A paper profile is for one resolution and one set of inks.
TEST_F(Printers, changesThatTheirPaperProfileDoesNotFitAreNotStored)
{
    const std::string original = "media 'Glossy paper, 720 dpi'",
                      remedy = "bin/kxclient set media 'Fine' paper_profile_key=";
    std::ofstream(server.root / "less ink") << R"({"ink_limits": [100, 180, 230, 240]})";
    // original starts with the word "media", so " --" in front of it makes the option --media with
    // the paper's name.
    server.client("add paper-profile Dry " + shellWord(server.root / "less ink") + " --" + original);
    server.client("copy " + original + " Fine");
    EXPECT_EQ(server.client("set media Fine paper_profile_key=Dry"), "");
    // One change is to the media itself and the other to a setting of its driver. Both would leave
    // the paper profile Dry with a paper that it wasn't made for.
    const std::string changes[] = {"set media Fine x_resolution=1440 y_resolution=1440",
                                   "settings media Fine 'Black Ink Type=Matte Black'"};
    const std::string before = server.client("show --all media Fine") + server.client("settings media Fine");
    // The refusal has to name the command that takes the profile away, which is what the user
    // needs to make the change after all.
    for (const std::string& change : changes) EXPECT_THAT(server.client(change), HasSubstr(remedy)) << change;
    EXPECT_EQ(server.client("show --all media Fine") + server.client("settings media Fine"), before);
    // The platen gap has no part in what the profile was made for, so it can be changed with the
    // profile in place.
    EXPECT_THAT(server.client("settings media Fine 'Platen gap=Large'"), HasSubstr("Platen gap is now Large"));

    // Jobs of another one fail already, as its profile was changed later.
    server.client("copy media Fine Broken");
    // Changing the profile itself makes it unfit for Broken. The same two changes that were
    // refused for Fine must now pass, as refusing them would spare no job from failing.
    server.client("set paper-profile Dry x_resolution=360");
    EXPECT_THAT(server.client("settings media Broken 'Black Ink Type=Matte Black'"), HasSubstr("is now Matte Black"));
    EXPECT_EQ(server.client("set media Broken x_resolution=1440 y_resolution=1440"), "");

    // With the profile gone, both changes pass without suggesting any command.
    server.client("set media Fine paper_profile_key=");
    for (const std::string& change : changes)
        EXPECT_THAT(server.client(change), testing::Not(HasSubstr("kxclient"))) << change;

    // Jobs of this printer are warned of a file that it lacks here, but don't fail for it.
    const ADDEDPRINTER lacking(server, "drv-epson-sc-p9500");
    server.client("add paper-profile Own " + shellWord(server.root / "less ink") + " --media " + lacking.name);
    server.client("set media " + lacking.name + " paper_profile_key=Own");
    // A warning is not a failure. If it were counted as one, this paper would be treated like
    // Broken and the change would be let through without a word about the profile.
    EXPECT_THAT(server.client("settings media " + lacking.name + " 'Black Ink Type=Matte Black'"),
                HasSubstr("paper_profile_key="));
}

// A page that is too wide for the roll is turned. So the roll is never narrower than the printer's, unless somebody
// says so.
TEST_F(Printers, theServerKnowsHowWideTheRollMayBe)
{
    // The widths are in inches and the answers in millimetres: 24 x 25.4 = 609.6, told as 610, and
    // 44 x 25.4 = 1117.6, told as 1118. The cases run in order on one server, and those for E
    // build on each other. Its own width of 36 stays with the iPF8410SE, but becomes 24 with the
    // iPF6400SE, as the roll can't be wider than that.
    const struct {
        const char *command, *said, *media;
        double width;
    } cases[] = {
        {"addprinter A SC-P7000", "610 mm wide", "A", 24},
        {"addprinter B 'SC-T5400 24 inch'", "610 mm wide", "B", 24},
        {"addprinter C WF-C869R", "Added C", "C", 0},
        {"addprinter D 'Teckwin TS2513L'", "Added D", "D", 0},
        {"addprinter E iPF6410SE", "Added E", "E", 24},
        {"settings media E 'Printer Model=iPF8400SE'", "now 1118 mm", "E", 44},
        {"set media E sheet_width=36in", "", "E", 36},
        {"settings media E 'Printer Model=iPF8410SE'", "", "E", 36},
        {"settings media E 'Printer Model=iPF6400SE'", "now 610 mm", "E", 24},
        {"set media A driver_file_name=drv-epson-sc-p9500.so", "", "A", 0},
    };
    for (const auto& c : cases) {
        // An empty text is found in any answer, so cases with "" check nothing but the width.
        EXPECT_THAT(server.client(c.command), HasSubstr(c.said)) << c.command;
        const std::string shown = server.client(std::string("show --all media ") + c.media);
        // The quotation mark in front is needed: without it the search could stop at
        // cut_sheet_width, which ends in the same words.
        const std::string field = "\"sheet_width\": ";
        const std::size_t at = shown.find(field);
        ASSERT_NE(at, std::string::npos) << shown;
        // atof reads up to the comma after the number. These widths are whole numbers, which a
        // double holds exactly, so they can be compared for equality.
        EXPECT_EQ(std::atof(shown.c_str() + at + field.size()), c.width) << c.command;
    }
    std::istringstream versions(server.client("versions media E"));
    std::string version, of_larger_model;
    // Keeps the last line of the list that ends in "its settings". What stands before its first
    // space names the version for the restore command.
    while (std::getline(versions, version))
        if (version.ends_with("its settings")) of_larger_model = version;
    server.client("restore media E " + of_larger_model.substr(0, of_larger_model.find(' ')));
    // Bringing back the settings of the larger model has to bring back the width that belongs to
    // it, and not leave the 24 inches of the smaller one.
    EXPECT_THAT(server.client("show --all media E"), HasSubstr("\"sheet_width\": 44,"));
}

// Two papers may have the same options, pages would be cut to the former sheet, and earlier contents name the former
// driver.
TEST_F(Printers, aPaperForAnotherDriverKeepsNothingOfTheFormerOne)
{
    const std::string original = "media 'Glossy paper, 720 dpi'";
    // A sheet of A4 gives the paper a size to which pages are cut. Neither a copy for another
    // driver nor an earlier content may carry it on.
    server.client("settings " + original + " 'Paper source=Manual Feed' 'Sheet size=A4'");
    // Banner is made from the full contents of the original, and so starts with the same driver
    // options.
    std::ofstream(server.root / "paper") << server.client("show --all " + original);
    server.client("add media Banner " + shellWord(server.root / "paper"));
    const std::string options = server.client("settings " + original);
    server.client("set media Banner driver_file_name=drv-mimaki-jv400.so");
    // Changing the driver of Banner must leave the options of the original as they were, although
    // both papers started with the same ones.
    EXPECT_EQ(server.client("settings " + original), options);
    EXPECT_THAT(server.client("show --all media Banner"), HasSubstr("\"cut_sheet_width\": 0,"));
    server.client("set media Banner driver_file_name=heron.so");
    EXPECT_THAT(server.client("show --all media Banner"), HasSubstr("\"screening_method\": 0,"));

    server.client("set " + original + " driver_file_name=drv-mimaki-jv400.so");
    // Changes a setting under the new driver, so the list of versions has entries for settings as
    // well as for contents.
    server.client("settings " + original + " 'Print Quality=High Quality'");
    std::istringstream versions(server.client("versions " + original));
    std::string version;
    // The condition does all the work: it skips the entries for settings at the top and leaves the
    // first other one in version.
    while (std::getline(versions, version) && version.ends_with("its settings")) {}
    server.client("restore " + original + ' ' + version.substr(0, version.find(' ')));
    // The restored paper must show the roll and not the A4 sheet that was chosen under the former
    // driver.
    EXPECT_THAT(server.client("settings " + original), HasSubstr("Sheet size                   Roll "));
}

// Pages would be cut to it, while the printer has a roll.
TEST_F(Printers, anEarlierContentOfAPaperDoesNotBringItsSheetBack)
{
    const std::string paper = "media 'Glossy paper, 720 dpi'";
    server.client("settings " + paper + " 'Paper source=Manual Feed' 'Sheet size=A4'");
    // The paper goes back to the roll, so the contents from the time of the sheet differ from it
    // in the size to which pages are cut.
    server.client("settings " + paper + " 'Paper source=Roll Paper' 'Sheet size=Roll'");
    std::istringstream versions(server.client("versions " + paper));
    std::string version, on_sheet;
    // Here the entries for settings are passed over and the last of the others is kept.
    while (std::getline(versions, version))
        if (!version.ends_with("its settings")) on_sheet = version;
    // Restores the contents of the paper but not its driver settings, which still say roll. The
    // size has to follow the settings.
    server.client("restore " + paper + ' ' + on_sheet.substr(0, on_sheet.find(' ')));
    EXPECT_THAT(server.client("show --all " + paper), HasSubstr("\"cut_sheet_width\": 0,"));
}

TEST_F(Printers, aFailedJobIsCuredByMendingWhatItLacked)
{
    const ADDEDPRINTER printer(server, "heron", {.resolution = "8"});
    std::string id;
    // The same wrong colour space makes the job fail for two reasons: without an ICC target it
    // lacks a profile, and with one the target has the wrong number of channels.
    for (const auto& [target, why] :
         {std::pair{"off", "needs an output profile of your own"}, {"on", "Submitted ICC target has 4 channels"}}) {
        server.client("set media " + printer.name + " colourspace=11");
        // The first round leaves the crop switched on, so it has to be switched off again for the
        // second.
        server.client("set pagesetup " + printer.name + " trim=off crop_left=0 profile_target=" + target);
        EXPECT_THAT(printer.printDocument().messages, HasSubstr(why));
        // The printer of the first round's job has finished by the second round, so the one failed
        // job in this queue is the new one.
        id = idOf(QUEUE_RENDER, JOBSTATUS_FAILED);
        // Colour space 2 is CMYK, which this driver can print.
        server.client("set media " + printer.name + " colourspace=2");
        // The crop is cut off while the page is drawn.
        server.client("set pagesetup " + printer.name + " trim=on crop_left=0.5 profile_target=off");
        server.client("release " + id);
        EXPECT_TRUE(getsDone(id));
        // Half an inch is cut from the left of a page one inch wide, so 25.4 - 12.7 = 12.7 mm
        // remain. This size proves that the job was drawn with the new page set-up, and a
        // description without "Messages" that the old failure is forgotten.
        EXPECT_THAT(server.client("job " + id),
                    testing::AllOf(HasSubstr(" 12.7 x 25.4 mm"), testing::Not(HasSubstr("Messages"))));
        EXPECT_EQ(jobsIn(server, QUEUE_DONE).back().flags & JOB_ICC_TARGET, 0u) << why;
    }

    // What follows the # in the file's name is a choice for this job, so it is called "flag" and
    // asks for the media Silk.
    server.drop(printer.name, "flag#media=Silk.ps", ADDEDPRINTER::small_page);
    id = idOf(QUEUE_SPOOL, JOBSTATUS_FAILED);
    // Released without a remedy, the job has to fail again for the same reason and stay there to
    // be released once more.
    server.client("release " + id);
    EXPECT_THAT(server.client("job " + idOf(QUEUE_SPOOL, JOBSTATUS_FAILED)), HasSubstr("Cannot find media Silk"));
    server.client("copy media " + printer.name + " Silk");
    server.client("release " + id);
    EXPECT_TRUE(getsDone(id));
    EXPECT_THAT(server.client("job " + id), testing::ContainsRegex("Name +flag\n.*Media +Silk"));

    const fs::path ticket = server.root / "ticket";
    std::ofstream(ticket) << R"({"options2": 131072, "logo": {"path": "lib/logos/none.png"}})";
    server.client("add ticket Brand " + shellWord(ticket));
    server.drop(printer.name, "card#jobticket=Brand.ps", ADDEDPRINTER::small_page);
    id = idOf(QUEUE_RENDER, JOBSTATUS_FAILED);
    // The new ticket no longer names the missing logo. The job must read the ticket again when it
    // is released and still be recorded with it.
    std::ofstream(ticket) << "{}";
    server.client("change ticket Brand " + shellWord(ticket));
    server.client("release " + id);
    EXPECT_TRUE(getsDone(id));
    EXPECT_THAT(server.client("job " + id), testing::ContainsRegex("Ticket +Brand"));

    const fs::path card = server.root / "card.ps";
    std::ofstream(card) << "%!PS\nnothing";
    const std::string size = " trim=off crop_left=0 image_width=50.8mm ";
    server.client("print --no-wait --to " + printer.name + size + shellWord(card));
    id = idOf(QUEUE_IMAGE, JOBSTATUS_FAILED);
    // The path of the received copy is relative to the installation. Writing a proper page over
    // that copy mends the document itself, as changing card.ps would not reach the job.
    const std::string received = jobsIn(server, QUEUE_IMAGE).at(0).input_pages.at(0).received_files.at(0).path;
    std::ofstream(server.root / received) << ADDEDPRINTER::small_page;
    // The page set-up is missing when the job is released and comes back afterwards. The job has
    // to get through all the same, with the width of 50.8 mm that was given for this one print.
    const std::string removed = server.client("remove pagesetup " + printer.name);
    server.client("release " + id);
    const std::size_t restore = removed.find("restore pagesetup");
    server.client(removed.substr(restore, removed.find('`', restore) - restore));
    EXPECT_TRUE(getsDone(id));
    EXPECT_THAT(server.client("job " + id), HasSubstr(" 50.8 x ")) << "the size that was chosen for this print";
}

TEST_F(Printers, aJobIsRecordedWithTheMediaThatItWasRenderedFor)
{
    const ADDEDPRINTER printer(server, "heron", {.resolution = "8"});
    // While the printer is off, the job is rendered and then waits in the print queue. This gives
    // the time to choose another media between rendering and printing.
    server.client("switch " + printer.name + " off");
    server.client("print --no-wait --test welcome.pdf --to " + printer.name);
    const std::string id = idOf(QUEUE_PRINT, JOBSTATUS_WAITING);
    server.client("copy media " + printer.name + " Silk");
    server.client("set pagesetup " + printer.name + " media_key=Silk");
    server.client("switch " + printer.name + " on");
    EXPECT_TRUE(getsDone(id));
    EXPECT_THAT(server.client("job " + id), testing::ContainsRegex("Media +" + printer.name));
}

// The first page takes longest to render.
TEST_F(Printers, pagesArriveInTheirOrderAndKeepTheirWarnings)
{
    // At 72 dpi the first page has 2000 x 2000 pixels, while the others are 2 to 5 pixels wide and
    // one high. They are ready sooner but must not overtake it.
    std::string book = "%!PS\n<</PageSize[2000 2000]>>setpagedevice showpage\n";
    for (int page = 2; page <= 5; ++page)
        book += "<</PageSize[" + std::to_string(page) + " 1]>>setpagedevice showpage\n";
    const ADDEDPRINTER printer(server, "heron", {.colours = "cmyk", .resolution = "72"});
    const PRINTOUT out = printer.printDocument(book);
    ASSERT_TRUE(out.printed) << out.messages;
    const std::vector<KXJOB> done = jobsIn(server, QUEUE_DONE);
    EXPECT_EQ(done.size(), 5u);
    // Sorting alone would also hold for a list with pages missing, which is why the number of jobs
    // is checked too.
    EXPECT_TRUE(std::ranges::is_sorted(done, {}, &KXJOB::id));

    // The warning has to follow the news that the page is printed, so it is neither lost nor taken
    // for a failure.
    EXPECT_THAT(printer.printDocument("%!PS\n/Curly 9 selectfont showpage").messages,
                testing::ContainsRegex("is printed.*The font Curly is not embedded; Courier takes its place"));
}

TEST_F(Printers, aPoolsJobTakesTheTicketOfTheMemberThatPrintsIt)
{
    const ADDEDPRINTER first(server, "heron", {.resolution = "8"}), second(server, "heron", {.resolution = "8"});
    PAGESETUPPOOL pool{.inputs = INPUT_DROP_FOLDER1};
    for (const ADDEDPRINTER* const member : {&first, &second}) {
        // The tickets differ in their intent alone, 0 for the first and 2 for the second, so the
        // intent of the finished job tells whose ticket it had.
        add<TYPE_JOBTICKET>(server, member->name,
                            {.rgb_profile = "monitors/sRGB.icc", .intent = member == &first ? 0u : 2u});
        server.client("set pagesetup " + member->name + " jobticket_key=" + member->name);
    }
    SERVERCONNECTION connection("127.0.0.1", server.port);
    // The pool needs the keys of the two page set-ups, so they are asked for over a connection and
    // picked by the printers' names.
    for (const DBASEFILEINFO& setup : connection.askForAll<TYPE_DBASEFILEINFO>(
             KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})}))
        if (setup.name == first.name || setup.name == second.name) pool.members.push_back({.key = setup.key});
    server.client("set system options+=" + std::to_string(SETTING_FIXED_JOBTICKETS));
    // With the first member off, the job has to go to the second.
    server.client("switch " + first.name + " off");
    add<TYPE_PAGESETUPPOOL>(server, "Both", pool);
    // The hot folder of the pool is made by the server, so nothing can be dropped before it is
    // there.
    ASSERT_TRUE(waitUntil([&] { return fs::exists(server.root / "drop/Both"); }));
    server.drop("Both", "page.ps", ADDEDPRINTER::small_page);
    ASSERT_TRUE(waitUntil([&] { return !jobsIn(server, QUEUE_DONE).empty(); }));
    EXPECT_EQ(jobsIn(server, QUEUE_DONE)[0].pagesetup->intent, 2u);
}

TEST_F(Printers, aChartIsPrintedWithTheClientsTicketMediaAndFlags)
{
    const ADDEDPRINTER printer(server, "heron", {.colours = "cmyk", .resolution = "72"});
    SERVERCONNECTION client("127.0.0.1", server.port);
    const auto itemOf = [&](unsigned storage_class) {
        const auto all = client.askForAll<TYPE_DBASEFILEINFO>(
            KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = storage_class})});
        // addprinter gives the page set-up and the media the name of the printer. The result of
        // find is used without a check, so this holds just for kinds that have an item of that
        // name.
        return PACKETITEM::make<TYPE_DBREQUEST>({.id = std::ranges::find(all, printer.name, &DBASEFILEINFO::name)->id});
    };
    PAGESETUP pagesetup = client.askFor<TYPE_PAGESETUP>(KXLP_GET_ITEM, {itemOf(TYPE_PAGESETUP)});
    pagesetup.measuring_file_name = "meter-techkon.so";
    MEDIASETUP media = client.askFor<TYPE_MEDIASETUP>(KXLP_GET_ITEM, {itemOf(TYPE_MEDIASETUP)});
    const CALCHECKCHART chart{.patches_per_row = 1, .patches = {{.name = "grey", .flags = COLOUR_LAB, .L = 50}}};
    // Takes pagesetup by reference, so its change further down counts in later calls. The wish is
    // passed in, and it holds a copy of media, which has to be set again after each change.
    const auto print = [&](const KXJOB& wish) {
        return std::to_string(
            client
                .askFor<TYPE_INTVALUE>(KXLP_PRINT_CALCHECK_CHART,
                                       {PACKETITEM::make<TYPE_PAGESETUP>(pagesetup), PACKETITEM::make<TYPE_KXJOB>(wish),
                                        PACKETITEM::make<TYPE_CALCHECKCHART>(chart)})
                .value);
    };

    // 144 x 72 dpi is among the resolutions of this driver, but isn't the 72 that the printer was
    // added with. So it shows whether the client's media was used.
    media.x_resolution = 144;
    KXJOB wish{.flags = JOB_NO_SEPARATION_TABLE1 | JOB_FILES_IN_PLACE};
    wish.media = media;
    wish.jobticket = JOBTICKET{.rgb_profile = "monitors/sRGB.icc", .intent = 2};
    ASSERT_TRUE(getsDone(print(wish))) << server.log();
    const KXJOB done = jobsIn(server, QUEUE_DONE).at(0);
    // Of the two flags in the wish, the first must arrive and JOB_FILES_IN_PLACE must be dropped.
    EXPECT_EQ(done.flags & wish.flags, JOB_NO_SEPARATION_TABLE1);
    EXPECT_EQ(done.pagesetup->intent, 2u);
    EXPECT_EQ(std::ranges::find(done.output_pages, PAGE_PRINT, &RIPJOBPAGE::type)->x_resolution, 144);
    const auto printed = std::ranges::find(done.output_pages, PAGE_CALCHECK, &RIPJOBPAGE::type);
    ASSERT_NE(printed, done.output_pages.end()) << "an empty page";
    EXPECT_EQ(printed->calcheck_chart->patches.size(), 1u) << "another chart";

    // Without a measuring file the chart can't be made. The job has to fail with an entry in the
    // log instead of putting out a page without patches.
    pagesetup.measuring_file_name.clear();
    print(wish);
    EXPECT_TRUE(logs(server, "failed to render")) << "another empty page";

    media.driver_file_name = "drv-epson-sc-p9500.so";
    wish.media = media;
    // A media for another driver is refused while the client is still asking, so it gets an error
    // and no job number.
    EXPECT_THROW(print(wish), SERVERERROR);
    EXPECT_TRUE(logs(server, "was made for the driver drv-epson-sc-p9500.so"));
}

TEST_F(Printers, aFailedMaintenanceJobBlocksNoLaterOne)
{
    // Without a folder the destination has nowhere to write, so the first job fails.
    server.client("settings destination 'Folder prints' Folder=");
    server.client("maintain SC-P9000 'Print Nozzle Check Pattern'");
    // Called for its waiting and not for the id: the folder must not be mended before the first
    // job has failed.
    idOf(QUEUE_PRINT, JOBSTATUS_FAILED);
    server.client("settings destination 'Folder prints' Folder=prints");
    server.client("maintain SC-P9000 'Print Nozzle Check Pattern'");
    EXPECT_TRUE(waitUntil([&] { return !jobsIn(server, QUEUE_DONE).empty(); }));
}

TEST_F(Printers, foldersLieOnlyWhereTheConfigurationAllows)
{
    // The server is stopped while its configuration is changed, and reads it when it starts again.
    server.end(SIGTERM);
    std::ofstream(server.root / "etc/kx.conf", std::ios::app) << "allowed_directories = /nowhere:shop/\n";
    server.start();
    // A link inside the drop folder that leads to etc, which is not allowed. Two of the cases try
    // to get there through it.
    fs::create_directory_symlink(server.root / "etc", server.root / "drop/link");
    const ADDEDPRINTER printer(server, "heron", {.resolution = "8"});
    const struct {
        std::string folder;
        bool allowed;
    } cases[] = {
        {"drop/fresh/deep", true},         {server.root / "shop/hot", true}, {"shopping", false},
        {"prints/../up", false},           {"drop/link/new", false},         {"drop/missing/../link/new", false},
        {"etc/made/../../drop/new", false}};
    for (const auto& c : cases) {
        // Takes out the "..", so that prints/../up is looked for as up. A folder that is already
        // absolute replaces the root instead of being added to it.
        const fs::path real = (server.root / c.folder).lexically_normal();
        // The log keeps the refusals of earlier cases, so the search starts at its present end.
        const std::size_t logged = server.log().size();
        const auto refused = [&] { return server.log().find("allowed_directories", logged) != std::string::npos; };
        server.client("set pagesetup " + printer.name + " drop_folder=" + c.folder + "/in");
        ASSERT_TRUE(waitUntil([&] { return refused() || fs::exists(real / "in"); })) << c.folder;
        const std::string folder = c.folder + "/out";
        EXPECT_THAT(server.client("settings destination " + printer.name + " Folder=" + folder),
                    HasSubstr(c.allowed ? "Folder is now" : "allowed_directories"));
        // A job looks again, since the settings can be older than the configuration.
        server.client("set 26 '" + printer.name +
                      R"( folder' 'gadgets=[{"kind": 7, "id": 1, "label": "Folder", "text_value": ")" + folder +
                      "\"}]'");
        std::ofstream(server.root / "page.ps") << ADDEDPRINTER::small_page;
        EXPECT_THAT(server.client("print --to " + printer.name + " " + (server.root / "page.ps").string()),
                    HasSubstr(c.allowed ? "is printed" : "etc/kx.conf"))
            << c.folder;
        // After the hot folder, the setting and the job have all tried it, a refused folder must
        // still not have been created.
        EXPECT_EQ(fs::exists(real), c.allowed) << c.folder;
    }
}

TEST_F(Printers, aDocumentWithoutEndIsCancelledAsAWhole)
{
    const ADDEDPRINTER printer(server, "heron", {.resolution = "8"});
    server.client("switch " + printer.name + " off");
    // Each showpage makes another page and the loop has no end, so new jobs keep coming until the
    // document itself is stopped.
    std::ofstream(server.root / "endless.ps") << "%!PS\n<</PageSize[72 72]>>setpagedevice {showpage} loop\n";
    server.client("print --no-wait --to " + printer.name + " " + (server.root / "endless.ps").string());
    const std::string gone = idOf(QUEUE_PRINT, JOBSTATUS_WAITING);
    // Cancelling one page doesn't stop such a document, so the answer has to point to the command
    // that does.
    EXPECT_THAT(server.client("cancel " + gone), HasSubstr("cancel --document"));
    std::vector<KXJOB> pages;
    // The assignment inside the condition keeps the list that was seen last, so the ids below come
    // from the very list that had more than one job.
    ASSERT_TRUE(waitUntil([&] { return (pages = jobsIn(server, QUEUE_PRINT)).size() > 1; }));
    const std::string two_of_them = std::to_string(pages[0].id) + ' ' + std::to_string(pages[1].id);
    // All the ids belong to one document, and the first was already given to a cancel of its own.
    // Neither may lead to a complaint.
    EXPECT_EQ(server.client("cancel --document " + gone + ' ' + two_of_them), "");
    EXPECT_TRUE(waitUntil(
        [&] {
            // Pages can be at any of the three stages when the document is cancelled, so all three
            // queues have to run empty, for which half a minute is allowed.
            return (server.client("jobs image") + server.client("jobs render") + server.client("jobs print")).empty();
        },
        std::chrono::seconds(30)));
}

TEST_F(Printers, aPlotFileKeepsItsEnding)
{
    server.client("set system options+=" + std::to_string(SETTING_PLOT_UNDETECTED));
    std::ofstream(server.root / "plan.plt") << "IN;SP1;";
    // The stored file gets a number after its name, and the ending .plt has to stay behind it.
    EXPECT_THAT(server.client("print " + (server.root / "plan.plt").string()),
                testing::ContainsRegex("/plan_[0-9]+.plt\n"));
}

// The page's lower right corner is magenta: it comes last, and first in a bitmap file.
TEST(Thumbnails, areCompleteWhenADriverNeedsThemAlsoOnNodesAndSheets)
{
    // The node has to come first, as the master's items are made with its port.
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    addRawDriver(node);
    addRawDriver(master);
    // The node has a file of the same name that is no profile at all. The page can come out right
    // just if the one of the master is used.
    std::ofstream(node.root / "lib/icc/printers/rgb.icc") << "the master's counts";
    switchOn(node);
    master.start();
    std::ofstream(master.root / "thumbnails.ps") << ADDEDPRINTER::small_page;
    const ADDEDPRINTER printer(master, "heron", {.resolution = "72"});
    for (const bool nested : {false, true}) {
        if (nested) {
            // In the second round the page goes onto a sheet, which is put together by another way
            // through the server, and the bitmaps have to be whole there as well.
            master.client("set media " + printer.name + " sheet_width=1 sheet_height=1");
            master.client("set pagesetup " + printer.name + " options3+=" + std::to_string(OPTION3_NESTING));
        }
        const PRINTOUT out = printer.print(master.root / "thumbnails.ps");
        ASSERT_TRUE(out.printed) << out.messages;
        // The second round expects two bitmaps again, so the prints of the first must not be among
        // these.
        const PRINTS prints = takePrints(master);
        unsigned bitmaps = 0;
        for (const std::string& file : prints) {
            if (!file.starts_with("BM")) continue;
            ++bitmaps;
            // The headers of such a file take 14 + 40 = 54 bytes, and each pixel has 3, in the
            // order blue, green, red. So this is pixel 31 of the first row, at byte 54 + 93 = 147,
            // and corner[1] and corner[2] are its green and red.
            const auto* const corner = reinterpret_cast<const std::uint8_t*>(&file.at(54 + 3 * 31));
            EXPECT_LT(corner[1], 60) << "green, nested " << nested;
            EXPECT_GT(corner[2], 200) << "red, nested " << nested;
        }
        // Without this count, a round in which the driver got no thumbnail would pass, as the
        // checks in the loop would not run.
        EXPECT_EQ(bitmaps, 2u) << "nested " << nested;
    }
}

}  // namespace
