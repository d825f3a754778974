/*
 * Runs the file helpers against the real file system, in an empty directory that the fixture makes
 * current, so relative names land there and vanish with it. Tables of cases cover names and paths.
 * The other tests set up real conditions: forked processes, a second open writer, a mounted disk
 * with a quota, a device that is always full. The last test follows one memory buffer through
 * writes and reads, each step relying on the position the one before left.
 */
#include "kxlib/files/files.h"
#include "kxlib/files/membuf.h"
#include "kxlib/files/stream.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <memory>
#include <set>
#include <sys/mount.h>
#include <sys/quota.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

class Files : public testing::Test {
protected:
    void SetUp() override
    {
        old_ = fs::current_path();
        // An earlier process with the same number may have crashed and left its folder.
        fs::remove_all(folder_);
        fs::create_directories(folder_);
        fs::current_path(folder_);
    }
    void TearDown() override
    {
        // The process has to leave the folder first, or its current directory would be one that no
        // longer exists.
        fs::current_path(old_);
        fs::remove_all(folder_);
    }
    const fs::path folder_ = testing::TempDir() + "files_test_" + std::to_string(::getpid());
    fs::path old_;
};

// Slashes are replaced one by one, so "a/../b.tar.gz" becomes "a_.._b.tar.gz", while of a leading
// dot only the first is: ".." gives "_.". Stripping takes several extensions at once, yet keeps a
// numeric ending such as ".2024". A name can be plain and still be altered, as ".hidden" shows.
TEST_F(Files, namesBecomeHarmless)
{
    const struct {
        const char *name, *valid, *stripped;
        bool plain;
    } cases[] = {
        {"poster.pdf", "poster.pdf", "poster", true},
        {"a/../b.tar.gz", "a_.._b.tar.gz", "a/../b", false},
        {"..", "_.", "..", false},
        {"", "_", "", false},
        {"line\nfeed", "line_feed", "line\nfeed", false},
        {".hidden", "_hidden", ".hidden", true},
        {"v1.2", "v1.2", "v1.2", true},
        {"plan.2024", "plan.2024", "plan.2024", true},
        {"Größe.tiff", "Größe.tiff", "Größe", true},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(MakeValidFilename(c.name), c.valid);
        EXPECT_EQ(StripTrailingFileExtensions(c.name), c.stripped);
        EXPECT_EQ(isPlainFileName(c.name), c.plain) << c.name;
    }
}

TEST_F(Files, pathsStayInside)
{
    fs::create_directories("in/sub");
    // Begins with the same letters as the allowed folder, so comparing mere text prefixes would
    // let "in2/new" pass.
    fs::create_directories("in2");
    fs::create_symlink("/etc", "in/out");
    // A link to itself, which can never be resolved.
    fs::create_symlink("loop", "in/loop");
    std::ofstream("in/sub/file") << "x";
    // Longer than Linux accepts for a name (255 bytes) or a path (4096), so looking it up fails.
    const std::string endless = "in/" + std::string(5000, 'x');
    const std::string allowed[] = {"in"};
    // The last part may be missing, its folder may not: "in/sub/new" passes and "in/missing/new"
    // doesn't. The allowed folder itself isn't inside, even when spelled "in/sub/..".
    const struct {
        const char* path;
        bool inside;
    } cases[] = {
        {"in/sub/file", true},
        {"in/sub/new", true},
        {"in/sub/../../in2/new", false},
        {"in/out/passwd", false},
        {"in/out/new", false},
        {"in", false},
        {"in2/new", false},
        {"in/missing/new", false},
        {"in/sub/..", false},
        {"", false},
        {"in/loop/new", false},
        {endless.c_str(), false},
    };
    for (const auto& c : cases) EXPECT_EQ(!KXResolveInside(c.path, allowed).empty(), c.inside) << c.path;
}

TEST_F(Files, numbersDifferBetweenProcesses)
{
    std::set<unsigned> numbers;
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);
    for (int child = 0; child < 3; ++child)
        if (::fork() == 0) {
            // Writes this small are atomic on a pipe, so numbers from the three children can't
            // mix. The children leave by _exit, which skips the fixture and the test runner they
            // inherited.
            for (int i = 0; i < 250; ++i) {
                const unsigned number = AllocateJobNo();
                if (::write(ends[1], &number, sizeof number) < 0) ::_exit(1);
            }
            ::_exit(0);
        }
    ::close(ends[1]);
    // The reading loop ends only when no process holds the writing end, which is why the parent
    // has closed its own.
    unsigned number;
    while (::read(ends[0], &number, sizeof number) == sizeof number) EXPECT_TRUE(numbers.insert(number).second);
    while (::wait(nullptr) > 0) {}
    // 3 children with 250 numbers each; a duplicate would already have failed at the insertion.
    EXPECT_EQ(numbers.size(), 750u);
    ::close(ends[0]);
}

TEST_F(Files, aFileInUseIsNotTaken)
{
    std::ofstream writer("drop.pdf");
    UniqueFd file;
    // The writer is still open here, and that alone makes the file count as in use.
    EXPECT_EQ(kxopen_excl("drop.pdf", file), FILE_IN_USE);
    writer.close();
    EXPECT_EQ(kxopen_excl("drop.pdf", file), FILE_FREE);
    EXPECT_TRUE(file);
}

