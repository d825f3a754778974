// A printer on the network that the server has never seen goes the way that its owner would take it.

#include "kxlib/system/process.h"
#include "libs/libkx_canon/testing/ivec_printer.h"
#include "plugins/drivers/canon/ivec/testing/print_file_reader.h"
#include "tests/support/added_printer.h"

#include <csignal>
#include <gmock/gmock.h>

using namespace canon::fixture;
using testing::AllOf;
using testing::HasSubstr;

// The slow resources stretch the first fetch over several of the client's questions, and the log
// then shows how often the server refused. After that the test goes from the offered media to the
// status, a stored profile, a job, a second driver for the same address and a paper that is taken
// off the list.
TEST(NewIvecPrinter, handsOutItsMediaShowsItsStatusAndPrints)
{
    constexpr unsigned print_port = 9100;
    NETWORK network;
    IVECPRINTER printer(network);
    printer.time_for_a_resource = std::chrono::milliseconds(500);
    printer.scripted.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    INSTALLATION server;
    server.start();

    const ADDEDPRINTER added(server, "drv-canon-pro4000", {.address = printer.scripted.address});
    ASSERT_TRUE(added.added()) << added.said;
    const std::string log = server.log(), refusal = "Failed to initialise media library";
    // Both searches give the same position if the refusal stands in the log once, and also if it
    // isn't there at all. A second refusal would make them differ.
    EXPECT_EQ(log.find(refusal), log.rfind(refusal)) << "the client has asked every second";
    EXPECT_THAT(
        server.client("settings media " + added.name),
        AllOf(HasSubstr("Serial Number                SN1 "), HasSubstr("Plain Paper"), HasSubstr("Glossy Photo")));
    EXPECT_THAT(server.client("printer " + added.name), AllOf(HasSubstr("Status : sleep"), HasSubstr("Cyan, 10 %, low"),
                                                              HasSubstr("Upper roll : 1.50 m remaining")));
    // The folder is named after the printer's model, PRO-2000, and not after the driver
    // drv-canon-pro4000.
    const auto profile = server.root / "lib/media/canon/PRO-2000/icc/glossy.icc";
    EXPECT_TRUE(waitUntil([&] { return contentOf(profile) == IVECPRINTER::profileOf(glossy_photo); }));

    server.client("settings media " + added.name + " 'Paper type=Glossy Photo'");
    const PRINTOUT out = added.printDocument();
    ASSERT_TRUE(out.printed) << out.messages;
    // The printer's record is waited for apart from the client's report, since back() needs at
    // least one entry.
    ASSERT_TRUE(waitUntil([&] { return !printer.scripted.received(print_port).empty(); }));
    // IVECFILE throws at what doesn't fit the format, so building it already tests the structure
    // of the whole job.
    const IVECFILE file(printer.scripted.received(print_port).back());
    EXPECT_THAT(file.configuration(), HasSubstr("custom_papertype=" + glossy_photo.id()));
    EXPECT_FALSE(file.rows.empty());

    // A driver that leaves the screening to the printer offers the printer's profile.
    const ADDEDPRINTER contone(server, "drv-canon-pro4000-htm", {.address = printer.scripted.address});
    ASSERT_TRUE(contone.added()) << contone.said;
    EXPECT_THAT(server.client("settings media " + contone.name), HasSubstr("Use printer colour management"));

    // The chosen Glossy Photo drops out of the list here. The setting keeps the name and is marked
    // as gone, so has_come asks the server anew on each try until that mark shows.
    printer.list({plain_paper});
    server.client("maintain " + added.name + " 'Fetch papers'");
    const auto has_come = [&] {
        return server.client("settings media " + added.name).find("Glossy Photo, which is gone") != std::string::npos;
    };
    EXPECT_TRUE(waitUntil(has_come, std::chrono::seconds(10))) << "that is long before the next poll is due";
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Whoever has broken off the first try, before or after the first paper has come, gets all papers with the next one.
TEST(NewIvecPrinter, isAddedAfterATryThatWasBrokenOff)
{
    NETWORK network;
    INSTALLATION server;
    server.start();
    // One resource means a stop within the first paper; five are the four of the first paper and
    // one of the second. The server is shared by both cases, so they use different models: the
    // second case must not find the library that the first has left.
    const struct {
        const char* model;
        std::size_t resources;  // that have come; each paper has four
    } cases[] = {{"PRO-2000", 1}, {"PRO-4000", 5}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.model);
        IVECPRINTER printer(network);
        printer.model = c.model;
        printer.time_for_a_resource = std::chrono::milliseconds(200);
        printer.scripted.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
        // The client is started without waiting for its end, because it has to be stopped while
        // resources are still coming.
        const auto client = KXCHILD::start({.path = server.root / "bin/kxclient",
                                            .arguments = {"addprinter", "A", c.model, printer.scripted.address}});
        std::size_t fetched = 0;
        // The condition has a side effect: it adds what takeFetched() hands over on each try, so
        // the sum must live outside the lambda.
        ASSERT_TRUE(waitUntil([&] { return (fetched += printer.takeFetched().size()) >= c.resources; }));
        client->stop();
        const auto library = server.root / "lib/media/canon" / c.model / "medialib.xml";
        // The library gets written although the client was stopped, so the next try meets a file
        // that may lack papers.
        ASSERT_TRUE(waitUntil([&] { return exists(library); }));
        // Two papers with four resources each make eight. If all eight had come, the second try
        // would have had nothing left to complete.
        ASSERT_LT(fetched + printer.takeFetched().size(), 8u) << "it wasn't broken off";

        const ADDEDPRINTER added(server, c.model,
                                 {.options = {"Paper type=Glossy Photo"}, .address = printer.scripted.address});
        EXPECT_THAT(added.said, HasSubstr("It has 2 papers"));
    }
}

