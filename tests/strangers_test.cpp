// What anybody on the shop's network can try. It uses up neither memory nor disk, it takes nothing from others, and
// their jobs are printed meanwhile.
#include "tests/support/bombs.h"
#include "tests/support/hosts.h"
#include "tests/support/ipp.h"
#include "tests/support/peers.h"
#include "tests/support/requests.h"
#include "tests/support/sanitizer.h"
#include "tests/support/scripted_printer.h"
#include "tests/support/shop.h"
#include "tests/support/small_disk.h"
#include "tests/support/talk.h"

#include "kxlib/files/membuf.h"
#include "kxlib/items/output.h"
#include "kxlib/items/user.h"
#include "kxlib/net/packet.h"
#include "kxlib/usergui/usergui.h"
#include "kxlib/system/crypto.h"
#include "shared/daemon/rpc_service.h"

#include <array>
#include <atomic>
#include <csignal>
#include <gtest/gtest.h>
#include <list>
#include <sys/mount.h>
#include <sys/resource.h>
#include <thread>

using namespace std::literals;

namespace {

constexpr std::size_t megabyte = 1 << 20;
constexpr int quarter_of_a_second = 250;  // the server's second while a sender waits

std::string textOf(const KXMEMBUF& bytes) { return {bytes.ptr(), bytes.ptr() + bytes.size()}; }

// A request whose item has come, and takes many times its bytes; the next item never comes.
std::string swellingRequest(std::size_t size)
{
    KXMEMBUF bytes;
    bytes.puts("KXLP");
    for (const unsigned word : {2u, 9u, unsigned{KXLP_PUT_ITEM}}) bytes.putULong(word);
    bytes.putULongLong(size + 100);
    bytes.putULong(TYPE_USERACCOUNT);
    bytes.putULongLong(size);
    bytes.putULong(static_cast<unsigned>(size / 4 - 1));  // empty records
    return textOf(bytes) + std::string(size - 4, '\0');
}

std::string unfinishedFrame(std::size_t size)
{
    KXMEMBUF bytes;
    bytes.putULong(RPC_CALL);
    bytes.putULong(static_cast<unsigned>(size));
    return textOf(bytes) + std::string(size - 1, 'x');
}

std::string request(unsigned command, std::vector<PACKETITEM> items)
{
    const auto bytes = KXPacketBytes({.request_id = 2, .command = command, .items = std::move(items), .file_size = {}});
    return {bytes.begin(), bytes.end()};
}

std::string call(unsigned procedure)
{
    KXMEMBUF bytes;
    for (const unsigned word : {unsigned{RPC_CALL}, 4u, procedure}) bytes.putULong(word);
    return textOf(bytes);
}

std::ptrdiff_t printFiles(const INSTALLATION& server)
{
    std::error_code none_yet;
    return std::distance(std::filesystem::directory_iterator(server.root / "prints", none_yet), {});
}

// Whether the server has a document, as far as its sender can tell.
bool isTaken(unsigned port, const std::string& document, const std::string& server = "127.0.0.1")
{
    const TALK talk(port, server);
    const bool sent = talk.send(document);
    talk.finish();
    return sent && talk.endsInOrder();
}

long peakMegabytes(const INSTALLATION& server)
{
    const std::string status = contentOf("/proc/" + std::to_string(server.process()) + "/status"), field = "VmHWM:";
    return std::stol(status.substr(status.find(field) + field.size())) / 1024;
}

}  // namespace

