// The link, the monitor and the downloads, with a scripted printer.

#include "kxlib/store/settings.h"
#include "libs/libkx_canon/ivec/downloads.h"
#include "libs/libkx_canon/ivec/medialib.h"
#include "libs/libkx_canon/ivec/monitor.h"
#include "libs/libkx_canon/ivec/status.h"
#include "libs/libkx_canon/testing/ivec_printer.h"
#include "libs/libkx_canon/testing/scratch.h"

#include <algorithm>
#include <regex>
#include <thread>

using namespace canon;
using namespace canon::fixture;
using namespace std::chrono_literals;
namespace fs = std::filesystem;
using Texts = std::vector<std::string>;

namespace {

const std::string model = "PRO-2000";
const std::string library_file = "lib/media/canon/PRO-2000/medialib.xml";

Texts textsOf(const std::vector<PRINTERSTATUSLINE>& lines)
{
    Texts texts;
    for (const PRINTERSTATUSLINE& line : lines) texts.push_back(line.text);
    return texts;
}

class IvecPrinter : public InScratchInstallation {
protected:
    int update(const ABORTFLAG* abort = nullptr)
    {
        // Each call opens its own link and takes the printer's current serial number, so a test
        // can turn it into another printer between two calls.
        HTTP_KX link(printer.scripted.address, abort);
        return ivecUpdateMediaLibrary(link, model, printer.serial_number);
    }

    // The names of a printer's stored media.
    static Texts storedMedia(const std::string& serial_number = "SN1")
    {
        IVECMedialib library;
        library.setSerialNumber(serial_number);
        // The result is ignored: before the first save the list is simply empty, which lets tests
        // wait for papers to appear.
        library.open(model);
        Texts names;
        for (const IVECMedia& medium : library.supportedMedia()) names.push_back(medium.name);
        return names;
    }

    static void changeLibrary(const char* pattern, const char* replacement)
    {
        // Every match in the file is replaced, not just the first.
        const std::string changed = std::regex_replace(fileContent(library_file), std::regex(pattern), replacement);
        std::ofstream(library_file) << changed;
    }
    // Gives all records an old time stamp, so that the list counts as stale without any waiting.
    static void letADayPass() { changeLibrary("updated=\"[0-9]+\"", "updated=\"1000\""); }

    // From now on the printer takes a command, answers its first poll with these bytes, and hangs up.
    void answerOnlyWith(std::function<std::string()> bytes)
    {
        printer.scripted.switchOff();
        printer.scripted.onConnection(80, [bytes](PRINTERCONNECTION& peer) {
            // The command is sent in chunks, and this is how its last chunk ends. Its
            // acknowledgement must be written before the link asks for the reply.
            peer.readThrough("\r\n0\r\n\r\n");
            peer.write(httpAnswer(""));
            peer.readThrough("\r\n\r\n");
            peer.write(bytes());
        });
    }

    // Must stand before the printer, which is built on it and has to be destroyed first.
    NETWORK network;
    IVECPRINTER printer{network};
};

}  // namespace