// What the owner does at the printer's panel meets jobs and options that know nothing of it.
TEST(NewIvecPrinter, printsOnThePaperThatWasChosenOrFailsWithItsName)
{
    const SHORTPAUSES pauses(10);
    constexpr unsigned print_port = 9100;
    NETWORK network;
    IVECPRINTER printer(network);
    printer.scripted.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    INSTALLATION server;
    server.useTestClock();
    server.start();
    const ADDEDPRINTER added(server, "drv-canon-pro4000", {.address = printer.scripted.address});
    ASSERT_TRUE(added.added()) << added.said;
    // The quote that opens at the end of change is closed by what the callers append, as in change
    // + "Off'".
    const std::string settings = "settings media " + added.name, change = settings + " 'Bidirectional printing=";
    EXPECT_THAT(server.client(settings + " 'Paper type=Glossy Photo' 'Print Quality=high'"),
                HasSubstr("Paper type is now Glossy Photo\n"));

    const auto library = server.root / "lib/media/canon/PRO-2000/medialib.xml";
    // Puts a new list on the printer and has the server fetch it. The library's time is read
    // before the list changes, so the wait ends at a rewrite that came later; false means that
    // none came in time.
    const auto listNow = [&](const std::vector<MEDIUM>& media) {
        const auto before = std::filesystem::last_write_time(library);
        printer.list(media);
        server.client("maintain " + added.name + " 'Fetch papers'");
        return waitUntil([&] { return std::filesystem::last_write_time(library) != before; });
    };
    // Gives the configuration of the job that has arrived, or the client's messages if nothing was
    // printed, so that one HasSubstr can look for a paper or for a refusal. The count taken before
    // printing tells the new job from earlier ones.
    const auto printedOn = [&] {
        const std::size_t before = printer.scripted.received(print_port).size();
        const PRINTOUT out = added.printDocument();
        if (!out.printed) return out.messages;
        waitUntil([&] { return printer.scripted.received(print_port).size() > before; });
        return IVECFILE(printer.scripted.received(print_port).back()).configuration();
    };
    // This is Glossy Photo under another name: jobs on it are still expected to carry the id of
    // glossy_photo.
    const MEDIUM renamed{.key = "glossy", .name = "Shop Gloss", .black_inks = "PBK", .checksum = "2"};
    const std::string gloss = "custom_papertype=" + glossy_photo.id(), plain = "custom_papertype=" + plain_paper.id();

    ASSERT_TRUE(listNow({plain_paper, renamed}));
    // The settings still say Glossy Photo at this point, yet the job finds the renamed paper. The
    // new name enters the settings with the next change to them, even if that change is to another
    // option.
    EXPECT_THAT(printedOn(), HasSubstr(gloss));
    EXPECT_THAT(server.client(change + "Off'"), HasSubstr("Paper type is now Shop Gloss\n"));
    EXPECT_THAT(printedOn(), HasSubstr(gloss));

    // A hidden paper stays usable where it is already chosen, both for jobs and for changes to
    // other options. Once Plain Paper has taken its place, it can't be chosen again until the list
    // shows it.
    MEDIUM hidden = renamed;
    hidden.hidden = true;
    ASSERT_TRUE(listNow({plain_paper, hidden}));
    EXPECT_THAT(printedOn(), HasSubstr(gloss)) << "the panel only doesn't show it";
    EXPECT_THAT(server.client(change + "On'"), HasSubstr("Bidirectional printing is now On\n"));
    EXPECT_THAT(printedOn(), HasSubstr(gloss));
    server.client(settings + " 'Paper type=Plain Paper'");
    EXPECT_THAT(server.client(settings + " 'Paper type=Shop Gloss'"), HasSubstr("Plain Paper")) << "it isn't offered";
    EXPECT_THAT(printedOn(), HasSubstr(plain));
    ASSERT_TRUE(listNow({plain_paper, renamed}));
    server.client(settings + " 'Paper type=Shop Gloss'");

    // The name is the same but the key is another. The paper is then found by its name, and the
    // job carries the new id instead of the one that was chosen.
    MEDIUM made_again = renamed;
    made_again.key = "again";
    ASSERT_TRUE(listNow({plain_paper, made_again}));
    EXPECT_THAT(printedOn(), HasSubstr("custom_papertype=" + made_again.id()));

    // Now the list has neither the key nor the name. Jobs fail, and so do changes that keep the
    // paper, while the settings can still be shown.
    ASSERT_TRUE(listNow({plain_paper}));
    const std::string refusal = "The printer's list lacks the paper \"Shop Gloss\"";
    EXPECT_THAT(printedOn(), HasSubstr(refusal));
    EXPECT_THAT(server.client(change + "On'"), HasSubstr(refusal));
    EXPECT_THAT(server.client(settings), HasSubstr("Shop Gloss, which is gone"));
    ASSERT_TRUE(listNow({plain_paper, renamed}));
    EXPECT_THAT(printedOn(), HasSubstr(gloss)) << "it is back";

    // A missing paper can be left by naming another one in the same command, which is why this
    // change succeeds where the one to Bidirectional printing failed.
    ASSERT_TRUE(listNow({plain_paper}));
    EXPECT_THAT(server.client(settings + " 'Paper type=Plain Paper' 'Black ink type=Photo Black'"),
                HasSubstr("Paper type is now Plain Paper\n"));
    // This paper is found by its name but takes only MBK, so the stored Photo Black no longer fits
    // and the job fails with the name of that option.
    ASSERT_TRUE(listNow({{.key = "matte", .name = "Plain Paper", .black_inks = "MBK"}}));
    EXPECT_THAT(added.printDocument().messages, HasSubstr("no longer has the Black ink type \"Photo Black\""));
    ASSERT_TRUE(listNow({plain_paper}));
    // For the empty list the log is watched instead of the library's time. The papers known before
    // stay in force, as the change and the job on Plain Paper show.
    printer.list({});
    server.client("maintain " + added.name + " 'Fetch papers'");
    ASSERT_TRUE(waitUntil([&] { return server.log().find("has listed no media") != std::string::npos; }));
    server.client(change + "On'");
    EXPECT_THAT(printedOn(), HasSubstr(plain));

    EXPECT_THAT(server.client(settings + " 'Borderless printing=On' 'Paper Source=Manual Feed Tray'"),
                HasSubstr("\"Borderless printing\" can't be \"On\" with the other settings"));
    // This step stands last because papers can't be fetched once the monitor is off, and listNow
    // depends on fetching.
    server.client("set printer " + added.name + " status_monitor=off");
    EXPECT_THAT(server.client("maintain " + added.name + " 'Fetch papers'"), HasSubstr("its status_monitor is off"));
}

