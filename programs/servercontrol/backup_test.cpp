/*
 * Makes backups and restores them in test installations, mostly comparing checksums of lib and etc
 * before and after. Failures are brought about for real: archives are cut short or built wrongly,
 * a limit on file sizes plays the full disk, and a child process is killed in the middle of a
 * restore. Paths are relative to the working directory, so a test that moves to a second
 * installation has to enter it first. Some tests also start the daemon, to see that it accepts
 * what was restored.
 */
#include "programs/servercontrol/backup.h"

#include "kxapp/files.h"
#include "kxlib/store/settings.h"
#include "libs/libovserver/unfinished_restore.h"
#include "programs/servercontrol/testing/fixture.h"
#include "tests/support/added_printer.h"
#include "tests/support/peers.h"

#include <QScopeGuard>
#include <csignal>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

namespace fs = std::filesystem;
using namespace manager;
using testing::HasSubstr;

namespace {

class Backup : public ManagerTest {
protected:
    BACKUPRESULT write() const
    {
        return writeBackup(file, [](int, const std::string&) { return true; });
    }
    static std::string digestOfData()
    {
        // Closed first, so that the checksums are not taken of files that this process still has
        // open as a database.
        KXCloseDB();
        return Calc::sha256sumPath("lib") + Calc::sha256sumPath("etc");
    }

    // In a child process, which dies in the middle of the first large file that it writes.
    static void restoreAndDie(const std::string& backup);

    // It lies outside lib and etc, so making a backup does not alter digestOfData().
    const std::string file = installation.root / "server.kxb";
};

// While it exists no file grows beyond 64 KiB, as on a disk that is nearly full.
class FULLDISK {
public:
    FULLDISK()
    {
        // By default this signal ends the process. Ignored, it lets the write fail with an error
        // that the code under test has to handle.
        std::signal(SIGXFSZ, SIG_IGN);
        ::getrlimit(RLIMIT_FSIZE, &before_);
        // Only the soft limit is lowered, to 65536 bytes. The hard limit stays, so the destructor
        // can raise the soft one again without special rights.
        const rlimit small{64 << 10, before_.rlim_max};
        ::setrlimit(RLIMIT_FSIZE, &small);
    }
    ~FULLDISK() { ::setrlimit(RLIMIT_FSIZE, &before_); }

private:
    rlimit before_{};
};

// What the function returns in a child process, or the signal that ends it.
int inChild(const std::function<int()>& run)
{
    const pid_t child = ::fork();
    // _exit() runs no destructors or exit handlers, so the child does not clean up what the parent
    // still uses.
    if (child == 0) ::_exit(run());
    int status = 0;
    ::waitpid(child, &status, 0);
    // As in a shell, a death by SIGKILL, signal 9, gives 137, which an ordinary return of 0 cannot
    // be confused with.
    return WIFSIGNALED(status) ? 128 + WTERMSIG(status) : WEXITSTATUS(status);
}

void Backup::restoreAndDie(const std::string& backup)
{
    const int ended = inChild([&] {
        const FULLDISK full;
        // Must come after FULLDISK, whose constructor ignores the signal. The first write beyond
        // 64 KiB now kills the child at once, without any cleaning up.
        std::signal(SIGXFSZ, [](int) { std::raise(SIGKILL); });
        restoreBackup(backup);
        return 0;
    });
    // An end with 0 would mean that no file was large enough to reach the limit. A failed
    // assertion leaves only this function, not the test that called it.
    ASSERT_EQ(ended, 128 + SIGKILL);
    ASSERT_TRUE(isRestoreUnfinished());
}

}  // namespace