TEST_F(IvecPrinter, theMonitorReportsTheStatusAndFetchesTheMedia)
{
    // The callback captures nothing and can therefore reach only static variables. The counter is
    // set to 0 by hand because it would outlive a repeated run.
    static PRINTERSTATUS status;
    static std::atomic<int> polls;
    polls = 0;
    const SHORTPAUSES pauses(1);
    const int id = storeNetworkPrinter(printer.scripted.address);
    const auto keep = [](int, const PRINTERSTATUS& reported) {
        status = reported;
        return ++polls;
    };
    auto monitor = ivecStatusMonitorCreate(id, keep, 330);
    const auto has_all = [] { return polls >= 2 && IVECMedialib::hasICC("plain.icc", model); };  // the last profile
    // Gives up after 6000 waits of 10 ms, about a minute, and lets the checks below report what is
    // lacking.
    for (int wait = 0; !has_all() && wait < 6000; ++wait) std::this_thread::sleep_for(10ms);
    // The callback writes status from the monitor's side without a lock, so the monitor has to end
    // before status is read.
    monitor.reset();

    EXPECT_EQ(status.printer_id, id);
    EXPECT_EQ(status.state, PRINTERSTATE_SLEEPING);
    // 330 is the default capacity passed above and appears where the printer reports none; matte
    // black has its own 700.
    EXPECT_EQ(status.inks, (std::vector<PRINTERINKINFO>{{"Cyan", "", BAND_CYAN, INK_LOW, 10, 330},
                                                        {"Magenta", "", BAND_MAGENTA, INK_UNKNOWN, 0, 330},
                                                        {"Matte Black", "", BAND_BLACK, INK_OK, 0, 700},
                                                        {"Yellow", "", BAND_YELLOW, INK_OK, 55, 330},
                                                        {"Maintenance cartridge", "", BAND_UNKNOWN, INK_OK, 70, 0}}));
    EXPECT_EQ(textsOf(status.warnings), (Texts{"Ink tank is running low.", "Cyan low ink"}));
    EXPECT_EQ(textsOf(status.infos),
              (Texts{"Status : sleep", "Upper roll : 1.50 m remaining", "Model : PRO-2000 series",
                     "Serial Number : SN1", "Address : " + printer.scripted.address, "Firmware version : 1.2", " ",
                     "Accumulated ink usage", "    Photo Gray : 12.5 ml"}));
    EXPECT_EQ(storedMedia(), (Texts{"Plain Paper", "Glossy Photo"}));
    EXPECT_EQ(fileContent("lib/media/canon/PRO-2000/icc/glossy.icc"), IVECPRINTER::profileOf(glossy_photo));
    IVECMedialib library;
    library.open(model);
    Texts types;
    // The stored record must hold one medium element for each of the three ways of printing, in
    // this order.
    for (const XMLELEMENT& medium : library.findMedia("Plain Paper").all("medium"))
        types.push_back(medium.attribute("type"));
    EXPECT_EQ(types, (Texts{"abwp", "contone", "halftone"}));
}

TEST_F(IvecPrinter, requestsAreExactAndPassAStrictParser)
{
    {
        // The block ends the link, so its connections are closed before the received bytes are
        // examined.
        HTTP_KX link(printer.scripted.address, nullptr);
        ASSERT_TRUE(ivecGetDeviceInfo(link));
        ASSERT_EQ(ivecUpdateMediaLibrary(link, model, "SN1"), 0);
    }
    printer.scripted.switchOff();
    Texts connections = printer.scripted.received(80);
    ASSERT_EQ(connections.size(), 2u) << "one for each path";
    // The order in which the connections are listed doesn't matter here; sorting puts the one
    // compared below in front.
    std::ranges::sort(connections);
    const std::string target = " /canon/ij/command2/port1 HTTP/1.1\r\nHost: " + printer.scripted.address + "\r\n";
    // The chunk length fb is hexadecimal for 251, the bytes from the XML declaration through the
    // closing cmd tag. A change to that text needs a new length too.
    const std::string first =
        "POST" + target +
        "Content-Type: application/octet-stream\r\nTransfer-Encoding: chunked\r\nConnection: Keep-Alive\r\n"
        "X-CHMP-Version: 1.0.0\r\n\r\nfb\r\n<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n"
        "<cmd xmlns:ivec=\"http://www.canon.com/ns/cmd/2008/07/common/\">\n <ivec:contents>\n"
        "  <ivec:operation>GetCapability</ivec:operation>\n  <ivec:param_set servicetype=\"device\"> </ivec:param_set>\n"
        " </ivec:contents>\n</cmd>\r\n0\r\n\r\nGET" +
        target + "Connection: Keep-Alive\r\nContent-Type: application/octet-stream\r\nX-CHMP-Version: 1.0.0\r\n\r\n";
    EXPECT_EQ(connections[0].substr(0, first.size()), first);
    for (const std::string& bytes : connections) {
        // The temporary stream closes at the end of the statement, so the file is complete when
        // the parser reads it.
        std::ofstream("sent") << bytes;
        EXPECT_EQ(std::system("/usr/bin/python3 " KX_SOURCE "/libs/libkx_canon/testing/strict_http.py < sent"), 0);
    }
}

