// What was accepted is printed, also when the power fails, and what was printed isn't printed again.
#include "tests/support/ipp.h"
#include "tests/support/power.h"
#include "tests/support/shop.h"

#include "kxlib/items/input.h"
#include "kxlib/items/output.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/net/rpc.h"
#include "shared/daemon/rpc_service.h"

#include <gtest/gtest.h>
#include <set>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// Of no known kind, so that it is sent to the printer as it is.
std::string plot(const std::string& name, std::size_t size = 100'000)
{
    // Each line holds the name and its own offset, so texts of different names differ and a
    // missing piece shows in a comparison. The last line may go past size: plot("x", 5) gives "x
    // 0" and "x 4", which is 8 bytes with the line ends.
    std::string text;
    while (text.size() < size) text += name + ' ' + std::to_string(text.size()) + '\n';
    return text;
}

// Runs a shop whose power can be cut. A test brings the server into some state, calls cut() or
// restart(), and then looks at what the new server process knows.
class PowerCut : public testing::Test {
protected:
    void SetUp() override
    {
        // A skip here leaves out the test's body, but TearDown still runs.
        if (!power->works()) GTEST_SKIP() << "no disk can be mounted here";
    }
    void TearDown() override
    {
        // A test may end without a running server. One that runs is killed before the power supply
        // goes.
        if (shop.process() > 0) shop.end(SIGKILL);
        power.reset();
    }
    void cut()
    {
        power->cut(shop);
        start();
    }
    void restart(int signal)
    {
        shop.end(signal);
        start();
    }
    void start()
    {
        // The old connection led to a process that has ended, so a new one replaces it.
        shop.start();
        shop.connection = std::make_unique<SERVERCONNECTION>("127.0.0.1", shop.port);
    }

    const std::string far_disk = "drop/far", far_folder = far_disk + "/hot";
    // This must be declared before shop: the function given to shop assigns power and reads
    // far_disk, and members are constructed in the order of their declaration.
    std::unique_ptr<POWERSUPPLY> power;
    SHOP shop{SETTING_PLOT_UNDETECTED | SETTING_NO_ASSET_DROP, [this](SHOP& fresh) {
                  fs::create_directories(fresh.root / "lib/inputfilters");
                  fs::copy(fs::path(KX_TREE).parent_path() / "tests/ftp_source.so", fresh.root / "lib/inputfilters");
                  power = std::make_unique<POWERSUPPLY>(fresh, far_disk);
              }};
};

}  // namespace

