/*
 * Runs a whole server for each test, feeds it through its drop folders and judges it from outside:
 * by the files that reach the prints folder, the bytes on a socket, the client's lists, the log
 * and the exit code. Each test starts the server, waits until its drop folder has appeared, drops
 * documents and then polls with waitUntil, as the server works at its own pace. Two tests end the
 * server in the middle of its work and start it again on the same root, so what it keeps on disk
 * must be enough to print everything once.
 */
#include "installation.h"

#include "kxlib/net/socket.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <map>
#include <sys/mount.h>
#include <thread>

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

// A document of small pages.
std::string pdf(int pages)
{
    std::string text = "%PDF-1.4\n", kids;
    std::vector<std::size_t> offsets;
    // An object's number is its place in offsets, so the order of the calls below decides all
    // references: the catalog has to be 1 and the page tree 2, then page i is 3 + 2 * i and its
    // content 4 + 2 * i. For two pages, Kids is "3 0 R 5 0 R".
    const auto object = [&](const std::string& content) {
        offsets.push_back(text.size());
        text += std::to_string(offsets.size()) + " 0 obj\n" + content + "\nendobj\n";
    };
    for (int i = 0; i < pages; ++i) kids += std::to_string(3 + 2 * i) + " 0 R ";
    object("<</Type/Catalog/Pages 2 0 R>>");
    object("<</Type/Pages/Count " + std::to_string(pages) + "/Kids[" + kids + "]>>");
    for (int i = 0; i < pages; ++i) {
        // Each bar is a point wider than the one before, so no two pages have the same content.
        const std::string ink = "0 1 0 0 k 10 10 " + std::to_string(10 + i) + " 50 re f";
        object("<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]/Contents " + std::to_string(4 + 2 * i) + " 0 R>>");
        object("<</Length " + std::to_string(ink.size()) + ">>stream\n" + ink + "\nendstream");
    }
    const std::size_t table = text.size();
    // The table has one entry more than there are objects, for the free entry 0 that a PDF needs
    // at its head.
    text += "xref\n0 " + std::to_string(offsets.size() + 1) + "\n0000000000 65535 f \n";
    for (const std::size_t offset : offsets) {
        // An entry of the table has to be 20 bytes long, as readers calculate its place: 10
        // digits, a blank, 5 digits, a blank, the letter, a blank and the line end. With the
        // closing null that makes 21 of the 24 bytes.
        char line[24];
        std::snprintf(line, sizeof line, "%010zu 00000 n \n", offset);
        text += line;
    }
    return text + "trailer<</Size " + std::to_string(offsets.size() + 1) + "/Root 1 0 R>>\nstartxref\n" + std::to_string(table) + "\n%%EOF\n";
}

// How often each job was printed, by its name.
std::map<std::string, int> printed(const fs::path& folder)
{
    // A folder that doesn't exist yet gives an empty map, as the error code turns the iterator
    // into the end. "plot7_x.dat" counts for "plot7"; a name without an underscore counts as a
    // whole.
    std::map<std::string, int> names;
    std::error_code error;
    for (const auto& entry : fs::directory_iterator(folder, error)) {
        const std::string name = entry.path().stem().string();
        if (entry.path().extension() != ".part") ++names[name.substr(0, name.find('_'))];
    }
    return names;
}

// Counts every entry, also the ".part" files that printed() leaves out, and gives 0 for a missing
// folder.
std::size_t filesIn(const fs::path& folder)
{
    std::error_code error;
    return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder, error), fs::directory_iterator()));
}

}  // namespace

TEST(DropFolder, losesAndDoublesNothingWhenTheServerIsKilled)
{
    constexpr std::size_t count = 200;
    INSTALLATION server(plotter);
    server.start();
    const fs::path folder = server.root / "drop/Plots";
    ASSERT_TRUE(waitUntil([&] { return fs::is_directory(folder); }));
    for (std::size_t i = 0; i < count; ++i) server.drop("Plots", "plot" + std::to_string(i) + ".dat", "content " + std::to_string(i));
    // The server is killed twice while it empties the folder: with at most 133 of the 200 files
    // left, then with at most 66.
    for (const std::size_t left : {count * 2 / 3, count / 3}) {
        ASSERT_TRUE(waitUntil([&] { return filesIn(folder) <= left; }));
        EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);
        server.start();
    }
    EXPECT_TRUE(waitUntil([&] { return printed(server.root / "prints").size() == count; }));
    // The server ends before the files are counted, so no late second print can slip past the
    // check. The wait above counts names only, and a doubled print would show as a 2 in the map,
    // not as one more name.
    EXPECT_EQ(server.end(SIGTERM), 0);
    const auto names = printed(server.root / "prints");
    for (const auto& [name, times] : names) EXPECT_EQ(times, 1) << name;
    for (const auto& entry : fs::directory_iterator(server.root / "prints")) {
        const std::string name = entry.path().stem().string();
        // Takes the number out of the file's name: "plot17_x" has its underscore at 6, so two
        // characters from 4 on give "17", and the file must hold "content 17". This finds contents
        // that were mixed up or cut short.
        EXPECT_EQ(contentOf(entry), "content " + name.substr(4, name.find('_') - 4));
    }
}