TEST_F(IvecPrinter, fetchesOnlyWhatHasChangedOrIsMissing)
{
    printer.formats = "hmi3,hmi2";
    // hmi2 is fetched before hmi3, although the printer names them the other way round.
    const Texts of_glossy{"media_name glossy", "hmi2 glossy", "hmi3 glossy"};
    ASSERT_EQ(update(), 0);
    // For each of the two papers that is a name, two formats and a profile: 2 x 4 = 8.
    EXPECT_EQ(printer.takeFetched().size(), 8u);

    // The new checksum goes unnoticed while the list is fresh, but a missing profile is fetched at
    // once.
    printer.media[1].checksum = "2";
    fs::remove("lib/media/canon/PRO-2000/icc/plain.icc");
    update();
    EXPECT_EQ(printer.takeFetched(), Texts{"plain.icc"}) << "the list is fresh";
    letADayPass();
    update();
    // Only the paper with the changed checksum is fetched again, and its profile, which is already
    // there, isn't.
    EXPECT_EQ(printer.takeFetched(), of_glossy);
    EXPECT_TRUE(logged("Updated version of media Glossy Photo exists on printer"));
    letADayPass();
    changeLibrary("version=\"1.0\" updated", "version=\"0.9\" updated");
    update();
    // Another version makes all records out of date, but not the profiles: 2 x 3 = 6.
    EXPECT_EQ(printer.takeFetched().size(), 6u);

    printer.serial_number = "SN2";
    printer.media = {glossy_photo};
    update();
    EXPECT_EQ(storedMedia("SN2"), Texts{"Glossy Photo"}) << "a second printer needn't wait for a day";
    // Saving the list of one printer must not touch that of another.
    EXPECT_EQ(storedMedia("SN1").size(), 2u);
}

TEST_F(IvecPrinter, aBrokenTransferKeepsTheStoredRecords)
{
    update();
    letADayPass();
    // In this order the connection breaks after a new paper has been fetched, in the middle of a
    // changed one, and before another new one.
    printer.media = {
        {"first", "First", "PBK"}, {"plain", "Renamed", "PBK", "2"}, {"late", "Late", "PBK"}, glossy_photo};
    printer.hangs_up_at = "hmi2 plain";
    EXPECT_EQ(update(), -1);
    // The new first paper is kept, the changed one keeps its former record and name, the late one
    // is still lacking, and the unchanged one stays.
    EXPECT_EQ(storedMedia(), (Texts{"First", "Plain Paper", "Glossy Photo"}));
    EXPECT_TRUE(logged("Failed to retrieve contone printmode data from printer for media " + plain_paper.id()));
    EXPECT_TRUE(IVECMedialib::hasICC("first.icc", model)) << "the link has recovered";

    printer.hangs_up_at = "";
    printer.takeFetched();
    EXPECT_EQ(update(), 0) << "the next poll goes on";
    EXPECT_EQ(storedMedia(), (Texts{"First", "Renamed", "Late", "Glossy Photo"}));
    // What was fetched before the break isn't asked for again.
    EXPECT_EQ(std::ranges::count(printer.takeFetched(), "media_name first"), 0);
}

TEST_F(IvecPrinter, aPaperThatThePrinterCannotGiveKeepsNoOtherAway)
{
    // One of the formats is lacking for plain paper, so the paper isn't offered at all, but the
    // update goes on to the next one.
    printer.gives_nothing_for = "hmi3 plain";
    EXPECT_EQ(update(), -1);
    EXPECT_EQ(storedMedia(), Texts{"Glossy Photo"});
    IVECMedialib library;
    library.open(model);
    // The paper isn't offered, yet it must remain among the listed ones, or it would look as if
    // the printer no longer had it.
    EXPECT_TRUE(findListed({plain_paper.id(), plain_paper.name}, library.listedPapers()))
        << "jobs of before may print on it";
    printer.gives_nothing_for = "";
    EXPECT_EQ(update(), 0);
    EXPECT_EQ(storedMedia(), (Texts{"Plain Paper", "Glossy Photo"}));
}

