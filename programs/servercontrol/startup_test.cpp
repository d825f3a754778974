// The installed program on an X server of its own, worked with the keyboard.
#include "programs/servercontrol/backup.h"
#include "programs/servercontrol/testing/fixture.h"
#include "tests/support/peers.h"

#include <QProcess>
#include <csignal>

namespace {

// Fixture for driving the real program from outside. ManagerTest has already made a fresh
// installation the working directory, so relative paths such as "bin/servercontrol" and
// "orvane.log" lie in it, and processes started here inherit it.
class Program : public ManagerTest {
protected:
    Program()
    {
        // Xvfb chooses a free display itself and writes its number to descriptor 1. "timeout" ends
        // the screen after 300 seconds, which bounds the whole test.
        screen.start("timeout", {"300", "Xvfb", "-displayfd", "1", "-noreset"});
        // One read may bring only part of the line, so it goes on until the line end has come, or
        // until a wait fails.
        while (!screen.canReadLine() && screen.waitForReadyRead(60'000)) {}
        qputenv("DISPLAY", ':' + screen.readLine().trimmed());
        qputenv("QT_QPA_PLATFORM", "xcb");
    }
    ~Program() override
    {
        // The screen goes last because the managers are its clients. For a process that was never
        // started, both calls return at once.
        for (QProcess* process : {&program, &next, &other, &screen}) {
            process->terminate();
            process->waitForFinished();
        }
    }

    void start()
    {
        program.start("bin/servercontrol", QStringList());
        ASSERT_TRUE(waitUntil([&] { return installation.log().find("Initialisation complete") != std::string::npos; }));
    }
    // Waits for a window with that title, and presses the keys until it has gone.
    static void answer(const std::string& title, const std::string& keys)
    {
        std::string window;
        ASSERT_TRUE(waitUntil([&] { return !(window = shownWindow(title)).empty(); })) << title;
        // Keys sent before the window can take them are lost, so they are repeated. Another window
        // id counts as gone too: a following dialog with the same title is left for the next call.
        ASSERT_TRUE(waitUntil([&] {
            shell("xdotool windowfocus " + window + " key " + keys + " sleep 0.3");
            return shownWindow(title) != window;
        }));
    }
    static std::string shownWindow(const std::string& title)
    {
        // xdotool prints one id per line and fails when nothing matches; only the first id is
        // used.
        const SHELLRESULT found = shell("xdotool search --onlyvisible --name " + KXShellWord(title));
        return found.status == 0 ? found.output.substr(0, found.output.find('\n')) : "";
    }
    static bool endsWithItsServer(QProcess& manager)
    {
        return manager.waitForFinished(60'000) && manager.exitStatus() == QProcess::NormalExit &&
               manager.exitCode() == 0 && !isServerRunning();
    }

    QProcess screen, program, next, other;
};

}  // namespace

TEST_F(Program, isOpenedOnceAndEndsAtASignalWithItsServer)
{
    start();
    // The line is older than the seven days that trimming keeps. A second start that trimmed
    // before handing over would replace the file, and the first manager's descriptor would then
    // point to a deleted one.
    std::ofstream("orvane.log") << "2000-01-01 00:00:00 +0000 4 an old line\n";
    EXPECT_EQ(shell("timeout 60 bin/servercontrol").status, 0) << "a second start shows the first one's window";
    EXPECT_THAT(shell("ls -l /proc/" + std::to_string(program.processId()) + "/fd").output,
                testing::Not(testing::HasSubstr("orvane.log (deleted)")));
    program.terminate();
    EXPECT_TRUE(endsWithItsServer(program));
}

TEST_F(Program, isOpenedOnceByTwoStartsThatWaitForTheEndOfTheLastOne)
{
    start();
    // A stopped daemon cannot end, which holds the first manager in its shutdown while the two
    // others start. They must be waiting before the 30 seconds are over after which shutdown()
    // kills the daemon.
    const int server = daemonProcess();
    ::kill(server, SIGSTOP);
    program.terminate();
    ASSERT_TRUE(waitUntil([] { return shownWindow("Orvane").empty(); }));
    for (QProcess* process : {&next, &other}) {
        process->start("bin/servercontrol", QStringList());
        const std::string files = "ls -l /proc/" + std::to_string(process->processId()) + "/fd";
        EXPECT_TRUE(waitUntil([&] { return countOf(shell(files).output, "socket:") == 2; }))
            << "the screen's, and ours";
    }
    ::kill(server, SIGCONT);
    EXPECT_TRUE(program.waitForFinished(60'000));
    QProcess* running = nullptr;
    EXPECT_TRUE(waitUntil(
        [&] {
            // waitForFinished() is also false for a process that no longer runs, so the state is
            // looked at as well. Whichever start ends has handed over to the other, which must be
            // the one left.
            running = next.waitForFinished(100) || next.state() == QProcess::NotRunning ? &other : &next;
            return running == &other || other.waitForFinished(100);
        },
        std::chrono::seconds(20)));
    running->terminate();
    EXPECT_TRUE(endsWithItsServer(*running));
}

TEST_F(Program, runsAsTheInstallationsOwnerAndTellsOthersWhoThatIs)
{
    if (::geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    KXCloseDB();
    ASSERT_EQ(shell("chown -R 61234:61234 .").status, 0);
    start();
    // The four numbers are the real, effective, saved and file system ids. A saved id of 0 would
    // let the process become root again.
    for (const auto process : {program.processId(), qint64(daemonProcess())})
        EXPECT_THAT(contentOf("/proc/" + std::to_string(process) + "/status"),
                    testing::AllOf(testing::HasSubstr("Uid:\t61234\t61234\t61234\t61234\nGid:\t61234\t61234\t61234\t"),
                                   testing::HasSubstr("\nGroups:\t \n"),
                                   testing::HasSubstr("CapPrm:\t0000000000000000")));
    program.terminate();
    EXPECT_TRUE(endsWithItsServer(program));
    // Any output would name a file that the manager or its daemon created under another user.
    EXPECT_EQ(shell("find . ! -user 61234").output, "");

    // This user is neither root nor the owner, so becomeOwner() refuses. That happens before
    // LogErrorLogtofile(), which is why the text is expected on standard error.
    next.start("setpriv", {"--reuid=61235", "--clear-groups", "bin/servercontrol"});
    answer("ServerControl", "Return");
    EXPECT_TRUE(next.waitForFinished(60'000));
    EXPECT_THAT(next.readAllStandardError().toStdString(), testing::HasSubstr(" belongs to 61234; only that user"));
}

TEST_F(Program, takesABackupFromASecondStartAndRestoresItAfterClosing)
{
    ASSERT_EQ(manager::writeBackup("tmp/server.kxb", [](int, const std::string&) { return true; }),
              manager::BACKUPRESULT::WRITTEN);
    KXCloseDB();
    // Written after the backup, so the restore has to remove it.
    std::ofstream("lib/icc/newer.txt") << "newer than the backup";
    start();
    // The relative name only works from "tmp": the second start makes it absolute before it
    // changes to the installation directory and hands it over.
    EXPECT_EQ(shell("cd tmp && timeout 60 ../bin/servercontrol server.kxb").status, 0);
    // Two dialogs with the same title follow each other, and each needs its own answer.
    for (const char* keys : {"alt+y", "alt+y"}) answer("Restore Server", keys);
    // The report asks the user to start the program again, and need not be closed first.
    ASSERT_TRUE(waitUntil([] { return !shownWindow("Restore Server").empty(); }));
    // The first program has closed its service for later starts before showing the report, so this
    // start becomes a manager itself. The one after it must hand over to this manager and end with
    // 0.
    next.start("bin/servercontrol", QStringList());
    EXPECT_TRUE(waitUntil(isServerRunning));
    EXPECT_EQ(shell("timeout 60 bin/servercontrol").status, 0);
    answer("Restore Server", "Escape");
    EXPECT_TRUE(program.waitForFinished(60'000));
    next.terminate();
    EXPECT_TRUE(endsWithItsServer(next));
    EXPECT_FALSE(std::filesystem::exists("lib/icc/newer.txt"));
    EXPECT_TRUE(std::filesystem::exists("lib/icc/cmyk.icc"));
}