TEST(Strangers, useUpNothingThatOthersNeed)
{
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);
    SHOP shop(0);
    shop.change<TYPE_PRINTER>("Printer", [](PRINTER& printer) { printer.flags |= PRINTER_ENABLED; });
    const unsigned raw_port = shop.port + 7, asset_port = shop.port + 4;
    shop.publish("Raw", INPUT_TCP, raw_port);
    const std::string page = shop.root / "page.ps", heads = shop.root / "heads.ps";
    std::ofstream(page) << SHOP::small_page;
    std::ofstream(heads) << "%!PS\n(%pipe%page1) (w) file dup <38425053 0001 000000000000 0004 000003E8 30000000"
                            " 0008 0004 00000000 00000000 00000000 0000> writestring flushfile\n";

    std::size_t printed = shop.ids(QUEUE_DONE).size();
    const std::string logo = shop.root / "lib/logos/logo.jpg";
    std::filesystem::create_directories(shop.root / "lib/logos");
    std::filesystem::copy_file(shop.root / "lib/htdocs/images/Kelvaro_Orvane.jpg", logo);
    PAGESETUP far_logo = shop.get<TYPE_PAGESETUP>("Model");
    far_logo.options2 |= OPTION2_LOGO;
    far_logo.logo = LOGO{.path = logo, .x = 2147483648. / 300};
    shop.add<TYPE_PAGESETUP>("Far logo", far_logo);

    std::list<TALK> held;  // connections that stay open while somebody else prints
    const auto connect = [&](unsigned port, std::initializer_list<std::string> parts) {
        const TALK& talk = held.emplace_back(port);
        for (const std::string& part : parts) {
            talk.send(part);
            if (parts.size() > 1) std::this_thread::sleep_for(50ms);
        }
    };
    const std::string body = SHOP::small_page + std::string(3000, '\n'), head = " / HTTP/1.1\r\nHost: a\r\n\r\n";
    const struct {
        const char* what;
        std::function<void()> attack;
        std::function<bool()> is_harmless = [] { return true; };
    } cases[] = {
        {"a web page prints",
         [&] {
             for (const unsigned port : {raw_port, asset_port}) {
                 connect(port, {"POST" + head + body});
                 connect(port, {"PO", "ST" + head, body});
                 connect(port, {"OPTIONS" + head + body});
                 connect(port, {"\x16\x03\x01\x02" + body});
             }
             held.clear();
         },
         [&] { return shop.ids(QUEUE_SPOOL).empty() && shop.ids(QUEUE_ASSET).empty(); }},
        {"nonsense fills the log, which many fetch and don't read",
         [&] {
             for (int i = 0; i < 20; ++i) {
                 std::string lines;
                 for (int line = 0; line < 1000; ++line) lines += std::string(1000, 'x') + "\n";
                 connect(shop.ipp_port, {lines});
             }
             for (int i = 0; i < 100; ++i) connect(shop.http_port, {"GET /log?999999 HTTP/1.1\r\n\r\n"});
         },
         [&] { return shop.log().size() < 3 * megabyte; }},
        {"requests that swell",
         [&] {
             for (int i = 0; i < 5; ++i) connect(shop.port, {swellingRequest(57 * megabyte)});
         }},
        {"unfinished frames",
         [&] {
             for (int i = 0; i < 6; ++i) connect(shop.port + 3, {unfinishedFrame(60 * megabyte)});
         }},
        {"assets of no known kind",
         [&] {
             for (int i = 0; i < 300; ++i) TALK(asset_port).send("nonsense");
             constexpr std::size_t always_taken = 50;  // the slower it looks at them, the more others it refuses
             EXPECT_TRUE(waitUntil([&] { return shop.ids(QUEUE_AUTODETECT).size() >= always_taken; }));
             EXPECT_TRUE(waitUntil([&] { return shop.log().find("Too many from there") != std::string::npos; }));
             // All here come from one address. When its flood has ended, its good documents come in again.
             EXPECT_TRUE(waitUntil([&] { return shop.ids(QUEUE_SPOOL).empty(); }));
         }},
        {"a document that announces a huge page", [&] { shop.submit("Model", "heads", heads); },
         [&] { return waitUntil([&] { return shop.log().find("is too large") != std::string::npos; }); }},
        {"a web page whose name stands for this machine's address",
         [&] {
             const std::string job = printJob("Raw") + SHOP::small_page,
                               host = " HTTP/1.1\r\nHost: evil.example:80\r\n";
             connect(shop.ipp_port, {"POST /Raw" + host + "Content-Type: application/ipp\r\nContent-Length: " +
                                     std::to_string(job.size()) + "\r\n\r\n" + job});
             connect(shop.ipp_port, {"a form of three\r\n" + post("/Raw", job)});
             EXPECT_TRUE(held.front().answer().starts_with("HTTP/1.1 421 "));
             EXPECT_TRUE(held.back().dropped());
             connect(shop.http_port, {"GET /log" + host + "\r\n"});
             EXPECT_TRUE(held.back().answer().starts_with("HTTP/1.1 421 "));
         },
         [&] { return shop.ids(QUEUE_SPOOL).empty() && shop.log().find("/printers/Raw") == std::string::npos; }},
        {"files that belong to no job",
         [&] {
             const auto rpc = KXRPC::connect("127.0.0.1", shop.port + 3);
             for (int i = 0; i < 20; ++i) {
                 unsigned answer = 0;
                 std::string path;
                 rpc->WriteCall(SLAVEPROC_PUT_FILE);
                 rpc->WriteString("stranger");
                 ASSERT_EQ(rpc->WriteFlush() + rpc->ReadULong(answer) + rpc->ReadString(path) + rpc->WriteFile(page),
                           0);
             }
         },
         [&] {
             return waitUntil([&] {
                 return std::ranges::none_of(
                     std::filesystem::directory_iterator(shop.root / "raster"),
                     [](const auto& entry) { return entry.path().string().find("stranger") != std::string::npos; });
             });
         }},
        {"long nicknames, and lists of clients that nobody reads",
         [&] {
             const std::string login =
                 request(KXLP_LOGIN, {one<TYPE_DBREQUEST>({.id = -1}), one<TYPE_PATHENTRY>({std::string(60000, 'n')})});
             for (int i = 0; i < 500; ++i) connect(shop.port, {login});
             std::string lists;
             for (int i = 0; i < 200; ++i) lists += call(SLAVEPROC_LIST_CLIENTS);
             for (int i = 0; i < 100; ++i) connect(shop.port + 3, {lists});
         }},
        {"silent connections to all ports",
         [&] {
             for (int i = 0; i < 800; ++i)
                 for (const unsigned port : {shop.port, shop.port + 3, shop.http_port, shop.ipp_port, raw_port})
                     connect(port, {});
             TALK(raw_port).send(SHOP::small_page);
             EXPECT_TRUE(waitUntil([&] { return shop.ids(QUEUE_DONE).size() > printed; })) << "documents still come in";
             printed = shop.ids(QUEUE_DONE).size();
             SERVERCONNECTION("127.0.0.1", shop.port).ask(KXLP_GET_SESSION_ID, {one<TYPE_DBREQUEST>({})});
         }},
        {"long names in unfinished requests",
         [&] {
             std::string names = "\1\1"s + "\0\2\0\0\0\7\1"s;
             for (const char* const name : {"job-name", "requesting-user-name"})
                 names += ippAttribute(0x42, name, std::string(60000, 'n'));
             for (const char* const name : {"printer-uri", "job-uri"})
                 names += ippAttribute(0x45, name, std::string(60000, 'u'));
             for (int i = 0; i < 1000; ++i) connect(shop.ipp_port, {postHead("/Raw", 1 << 20) + names});
         }},
        {"large items, read slowly",
         [&] {
             USERGUI large;
             large.gadgets.push_back({.text_value = std::string(20 * megabyte, 'x')});
             const int id = shop.add<TYPE_USERGUI>("Large", large).id;
             for (int i = 0; i < 12; ++i)
                 connect(shop.port, {request(KXLP_GET_ITEM, {one<TYPE_DBREQUEST>({.id = id})})});
         }},
        {"a log that is followed and not read",
         [&] {
             for (int i = 0; i < 300; ++i)
                 connect(shop.port, {request(KXLP_START_LOG_SESSION, {one<TYPE_DBREQUEST>({.value = 1000 + i})})});
             const auto rpc = KXRPC::connect("127.0.0.1", shop.port + 3);
             for (int i = 0; i < 1000; ++i) {  // more are left out
                 unsigned answer = 0;
                 rpc->WriteCall(SLAVEPROC_LOG_ERROR);
                 rpc->WriteULong(2);
                 for (const std::string& text : {std::string("store"), std::string("open"), std::string(1000, 'l')})
                     rpc->WriteString(text);
                 ASSERT_EQ(rpc->WriteFlush() + rpc->ReadULong(answer), 0);
             }
         }},
        {"a printer that is an input of this server",
         [&] {
             const DESTINATION folder = shop.get<TYPE_DESTINATION>("Folder");
             shop.change<TYPE_DESTINATION>("Folder", [&](DESTINATION& destination) {
                 destination.plugin_file_name = "rawsocket.so";
                 destination.address = "127.0.0.1:" + std::to_string(shop.port + 8);
             });
             shop.publish("Circle", INPUT_TCP, shop.port + 8);
             shop.submit("Model", "in a circle", page);
             EXPECT_TRUE(waitUntil([&] { return shop.log().find("is an input of this server") != std::string::npos; }));
             shop.connection->ask(KXLP_CANCEL_JOBS, {one<TYPE_JOBIDLIST>({shop.ids(QUEUE_PRINT)})});
             shop.change<TYPE_DESTINATION>("Folder", [&](DESTINATION& destination) { destination = folder; });
             printed = shop.ids(QUEUE_DONE).size();
         }},
        {"a logo far outside the page", [&] { shop.submit("Far logo", "logo", page); },
         [&] { return waitUntil([&] { return shop.log().find("where its logo lies") != std::string::npos; }); }},
        {"forged lines of the log",
         [&] {
             const auto rpc = KXRPC::connect("127.0.0.1", shop.port + 3);
             for (int i = 0; i < 5000; ++i) {
                 unsigned answer = 0;
                 rpc->WriteCall(SLAVEPROC_LOG_ERROR);
                 rpc->WriteULong(2);
                 for (const std::string& text : {std::string("store"), std::string("open"), std::string(1000, 'f')})
                     rpc->WriteString(text);
                 ASSERT_EQ(rpc->WriteFlush() + rpc->ReadULong(answer), 0);
             }
         },
         [&] { return shop.log().find("127.0.0.1: fff") != std::string::npos && shop.log().size() < 5 * megabyte; }},
    };
    for (const auto& c : cases) {
        c.attack();
        shop.submit("Model", "of somebody else", page);
        EXPECT_TRUE(waitUntil([&] { return shop.ids(QUEUE_DONE).size() == printed + 1; }, 60s)) << c.what;
        printed = shop.ids(QUEUE_DONE).size();
        EXPECT_TRUE(c.is_harmless()) << c.what;
        std::printf("%s: %ld MB\n", c.what, peakMegabytes(shop));
        if (!has_sanitizer) {
            EXPECT_LT(peakMegabytes(shop), 500) << c.what;
        }
        held.clear();
    }
    EXPECT_EQ(shop.end(SIGTERM), 0);
}

