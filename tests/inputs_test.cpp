// Printing by the programs that shops use: each is the real one from Debian, and started here.
#include "tests/support/avahi.h"
#include "tests/support/hung_drive.h"
#include "tests/support/ipp.h"
#include "tests/support/peers.h"
#include "tests/support/sanitizer.h"
#include "tests/support/shop.h"
#include "tests/support/talk.h"

#include <csignal>
#include <gtest/gtest.h>
#include <list>
#include <map>
#include <set>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using namespace std::string_literals;

namespace {

#define EXPECT_RUNS(COMMAND)                                           \
    if (const SHELLRESULT result = shell(COMMAND); result.status != 0) \
    ADD_FAILURE() << (COMMAND) << '\n' << result.output

// Of no known kind, and no part of it like another.
std::string plot(std::size_t size)
{
    std::string text;
    while (text.size() < size) text += "plot " + std::to_string(text.size()) + '\n';
    return text.substr(0, size);
}

std::string write(const fs::path& path, const std::string& content)
{
    std::ofstream(path, std::ios::binary) << content;
    return KXShellWord(path);
}

// As the CUPS scheduler calls it. Without a file it reads the document from its input.
std::string backend(const std::string& uri, const std::string& title)
{
    const std::string name = uri.substr(0, uri.find(':'));
    return "env DEVICE_URI=" + KXShellWord(uri) +
           " CONTENT_TYPE=application/octet-stream FINAL_CONTENT_TYPE=application/octet-stream timeout 60 "
           "/usr/lib/cups/backend/" +
           name + " 1 anna " + KXShellWord(title) + " 1 '' 3>/dev/null 4</dev/null ";
}

std::string ippUri(const SHOP& shop, const std::string& queue)
{
    return "ipp://127.0.0.1:" + std::to_string(shop.ipp_port) + "/printers/" + queue;
}

long statusOfProcess(int process, const std::string& field)
{
    const std::string status = contentOf("/proc/" + std::to_string(process) + "/status");
    return std::stol(status.substr(status.find(field) + field.size()));
}

std::size_t spooledFiles(const SHOP& shop)
{
    return static_cast<std::size_t>(std::ranges::count_if(fs::recursive_directory_iterator(shop.root / "spool"),
                                                          [](const auto& entry) { return entry.is_regular_file(); }));
}

}  // namespace

TEST(RawPort, netcatAndCupsPrint)
{
    SHOP shop;
    const unsigned port = shop.port + 7;
    const DBASEFILEINFO proof = shop.publish("Proof A3", INPUT_TCP, port);
    const std::string large = plot(3000000), netcat = "nc -N 127.0.0.1 " + std::to_string(port) + " <";
    EXPECT_RUNS(netcat + "/dev/null");
    EXPECT_RUNS(netcat + write(shop.root / "stray", "POST /printers/x HTTP/1.1\r\nHost: x\r\n\r\n"));
    EXPECT_RUNS(netcat + write(shop.root / "large", large));
    EXPECT_RUNS(backend("socket://127.0.0.1:" + std::to_string(port), "Poster") +
                write(shop.root / "page.ps", SHOP::small_page));

    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_PRINT, 2);
    ASSERT_EQ(jobs.size(), 2u) << shop.log();
    EXPECT_TRUE(shop.documentOf(jobs[0]) == large);
    EXPECT_EQ(jobs[0].size, large.size());
    EXPECT_EQ(jobs[0].pagesetup_key, proof.key);
    EXPECT_FALSE(jobs[1].inputfilter_file_name.empty()) << "PostScript is drawn";
    EXPECT_TRUE(shop.ids(QUEUE_SPOOL).empty()) << "silence and a stray request leave no job";

    TALK endless(port);
    endless.send("begun");
    shop.connection->ask(KXLP_CANCEL_JOBS, {PACKETITEM::make<TYPE_JOBIDLIST>({{shop.jobs(QUEUE_SPOOL, 1).at(0).id}})});
    EXPECT_TRUE(waitUntil([&] { return !endless.send(large); }, 30s)) << "a cancelled job takes no more";

    shop.publish("Clash", INPUT_TCP, shop.port);
    EXPECT_NE(shop.log().find("cannot be used for pagesetup Clash"), std::string::npos);
}

