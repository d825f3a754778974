// Epson printers as the installed server meets them: their status from a real SNMP agent, and their instrument.
#include "libs/libkx_epson/snmp.h"
#include "libs/libkx_epson/testing/replies.h"
#include "plugins/drivers/escp2/testing/stream_reader.h"
#include "tests/support/added_printer.h"
#include "tests/support/peers.h"
#include "tests/support/requests.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/standins.h"

#include <csignal>
#include <gmock/gmock.h>
#include <set>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

// snmpd on a host of its own. A script gives it the three objects that drivers ask for.
class SNMPAGENT {
public:
    SNMPAGENT(NETWORK& network, const fs::path& directory) : host(network.addHost()), directory_(directory)
    {
        fs::create_directories(directory);
        // With `pass`, snmpd hands over the object id as the second argument and expects three
        // lines: the id, a type and a value. The type `octet` takes its value as hex bytes, the
        // form in which tell() writes the status file.
        const std::string script = directory / "answer";
        std::ofstream(script) << "echo $2\ncase $2 in\n"
                              << "*.25.3.2.1.3.1) echo string; echo EPSON SC-P9000L ;;\n"
                              << "*.2.1.1.2.1.1) echo string; echo LS05 ;;\n"
                              << "*) echo octet; cat " << directory / "status"
                              << " ;;\nesac\n";
        std::ofstream(directory / "snmpd.conf") << "rocommunity public\npass .1.3.6.1.4.1.1248 /bin/sh " << script
                                                << "\npass .1.3.6.1.2.1.25.3.2 /bin/sh " << script << '\n';
        // The script needs a status file as soon as it is asked, so there is one before the agent
        // starts. The agent doesn't exist yet, and tell() skips its question.
        tell(statusRecord(1, {4}));
        host.on([&] {
            // `timeout` ends the agent after ten minutes even if the test dies before it can. With
            // -f the agent stays in the foreground as its child. The directory for persistent data
            // is its own, so two agents don't share one.
            agent_ =
                KXCHILD::start({.path = "timeout",
                                .arguments = {"600", "/usr/sbin/snmpd", "-f", "-C", "-c", directory / "snmpd.conf",
                                              "-I", "pass,vacm_conf", "-Lf", directory / "log"},
                                .environment = {"MIBS=", "SNMP_PERSISTENT_DIR=" + (directory / "state").string()}});
        });
        // Starting the process doesn't mean that it answers already; its log explains a failure.
        EXPECT_TRUE(waitUntil([&] { return answers(); })) << contentOf(directory / "log");
    }

    void tell(const std::string& records) const
    {
        // Written under another name and then renamed, so the script reads either the old status
        // or the new one, never half of one.
        std::ofstream file(directory_ / "next");
        // The byte is unsigned because a negative char would spoil both digits. 0x4f is 79: 79 /
        // 16 gives 4 and 79 % 16 gives f.
        for (const unsigned char byte : '\0' + statusReply(records)) file << std::hex << byte / 16 << byte % 16 << ' ';
        // The stream is still open at the rename; without this flush the agent could read an empty
        // or shortened file.
        file << std::endl;
        fs::rename(directory_ / "next", directory_ / "status");
        if (agent_) answers();  // the agent keeps its last answer until it is asked for another object
    }

    const NETWORK::HOST& host;

private:
    // This asks for the printer's name, not its status. It therefore serves both to see whether
    // the agent is up and to push the last status out of the agent's memory. There are no retries
    // here, as the constructor repeats the whole question.
    bool answers() const
    {
        const std::string ask = "MIBS= snmpget -v1 -c public -r 0 " + host.address + " .1.3.6.1.2.1.25.3.2.1.3.1";
        return shell(ask).output.find("EPSON") != std::string::npos;
    }

    const fs::path directory_;
    // Null until the constructor has started the agent, which is how tell() knows whether there is
    // one to ask.
    std::unique_ptr<KXCHILD> agent_;
};

class Epson : public testing::Test {
protected:
    void SetUp() override
    {
        // The skip returns from SetUp and the test body doesn't run.
        if (!network.works()) GTEST_SKIP() << NETWORK::missing;
        server.useTestClock();
    }

    // What `kxclient printer` shows, as soon as it holds the text.
    std::string shown(const ADDEDPRINTER& printer, const std::string& awaited) const
    {
        // If the text doesn't come within a minute, the last answer is returned all the same, and
        // the caller's own expectation fails and shows it. For a printer that couldn't be added,
        // it is the reason for that.
        std::string text;
        if (!printer.added()) return printer.said;
        waitUntil([&] { return (text = server.client("printer " + printer.name)).find(awaited) != text.npos; }, 60s);
        return text;
    }

    void printPage(const ADDEDPRINTER& printer) const  // without waiting for it
    {
        std::ofstream(server.root / "page.ps") << ADDEDPRINTER::small_page;
        server.client("print --no-wait --to " + printer.name + " '" + (server.root / "page.ps").string() + "'");
    }