TEST_F(Backup, bringsAServerBackOnAFreshInstallation)
{
    installation.start();
    fs::copy("lib/icc/printers/printer.icc", "lib/icc/printers/Größe.icc");
    fs::create_directories("lib/logos");
    std::ofstream("lib/logos/shop.png") << "a logo";
    const ADDEDPRINTER printer(installation, "drv-epson-sc-p9500");
    installation.client("set media " + printer.name + " output_profile=printers/Größe.icc");
    std::ofstream("password") << "secret\n";
    installation.client("adduser anna <password");
    const PRINTOUT before = printer.printDocument();
    ASSERT_TRUE(before.printed) << before.messages;
    const std::string users = installation.client("users");
    ASSERT_THAT(users, HasSubstr("anna"));
    // The daemon still holds the lock, so both directions must refuse.
    EXPECT_EQ(write(), BACKUPRESULT::SERVER_RUNS);
    EXPECT_EQ(restoreBackup(file), RESTORERESULT::SERVER_RUNS);
    installation.end(SIGTERM);
    const int id = KXDBFindIdFromName(TYPE_PAGESETUP, printer.name);
    PAGESETUP setup = *KXGetDBFileUsingId<TYPE_PAGESETUP>(id);
    // The absolute path points into the first installation. After the restore the second one must
    // show it as lib/logos/shop.png.
    setup.logo = LOGO{.path = installation.root / "lib/logos/shop.png"};
    ASSERT_EQ(KXPutDBFileUsingId<TYPE_PAGESETUP>(id, setup), 0);

    ASSERT_EQ(write(), BACKUPRESULT::WRITTEN);
    // The file contains the user accounts, so only its owner may read it.
    EXPECT_EQ(fs::status(file).permissions(), fs::perms(0600));
    EXPECT_THAT(shell("tar tzf server.kxb").output,
                testing::AllOf(HasSubstr("lib/databases/"), HasSubstr("etc/serverid\n")));
    const std::string histories = Calc::sha256sumPath("lib/databases");

    INSTALLATION fresh;
    enter(fresh);
    // A restored directory replaces the old one and is not merged with it, so this file must
    // disappear.
    std::ofstream("lib/icc/leftover.icc") << "old";
    ASSERT_EQ(restoreBackup(file), RESTORERESULT::RESTORED);
    EXPECT_FALSE(fs::exists("lib/icc/leftover.icc"));
    EXPECT_EQ(Calc::sha256sumPath("lib/databases"), histories);
    EXPECT_EQ(contentOf("lib/logos/shop.png"), "a logo");
    fresh.start();
    EXPECT_EQ(fresh.client("users"), users);
    EXPECT_THAT(fresh.client("show pagesetup " + printer.name), HasSubstr("\"lib/logos/shop.png\""));
    std::ofstream("page.ps") << ADDEDPRINTER::small_page;
    const std::string said = fresh.client("print --to " + printer.name + " page.ps");
    ASSERT_THAT(said, HasSubstr("prints/"));
    const std::size_t path = said.find("prints/");
    // Compared inside EXPECT_TRUE, so that a difference does not pour the whole print data into
    // the test's output.
    EXPECT_TRUE(contentOf(said.substr(path, said.find('\n', path) - path)) == before.files.at(0));
}

TEST_F(Backup, aRestoreNeverSetsTheJobNumbersBack)
{
    std::ofstream("etc/jobid.seq") << "0000000201\n";
    ASSERT_EQ(write(), BACKUPRESULT::WRITTEN);
    // The higher number wins: 101 rises to the backup's 201, while 901 stays. Otherwise numbers
    // already given to jobs would be used again.
    const std::pair<const char*, const char*> cases[] = {{"0000000101\n", "0000000201\n"},
                                                         {"0000000901\n", "0000000901\n"}};
    for (const auto& [before, after] : cases) {
        std::ofstream("etc/jobid.seq") << before;
        ASSERT_EQ(restoreBackup(file), RESTORERESULT::RESTORED);
        EXPECT_EQ(contentOf("etc/jobid.seq"), after);
    }
}