// Of two printers of one model, one loses a paper that the other still lists, and is then exchanged for a third.
TEST(NewIvecPrinter, printsOnItsOwnPapersAlone)
{
    const SHORTPAUSES pauses(10);
    constexpr unsigned print_port = 9100;
    NETWORK network;
    // Both printers have the same model and so share one library file, in which the serial number
    // keeps their lists apart.
    IVECPRINTER own(network), twin(network);
    twin.serial_number = "SN2";
    // This is a function because own gets its handler again after each switchOn().
    const auto takeJobs = [](IVECPRINTER& printer) {
        printer.scripted.onConnection(print_port, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    };
    takeJobs(twin);
    // While own is off, the server can't learn its serial number, which therefore reads Any. The
    // twin is added first, since Glossy Photo can only be known from its list.
    own.scripted.switchOff();
    INSTALLATION server;
    server.useTestClock();
    server.start();
    const ADDEDPRINTER other(server, "drv-canon-pro4000", {.address = twin.scripted.address});
    ASSERT_TRUE(other.added()) << other.said;
    const ADDEDPRINTER added(server, "drv-canon-pro4000",
                             {.options = {"Paper type=Glossy Photo"}, .address = own.scripted.address});
    ASSERT_TRUE(added.added()) << added.said;
    const std::string settings = "settings media " + added.name, change = settings + " 'Bidirectional printing=";
    EXPECT_THAT(server.client(settings), HasSubstr("Serial Number                Any "));

    // The wait is for the serial number within the file, as the file itself exists since the twin
    // was added.
    const auto hasListed = [&](const std::string& serial_number) {
        return waitUntil([&] {
            return contentOf(server.root / "lib/media/canon/PRO-2000/medialib.xml")
                       .find("serialnumber=\"" + serial_number + '"') != std::string::npos;
        });
    };
    const auto printed = [&](const ADDEDPRINTER& printer) {
        const PRINTOUT out = printer.printDocument();
        return out.printed ? "printed" : out.messages;
    };
    const std::string refusal = "The printer's list lacks the paper \"Glossy Photo\"";
    // The list is changed before the printer is switched on, so that its first answer already
    // lacks Glossy Photo.
    own.list({plain_paper});
    own.switchOn();
    takeJobs(own);
    ASSERT_TRUE(hasListed("SN1"));
    EXPECT_THAT(printed(added), HasSubstr(refusal));
    EXPECT_THAT(server.client(change + "Off'"), HasSubstr(refusal));
    // The printer goes off before the server restarts, or a fresh answer could hide that the
    // stored knowledge was lost.
    own.scripted.switchOff();
    server.end(SIGTERM);
    server.start();
    EXPECT_THAT(printed(added), HasSubstr(refusal)) << "it is known before it answers again";
    EXPECT_THAT(server.client("settings media " + other.name + " 'Paper type=Glossy Photo'"),
                HasSubstr("Paper type is now Glossy Photo\n"));
    EXPECT_EQ(printed(other), "printed");

    // Another device now answers at the same address. It lists Glossy Photo, so the job goes
    // through without a new choice, and the next change of the settings reports the new serial
    // number.
    own.serial_number = "SN3";
    own.list({glossy_photo});
    own.switchOn();
    takeJobs(own);
    ASSERT_TRUE(hasListed("SN3"));
    EXPECT_EQ(printed(added), "printed");
    EXPECT_THAT(server.client(change + "Off'"), HasSubstr("Serial Number is now SN3\n"));

    // Another model comes, whose papers are known before anybody chooses it.
    own.scripted.switchOff();
    // The library's folder is called PRO-4000, without the word "series" that the printer adds.
    own.model = "PRO-4000 series";
    own.list({plain_paper});
    own.switchOn();
    takeJobs(own);
    ASSERT_TRUE(waitUntil([&] { return exists(server.root / "lib/media/canon/PRO-4000/medialib.xml"); }));
    EXPECT_THAT(
        added.printDocument().messages,
        HasSubstr("the model Canon imagePROGRAF PRO-4000, but this page was made for Canon imagePROGRAF PRO-2000"));
    // The chosen Glossy Photo isn't in the list of the new model, so the command has to name a
    // paper as well, and the answer says which ones there are.
    const std::string choose_model = settings + " 'Printer model=imagePROGRAF PRO-4000'";
    EXPECT_THAT(server.client(choose_model), HasSubstr("add 'Paper type=NAME' to this command; it can be Plain Paper"));
    EXPECT_THAT(server.client(choose_model + " 'Paper type=Plain Paper'"), HasSubstr("Paper type is now Plain Paper"));
    EXPECT_EQ(printed(added), "printed");
}