TEST(Ipp, passesTheTestsOfIpptool)
{
    SHOP shop;
    shop.publish("Größe A3", INPUT_DROP_FOLDER1);
    const std::string uri = ippUri(shop, "Gr%C3%B6%C3%9Fe%20A3"),
                      tool = "ipptool -tv -f " + write(shop.root / "page.ps", SHOP::small_page) + ' ';
    EXPECT_RUNS(tool + uri + " get-printer-attributes.test validate-job.test print-job.test");
    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_PRINT, 1);
    ASSERT_EQ(jobs.size(), 1u) << shop.log();
    const SHELLRESULT job = shell(tool + uri + "/17 get-job-attributes.test");
    EXPECT_EQ(job.status, 0) << job.output;
    EXPECT_NE(job.output.find("job-id (integer) = 17"), std::string::npos) << job.output;
    EXPECT_NE(shell(tool + uri + " get-printer-attributes.test")
                  .output.find(':' + std::to_string(shop.ipp_port) + "/printers/Gr%C3%B6%C3%9Fe%20A3\n"),
              std::string::npos);

    TALK browser(shop.ipp_port);
    browser.send("GET / HTTP/1.1\r\nContent-Length: 5\r\n\r\nbody GET /printers/x.PPD HTTP/1.1\r\n\r\n");
    EXPECT_RUNS("cupstestppd " + write(shop.root / "got.ppd", TALK::bodyOf(browser.answer())));
}

TEST(Ipp, cupsKnowsThePrintersSheetAndLeavesCopiesOnBothSidesToTheServer)
{
    SHOP shop;
    shop.client("addprinter Office WF-C869R");
    shop.client("settings media Office 'Sheet size=Letter'");
    for (const char* const name : {"First", "Second"}) {
        shop.client("copy pagesetup Office "s + name);
        shop.client("set pagesetup "s + name + " duplex=on");
    }
    shop.client("copy pagesetup Office Half");
    shop.client("set pagesetup Half x_scale=50% y_scale=50%");
    for (const auto& [pool, other] : {std::pair("Both", "Second"), std::pair("Mixed", "Office")})
        shop.add<TYPE_PAGESETUPPOOL>(pool, {.inputs = INPUT_DROP_FOLDER1,
                                            .members = {{.key = shop.find(TYPE_PAGESETUP, "First").key},
                                                        {.key = shop.find(TYPE_PAGESETUP, other).key}}});
    const std::string letter = KXShellWord(shop.root / "letter.pdf");
    EXPECT_RUNS("gs -q -sDEVICE=pdfwrite -o " + letter + " -c '<</PageSize[612 792]>>setpagedevice showpage showpage'");
    const struct {
        const char *what, *printer, *size, *pages, *wanted = "";  // of two copies
    } cases[] = {
        {"a roll", "Model", "595 x 842 pts (A4)\n", "4\n"},
        {"a large page on it", "Model", "792 x 1224 pts\n", "4\n", " -o PageSize=Tabloid"},
        {"a sheet", "Office", "612 x 792 pts (letter)\n", "4\n"},
        {"a page that is larger", "Office", "612 x 792 pts (letter)\n", "4\n", " -o PageSize=Tabloid"},
        {"one that is made smaller", "Half", "792 x 1224 pts\n", "4\n", " -o PageSize=Tabloid"},
        {"both sides of it", "First", "612 x 792 pts (letter)\n", "2\n"},
        {"a pool for both sides", "Both", "612 x 792 pts (letter)\n", "2\n"},
        {"a pool with a printer for one side", "Mixed", "612 x 792 pts (letter)\n", "4\n"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TALK cups(shop.ipp_port);
        cups.send("GET /printers/"s + c.printer + ".ppd HTTP/1.1\r\n\r\n");
        const std::string ppd = write(shop.root / "printer.ppd", TALK::bodyOf(cups.answer()));
        EXPECT_RUNS("cupstestppd " + ppd);
        const std::string filter = "/usr/sbin/cupsfilter -p " + ppd + " -n 2 -o collate=true" + c.wanted + ' ' + letter;
        EXPECT_EQ(shell(filter + " -m application/vnd.cups-postscript 2>/dev/null | grep -c ^%%Page:").output, c.pages);
        EXPECT_EQ(shell(filter + " -m application/vnd.cups-pdf -o print-scaling=auto-fit 2>/dev/null | pdfinfo - | "
                                 "sed -n 's/^Page size: *//p'")
                      .output,
                  c.size);
    }
    EXPECT_NE(shell("ipptool -tv " + ippUri(shop, "Office") + " get-printer-attributes.test")
                  .output.find("{media-size={x-dimension=21590 y-dimension=27940}}"),
              std::string::npos);
}

TEST(Ipp, cupsPrintsFilesAndStreams)
{
    SHOP shop;
    shop.publish("Proof A3", INPUT_DROP_FOLDER1);
    const std::string document = plot(3000000), file = write(shop.root / "plot", document),
                      uri = ippUri(shop, "Proof_A3");
    EXPECT_RUNS(backend(uri, "Poster.plt") + file);
    const SHELLRESULT piped = shell("cat " + file + " | " + backend(uri, "Piped"));
    EXPECT_EQ(piped.status, 0) << piped.output;
    EXPECT_NE(piped.output.find("Sending file using HTTP/1.1 chunking"), std::string::npos) << piped.output;
    constexpr int gives_up = 5;  // else it tries again for ever, and all later jobs wait
    EXPECT_EQ(WEXITSTATUS(shell(backend(uri, "Several.plt") + file + " " + file).status), gives_up);
    EXPECT_NE(shop.log().find("Several.plt\" from anna on "), std::string::npos);
    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_PRINT, 2);
    ASSERT_EQ(jobs.size(), 2u) << shop.log();
    for (const KXJOB& job : jobs) EXPECT_TRUE(shop.documentOf(job) == document) << job.name;
    EXPECT_TRUE(jobs[0].name.ends_with("Poster")) << jobs[0].name;
    EXPECT_TRUE(jobs[0].source.starts_with("anna on ")) << jobs[0].source;

    const std::string megabyte = plot(1 << 20), head = printJob("Proof_A3");
    const long kilobytes_before = statusOfProcess(shop.process(), "VmHWM:");
    TALK client(shop.ipp_port);
    client.send(postHead("/", head.size() + 200 * megabyte.size()) + head);
    for (int i = 0; i < 200; ++i) client.send(megabyte);
    EXPECT_EQ(ippStatus(client.answer()), 0);
    EXPECT_LT(statusOfProcess(shop.process(), "VmHWM:") - kilobytes_before, 20000) << "a document isn't held in memory";
    EXPECT_EQ(shop.jobs(QUEUE_PRINT, 3).at(2).size, 200u << 20);
}

