// Servers and render nodes, several of them on this machine.
#include "installation.h"

#include "programs/kxclient/connection.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// The ready-made printer. Without slots of its own the server leaves all work to its nodes.
std::string items(const std::vector<const INSTALLATION*>& nodes, int own_slots = 0)
{
    std::string list = R"({"host": "localhost", "node_flags": 15})";
    for (const INSTALLATION* const node : nodes)
        list += R"(, {"product": "Kelvaro Orvane Cluster Node", "node_name": "node", "host": "127.0.0.1", "cpus": 2, "image_limit": 2, "render_limit": 2, "node_flags": 7, "port": )" +
                std::to_string(node->port + 3) + "}";
    std::string text = contentOf(fs::path(KX_SOURCE) / "install/defaults/items.json");
    const std::string slots = std::to_string(own_slots);
    const std::string settings = R"("image_slots": 2, "render_slots": 2)";
    text.replace(text.find(settings), settings.size(), R"("image_slots": )" + slots + R"(, "render_slots": )" + slots);
    return text.insert(text.rfind(']'), R"(, {"class": "PRODUCTINFO", "name": "SlaveConfig", "item": [)" + list + "]}");
}

std::string page(const std::string& ink)
{
    std::string text = "%PDF-1.4\n";
    std::vector<std::size_t> offsets;
    for (const std::string& object : {std::string("<</Type/Catalog/Pages 2 0 R>>"), std::string("<</Type/Pages/Count 1/Kids[3 0 R]>>"),
                                      std::string("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents 4 0 R>>"),
                                      "<</Length " + std::to_string(ink.size()) + ">>stream\n" + ink + "\nendstream"}) {
        offsets.push_back(text.size());
        text += std::to_string(offsets.size()) + " 0 obj\n" + object + "\nendobj\n";
    }
    const std::size_t table = text.size();
    text += "xref\n0 5\n0000000000 65535 f \n";
    for (const std::size_t offset : offsets) {
        char line[24];
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", offset);
        text += line;
    }
    return text + "trailer<</Size 5/Root 1 0 R>>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
}

std::vector<std::string> prints(const INSTALLATION& server)
{
    std::vector<std::string> contents;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(server.root / "prints", error))
        if (entry.path().extension() != ".part") contents.push_back(contentOf(entry));
    return contents;
}

// Hands a document in and gives the number of its job.
unsigned print(const INSTALLATION& server, const std::string& name, const std::string& content)
{
    std::ofstream(server.root / name) << content;
    SERVERCONNECTION connection("localhost", server.port);
    const auto pagesetup = connection.askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS, {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = TYPE_PAGESETUP})}).at(0);
    const INTVALUE job = connection.askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.pagesetup_key = pagesetup.key, .name = name})}, server.root / name);
    return static_cast<unsigned>(job.value);
}

}  // namespace

TEST(Cluster, aNodePrintsTheSameBytes)
{
    const std::string poster = page("0 1 0 0 k 10 10 100 50 re f 1 0 0 rg 30 90 80 80 re f");
    INSTALLATION alone(items({}, 2));
    alone.start();
    print(alone, "poster.pdf", poster);
    EXPECT_TRUE(waitUntil([&] { return prints(alone).size() == 1; }));
    EXPECT_EQ(alone.end(SIGTERM), 0);

    INSTALLATION node({}, "ovslave"), master(items({&node}));
    node.start();
    master.start();
    print(master, "poster.pdf", poster);
    EXPECT_TRUE(waitUntil([&] { return prints(master).size() == 1; }));
    EXPECT_EQ(prints(master), prints(alone));
    EXPECT_EQ(master.end(SIGTERM), 0);
    EXPECT_EQ(node.end(SIGTERM), 0);
}