TEST_F(PowerCut, losesNoDocumentThatWasAccepted)
{
    const DBASEFILEINFO proof = shop.publish("Proof", INPUT_DROP_FOLDER1 | INPUT_SAMBA | INPUT_TCP, shop.port + 7);
    // Far is a copy of Proof that takes documents from a folder on another disk. A file can't be
    // renamed from one disk to another, so taking it means a copy and a deletion that a power cut
    // can separate.
    PAGESETUP far = shop.get<TYPE_PAGESETUP>("Proof");
    far.options2 = INPUT_DROP_FOLDER1;
    far.drop_folder = far_folder;
    shop.add<TYPE_PAGESETUP>("Far", far);
    FTPSERVER ftp(fs::temp_directory_path() / ("power_cut_test_" + std::to_string(::getpid())));
    fs::create_directories(ftp.files / "out");
    ASSERT_TRUE(waitUntil([&] { return fs::exists(shop.root / far_folder); }));
    // The set-ups must survive the first cut, so that a missing job can only mean a lost document.
    power->syncAll();

    // A hot folder gives no answer; that the file has gone from it is the sign that it was
    // accepted.
    const auto takenFrom = [&](const fs::path& folder) {
        return waitUntil([&] { return fs::is_empty(shop.root / folder); }, 30s);
    };
    // Each returns when the server has accepted the document.
    const struct {
        const char* way;
        std::function<bool(const std::string& document)> hand_in;
    } cases[] = {
        {"hot folder",
         [&](const std::string& document) {
             shop.drop("Proof", "dropped.plt", document);
             return takenFrom("drop/Proof");
         }},
        {"hot folder on another disk",
         [&](const std::string& document) {
             shop.drop("far/hot", "dropped.plt", document);
             return takenFrom(far_folder);
         }},
        {"SMB",
         [&](const std::string& document) {
             const fs::path shares = ftp.directory / "shares";  // a guest might not reach the folder in its place here
             std::ofstream(shares) << "force user = root\ninclude = " << (shop.root / "lib/smb.conf").string() << '\n';
             std::ofstream(ftp.directory / "document") << document;
             const SMBSERVER samba(ftp.directory / "samba", shares);
             const std::string print = "smbclient -N -p " + std::to_string(samba.port) +
                                       " //127.0.0.1/Proof_ -c 'print -' <" + KXShellWord(ftp.directory / "document");
             // The success of smbclient only says that the share has the file. The server has
             // taken it once the folder is empty.
             return shell(print).status == 0 && takenFrom("drop/Proof");
         }},
        {"raw port",
         [&](const std::string& document) {
             waitUntil([&] { return TALK(shop.port + 7).connected(); });  // it opens a moment after the start
             const TALK port(shop.port + 7);
             if (!port.send(document)) return false;
             // A raw port has no reply of its own, so the orderly end of the connection after the
             // last byte counts as acceptance.
             port.finish();
             return port.endsInOrder();
         }},
        {"IPP",
         [&](const std::string& document) {
             TALK port(shop.ipp_port);
             // Status 0 is successful-ok in IPP.
             return port.send(post("/Proof", printJob("Proof") + document)) && ippStatus(port.answer()) == 0;
         }},
        {"client port",
         [&](const std::string& document) {
             std::ofstream(ftp.directory / "document") << document;
             shop.submit("Proof", "poster.plt", ftp.directory / "document");
             // There is no result to pass on here; a document that wasn't taken shows in the count
             // after the cut.
             return true;
         }},
        {"cluster port",
         [&](const std::string& document) {
             std::ofstream(ftp.directory / "document") << document;
             const auto rpc = KXRPC::connect("127.0.0.1", shop.port + 3);
             rpc->WriteCall(SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION_RETURN_JOBID);
             rpc->WriteString("poster.plt");
             for (const KXKEY_ELEMENT key : {proof.key, KXKEY_ELEMENT(), KXKEY_ELEMENT()}) rpc->WriteKXKEY(key);
             rpc->WriteULong(0);  // no job ticket follows
             rpc->WriteULong(1);
             rpc->WriteKXKEY({});
             rpc->WriteLong(0);
             rpc->WriteString("");
             rpc->WriteLong(0);
             rpc->WriteULong(0);
             rpc->WriteULong(0);
             unsigned word = 0;
             int job = 0;
             return rpc->WriteFlush() + rpc->ReadULong(word) == 0 && word == RPC_OK &&
                    rpc->WriteFile(ftp.directory / "document") + rpc->ReadLong(job) == 0 && job > 0;
         }},
    };
    // The jobs stay in the print queue from case to case, so the expected number grows by one each
    // time.
    std::size_t handed_in = 0;
    for (const auto& c : cases) {
        // The name of the case goes into the text, which makes its document different from those
        // of the other cases.
        const std::string document = plot(c.way);
        ASSERT_TRUE(c.hand_in(document)) << c.way;
        // No sync comes before this cut, since the acceptance alone must mean that the document is
        // on the disk.
        cut();
        std::size_t found = 0;
        // A lost document gives 0 and one that was taken twice gives 2, so the comparison with 1
        // finds both.
        for (const KXJOB& job : shop.jobs(QUEUE_PRINT, ++handed_in)) found += shop.documentOf(job) == document;
        EXPECT_EQ(found, 1u) << c.way << '\n' << shop.log();
        // The cut may undo the deletion of a file on the other disk. The server then has to remove
        // it again without making a second job of it.
        EXPECT_TRUE(takenFrom(far_folder)) << "it would be printed again";
    }
    EXPECT_EQ(shop.jobs(QUEUE_PRINT).size(), handed_in) << "none is there twice";

    // The server fetches these itself, so there is nobody whom it would answer.
    std::ofstream(ftp.files / "out/page.ps") << SHOP::small_page;
    shop.add<TYPE_INPUTFILTER>(
        "Source",
        {.address = ftp.address, .flags = INPUTFILTER_POLLED, .plugin_file_name = "ftp_source.so", .poll_interval = 1});
    power->syncAll();
    ASSERT_EQ(shop.jobs(QUEUE_ASSET, 1).size(), 1u) << shop.log();
    cut();
    // The file still lies on the FTP server, so later polls see it again. The job may come from
    // the disk or from a new fetch, but there must be just one.
    ASSERT_EQ(shop.jobs(QUEUE_ASSET, 1).size(), 1u) << shop.log();
    EXPECT_EQ(shop.documentOf(shop.jobs(QUEUE_ASSET)[0]), SHOP::small_page);
    ftp.stop();
    fs::remove_all(ftp.directory);
}