// Whoever adds it hurries the server meanwhile.
TEST_F(IvecPrinter, givesItsPapersAsSoonAsItHasWokenUp)
{
    static std::atomic<int> polls;
    polls = 0;
    const SHORTPAUSES pauses(100);
    printer.is_waking_up = true;
    const int id = storeNetworkPrinter(printer.scripted.address);
    const auto monitor = ivecStatusMonitorCreate(
        id, [](int, const PRINTERSTATUS&) { return ++polls; }, 330);
    // Waits up to 30 seconds. The library may be read while the monitor writes it, which relies on
    // a save replacing the file as a whole.
    for (int wait = 0; wait < 3000 && storedMedia().empty(); ++wait) {
        STATUSMONITOR::hurry(id);
        // More than ten polls pass before the printer wakes up, so the monitor must cope with a
        // long run without papers and still fetch them soon afterwards.
        if (polls > 10) printer.is_waking_up = false;
        std::this_thread::sleep_for(10ms);
    }
    EXPECT_EQ(storedMedia().size(), 2u);
}

TEST_F(IvecPrinter, aUserNeedNotWaitForNewPapers)
{
    static std::atomic<int> polls;
    polls = 0;
    const SHORTPAUSES pauses(1);
    printer.media = {plain_paper};
    const int id = storeNetworkPrinter(printer.scripted.address);
    auto monitor = ivecStatusMonitorCreate(
        id, [](int, const PRINTERSTATUS&) { return ++polls; }, 330);
    const auto waitFor = [&](const Texts& papers) {
        for (int wait = 0; wait < 3000 && storedMedia() != papers; ++wait) std::this_thread::sleep_for(10ms);
        // Compared once more after the loop, so the result is right whether the papers came or the
        // time ran out.
        return storedMedia() == papers;
    };
    ASSERT_TRUE(waitFor({"Plain Paper"}));
    // The printer is switched off while its media are changed, because it reads them as it
    // answers.
    printer.scripted.switchOff();
    printer.media = {plain_paper, glossy_photo};
    printer.switchOn();
    // Three more polls give the monitor the chance to fetch the list, so finding it unchanged
    // afterwards means something.
    for (const int before = polls; polls < before + 3;) std::this_thread::sleep_for(10ms);
    EXPECT_EQ(storedMedia(), Texts{"Plain Paper"}) << "the list is fresh for a day";
    // The request overrides the freshness of the list, and the running monitor takes it up.
    EXPECT_EQ(ivecRequestMedia(id), 0);
    EXPECT_TRUE(waitFor({"Plain Paper", "Glossy Photo"}));
    monitor.reset();
}

// One printer may be set up twice, and then has two monitors.
TEST_F(IvecPrinter, everyoneWhoAsksAtOnceGetsTheOwnAnswers)
{
    std::atomic<int> answers = 0;
    std::vector<std::jthread> monitors;
    for (int monitor = 0; monitor < 4; ++monitor)
        monitors.emplace_back([&, monitor] {
            for (int i = 0; i < 25; ++i) {
                HTTP_KX link(printer.scripted.address, nullptr);
                // Odd threads ask for the formats and even ones for the device, and an answer
                // counts only if it is of the kind asked for. A reply that went to the wrong
                // thread would thus lower the sum.
                answers += monitor % 2 ? bool(ivecGetMediaFormats(link).child("ivec:ReceiveData"))
                                       : !modelOfDevice(ivecGetDeviceInfo(link)).empty();
            }
        });
    // Destroying the threads joins them, so the count is final: 4 threads x 25 questions = 100.
    monitors.clear();
    EXPECT_EQ(answers, 100);
}