// A print server would send it for ever by IPP, and take it for printed at a raw port.
TEST(Inputs, keepADocumentWhoseTicketIsGone)
{
    SHOP shop(SETTING_FIXED_JOBTICKETS);
    const unsigned port = shop.port + 7;
    const KXKEY_ELEMENT ticket = shop.add<TYPE_JOBTICKET>("Gone", {}).key;
    shop.client("remove ticket Gone");
    shop.change<TYPE_PAGESETUP>("Model", [&](PAGESETUP& pagesetup) { pagesetup.jobticket_key = ticket; });
    shop.publish("Proof", INPUT_TCP, port);
    const std::string page = write(shop.root / "page.ps", SHOP::small_page);
    EXPECT_RUNS(backend("socket://127.0.0.1:" + std::to_string(port), "Raw") + page);
    EXPECT_RUNS(backend(ippUri(shop, "Proof"), "Ipp") + page);
    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_AUTODETECT, 2);
    EXPECT_EQ(jobs.size(), 2u) << shop.log();
    for (const KXJOB& job : jobs)
        EXPECT_TRUE(waitUntil([&] {
            return shop.client("job " + std::to_string(job.id)).find("Unable to resolve jobticket") !=
                   std::string::npos;
        })) << job.name;
}

// Needs a disk of its own, so only a test run by root sees it.
TEST(RawPort, tellsTheSenderThatTheDiskIsFull)
{
    fs::path disk;
    SHOP shop(SETTING_PLOT_UNDETECTED | SETTING_NO_ASSET_DROP, [&](const SHOP& made) {
        fs::create_directories(made.root / "spool");
        if (::mount("tmpfs", (made.root / "spool").c_str(), "tmpfs", 0, "size=40m") == 0) disk = made.root / "spool";
    });
    if (disk.empty()) GTEST_SKIP() << "no right to mount a disk";
    const unsigned port = shop.port + 7;
    shop.publish("Proof", INPUT_TCP, port);
    const auto isTaken = [&](std::size_t size) {  // as far as the sender can tell
        const TALK sender(port);
        const bool sent = sender.send(plot(size));
        sender.finish();
        return sent && sender.endsInOrder();
    };
    EXPECT_TRUE(isTaken(1 << 20));
    EXPECT_FALSE(isTaken(60 << 20));
    EXPECT_EQ(shop.jobs(QUEUE_PRINT, 1).size(), 1u);
    EXPECT_EQ(spooledFiles(shop), 1u);
    ::umount2(disk.c_str(), MNT_DETACH);
}

