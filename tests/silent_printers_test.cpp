// Printers that are switched off, exchanged and slow, in the installed server.
#include "libs/libkx_canon/testing/ivec_printer.h"
#include "libs/libkx_epson/snmp.h"
#include "libs/libkx_epson/testing/replies.h"
#include "plugins/drivers/canon/garo/testing/garo_printer.h"
#include "tests/support/added_printer.h"
#include "tests/support/standins.h"

#include <csignal>
#include <gmock/gmock.h>
#include <regex>
#include <set>
#include <sys/mount.h>

using namespace std::chrono_literals;
using testing::HasSubstr;

namespace {

void replace(std::string& text, const std::string& from, const std::string& to)
{
    text.replace(text.find(from), from.size(), to);
}

long linesWith(const std::string& text, const std::string& pattern)
{
    const std::regex regex(pattern);
    return std::distance(std::sregex_iterator(text.begin(), text.end(), regex), {});
}

// A printer of one maker, whose status holds the name that it was switched on with.
struct MODEL {
    const char* driver;
    void (*switch_on)(SCRIPTEDPRINTER& printer, const std::string& name);
    void (*keep_waiting)(SCRIPTEDPRINTER& printer);  // accepts every question and answers none
};

void switchOnEpson(SCRIPTEDPRINTER& printer, const std::string& name)
{
    printer.onDatagram(161, [name](const std::string& request) {
        const bool asks_for_status = request.find(epson::PRINTER_STATUS.object_id) != std::string::npos;
        return snmpAnswer(request, asks_for_status ? '\0' + statusReply(statusRecord(1, {4})) : name);
    });
}

void switchOnGaro(SCRIPTEDPRINTER& printer, const std::string& name)
{
    using namespace canon::fixture;
    ANSWERS answers = usualAnswers();
    replace(answers[IDENTITY], "iPF785", name);
    printer.onDatagram(administration_port, [answers](const std::string& asked) { return answerTo(asked, answers); });
}

void switchOnHp(SCRIPTEDPRINTER& printer, const std::string& name)
{
    const std::string document = "<Serviceability><Current_Printer_Configuration><Product_Name>" + name +
                                 "</Product_Name></Current_Printer_Configuration><Printer_Status/></Serviceability>";
    printer.onHttp(80, [document](const HTTPREQUEST&) { return httpAnswer(document); });
}

constexpr unsigned lfp_port = 8085;

void switchOnHpLfp(SCRIPTEDPRINTER& printer, const std::string& name)
{
    printer.onConnection(lfp_port, [name](PRINTERCONNECTION& peer) {
        if (peer.readThrough("\n") == "samplePrinterConfiguration.xml\n")
            peer.write("<Current_Printer_Configuration><Product_Name>" + name +
                       "</Product_Name></Current_Printer_Configuration>");
    });
}

template <unsigned PORT> void ignoreDatagrams(SCRIPTEDPRINTER& printer)
{
    printer.onDatagram(PORT, [](const std::string&) { return std::string(); });
}

template <unsigned PORT> void ignoreRequests(SCRIPTEDPRINTER& printer)
{
    printer.onConnection(PORT, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
}

constexpr MODEL models[] = {
    {"drv-zorblx-42", switchOnEpson, ignoreDatagrams<161>},
    {"drv-canon-ipf780", switchOnGaro, ignoreDatagrams<canon::fixture::administration_port>},
    {"drv-hp-z6800-contone", switchOnHp, ignoreRequests<80>},
    {"drv-hp-z9-contone", switchOnHpLfp, ignoreRequests<lfp_port>},
};

}  // namespace

TEST(SilentPrinters, areFoundAtTheNewAddressOfTheirName)
{
    const SHORTPAUSES pauses(20);
    NETWORK network;
    if (!network.works()) GTEST_SKIP() << NETWORK::missing;
    SCRIPTEDPRINTER before(network), after(network);
    INSTALLATION server;
    server.useTestClock();
    const std::filesystem::path hosts = server.root / "hosts";
    const auto nameIsAt = [&](const std::string& address) {
        std::ofstream(hosts) << "127.0.0.1 localhost\n" << address << " plotter.example\n";
    };
    nameIsAt(before.address);
    // The server gets a table of names of its own, as this thread does until its end.
    ASSERT_EQ(::unshare(CLONE_NEWNS) + ::mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) +
                  ::mount(hosts.c_str(), "/etc/hosts", nullptr, MS_BIND, nullptr),
              0);
    server.start();
    switchOnEpson(before, "first");
    switchOnEpson(after, "second");
    const ADDEDPRINTER printer(server, "drv-zorblx-42", {.address = "plotter.example"});
    ASSERT_TRUE(printer.added()) << printer.said;
    const auto shows = [&](const char* text) {
        return waitUntil([&] { return server.client("printer " + printer.name).find(text) != std::string::npos; }, 30s);
    };
    EXPECT_TRUE(shows("first"));
    before.switchOff();
    nameIsAt(after.address);
    EXPECT_TRUE(shows("second")) << server.client("printer " + printer.name);
    EXPECT_EQ(server.end(SIGTERM), 0);
    ::umount2("/etc/hosts", MNT_DETACH);
}

