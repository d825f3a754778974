// What the cluster port gives to tools and takes from them, and what a job's connection gives to a node.
#include "tests/support/cluster.h"

#include "kxlib/items/output.h"
#include "kxlib/system/crypto.h"
#include "shared/daemon/daemon.h"
#include "shared/daemon/discovery.h"
#include "shared/daemon/job_needs.h"
#include "shared/daemon/rpc_service.h"

#include <arpa/inet.h>
#include <csignal>
#include <ctime>
#include <fstream>
#include <gtest/gtest.h>
#include <ranges>
#include <thread>

namespace fs = std::filesystem;
using namespace std::literals;

namespace {

// The first word of the answer; 0: none.
unsigned answerOf(KXRPC& rpc)
{
    unsigned word = 0;
    // A failed flush skips the read, which would otherwise wait for an answer to a call that never
    // left. A word that is itself 0 can't be told from no answer.
    return rpc.WriteFlush() || rpc.ReadULong(word) ? 0 : word;
}

// For calls whose arguments are all strings. It takes just the first word of the answer; what
// follows, such as the path after SLAVEPROC_PUT_FILE, is left for the caller to read.
unsigned ask(KXRPC& rpc, unsigned procedure, const std::vector<std::string>& texts = {})
{
    rpc.WriteCall(procedure);
    for (const std::string& text : texts) rpc.WriteString(text);
    return answerOf(rpc);
}

// To the command connection of that user. False: it was refused.
bool attach(KXRPC& rpc, const std::string& user, int number = 0)
{
    // A client that has just connected or logged in may not be listed under its name yet, so the
    // list is fetched again. A refusal is tried again as well, and false comes only when waitUntil
    // gives up.
    return waitUntil([&] {
        unsigned count = 0;
        if (ask(rpc, SLAVEPROC_LIST_CLIENTS) != RPC_OK || rpc.ReadULong(count)) return false;
        for (PACKETITEM item; count-- > 0 && rpc.ReadPacketable(item) == 0;) {
            if (item.get<TYPE_CONNECTEDCLIENT>()->username != user) continue;
            rpc.WriteCall(SLAVEPROC_ATTACH_CLIENT);
            rpc.WriteULong(item.get<TYPE_CONNECTEDCLIENT>()->port);
            // Without a number the call ends after the port, which is a form of the call that the
            // server has to cope with too.
            if (number) rpc.WriteLong(number);
            return answerOf(rpc) == RPC_OK;
        }
        return false;
    });
}

// A connection from another address than all others here have.
std::unique_ptr<KXRPC> strangerAt(unsigned port)
{
    const sockaddr_in own{.sin_family = AF_INET, .sin_addr = {::inet_addr("127.0.0.2")}},
        node{.sin_family = AF_INET, .sin_port = htons(std::uint16_t(port)), .sin_addr = {::inet_addr("127.0.0.1")}};
    const int socket = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (::bind(socket, reinterpret_cast<const sockaddr*>(&own), sizeof own) != 0 ||
        ::connect(socket, reinterpret_cast<const sockaddr*>(&node), sizeof node) != 0)
        throw std::runtime_error("cannot connect");
    // Static, so that the flag is still there after this function has returned the connection.
    static const ABORTFLAG never = 0;
    return std::make_unique<KXRPC>(KXPEER{socket, "127.0.0.1", port}, never);
}

// The server finds the test as it finds a render node.
class ANNOUNCED {
public:
    ANNOUNCED(const INSTALLATION& server, const KXLISTENER& listener)
    {
        std::ifstream(server.root / "lib/built_from") >> built_from;
        // The port is copied into the thread, which therefore doesn't touch the listener.
        thread_ = std::thread([this, port = listener.port()] { BroadcastThread(port, abort_, describe); });
    }
    ~ANNOUNCED()
    {
        // The flag has to come before the join, which waits for the broadcasting to end. Leaving
        // out the join would end the whole test program, as a std::thread must not be destroyed
        // while joinable.
        KXAbort(abort_);
        thread_.join();
    }

private:
    static PRODUCTINFO describe()
    {
        return {.product = "Kelvaro Orvane Cluster Node", .version = exactVersion(), .broadcast_id = 1};
    }
    ABORTFLAG abort_ = 0;
    std::thread thread_;
};

// The test plays a render node that has taken a job.
struct FALSENODE {
    // Waits up to two minutes for the server to bring a job; if none comes, value() throws and the
    // test fails there instead of going on without a connection.
    explicit FALSENODE(KXLISTENER& listener) : master(listener.accept(120s, never).value(), never)
    {
        unsigned procedure = 0, reserved = 0;
        PACKETITEM settings, item;
        // The parts of SLAVEPROC_START_JOB in the order in which they are sent, the same that the
        // last test here writes itself. The first failed read stops the chain.
        EXPECT_EQ(master.ReadULong(procedure) || master.ReadULong(reserved) || master.ReadPacketable(settings) ||
                      master.ReadPacketable(item),
                  0);
        job = *item.get<TYPE_KXJOB>();
        // With this the job counts as taken, and the connection turns round: from now on the node
        // calls and the server answers.
        master.WriteRPC(RPC_OK);
        master.WriteFlush();
    }
    unsigned askForItem(unsigned type, KXKEY_ELEMENT key, const std::string& digest_here = {})
    {
        master.WriteCall(SLAVEPROC_GET_DBITEM);
        master.WriteULong(type);
        master.WriteULong(0);
        master.WriteKXKEY(key);
        // The digest of a copy that the node already has; if it still fits, the answer carries an
        // empty item instead of the whole one.
        if (!digest_here.empty()) master.WriteString(digest_here);
        return answerOf(master);
    }

