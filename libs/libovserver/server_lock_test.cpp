/*
 * Checks the server's lock with real files and processes. Each test runs in a temporary directory
 * that becomes the working directory, since the path of the lock is relative. The cases cover a
 * holder that is killed, the older kind of lock, a change of directory while the lock is held, and
 * a thread that keeps asking while another takes it.
 */
#include "libs/libovserver/server_lock.h"

#include "kxlib/files/unique_fd.h"

#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

class ServerLock : public testing::Test {
protected:
    void SetUp() override
    {
        before_ = fs::current_path();
        root_ = fs::path(testing::TempDir()) / ("lock" + std::to_string(getpid()));
        fs::create_directories(root_);
        fs::current_path(root_);
    }
    void TearDown() override
    {
        // Back first, so the working directory isn't one that has been removed.
        fs::current_path(before_);
        fs::remove_all(root_);
    }
    fs::path before_, root_;
};

TEST_F(ServerLock, onlyAnotherProcessThatLivesCounts)
{
    EXPECT_FALSE(isServerRunning());
    fs::create_directory("lock");
    std::ofstream(SERVERLOCK::path) << "1\n";
    EXPECT_FALSE(isServerRunning()) << "left by a crash";

    // The child writes to the pipe once it has tried the lock, so the parent's read waits until
    // there is something to test.
    int ready[2];
    ASSERT_EQ(pipe(ready), 0);
    const pid_t other = fork();
    if (other == 0) {
        SERVERLOCK lock;
        const bool good = lock.take() == SERVERLOCK::TAKEN && lock.writeProcessId() == 0;
        if (write(ready[1], good ? "1" : "0", 1) < 0) _exit(1);
        pause();
    }
    char good = 0;
    ASSERT_EQ(read(ready[0], &good, 1), 1);
    EXPECT_EQ(good, '1');
    EXPECT_TRUE(isServerRunning());
    SERVERLOCK second;
    EXPECT_EQ(second.take(), SERVERLOCK::HELD);
    pid_t written = 0;
    std::ifstream(SERVERLOCK::path) >> written;
    EXPECT_EQ(written, other);

    // No destructor runs in the child, so the kernel has to give the lock up. Only after waitpid()
    // is the child surely gone.
    kill(other, SIGKILL);
    waitpid(other, nullptr, 0);
    EXPECT_EQ(second.take(), SERVERLOCK::TAKEN);
    second.removeFile();
    EXPECT_FALSE(fs::exists(SERVERLOCK::path));
}

TEST_F(ServerLock, isHeldByAServerOfAnEarlierVersionToo)
{
    fs::create_directory("lock");
    const UniqueFd earlier(::open(SERVERLOCK::path, O_RDWR | O_CREAT | O_CLOEXEC, 0664));
    ASSERT_EQ(::flock(earlier.get(), LOCK_EX | LOCK_NB), 0);
    // On Linux flock() and fcntl() locks don't see each other, so take() must try both kinds.
    EXPECT_EQ(SERVERLOCK().take(), SERVERLOCK::HELD);
}

TEST_F(ServerLock, anotherInstallationKeepsItsOwn)
{
    fs::create_directory("lock");
    fs::create_directories("theirs/lock");
    SERVERLOCK ours, theirs;
    ASSERT_EQ(ours.take(), SERVERLOCK::TAKEN);
    fs::current_path("theirs");
    ASSERT_EQ(theirs.take(), SERVERLOCK::TAKEN);
    // The relative path now leads to the other installation's file, which isn't the one that this
    // lock has open, so it must stay.
    ours.removeFile();
    EXPECT_TRUE(fs::exists(SERVERLOCK::path));
}

TEST_F(ServerLock, whoAsksForItNeverHoldsUpWhoTakesIt)
{
    fs::create_directory("lock");
    const std::jthread curious([](const std::stop_token& stop) {
        while (!stop.stop_requested()) isServerRunning();
    });
    for (int i = 0; i < 2000; ++i) {
        SERVERLOCK lock;
        ASSERT_EQ(lock.take(), SERVERLOCK::TAKEN) << "round " << i;
        // After an even round the next one creates the file; after an odd one it opens the file
        // that was left.
        if (i % 2 == 0) lock.removeFile();
    }
}

TEST_F(ServerLock, directoriesOnlyInAnInstallation)
{
    createEssentialServerDirectories();
    EXPECT_TRUE(fs::is_empty("."));
    fs::create_directory("bin");
    createEssentialServerDirectories();
    for (const char* name : {"lock", "drop", "etc", "raster", "spool", "tmp"})
        EXPECT_TRUE(fs::is_directory(name)) << name;
}
