/*
 * Checks how status documents become a PRINTERSTATUS, first by calling readStatusDocument directly
 * and then through a monitor that polls a scripted printer over HTTP. The monitor tests share a
 * frame: they enter the kit's directory, open the database, start the monitor, wait for a signal
 * from a handler or callback, and destroy the monitor before they look at the results. Only then
 * do they close the database and leave the directory.
 */
#include "libs/libkx_hp/status.h"

#include "libs/libkx_hp/monitor.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/standins.h"

#include "kxlib/store/store.h"

#include <future>
#include <gmock/gmock.h>

using namespace hpraster;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

std::string statusDocument()
{
    std::ostringstream text;
    text << std::ifstream(KX_SOURCE "/libs/libkx_hp/testing/open_status.xml").rdbuf();
    return text.str();
}

// The separator lets one comparison check the number, the order and the text of the lines.
std::string joined(const std::vector<PRINTERSTATUSLINE>& lines)
{
    std::string text;
    for (const PRINTERSTATUSLINE& line : lines) text += (text.empty() ? "" : "|") + line.text;
    return text;
}

TEST(HpStatus, tellsOfPrinterInksHeadsAndPaper)
{
    const std::string document = statusDocument();
    PRINTERSTATUS status;
    ASSERT_TRUE(readStatusDocument(KXXmlRead(document), "10.0.0.9", status));
    EXPECT_EQ(status.state, PRINTERSTATE_SLEEPING);
    // The %s in the product's name has to come through unchanged. The document's serial and
    // product numbers don't appear, as a fact that is absent gets no line.
    EXPECT_EQ(joined(status.infos), "Product_Name : Heron %s|FW_Version : 7.2|Address : 10.0.0.9|Status : Sleeping|"
                                    "Roll Loaded : Plain, 609.60 mm x 25.40 mm|Sheet Loaded : Gloss, 254.00 mm");
    EXPECT_EQ(joined(status.warnings), "Matte black cartridge is low|Almost out of paper Roll, Plain");
    EXPECT_EQ(joined(status.errors), "Yellow printhead needs replacing");
    // The 10 is the level in percent and the 300 the capacity. Violet has no capacity, so its
    // level stays 0 and its state unknown.
    EXPECT_THAT(status.inks, ElementsAre(PRINTERINKINFO{"Matte black", "", BAND_BLACK, INK_LOW, 10, 300},
                                         PRINTERINKINFO{"Violet", "", BAND_BLUE, INK_UNKNOWN, 0, 0}));

    // Cuts the document at each length short of its last '>'. None of these beginnings may pass as
    // a status, however much of the printer they already describe.
    for (std::size_t length = 0; length < document.rfind('>'); ++length)
        ASSERT_FALSE(readStatusDocument(KXXmlRead(std::string(document, 0, length)), "10.0.0.9", status)) << length;
}

// The codes are sums of bits: 1032 is 1024 and 8, 3072 is 1024 and 2048, and 132 is 128 and 4,
// which fall into different severities and so give two lines. 8192 lies above the named bits, and
// "none" reads as 0.
TEST(HpStatus, aCartridgeCodeIsOneFaultOrASetOfThem)
{
    // clang-format off
    const struct { const char *code, *error, *warning; PRINTERINKSTATE state; } cases[] = {
        {"1024", "",                                                  "Red cartridge is not a HP cartridge", INK_UNKNOWN},
        {"1032", "", "Red cartridge is low, cartridge is not a HP cartridge",                                INK_UNKNOWN},
        {"3",    "Red cartridge is not installed, cartridge is empty", "",                                   INK_EMPTY},
        {"3072", "", "Red cartridge is not a HP cartridge, cartridge has been altered",                      INK_UNKNOWN},
        {"8192", "Red cartridge has an unknown error",                 "",                                   INK_UNKNOWN},
        {"132",  "Red cartridge needs replacing",                      "Red cartridge has expired",          INK_REPLACE},
        {"none", "",                                                   "",                                   INK_OK},
    };
    // clang-format on
    PRINTERSTATUS status;
    // One status serves all the cases, so each also shows that the lines and the ink of the one
    // before are replaced; the last must get from INK_REPLACE back to INK_OK.
    for (const auto& c : cases) {
        // The capacity is given because without it the ink would be INK_UNKNOWN even when the code
        // holds no fault.
        const XMLELEMENT document = KXXmlRead(
            std::string("<Serviceability><Printer_Status><Cartridges><Cartridge Color='Red'><Status><Id>") + c.code +
            "</Id><Description/></Status><Capacity>300</Capacity></Cartridge></Cartridges></Printer_Status></Serviceability>");
        ASSERT_TRUE(readStatusDocument(document, "host", status));
        EXPECT_EQ(joined(status.errors), c.error) << c.code;
        EXPECT_EQ(joined(status.warnings), c.warning) << c.code;
        EXPECT_EQ(status.inks.at(0).state, c.state) << c.code;
    }
}

