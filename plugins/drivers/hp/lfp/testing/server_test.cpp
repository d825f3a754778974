// The three plug-ins in an installed server.

#include "shared/render/testing/profiles.h"
#include "tests/support/added_printer.h"
#include "tests/support/requests.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/standins.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>

namespace fs = std::filesystem;
using testing::HasSubstr;

namespace {

// One inch square: red and green above, blue and paper below.
constexpr const char* rgb_page =
    "%!PS\n<</PageSize[72 72]>>setpagedevice 1 0 0 setrgbcolor 0 36 36 36 rectfill\n"
    "0 1 0 setrgbcolor 36 36 36 36 rectfill 0 0 1 setrgbcolor 0 0 36 36 rectfill showpage\n";

// Gives each test its own network, scripted printer, library data and installed server. The
// constructor leaves the server stopped, because many tests first set what the library answers or
// which files exist, and then call start(). Members are destroyed in reverse order, so the server
// goes before the data and the printer that it talks to.
class HpLfpServer : public testing::Test {
protected:
    HpLfpServer() { data.set("hplfpsdk"); }
    void start()
    {
        server.addStandIns();
        server.useTestClock();
        server.start();
    }
    // The papers that a printer of the default model has listed.
    fs::path papersOf(const SCRIPTEDPRINTER& owner) const
    {
        // The address is part of the name, so two printers of one model have separate lists.
        return server.root / "lib/media/hp/HP DesignJet Z9 44in" / ("medialib-" + owner.address + ".xml");
    }
    // Repeats the command until its answer contains the text, as the server learns about printers
    // in the background. It gives false if the text doesn't come in time.
    bool shows(const std::string& command, const std::string& text) const
    {
        return waitUntil([&] { return server.client(command).find(text) != std::string::npos; });
    }