TEST_F(IvecPrinter, namesFromThePrinterStayInTheirDirectory)
{
    // Four steps up from the model's icc directory lead to lib, so an unchecked name would create
    // lib/escaped.icc.
    printer.media = {{"../../../../escaped", "Liar", "PBK"}};
    // The refused profile doesn't make the update fail.
    EXPECT_EQ(update(), 0);
    EXPECT_TRUE(logged("Failed to save icc profile ../../../../escaped.icc"));
    HTTP_KX link(printer.scripted.address, nullptr);
    // The model becomes part of a path as well, so names that lead upwards are refused before
    // anything is stored.
    for (const char* name : {"..", "../x", "lib/media/canon/../x"})
        EXPECT_EQ(ivecUpdateMediaLibrary(link, name, "SN1"), -1);
    Texts files;
    // The search covers the whole installation, so a profile that had landed in another of its
    // directories would be found too.
    for (const auto& entry : fs::recursive_directory_iterator("."))
        if (entry.path().extension() == ".icc" || entry.path().extension() == ".xml") files.push_back(entry.path());
    EXPECT_EQ(files, Texts{"./" + library_file});
}

TEST_F(IvecPrinter, aPrinterThatIsOffOrLiesLeavesTheLibraryAlone)
{
    update();
    letADayPass();
    // Compared byte for byte at the end, so no failure in between may have rewritten the file.
    const std::string before = fileContent(library_file);
    const std::string formats = ivecReply("media", element("ReceiveData", element("support_data_format", "hmi2")));
    // In turn: an HTTP error, a length refused from the header alone, a reply with a document
    // type, and a printer that answers whatever it is asked with its formats and so never lists
    // its papers.
    const struct {
        std::string answer, message;
    } cases[] = {
        {httpAnswer("", "404 Not Found"), "HTTP error 404"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 4000000000\r\n\r\n", "too large"},
        {httpAnswer("<!DOCTYPE cmd>" + formats.substr(formats.find("<cmd"))), "did not list its media"},
        {httpAnswer(formats, "200 OK", "Connection: close\r\n"), "did not list its media"},
    };
    for (const auto& c : cases) {
        // Emptying the log ensures that the message found belongs to this case.
        fs::resize_file("log", 0);
        answerOnlyWith([answer = c.answer] { return answer; });
        EXPECT_EQ(update(), -1) << c.answer;
        EXPECT_TRUE(logged(c.message)) << c.answer;
    }
    printer.scripted.switchOff();
    EXPECT_EQ(update(), -1);
    EXPECT_TRUE(logged("Connection failed to " + printer.scripted.address + " management port"));
    EXPECT_EQ(fileContent(library_file), before);
}

TEST_F(IvecPrinter, anAnswerThatIsCutOffFailsAndTheNextCommandConnectsAgain)
{
    const std::string whole =
        httpAnswer(ivecReply("print", element("status", "idle")), "200 OK", "Connection: Close\r\n");
    // The counter is shared because the function is copied, and a counter of its own in each copy
    // would start again at 0. Each connection gets one byte more than the one before.
    answerOnlyWith([whole, size = std::make_shared<std::atomic<int>>()] { return whole.substr(0, (*size)++); });
    HTTP_KX link(printer.scripted.address, nullptr);
    // Cuts the answer at every length from 0 up. The last two rounds ask for the whole and for one
    // byte more, which substr limits to the whole, so both must succeed over the same link that
    // failed until then.
    for (std::size_t size = 0; size < whole.size() + 2; ++size) {
        EXPECT_EQ(bool(ivecGetStatus(link)), size >= whole.size()) << size;
        EXPECT_EQ(link.error, size < whole.size()) << size;
    }
}

TEST_F(IvecPrinter, aSlowPrinterIsGivenUpAndAStopEndsTheWait)
{
    printer.scripted.switchOff();
    // The printer reads all that is sent but never answers, so only the time limit ends the wait.
    printer.scripted.onConnection(80, [](PRINTERCONNECTION& peer) { peer.readToEnd(); });
    HTTP_KX link(printer.scripted.address, nullptr);
    link.queryTime = 10ms;
    EXPECT_FALSE(ivecGetStatus(link));
    EXPECT_TRUE(link.error && logged("socket error"));

    // This one is never ready.
    ABORTFLAG stop = 0;
    printer.scripted.switchOff();
    printer.scripted.onHttp(80, [&, polls = 0](const HTTPREQUEST&) mutable {
        // The stop comes from within the fourth request, while the update is waiting for a printer
        // that always answers that it has nothing yet.
        if (++polls == 4) KXAbort(stop);
        return httpAnswer("", "204 No Content");
    });
    EXPECT_EQ(update(&stop), -1);
    EXPECT_TRUE(stop);
    // An update that was stopped must not leave a library behind.
    EXPECT_FALSE(fs::exists(library_file));
    // The script refers to the local stop flag, so it has to end before the flag goes out of
    // scope; the printer itself lives longer.
    printer.scripted.switchOff();
}

using IvecStatus = InScratchInstallation;

TEST_F(IvecStatus, detailsBecomeLinesByTheirSeverity)
{
    const struct {
        const char *severity, *code, *line;
        // A pointer to the member in which the line is expected, so that one loop can check
        // errors, warnings and infos.
        std::vector<PRINTERSTATUSLINE> PRINTERSTATUS::*list;
    } cases[] = {
        {"10", "1300", "Service call required to repair printer.", &PRINTERSTATUS::errors},
        {"20", "100a", "Roll paper is not loaded (Upper roll).", &PRINTERSTATUS::errors},
        {"30", "1210", "The Ink tank cover is open.", &PRINTERSTATUS::warnings},
        {"", "D103", "Printer is busy.", &PRINTERSTATUS::infos},
        {"20", "1abc", "Code 1ABC", &PRINTERSTATUS::errors},
        {"20", "none", nullptr, &PRINTERSTATUS::errors},
    };
    // Severities 10 and 20 give errors, 30 a warning and an empty one an info. An unknown code is
    // shown in capitals, and "none" yields no line and the result false.
    for (const auto& c : cases) {
        const std::string item = element("item", element("severity", c.severity) + element("error_code", c.code));
        const XMLELEMENT reply =
            KXXmlRead(element("param_set", element("status_detail", "x") + element("status_detail_list", item)));
        PRINTERSTATUS status;
        EXPECT_EQ(processPrinterStatus(status, reply, 0, {}), c.line != nullptr);
        EXPECT_EQ(textsOf(status.*c.list), c.line ? Texts{c.line} : Texts{});
    }
}

TEST_F(IvecStatus, lengthsFollowTheUnitsAndTheInkListGrows)
{
    KXPutSystemSettings({.units = UNITS_FEET});
    const XMLELEMENT reply = KXXmlRead(element("param_set", usualStatus()));
    PRINTERSTATUS status;
    ASSERT_TRUE(processPrinterStatus(status, reply, 0, {}));
    // 1.50 m is 59.06 inches; 48 of them make 4 feet, and 11 whole ones remain. With no input bins
    // given, the roll goes by its code.
    EXPECT_EQ(status.infos.back().text, "P01 : 4 ft 11 in remaining");
    const std::vector<PRINTERINKINFO> inks = status.inks;
    EXPECT_EQ(inks.size(), 5u);
    EXPECT_EQ(inks.at(1).state, INK_UNKNOWN) << "it has no level";
    // A status may come with a list of another length: 4 entries must grow to 5 and 6 must shrink
    // to 5, with no entry left over.
    for (const std::size_t before : {4, 6}) {
        status.inks.resize(before);
        EXPECT_TRUE(processPrinterStatus(status, reply, 0, {}));
        EXPECT_EQ(status.inks, inks);
    }
}