// Needs a disk of its own, so only a test run by root sees it.
TEST(Strangers, fillNeitherTheDiskNorMailboxes)
{
    std::filesystem::path disk;
    SHOP shop(0, [&](const SHOP& made) {
        std::filesystem::create_directories(made.root / "spool");
        if (::mount("tmpfs", (made.root / "spool").c_str(), "tmpfs", 0, "size=200m") == 0) disk = made.root / "spool";
    });
    if (disk.empty()) GTEST_SKIP() << "no right to mount a disk";
    const auto failed = [&] { return shop.jobs(QUEUE_AUTODETECT); };
    const auto send = [&](unsigned documents, std::size_t size) {
        for (unsigned i = 0; i < documents; ++i) TALK(shop.port + 4).send(std::string(size, 'x'));
    };
    EXPECT_TRUE(waitUntil([&] { return TALK(shop.port + 4).connected(); })) << "inputs start behind the server";
    const auto isTaken = [&](std::size_t size) {
        const std::size_t kept = failed().size(), refused = countOf(shop.log(), "A document from");
        send(1, size);
        EXPECT_TRUE(
            waitUntil([&] { return failed().size() + countOf(shop.log(), "A document from") == kept + refused + 1; }));
        return failed().size() == kept + 1;
    };
    for (const std::size_t size : {60, 30}) EXPECT_TRUE(isTaken(size * megabyte)) << "half of the disk stays free";
    EXPECT_FALSE(isTaken(20 * megabyte)) << "with the failed ones it is more";
    for (int letters = 0; letters < 20; ++letters) EXPECT_TRUE(isTaken(megabyte)) << "small ones go further";
    EXPECT_EQ(failed().size(), 22u) << "what was accepted stays";

    const MAILSERVER post(shop.root / "mail");
    const std::vector<int> events{NOTIFY_JOB_AUTODETECT_FAILED};
    shop.add<TYPE_USERACCOUNT>("Users", {{.name = "root", .email = "chief@example.com", .events = events},
                                         {.uid = 1, .name = "anna", .email = "anna@example.com"}});
    shop.change<TYPE_SYSTEMSETTINGS>("System settings",
                                     [&](SYSTEMSETTINGS& settings) { settings.mail_server = post.address; });
    // 300 at once, and then one every twelve seconds, so a slow machine sends more.
    std::size_t told = 0;
    const auto takeMails = [&](std::size_t wanted) { told += countOf(post.take(wanted), "chief@example.com: "); };
    const auto untold = [&] { return countOf(shop.log(), "no mail tells root that"); };
    for (const std::size_t mails : {160, 140}) {
        shop.client("cancel autodetect");
        for (std::size_t sent = 10; sent <= 160; sent += 10) {  // of more at once a slow machine may refuse some
            send(10, 10);
            EXPECT_TRUE(waitUntil([&] { return failed().size() == sent; }));
        }
        takeMails(mails);
    }
    EXPECT_TRUE(waitUntil([&] {
        takeMails(0);
        return told + untold() == 320;
    })) << told
        << shop.log();
    EXPECT_GT(untold(), 0u);
    std::ofstream(shop.root / "nonsense") << "nonsense";
    shop.submit("Model", "of a user", shop.root / "nonsense");
    const std::string mail = post.take(1);
    EXPECT_EQ(countOf(mail, "chief@example.com: of a user has failed"), 1u) << mail;
    EXPECT_EQ(countOf(mail, "@example.com: "), 1u) << mail;
    shop.client("cancel autodetect");
    const std::size_t refused = countOf(shop.log(), "A document from");
    const auto taken = [&] { return shop.ids(QUEUE_AUTODETECT).size(); };
    send(900, 10);
    EXPECT_TRUE(waitUntil([&] { return taken() + countOf(shop.log(), "A document from") - refused == 900; }));
    EXPECT_LT(taken(), 400u) << "a flood is taken no faster than it fails";
    EXPECT_EQ(shop.end(SIGTERM), 0);
    ::umount2(disk.c_str(), MNT_DETACH);
}

