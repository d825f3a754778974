// Servers and render nodes, several of them on this machine.
#include "installation.h"

#include "programs/kxclient/connection.h"
#include "kxlib/items/client.h"
#include "kxlib/system/crypto.h"
#include "shared/daemon/rpc_service.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <sys/mount.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// The ready-made printer. The server itself works last, and without slots of its own it leaves all work to its nodes.
std::string items(const std::vector<const INSTALLATION*>& nodes, int own_slots = 0)
{
    std::string list = R"({"host": "localhost", "node_flags": 31})";
    for (const INSTALLATION* const node : nodes)
        list += R"(, {"product": "Kelvaro Orvane Cluster Node", "node_name": "node", "host": "127.0.0.1", "cpus": 2, "image_limit": 2, "render_limit": 2, "node_flags": 7, "port": )" +
                std::to_string(node->port + 3) + "}";
    std::string text = contentOf(fs::path(KX_SOURCE) / "install/defaults/items.json");
    const std::string slots = std::to_string(own_slots);
    const std::string settings = R"("image_slots": 2, "render_slots": 2)";
    text.replace(text.find(settings), settings.size(), R"("image_slots": )" + slots + R"(, "render_slots": )" + slots);
    return text.insert(text.rfind(']'), R"(, {"class": "PRODUCTINFO", "name": "SlaveConfig", "item": [)" + list + "]}");
}

// A document with a page for each text of drawing commands.
std::string document(const std::vector<std::string>& pages, int size = 200)
{
    std::string text = "%PDF-1.4\n", kids;
    std::vector<std::size_t> offsets;
    const auto object = [&](const std::string& content) {
        offsets.push_back(text.size());
        text += std::to_string(offsets.size()) + " 0 obj\n" + content + "\nendobj\n";
    };
    for (std::size_t i = 0; i < pages.size(); ++i) kids += std::to_string(3 + 2 * i) + " 0 R ";
    object("<</Type/Catalog/Pages 2 0 R>>");
    object("<</Type/Pages/Count " + std::to_string(pages.size()) + "/Kids[" + kids + "]>>");
    for (std::size_t i = 0; i < pages.size(); ++i) {
        const std::string edge = std::to_string(size);
        object("<</Type/Page/Parent 2 0 R/MediaBox[0 0 " + edge + ' ' + edge + "]/Contents " + std::to_string(4 + 2 * i) + " 0 R>>");
        object("<</Length " + std::to_string(pages[i].size()) + ">>stream\n" + pages[i] + "\nendstream");
    }
    const std::size_t table = text.size();
    text += "xref\n0 " + std::to_string(offsets.size() + 1) + "\n0000000000 65535 f \n";
    for (const std::size_t offset : offsets) {
        char line[24];
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", offset);
        text += line;
    }
    return text + "trailer<</Size " + std::to_string(offsets.size() + 1) + "/Root 1 0 R>>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
}

// Pages of 10,000 x 10,000 pixels, each with a bar of its own width: enough work to be interrupted.
std::string longDocument(int pages)
{
    std::vector<std::string> bars;
    for (int i = 1; i <= pages; ++i) bars.push_back("0 1 0 0 k 10 10 " + std::to_string(100 * i) + " 50 re f");
    return document(bars, 1200);
}

std::vector<std::string> prints(const INSTALLATION& server)
{
    std::vector<std::string> contents;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(server.root / "prints", error))
        if (entry.path().extension() == ".ep2") contents.push_back(contentOf(entry));
    std::ranges::sort(contents);
    return contents;
}

// Hands a document in and gives the number of its job.
unsigned print(const INSTALLATION& server, const std::string& content)
{
    const std::string name = "poster.pdf";             // print data may hold it
    std::ofstream(server.root / name) << content;
    SERVERCONNECTION connection("localhost", server.port);
    const auto pagesetup = connection.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})}).at(0);
    const INTVALUE job = connection.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.pagesetup_key = pagesetup.key, .name = name})}, server.root / name);
    return static_cast<unsigned>(job.value);
}