    // Must stay above the connection, which is constructed with it: members are initialised in the
    // order of their declaration.
    ABORTFLAG never = 0;
    KXRPC master;
    KXJOB job;
};

}  // namespace

TEST(ClusterPort, givesAndTakesOnlyWhatItMay)
{
    INSTALLATION server(itemsWith({}, 1));
    server.start();
    // The cluster port lies three above the server's own. Tests that play a node go the other way
    // and enter their listener's port less three.
    const auto rpc = KXRPC::connect("127.0.0.1", server.port + 3);
    ASSERT_TRUE(rpc);
    std::ofstream(server.root / "spool/given") << "given";
    // The link lies in an allowed directory but leads to a forbidden file, so comparing the
    // beginning of the path isn't enough to refuse it.
    fs::create_symlink(server.root / "etc/serverid", server.root / "spool/link");
    EXPECT_EQ(ask(*rpc, SLAVEPROC_GET_FILE, {"spool/given"}), RPC_OK);
    EXPECT_EQ(rpc->GetFile(server.root / "got"), 0);
    for (const char* const path : {"spool/link", "etc/serverid", "spool/../etc/serverid", "lib/defaultkx.dbd/items.db",
                                   "/etc/passwd", "spool/missing", ""})
        EXPECT_EQ(ask(*rpc, SLAVEPROC_GET_FILE, {path}), RPC_ERROR) << path;
    for (const char* const path :
         {"etc/serverid", "lib/icc/../../etc/serverid", "lib/icc/", "lib/icc", "lib/icc/missing.icc"})
        EXPECT_EQ(ask(*rpc, SLAVEPROC_RM_FILE, {path}), RPC_ERROR) << path;
    fs::create_directory_symlink(server.root / "etc", server.root / "lib/icc/link");
    for (const char* const path :
         {"etc/new.icc", "lib/icc/../new.icc", "lib/icc/link/below/new.icc", "lib/icc/match", "lib/icc/"})
        EXPECT_EQ(ask(*rpc, SLAVEPROC_PUT_ICC_PROFILE, {path, "new.icc"}), RPC_ERROR) << path;
    // The path through the link must be refused before its missing directories are made, or
    // "below" would now exist inside etc.
    EXPECT_FALSE(fs::exists(server.root / "etc/below"));
    EXPECT_EQ(ask(*rpc, SLAVEPROC_PUT_ICC_PROFILE, {"lib/icc/mine/new.icc", "new.icc"}), RPC_OK);
    EXPECT_EQ(rpc->WriteFile(server.root / "got"), 0);
    EXPECT_EQ(ask(*rpc, SLAVEPROC_RM_FILE, {"lib/icc/mine/new.icc"}), RPC_OK);

    EXPECT_EQ(ask(*rpc, SLAVEPROC_PUT_FILE, {"/elsewhere/.."}), RPC_ERROR);
    std::string path;
    // Of the path sent, just the file name counts: the first upload becomes raster/page.ovg. The
    // second finds that name taken and must get another, so that it doesn't overwrite the first.
    for (const bool second : {false, true}) {
        EXPECT_EQ(ask(*rpc, SLAVEPROC_PUT_FILE, {"/elsewhere/page.ovg"}), RPC_OK);
        EXPECT_EQ(rpc->ReadString(path), 0);
        EXPECT_EQ(path == "raster/page.ovg", !second) << path;
        EXPECT_EQ(rpc->WriteFile(server.root / "got"), 0);
    }
    // Calls on one connection are handled in turn, so this answer means that the server is through
    // with the upload before it and the file can be read.
    EXPECT_EQ(ask(*rpc, SLAVEPROC_PING, {}), RPC_OK);
    EXPECT_EQ(contentOf(server.root / path), "given");
    // The next call is expected to bring no answer at all; this keeps the test from waiting long
    // for it.
    rpc->setTimeout(1s);
    EXPECT_EQ(ask(*rpc, SLAVEPROC_GET_DBITEM, {}), 0u) << "items go only to a node that works on a job";
}