    // A chart of two patches. The result is the job's number.
    unsigned printChart(const ADDEDPRINTER& printer, const std::string& measuring_file_name, unsigned kind = 0) const
    {
        SERVERCONNECTION client("localhost", server.port);
        // The listing gives id and key by the printer's name; the set-up itself is then read by
        // id.
        const DBASEFILEINFO stored = itemNamed(client, TYPE_PAGESETUP, printer.name);
        PAGESETUP pagesetup = storedItem<TYPE_PAGESETUP>(client, stored.id);
        // Only this copy is changed and sent along with the job. The set-up stored on the server
        // stays as it was.
        pagesetup.key = stored.key;
        pagesetup.measuring_file_name = measuring_file_name;
        const CALCHECKCHART chart{.name = "Two patches",
                                  .patches_per_row = 2,
                                  .patches = {{.name = "dark", .flags = COLOUR_LAB, .L = 20},
                                              {.name = "grey", .flags = COLOUR_LAB, .L = 50}}};
        // A kind of 0 is a check that a user asks for; JOB2_AUTOMATIC_CHECK makes it one of the
        // server's own, which has other consequences when it fails.
        return client
            .askFor<TYPE_INTVALUE>(KXLP_PRINT_CALCHECK_CHART,
                                   {one<TYPE_PAGESETUP>(pagesetup), one<TYPE_KXJOB>({.name = "Check", .flags2 = kind}),
                                    one<TYPE_CALCHECKCHART>(chart)})
            .value;
    }

    // This has the printer print and measure a chart, and gives the job when it is done or has failed.
    KXJOB check(const ADDEDPRINTER& printer, unsigned kind = 0) const
    {
        const unsigned id = printChart(printer, "printer.so", kind);
        SERVERCONNECTION client("localhost", server.port);
        KXJOB job;
        // A chart that misses its tolerances still ends in QUEUE_DONE, so a caller has to read the
        // log or the history for the verdict. Each poll overwrites the job, and the last state is
        // returned even after a timeout.
        EXPECT_TRUE(waitUntil([&] {
            job = client.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {one<TYPE_JOBREQUEST>({.job_id = id})});
            return job.queue == QUEUE_DONE || job.status == JOBSTATUS_FAILED;
        })) << server.log();
        return job;
    }

    // Takes the first call of that name, so data.set() has to have begun a new record before the
    // print in question. With no such call there is no element to take.
    QJsonObject call(const char* name) const { return data.calls("epson-accel", name).at(0); }
    std::string printData(const char* ending_call) const { return data.bytes(call(ending_call)["data"]); }

    // Here 10 makes a second's pause last ten milliseconds, so 300 ms in a test are half a minute
    // for the server. Tests that need the usual pace set 1000.
    const SHORTPAUSES pauses{10};
    NETWORK network;
    KITDATA data;
    INSTALLATION server;
};

// The colour ids of the planes of an ESC/P2 stream that hold dots.
std::set<unsigned> inksOf(const std::string& stream)
{
    // A plane counts only if one of its rows has a byte other than zero, so an ink that is sent
    // but left empty isn't listed.
    std::set<unsigned> inks;
    for (const ESCP2BAND& band : ESCP2READER(stream).read().bands)
        for (const std::string& row : band.pixels)
            if (row.find_first_not_of('\0') != row.npos) inks.insert(band.colour_id);
    return inks;
}

// The chart asks for L 20 and 50. These values are off by 0.2 in L and by 0.3 in a, close enough
// for a score of 100.
const std::string measures_well = R"({"patches": [{"lab": [20.2, 0, 0]}, {"lab": [50, 0.3, 0]}]})";
const std::string with_label = "Print inline calcheck label=on";

}  // namespace

TEST_F(Epson, showsWhatThePrinterSaysAndFollowsAChangedCartridge)
{
    const SNMPAGENT agent(network, server.root / "agent");
    // The level comes back as yellow's percentage: 3 is shown as "Yellow, 3 %, low" and 100 as
    // "Yellow, 100 %". Cyan stays at 80.
    const auto withYellow = [](int level) { return statusRecord(15, {4, 3, 1, 80, 100, 5, 3, level, 100}); };
    agent.tell(statusRecord(1, {0}) + statusRecord(2, {4}) + statusRecord(4, {23, 34}) + statusRecord(13, {60, 4}) +
               withYellow(3) + statusRecord(64, {}, "X3AB001234"));
    server.start();
    const ADDEDPRINTER printer(server, "drv-epson-sc-p9500", {.address = agent.host.address});
    // All of this comes from one reply, so once the jam is shown, the rest must be in the same
    // text. A line break after a percentage makes sure that no remark such as "low" follows it.
    const std::string before = shown(printer, "Paper Jam");
    for (const char* const text :
         {"error", "Paper Jam", "Yellow Ink Low", "Model : EPSON SC-P9000L", "Firmware version : LS05",
          "Serial Number : X3AB001234", "Cyan, 80 %\n", "Yellow, 3 %, low", "Left Maintenance Tank, 60 %\n",
          "Right Maintenance Tank, 4 %, almost full"})
        EXPECT_THAT(before, HasSubstr(text));
    // A bare HTTP request to the web server's port; -N closes the sending side once the request is
    // out, and -w limits the wait.
    const std::string page =
        shell("printf 'GET /printers HTTP/1.0\\r\\n\\r\\n' | nc -N -w 30 localhost " + std::to_string(server.port + 5))
            .output;
    // The brackets tie a text to the whole content of its element. The tank's has no closing one,
    // because ", almost full" follows.
    for (const char* const text : {": error<", ">Paper Jam<", ">Yellow, 3 %, low<", ">Right Maintenance Tank, 4 %"})
        EXPECT_THAT(page, HasSubstr(text));

    // The server keeps running and the printer isn't added again, so the new levels and the end of
    // the jam can only come from a later poll.
    agent.tell(statusRecord(1, {4}) + statusRecord(13, {60, 100}) + withYellow(100));
    const std::string after = shown(printer, "Yellow, 100 %");
    for (const char* const text : {"ready", "Yellow, 100 %\n", "Right Maintenance Tank, 100 %\n"})
        EXPECT_THAT(after, HasSubstr(text));
    EXPECT_THAT(after, Not(HasSubstr("Paper Jam")));
}