// A drive with old plans of which only the new ones are to be printed.
TEST_F(PowerCut, printsNothingAgainThatMustStayInItsFolder)
{
    const fs::path folder = shop.root / far_folder;
    fs::create_directories(folder);
    // The file has to be there before the folder becomes read-only.
    shop.drop("far/hot", "old.plt", plot("old"));
    ASSERT_EQ(::mount(folder.c_str(), folder.c_str(), nullptr, MS_BIND, nullptr), 0);
    // Linux ignores MS_RDONLY in the call that makes a bind mount, so a second call sets it. From
    // then on the server can read old.plt but not delete it.
    ASSERT_EQ(::mount(nullptr, folder.c_str(), nullptr, MS_BIND | MS_REMOUNT | MS_RDONLY, nullptr), 0);
    PAGESETUP far = shop.get<TYPE_PAGESETUP>("Model");
    far.options2 = INPUT_DROP_FOLDER1;
    far.drop_folder = far_folder;
    // Far is added only now, so that the server first meets old.plt when it can't remove it.
    shop.add<TYPE_PAGESETUP>("Far", far);
    ASSERT_EQ(shop.jobs(QUEUE_PRINT, 1).size(), 1u) << shop.log();
    std::ofstream(shop.root / "document") << plot("another");
    shop.submit("Model", "another.plt", shop.root / "document");
    ASSERT_EQ(shop.jobs(QUEUE_PRINT, 2).size(), 2u) << shop.log();
    // Again without a sync: that old.plt was already taken must have reached the disk by the
    // server's own doing.
    cut();
    shop.drop("far/hot", "young.plt", plot("young"));  // files are taken by name
    // A multiset keeps duplicates, so a second "old" would make the comparison fail.
    std::multiset<std::string> names;
    for (const KXJOB& job : shop.jobs(QUEUE_PRINT, 3)) names.insert(job.name);
    EXPECT_EQ(names, (std::multiset<std::string>{"another", "old", "young"})) << shop.log();
}

TEST_F(PowerCut, repeatsNoPrintedCopy)
{
    KXLISTENER printer;
    // Port 0 lets the system choose a free port, which goes into the destination's address below.
    ASSERT_EQ(printer.open(0, 5), 0);
    shop.change<TYPE_DESTINATION>("Folder", [&](DESTINATION& destination) {
        destination.plugin_file_name = "rawsocket.so";
        destination.address = "127.0.0.1:" + std::to_string(printer.port());
    });
    shop.change<TYPE_PRINTER>("Printer", [](PRINTER& item) { item.flags = PRINTER_ENABLED; });
    power->syncAll();

    // The printer gets one connection for each copy. Nothing here sets the flag, so a wait ends
    // with a connection or after 60 seconds.
    const auto nextCopy = [&, never = ABORTFLAG()] { return printer.accept(60s, never).value_or(KXPEER()).socket; };
    const auto bytesPrinted = [](int socket) {
        std::vector<char> block(1 << 20);
        std::size_t size = 0;
        // The end of the connection, an error and a timeout all end the count, so a copy that was
        // broken off comes out shorter than the document.
        for (int got; (got = KX_recv(socket, block.data(), block.size(), 60s)) > 0;)
            size += static_cast<std::size_t>(got);
        KX_closesocket(socket);
        return size;
    };
    const std::string document = plot("copy", 20'000'000);  // more than the buffers of a connection hold
    std::ofstream(shop.root / "document") << document;
    shop.submit("Model", "poster.plt", shop.root / "document", 3);
    EXPECT_EQ(bytesPrinted(nextCopy()), document.size());
    // This connection is accepted but not read, so the second copy is still under way at the cut.
    // It is closed only afterwards, because an earlier close would look like a failing printer.
    int second = nextCopy();
    cut();
    KX_closesocket(second);
    // The second copy was incomplete and must come again from its first byte, followed by the
    // third. If the first were repeated too, one more connection would follow that nobody reads,
    // and the job couldn't get to the done queue.
    for (const char* const copy : {"second", "third"})
        EXPECT_EQ(bytesPrinted(nextCopy()), document.size()) << copy << '\n' << shop.log();
    EXPECT_EQ(shop.jobs(QUEUE_DONE, 1).size(), 1u) << "it isn't printed again\n" << shop.log();
}