TEST(Ipp, refusesWhatItCannotTake)
{
    const auto before = std::signal(SIGXFSZ, SIG_IGN);  // the server inherits it, so its writes fail as on a full disk
    SHOP shop;
    std::signal(SIGXFSZ, before);
    shop.publish("P", INPUT_DROP_FOLDER1);
    const rlimit room{8 << 20, 8 << 20};
    ASSERT_EQ(::prlimit(shop.process(), RLIMIT_FSIZE, &room, nullptr), 0);

    const std::string job = printJob("P"),
                      chunked =
                          "POST /P HTTP/1.1\r\nContent-Type: application/ipp\r\nTransfer-Encoding: chunked\r\n\r\n";
    const auto chunk = [](const std::string& data) {
        return (std::ostringstream() << std::hex << data.size()).str() + "\r\n" + data + "\r\n";
    };
    const std::string named =
        printJob("P", ippAttribute(0x36, "job-name", "\0\2de\0\6Plakat"s) + ippAttribute(0x21, "copies", "\0\0\0\3"s) +
                          ippAttribute(0x41, "long", std::string(60000, 'x')));
    const std::string pages = ippAttribute(0x33, "page-ranges", "\0\0\0\2\0\0\0\3"s),
                      all_attributes = ippAttribute(0x22, "ipp-attribute-fidelity", "\1");
    const struct {
        const char* what;
        std::string request;
        std::vector<int> statuses;
    } cases[] = {
        {"two chunks", chunked + chunk(named + "first ") + chunk("second") + "0\r\nTrailer: x\r\n\r\n", {0}},
        {"no document, twice", post("/", job) + post("/printers/P", job), {0, 0}},
        {"no room, and the connection goes on", post("/", job + plot(9 << 20)) + post("/", job), {0x0505, 0}},
        {"the address names no printer", post("/", printJob("Nobody") + "data"), {NOT_FOUND}},
        {"too many copies", post("/P", printJob("P", ippAttribute(0x21, "copies", "\0\0\3\xe8"s)) + "data"), {0x040B}},
        {"as many pages", post("/P", printJob("P", ippAttribute(0x21, "job-impressions", "\0\0\3\xe8"s))), {0}},
        {"some pages, which don't count", post("/P", printJob("P", pages)), {1}},
        {"some pages or nothing", post("/P", printJob("P", pages + all_attributes) + "data"), {0x040B}},
        {"the path names no printer", post("/printers/Nobody", job + "data"), {NOT_FOUND}},
        {"or one that is gone", post("/printers/P/260", printJob("P/260") + "data"), {NOT_FOUND}},
        {"no address", post("/P", ippRequest(2, "") + "data"), {NO_ANSWER}},
        {"cut inside an attribute", post("/P", job.substr(0, 30)), {NO_ANSWER}},
        {"cancel", post("/P", ippRequest(8, "")), {0x0501}},
        {"the document breaks off", postHead("/P", 5000) + job + "data", {REFUSED}},
        {"it will be larger than the disk", postHead("/P", std::uint64_t{1} << 60) + job + "data", {REFUSED}},
        {"a chunk without a size", chunked + chunk(job + "data") + "-5\r\n", {REFUSED}},
        {"the last chunk is missing", chunked + chunk(job + "data"), {REFUSED}},
        {"another type", postHead("/P", 1 << 20, "application/ipp; x=y") + plot(1 << 20), {REFUSED}},
        {"another method", "<b> / HTTP/1.1\r\n\r\n", {REFUSED}},
    };
    for (const auto& c : cases) {
        TALK client(shop.ipp_port);
        client.send(c.request);
        client.finish();
        for (const int status : c.statuses) {
            const std::string answer = client.answer();
            EXPECT_EQ(ippStatus(answer), status) << c.what;
            EXPECT_EQ(answer.find("<b>"), answer.npos) << c.what;
        }
    }
    EXPECT_NE(shop.log().find("A document from 127.0.0.1 is refused"), std::string::npos)
        << "before all of it has come";
    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_PRINT, 1);
    ASSERT_EQ(jobs.size(), 1u) << shop.log();
    EXPECT_EQ(shop.documentOf(jobs[0]), "first second");
    EXPECT_EQ(jobs[0].name, "Plakat");
    EXPECT_EQ(jobs[0].copies, 3u);
    EXPECT_EQ(spooledFiles(shop), 1u);
}