// An office prints through one address, on a small disk, and one of its printers is off.
TEST(Strangers, printOnOnePrinterWhileAnotherIsOff)
{
    std::list<SMALLDISK> disks;
    SHOP shop(0, [&](const SHOP& made) { disks.emplace_back(made.root / "spool", "200m"); });
    if (!disks.front().mounted) GTEST_SKIP() << "no right to mount a disk";
    PRINTER printer = shop.get<TYPE_PRINTER>("Printer");
    printer.flags |= PRINTER_ENABLED;
    const KXKEY_ELEMENT other = shop.add<TYPE_PRINTER>("Other", printer).key;
    const unsigned off = shop.port + 7, on = shop.port + 8;
    shop.publish("Off", INPUT_TCP, off);
    shop.publish("On", INPUT_TCP, on);
    shop.change<TYPE_PAGESETUP>("On", [&](PAGESETUP& pagesetup) { pagesetup.printer_key = other; });

    const std::string letter = SHOP::small_page + std::string(megabyte, '\n'),
                      poster = SHOP::small_page + std::string(15 * megabyte, '\n');
    const auto answerTo = [&](const std::string& queue, const std::string& document) {
        TALK talk(shop.ipp_port);
        talk.send(post("/" + queue, printJob(queue) + document));
        return ippStatus(talk.answer());
    };
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(isTaken(off, poster)) << "much is free";
    std::ptrdiff_t printed = 0;
    const auto arePrinted = [&] { return waitUntil([&] { return printFiles(shop) == printed; }); };
    for (int i = 0; i < 3; ++i) {
        EXPECT_TRUE(isTaken(on, poster));
        EXPECT_EQ(answerTo("On", poster), 0);
        printed += 2;
        EXPECT_TRUE(arePrinted()) << "what is finished takes no room from others";
    }
    for (int i = 0; i < 2; ++i) EXPECT_TRUE(isTaken(off, poster));
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(answerTo("Off", poster), 0x408) << "a print server would send it again before its other documents";
    EXPECT_FALSE(isTaken(off, poster));
    EXPECT_LT(std::chrono::steady_clock::now() - begin, has_sanitizer ? 100s : 10s);
    for (int i = 0; i < 5; ++i) {
        EXPECT_TRUE(isTaken(on, letter));
        EXPECT_EQ(answerTo("On", letter), 0);
        printed += 2;
    }
    EXPECT_TRUE(arePrinted());
    EXPECT_EQ(shop.end(SIGTERM), 0);
    disks.clear();
}