    NETWORK network;
    SCRIPTEDPRINTER printer{network};
    KITDATA data;
    INSTALLATION server;
};

// One page hangs inside the library while a printer of each driver prints the same document, and
// the server must still stop promptly at the end.
TEST_F(HpLfpServer, printsWithEachDriverWhileAnotherPrinterHangs)
{
    // Ten minutes, so the call doesn't come back by itself while the test runs.
    data.set("hplfpsdk", R"({"play": [{"call": "IJobPacker::addRasterData", "delay_ms": 600000}]})");
    start();
    // The hanging page occupies one slot, which leaves the second for the three printers below.
    server.client("set system render_slots=2");
    const ADDEDPRINTER slow(server, "drv-hp-z9-contone");
    ASSERT_TRUE(slow.added()) << slow.said;
    server.drop(slow.name, "slow.ps", rgb_page);
    // The call has to hang before the other printers are added, or they would print with nothing
    // stuck beside them.
    ASSERT_TRUE(waitUntil([&] { return data.waits("hplfpsdk", "IJobPacker::addRasterData"); })) << server.log();

    for (const char* const driver : {"drv-hp-z9-contone", "drv-hp-dj2600-contone", "drv-hp-dj1700-contone"}) {
        SCOPED_TRACE(driver);
        const ADDEDPRINTER added(server, driver, {.options = {"Paper Cutter=Off"}, .resolution = "300"});
        const PRINTOUT out = added.printDocument(rgb_page);
        ASSERT_TRUE(out.printed) << out.messages;
        const PAMIMAGE page = readPam(out.files.at(0)).at(0);
        ASSERT_EQ(page.width, 300u);
        ASSERT_EQ(page.height, 300u);
        EXPECT_EQ(page.comments.at("Cutter"), "0");
        const struct {
            unsigned x, y, rgb[3];
        } squares[] = {
            {75, 75, {255, 0, 0}}, {225, 75, {0, 255, 0}}, {75, 225, {0, 0, 255}}, {225, 225, {255, 255, 255}}};
        for (const auto& square : squares)
            for (unsigned channel = 0; channel < 3; ++channel)
                EXPECT_NEAR(page.at(square.x, square.y, channel), square.rgb[channel], 8)
                    << square.x << ' ' << square.y;

        // Netpbm's own checker reads the page as well, so the test doesn't rest on readPam()
        // alone. It exits with an error if the image is malformed.
        std::ofstream(server.root / "page.pam", std::ios::binary) << out.files[0];
        EXPECT_EQ(std::system(("pamvalidate < " + (server.root / "page.pam").string() + " > /dev/null").c_str()), 0);
    }
    EXPECT_THAT(server.log(), testing::Not(HasSubstr("Cannot get hardware margins")));
    EXPECT_THAT(server.log(), testing::Not(HasSubstr("No PrinterInfo")));

    // The hanging call has most of its ten minutes left, so an end within 20 seconds shows that
    // the server doesn't wait for it.
    const auto stopped = std::chrono::steady_clock::now();
    EXPECT_EQ(server.end(SIGTERM), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - stopped, std::chrono::seconds(20));
}

TEST_F(HpLfpServer, learnsThePapersOfANewPrinterAndShowsItsStatus)
{
    const SHORTPAUSES pauses(10);
    start();
    // The list that came with the installation is removed first. If it is there again once the
    // printer is added, it was fetched from the printer.
    const fs::path library = server.root / "lib/media/hp/HP DesignJet T1700dr/medialib.xml";
    ASSERT_TRUE(fs::remove(library));
    const ADDEDPRINTER added(server, "T1700dr", {.address = printer.address});
    ASSERT_TRUE(added.added()) << added.said << server.log();
    EXPECT_TRUE(fs::exists(library));

    const std::string ask = "printer " + added.name;
    ASSERT_TRUE(shows(ask, "Model : HP DesignJet T1700dr")) << server.client(ask);
    EXPECT_THAT(server.client(ask), testing::ContainsRegex("Matte Black[^\n]* 35"));

    // The test library reports this alert for as long as the file exists, so writing the file
    // raises it and removing the file clears it. The CardinalName keeps a literal %d, and the
    // number of the cover stands in Area alone.
    const fs::path alerts = data.directory / "sampleAlerts.xml";
    std::ofstream(alerts)
        << "<AlertCollection><Alert><Raised>true</Raised><Name>Cover</Name>"
           "<CardinalName>/COVERS/COVER_%d/OPEN</CardinalName><Area>/COVERS/COVER_13</Area></Alert></AlertCollection>";
    EXPECT_TRUE(shows(ask, "Open Front cover"));
    fs::remove(alerts);
    // shows() can only wait for a text to appear, so the wait for it to vanish is written out.
    EXPECT_TRUE(waitUntil([&] { return server.client(ask).find("Front cover") == std::string::npos; }));

    server.client("switch " + added.name + " off");
    // Each printer object taken from the library has to be given back once the printer is off.
    // That happens in the background, hence the repeated comparison of the two counts.
    EXPECT_TRUE(waitUntil([&] {
        return data.calls("hplfpsdk", "hplfpsdk_getNewPrinter").size() ==
               data.calls("hplfpsdk", "hplfpsdk_discardPrinter").size();
    }));
}

// What the owner does at the printer's panel meets jobs and options that know nothing of it.
TEST_F(HpLfpServer, printsOnThePaperThatWasChosenOrFailsWithItsName)
{
    const SHORTPAUSES pauses(10);
    // Takes each job until the sender closes the connection; received(9100) then holds the jobs in
    // order.
    printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    start();
    const ADDEDPRINTER added(server, "drv-hp-z9-contone", {.resolution = "300", .address = printer.address});
    ASSERT_TRUE(added.added()) << added.said;
    // change ends inside an open quote, and each use adds On' or Off'. Setting the cutter has
    // nothing to do with the paper, but it makes the server go through the stored options again,
    // which brings out what has become of the paper.
    const std::string settings = "settings media " + added.name, change = settings + " 'Paper Cutter=";
    EXPECT_THAT(server.client(settings + " 'Paper type=Proofing Matte Paper' 'Print mode= 600x 600dpi  12 Pass Best'"),
                HasSubstr("Paper type is now Proofing Matte Paper\n"));

    // The list arrives in the background, so its text can be read only after the file is there.
    const fs::path library = papersOf(printer);
    ASSERT_TRUE(waitUntil([&] { return fs::exists(library); }));
    const std::string usual = contentOf(library);
    // Makes the printer answer with its usual list after these replacements. Each call starts from
    // the unchanged text, so changes don't add up from one call to the next. The search goes on
    // behind the inserted text, which keeps a replacement that contains its own search text from
    // looping for ever.
    const auto answer = [&](const std::vector<std::pair<std::string, std::string>>& changes) {
        std::string list = usual;
        for (const auto& [from, to] : changes)
            for (std::size_t at = 0; (at = list.find(from, at)) != std::string::npos; at += to.size())
                list.replace(at, from.size(), to);
        std::ofstream(data.directory / "sampleMediaInformation.xml") << list;
        fs::last_write_time(library, fs::file_time_type::clock::now() - std::chrono::hours(1));  // it is due
    };
    // Waits until the server has fetched the changed list and saved it; printing before that would
    // still use the old one.
    const auto isKept = [&](const std::string& text) {
        return waitUntil([&] { return contentOf(library).find(text) != std::string::npos; });
    };
    // Returns the MediaId of the page as the printer received it, or the messages if the document
    // failed. The printer may still be reading when the document counts as printed, so the jobs
    // are counted beforehand and the last one is read only after the count has grown.
    const auto printedOn = [&] {
        const std::size_t before = printer.received(9100).size();
        const PRINTOUT out = added.printDocument(rgb_page);
        if (!out.printed) return out.messages;
        waitUntil([&] { return printer.received(9100).size() > before; });
        return readPam(printer.received(9100).back()).at(0).comments["MediaId"];
    };

    // The paper gets a new name and keeps its number 2120. The set-up still says Proofing Matte
    // Paper, so it can find the paper only by number, and the next change of an option takes over
    // the new name.
    answer({{"Proofing Matte Paper", "Art Paper"}});
    ASSERT_TRUE(isKept("Art Paper"));
    EXPECT_EQ(printedOn(), "2120");
    EXPECT_THAT(server.client(change + "Off'"), HasSubstr("Paper type is now Art Paper\n"));
    EXPECT_EQ(printedOn(), "2120");

    // Now the name stays Art Paper and the number goes from 2120 to 2500, so the name has to find
    // it.
    answer({{"Proofing Matte Paper", "Art Paper"}, {">2120<", ">2500<"}});
    ASSERT_TRUE(isKept(">2500<"));
    EXPECT_EQ(printedOn(), "2500") << "the paper was made again";

    // Neither fits any more: the list has Proofing Matte Paper as 3000, while the set-up wants Art
    // Paper, last known as 2500. No other paper is put in its place. Printing and changing options
    // both fail with the paper's name until a listed paper is chosen.
    answer({{">2120<", ">3000<"}});
    ASSERT_TRUE(isKept(">3000<"));
    const std::string refusal = "The printer's list lacks the paper \"Art Paper\"";
    EXPECT_THAT(printedOn(), HasSubstr(refusal));
    EXPECT_THAT(server.client(change + "On'"), HasSubstr(refusal));
    EXPECT_THAT(server.client(settings), HasSubstr("Art Paper, which is gone"));
    EXPECT_THAT(server.client(settings + " 'Paper type=Proofing Matte Paper'"),
                HasSubstr("Paper type is now Proofing"));
    EXPECT_EQ(printedOn(), "3000");

    // Without its en_US names the answer yields no papers. Such an answer must not replace the
    // list that is there, so the set-up can still be changed and prints on 3000.
    answer({{"en_US", "fr_FR"}});
    ASSERT_TRUE(waitUntil([&] { return server.log().find("has listed no papers") != std::string::npos; }));
    server.client(change + "On'");
    EXPECT_EQ(printedOn(), "3000");
}

// Two printers of one model have different papers, from the moment when they are added.
TEST_F(HpLfpServer, printsOnItsOwnPapersAlone)
{
    constexpr unsigned question_port = 8085;
    const SHORTPAUSES pauses(10);
    SCRIPTEDPRINTER twin(network);
    // With a port set, the library puts its questions to the printer's own address, so the two
    // printers can give different answers.
    data.set("hplfpsdk", R"({"port": )" + std::to_string(question_port) + "}");
    const fs::path answers = server.root / "lib/media/hp/HP DesignJet Z9 44in";
    // Makes a printer accept jobs and answer questions with its own paper. The handler runs long
    // after this call has returned, so it holds copies of paper and answers.
    const auto switchOn = [&](SCRIPTEDPRINTER& one, const std::string& paper) {
        one.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
        one.onConnection(question_port, [paper, answers](PRINTERCONNECTION& peer) {
            // A question is one line with a file name. The answer is that file from the supplied
            // media, with the newline cut off its name and the usual paper renamed.
            const std::string file = peer.readThrough("\n"), usual = "Proofing Matte Paper";
            std::string text = contentOf(answers / file.substr(0, file.size() - 1));
            for (std::size_t at = 0; (at = text.find(usual, at)) != std::string::npos; at += paper.size())
                text.replace(at, usual.size(), paper);
            // The printer with the usual paper keeps 2120 and its twin gets 3000. Stepping on by
            // one is needed because 2120 may be replaced by itself, and the search would then find
            // the same place again and never end.
            for (std::size_t at = 0; (at = text.find(">2120<", at)) != std::string::npos; ++at)
                text.replace(at, 6, paper == usual ? ">2120<" : ">3000<");
            peer.write(text);
        });
    };
    switchOn(printer, "Proofing Matte Paper");
    switchOn(twin, "Owner Canvas");
    start();
    const ADDEDPRINTER first(server, "drv-hp-z9-contone", {.resolution = "300", .address = printer.address});
    // Only the twin lists Owner Canvas, so this option can be accepted only if the twin's own
    // papers are there while it is being added.
    const ADDEDPRINTER second(server, "drv-hp-z9-contone",
                              {.options = {"Paper type=Owner Canvas"}, .resolution = "300", .address = twin.address});
    ASSERT_TRUE(first.added() && second.added()) << first.said << second.said;
    EXPECT_TRUE(second.printDocument(rgb_page).printed);
    const struct {
        const ADDEDPRINTER& added;
        const char *own, *others;
    } cases[] = {{first, "Proofing Matte Paper", "Owner Canvas"}, {second, "Owner Canvas", "Proofing Matte Paper"}};
    SERVERCONNECTION client("localhost", server.port);
    for (const auto& c : cases) {
        const std::string settings = "settings media " + c.added.name;
        server.client(settings + " 'Paper type=" + c.own + "'");
        EXPECT_THAT(server.client(settings), testing::AllOf(testing::ContainsRegex(std::string("Paper type +") + c.own),
                                                            testing::Not(HasSubstr(c.others))));
        const PRINTOUT out = c.added.printDocument(rgb_page);
        EXPECT_TRUE(out.printed) << out.messages;
        // Options that an earlier version has stored don't tell whose papers they offer.
        const DBASEFILEINFO media = itemNamed(client, TYPE_MEDIASETUP, c.added.name);
        const int options =
            client.askFor<TYPE_DBASEFILEINFO>(KXLP_GET_CUSTOM_DATA_INFO, {one<TYPE_DBREQUEST>({.id = media.id})}).id;
        // Removes the gadget that holds a printer's address and stores the options without it.
        // Exactly one must go: either address counts, so a second one would show that the options
        // mix up the two printers.
        USERGUI stored = storedItem<TYPE_USERGUI>(client, options);
        EXPECT_EQ(std::erase_if(stored.gadgets,
                                [&](const USERGUIGADGET& gadget) {
                                    return gadget.text_value == printer.address || gadget.text_value == twin.address;
                                }),
                  1u);
        client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = options}), one<TYPE_USERGUI>(stored)});
        // The copy starts from the options without an address and must still offer the papers of
        // its own printer.
        server.client("copy media " + c.added.name + " Copy" + c.added.name);
        EXPECT_THAT(server.client("settings media Copy" + c.added.name),
                    testing::AllOf(HasSubstr(c.own), testing::Not(HasSubstr(c.others))));
    }
}