// CUPS takes a document for printed when the connection ends without an answer.
TEST(Ipp, aStopTellsWhoseDocumentsItDoesNotTake)
{
    SHOP shop;
    shop.publish("P", INPUT_DROP_FOLDER1);
    TALK begins(shop.ipp_port), sends(shop.ipp_port), waits(shop.ipp_port);
    begins.send("POST /P HTTP/1.1\r\n");
    sends.send(postHead("/P", 5000) + printJob("P") + "data");
    ASSERT_TRUE(waitUntil([&] { return spooledFiles(shop) == 1; }));
    shop.end(SIGTERM);
    constexpr int temporary_error = 0x0505;  // else CUPS stops its queue when the server isn't back in ten seconds
    EXPECT_EQ(ippStatus(begins.answer()), temporary_error);
    EXPECT_EQ(ippStatus(sends.answer()), temporary_error);
    EXPECT_EQ(ippStatus(waits.answer()), NO_ANSWER) << "it has asked nothing";
}

// What the printer "P" answers to the first connection that the starting server takes.
static int firstAnswerOfStart(SHOP& shop)
{
    int status = NO_ANSWER;
    std::thread client([&] {
        for (const auto end = std::chrono::steady_clock::now() + 60s; std::chrono::steady_clock::now() < end;) {
            TALK asks(shop.ipp_port);
            if (!asks.connected() || !asks.send(post("/printers/P", ippRequest(4, "")))) continue;
            const auto asked = std::chrono::steady_clock::now();
            status = ippStatus(asks.answer());
            EXPECT_LT(std::chrono::steady_clock::now() - asked, 20s);
            break;
        }
    });
    shop.start();
    client.join();
    return status;
}

TEST(Ipp, knowsItsPrintersFromTheFirstConnectionOn)
{
    SHOP shop;
    shop.publish("P", INPUT_DROP_FOLDER1);
    shop.end(SIGTERM);
    EXPECT_EQ(firstAnswerOfStart(shop), 0);
}

TEST(Ipp, knowsItsPrintersWhileADriveHangs)
{
    SHOP shop;
    shop.publish("P", INPUT_DROP_FOLDER1);
    shop.end(SIGTERM);
    const HUNGDRIVE drive(shop.root / "drop/P");
    if (!drive) GTEST_SKIP() << "no right to mount a drive";
    EXPECT_EQ(firstAnswerOfStart(shop), 0) << "a print server would stop its queue";
}

TEST(DnsSd, printersAreSeenWhileTheyArePublished)
{
    const AVAHIDAEMON name_service;
    if (!AVAHIDAEMON::works()) GTEST_SKIP() << "this user may not run avahi-daemon";
    SHOP shop, rival;
    const std::string own = "Proof " + std::to_string(shop.port), alike = own + std::string(60, 'x');
    for (const std::string& name : {own, alike + "1", alike + "2"}) shop.publish(name, INPUT_BONJOUR);
    rival.publish(own, INPUT_BONJOUR_TOO);  // a second server on the machine, with the same name

    // A line for each service of this test, and one for each printer's address. The programs listen for a while, and
    // each has a pipe of its own, or their lines would be cut into each other.
    std::string seen;
    const auto announced = [&](std::size_t printers) {
        const std::string number = std::to_string(shop.port);
        const auto browse = [&](const std::string& type) {
            return "avahi-browse -ptrk " + type + " | grep -F 'Proof\\032" + number +
                   "' | grep ^= | cut -d';' -f4,5,9 & ";
        };
        const std::string find = "ippfind -T 1 _ipp._tcp,_universal --path Proof_" + number;
        return waitUntil(
            [&] {
                seen = shell("(" + browse("_ipp._tcp") + browse("_pdl-datastream._tcp") + find + " | sort) | sort -u")
                           .output;
                return countOf(seen, ";_ipp._tcp;") == printers &&
                       countOf(seen, ";_pdl-datastream._tcp;") == printers && countOf(seen, "ipp://") == printers;
            },
            60s);
    };
    const auto address = [&](const SHOP& server) {
        return ':' + std::to_string(server.ipp_port) + "/printers/Proof_" + std::to_string(shop.port);
    };
    ASSERT_TRUE(announced(4)) << seen << shop.log() << rival.log();
    EXPECT_EQ(countOf(seen, address(shop)), 3u) << seen;
    EXPECT_EQ(countOf(seen, address(rival) + '\n'), 1u) << seen;

    // The raw port is a free one, which only the announcement tells.
    const auto printsToAnnouncedPort = [&] {
        const std::string raw = ";_pdl-datastream._tcp;";
        const std::size_t announcement = seen.find(raw, seen.find("xxx"));  // either long name may have got a number
        if (announcement != seen.npos &&
            TALK(static_cast<unsigned>(std::atoi(&seen[announcement + raw.size()]))).send("plot"))
            return true;
        std::cout << "No raw port answers:\n" << seen;
        return false;
    };
    ASSERT_TRUE(waitUntil([&] { return printsToAnnouncedPort() || (announced(4) && printsToAnnouncedPort()); }, 30s));
    EXPECT_EQ(shop.jobs(QUEUE_PRINT, 1).size(), 1u) << seen;

    shop.change<TYPE_PAGESETUP>(alike + "1", [](PAGESETUP& pagesetup) { pagesetup.options2 = 0; });
    EXPECT_EQ(rival.end(SIGTERM), 0);
    EXPECT_TRUE(announced(2)) << seen;
    EXPECT_EQ(countOf(seen, "x1\n") + countOf(seen, address(rival)), 0u) << seen;
}