// One and the same reply goes to every driver. The names differ from row to row, "Gray Ink Low"
// here and "Cyan Ink Low" there, because each driver has to read the codes by its own table.
TEST_F(Epson, everyDriverReadsTheCodesOfItsPrinter)
{
    const struct {
        const char *driver, *warning, *line;
        const char* saved = nullptr;  // the folder below lib/media/epson that has the printer's data
    } cases[] = {
        // clang-format off
        {"drv-epson-sc-p9500",      "Gray Ink Low",          "Left Maintenance Tank Out"},
        {"vav-erize-ro-r5000",      "Cyan Ink Low",          "Media Loaded : Premium Luster Photo Paper (260)"},
        {"vez-adevi-va-r9000",      "Cyan Ink Low",          "Hard disk available"},
        {"drv-zorblx-42",           "Cyan Ink Low",          "Media Loaded : Premium Luster Photo Paper (260)"},
        {"ruz-uvodo-di-r20000",     "Light Magenta Ink Low", "Media Loaded : Premium Luster Photo Paper (260)"},
        {"drv-epson-sc-f7200",      "Black Ink Low",         "Waste Ink Bottle Out"},
        {"drv-epson-sc-f9300",      "Black Ink Low",         "Waste Ink Bottle Out"},
        {"drv-epson-sc-f9400",      "Black Ink Low",         "Waste Ink Bottle Out"},
        {"drv-epson-sc-s40600",     "Black Ink Low",         "No Waste Ink Bottle detected"},
        {"drv-epson-sc-s60600",     "Black Ink Low",         "No Waste Ink Bottle detected"},
        {"drv-epson-sc-s80600",     "Orange Ink Low",        "No Waste Ink Bottle detected"},
        {"drv-epson-wf-r8590",      "Cyan Ink Low",          "Yellow, 40 %"},
        {"drv-epson-wf-c869r",      "Cyan Ink Low",          "Yellow, 40 %"},
        {"drv-epson-sc-r5000-htm",  "Ink Low",               "Waste Ink Bottle Out", "scr5000"},
        {"zer-uvoza-vi-v10000-uro", "Yellow Ink Low",        "Waste Ink Bottle Out"},
        {"red-avozu-da-d6300-iri",  "Black Ink Low",         "Unknown, 50 %", "scf6300"},
        {"zud-ovoze-da-d6400-iza",  "Black Ink Low",         "Waste Ink Bottle Out", "scf6400"},
        {"drv-epson-sc-f6400h-htm", "Black Ink Low",         "Waste Ink Bottle Out", "scf6400H"},
        {"diz-iruvo-ze-d9300-uvi",  "Black Ink Low",         "Unknown, 50 %", "scf9300"},
        {"drv-epson-sc-f9400-htm",  "Black Ink Low",         "Fluorescent Pink, 50 %", "scf9400"},
        {"drv-epson-sc-s40600-htm", "Black Ink Low",         "No Waste Ink Bottle detected", "scs40600"},
        {"drv-epson-sc-s60600-htm", "Black Ink Low",         "No Waste Ink Bottle detected", "scs60600"},
        {"drv-epson-sc-s80600-htm", "Orange Ink Low",        "No Waste Ink Bottle detected", "scs80600"},
        {"drv-epson-sc-p9500-htm",  "Gray Ink Low",          "Media width detection enabled", "drv-epson-sc-p9500"},
        {"var-orada-da-v5000-eva",  "Cyan Ink Low",          "Media Loaded : Premium Luster Photo Paper (260)", "vav-erize-ro-r5000"},
        {"vav-idezi-ro-d5300-izu",  "Photo Black Ink Low",   "SpectroProofer connected", "scp5300"},
        {"zaz-uruvo-vu-d9000-eva",  "Cyan Ink Low",          "Hard disk available"},
        {"drv-zorblx-42-htm",       "Cyan Ink Low",          "Media Loaded : Plain Paper"},
        {"zer-erido-zo-z20000-avo", "Light Magenta Ink Low", "Take up reel available", "ruz-uvodo-di-r20000"},
        {"rov-izozi-ri-v20500-eri", "Photo Black Ink Low",   "Left Maintenance Tank not installed", "scp20500"},
        {"drv-epson-sc-t5100-htm",  "Cyan Ink Low",          "Left Maintenance Tank Not detected", "t5100"},
        {"drv-epson-sc-t5400-htm",  "Cyan Ink Low",          "Left Maintenance Tank Not detected", "t5400"},
        {"vav-ivozi-ro-r8500u-ded", "Photo Black Ink Low",   "Borderless Maintenance Tank Left", "scp8500d"},
        {"drv-epson-sc-t7700d-htm", "Photo Black Ink Low",   "Borderless Maintenance Tank Left", "t7700d"},
        {"viv-erudo-ri-z700-adu",   "Violet Ink Low",        "Firmware version : LS05"},
        {"dov-orova-vi-d600-ave",   "Matte Black Ink Low",   "Maintenance Tank Out"},
        {"ziz-avive-di-z800-oro",   "Matte Black Ink Low",   "Maintenance Tank Out"},
        // clang-format on
    };
    const SNMPAGENT agent(network, server.root / "agent");
    // Kept apart from the other records because drivers that save it to a file must save exactly
    // these bytes.
    const std::string media_data = statusRecord(32, {0, 1, 255}, "of the roll");
    agent.tell(statusRecord(2, {34}) + statusRecord(4, {16}) + media_data + statusRecord(40, {0xff, 0, 0, 0}) +
               statusRecord(45, {1, 139}) + statusRecord(45, {1, 1}) + statusRecord(15, {4, 25, 20, 50, 100}) +
               statusRecord(15, {3, 5, 3, 40}));
    server.addStandIns();
    const SHORTPAUSES usual(1000);  // the first poll tells all
    server.start();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.driver);
        const ADDEDPRINTER printer(server, c.driver, {.address = agent.host.address});
        const std::string text = shown(printer, "Warning");
        // The two spaces and the line break frame the whole warning. So "Ink Low" alone, as one
        // row expects it, isn't satisfied by "Cyan Ink Low".
        EXPECT_THAT(text, HasSubstr(std::string("  ") + c.warning + '\n'));
        EXPECT_THAT(text, HasSubstr(c.line));
        if (!c.saved) continue;
        const fs::path saved = server.root / "lib/media/epson" / c.saved / agent.host.address;
        EXPECT_TRUE(waitUntil(
            [&] {
                // The data is kept below the printer's address in one of two forms: a directory,
                // complete once it holds calibdata_ok, or a single file with the media record. It
                // may arrive after the status is shown, hence the wait.
                return fs::is_directory(saved) ? fs::exists(saved / "calibdata_ok") : contentOf(saved) == media_data;
            },
            30s));
    }
}