TEST(DropFolder, takesWhatUsersDropAndLeavesTheRest)
{
    INSTALLATION server(plotter);
    server.start();
    const fs::path folder = server.root / "drop/Plots", prints = server.root / "prints";
    ASSERT_TRUE(waitUntil([&] { return fs::is_directory(folder); }));
    std::ofstream(server.root / "outside.dat") << "not dropped";
    fs::create_symlink(server.root / "outside.dat", folder / "link.dat");
    fs::create_directories(folder / "sub/folder");
    server.drop("Plots", "sub/folder/deep.dat", "deep");
    server.drop("Plots", ".DS_Store", "litter");
    server.drop("Plots", "empty.dat", "");
    // The options leave the name, so the three copies are counted as "Poster". An option that
    // isn't known, as in the next file, stays a part of the name and the file is printed all the
    // same.
    server.drop("Plots", "Poster#copies=3#pages=2-5.dat", "poster");
    server.drop("Plots", "Poster#colour=red.dat", "red");
    server.drop("Plots", "Banner#media=Glossy.dat", "no such media");
    std::ofstream growing(folder / "growing.dat");
    // The file grows for about eight seconds and stays open afterwards. Neither a pause between
    // two parts nor the longer rest below may make the server take it; only close() does.
    for (int i = 0; i < 4; ++i) {
        growing << "part " << i << std::flush;
        std::this_thread::sleep_for(2s);
    }
    EXPECT_TRUE(waitUntil([&] { return printed(prints).size() == 3; }));
    std::this_thread::sleep_for(10s);
    EXPECT_TRUE(fs::exists(folder / "growing.dat")) << "it has rested, but its writer has it open";
    growing.close();
    EXPECT_TRUE(waitUntil([&] { return printed(prints).size() == 4; }));

    const std::map<std::string, int> expected{{"deep", 1}, {"Poster", 3}, {"Poster#colour=red", 1}, {"growing", 1}};
    EXPECT_EQ(printed(prints), expected);
    const std::string failed = server.client("jobs spool");
    EXPECT_NE(failed.find("failed"), std::string::npos) << failed;
    EXPECT_NE(failed.find("Banner"), std::string::npos) << failed;
    // Cuts the first word out of the list, which is the job's number: from "  7 Banner" it takes
    // one character at 2, "7". This needs the failed job to stand in the first line.
    const std::string number = failed.substr(failed.find_first_not_of(' '), failed.find(' ', failed.find_first_not_of(' ')) - failed.find_first_not_of(' '));
    EXPECT_NE(server.client("job " + number).find("Cannot find media Glossy"), std::string::npos);
    // It was taken away without being printed, while the empty file and the link stay where the
    // user put them.
    EXPECT_FALSE(fs::exists(folder / ".DS_Store"));
    EXPECT_TRUE(fs::exists(folder / "empty.dat"));
    EXPECT_TRUE(fs::exists(folder / "link.dat"));
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Output, aPrinterThatIsOffGetsItsJobsLaterAndHoldsUpNoOther)
{
    std::string items = plotter;
    items.insert(items.rfind(']'), R"(,
  {"class": "DESTINATION", "name": "Socket", "item": {"plugin_file_name": "rawsocket.so", "address": "127.0.0.1:PORT"}},
  {"class": "PRINTER", "name": "Off", "item": {"flags": 4, "destination_key": "Socket"}},
  {"class": "PAGESETUP", "name": "Later", "item": {"printer_key": "Off", "media_key": "Paper", "options2": 4098}})");
    // Port 0 lets the system choose a free port. The listener is closed again at once, so the
    // server knows the address but finds nobody there until the test opens the same port further
    // down.
    KXLISTENER printer;
    ASSERT_EQ(printer.open(0, 5), 0);
    const unsigned port = printer.port();
    printer.close();
    items.replace(items.find("PORT"), 4, std::to_string(port));
    INSTALLATION server(items);
    server.start();
    ASSERT_TRUE(waitUntil([&] { return fs::is_directory(server.root / "drop/Later") && fs::is_directory(server.root / "drop/Plots"); }));
    server.drop("Later", "cancelled.dat", "never printed");
    // The first file has to be a job before the others are dropped, because "cancel 1" below means
    // it by its number.
    ASSERT_TRUE(waitUntil([&] { return server.client("jobs print").find("waiting") != std::string::npos; }));
    server.drop("Later", "first#copies=2.dat", "one");
    server.drop("Later", "second.dat", "two");
    server.drop("Plots", "other.dat", "other printer");
    EXPECT_TRUE(waitUntil([&] { return printed(server.root / "prints").size() == 1; }));
    EXPECT_EQ(server.client("cancel 1"), "");
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs done").find("cancelled") != std::string::npos; }));

    ASSERT_EQ(printer.open(port, 5), 0);
    ABORTFLAG abort = 0;
    std::string received;
    for (int i = 0; i < 3; ++i) {
        const auto peer = printer.accept(std::chrono::minutes(2), abort);
        ASSERT_TRUE(peer);
        char data[100];
        // Each copy comes over a connection of its own, which is read until the server closes it.
        // The slash marks that end, so two copies in one connection would show as "oneone/".
        for (int size; (size = KX_recv(peer->socket, data, sizeof data, std::chrono::minutes(1))) > 0;) received.append(data, static_cast<std::size_t>(size));
        int socket = peer->socket;
        KX_closesocket(socket);
        received += '/';
    }
    EXPECT_EQ(received, "one/one/two/");
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs print").empty(); }));
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Server, goesOnInTheMiddleOfADocument)
{
    constexpr std::size_t pages = 30;
    INSTALLATION server;
    server.start();
    const fs::path folder = server.root / "drop/SC-P9500", prints = server.root / "prints";
    ASSERT_TRUE(waitUntil([&] { return fs::is_directory(folder); }));
    server.drop("SC-P9500", "book.pdf", pdf(pages));
    // At each number of print files the server is ended, by a request or by a crash. The last
    // number is 23 of 30 pages, so there is still work left each time.
    const struct { int signal; std::size_t printed; int exitcode; } interruptions[] = {
        {SIGTERM, 3, 0}, {SIGKILL, 8, 128 + SIGKILL}, {SIGTERM, 13, 0}, {SIGINT, 18, 0}, {SIGKILL, 23, 128 + SIGKILL}};
    for (const auto& interruption : interruptions) {
        ASSERT_TRUE(waitUntil([&] { return filesIn(prints) >= interruption.printed; }));
        EXPECT_EQ(server.end(interruption.signal, 20s), interruption.exitcode);
        EXPECT_LT(filesIn(prints), pages);
        EXPECT_EQ(fs::exists(server.root / "lock/ovserver.lock"), interruption.signal == SIGKILL) << "it tells a crash from a stop";
        server.start();
    }
    EXPECT_TRUE(waitUntil([&] { return printed(prints).size() == pages; }));
    EXPECT_EQ(server.end(SIGTERM), 0);
    for (const auto& [name, times] : printed(prints)) EXPECT_EQ(times, 1) << name;
}