// What a server without nodes prints of a document.
std::vector<std::string> printedAlone(const std::string& content)
{
    INSTALLATION alone(items({}, 2));
    alone.start();
    print(alone, content);
    waitUntil([&] { return alone.client("jobs").find("done") != std::string::npos && alone.client("jobs image").empty() && alone.client("jobs render").empty() && alone.client("jobs print").empty(); });
    EXPECT_EQ(alone.end(SIGTERM), 0);
    return prints(alone);
}

bool logged(const INSTALLATION& daemon, const std::string& text)
{
    return waitUntil([&] { return daemon.log().find(text) != std::string::npos; });
}

}  // namespace

TEST(Cluster, aNodePrintsTheSameBytesWithTheServersProfiles)
{
    const std::string poster = document({"0 1 0 0 k 10 10 100 50 re f 1 0 0 rg 30 90 80 80 re f", "1 0 0 0 k 10 10 100 50 re f"});
    const std::vector<std::string> expected = printedAlone(poster);
    ASSERT_EQ(expected.size(), 2u);

    INSTALLATION node({}, "ovslave"), master(items({&node}));
    for (const char* const profile : {"match/cmyk.icc", "printers/printer.icc"})
        std::ofstream(node.root / "lib/icc" / profile) << "another one with the same name";
    node.start();
    master.start();
    print(master, poster);
    EXPECT_TRUE(waitUntil([&] { return prints(master).size() == 2; }));
    EXPECT_TRUE(prints(master) == expected);
    EXPECT_EQ(master.end(SIGTERM), 0);
    EXPECT_EQ(node.end(SIGTERM), 0);
    EXPECT_TRUE(fs::is_empty(node.root / "raster"));
    EXPECT_TRUE(fs::is_empty(node.root / "spool"));
    EXPECT_TRUE(fs::is_empty(node.root / "lib/icc/_slave_icc_dir_"));
}

TEST(Cluster, whatALostNodeLeavesIsDoneElsewhere)
{
    const std::string book = longDocument(4);
    const std::vector<std::string> expected = printedAlone(book);
    ASSERT_EQ(expected.size(), 4u);

    INSTALLATION node({}, "ovslave"), master(items({&node}, 2));
    node.start();
    master.start();
    print(master, book);
    ASSERT_TRUE(logged(master, "Imaging job poster sent to node"));
    ASSERT_TRUE(waitUntil([&] { return !fs::is_empty(node.root / "raster"); }));
    EXPECT_EQ(node.end(SIGKILL), 128 + SIGKILL);
    EXPECT_TRUE(waitUntil([&] { return prints(master).size() == 4; }));
    EXPECT_TRUE(prints(master) == expected);
    EXPECT_NE(master.log().find("Slave either crashed or was stopped by user"), std::string::npos);
    EXPECT_EQ(master.end(SIGTERM), 0);
}

TEST(Cluster, aJobWaitsForItsNodeToComeBack)
{
    const std::string book = longDocument(2);
    INSTALLATION node({}, "ovslave"), master(items({&node}));
    node.start();
    master.start();
    print(master, book);
    ASSERT_TRUE(logged(master, "Imaging job poster sent to node"));
    EXPECT_EQ(node.end(SIGTERM), 0);
    ASSERT_TRUE(waitUntil([&] { return master.client("jobs image").find("waiting") != std::string::npos; }));
    EXPECT_TRUE(logged(master, "Cluster Node node has gone offline"));
    node.start();
    const std::string configuration = master.root / "nodes.json";
    std::ofstream(configuration) << R"([{"host": "localhost", "node_flags": 31}])";
    EXPECT_EQ(master.client("change productinfo SlaveConfig '" + configuration + "'"), "");
    std::ofstream(configuration) << R"([{"host": "localhost", "node_flags": 31}, {"product": "Kelvaro Orvane Cluster Node", "node_name": "again", "host": "127.0.0.1", "cpus": 2, "node_flags": 7, "port": )"
                                 << node.port + 3 << "}]";
    EXPECT_EQ(master.client("change productinfo SlaveConfig '" + configuration + "'"), "");
    EXPECT_TRUE(waitUntil([&] { return prints(master).size() == 2; }));
    EXPECT_EQ(master.end(SIGTERM), 0);
}