TEST(SilentPrinters, areToldOfOnceAndHoldUpNothing)
{
    const SHORTPAUSES pauses(20);
    KITDATA kit;
    kit.set("hpldrlgl");
    kit.set("hplfpsdk", R"({"port": )" + std::to_string(lfp_port) + "}");
    NETWORK network;
    if (!network.works()) GTEST_SKIP() << NETWORK::missing;
    canon::fixture::IVECPRINTER ivec(network);
    SCRIPTEDPRINTER epson(network), garo(network), hp(network), hp_lfp(network), first(network), second(network);
    SCRIPTEDPRINTER* const printers[] = {&epson, &garo, &hp, &hp_lfp};
    INSTALLATION server;
    server.addStandIns();
    server.useTestClock();
    const auto switchOn = [&](const std::string& name) {
        for (std::size_t i = 0; i < std::size(models); ++i) models[i].switch_on(*printers[i], name);
        ivec.scripted.switchOff();
        ivec.serial_number = name;
        ivec.switchOn();
    };
    switchOn("iPF-A1");
    server.start();

    std::vector<std::unique_ptr<ADDEDPRINTER>> followed;
    for (std::size_t i = 0; i < std::size(models); ++i)
        followed.push_back(
            std::make_unique<ADDEDPRINTER>(server, models[i].driver, PRINTERCHOICES{.address = printers[i]->address}));
    followed.push_back(
        std::make_unique<ADDEDPRINTER>(server, "drv-canon-pro4000", PRINTERCHOICES{.address = ivec.scripted.address}));
    const auto expectAll = [&](const std::string& text) {
        for (const auto& printer : followed) {
            ASSERT_TRUE(printer->added()) << printer->said;
            std::string shown;
            EXPECT_TRUE(waitUntil(
                [&] { return (shown = server.client("printer " + printer->name)).find(text) != shown.npos; }, 30s))
                << text << '\n'
                << shown;
        }
    };
    expectAll("iPF-A1");
    const std::size_t logged = server.log().size();

    for (SCRIPTEDPRINTER* const printer : printers) printer->switchOff();
    ivec.scripted.switchOff();
    expectAll("no answer since 20");
    EXPECT_EQ(linesWith(server.client("printers"), "no answer since"), 5);
    switchOn("iPF-B2");
    expectAll("iPF-B2");
    for (const auto& printer : followed)
        EXPECT_THAT(server.client("printer " + printer->name), testing::Not(HasSubstr("iPF-A1")));

    // They take every question now, and leave the server waiting.
    for (std::size_t i = 0; i < std::size(models); ++i) {
        printers[i]->switchOff();
        models[i].keep_waiting(*printers[i]);
    }
    ivec.scripted.switchOff();
    ignoreRequests<80>(ivec.scripted);
    const std::string news = server.log().substr(logged);
    // Warnings and events: one when a printer goes, one when it returns, and perhaps one for what it was just asked.
    EXPECT_LE(linesWith(news, " [+-][0-9]{4} [234] "), 3 * std::ssize(followed)) << news;

    for (SCRIPTEDPRINTER* const printer : {&first, &second}) {
        switchOnEpson(*printer, "quick");
        printer->onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
        followed.push_back(std::make_unique<ADDEDPRINTER>(
            server, "vez-adevi-va-r9000", PRINTERCHOICES{.resolution = "360", .address = printer->address}));
        const PRINTOUT out = followed.back()->printDocument();
        EXPECT_TRUE(out.printed) << out.messages;
        EXPECT_TRUE(waitUntil(
            [&] { return server.client("printer " + followed.back()->name).find("quick") != std::string::npos; }, 10s));
    }
    // Alone, the shortest wait for an answer lasts five seconds.
    const auto stopped = std::chrono::steady_clock::now();
    EXPECT_EQ(server.end(SIGTERM), 0);
    EXPECT_LT(std::chrono::steady_clock::now() - stopped, 5s);
}