TEST(ClusterPort, inSecureModeOnlyToolsOfAUserHandDocumentsIn)
{
    std::string text = itemsWith({}, 1);
    // Replaces what stands between the first "options" key and the next comma, so the setting must
    // not be the last in its object.
    const std::size_t options = text.find("\"options\": ");
    text.replace(options, text.find(',', options) - options,
                 "\"options\": " + std::to_string(SETTING_SECURE_MODE | SETTING_FIXED_JOBTICKETS));
    // The last bracket closes the list of items, so the accounts become one more item at its end.
    // The file holds digests of the passwords, while login() below is given the passwords
    // themselves.
    text.insert(
        text.rfind(']'),
        R"(, {"class": "USERACCOUNT", "name": "Users", "item": [{"uid": 0, "gid": 0, "name": "root", "mask": 448, "password_digest": ")" +
            sha256Hex("secret") + R"("}, {"uid": 7, "gid": 7, "name": "dora", "password_digest": ")" +
            sha256Hex("other") + R"("}]})");
    INSTALLATION server(text);
    server.start();
    SERVERCONNECTION client("127.0.0.1", server.port);
    client.login("root", "secret");
    const KXKEY_ELEMENT pagesetup = firstItem(client, TYPE_PAGESETUP).key;
    const std::string file = server.root / "poster.pdf";
    std::ofstream(file) << document({magenta_bar});

    // The job's number; 0: refused.
    const auto submit = [&](KXRPC& rpc) {
        rpc.WriteCall(SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION_RETURN_JOBID);
        rpc.WriteString(file);
        for (const KXKEY_ELEMENT key : {pagesetup, KXKEY_ELEMENT(), KXKEY_ELEMENT()}) rpc.WriteKXKEY(key);
        rpc.WriteULong(0);  // no job ticket follows
        rpc.WriteULong(1);
        rpc.WriteKXKEY({});
        rpc.WriteLong(0);
        rpc.WriteString("");
        rpc.WriteLong(0);
        rpc.WriteULong(0);
        rpc.WriteULong(0);
        unsigned word = 0;
        int job = 0;
        EXPECT_EQ(rpc.WriteFlush() + rpc.ReadULong(word), 0);
        if (word != RPC_OK) return 0;
        EXPECT_EQ(rpc.WriteFile(file) + rpc.ReadLong(job), 0);
        return job;
    };
    EXPECT_EQ(submit(*KXRPC::connect("127.0.0.1", server.port + 3)), 0) << "nobody has logged in";

    const auto rpc = KXRPC::connect("127.0.0.1", server.port + 3);
    ASSERT_TRUE(attach(*rpc, "root", client.attachNumber()));
    const int job = submit(*rpc);
    EXPECT_GT(job, 0);
    // Stays connected without a login until the end of the test; it is the client with the empty
    // name that the last loop attaches to.
    SERVERCONNECTION stranger("127.0.0.1", server.port);
    EXPECT_TRUE(waitUntil([&] { return fs::exists(server.root / "prints") && !fs::is_empty(server.root / "prints"); }));

    const KXJOB printed = client.askFor<TYPE_KXJOB>(
        KXLP_GET_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.job_id = static_cast<unsigned>(job)})});
    const std::string received = printed.input_pages.at(0).received_files.at(0).path;
    // The file exists in a directory that tools may read from, so the refusal that follows can
    // only be due to no job of the user having it.
    std::ofstream(server.root / "spool/of_no_job") << "text";
    EXPECT_EQ(ask(*rpc, SLAVEPROC_GET_FILE, {"spool/of_no_job"}), RPC_ERROR);
    EXPECT_EQ(ask(*rpc, SLAVEPROC_GET_FILE, {received}), RPC_OK);
    EXPECT_EQ(ask(*KXRPC::connect("127.0.0.1", server.port + 3), SLAVEPROC_GET_FILE, {received}), RPC_ERROR);
    SERVERCONNECTION dora("127.0.0.1", server.port);
    dora.login("dora", "other");
    const auto doras = KXRPC::connect("127.0.0.1", server.port + 3);
    ASSERT_TRUE(attach(*doras, "dora", dora.attachNumber()));
    EXPECT_EQ(ask(*doras, SLAVEPROC_GET_FILE, {received}), RPC_ERROR) << "it is another user's job";
    EXPECT_EQ(ask(*doras, SLAVEPROC_PUT_FILE, {"page.ovg"}), RPC_OK);
    for (const unsigned procedure : {SLAVEPROC_PUT_ICC_PROFILE, SLAVEPROC_RM_FILE}) {
        const auto tool = KXRPC::connect("127.0.0.1", server.port + 3);
        ASSERT_TRUE(attach(*tool, "dora", dora.attachNumber()));
        EXPECT_EQ(ask(*tool, procedure, {"lib/icc/match/cmyk.icc", "cmyk.icc"}), RPC_ERROR) << "all jobs need it";
    }
    // Root's client is the target, once without a number and once with the number of dora's own
    // client. Knowing the port from the list, or having a valid number for somebody else, must not
    // be enough.
    for (const int number : {0, dora.attachNumber()}) {
        const auto tool = KXRPC::connect("127.0.0.1", server.port + 3);
        unsigned count = 0;
        PACKETITEM item;
        ASSERT_EQ(ask(*tool, SLAVEPROC_LIST_CLIENTS), RPC_OK);
        ASSERT_EQ(tool->ReadULong(count) + tool->ReadPacketable(item), 0);
        // Root's client was the first to connect and is expected at the head of the list, so
        // reading one entry will do.
        ASSERT_EQ(item.get<TYPE_CONNECTEDCLIENT>()->username, "root");
        tool->WriteCall(SLAVEPROC_ATTACH_CLIENT);
        tool->WriteULong(item.get<TYPE_CONNECTEDCLIENT>()->port);
        if (number) tool->WriteLong(number);
        EXPECT_EQ(answerOf(*tool), RPC_ERROR) << "it acts for nobody who shares its address";
    }

    // The calls that change anything, for a tool whose client hasn't logged in.
    for (const unsigned procedure :
         {SLAVEPROC_SUBMIT_FILE, SLAVEPROC_PUT_ICC_PROFILE, SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION, SLAVEPROC_RM_FILE,
          SLAVEPROC_CREATE_ASSET_FROM_FILE, SLAVEPROC_PUT_FILE}) {
        const auto tool = KXRPC::connect("127.0.0.1", server.port + 3);
        ASSERT_TRUE(attach(*tool, ""));
        EXPECT_EQ(ask(*tool, procedure, {"lib/icc/match/cmyk.icc", "cmyk.icc"}), RPC_ERROR) << procedure;
    }
    const std::string log = server.log();
    // Splitting gives one piece more than the message occurs: eight pieces for seven messages.
    EXPECT_EQ(std::ranges::distance(std::views::split(log, "Cannot retrieve login info"sv)), 1 + 7)
        << "one for each refusal";
}