TEST_F(Backup, aDamagedStoreIsRepairedFirst)
{
    installation.start();
    installation.client("rename pagesetup SC-P9000 Posters");
    installation.end(SIGTERM);
    KXCloseDB();
    std::fstream store("lib/defaultkx.dbd/items.sqlite", std::ios::in | std::ios::out | std::ios::binary);
    // Overwrites bytes 4096 to 12287 and leaves the beginning of the file, with SQLite's header,
    // as it was. The flush is needed because the stream stays open during the backup.
    store.seekp(4096) << std::string(8192, '?') << std::flush;
    ASSERT_EQ(write(), BACKUPRESULT::WRITTEN);

    INSTALLATION fresh;
    enter(fresh);
    EXPECT_EQ(restoreBackup(file), RESTORERESULT::RESTORED);
    fresh.start();
    EXPECT_THAT(fresh.client("items pagesetup"), HasSubstr("Posters"));
}

TEST_F(Backup, anOlderOneWithoutLogosLeavesThoseOfTheInstallation)
{
    // What the archive does not contain is left alone, in contrast to lib/icc in the first test,
    // which is replaced as a whole.
    fs::remove_all("lib/logos");
    ASSERT_EQ(write(), BACKUPRESULT::WRITTEN);
    fs::create_directories("lib/logos");
    std::ofstream("lib/logos/shop.png") << "a logo";
    ASSERT_EQ(restoreBackup(file), RESTORERESULT::RESTORED);
    EXPECT_EQ(contentOf("lib/logos/shop.png"), "a logo");
}

TEST_F(Backup, theOldOneOutlastsACancelAndAFullDisk)
{
    std::ofstream(file) << "the old backup";
    // The number of entries shows whether a broken-off backup has left a temporary file behind.
    const std::size_t files = KXDir::entrylist(".").size();
    // One cancel comes while an item is archived, the other during the compression, when all items
    // are already done.
    for (const int cancelled : {1, compression_step})
        EXPECT_EQ(writeBackup(file, [&](int step, const std::string&) { return step != cancelled; }),
                  BACKUPRESULT::CANCELLED);
    {
        const FULLDISK full;
        EXPECT_EQ(write(), BACKUPRESULT::FAILED);
    }
    EXPECT_EQ(contentOf(file), "the old backup");
    EXPECT_EQ(KXDir::entrylist(".").size(), files);
}

TEST_F(Backup, aRestoreThatFailsChangesNothing)
{
    ASSERT_EQ(write(), BACKUPRESULT::WRITTEN);
    // The uncompressed form can be cut at a chosen place, and tar can append to it.
    ASSERT_EQ(shell("zcat server.kxb >plain").status, 0);
    std::ofstream("lib/icc/newer.icc") << "newer than the backup";
    // With lib/icc as a symbolic link, a failed restore must also bring back the link and what it
    // leads to.
    fs::rename("lib/icc", "lib/profiles");
    fs::create_directory_symlink("profiles", "lib/icc");
    const std::string data = digestOfData();
    // In turn: a compressed file without its end, since gzip's last 8 bytes are checksum and
    // length, a plain archive cut short, no archive at all, incomplete ones, text in place of the
    // database, and entries that lead out of their item by "..", an absolute path or a link. The
    // option P keeps tar from shortening such names.
    for (const std::string make :
         {"head -c -9 server.kxb >bad", "head -c 30000 plain >bad", "echo text >bad", "tar cf bad bin/kxclient",
          "tar cf bad lib/icc", "tar cf bad --transform s,^etc/kx.conf,lib/defaultkx.dbd/items.sqlite, etc/kx.conf",
          "tar cPf bad lib/icc lib/icc/../../etc/kx.conf", "tar cPf bad lib/icc $PWD/etc/kx.conf",
          "ln -s ../bin link && tar cf bad --transform s,^link,lib/media, lib/icc link"}) {
        ASSERT_EQ(shell(make).status, 0) << make;
        EXPECT_EQ(restoreBackup("bad"), RESTORERESULT::FAILED) << make;
        EXPECT_EQ(digestOfData(), data) << make;
        EXPECT_TRUE(fs::exists("lib/icc/newer.icc")) << make;
    }
    {
        const FULLDISK full;
        EXPECT_EQ(restoreBackup("plain"), RESTORERESULT::FAILED);
    }
    EXPECT_EQ(digestOfData(), data);

    // An unknown entry beside a complete set of items is passed over and does not make the restore
    // fail.
    ASSERT_EQ(shell("tar rf plain --transform s,.*,bin/intruder, etc/kx.conf").status, 0);
    EXPECT_EQ(restoreBackup("plain"), RESTORERESULT::RESTORED);
    EXPECT_FALSE(fs::exists("bin/intruder"));
}