TEST_F(Epson, aNewPrinterIsSetUpForTheInksThatItHolds)
{
    // Makes a printer that takes print data on port 9100 and answers SNMP on port 161. A request
    // that contains the status object's id gets the ink record; others get the model's name.
    const auto holding = [&](const std::string& ink) {
        auto printer = std::make_unique<SCRIPTEDPRINTER>(network);
        printer->onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
        // Captured by value, since the parameter `ink` is gone when the requests come.
        printer->onDatagram(161, [=](const std::string& request) {
            const bool status = request.find(epson::PRINTER_STATUS.object_id) != request.npos;
            return snmpAnswer(request, status ? statusReply(statusRecord(1, {4}) + ink) : "SC-P9000");
        });
        return printer;
    };
    const auto violet = holding(statusRecord(15, {4, 13, 10, 50, 100}));
    const auto cyan = holding(statusRecord(15, {4, 1, 1, 50, 100}));
    server.start();
    for (const char* const driver : {"vez-adevi-va-r9000", "zaz-uruvo-vu-d9000-eva"}) {
        SCOPED_TRACE(driver);
        // Violet in the reply settles the ink set, so nothing is left to say about it. Cyan alone
        // doesn't settle it: the driver then falls back on 8 Colour and tells the user how to
        // change that.
        const ADDEDPRINTER told(server, driver, {.address = violet->address});
        EXPECT_THAT(server.client("settings media " + told.name), testing::ContainsRegex("Ink Set +Violet"));
        EXPECT_THAT(told.said, Not(HasSubstr("Its inks")));
        const ADDEDPRINTER guessed(server, driver, {.address = cyan->address});
        EXPECT_THAT(guessed.said, HasSubstr("Its inks are set to 8 Colour; if it has others: bin/kxclient"));
    }
}