TEST(ClusterPort, aDocumentKeepsTheTicketThatItBrings)
{
    INSTALLATION server(itemsWith({}, 1));
    server.start();
    // With the printer off, the job stays in the print queue, where its page setup can be looked
    // at.
    server.client("switch SC-P9000 off");
    server.client("copy pagesetup SC-P9000 Other");
    SERVERCONNECTION client("127.0.0.1", server.port);
    const std::string file = server.root / "poster.pdf";
    std::ofstream(file) << document({magenta_bar});
    const auto rpc = KXRPC::connect("127.0.0.1", server.port + 3);
    rpc->WriteCall(SLAVEPROC_SUBMIT_FILE);
    rpc->WriteString(file);
    for (const KXKEY_ELEMENT key :
         {KXKEY_ELEMENT(firstItem(client, TYPE_PAGESETUP).key), KXKEY_ELEMENT(), KXKEY_ELEMENT()})
        rpc->WriteKXKEY(key);
    // Says that a job ticket follows; the submission in the test above writes 0 here and goes
    // straight on to the next field.
    rpc->WriteULong(1);
    rpc->WritePacketable(PACKETITEM::make<TYPE_JOBTICKET>({.rgb_profile = "monitors/sRGB.icc", .intent = 2}));
    rpc->WriteKXKEY({});
    rpc->WriteLong(0);
    rpc->WriteULong(0);
    rpc->WriteULong(0);
    ASSERT_EQ(answerOf(*rpc), RPC_OK);
    ASSERT_EQ(rpc->WriteFile(file) + rpc->WriteFlush(), 0);
    ASSERT_TRUE(waitUntil([&] { return !jobsIn(server, QUEUE_PRINT).empty(); })) << server.log();
    EXPECT_EQ(jobsIn(server, QUEUE_PRINT)[0].pagesetup->intent, 2u);
    // The other page setup is a copy made without the ticket, so an intent of 2 after the move
    // must have come along with the job.
    server.client("move print Other");
    ASSERT_TRUE(waitUntil([&] { return !jobsIn(server, QUEUE_PRINT).empty(); })) << server.log();
    EXPECT_EQ(jobsIn(server, QUEUE_PRINT)[0].pagesetup->intent, 2u);
}