// Stands outside the test because the callback that counts here captures nothing. It is atomic, as
// reports come in while the test itself waits.
std::atomic<int> reports = 0;

TEST(HpMonitor, reportsOnlyWholeAnswersAndFetchesMediaUntilThatSucceeds)
{
    KITDATA kit;
    kit.set("hpldrlgl");
    // The first two calls of getMediaInformation are scripted to give 0, so the media arrive at
    // the third attempt.
    kit.set("unilib", R"({"media": "<PrinterInfo><PrintModes><PrintMode/></PrintModes></PrinterInfo>",
                          "play": [{"call": "getMediaInformation", "times": 2, "result": 0}]})");
    std::filesystem::current_path(kit.directory);
    ASSERT_EQ(KXInitDB("items", KXDB_OWNER, {}), 0);
    const SHORTPAUSES pauses(1);
    const std::string document = statusDocument(), whole = httpAnswer(document);
    // The first four must not count: a redirection, an answer cut by 9 bytes, one that isn't HTTP,
    // and a document with another root. The 202 and the two whole answers make the three reports
    // expected below.
    const std::vector<std::string> answers = {httpAnswer(document, "301 Moved"),
                                              whole.substr(0, whole.size() - 9),
                                              "nonsense\r\n\r\n",
                                              httpAnswer("<Other/>"),
                                              httpAnswer(document, "202 Accepted"),
                                              whole,
                                              whole};
    std::atomic<std::size_t> polls = 0;
    std::promise<void> all_asked;
    NETWORK network;
    SCRIPTEDPRINTER printer(network);
    printer.onHttp(80, [&](const HTTPREQUEST& request) {
        EXPECT_EQ(request.path, "/hp/device/webAccess/open_status.xml");
        const std::size_t poll = polls++;
        if (poll < answers.size()) return answers[poll];
        // Only the request after the last answer sets the promise, which would throw if set twice.
        // By then the monitor has dealt with every scripted answer, and the long pause keeps
        // further polls from adding to the counts.
        if (poll == answers.size()) all_asked.set_value();
        printer.pause(600s);
        return std::string();
    });

    auto monitor = hpStatusMonitorCreate(
        storeNetworkPrinter(printer.address),
        [](int, const PRINTERSTATUS& status) { return reports += status.silent_since == 0; },
        [](const std::string&) { return "Heron"; });
    ASSERT_EQ(all_asked.get_future().wait_for(120s), std::future_status::ready);
    // The monitor goes first, so that it no longer works while the counts are read, the database
    // is closed and the directory changes.
    monitor.reset();
    EXPECT_EQ(reports, 3);
    // Two failed attempts and the one that succeeds: later polls open no further context.
    EXPECT_EQ(kit.calls("unilib", "createContext").size(), 3u);
    // The path is relative and is found only while the kit's directory is the current one.
    EXPECT_TRUE(std::filesystem::exists("lib/media/hp/" + printer.address + ".counter"));
    KXCloseDB();
    std::filesystem::current_path("/");
}