// The attacks come from two machines, as one with a second network card would be, and somebody prints from a third.
TEST(Strangers, onSeveralMachinesKeepNobodyFromPrinting)
{
    rlimit files{};
    ::getrlimit(RLIMIT_NOFILE, &files);
    files.rlim_cur = files.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &files);
    std::signal(SIGPIPE, SIG_IGN);  // files that are refused
    NETWORK network;
    if (!network.works()) GTEST_SKIP() << NETWORK::missing;
    const std::array attackers{&network.addHost(), &network.addHost()};
    const NETWORK::HOST& colleague = network.addHost();
    const std::string address = "10.77.0.1", address6 = "fd77::1";
    const auto addAddress = [](const std::string& own, const char* device) {
        shell("PATH=$PATH:/usr/sbin:/sbin ip address add " + own + "/64 nodad dev " + device);
    };
    addAddress(address6, "switch");
    for (const NETWORK::HOST* const host : {attackers[0], attackers[1], &colleague})
        host->on([&] { addAddress("fd77::" + host->address.substr(host->address.rfind('.') + 1), "eth0"); });
    std::list<SMALLDISK> disks;
    const SHORTPAUSES pauses(quarter_of_a_second);
    SHOP shop(0, [&](const SHOP& made) {
        made.useTestClock();
        disks.emplace_back(made.root / "spool", "400m");
        disks.emplace_back(made.root / "raster", "1g");  // a slow machine has drawn much of the huge pictures by then
    });
    shop.change<TYPE_PRINTER>("Printer", [](PRINTER& printer) { printer.flags |= PRINTER_ENABLED; });
    const unsigned raw_port = shop.port + 7;
    const KXKEY_ELEMENT pagesetup = shop.publish("Queue", INPUT_TCP | INPUT_DROP_FOLDER1, raw_port).key;
    const std::string nonsense = shop.root / "nonsense", large = shop.root / "large";
    std::ofstream(nonsense) << "nonsense";
    std::ofstream(large) << std::string(40 * megabyte, 'x');
    const std::string huge = hugeTiff(has_sanitizer ? 5'000 : 20'000);

    std::list<TALK> held;
    std::list<std::unique_ptr<KXRPC>> tools;
    const auto submit = [&](KXRPC& rpc, unsigned copies) {
        rpc.WriteCall(SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION_RETURN_JOBID);
        rpc.WriteString(nonsense);
        for (const KXKEY_ELEMENT key : {pagesetup, KXKEY_ELEMENT(), KXKEY_ELEMENT()}) rpc.WriteKXKEY(key);
        for (const unsigned word : {0u, copies}) rpc.WriteULong(word);
        rpc.WriteKXKEY({});
        rpc.WriteLong(0);
        rpc.WriteString("");
        for (int word = 0; word < 3; ++word) rpc.WriteLong(0);
        unsigned word = 0;
        int job = 0;
        return rpc.WriteFlush() == 0 && rpc.ReadULong(word) == 0 && word == RPC_OK && rpc.WriteFile(nonsense) == 0 &&
               rpc.ReadLong(job) == 0;
    };
    const std::string poster = SHOP::small_page + std::string(15 * megabyte, '\n'),
                      cut_short = "II*\0\xFF\xFF\xFF\x7F"s + std::string(60 * megabyte, 'x');  // a picture
    int spare_address = 100;
    const auto sendUntilRefused = [&](const std::string& server, const std::string& document) {
        const auto failed = [&] { return countOf(shop.log(), "failed to image"); };
        for (std::size_t kept = failed() + 1;; ++kept) {
            if (!isTaken(raw_port, document, server)) return;
            ASSERT_TRUE(waitUntil([&] { return failed() >= kept; }));
        }
    };
    constexpr std::chrono::seconds soon(has_sanitizer ? 100 : 10);
    const struct {
        const char* what;
        std::function<void()> attack;                               // on each of the two
        std::string server = "10.77.0.1", page = SHOP::small_page;  // how the colleague prints meanwhile
        int failed = 0;                                             // documents of his before that
        std::chrono::seconds atMost = soon;
    } cases[] = {
        {"a dozen addresses of one computer",
         [&] {
             for (; spare_address < 112; ++spare_address) {
                 const std::string own = "10.77.0." + std::to_string(spare_address);
                 shell("PATH=$PATH:/usr/sbin:/sbin; ip address add " + own + "/24 dev eth0; ip route replace " +
                       address + " dev eth0 src " + own);
                 for (const std::size_t size : {60, 3}) sendUntilRefused(address, cut_short.substr(0, size * megabyte));
             }
             shell("PATH=$PATH:/usr/sbin:/sbin ip route delete " + address);
         },
         address, SHOP::small_page + std::string(4 * megabyte, '\n')},
        {"a large damaged picture that is sent again and again", [&] { sendUntilRefused(address, cut_short); }, address,
         poster},
        {"damaged pictures from the colleague's own network", [&] { sendUntilRefused(address6, cut_short); }, address6,
         poster},
        {"unfinished documents that fill the disk",
         [&] {
             const std::string part(30 * megabyte, 'x');
             for (int i = 0; i < 4; ++i) held.emplace_back(raw_port, address).send(part);
         }},
        {"bad documents on the cluster port",
         [&] {
             int taken = 0;
             const auto end = std::chrono::steady_clock::now() + 20s;
             for (bool goes_on = true; goes_on && std::chrono::steady_clock::now() < end; taken += goes_on)
                 goes_on = submit(*KXRPC::connect(address, shop.port + 3), 1);
             EXPECT_GE(taken, 90) << "a mistake shuts nobody out";
             EXPECT_LE(taken, 250);
             EXPECT_FALSE(submit(*KXRPC::connect(address, shop.port + 3), 5000));
         },
         address, SHOP::small_page, 60},
        {"bad documents in the name of others",
         [&] {
             for (const char* const name : {"anna on 10.77.0.4", "Queue DropFolder"})
                 for (int i = 0; i < 110; ++i)
                     held.emplace_back(shop.ipp_port, address)
                         .send(post("/Queue",
                                    printJob("Queue", ippAttribute(0x42, "requesting-user-name", name)) + "nonsense"));
         }},
        {"files that belong to no job",
         [&] {
             const auto& rpc = tools.emplace_back(KXRPC::connect(address, shop.port + 3));
             for (int i = 0; i < 12 && rpc->alive(); ++i) {
                 unsigned answer = 0;
                 std::string path;
                 rpc->WriteCall(SLAVEPROC_PUT_FILE);
                 rpc->WriteString("stranger");
                 if (rpc->WriteFlush() + rpc->ReadULong(answer) + rpc->ReadString(path) == 0) rpc->WriteFile(large);
             }
             EXPECT_GT(std::filesystem::space(shop.root / "raster").free, 750 * megabyte);
         }},
        {"connections to all ports that send a byte now and then",
         [&] {
             for (const unsigned port : {raw_port, shop.ipp_port, shop.port, shop.port + 3, shop.http_port})
                 for (int i = 0; i < 1200; ++i) held.emplace_back(port, address).send(i % 2 ? "P" : "x");
         }},
        {.what = "huge pictures that are sound and take long",
         .attack =
             [&] {
                 for (int i = 0; i < 2; ++i) TALK(raw_port, address).send(huge);
                 EXPECT_TRUE(waitUntil([&] { return !shop.ids(QUEUE_IMAGE).empty(); }));
             },
         .atMost = 6 * soon},  // on a slow machine they fill the disk, and one of them gets a try alone
    };
    std::ptrdiff_t printed = 0;
    for (const auto& c : cases) {
        shop.drop("Queue", "his.ps", SHOP::small_page);
        for (const NETWORK::HOST* const attacker : attackers) attacker->on(c.attack);
        const auto isPrinted = [&] { return printFiles(shop) > printed; };
        EXPECT_TRUE(waitUntil(isPrinted, 6 * soon)) << "the hot folder is closed by " << c.what;
        ++printed;
        colleague.on([&] {
            for (int i = 0; i < c.failed; ++i) EXPECT_TRUE(isTaken(raw_port, "nonsense", c.server));
            TALK(raw_port, c.server).send(c.page);
        });
        EXPECT_TRUE(waitUntil(isPrinted, c.atMost)) << c.what;
        ++printed;
        held.clear();
        tools.clear();
        for (const char* const queue : {"autodetect", "image"}) shop.client("cancel "s + queue);
    }
    if (!has_sanitizer) {
        EXPECT_LT(peakMegabytes(shop), 400);
    }
    EXPECT_EQ(shop.end(SIGTERM), 0);
    disks.clear();
}