TEST(SilentPrinters, leaveTheirJobsToTheOthersOfTheirPool)
{
    const SHORTPAUSES pauses(20);
    NETWORK network;
    if (!network.works()) GTEST_SKIP() << NETWORK::missing;
    SCRIPTEDPRINTER left(network), right(network);
    const auto switchOn = [](SCRIPTEDPRINTER& printer, int state) {
        printer.onDatagram(161, [state](const std::string& request) {
            const bool asks_for_status = request.find(epson::PRINTER_STATUS.object_id) != std::string::npos;
            return snmpAnswer(request, asks_for_status ? '\0' + statusReply(statusRecord(1, {state})) : "name");
        });
        printer.onConnection(9100, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    };
    constexpr int error = 0, idle = 4;
    switchOn(left, idle);
    switchOn(right, idle);
    INSTALLATION server;
    server.useTestClock();
    server.start();
    const auto add = [&](const SCRIPTEDPRINTER& host) {
        return ADDEDPRINTER(server, "vez-adevi-va-r9000", {.resolution = "360", .address = host.address});
    };
    const ADDEDPRINTER first = add(left), second = add(right);
    std::ofstream(server.root / "pool") << R"({"members": [{"key": ")" << first.name << R"("}, {"key": ")"
                                        << second.name << R"("}]})";
    server.client("add pool Both <" + (server.root / "pool").string());
    std::ofstream(server.root / "page.ps") << ADDEDPRINTER::small_page;
    const auto printPages = [&] {
        for (int page = 0; page < 4; ++page)
            server.client("print --no-wait --to Both " + (server.root / "page.ps").string());
    };

    left.switchOff();
    printPages();  // half of them go there, since nobody knows yet
    EXPECT_TRUE(waitUntil([&] { return right.received(9100).size() == 4; })) << server.client("jobs");

    switchOn(left, error);
    EXPECT_TRUE(waitUntil([&] { return server.client("printer " + first.name).find("error") != std::string::npos; }));
    printPages();
    EXPECT_TRUE(waitUntil([&] { return right.received(9100).size() == 8; })) << server.client("jobs");
    EXPECT_TRUE(left.received(9100).empty());

    for (const std::string& name : {first.name, second.name}) {
        server.client("set media " + name + " sheet_width=20 sheet_height=20");
        server.client("set pagesetup " + name + " nesting=on");
    }
    const auto waitsToShareASheet = [&](const ADDEDPRINTER& printer) {
        return waitUntil([&] { return linesWith(server.client("jobs nest"), "waiting.* " + printer.name + " ") == 4; });
    };
    printPages();
    EXPECT_TRUE(waitsToShareASheet(second)) << server.client("jobs");
    left.switchOff();
    switchOn(left, idle);
    EXPECT_TRUE(waitUntil([&] { return server.client("printer " + first.name).find("error") == std::string::npos; }));
    server.client("switch " + second.name + " off");
    EXPECT_TRUE(waitsToShareASheet(first)) << server.client("jobs");
    server.client("flush " + first.name);
    EXPECT_TRUE(waitUntil([&] { return left.received(9100).size() == 1; })) << server.client("jobs");
}