TEST(Cluster, aCancelledJobEndsOnItsNode)
{
    INSTALLATION node({}, "ovslave"), master(items({&node}));
    node.start();
    master.start();
    const unsigned job = print(master, longDocument(40));
    ASSERT_TRUE(waitUntil([&] { return !fs::is_empty(node.root / "raster"); }));
    EXPECT_EQ(master.client("cancel " + std::to_string(job)), "");
    EXPECT_TRUE(waitUntil([&] { return master.client("jobs image").empty(); }));
    EXPECT_TRUE(waitUntil([&] { return fs::is_empty(node.root / "raster") && fs::is_empty(node.root / "spool"); }));
    EXPECT_TRUE(fs::is_empty(master.root / "raster"));
    print(master, document({"0 1 0 0 k 10 10 100 50 re f"}));
    EXPECT_TRUE(waitUntil([&] { return prints(master).size() == 1; }));
    EXPECT_EQ(master.end(SIGTERM), 0);
}

// Their jobs have the same numbers, names and paths.
TEST(Cluster, aNodeKeepsTheFilesOfTwoServersApart)
{
    const std::string drawings[] = {document({"0 1 0 0 k 10 10 100 50 re f"}), document({"1 0 0 0 k 10 10 50 100 re f"})};
    const std::vector<std::string> expected[] = {printedAlone(drawings[0]), printedAlone(drawings[1])};
    ASSERT_TRUE(expected[0] != expected[1]);
    INSTALLATION node({}, "ovslave"), first(items({&node})), second(items({&node}));
    node.start();
    first.start();
    second.start();
    print(first, drawings[0]);
    print(second, drawings[1]);
    EXPECT_TRUE(waitUntil([&] { return prints(first).size() == 1 && prints(second).size() == 1; }));
    EXPECT_TRUE(prints(first) == expected[0]);
    EXPECT_TRUE(prints(second) == expected[1]);
}

TEST(Cluster, serverAndNodeMayShareTheirDirectories)
{
    const std::string poster = document({"0 1 0 0 k 10 10 100 50 re f", "1 0 0 0 k 10 10 50 100 re f"});
    const std::vector<std::string> expected = printedAlone(poster);
    INSTALLATION node({}, "ovslave"), master(items({&node}));
    for (const char* const name : {"spool", "raster", "tmp"}) fs::create_directories(master.root / "shared" / name);
    for (const INSTALLATION* const daemon : {&node, &master}) {
        const std::string shared = master.root / "shared";
        std::ofstream(daemon->root / "etc/kx.conf", std::ios::app)
            << "spool_directory = " << shared << "/spool\nprint_directory = " << shared << "/raster\nproduction_temp_directory = " << shared << "/tmp\n";
    }
    node.start();
    master.start();
    print(master, poster);
    EXPECT_TRUE(waitUntil([&] { return prints(master).size() == 2; }));
    EXPECT_TRUE(prints(master) == expected);
}

// Needs a disk of its own, so only a test run by root sees it.
TEST(Cluster, aFullNodeLeavesJobsToOthers)
{
    struct DISK {
        const fs::path path;
        ~DISK() { ::umount2(path.c_str(), MNT_DETACH); }
    };
    INSTALLATION node({}, "ovslave"), master(items({&node}, 2));
    const DISK disk{node.root / "raster"};
    fs::create_directories(disk.path);
    if (::mount("tmpfs", disk.path.c_str(), "tmpfs", 0, "size=100m") != 0) GTEST_SKIP() << "no right to mount a disk";
    node.start();
    master.start();
    print(master, document({"0 1 0 0 k 10 10 100 50 re f"}));
    EXPECT_TRUE(waitUntil([&] { return prints(master).size() == 1; }));
    EXPECT_NE(node.log().find("Not enough free raster disk space for job poster to process"), std::string::npos);
    EXPECT_EQ(master.log().find("has gone offline"), std::string::npos);
}