TEST(ClusterPort, answersWithAllPagesOfAnAsset)
{
    INSTALLATION server(itemsWith({}, 1));
    server.start();
    const struct {
        const char* what;
        std::string content;
        std::size_t pages;
    } cases[] = {
        {"many pages", longDocument(40), 40},
        {"no pages", "%PDF-1.4\nand nothing more", 0},
    };
    const auto rpc = KXRPC::connect("127.0.0.1", server.port + 3);
    for (const auto& c : cases) {
        std::ofstream(server.root / "asset.pdf") << c.content;
        ASSERT_EQ(ask(*rpc, SLAVEPROC_CREATE_ASSET_FROM_FILE, {"asset.pdf"}), RPC_OK);
        ASSERT_EQ(rpc->WriteFile(server.root / "asset.pdf"), 0);
        std::size_t pages = 0;
        // The numbers of the pages end with a 0, so an asset without pages is answered with that
        // alone. A broken connection ends the loop as well, which is why alive() is checked below.
        for (int id = 0; rpc->ReadLong(id) == 0 && id != 0;) ++pages;
        EXPECT_EQ(pages, c.pages) << c.what;
        EXPECT_TRUE(rpc->alive()) << c.what;
    }
}

TEST(ClusterPort, aDocumentThatIsCancelledWhileItArrivesLeavesNoFile)
{
    INSTALLATION server(itemsWith({}, 1));
    server.start();
    const auto rpc = KXRPC::connect("127.0.0.1", server.port + 3);
    std::ofstream(server.root / "asset.pdf") << longDocument(1);
    ASSERT_EQ(ask(*rpc, SLAVEPROC_CREATE_ASSET_FROM_FILE, {"asset.pdf"}), RPC_OK);
    // The job is in the spool queue as soon as the call has been accepted, before any content
    // arrives; the cancellation thus falls between the answer and the file.
    server.client("cancel " + std::to_string(jobsIn(server, QUEUE_SPOOL).at(0).id));
    ASSERT_EQ(rpc->WriteFile(server.root / "asset.pdf"), 0);
    int id = 0;
    EXPECT_NE(rpc->ReadLong(id), 0) << "the connection has ended";
    EXPECT_TRUE(fs::is_empty(server.root / "spool"));
}