TEST_F(HpLfpServer, papersOfAnotherModelDontReplaceThoseOfTheSetupsAndItsPagesAreNotPrintedInSilence)
{
    const SHORTPAUSES pauses(10);
    printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    start();
    const ADDEDPRINTER added(server, "drv-hp-z9-contone", {.address = printer.address});
    ASSERT_TRUE(added.added()) << added.said;
    // Both are taken before the exchange: the list is compared with its old content later, and the
    // server names its model directory after the printer that it was set up for.
    const fs::path models = server.root / "lib/media/hp", papers = papersOf(printer);
    ASSERT_TRUE(waitUntil([&] { return fs::exists(papers); }));
    const std::string before = contentOf(papers),
                      warning = "The printer " + added.name + " says that it is the model HP DesignJet T1700, ";
    // The same document gives no warning yet, so the one at the end comes from the exchange.
    EXPECT_THAT(added.printDocument(rgb_page).messages, testing::Not(HasSubstr("If it was exchanged")));

    // The printer is exchanged.
    for (const char* const answer : {"sampleMediaInformation.xml", "samplePrinterConfiguration.xml"})
        fs::copy_file(models / "HP DesignJet T1700" / answer, data.directory / answer);
    // The server has to know the new model before the list is due, so that the fetch really meets
    // an exchanged printer.
    ASSERT_TRUE(shows("printer " + added.name, "Model : HP DesignJet T1700"));
    fs::last_write_time(papers, fs::file_time_type::clock::now() - std::chrono::hours(1));  // it is due
    // A list that is rightly left alone gives no sign, so the test counts status polls instead.
    // Three more of them after the list fell due give the server time to replace it by mistake.
    const auto polls = [&] { return data.calls("hplfpsdk", "IInfoManager::getAlertStatus").size(); };
    const std::size_t polls_before = polls();
    ASSERT_TRUE(waitUntil([&] { return polls() > polls_before + 2; }));
    EXPECT_EQ(contentOf(papers), before);
    EXPECT_THAT(server.log(), HasSubstr("The printer is an HP DesignJet T1700, but its media set-up is for an HP"));
    EXPECT_THAT(added.printDocument(rgb_page).messages, HasSubstr(warning));
}