TEST_F(PowerCut, leavesDeliveredFilesWhole)
{
    shop.change<TYPE_PRINTER>("Printer", [](PRINTER& item) { item.flags = PRINTER_ENABLED; });
    power->syncAll();
    const std::string document = plot("delivered");
    std::ofstream(shop.root / "document") << document;
    shop.submit("Model", "poster.plt", shop.root / "document");
    ASSERT_EQ(shop.jobs(QUEUE_DONE, 1).size(), 1u) << shop.log();
    // The job counts as done here, so its file must be whole on the disk without a sync by the
    // test.
    cut();
    std::vector<std::string> delivered;
    for (const auto& entry : fs::directory_iterator(shop.root / "prints")) delivered.push_back(contentOf(entry.path()));
    // Comparing the whole list finds an empty or shortened file as well as a second one.
    EXPECT_EQ(delivered, std::vector{document});
}

TEST_F(PowerCut, bringsNoCancelledJobBackAndReleasesNone)
{
    std::ofstream(shop.root / "document") << plot("unwanted");
    for (const char* const name : {"cancelled.plt", "held.plt"}) shop.submit("Model", name, shop.root / "document");
    const std::vector<KXJOB> jobs = shop.jobs(QUEUE_PRINT, 2);
    ASSERT_EQ(jobs.size(), 2u) << shop.log();
    // On a busy day the queue's log doesn't grow any more, so a sync of it no longer takes the rest of the disk along.
    for (int i = 0; i < 600; ++i)
        shop.connection->ask(KXLP_SET_JOB_STATUS,
                             {PACKETITEM::make<TYPE_JOBIDLIST>({{jobs[1].id}}),
                              PACKETITEM::make<TYPE_INTVALUE>({i % 2 ? int{JOBSTATUS_WAITING} : int{JOBSTATUS_HELD}})});
    // The loop ends with i = 599, which is odd, so the disk has the job as waiting. Only the hold
    // below can explain a held job after the cut.
    power->syncAll();
    shop.client("cancel " + std::to_string(jobs[0].id));
    shop.client("hold " + std::to_string(jobs[1].id));
    cut();
    const std::vector<KXJOB> left = shop.jobs(QUEUE_PRINT, 1);
    ASSERT_EQ(left.size(), 1u) << shop.log();
    EXPECT_EQ(left[0].id, jobs[1].id);
    EXPECT_EQ(left[0].status, JOBSTATUS_HELD);
    EXPECT_TRUE(shop.jobs(QUEUE_AUTODETECT).empty()) << "nor as a document that was lost";
}

TEST_F(PowerCut, takesBackNoChangeThatAClientWasAnswered)
{
    const fs::path password = shop.root / "password";
    std::ofstream(password) << "secret\n";
    // The password is first read in the third case, after two cuts, so the file must be on the
    // disk before them.
    power->syncAll();
    const struct {
        const char* change;
        std::vector<std::string> commands;
        const char *asks, *says;
    } cases[] = {
        {"a set-up", {"set pagesetup Model copies=3"}, "show pagesetup Model", "\"copies\": 3"},
        {"a new printer", {"addprinter Roll SC-P9500"}, "printers", "Roll"},
        {"secure mode", {"adduser anna --superuser < " + KXShellWord(password), "secure on"}, "secure", "on"},
    };
    for (const auto& c : cases) {
        for (const std::string& command : c.commands) shop.client(command);
        // The cut follows the last answer directly; a change that was still only in memory would
        // be gone.
        cut();
        const std::string said = shop.client(c.asks);
        EXPECT_NE(said.find(c.says), said.npos) << c.change << '\n' << said;
    }
}

