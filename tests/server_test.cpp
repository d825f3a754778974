#include "installation.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <set>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// Files of no known kind go to the printer as they are, so these tests need neither input filter nor driver.
const std::string plotter = R"([
  {"class": "OEMINFO", "name": "Product", "item": {"maker": "M", "product": "Test server", "product_key": "test", "product_line": "T"}},
  {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {"image_slots": 2, "render_slots": 2, "options": 8480}},
  {"class": "USERGUI", "name": "Folder options", "item": {"gadgets": [{"kind": 7, "id": 1, "text_value": "prints"}]}},
  {"class": "DESTINATION", "name": "Folder", "item": {"plugin_file_name": "folder.so", "settings_key": "Folder options"}},
  {"class": "PRINTER", "name": "Plotter", "item": {"flags": 4, "destination_key": "Folder"}},
  {"class": "MEDIASETUP", "name": "Paper", "item": {}},
  {"class": "PAGESETUP", "name": "Plots", "item": {"printer_key": "Plotter", "media_key": "Paper", "options2": 4098}}
])";

// How often each job was printed, by its name.
std::map<std::string, int> printed(const fs::path& folder)
{
    std::map<std::string, int> names;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder, error)) {
        const std::string name = entry.path().stem().string();
        if (entry.path().extension() != ".part") ++names[name.substr(0, name.find('_'))];
    }
    return names;
}

std::size_t filesIn(const fs::path& folder)
{
    std::error_code error;
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder, error), fs::directory_iterator()));
}

}  // namespace

TEST(Server, tellsItsProgressAndRefusesASecondStart)
{
    INSTALLATION first(plotter);
    const std::vector<std::string> lines = first.start();
    ASSERT_FALSE(lines.empty());
    EXPECT_EQ(lines.front(), "<progress = 0>");
    EXPECT_EQ(lines[1], "<status = Initialisation started>");
    EXPECT_EQ(lines[lines.size() - 2], "<status = Initialisation complete>");
    EXPECT_EQ(lines.back(), "<progress = -1>");
    EXPECT_EQ(contentOf(first.root / "lock/ovserver.lock"), std::to_string(first.process()) + '\n');
    EXPECT_EQ(contentOf(first.root / "etc/serverid").size(), 16u);

    const std::string second = "cd / && '" + (first.root / "bin/ovserver").string() + "' etc/kx.conf";
    FILE* const output = popen(second.c_str(), "r");
    char line[200] = "";
    EXPECT_TRUE(fgets(line, sizeof line, output));
    EXPECT_STREQ(line, "<error = server already running, exiting>\n");
    EXPECT_EQ(WEXITSTATUS(pclose(output)), 1);

    EXPECT_EQ(first.end(SIGTERM), 0);
    EXPECT_FALSE(fs::exists(first.root / "lock/ovserver.lock"));
    const std::vector<std::string> safe = first.start({"-safe", "etc/kx.conf"});
    EXPECT_EQ(std::ranges::count(safe, "<speed = 20.00>"), 1);
    EXPECT_EQ(std::ranges::count(safe, "<status = Starting inputs>"), 0);
    EXPECT_NE(first.log().find("Starting up in safe mode"), std::string::npos);
    EXPECT_EQ(first.end(SIGTERM), 0);
}

TEST(DropFolder, losesAndDoublesNothingWhenTheServerIsKilled)
{
    constexpr std::size_t count = 200;
    INSTALLATION server(plotter);
    server.start();
    const fs::path folder = server.root / "drop/Plots";
    ASSERT_TRUE(waitUntil([&] { return fs::is_directory(folder); }));
    for (std::size_t i = 0; i < count; ++i) server.drop("Plots", "plot" + std::to_string(i) + ".dat", "content " + std::to_string(i));
    for (const std::size_t left : {count * 2 / 3, count / 3}) {
        ASSERT_TRUE(waitUntil([&] { return filesIn(folder) <= left; }));
        EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);
        server.start();
    }
    EXPECT_TRUE(waitUntil([&] { return printed(server.root / "prints").size() == count; }));
    EXPECT_EQ(server.end(SIGTERM), 0);
    const auto names = printed(server.root / "prints");
    for (const auto& [name, times] : names) EXPECT_EQ(times, 1) << name;
    for (const auto& entry : fs::directory_iterator(server.root / "prints")) {
        const std::string name = entry.path().stem().string();
        EXPECT_EQ(contentOf(entry), "content " + name.substr(4, name.find('_') - 4));
    }
}