// Each poll is answered with 404, so the media have to be fetched without any status. The callback
// is null, which the monitor must accept.
TEST(HpMonitor, fetchesTheMediaOfAPrinterThatGivesNoStatusOnceADay)
{
    KITDATA kit;
    kit.set("hpldrlgl");
    kit.set("unilib", R"({"media": "<PrinterInfo><PrintModes><PrintMode/></PrintModes></PrinterInfo>"})");
    std::filesystem::current_path(kit.directory);
    ASSERT_EQ(KXInitDB("items", KXDB_OWNER, {}), 0);
    const SHORTPAUSES pauses(1);
    NETWORK network;
    SCRIPTEDPRINTER printer(network);
    KXEVENT polled;
    printer.onHttp(80, [&](const HTTPREQUEST&) {
        polled.post();
        return httpAnswer("<html/>", "404 Not Found");
    });
    auto monitor = hpStatusMonitorCreate(storeNetworkPrinter(printer.address), nullptr,
                                         [](const std::string&) { return "Heron"; });
    // Several polls have to pass, or a single fetch would prove nothing about the later ones.
    for (int poll = 0; poll < 4; ++poll) ASSERT_TRUE(polled.wait(120s));
    monitor.reset();
    EXPECT_EQ(kit.calls("unilib", "getMediaInformation").size(), 1u);
    EXPECT_EQ(kit.calls("unilib", "createContext").size(), 1u);
    KXCloseDB();
    std::filesystem::current_path("/");
}

// Outside the test for the same reason as the counter above: the callback captures nothing.
std::promise<PRINTERSTATUS> status_of_the_second;

// Since readStatusDocument replaces inks by position, Cyan would take the place of Red while Green
// stayed behind. The monitor has to drop the old list when the serial number changes.
TEST(HpMonitor, forgetsTheInksOfAPrinterWhoseAddressAnotherHasNow)
{
    KITDATA kit;
    std::filesystem::current_path(kit.directory);
    ASSERT_EQ(KXInitDB("items", KXDB_OWNER, {}), 0);
    const SHORTPAUSES pauses(1);
    // Gives no product name, so the serial number is the first line of information, on which the
    // callback's starts_with relies.
    const auto answer = [](const std::string& serial, const std::vector<std::string>& inks) {
        std::string cartridges;
        for (const std::string& ink : inks)
            cartridges += "<Cartridge Color='" + ink + "'><Status><Id>0</Id><Description/></Status></Cartridge>";
        return httpAnswer("<Serviceability><Current_Printer_Configuration><Serial_Number>" + serial +
                          "</Serial_Number></Current_Printer_Configuration><Printer_Status><Cartridges>" + cartridges +
                          "</Cartridges></Printer_Status></Serviceability>");
    };
    NETWORK network;
    SCRIPTEDPRINTER printer(network);
    // The first request meets the old printer, and all later ones the new.
    printer.onHttp(80, [&, first = true](const HTTPREQUEST&) mutable {
        return std::exchange(first, false) ? answer("first", {"Red", "Green"}) : answer("second", {"Cyan"});
    });
    auto monitor = hpStatusMonitorCreate(
        storeNetworkPrinter(printer.address),
        [](int, const PRINTERSTATUS& status) {
            // Later polls report the second printer again, but a promise can be set only once.
            static std::once_flag once;
            if (joined(status.infos).starts_with("Serial_Number : second"))
                std::call_once(once, [&] { status_of_the_second.set_value(status); });
            return 0;
        },
        [](const std::string&) { return ""; });
    auto told = status_of_the_second.get_future();
    ASSERT_EQ(told.wait_for(120s), std::future_status::ready);
    monitor.reset();
    EXPECT_THAT(told.get().inks, ElementsAre(testing::Field(&PRINTERINKINFO::name, "Cyan")));
    KXCloseDB();
    std::filesystem::current_path("/");
}

}  // namespace