TEST_F(HpLfpServer, aSetupThatWasStoredBeforeItsPapersCamePrintsOnceTheyAreThere)
{
    start();
    const ADDEDPRINTER added(server, "drv-hp-dj1700-contone", {.resolution = "300"});
    ASSERT_TRUE(added.added()) << added.said;
    const fs::path library = server.root / "lib/media/hp/HP DesignJet T1700/medialib.xml",
                   elsewhere = server.root / "x";
    // The list is moved away after the printer was added, as if it hadn't come yet. The cutter
    // setting is then stored while the server has no list to check it against.
    fs::rename(library, elsewhere);
    server.client("settings media " + added.name + " 'Paper Cutter=Off'");
    const PRINTOUT early = added.printDocument(rgb_page);
    EXPECT_FALSE(early.printed);
    EXPECT_THAT(early.messages, HasSubstr("the media library has not come from the printer yet"));

    // No option is touched after the list is back. The set-up must print as it was stored, with
    // the cutter off as chosen in the meantime.
    fs::rename(elsewhere, library);
    const PRINTOUT out = added.printDocument(rgb_page);
    ASSERT_TRUE(out.printed) << out.messages;
    EXPECT_EQ(readPam(out.files.at(0)).at(0).comments["Cutter"], "0");
}

TEST_F(HpLfpServer, declaresTheColoursThatItsPagesHave)
{
    TESTPROFILE::save(server.root / "lib/icc/printers/own.icc", cmsSigRgbData, 3);
    start();
    const ADDEDPRINTER added(server, "drv-hp-z9-contone", {.resolution = "300"});
    // Values of the ColorSpace comment on the page.
    constexpr const char *srgb = "0", *device = "1";
    // Prints a page and returns the colour space that it declares, or the messages if it failed,
    // so a failed comparison shows why.
    const auto declared = [&] {
        const PRINTOUT out = added.printDocument(rgb_page);
        return out.printed ? readPam(out.files.at(0)).at(0).comments["ColorSpace"] : out.messages;
    };
    EXPECT_EQ(declared(), srgb);
    // With an output profile the values on the page are already the printer's own, and calling
    // them sRGB would have them converted a second time.
    server.client("set media " + added.name + " output_profile=printers/own.icc");
    EXPECT_EQ(declared(), device);
    // A colourspace chosen in the options wins over what the profile implies.
    server.client("settings media " + added.name + " 'RGB colourspace=sRGB'");
    EXPECT_EQ(declared(), srgb) << "by hand";
}