TEST_F(Backup, aRestoreThatIsKilledIsUndoneByTheNextStart)
{
    ASSERT_EQ(write(), BACKUPRESULT::WRITTEN);
    ASSERT_EQ(shell("zcat server.kxb >plain").status, 0);
    std::ofstream("lib/icc/newer.icc") << "newer than the backup";
    const std::string data = digestOfData();
    restoreAndDie("plain");
    // Shows that the child died after it had replaced lib/icc, so there is really something to
    // undo.
    EXPECT_FALSE(fs::exists("lib/icc/newer.icc"));
    {
        // Stands for another program in the middle of a restore. The block's end releases the
        // lock, and the same call then succeeds.
        SERVERLOCK of_the_restorer;
        ASSERT_EQ(of_the_restorer.take(), SERVERLOCK::TAKEN);
        EXPECT_EQ(recoverAndOpenItemStore(), -1);
    }
    EXPECT_EQ(recoverAndOpenItemStore(), 0);
    EXPECT_EQ(digestOfData(), data);

    // The second round leaves the undoing to the daemon's own start instead of the manager's.
    restoreAndDie("plain");
    EXPECT_EQ(installation.start().back(), "<progress = -1>");
    EXPECT_TRUE(fs::exists("lib/icc/newer.icc"));
    EXPECT_FALSE(fs::exists("snapshot"));
}

TEST_F(Backup, isRestoredAndARestoreUndoneWhereLibLiesOnAnotherDisk)
{
    KXCloseDB();
    const fs::path disk = installation.root / "disk";
    // Files cannot be renamed from one file system to another, which is what this test is about.
    // Mounting takes special rights, so it is skipped without them.
    if (shell("mkdir disk && mount -t tmpfs tmpfs disk").status != 0) GTEST_SKIP() << "no right to mount a disk";
    ASSERT_EQ(shell("mv lib disk && ln -s disk/lib lib").status, 0);
    // MNT_DETACH unmounts even while files there are open, and the guard also runs when an
    // assertion ends the test early.
    const auto unmount = qScopeGuard([&] { ::umount2(disk.c_str(), MNT_DETACH); });
    ASSERT_EQ(write(), BACKUPRESULT::WRITTEN);
    ASSERT_EQ(shell("zcat server.kxb >plain").status, 0);
    std::ofstream("lib/icc/newer.icc") << "newer than the backup";
    const std::string data = digestOfData();
    restoreAndDie("plain");
    EXPECT_EQ(recoverAndOpenItemStore(), 0);
    EXPECT_EQ(digestOfData(), data);
    EXPECT_EQ(restoreBackup(file), RESTORERESULT::RESTORED);
    EXPECT_FALSE(fs::exists("lib/icc/newer.icc"));
    EXPECT_TRUE(fs::is_symlink("lib") && fs::exists("lib/icc/cmyk.icc") && !fs::exists("lib/snapshot"));
}

TEST_F(Backup, aDamagedItemStoreDoesNotKeepTheManagerFromStarting)
{
    KXCloseDB();
    // Unlike the damage in the earlier test, this replaces the whole file, header included.
    std::ofstream("lib/defaultkx.dbd/items.sqlite") << std::string(5000, 'x');
    EXPECT_EQ(recoverAndOpenItemStore(), 0);
    EXPECT_TRUE(KXGetOEMInfo());
}