TEST(DnsSd, printersAreAnnouncedWheneverTheNameServiceStarts)
{
    AVAHIDAEMON name_service;
    if (!AVAHIDAEMON::works()) GTEST_SKIP() << "this user may not run avahi-daemon";
    if (!name_service.stop()) GTEST_SKIP() << "the machine's own name service can't be stopped";
    SHOP shop;
    shop.publish("Late " + std::to_string(shop.port), INPUT_BONJOUR);
    const auto complaints = [&] { return countOf(shop.log(), "only while avahi-daemon runs"); };
    EXPECT_TRUE(waitUntil([&] { return complaints() > 0; }));  // else it finds the name service at its first try
    for (const char* const when : {"after the server", "again"}) {
        name_service.start();
        EXPECT_TRUE(waitUntil(
            [&] {
                const std::string seen =
                    shell("avahi-browse -ptk _ipp._tcp; avahi-browse -ptk _pdl-datastream._tcp").output;
                return countOf(seen, "Late\\032" + std::to_string(shop.port)) == 2;
            },
            60s))
            << when;
        name_service.stop();
    }
    EXPECT_EQ(complaints(), 1u) << shop.log();
}

// The server has a user of its own, and others copy their files in.
TEST(HotFolder, printsAFolderOfOthersAndWaitsForTheirWriters)
{
    if (::getuid() != 0) GTEST_SKIP() << "only root may start a server for another user";
    constexpr int nobody = 65534;
    SHOP shop(SETTING_PLOT_UNDETECTED | SETTING_NO_ASSET_DROP, [](SHOP& fresh) {
        shell("chown -R " + std::to_string(nobody) + ' ' + KXShellWord(fresh.root));
        ::syscall(SYS_setresuid, nobody, nobody, 0);  // this thread alone, and what it starts
    });
    ::syscall(SYS_setresuid, 0, 0, 0);
    shop.publish("P", INPUT_DROP_FOLDER);
    const fs::path hot = shop.root / "drop/P";
    fs::create_directory(hot / "album");
    std::this_thread::sleep_for(1s);
    std::ofstream slow(hot / "slow");
    slow << "half" << std::flush;
    for (const char* const name : {"one", "two"}) std::ofstream(hot / "album" / name) << name;

    const auto printed = [&](std::size_t wanted) {
        waitUntil([&] { return shop.ids(QUEUE_PRINT).size() >= wanted; });
        std::set<std::string> documents;
        for (const KXJOB& job : shop.jobs(QUEUE_PRINT)) documents.insert(shop.documentOf(job));
        return documents;
    };
    EXPECT_EQ(printed(2), (std::set<std::string>{"one", "two"})) << shop.log();
    slow << " and half" << std::flush;
    slow.close();
    EXPECT_EQ(printed(3), (std::set<std::string>{"one", "two", "half and half"})) << shop.log();
}