TEST_F(Epson, aPrinterThatIsSilentOrOffHoldsUpNothing)
{
    // The silent one gives empty answers about its status but accepts print data; the one that is
    // off has no handlers at all.
    SCRIPTEDPRINTER silent(network), off(network);
    silent.onDatagram(161, [](const std::string&) { return ""; });
    silent.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    server.start();
    const ADDEDPRINTER refusing(server, "vav-erize-ro-r5000", {.address = off.address});
    const ADDEDPRINTER printer(server, "vez-adevi-va-r9000", {.resolution = "360", .address = silent.address});
    // The page must come out although the printer's status is never learnt.
    const PRINTOUT out = printer.printDocument();
    EXPECT_TRUE(out.printed) << out.messages;
    EXPECT_TRUE(waitUntil(
        [&] { return server.client("printer " + refusing.name).find("no answer since") != std::string::npos; }));

    // A poll asks three times and waits five seconds each time. This one has only just begun.
    const ADDEDPRINTER another(server, "drv-zorblx-42", {.address = silent.address});
    ASSERT_TRUE(waitUntil([&] { return silent.received(161).size() > 1; }));
    // By the figures above a full poll takes 15 seconds, so this limit of 10 catches a stop that
    // waits for its end.
    EXPECT_EQ(server.end(SIGTERM, 10s), 0);
}

TEST_F(Epson, aCalibrationCheckIsPrintedMeasuredJudgedAndLabelled)
{
    server.addStandIns();
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    const int settings =
        client
            .askFor<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {one<TYPE_DBREQUEST>({.storage_class = TYPE_SYSTEMSETTINGS})})
            .id;
    // The history is counted after every check, so the option has to be on before the first one.
    client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = settings}),
                               one<TYPE_SYSTEMSETTINGS>({.options = SETTING_CALCHECK_HISTORY})});
    const auto history = [&] {
        return client.askForAll<TYPE_JOBCALCHECKROW>(KXLP_GET_JOB_CALCHECK_HISTORY, {one<TYPE_DATERANGE>({})});
    };
    // Reads the stored printer anew each time, since the server itself may have switched it off in
    // the meantime.
    const auto isOn = [&](const ADDEDPRINTER& printer) {
        return storedItem<TYPE_PRINTER>(client, itemNamed(client, TYPE_PRINTER, printer.name).id).flags &
               PRINTER_ENABLED;
    };

    // The history isn't emptied between drivers, so the count runs on and has to grow by exactly
    // one with each check.
    std::size_t checks = 0;
    for (const auto& [driver, series] :
         {std::pair("drv-epson-sc-p9500", "Epson SC-P9500 Series"),
          std::pair("vav-erize-ro-r5000", "Epson SC-P5000 Series"), std::pair("drv-zorblx-42", "Epson SC-P9000 Series"),
          std::pair("var-orada-da-v5000-eva", "Epson SC-P5000 Series"),
          std::pair("zaz-uruvo-vu-d9000-eva", "Epson SC-P9000 Series")}) {
        SCOPED_TRACE(driver);
        const ADDEDPRINTER printer(server, driver,
                                   {.options = {with_label}, .resolution = "360", .address = "192.0.2.9"});
        ASSERT_TRUE(printer.added()) << printer.said;
        // Set again for each driver: the first setPrinterModel and drawLabel found below must
        // belong to this one.
        data.set("epson-accel", measures_well);
        ASSERT_EQ(check(printer).queue, QUEUE_DONE) << server.log();
        EXPECT_EQ(call("setPrinterModel")["name"], series);
        const std::string label = printData("drawLabel");
        if (label.starts_with("P7")) EXPECT_EQ(readPam(label).size(), 1u);  // from a module's stand-in
        else EXPECT_THAT(inksOf(label), testing::ElementsAre(0)) << "black alone";
        ASSERT_EQ(history().size(), ++checks);
        EXPECT_EQ(history().back().score, 100);
        EXPECT_TRUE(isOn(printer));
    }

    const ADDEDPRINTER drifted(
        server, "vez-adevi-va-r9000",
        {.options = {"Print inline calcheck label=off"}, .resolution = "360", .address = "192.0.2.9"});
    // The first patch is measured as L 40 where 20 was asked for, so the check fails.
    data.set("epson-accel", R"({"patches": [{"lab": [40, 0, 0]}]})");
    const auto messages = [](const KXJOB& job) {
        std::string all;
        for (const LOGMESSAGE& message : job.log) all += message.text + '\n';
        return all;
    };
    // A failed check still counts as a finished job and enters the history. Whether the printer is
    // then switched off depends on who asked for it: here a user did, and it stays on.
    KXJOB checked = check(drifted);
    EXPECT_EQ(checked.queue, QUEUE_DONE);
    EXPECT_THAT(messages(checked), HasSubstr("failed its tolerances"));
    EXPECT_THAT(data.calls("epson-accel", "drawLabel"), testing::IsEmpty());
    EXPECT_EQ(history().size(), checks + 1);
    EXPECT_TRUE(isOn(drifted)) << "a user has asked for the check, and sees its result";

    // The same measurement, but from an automatic check, switches the printer off.
    checked = check(drifted, JOB2_AUTOMATIC_CHECK);
    EXPECT_THAT(messages(checked), HasSubstr("was switched off"));
    EXPECT_FALSE(isOn(drifted));
    server.client("print --no-wait --to " + drifted.name + " --test welcome.pdf");
    EXPECT_TRUE(waitUntil([&] {
        return server.client("jobs print").find("since its automatic calibration check has failed") !=
               std::string::npos;
    })) << "a job that came later says so too: "
        << server.client("jobs");

    // Switching on and off by hand replaces the reason that the server had noted. The bracket at
    // the end of the expected text shows that nothing about the check follows any more.
    server.client("switch " + drifted.name + " on");
    server.client("switch " + drifted.name + " off");
    EXPECT_THAT(server.client("jobs print"), HasSubstr("is switched off on this server)")) << "by a user now";
    // The waiting page must go first, or it would be printed as soon as the printer is on again.
    server.client("cancel print");
    server.client("switch " + drifted.name + " on");
    // Now the instrument ends without any values. That isn't a failed check, so even an automatic
    // one leaves the printer on.
    data.set("epson-accel", R"({"final": ["0x800"]})");
    checked = check(drifted, JOB2_AUTOMATIC_CHECK);
    EXPECT_EQ(checked.queue, QUEUE_DONE);
    EXPECT_THAT(messages(checked), HasSubstr("has not measured the chart"));
    EXPECT_TRUE(isOn(drifted));
}