TEST(Strangers, onOtherMachinesNeitherWriteTheLogNorActForClients)
{
    NETWORK network;
    if (!network.works()) GTEST_SKIP() << NETWORK::missing;
    const NETWORK::HOST& other_machine = network.addHost();
    SHOP shop;
    shop.add<TYPE_USERACCOUNT>("Users", {{.name = "root", .password_digest = sha256Hex("secret")}});
    shop.change<TYPE_SYSTEMSETTINGS>("System settings",
                                     [](SYSTEMSETTINGS& settings) { settings.options |= SETTING_SECURE_MODE; });
    SERVERCONNECTION client("10.77.0.1", shop.port);
    client.login("root", "secret");

    const auto call = [](KXRPC& rpc, unsigned procedure, const std::string& text = {}) {
        unsigned answer = 0;
        rpc.WriteCall(procedure);
        if (!text.empty()) {
            rpc.WriteULong(2);
            for (const std::string& part : {std::string("store"), std::string("open"), text}) rpc.WriteString(part);
        }
        EXPECT_EQ(rpc.WriteFlush() + rpc.ReadULong(answer), 0);
        return answer;
    };
    for (const bool here : {true, false}) {
        const std::string text = here ? "from here" : "from elsewhere";
        std::unique_ptr<KXRPC> rpc;
        const auto connect = [&] { rpc = KXRPC::connect("10.77.0.1", shop.port + 3); };
        if (here) connect();
        else other_machine.on(connect);
        ASSERT_TRUE(rpc);
        EXPECT_EQ(call(*rpc, SLAVEPROC_LIST_CLIENTS), unsigned{RPC_OK});
        unsigned clients = 0;
        EXPECT_EQ(rpc->ReadULong(clients), 0);
        EXPECT_EQ(clients, 2u);
        for (PACKETITEM item; clients-- > 0 && rpc->ReadPacketable(item) == 0;)
            EXPECT_EQ(item.get<TYPE_CONNECTEDCLIENT>()->port != 0, here);
        EXPECT_EQ(call(*rpc, SLAVEPROC_LOG_ERROR, text) == RPC_OK, here);
        EXPECT_EQ(shop.log().find(text) != std::string::npos, here);
    }
}