TEST(Smb, printsIntoTheRightInputAlsoWhenNamesBeginAlike)
{
    if (::getuid() != 0) GTEST_SKIP() << "smbd takes on its guest's identity, which only root may";
    const fs::path open_to_guests = fs::temp_directory_path() / ("smb_test_" + std::to_string(::getpid()));
    SHOP shop(SETTING_PLOT_UNDETECTED | SETTING_NO_ASSET_DROP, [&](SHOP& fresh) {
        std::ofstream(fresh.root / "etc/kx.conf", std::ios::app)
            << "drop_directory = " << (open_to_guests / "drop").string() << '\n';
    });
    const struct {
        const char *input, *share;
    } cases[] = {
        {"Large Format Proofs", "Large_Forma_"}, {"Large Format Posters", "Large_Form2_"},
        {"LARGE FORMAT", "LARGE_FORM3_"},        {"it's [100%] \\", "it's__100___"},
        {"Größe;Übermaß", "Größe_Überm_"},
    };
    std::map<std::string, KXKEY_ELEMENT> keys;
    for (const auto& c : cases) keys[c.share] = shop.publish(c.input, INPUT_SAMBA).key;
    const fs::path shares = shop.root / "lib/smb.conf";
    const SHELLRESULT checked = shell("testparm -s " + KXShellWord(shares));
    EXPECT_EQ(checked.status, 0) << checked.output;
    EXPECT_EQ(countOf(checked.output, "printable = Yes"), std::size(cases)) << checked.output;
    EXPECT_EQ(countOf(checked.output, "[ICC_"), 3u) << checked.output;
    {
        const SMBSERVER samba(open_to_guests / "samba", shares);
        for (const auto& c : cases)
            EXPECT_RUNS("smbclient -N -p " + std::to_string(samba.port) + ' ' + KXShellWord("//127.0.0.1/"s + c.share) +
                        " -c 'print -' <" + write(shop.root / "plot", c.share));
    }
    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_PRINT, std::size(cases));
    EXPECT_EQ(jobs.size(), std::size(cases)) << shop.log();
    for (const KXJOB& job : jobs) EXPECT_EQ(job.pagesetup_key, keys[shop.documentOf(job)]) << shop.documentOf(job);

    shop.change<TYPE_PAGESETUP>(cases[0].input, [](PAGESETUP& pagesetup) { pagesetup.options2 = 0; });
    EXPECT_TRUE(waitUntil([&] { return countOf(contentOf(shares), "Proofs") == 0; }));
    const std::string kept = "[Large_Form2_]\ncomment = Large Format Posters\n";
    EXPECT_EQ(countOf(contentOf(shares), kept), 1u) << "the others keep their names";
    shop.end(SIGTERM);
    shop.start();
    shop.client("set pagesetup 'Large Format Posters'");  // which waits for the inputs
    EXPECT_EQ(countOf(contentOf(shares), kept), 1u) << "also when the server starts anew";
    shop.end(SIGTERM);
    fs::remove_all(open_to_guests);
}

TEST(Restart, disturbsNoOtherInputAndLosesNoJob)
{
    SHOP shop;
    const unsigned steady_port = shop.port + 7, ports[] = {shop.port + 8, shop.port + 9};
    const DBASEFILEINFO steady = shop.publish("Steady", INPUT_TCP, steady_port),
                        moving = shop.publish("Moving", INPUT_TCP | INPUT_SAMBA, ports[0]);
    TALK raw(ports[0]), ipp(shop.ipp_port);
    raw.send("raw, before ");
    ipp.send(postHead("/Moving", printJob("Moving").size() + 21) + printJob("Moving") + "IPP, before ");
    ASSERT_EQ(shop.jobs(QUEUE_SPOOL, 1).size(), 1u);

    std::size_t sent = 0;
    for (unsigned round = 1; round <= 10; ++round) {
        const unsigned port = ports[round % 2];
        shop.change<TYPE_PAGESETUP>("Moving", [&](PAGESETUP& pagesetup) { pagesetup.tcp_port = port; });
        const auto moved = [&] {
            TALK asks(shop.ipp_port);
            asks.send(post("/Moving", ippRequest(4, "")));
            EXPECT_EQ(ippStatus(asks.answer()), 0) << "its queue is known all the time";
            EXPECT_TRUE(TALK(steady_port).send("steady"));
            ++sent;
            return TALK(port).connected();
        };
        ASSERT_TRUE(waitUntil(moved, 30s));
        EXPECT_FALSE(TALK(ports[(round + 1) % 2]).connected());
    }
    raw.send("and after");
    raw.close();
    ipp.send("and after");
    EXPECT_EQ(ippStatus(ipp.answer()), 0);

    std::multiset<std::string> documents;
    for (const KXJOB& job : shop.jobs(QUEUE_PRINT, sent + 2)) {
        documents.insert(shop.documentOf(job));
        EXPECT_EQ(job.pagesetup_key, shop.documentOf(job) == "steady" ? steady.key : moving.key);
    }
    EXPECT_EQ(documents.count("steady"), sent);
    EXPECT_EQ(documents.count("raw, before and after") + documents.count("IPP, before and after"), 2u);
}