TEST_F(Files, aDiskHasNoMoreRoomThanTheQuotaLeaves)
{
    fs::create_directory("home");
    // A shared_ptr calls its deleter even for a null pointer, which a unique_ptr would not. Made
    // before the mount, it also unmounts when the test is skipped, and before TearDown deletes the
    // folder.
    const std::shared_ptr<void> at_the_end(nullptr, [](void*) { ::umount2("home", MNT_DETACH); });
    const int mounted = std::system("exec 2>/dev/null; truncate -s 50M disk && /sbin/mkfs.ext4 -q -O quota disk && "
                                    "mount -o loop,usrquota disk home");
    struct dqblk quota {};
    // Counted in blocks of 1024 bytes: 10,000 of them are the 10,240,000 bytes expected below, far
    // less than the 50 MB disk.
    quota.dqb_bhardlimit = 10'000;
    quota.dqb_valid = QIF_BLIMITS;
    const UniqueFd home(::open("home", O_RDONLY | O_CLOEXEC));
    if (mounted != 0 || ::syscall(SYS_quotactl_fd, home.get(), QCMD(Q_SETQUOTA, USRQUOTA), ::geteuid(), &quota) != 0)
        GTEST_SKIP() << "no disk with quotas can be mounted here";
    const std::int64_t free = GetFreeDiskSpace("home");
    EXPECT_LT(free, 10'240'000);
    // 4,096,000 bytes are exactly 1000 blocks of 4096, so no rounding blurs the difference. The
    // temporary stream is closed at the end of this statement, before the room is measured again.
    std::ofstream("home/page") << std::string(4'096'000, 'x');
    EXPECT_EQ(GetFreeDiskSpace("home"), free - 4'096'000);
    EXPECT_EQ(GetTotalDiskSpace("home"), 10'240'000);
}

TEST_F(Files, scratchFilesAndReplacement)
{
    // Neither folder exists yet, and the 300 letters exceed the 255 bytes a name may have: the
    // folders are made and the name is cut.
    const std::string path = GetScratchFile("spool/new/" + std::string(300, 'x'), ".pdf");
    ASSERT_TRUE(fs::exists(path));
    EXPECT_LE(fs::path(path).filename().string().size(), 255u);
    EXPECT_TRUE(GetScratchFile("spool/Plan 1:100 \"A?\"", ".spl").starts_with("spool/Plan 1_100 _A___kxfile"));
    std::ofstream("kept") << "old";
    {
        // Leaves its block without a commit, so the old content has to survive.
        KXREPLACEFILE lost("kept");
        std::fputs("half", lost.stream());
    }
    std::string line;
    std::getline(std::ifstream("kept") >> std::ws, line);
    EXPECT_EQ(line, "old");
    KXREPLACEFILE replaced("kept");
    std::fputs("new", replaced.stream());
    EXPECT_EQ(replaced.commit(), 0);
    // A link waiting at the name that the copy uses for its unfinished file.
    fs::create_symlink("elsewhere", "copy.part");
    ASSERT_EQ(KX_CopyFile("kept", "copy"), 0);
    EXPECT_FALSE(fs::exists("elsewhere")) << "nothing is written through a link";
    std::getline(std::ifstream("copy") >> std::ws, line);
    EXPECT_EQ(line, "new");
    EXPECT_FALSE(fs::exists("kept.part") || fs::exists("copy.part"));
    KXFILE full = KX_fopen("/dev/full", "wb");
    // This only fills the buffer; the device refuses the bytes when the close flushes them.
    std::fputs("lost", full.get());
    EXPECT_EQ(KX_fclose(full), -1);
}

TEST_F(Files, linesEndInThreeWays)
{
    const auto linesOf = [](const char* path) {
        const KXFILE file = KX_fopen(path, "rb");
        std::string all;
        // The limit of 100 ends the loop should the reader never report an end.
        for (std::string line; GetLineLevel2(file.get(), line) && all.size() < 100;) all += line + '|';
        return all;
    };
    // The two CRs in a row enclose an empty line, and "d" counts as a line without any ending.
    std::ofstream("lines") << "a\nb\r\nc\r\rd";
    EXPECT_EQ(linesOf("lines"), "a|b|c||d|");
    EXPECT_EQ(linesOf("."), "") << "what can't be read has an end too";
}

TEST_F(Files, buffersKeepNetworkOrder)
{
    KXMEMBUF buffer;
    buffer.putUShort(0x1234);
    buffer.putULong(0x56789abc);
    buffer.printf("%s %d\r\nrest", "line", 7);
    std::uint16_t word = 0;
    EXPECT_EQ(*buffer.readPtr(), 0x12);
    EXPECT_EQ(buffer.getUShort(word), 0);
    EXPECT_EQ(word, 0x1234);
    std::uint32_t number = 0;
    EXPECT_EQ(buffer.getULong(number), 0);
    EXPECT_EQ(number, 0x56789abcu);
    std::string line;
    EXPECT_EQ(buffer.getLine(line, 100), 0);
    EXPECT_EQ(line, "line 7");
    // "rest" has no line end: within 100 bytes it may still come, but four bytes already exceed a
    // limit of 3.
    EXPECT_EQ(buffer.getLine(line, 100), 1);
    EXPECT_EQ(buffer.getLine(line, 3), -1);
    std::uint64_t more = 0;
    EXPECT_EQ(buffer.getULongLong(more), -1);
    // The failed read of eight bytes has left the four of "rest" unread.
    EXPECT_EQ(buffer.readSize(), 4u);
}
