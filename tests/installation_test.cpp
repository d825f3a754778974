// A fresh installation as it is laid out, and how it keeps its disk usable.
#include "tests/support/installation.h"

#include "kxlib/plugins/loader.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <utility>

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Not;

namespace {

std::string printWelcome(const INSTALLATION& server)  // what the client says once it is delivered
{
    return server.client("print '" + (server.root / "lib/testprints/welcome.pdf").string() + "'");
}

}  // namespace

TEST(Installation, severalRunSideBySideWithTheirOwnData)
{
    INSTALLATION first({}, "ovserver-compat"), second, node({}, "ovslave-compat");
    // The base port is all that has to differ.
    std::ofstream(second.root / "etc/kx.conf")
        << "port = " << second.port << "\nhttp_port = " << first.port + 5 << "\nipp_port = " << first.port + 6;
    for (INSTALLATION* const one : {&first, &second, &node})
        EXPECT_THAT(one->start(), testing::Contains("<progress = -1>")) << one->program;
    EXPECT_NE(contentOf(first.root / "etc/serverid"), contentOf(second.root / "etc/serverid"));
    EXPECT_THAT(contentOf(first.root / "etc/kx.conf"), HasSubstr("spool_directory = spool\n"));
    EXPECT_THAT(first.client("server"), HasSubstr("Kelvaro Orvane"));
    EXPECT_EQ(first.client("broken"), "") << "each item and profile that the default items name is there";

    first.client("rename pagesetup SC-P9000 Posters");
    EXPECT_THAT(second.client("items pagesetup"), Not(HasSubstr("Posters")));
    EXPECT_THAT(printWelcome(first), HasSubstr("prints/welcome"));
    EXPECT_EQ(second.client("jobs done"), "");
    EXPECT_THAT(printWelcome(second), HasSubstr("prints/welcome"));
    for (INSTALLATION* const one : {&first, &second, &node}) EXPECT_EQ(one->end(SIGTERM), 0) << one->program;
}

TEST(Installation, aPluginOfAnOlderBuildIsRefused)
{
    INSTALLATION server;
    std::string module = contentOf(server.root / "lib/destinations/folder.so");
    const std::size_t digest = module.find(kx_interface);
    ASSERT_NE(digest, module.npos);
    module[digest] ^= 1;
    std::ofstream(server.root / "lib/destinations/leftover.so") << module;
    server.start();
    EXPECT_THAT(server.log(), HasSubstr("leftover.so was built for another version"));
    const std::string loaded = contentOf("/proc/" + std::to_string(server.process()) + "/maps");
    EXPECT_THAT(loaded, HasSubstr("folder.so"));
    EXPECT_THAT(loaded, Not(HasSubstr("leftover.so")));
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Needs a disk of its own, so only a test run by root sees it.
TEST(Installation, finishedJobsGiveWayAndPrintingGoesOn)
{
    struct DISK {
        const fs::path path;
        ~DISK() { ::umount2(path.c_str(), MNT_DETACH); }
    };
    INSTALLATION server;
    const DISK disk{server.root / "disk"};
    fs::create_directories(disk.path);
    if (::mount("tmpfs", disk.path.c_str(), "tmpfs", 0, "size=280m") != 0) GTEST_SKIP() << "no right to mount a disk";
    std::ofstream(server.root / "etc/kx.conf", std::ios::app)
        << "spool_directory = disk/spool\nprint_directory = disk/raster\nitem_database = disk/kx\n";

    // Each job keeps its document, so together they need one and a half times the disk.
    fs::path document = server.root / "heavy.ps";
    std::ofstream file(document);
    file << "%!PS\n<</PageSize [72 72]>> setpagedevice 10 10 50 50 rectfill showpage\ncurrentfile closefile\n"
         << std::flush;
    fs::resize_file(document, 30 << 20);
    server.start();
    for (int number = 1; number <= 14; ++number) {
        const std::string name = "poster" + std::to_string(number);
        const fs::path before = std::exchange(document, server.root / (name + ".ps"));
        fs::rename(before, document);
        ASSERT_THAT(server.client("print '" + document.string() + "'"), HasSubstr("prints/" + name));
    }
    const std::string log = server.log();
    EXPECT_THAT(log, HasSubstr("Removed finished job poster2 to free disk space"));
    EXPECT_LT(log.find("Removed finished job poster1 "), log.find("Removed finished job poster2 "))
        << "the oldest first";
    EXPECT_THAT(server.client("jobs done"), HasSubstr("poster14"));
    EXPECT_EQ(server.end(SIGTERM), 0);
}