TEST(Cluster, thePortGivesAndTakesOnlyWhatItMay)
{
    INSTALLATION server(items({}, 1));
    server.start();
    const auto rpc = KXRPC::connect("127.0.0.1", server.port + 3);
    ASSERT_TRUE(rpc);
    const auto ask = [&](unsigned procedure, const std::vector<std::string>& texts) {
        rpc->WriteCall(procedure);
        for (const std::string& text : texts) rpc->WriteString(text);
        unsigned word = 0;
        return rpc->WriteFlush() || rpc->ReadULong(word) ? 0 : word;
    };
    std::ofstream(server.root / "spool/given") << "given";
    fs::create_symlink(server.root / "etc/serverid", server.root / "spool/link");
    EXPECT_EQ(ask(SLAVEPROC_GET_FILE, {"spool/given"}), RPC_OK);
    EXPECT_EQ(rpc->GetFile(server.root / "got"), 0);
    for (const char* const path : {"spool/link", "etc/serverid", "spool/../etc/serverid", "lib/defaultkx.dbd/items.db", "/etc/passwd", "spool/missing", ""})
        EXPECT_EQ(ask(SLAVEPROC_GET_FILE, {path}), RPC_ERROR) << path;
    for (const char* const path : {"etc/serverid", "lib/icc/../../etc/serverid", "lib/icc/", "lib/icc", "lib/icc/missing.icc"})
        EXPECT_EQ(ask(SLAVEPROC_RM_FILE, {path}), RPC_ERROR) << path;
    EXPECT_EQ(ask(SLAVEPROC_PUT_FILE, {"/elsewhere/.."}), RPC_ERROR);
    std::string path;
    for (const bool second : {false, true}) {
        EXPECT_EQ(ask(SLAVEPROC_PUT_FILE, {"/elsewhere/page.ovg"}), RPC_OK);
        EXPECT_EQ(rpc->ReadString(path), 0);
        EXPECT_EQ(path == "raster/page.ovg", !second) << path;
        EXPECT_EQ(rpc->WriteFile(server.root / "got"), 0);
    }
    EXPECT_EQ(ask(SLAVEPROC_PING, {}), RPC_OK);
    EXPECT_EQ(contentOf(server.root / path), "given");
    rpc->setTimeout(1s);
    EXPECT_EQ(ask(SLAVEPROC_GET_DBITEM, {}), 0u) << "items go only to a node that works on a job";
}

TEST(Cluster, inSecureModeOnlyToolsOfAUserHandDocumentsIn)
{
    std::string text = items({}, 1);
    const std::size_t options = text.find("\"options\": ");
    text.replace(options, text.find(',', options) - options, "\"options\": " + std::to_string(SETTING_SECURE_MODE | SETTING_FIXED_JOBTICKETS));
    text.insert(text.rfind(']'), R"(, {"class": "USERACCOUNT", "name": "Users", "item": [{"uid": 0, "gid": 0, "name": "root", "password_digest": ")" + sha256Hex("secret") + R"("}]})");
    INSTALLATION server(text);
    server.start();
    SERVERCONNECTION client("127.0.0.1", server.port);
    client.login("root", "secret");
    const KXKEY_ELEMENT pagesetup = client.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})}).at(0).key;
    const std::string file = server.root / "poster.pdf";
    std::ofstream(file) << document({"0 1 0 0 k 10 10 100 50 re f"});

    // The job's number; 0: refused.
    const auto submit = [&](KXRPC& rpc) {
        rpc.WriteCall(SLAVEPROC_SUBMIT_FILE_AS_PUBLICATION_RETURN_JOBID);
        rpc.WriteString(file);
        for (const KXKEY_ELEMENT key : {pagesetup, KXKEY_ELEMENT(), KXKEY_ELEMENT()}) rpc.WriteKXKEY(key);
        rpc.WriteULong(0);                             // no job ticket follows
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
    unsigned word = 0, count = 0;
    PACKETITEM item;
    rpc->WriteCall(SLAVEPROC_LIST_CLIENTS);
    ASSERT_EQ(rpc->WriteFlush() + rpc->ReadULong(word) + rpc->ReadULong(count) + rpc->ReadPacketable(item), 0);
    ASSERT_EQ(count, 1u);
    EXPECT_EQ(item.get<TYPE_CONNECTEDCLIENT>()->username, "root");
    rpc->WriteCall(SLAVEPROC_ATTACH_CLIENT);
    rpc->WriteULong(item.get<TYPE_CONNECTEDCLIENT>()->port);
    ASSERT_EQ(rpc->WriteFlush() + rpc->ReadULong(word), 0);
    const int job = submit(*rpc);
    EXPECT_GT(job, 0);
    EXPECT_TRUE(waitUntil([&] { return prints(server).size() == 1; }));
}