// The module's stand-in writes the pages as pictures, in which the chart can be found.
TEST_F(Epson, theInstrumentIsToldWhereTheChartWasPrinted)
{
    server.addStandIns();
    server.start();
    const ADDEDPRINTER printer(server, "drv-epson-sc-p9500-htm",
                               {.colours = "rgb",
                                .options = {with_label, "Skip first 150mm of page (Calibration jobs)=on"},
                                .resolution = "300",
                                .address = "192.0.2.9"});
    ASSERT_TRUE(printer.added()) << printer.said;
    const auto expectChartInPlace = [&] {
        // The recorded picture of the page is compared with the coordinates that the instrument
        // got in startPage, so an error in either of them shows up as paper where ink should be.
        const PAMIMAGE page = readPam(printData("endPage")).at(0);
        const double dpi = call("startDocument")["xdpi"].toDouble();
        const auto isInked = [&](double right, double down) {  // millimetres from the instrument's start
            const auto pixel = [&](const char* start, double further) {
                constexpr double page_margin = 3;
                // Start positions are in hundredths of a millimetre from the sheet's edge, while
                // the picture begins 3 mm further in. At 300 dpi, a firstX of 3000 and 23 mm to
                // the right give 30 - 3 + 23 = 50 mm, which is 590 pixels.
                return unsigned((call("startPage")[start].toDouble() / 100 - page_margin + further) / 25.4 * dpi);
            };
            return page.at(pixel("firstX", right), pixel("firstY", down), 1) < page.maxval / 2;
        };
        // The bar is inked 23 mm to the right, from 7 mm above to 7 mm below. With blank paper at
        // 22 mm and at 8 mm above, its place is fixed to about a millimetre.
        EXPECT_TRUE(isInked(23, -7) && isInked(23, 7)) << "the left bar";
        EXPECT_FALSE(isInked(22, 0) || isInked(23, -8)) << "the paper around it";
    };

    data.set("epson-accel", measures_well);
    ASSERT_EQ(check(printer).queue, QUEUE_DONE) << server.log();
    expectChartInPlace();
    const PAMIMAGE label = readPam(printData("drawLabel")).at(0);
    // A black pixel has three samples of zero, hence the division by 3. Between 1 and 25 per cent
    // of the label must be black: neither an empty label nor a solid block passes.
    const auto black = std::ranges::count(label.samples, 0) / 3;
    EXPECT_GT(black, label.width * label.height / 100);
    EXPECT_LT(black, label.width * label.height / 4);

    // The same holds for the chart that a page set-up adds below every page.
    SERVERCONNECTION client("localhost", server.port);
    const int id = itemNamed(client, TYPE_PAGESETUP, printer.name).id;
    PAGESETUP pagesetup = storedItem<TYPE_PAGESETUP>(client, id);
    pagesetup.measuring_file_name = "printer.so";
    pagesetup.options2 |= OPTION2_CALCHECK_CHART;
    // Unlike printChart, this changes the stored set-up, as the document printed below uses that
    // one.
    client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = id}), one<TYPE_PAGESETUP>(pagesetup)});
    // Begins a new record, so that the page looked at is the document's and not the earlier
    // chart's.
    data.set("epson-accel");
    const PRINTOUT out = printer.printDocument();
    ASSERT_TRUE(out.printed) << out.messages;
    expectChartInPlace();
}