// Needs a disk of its own, so only a test run by root sees it.
TEST(Server, waitsForRoomOnAFullDisk)
{
    struct DISK {
        const fs::path path;
        // A lazy unmount works even if the server still has files open there, as when an assertion
        // ends the test early. If nothing was mounted, the call just fails.
        ~DISK() { ::umount2(path.c_str(), MNT_DETACH); }
    };
    INSTALLATION server;
    const DISK disk{server.root / "raster"};
    fs::create_directories(disk.path);
    if (::mount("tmpfs", disk.path.c_str(), "tmpfs", 0, "size=300m") != 0) GTEST_SKIP() << "no right to mount a disk";
    // 200 MB of the 300 MB are taken, and what is left is too little for the page. It has to wait,
    // not fail, and go on by itself once this file is gone.
    std::ofstream(disk.path / "other data") << std::string(200 << 20, 'x');
    server.start();
    ASSERT_TRUE(waitUntil([&] { return fs::is_directory(server.root / "drop/SC-P9500"); }));
    server.drop("SC-P9500", "page.pdf", pdf(1));
    EXPECT_TRUE(waitUntil([&] { return server.log().find("jobs wait for room") != std::string::npos; }));
    EXPECT_NE(server.client("jobs image").find("waiting"), std::string::npos);
    fs::remove(disk.path / "other data");
    EXPECT_TRUE(waitUntil([&] { return printed(server.root / "prints").size() == 1; }));
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(DropFolder, followsItsPagesetup)
{
    INSTALLATION server(plotter);
    server.start();
    const auto folder = [&](const char* name) { return fs::is_directory(server.root / "drop" / name); };
    ASSERT_TRUE(waitUntil([&] { return folder("Plots"); }));
    EXPECT_EQ(server.client("rename pagesetup Plots Posters"), "");
    EXPECT_TRUE(waitUntil([&] { return folder("Posters") && !folder("Plots"); }));
    // This item has no "options2", unlike the one that the server was installed with, and without
    // it the drop folder has to disappear.
    std::ofstream(server.root / "off.json") << R"({"printer_key": "Plotter", "media_key": "Paper"})";
    EXPECT_EQ(server.client("change pagesetup Posters '" + (server.root / "off.json").string() + "'"), "");
    EXPECT_TRUE(waitUntil([&] { return !folder("Posters"); }));
    EXPECT_EQ(server.end(SIGTERM), 0);
}
