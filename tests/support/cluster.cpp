#include "tests/support/cluster.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <regex>

namespace fs = std::filesystem;

std::string itemsWith(const std::vector<NODEENTRY>& nodes, int own_slots)
{
    std::string list = R"({"host": "localhost", "node_flags": 31})";
    for (const NODEENTRY& node : nodes) {
        const std::string slots = std::to_string(node.slots);
        list +=
            R"(, {"product": "Kelvaro Orvane Cluster Node", "node_name": "node", "cpus": 2, "node_flags": 7, "host": ")" +
            node.host + R"(", "port": )" + std::to_string(node.port + 3) + R"(, "image_limit": )" + slots +
            R"(, "render_limit": )" + slots + "}";
    }
    std::string text = contentOf(fs::path(KX_SOURCE) / "install/defaults/items.json");
    text = std::regex_replace(text, std::regex(R"(_slots": \d+)"), R"(_slots": )" + std::to_string(own_slots));
    return text.insert(text.rfind(']'), R"(, {"class": "PRODUCTINFO", "name": "SlaveConfig", "item": [)" + list + "]}");
}

std::string longDocument(int pages)
{
    std::vector<std::string> bars;
    for (int i = 1; i <= pages; ++i) bars.push_back("0 1 0 0 k 10 10 " + std::to_string(100 * i) + " 50 re f");
    return document(bars, 800);
}

DBASEFILEINFO firstItem(SERVERCONNECTION& server, unsigned storage_class)
{
    return server
        .askForAll<TYPE_DBASEFILEINFO>(KXLP_LIST_ITEMS,
                                       {PACKETITEM::make<TYPE_DBREQUEST>({.storage_class = storage_class})})
        .at(0);
}

unsigned print(const INSTALLATION& server, const std::string& content)
{
    const std::string name = "poster.pdf";  // print data may hold it
    std::ofstream(server.root / name) << content;
    SERVERCONNECTION connection("127.0.0.1", server.port);
    const JOBREQUEST request{.pagesetup_key = firstItem(connection, TYPE_PAGESETUP).key, .name = name};
    return static_cast<unsigned>(
        connection
            .askFor<TYPE_INTVALUE>(KXLP_SUBMIT_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>(request)}, server.root / name)
            .value);
}

std::vector<KXJOB> jobsIn(const INSTALLATION& server, KXQUEUE queue)
{
    SERVERCONNECTION connection("127.0.0.1", server.port);
    std::vector<KXJOB> jobs;
    const JOBIDLIST list = connection.askFor<TYPE_JOBIDLIST>(
        KXLP_LIST_JOBS, {PACKETITEM::make<TYPE_DBREQUEST>({.value = static_cast<int>(queue)})});
    for (const unsigned id : list.ids) {
        try {
            jobs.push_back(
                connection.askFor<TYPE_KXJOB>(KXLP_GET_JOB, {PACKETITEM::make<TYPE_JOBREQUEST>({.job_id = id})}));
        } catch (const SERVERERROR&) {
        }  // it has ended since
    }
    return jobs;
}

PRINTS takePrints(const INSTALLATION& server)
{
    // along the way; the sheet of a template is rendered again
    EXPECT_TRUE(waitUntil([&] {
        for (const KXQUEUE queue : {QUEUE_SPOOL, QUEUE_AUTODETECT, QUEUE_ASSET, QUEUE_IMAGE, QUEUE_RENDER, QUEUE_NEST,
                                    QUEUE_RENDER, QUEUE_PRINT}) {
            const std::vector<KXJOB> jobs = jobsIn(server, queue);
            if (jobs.empty()) continue;
            if (queue == QUEUE_NEST) server.client("flush SC-P9000");
            if (jobs.front().status != JOBSTATUS_FAILED) return false;
            ADD_FAILURE() << server.client("job " + std::to_string(jobs.front().id));
            server.client("cancel " + std::to_string(jobs.front().id));
        }
        return true;
    }));
    PRINTS contents;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(server.root / "prints", error)) {
        contents.push_back(contentOf(entry));
        fs::remove(entry);
    }
    std::ranges::sort(contents);
    return contents;
}

PRINTS printedAlone(const std::string& content)
{
    INSTALLATION alone(itemsWith({}, 2));
    alone.start();
    print(alone, content);
    return takePrints(alone);
}

bool hasLogged(const INSTALLATION& daemon, const std::string& text)
{
    return daemon.log().find(text) != std::string::npos;
}
bool logs(const INSTALLATION& daemon, const std::string& text)
{
    return waitUntil([&] { return hasLogged(daemon, text); });
}

fs::path workDirectory(const INSTALLATION& daemon, const std::string& name)
{
    return daemon.program == "ovslave" ? daemon.root / name / ".node" : daemon.root / name;
}

bool holdsNoFiles(const INSTALLATION& daemon)
{
    return fs::is_empty(workDirectory(daemon, "raster")) && fs::is_empty(workDirectory(daemon, "spool"));
}

void askNodes(const INSTALLATION& server)
{
    change<TYPE_PRODUCTINFO>(server, [](std::vector<PRODUCTINFO>& nodes) { ++nodes.front().speed; });
}

void switchOn(INSTALLATION& node)
{
    node.start();
    ASSERT_TRUE(
        waitUntil([&] { return KX_getProductInfo("127.0.0.1", node.port + 3, std::chrono::seconds(1)).has_value(); }));
}