TEST(ClusterPort, aNodeGetsOnlyWhatItsJobNeedsAndCannotLoseIt)
{
    KXLISTENER listener;
    // Port 0 lets the system pick a free one, which is known only after opening; the server's
    // items are written with it afterwards.
    ASSERT_EQ(listener.open(0, 5), 0);
    INSTALLATION server(itemsWith({{listener.port() - 3}}));
    const ANNOUNCED announced(server, listener);
    server.start();
    SERVERCONNECTION client("127.0.0.1", server.port);
    // Added to the server but used by no part of the job, so asking for its key must fail although
    // the key is valid.
    const KXKEY_ELEMENT other = add<TYPE_JOBTICKET>(server, "Of other jobs", {});
    std::ofstream(server.root / "spool/other") << "of another job";
    print(server, document({magenta_bar}));

    FALSENODE node(listener);
    const std::string input = node.job.input_pages.at(0).received_files.at(0).path;
    EXPECT_EQ(node.askForItem(TYPE_PAGESETUP, node.job.pagesetup_key), RPC_OK);
    PACKETITEM item;
    std::string name, digest;
    ASSERT_EQ(node.master.ReadPacketable(item) || node.master.ReadString(name) || node.master.ReadString(digest), 0);
    // The job names its page setup, and that names the printer: what is needed is followed from
    // item to item. The destination below shows where this stops.
    EXPECT_EQ(node.askForItem(TYPE_PRINTER, item.get<TYPE_PAGESETUP>()->printer_key), RPC_OK);
    EXPECT_EQ(node.askForItem(TYPE_PAGESETUP, node.job.pagesetup_key, digest), RPC_OK);
    EXPECT_TRUE(node.master.ReadPacketable(item) == 0 && item.type() == 0) << "it has that one";
    EXPECT_EQ(node.askForItem(TYPE_JOBTICKET, other), RPC_ERROR);
    EXPECT_EQ(node.askForItem(TYPE_DESTINATION, firstItem(client, TYPE_DESTINATION).key), RPC_ERROR)
        << "the printer names it";
    // A file of another job, one outside the allowed directories, a profile that this job doesn't
    // use, and a path that begins like an allowed one but climbs out. The digest is refused like
    // the content, as it would tell something about the file.
    for (const unsigned procedure : {SLAVEPROC_GET_FILE, SLAVEPROC_GET_FILE_DIGEST})
        for (const char* const path :
             {"spool/other", "etc/serverid", "lib/icc/printers/printer.icc", "lib/icc/match/../../../etc/serverid"})
            EXPECT_EQ(ask(node.master, procedure, {path}), RPC_ERROR) << path;
    EXPECT_EQ(ask(node.master, SLAVEPROC_GET_FILE_DIGEST, {"lib/icc/match/cmyk.icc"}), RPC_OK);

    node.master.WriteCall(SLAVEPROC_CANCEL_JOB);  // which nobody has asked for
    node.master.WriteULong(node.job.id);
    node.master.WriteULong(QUEUE_IMAGE);
    EXPECT_EQ(answerOf(node.master), RPC_OK);
    // The node claims to be finished without handing in a result, as if its own cancellation
    // counted. The server must treat that as a loss and give the job out again, which the next
    // accept waits for.
    EXPECT_EQ(ask(node.master, SLAVEPROC_JOB_DONE), RPC_OK);

    FALSENODE again(listener);
    EXPECT_EQ(again.job.id, node.job.id);
    EXPECT_EQ(ask(again.master, SLAVEPROC_PUT_FILE, {"page.ovg"}), RPC_OK);
    EXPECT_EQ(again.master.WriteFile(server.root / "poster.pdf"), 0);
    // The first file was really uploaded on this connection, the second is one that the node never
    // sent. One such entry is enough to refuse the whole result.
    again.job.output_pages = {{.type = PAGE_IMAGED, .files = {{.path = "raster/page.ovg"}, {.path = "spool/other"}}}};
    again.master.WriteCall(SLAVEPROC_JOB_FINALISE);
    again.master.WritePacketable(PACKETITEM::make<TYPE_KXJOB>(again.job));
    EXPECT_EQ(answerOf(again.master), RPC_ERROR);

    const auto isHeld = [&] { return jobsIn(server, QUEUE_IMAGE).at(0).status == JOBSTATUS_HELD; };
    EXPECT_TRUE(waitUntil(isHeld)) << "the only node has lost it twice";
    server.client("release " + std::to_string(node.job.id));
    FALSENODE once_more(listener);
    // A page said to be imaged that lists no file at all; accepting it would pass on a job with
    // nothing to render.
    once_more.job.output_pages = {{.type = PAGE_IMAGED}};
    once_more.master.WriteCall(SLAVEPROC_JOB_FINALISE);
    once_more.master.WritePacketable(PACKETITEM::make<TYPE_KXJOB>(once_more.job));
    EXPECT_EQ(answerOf(once_more.master), RPC_ERROR) << "a page without its file";
    EXPECT_TRUE(waitUntil(isHeld));
    // Clearing up after a refused result must touch neither the job's input, which another try
    // needs, nor the foreign file that the node had listed. The page that it did upload has to go,
    // as the next check shows.
    EXPECT_TRUE(fs::exists(server.root / input) && fs::exists(server.root / "spool/other"));
    EXPECT_TRUE(fs::is_empty(server.root / "raster"));
}