TEST_F(HpLfpServer, aPrinterThatNeverAnswersHoldsUpNoOther)
{
    // Only a printer with an address is asked for its inks. The one added below has none, so it
    // can't run into this delay itself.
    data.set("hplfpsdk", R"({"play": [{"call": "IInfoManager::getInkSystemStatus", "delay_ms": 600000}]})");
    start();
    const ADDEDPRINTER silent(server, "drv-hp-z9-contone", {.resolution = "300", .address = printer.address});
    ASSERT_TRUE(silent.added()) << silent.said;
    // The question has to be hanging before the other printer is added, or the test would prove
    // nothing.
    ASSERT_TRUE(waitUntil([&] { return data.waits("hplfpsdk", "IInfoManager::getInkSystemStatus"); })) << server.log();
    const ADDEDPRINTER other(server, "drv-hp-dj1700-contone", {.resolution = "300"});
    const PRINTOUT out = other.printDocument(rgb_page);
    EXPECT_TRUE(out.printed) << out.messages;

    // As with a hanging page, the stop must not wait for the question to return.
    const auto stopped = std::chrono::steady_clock::now();
    EXPECT_EQ(server.end(SIGTERM), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - stopped, std::chrono::seconds(20));
}

// It has no power at first, and then prints for ever. Switched off it lets go of the chart, which it prints once it is
// on again.
TEST_F(HpLfpServer, printsAndMeasuresACalibrationCheck)
{
    const SHORTPAUSES pauses(10);
    // Called again after switchOff(), so that the printer accepts connections once more.
    const auto takeJobs = [&] { printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); }); };
    takeJobs();
    // With this status the chart is never reported as finished, so the job is still held when the
    // printer is switched off below.
    data.set("hplfpsdk", R"({"status": [4]})");
    start();
    server.client("set system options=" + std::to_string(SETTING_CALCHECK_HISTORY));
    const ADDEDPRINTER added(
        server, "drv-hp-z9-contone",
        {.options = {"Printer model=HP DesignJet Z9dr 44in"}, .resolution = "300", .address = printer.address});
    ASSERT_TRUE(added.added()) << added.said;
    printer.switchOff();

    SERVERCONNECTION client("localhost", server.port);
    const auto setups =
        client.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})});
    const DBASEFILEINFO setup = *std::ranges::find(setups, added.name, &DBASEFILEINFO::name);
    PAGESETUP pagesetup = client.askFor<TYPE_PAGESETUP>(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = setup.id})});
    pagesetup.key = setup.key;
    pagesetup.measuring_file_name = "printer.so";
    // The order matters to the end of the test, which looks for grey one pitch to the right of the
    // first patch.
    const CALCHECKCHART chart{
        .name = "Two patches",
        .patches_per_row = 2,
        .patches = {{.name = "paper", .flags = COLOUR_LAB, .L = 95}, {.name = "grey", .flags = COLOUR_LAB, .L = 50}}};
    const auto id = unsigned(client
                                 .askFor<TYPE_INTVALUE>(KXLP_PRINT_CALCHECK_CHART, {one<TYPE_PAGESETUP>(pagesetup),
                                                                                    one<TYPE_KXJOB>({.name = "Check"}),
                                                                                    one<TYPE_CALCHECKCHART>(chart)})
                                 .value);

    // The printer is off, so the job stays in the queue with this message until takeJobs() turns
    // it on.
    EXPECT_TRUE(shows("jobs", "Cannot connect to printer"));
    takeJobs();
    // Once the page has ended the chart has gone out and its measurement is due, which is the
    // state that switching off has to interrupt.
    ASSERT_TRUE(waitUntil([&] { return !data.calls("hplfpsdk", "ISolPacker::endPage").empty(); })) << server.log();
    server.client("switch " + added.name + " off");
    ASSERT_TRUE(waitUntil([&] { return server.client("jobs").find(" waiting ") != std::string::npos; }));
    // Set while the printer is off, so the next attempt meets it from the start. It drops the
    // endless status and gives the readings: paper is exactly 95, and grey is 50.5 instead of 50,
    // so the largest colour difference is 0.5.
    data.set("hplfpsdk", R"({"patches": [{"lab": [95, 0, 0]}, {"lab": [50.5, 0, 0]}]})");
    server.client("switch " + added.name + " on");
    KXJOB job;
    // An entry in the job's log ends the wait too, so a failure shows at once instead of after the
    // full time.
    ASSERT_TRUE(waitUntil([&] {
        job = client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {one<TYPE_JOBREQUEST>({.job_id = id})});
        return job.queue == QUEUE_DONE || !job.log.empty();
    })) << server.log();
    ASSERT_EQ(job.queue, QUEUE_DONE) << server.log();
    const CALCHECKRESULTS results =
        std::ranges::find(job.output_pages, PAGE_CALCHECK, &RIPJOBPAGE::type)->calcheck_results.at(0);
    EXPECT_EQ(results.instrument, "HP DesignJet Z9dr 44in");
    EXPECT_NEAR(results.delta_e.value().maximum, 0.5, 0.01);
    // The history row may be written after the job is done, so it is awaited as well.
    EXPECT_TRUE(waitUntil([&] {
        return client.askForAll<TYPE_MEDIACALCHECKROW>(KXLP_GET_MEDIA_CALCHECK_HISTORY, {one<TYPE_DATERANGE>({})})
                   .size() == 1;
    }));

    // The printer measures where the chart lies on its page: grey is the second patch.
    const QJsonObject measurement = data.calls("hplfpsdk", "ISolPacker::startMeasurement").at(0);
    const std::string layout = measurement["scanLayout"].toString().toStdString();
    long x = 0, y = 0, pitch = 0;
    ASSERT_EQ(
        std::sscanf(layout.c_str(), "<ScanLayout> <FirstPatch x=\"%ld\" y=\"%ld\"/> <Delta x=\"%ld\"", &x, &y, &pitch),
        3);
    // The first job is the one that was cut off by switching off, and the second is the chart
    // printed again, which was measured.
    ASSERT_TRUE(waitUntil([&] { return printer.received(9100).size() == 2; }));
    const PAMIMAGE page = readPam(printer.received(9100).at(1)).at(0);
    // The layout counts 914400 units to the inch, so a pixel at 300 dpi is 3048 units.
    constexpr long units = 914400 / 300;  // a pixel
    // An L of 50 is about 119 in sRGB, while the paper patch at 95 would be about 240. A layout
    // that is one patch off therefore falls well outside the tolerance.
    EXPECT_NEAR(page.at(unsigned((x + pitch) / units), unsigned(y / units), 1), 119, 10) << layout;
    // Two attempts were made, and only one of them ends its job.
    EXPECT_EQ(data.calls("hplfpsdk", "ISolPacker::endJob").size(), 1u);
}

TEST_F(HpLfpServer, namesTheMissingLibrary)
{
    start();
    const ADDEDPRINTER added(server, "drv-hp-dj2600-contone");
    ASSERT_TRUE(added.added()) << added.said;
    server.end(SIGTERM);
    // Removed while the server is stopped, so the new start has never had the library loaded.
    fs::remove(server.root / "Frameworks/libhplfpsdk.so");
    server.start();
    // The driver is still listed, because the library is loaded at first use and not along with
    // the plug-in.
    EXPECT_THAT(server.client("plugins drivers"), HasSubstr("drv-hp-dj2600-contone.so"));
    EXPECT_THAT(server.log(), testing::Not(HasSubstr("libhplfpsdk"))) << "nobody has asked for it yet";

    const PRINTOUT out = added.printDocument();
    EXPECT_FALSE(out.printed);
    EXPECT_THAT(out.messages, HasSubstr("libhplfpsdk.so"));
    // Adding a printer needs the library too, so it fails with the same name.
    EXPECT_THAT(ADDEDPRINTER(server, "drv-hp-z9-contone").said, HasSubstr("libhplfpsdk.so"));
}

}  // namespace