// A driver that has its chart measured delivers the page itself.
TEST_F(Epson, aPageWithAChartGoesToThePoolsOtherPrinterWhenItsOwnIsOutOfReach)
{
    const SNMPAGENT agents[] = {{network, server.root / "one"}, {network, server.root / "two"}};
    const SHORTPAUSES usual(1000);  // the same printer is tried again after half a minute
    server.addStandIns();
    server.start();
    SERVERCONNECTION client("localhost", server.port);
    PAGESETUPPOOL pool{.inputs = INPUT_DROP_FOLDER1};
    for (const SNMPAGENT& agent : agents) {
        const ADDEDPRINTER printer(server, "vez-adevi-va-r9000", {.resolution = "360", .address = agent.host.address});
        ASSERT_TRUE(printer.added()) << printer.said;
        const DBASEFILEINFO stored = itemNamed(client, TYPE_PAGESETUP, printer.name);
        PAGESETUP pagesetup = storedItem<TYPE_PAGESETUP>(client, stored.id);
        pagesetup.measuring_file_name = "printer.so";
        pagesetup.options2 |= OPTION2_CALCHECK_CHART;
        client.ask(KXLP_PUT_ITEM, {one<TYPE_DBREQUEST>({.id = stored.id}), one<TYPE_PAGESETUP>(pagesetup)});
        // The pool refers to its members by their keys, so both set-ups must exist before it is
        // stored.
        pool.members.push_back({.key = stored.key});
    }
    add(client, "Both", one<TYPE_PAGESETUPPOOL>(pool));
    // The folder appears some time after the pool is stored, and a file can't be dropped before
    // that.
    ASSERT_TRUE(waitUntil([&] { return fs::exists(server.root / "drop/Both"); }));
    data.set("epson-accel", R"({"play": [{"call": "openConnection", "result": 7}]})");
    server.drop("Both", "page.ps", ADDEDPRINTER::small_page);
    const auto tried = [&] { return data.calls("epson-accel", "openConnection"); };
    // The same printer isn't tried again for half a minute, so a second attempt before then is the
    // other printer's. Which one comes first isn't fixed; only the difference is tested.
    ASSERT_TRUE(waitUntil([&] { return tried().size() > 1; })) << server.client("jobs");
    EXPECT_NE(tried()[0]["address"], tried()[1]["address"]) << server.client("jobs");
}

TEST_F(Epson, aPageThatIsMeasuredWaitsOnceItsBrokenPrinterIsSwitchedOff)
{
    server.addStandIns();
    server.start();
    const PRINTERCHOICES choices{.resolution = "360", .address = "192.0.2.9"};
    const ADDEDPRINTER left(server, "vez-adevi-va-r9000", choices), right(server, "vez-adevi-va-r9000", choices);
    for (const std::string& name : {left.name, right.name})
        server.client("set pagesetup " + name + " calibration_check=on measuring_file_name=printer.so");
    // The spaces around a state make it match as a word of its own. False means that it hasn't
    // come up in time.
    const auto jobs = [&](const std::string& state) {
        return waitUntil([&] { return server.client("jobs").find(state) != std::string::npos; });
    };
    // Counts the pages that were delivered since the last data.set().
    const auto printed = [&] { return data.calls("epson-accel", "endPage").size(); };

    data.set("epson-accel", R"({"final": [], "play": [{"call": "status", "nth": 3, "times": 0, "result": 7}]})");
    printPage(left);
    ASSERT_TRUE(waitUntil([&] { return printed() == 1; })) << server.client("jobs");
    std::this_thread::sleep_for(300ms);  // half a minute for the server
    // A fault after the page is out doesn't send the job back by itself; only switching the
    // printer off makes it wait.
    EXPECT_TRUE(jobs(" active ")) << "the printer is on";
    server.client("switch " + left.name + " off");
    ASSERT_TRUE(jobs(" waiting ")) << server.client("jobs");

    data.set("epson-accel", measures_well);
    // From here the job belongs to the right-hand printer. The new record holds that one page, and
    // switching the left one on again must not add a second.
    server.client("move --from " + left.name + ' ' + right.name);
    EXPECT_TRUE(jobs(" done ")) << server.client("jobs");
    server.client("switch " + left.name + " on");
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(printed(), 1u);
}

TEST_F(Epson, aPageIsPrintedOnceThoughTheServerEndsWhileItsChartDries)
{
    server.addStandIns();
    server.start();
    const ADDEDPRINTER printer(server, "vez-adevi-va-r9000", {.resolution = "360", .address = "192.0.2.9"});
    server.client("set pagesetup " + printer.name + " calibration_check=on measuring_file_name=printer.so");
    const auto printed = [&] { return data.calls("epson-accel", "endPage").size(); };
    // An orderly end and a kill have to come to the same result, although only the first gives the
    // server time to note anything.
    for (const int signal : {SIGTERM, SIGKILL}) {
        data.set("epson-accel", R"({"final": []})");  // the ink never dries
        printPage(printer);
        // The job's number is the first thing on its line, where atoi reads it. The server may
        // only be ended once it counts the page as printed itself.
        const auto isOut = [&] {
            const int id = std::atoi(server.client("jobs print").c_str());
            return server.client("job " + std::to_string(id)).find("1 printed") != std::string::npos;
        };
        ASSERT_TRUE(waitUntil(isOut)) << server.client("jobs");
        const std::size_t logged = server.log().size();
        server.end(signal);
        server.start();
        // The wait also ends at a second print, so a failure shows at once and not after the whole
        // timeout.
        EXPECT_TRUE(waitUntil([&] { return server.client("jobs print").empty() || printed() > 1; }));
        EXPECT_EQ(printed(), 1u) << signal;
        EXPECT_THAT(server.log().substr(logged), HasSubstr("has not measured the chart")) << signal;
    }
}