TEST(Strangers, noHotFolderTakesTheFilesOfOthers)
{
    SHOP shop;
    const KXKEY_ELEMENT owner = shop.publish("Queue", INPUT_DROP_FOLDER1).key;
    std::filesystem::create_directories(shop.root / "drop/Queue/below");
    std::filesystem::create_directories(shop.root / "prints");
    std::filesystem::create_directory_symlink(shop.root / "drop", shop.root / "prints/link");
    PAGESETUP chosen = shop.get<TYPE_PAGESETUP>("Model");
    chosen.options2 = INPUT_DROP_FOLDER1;
    for (const char* const folder : {"drop/Queue", "drop/Queue/below"}) {
        chosen.drop_folder = folder;
        EXPECT_THROW(shop.add<TYPE_PAGESETUP>("Thief", chosen), SERVERERROR) << folder;
    }
    for (const char* const folder : {"drop", "drop/", "prints", "prints/link", "lib/logos"}) {
        const std::string name = std::string("Thief of ") + folder;
        chosen.drop_folder = folder;
        shop.add<TYPE_PAGESETUP>(name, chosen);
        EXPECT_TRUE(waitUntil([&] { return shop.log().find(name + " can't have") != std::string::npos; }, 30s)) << name;
    }
    chosen.drop_folder = "drop/chosen";
    const std::filesystem::path shares = shop.root / "lib/smb.conf";  // each restart of the inputs ends by writing it
    EXPECT_TRUE(waitUntil([&] { return std::filesystem::remove(shares); }));
    shop.add<TYPE_PAGESETUP>("Chosen", chosen);
    EXPECT_TRUE(waitUntil([&] { return std::filesystem::exists(shares); }));
    EXPECT_EQ(shop.log().find("Chosen can't have"), std::string::npos);
    shop.change<TYPE_USERGUI>("Folder options", [&](USERGUI& gui) { gui.gadgets[0].text_value = chosen.drop_folder; });
    EXPECT_TRUE(waitUntil([&] { return shop.log().find("Chosen can't have") != std::string::npos; }, 30s))
        << "print files are delivered there now";

    shop.drop("Queue", "poster.plt", "plot");
    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_PRINT, 1);
    ASSERT_EQ(jobs.size(), 1u);
    EXPECT_EQ(jobs[0].pagesetup_key, owner);

    const USERGUI folder{.gadgets = {{.kind = UG_TEXT, .id = 1, .text_value = "drop/Queue/below"}}};
    const KXKEY_ELEMENT
        options = shop.add<TYPE_USERGUI>("Loop", folder).key,
        loop = shop.add<TYPE_DESTINATION>("Loop", {.plugin_file_name = "folder.so", .settings_key = options}).key;
    shop.change<TYPE_PRINTER>("Printer", [&](PRINTER& printer) {
        printer.destination_key = loop;
        printer.flags |= PRINTER_ENABLED;
    });
    EXPECT_TRUE(waitUntil([&] { return shop.log().find("belongs to the hot folder of Queue") != std::string::npos; }));
    EXPECT_EQ(shop.ids(QUEUE_PRINT).size(), 1u) << "it would be printed again and again";
}

