/*
 * Tries FolderWatch on real folders in the temporary directory, and on a tmpfs where the process
 * may mount one. The steps build on each other: each changes the tree and then expects an answer,
 * with limits far above the 2 seconds between answers. The process number in the names keeps
 * parallel runs apart.
 */
#include "kxapp/folderwatch.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/mount.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

TEST(FolderWatch, tellsOfChangesInNewSubfoldersAndOfAFolderThatCameBack)
{
    const fs::path folder = fs::path(testing::TempDir()) / ("watch" + std::to_string(getpid()));
    fs::create_directories(folder);
    const auto watch = FolderWatch::open(folder.string());
    ASSERT_TRUE(watch);
    EXPECT_TRUE(watch->wait(0ms, nullptr)) << "the first answer needs no event";
    // The first answer has just been given and nothing has changed since.
    EXPECT_FALSE(watch->wait(0ms, nullptr));

    fs::create_directories(folder / "a/b");
    EXPECT_TRUE(watch->wait(60s, nullptr));
    // Reaches a file two levels down, so both new folders must have got their watches.
    std::ofstream(folder / "a/b/file") << "x";
    EXPECT_TRUE(watch->wait(60s, nullptr));

    fs::rename(folder / "a", folder / "renamed");
    EXPECT_TRUE(watch->wait(60s, nullptr));
    while (watch->wait(50ms, nullptr)) {}
    // inotify follows the folder itself, so its watch still works and must now stand under the new
    // path.
    std::ofstream(folder / "renamed/file") << "x";
    EXPECT_TRUE(watch->wait(60s, nullptr));

    fs::rename(folder, folder.string() + ".away");
    EXPECT_TRUE(watch->wait(60s, nullptr));
    fs::create_directories(folder);
    // The parent isn't watched, so only the repeated look for a lost folder can find this one.
    EXPECT_TRUE(watch->wait(60s, nullptr));
    std::ofstream(folder / "file") << "x";
    EXPECT_TRUE(watch->wait(60s, nullptr));

    ABORTFLAG abort = 0;
    std::thread stopper([&] {
        std::this_thread::sleep_for(50ms);
        KXAbort(abort);
    });
    // Must end through the flag that the other thread sets, long before the hour is over.
    EXPECT_FALSE(watch->wait(std::chrono::hours(1), &abort));
    stopper.join();
    fs::remove_all(folder);
    fs::remove_all(folder.string() + ".away");
}

TEST(FolderWatch, followsADiskThatIsMountedThereAndLeaves)
{
    const fs::path folder = fs::path(testing::TempDir()) / ("mounted" + std::to_string(getpid()));
    fs::create_directories(folder);
    const auto watch = FolderWatch::open(folder.string());
    const auto tells = [&] {
        const bool told = watch->wait(60s, nullptr);
        while (watch->wait(50ms, nullptr)) {}
        return told;
    };
    EXPECT_TRUE(tells());
    if (::mount("tmpfs", folder.c_str(), "tmpfs", 0, "size=1m") != 0) GTEST_SKIP() << "no right to mount a disk";
    EXPECT_TRUE(tells());
    std::ofstream(folder / "on the disk") << "x";
    EXPECT_TRUE(tells());
    // The stream closes at the end of its statement, so the last event for the file is
    // IN_CLOSE_WRITE.
    EXPECT_EQ(watch->writerOf((folder / "on the disk").string()), FolderWatch::CLOSED);
    EXPECT_EQ(::umount(folder.c_str()), 0) << "the watch doesn't hold it";
    EXPECT_TRUE(tells());
    // Lies in the original folder, visible again after the unmount, which needs a new watch.
    std::ofstream(folder / "below") << "x";
    EXPECT_TRUE(tells());
    fs::remove_all(folder);
}

TEST(FolderWatch, findsAFolderThatIsMadeOnADiskAfterThatWasMounted)
{
    const fs::path disk = fs::path(testing::TempDir()) / ("disk" + std::to_string(getpid())), folder = disk / "folder";
    fs::create_directories(folder);
    const auto watch = FolderWatch::open(folder.string());
    EXPECT_TRUE(watch->wait(60s, nullptr));
    if (::mount("tmpfs", disk.c_str(), "tmpfs", 0, "size=1m") != 0) GTEST_SKIP() << "no right to mount a disk";
    while (watch->wait(50ms, nullptr)) {}
    // The mount has hidden the folder, and making it anew changes neither the mount table nor a
    // watched folder.
    fs::create_directory(folder);
    EXPECT_TRUE(watch->wait(20s, nullptr));
    ::umount(disk.c_str());
    fs::remove_all(disk);
}