// Only charts keep it empty, so they share their sheet with no other page.
TEST_F(Epson, theHeadOfASheetOfChartsStaysEmpty)
{
    server.start();
    const ADDEDPRINTER printer(server, "drv-epson-sc-p9500",
                               {.options = {"Skip first 150mm of page (Calibration jobs)=on"}, .resolution = "360"});
    ASSERT_TRUE(printer.added()) << printer.said;
    server.client("set pagesetup " + printer.name + " nesting=on");
    printChart(printer, "meter-techkon.so");
    printPage(printer);
    // "Check" is the name that printChart gives its job, and "page" comes from the file that
    // printPage sends.
    const auto bothAre = [&](const std::string& queue) {
        return waitUntil([&] {
            const std::string jobs = server.client("jobs " + queue);
            return jobs.find("Check") != jobs.npos && jobs.find("page") != jobs.npos;
        });
    };
    // Both must lie in the nest before it is flushed; otherwise they'd go out apart anyway and the
    // test would prove nothing.
    ASSERT_TRUE(bothAre("nest")) << server.client("jobs");
    server.client("flush " + printer.name);
    ASSERT_TRUE(bothAre("done")) << server.client("jobs");
    std::vector<bool> skipped;
    for (const fs::path& file : fs::directory_iterator(server.root / "prints"))
        for (const ESCP2COMMAND& command : ESCP2READER(contentOf(file)).read().commands)
            if (command.name == "(V") skipped.push_back(command.parameters != std::string(4, '\0'));
    EXPECT_THAT(skipped, testing::UnorderedElementsAre(true, false));
}

TEST_F(Epson, aChartWithoutRoomOnItsSheetIsNotMeasured)
{
    server.start();
    const ADDEDPRINTER printer(server, "vez-adevi-va-r9000",
                               {.options = {"Paper source=Manual Feed", "Sheet size=A4"}, .resolution = "360"});
    server.client("set pagesetup " + printer.name + " calibration_check=on measuring_file_name=printer.so");
    // The rectangle leaves 36 points on every side of the A4 page: 36 + 770 = 806 of 842. These
    // 12.7 mm can't take the chart.
    const PRINTOUT out =
        printer.printDocument("%!PS\n<</PageSize[595 842]>>setpagedevice 36 36 523 770 rectfill showpage\n");
    EXPECT_TRUE(out.printed) << "without an address it can't be measured";
    EXPECT_THAT(out.messages, HasSubstr("has no room on its sheet"));
}

TEST_F(Epson, aChartThatIsCancelledLeavesItsSheet)
{
    server.start();
    const ADDEDPRINTER printer(server, "drv-epson-sc-p9500", {.resolution = "360"});
    server.client("set pagesetup " + printer.name + " nesting=on");
    // With the printer off, the flushed sheet stays in the print queue and can still be taken
    // apart.
    server.client("switch " + printer.name + " off");
    const unsigned cancelled = printChart(printer, "meter-techkon.so");
    printChart(printer, "meter-techkon.so");
    // Each job takes one line, so counting line breaks counts the jobs in a queue.
    const auto waits = [&](const std::string& queue, std::ptrdiff_t charts) {
        return waitUntil([&] { return std::ranges::count(server.client("jobs " + queue), '\n') == charts; });
    };
    ASSERT_TRUE(waits("nest", 2)) << server.client("jobs");
    server.client("flush " + printer.name);
    // The two charts have become one print job. Cancelling one of them dissolves it, and the other
    // goes back to the nest.
    ASSERT_TRUE(waits("print", 1)) << server.client("jobs");
    // An empty answer is the command's way of saying that it had nothing to complain about.
    EXPECT_EQ(server.client("cancel " + std::to_string(cancelled)), "");
    EXPECT_TRUE(waits("nest", 1)) << server.client("jobs");
    EXPECT_TRUE(waits("print", 0)) << server.client("jobs");
}

TEST_F(Epson, withoutTheMeasuringLibraryAChartFailsAndSaysWhy)
{
    server.start();
    const ADDEDPRINTER printer(server, "vez-adevi-va-r9000", {.resolution = "360", .address = "192.0.2.9"});
    const KXJOB job = check(printer);
    EXPECT_EQ(job.status, JOBSTATUS_FAILED);
    EXPECT_THAT(server.client("job " + std::to_string(job.id)), HasSubstr("lib/epson/plugins/ACCEL_SDK is missing"));
}