TEST(Strangers, neitherGuessPasswordsNorReadDocuments)
{
    SHOP shop;
    shop.add<TYPE_USERACCOUNT>("Users", {{.name = "root", .password_digest = sha256Hex("secret")},
                                         {.uid = 7, .gid = 7, .name = "dora", .password_digest = sha256Hex("other")}});
    const auto login = [&](const std::string& user, const std::string& password) {
        try {
            SERVERCONNECTION("127.0.0.1", shop.port).login(user, password);
            return true;
        } catch (const SERVERERROR&) {
            return false;
        }
    };
    EXPECT_TRUE(login("dora", "other"));
    {
        std::vector<std::jthread> guesses;
        for (int i = 0; i < 40; ++i) guesses.emplace_back([&, i] { EXPECT_FALSE(login("dora", std::to_string(i))); });
    }
    EXPECT_FALSE(login("dora", "other")) << "nothing is tried for a while";
    EXPECT_TRUE(login("root", "secret")) << "others may go on";
    for (const char* const directory : {"spool", "raster", "tmp"})
        EXPECT_EQ(std::filesystem::status(shop.root / directory).permissions() & std::filesystem::perms::others_all,
                  std::filesystem::perms::none)
            << directory << " is open to other users of the machine";
    EXPECT_NE(shop.log().find("Wrong name or password for user dora from 127.0.0.1"), std::string::npos);
}