TEST(Restart, opensAndClosesTheAssetDropAsTheSettingsSay)
{
    SHOP shop(SETTING_NO_ASSET_DROP);
    for (const bool open : {true, false}) {
        shop.change<TYPE_SYSTEMSETTINGS>("System settings",
                                         [](SYSTEMSETTINGS& settings) { settings.options ^= SETTING_NO_ASSET_DROP; });
        EXPECT_TRUE(waitUntil([&] { return TALK(shop.port + 4).connected() == open; }, 30s)) << open;
    }
}

TEST(Crowd, fiveHundredConnectionsAtOnceOnEachPort)
{
    constexpr std::size_t crowd = 500;
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);
    SHOP shop;
    shop.publish("P", INPUT_TCP, shop.port + 7);
    const long threads = statusOfProcess(shop.process(), "Threads:");
    std::list<TALK> raw, ipp;
    for (std::size_t i = 0; i < crowd; ++i)
        ASSERT_TRUE(raw.emplace_back(shop.port + 7).connected() && ipp.emplace_back(shop.ipp_port).connected());
    EXPECT_TRUE(waitUntil([&] { return shop.ids(QUEUE_SPOOL).size() == crowd; })) << "all are served side by side";

    std::set<std::string> documents;
    const auto next = [&] { return *documents.insert("plot " + std::to_string(documents.size())).first; };
    for (TALK& client : raw) client.send(next());
    for (TALK& client : ipp) client.send(post("/P", printJob("P") + next()));
    raw.clear();
    for (TALK& client : ipp) ASSERT_EQ(ippStatus(client.answer()), 0);
    ipp.clear();
    for (const KXJOB& job : shop.jobs(QUEUE_PRINT, 2 * crowd)) EXPECT_EQ(documents.erase(shop.documentOf(job)), 1u);
    EXPECT_EQ(documents.size(), 0u);
    EXPECT_TRUE(waitUntil([&] { return statusOfProcess(shop.process(), "Threads:") < threads + 20; }));
}

TEST(Crowd, silentConnectionsKeepNoLargeFrame)
{
    if (has_sanitizer) GTEST_SKIP() << "it keeps what is freed";
    SHOP shop;
    const long kilobytes_before = statusOfProcess(shop.process(), "VmRSS:");
    // A call of 48 MiB, which asks for a sign of life.
    const std::string frame = "\0\0\0\7\3\0\0\0\0\0\0\x1b"s + std::string((48 << 20) - 4, 'x');
    std::list<TALK> silent;
    for (int i = 0; i < 16; ++i) {
        ASSERT_TRUE(silent.emplace_back(shop.port + 3).send(frame));
        ASSERT_FALSE(silent.back().dropped());  // waits for the answer
    }
    const auto grown = [&] { return statusOfProcess(shop.process(), "VmRSS:") - kilobytes_before; };
    EXPECT_TRUE(waitUntil([&] { return grown() < 200'000; }, 40s)) << grown();
}

TEST(Crowd, silentConnectionsLeaveRoomForOthers)
{
    SHOP shop;
    shop.publish("P", INPUT_TCP, shop.port + 7);
    const rlimit few{256, 256};
    ASSERT_EQ(::prlimit(shop.process(), RLIMIT_NOFILE, &few, nullptr), 0);
    for (const unsigned port : {shop.port, shop.port + 3, shop.port + 7}) {
        std::list<TALK> silent;
        const auto oldestGivesWay = [&] {
            silent.emplace_back(port);
            return silent.front().ends(0ms);
        };
        EXPECT_TRUE(waitUntil(oldestGivesWay)) << port;
        TALK client(shop.ipp_port);
        client.send(post("/P", printJob("P") + "plot"));
        EXPECT_EQ(ippStatus(client.answer()), 0) << port;
        silent.clear();
        const auto descriptors = [&] {
            return std::distance(fs::directory_iterator("/proc/" + std::to_string(shop.process()) + "/fd"), {});
        };
        ASSERT_TRUE(waitUntil([&] { return descriptors() < 80; })) << descriptors();
    }
}