TEST(ClusterPort, aPoolsJobThatTwoNodesLoseIsTriedForNoOtherPrinter)
{
    KXLISTENER listeners[2];
    for (KXLISTENER& listener : listeners) ASSERT_EQ(listener.open(0, 5), 0);
    INSTALLATION server(itemsWith({{listeners[0].port() - 3}, {listeners[1].port() - 3}}));
    const ANNOUNCED announced(server, listeners[0]), announced_too(server, listeners[1]);
    server.start();
    SERVERCONNECTION client("127.0.0.1", server.port);
    const auto item = [](int id) { return std::vector{PACKETITEM::make<TYPE_DBREQUEST>({.id = id})}; };
    const DBASEFILEINFO first = firstItem(client, TYPE_PAGESETUP), printer = firstItem(client, TYPE_PRINTER);
    PAGESETUP other = client.askFor<TYPE_PAGESETUP>(KXLP_GET_ITEM, item(first.id));
    // The second page setup is a copy of the first that differs in its printer, so the pool has
    // another printer to turn to.
    other.printer_key =
        add<TYPE_PRINTER>(server, "Other", client.askFor<TYPE_PRINTER>(KXLP_GET_ITEM, item(printer.id)));
    const KXKEY_ELEMENT second = add<TYPE_PAGESETUP>(server, "Other", other);
    add<TYPE_PAGESETUPPOOL>(server, "Both", {.members = {{.key = first.key}, {.key = second}}});
    std::ofstream(server.root / "poster.pdf") << document({magenta_bar});
    server.client("print --no-wait --to Both " + (server.root / "poster.pdf").string());
    {
        // Either node may get the job first, so both wait at the same time. Each takes the job and
        // drops the connection at once, as the object dies at the end of its scope; the block ends
        // when both losses have happened.
        const std::jthread first_loss([&] { FALSENODE lost(listeners[0]); });
        FALSENODE lost(listeners[1]);
    }
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs image").find("failed") != std::string::npos; }))
        << server.client("jobs");
}