TEST_F(PowerCut, aRescuedDocumentIsPrintedOnceItsPagesetupIsKnown)
{
    std::ofstream(shop.root / "document") << plot("rescued");
    const struct {
        const char* before;
        std::function<void(const std::string& job)> happens;
    } cases[] = {
        {"nothing", [](const std::string&) {}},
        {"it is released", [&](const std::string& job) { shop.client("release " + job); }},
        {"its queue is released", [&](const std::string&) { shop.client("release autodetect"); }},
        {"it is held by hand", [&](const std::string& job) { shop.client("hold " + job); }},
        {"it is released before a kill",
         [&](const std::string& job) { shop.client("release " + job), restart(SIGKILL); }},
        {"it is released before a stop",
         [&](const std::string& job) { shop.client("release " + job), restart(SIGTERM); }},
    };
    for (const auto& c : cases) {
        shop.submit("Model", "poster.plt", shop.root / "document");
        // The kill must not come before the job is in the print queue. The result itself isn't
        // needed.
        shop.jobs(QUEUE_PRINT, 1);
        shop.end(SIGKILL);
        // Opening the files for writing empties them first, so nothing of the old job list is left
        // in either.
        for (const char* const file : {"lib/defaultkx.jobs", "lib/defaultkx.jobs-wal"})
            std::ofstream(shop.root / file) << "damaged";
        start();
        const std::string job = std::to_string(shop.jobs(QUEUE_AUTODETECT, 1).at(0).id);
        c.happens(job);
        // Whatever was done to it, the job must still be held and name the move it waits for,
        // because a release doesn't tell which page setup it belongs to.
        const KXJOB held = shop.jobs(QUEUE_AUTODETECT, 1).at(0);
        EXPECT_EQ(held.status, JOBSTATUS_HELD) << c.before;
        EXPECT_NE(held.waits_for.find("move"), std::string::npos) << c.before;
        EXPECT_EQ(shop.client("move " + job + " Model"), "") << c.before;
        EXPECT_EQ(shop.jobs(QUEUE_PRINT, 1).size(), 1u) << c.before << '\n' << shop.log();
        // This empties the print queue, so that the next case can expect one job again.
        shop.client("cancel print");
    }
}

// Nobody waits until pages are on the disk, so a power cut may leave their files empty.
TEST_F(PowerCut, onlyPagesThatDidNotReachTheDiskAreMadeAgain)
{
    std::ofstream(shop.root / "page.ps") << SHOP::small_page;
    shop.submit("Model", "page.ps", shop.root / "page.ps");
    // The job is looked up anew on each call, since a page that is made again may have another
    // path.
    const auto printFile = [&] {
        const KXJOB job = shop.jobs(QUEUE_PRINT, 1).at(0);
        return KXFindRipJobPageOfType(job.output_pages, PAGE_PRINT)->files.at(0);
    };
    const PAGEFILE made = printFile();
    shop.end(SIGKILL);
    // An empty file under a known name is what a power cut can leave. The server is stopped first,
    // so it finds the damage when it starts.
    fs::resize_file(shop.root / made.path, 0);
    start();
    const PAGEFILE made_again = printFile();
    EXPECT_EQ(fs::file_size(shop.root / made_again.path), made.size);
    EXPECT_EQ(countOf(shop.log(), "didn't reach the disk"), 1u) << shop.log();

    // After an orderly stop the page is whole, so the path must stay the same and the log must not
    // get a second message.
    shop.end(SIGTERM);
    start();
    EXPECT_EQ(printFile().path, made_again.path) << shop.log();
    EXPECT_EQ(countOf(shop.log(), "didn't reach the disk"), 1u) << shop.log();
}

TEST_F(PowerCut, aServerStartsOnADiskWithoutAFreeByte)
{
    // The server has to cope with a full disk both after an orderly stop and after a kill, which
    // leaves it no time to tidy up.
    for (const int signal : {SIGTERM, SIGKILL}) {
        shop.end(signal);
        power->fill();
        shop.start();
        // No job was submitted, so an empty answer is the right one.
        EXPECT_TRUE(shop.client("jobs").empty()) << shop.log();
    }
}