// Paper runs out in the middle of a page. Another printer has no power, and tells no status anyway.
TEST(SilentPrinters, keepOnlyThePageThatTheyHaveBegunWith)
{
    const SHORTPAUSES pauses(20);
    NETWORK network;
    if (!network.works()) GTEST_SKIP() << NETWORK::missing;
    std::atomic<bool> has_paper = true, has_printed = false;
    SCRIPTEDPRINTER left(network), right(network), old(network);
    const auto received = [](const SCRIPTEDPRINTER& printer) { return printer.received(9100).size(); };
    std::atomic<std::size_t> most_of_right = 4;  // pages: then it rests in the middle of the next one
    const auto takePages = [&](SCRIPTEDPRINTER& printer) {
        printer.onConnection(9100, [&](PRINTERCONNECTION& peer) {
            peer.read(1000);
            if (&printer == &left && !has_printed.exchange(true)) has_paper = false;
            while (&printer == &left && !has_paper && printer.pause(10ms)) {}
            while (&printer == &right && received(right) >= most_of_right && printer.pause(10ms)) {}
            peer.readToEnd();
            printer.pause(500ms);
        });
    };
    left.onDatagram(161, [&](const std::string& request) {
        constexpr int error_state = 0, idle = 4, paper_out = 6;
        const std::string status = has_paper ? statusRecord(1, {idle}) + statusRecord(25, {0, 0, 0, 0, 0}, "unknown")
                                             : statusRecord(1, {error_state}) + statusRecord(2, {paper_out}) +
                                                   statusRecord(25, {0, 0, 0, 0, 0}, "page");
        const bool asks_for_status = request.find(epson::PRINTER_STATUS.object_id) != std::string::npos;
        return snmpAnswer(request, asks_for_status ? '\0' + statusReply(status) : "name");
    });
    takePages(left);
    takePages(right);
    INSTALLATION server;
    server.useTestClock();
    server.start();
    const auto add = [&](const SCRIPTEDPRINTER& host) {
        return ADDEDPRINTER(server, "vez-adevi-va-r9000", {.resolution = "360", .address = host.address});
    };
    const ADDEDPRINTER first = add(left), second = add(right), third = add(old);
    for (const std::string& name : {second.name, third.name})
        server.client("set printer " + name + " status_monitor=off");
    const auto addPool = [&](const std::string& name, const ADDEDPRINTER& other) {
        std::ofstream(server.root / "pool")
            << R"({"members": [{"key": ")" << second.name << R"("}, {"key": ")" << other.name << R"("}]})";
        server.client("add pool " + name + " <" + (server.root / "pool").string());
    };
    addPool("WithoutPaper", first);
    addPool("WithoutPower", third);
    int pages = 0;
    const auto print = [&](const std::string& pool, int count) {
        std::string files;
        for (const int end = pages + count; pages < end; ++pages) {
            files += ' ' + (server.root / std::to_string(pages)).string() + ".ps";
            std::ofstream(server.root / (std::to_string(pages) + ".ps"))  // more than the buffers on the way hold
                << "%!PS\n<</PageSize[144 144]>>setpagedevice " << pages + 1
                << " srand 0 1 20000 {pop rand 100 mod 100 div rand 100 mod 100 div rand 100 mod 100 div 0 setcmykcolor"
                   " rand 144 mod rand 144 mod 2 2 rectfill} for showpage\n";
        }
        server.client("print --no-wait --to " + pool + files);
    };

    print("WithoutPaper", 4);
    EXPECT_TRUE(waitUntil([&] { return received(right) == 3; })) << server.client("jobs");
    EXPECT_EQ(received(left), 0u);
    print("WithoutPaper", 6);
    EXPECT_TRUE(waitUntil([&] { return received(right) > 3; }));
    const std::string stands = second.name + " has taken no data since ";
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs print").find(stands) != std::string::npos; }))
        << "who finds it resting learns where to look: " << server.client("jobs print");
    has_paper = true;
    EXPECT_TRUE(waitUntil([&] { return received(left) > 1; })) << "it has paper again, and the other one much to do";
    most_of_right = 100;
    EXPECT_TRUE(waitUntil([&] { return received(left) + received(right) == 10; })) << server.client("jobs");

    print("WithoutPower", 2);
    EXPECT_TRUE(waitUntil([&] { return received(left) + received(right) == 12; })) << server.client("jobs");
    most_of_right = received(right) + 1;
    print("WithoutPower", 6);
    takePages(old);
    EXPECT_TRUE(waitUntil([&] { return received(old) > 0; })) << "it has power again";
    most_of_right = 100;
    EXPECT_TRUE(waitUntil([&] { return received(left) + received(right) + received(old) == 18; }))
        << server.client("jobs");
    std::set<std::string> different;
    for (const SCRIPTEDPRINTER* const printer : {&left, &right, &old})
        for (const std::string& page : printer->received(9100)) different.insert(page);
    EXPECT_EQ(different.size(), 18u);
}