TEST(ClusterPort, neitherPrintersNorNodesBringCodeIn)
{
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 5), 0);
    INSTALLATION server(itemsWith({{listener.port() - 3}}));
    const ANNOUNCED announced(server, listener);
    server.start();
    const fs::path module = fs::path(KX_TREE).parent_path() / "tests/settings_plugin.so";
    // If the module were missing, the refusals below would prove nothing.
    ASSERT_TRUE(fs::exists(module));
    std::string climbing;
    // Twenty steps up reach the root from any directory less deep than that, since ".." at the
    // root stays there. The module's path without its leading slash then leads down to it.
    for (int i = 0; i < 20; ++i) climbing += "../";
    climbing += module.relative_path();
    EXPECT_THROW(change<TYPE_PRINTER>(server, [&](PRINTER& printer) { printer.driver_file_name = climbing; }),
                 SERVERERROR);
    print(server, document({magenta_bar}));

    FALSENODE node(listener);
    EXPECT_EQ(ask(node.master, SLAVEPROC_PUT_FILE, {"page.ovg"}), RPC_OK);
    EXPECT_EQ(node.master.WriteFile(server.root / "poster.pdf"), 0);
    // The node may change the name and the output pages. The filter, the owner, the source, the
    // time and the flags set below are the server's business and must not be taken over from the
    // result.
    KXJOB made = node.job;
    made.name = "made";
    made.output_pages = {{.type = PAGE_IMAGED, .files = {{.path = "raster/page.ovg"}}}};
    made.inputfilter_file_name = climbing;
    made.ownership = OWNERSHIP{.uid = 7};
    made.source = "somebody else";
    // Nearly 28 hours ahead, far more than the test can last, so a time taken from the node would
    // show.
    made.done_time = std::time(nullptr) + 100'000;
    made.flags |= JOB_DELETE_INPUT_FILES | JOB_J4;
    node.master.WriteCall(SLAVEPROC_JOB_FINALISE);
    node.master.WritePacketable(PACKETITEM::make<TYPE_KXJOB>(made));
    ASSERT_EQ(answerOf(node.master), RPC_OK);
    std::vector<KXJOB> imaged;
    EXPECT_TRUE(waitUntil([&] { return (imaged = jobsIn(server, QUEUE_RENDER)).size() == 1; }));
    ASSERT_EQ(imaged.size(), 1u);
    EXPECT_EQ(imaged[0].name, "made");
    EXPECT_EQ(imaged[0].output_pages, made.output_pages);
    EXPECT_NE(imaged[0].inputfilter_file_name, climbing);
    EXPECT_NE(imaged[0].source, made.source);
    EXPECT_LE(imaged[0].done_time, std::time(nullptr)) << "the node's clock is wrong";
    EXPECT_EQ(imaged[0].flags & (JOB_DELETE_INPUT_FILES | JOB_J4), 0u);
    // Linux lists in this file what is mapped into the process; a module that the server had
    // loaded would appear there by name.
    EXPECT_EQ(contentOf("/proc/" + std::to_string(server.process()) + "/maps").find("settings_plugin"),
              std::string::npos);
}

TEST(ClusterPort, onlyTheServerThatGaveAJobCanStopIt)
{
    INSTALLATION node({}, "ovslave"), master(itemsWith({{node.port}}));
    switchOn(node);
    master.start();
    const unsigned job = print(master, longDocument(20));
    // Files in the node's work directory show that it is busy with the job, so the cancellation
    // below has something that it could stop.
    ASSERT_TRUE(waitUntil([&] { return !fs::is_empty(workDirectory(node, "raster")); }));
    const auto stranger = strangerAt(node.port + 3);
    stranger->WriteCall(SLAVEPROC_CANCEL_JOB);
    stranger->WriteULong(job);
    stranger->WriteULong(QUEUE_IMAGE);
    // The answer is the same whether or not anything was stopped; that the job went on is shown by
    // the twenty prints at the end.
    EXPECT_EQ(answerOf(*stranger), RPC_OK);

    // One path is absolute, the other begins in lib and climbs out of it. Both are named as code
    // that the job needs, and the node must refuse the job rather than look there.
    for (const char* const path : {"/proc", "lib/../../../proc"}) {
        const auto rpc = strangerAt(node.port + 3);
        rpc->setTimeout(10s);
        rpc->WriteCall(SLAVEPROC_START_JOB);
        rpc->WriteULong(0);
        rpc->WritePacketable(PACKETITEM::make<TYPE_SYSTEMSETTINGS>({}));
        rpc->WritePacketable(PACKETITEM::make<TYPE_KXJOB>({.id = 77, .queue = QUEUE_IMAGE}));
        writePageNeeds(*rpc, {.code = {{path, "digest"}}});
        EXPECT_EQ(answerOf(*rpc), RPC_ERROR) << path;
    }
    EXPECT_EQ(takePrints(master).size(), 20u);
    EXPECT_FALSE(hasLogged(master, lost_text));
}
