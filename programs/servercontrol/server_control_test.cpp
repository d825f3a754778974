/*
 * Drives the main window like a user, against a daemon in the fixture's installation. A timer
 * answers modal dialogs and collects their texts, so that calls which block on a question return
 * and the tests can compare what was asked. Most tests open the window, trigger actions by their
 * text, wait with runUntil for what the widgets show, and then check labels, files or processes.
 * Where the daemon's exact output matters, a shell script takes its place.
 */
#include "programs/servercontrol/server_control.h"

#include "kxlib/items/user.h"
#include "kxlib/log/log.h"
#include "kxlib/store/settings.h"
#include "programs/kxclient/connection.h"
#include "programs/servercontrol/left_server.h"
#include "programs/servercontrol/product.h"
#include "programs/servercontrol/testing/fixture.h"
#include "tests/support/peers.h"

#include <QElapsedTimer>
#include <QFileDialog>
#include <QLineEdit>
#include <QMessageBox>
#include <QStatusBar>
#include <QTabWidget>
#include <QTreeView>
#include <csignal>
#include <future>
#include <sys/stat.h>

namespace fs = std::filesystem;
using namespace manager;
using testing::HasSubstr;

namespace {

class Window : public ManagerTest {
protected:
    Window()
    {
        // QApplication keeps references to argc and argv, so they must live as long as it does.
        static int argc = 1;
        static char name[] = "test";
        static char* argv[] = {name, nullptr};
        // Must be set before the application is made, which chooses its platform then.
        qputenv("QT_QPA_PLATFORM", "offscreen");
        application.emplace(argc, argv);
        user.emplace();
        user->callOnTimeout([this] { answerDialog(); });
        user->start(20);
    }

    void open()
    {
        // Replaces an earlier window by destroying it without closing it, so closeEvent doesn't
        // run and saves nothing.
        window.emplace();
        window->show();
        window->startOnLaunch();
    }
    // Runs inside the nested event loop of the dialog that it answers, which is why a timer calls
    // it.
    void answerDialog()
    {
        if (auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget())) {
            dialogs += box->text().toStdString() + '\n';
            details += box->informativeText().toStdString() + '\n';
            // A box without the wanted button, such as a plain message while `answer` is Yes, gets
            // its OK clicked.
            box->button(box->button(answer) ? answer : QMessageBox::Ok)->click();
        } else if (auto* chooser = qobject_cast<QFileDialog*>(QApplication::activeModalWidget())) {
            // An empty chosen_file stands for a user who cancels the chooser.
            chooser->findChild<QLineEdit*>("fileNameEdit")->setText(chosen_file);
            if (chosen_file.isEmpty()) static_cast<QDialog*>(chooser)->reject();
            else static_cast<QDialog*>(chooser)->accept();
        }
    }
    // Finds actions without a menu entry too. The text must match exactly, including an ampersand.
    QAction& action(const QString& text) const
    {
        for (QAction* one : window->findChildren<QAction*>())
            if (one->text() == text) return *one;
        throw std::runtime_error("no action " + text.toStdString());
    }
    // The window must hold a child of this type and name.
    template <class Widget> Widget& widget(const char* name) const { return *window->findChild<Widget*>(name); }
    std::string label(const char* name) const { return widget<QLabel>(name).text().toStdString(); }
    QPushButton& button() const { return widget<QPushButton>("restart_button"); }
    // A hidden button doesn't count, whatever its text.
    bool serves() const { return button().isVisible() && button().text() == "Stop server"; }
    bool waitForStart() const
    {
        return runUntil([&] { return serves(); });
    }
    // Also true in the pause before an automatic restart, when the button offers a start.
    bool waitForEnd() const
    {
        return runUntil([&] { return button().text() == "Start server"; });
    }
    static void replaceDaemonBy(const std::string& script)
    {
        // Removed first, so that the script becomes a new file and nothing is written into the
        // daemon itself.
        fs::remove("bin/ovserver-compat");
        std::ofstream("bin/ovserver-compat") << "#!/bin/sh\n" << script;
        fs::permissions("bin/ovserver-compat", fs::perms::owner_all);
    }

    // Declared before the timer and the window, so that it is destroyed after them.
    std::optional<QApplication> application;
    std::optional<QTimer> user;  // answers every dialog
    QMessageBox::StandardButton answer = QMessageBox::Yes;
    QString chosen_file;
    std::string dialogs, details;  // the texts of those that were shown
    std::optional<ServerControl> window;
};

}  // namespace

TEST_F(Window, startsRestartsAndStopsTheServerInEachMode)
{
    open();
    EXPECT_TRUE(widget<QProgressBar>("init_progress").isVisible());
    ASSERT_TRUE(waitForStart());
    EXPECT_THAT(label("info_label"), HasSubstr("client connections on port " + std::to_string(installation.port)));
    EXPECT_THAT(label("uptime_label"), testing::StartsWith("00:00:"));
    EXPECT_NE(label("kxmips_text"), "");
    EXPECT_EQ(label("logo_label"), "");

    // Flips one option, restarts and returns the new daemon's command line.
    const auto restartWith = [&](const char* option) {
        const int before = daemonProcess();
        action(option).trigger();
        action("Restart server").trigger();
        // The window may still show the old daemon as running, so a different process number is
        // needed as well.
        EXPECT_TRUE(runUntil([&] { return daemonProcess() > 0 && daemonProcess() != before && serves(); }));
        return contentOf("/proc/" + std::to_string(daemonProcess()) + "/cmdline");
    };
    EXPECT_THAT(restartWith("Start in safe mode"), HasSubstr("-safe"));
    EXPECT_TRUE(widget<QLabel>("safe_mode_label").isVisible());
    // Safe mode is still switched on here, but a node is started without it.
    EXPECT_THAT(restartWith("Start as cluster node"),
                testing::AllOf(HasSubstr("ovslave"), testing::Not(HasSubstr("-safe"))));
    EXPECT_FALSE(widget<QLabel>("safe_mode_label").isVisible());
    EXPECT_EQ(window->statusBar()->currentMessage(), "Started as cluster node");
    EXPECT_THAT(label("info_label"), HasSubstr("master connections on port " + std::to_string(installation.port + 3)));

    answer = QMessageBox::No;
    // With No as the answer the window stays open and the server runs on.
    EXPECT_FALSE(window->close());
    button().click();
    ASSERT_TRUE(waitForEnd());
    EXPECT_FALSE(action("Restart server").isEnabled());
    // Switches the option off, so the window opened below must come up without starting a server.
    action("Start server on launch").trigger();
    EXPECT_TRUE(window->close());
    // One question in all: the second close found no running server.
    EXPECT_EQ(dialogs, "The server is currently running. Are you sure you want to exit?\n");

    EXPECT_THAT(details, HasSubstr("To keep it running, minimise this window"));

    open();
    EXPECT_TRUE(action("Start as cluster node").isChecked());
    EXPECT_EQ(button().text(), "Start server");
    // Saved as soon as it is triggered; the next window finds it although this one is never
    // closed.
    action("Start as cluster node").trigger();
    open();  // the other one's desktop has crashed
    EXPECT_FALSE(action("Start as cluster node").isChecked());
}

TEST_F(Window, aCrashBringsAMailAndARestartAfterTenSeconds)
{
    const MAILSERVER post(installation.root / "mail");
    SYSTEMSETTINGS settings = *KXGetSystemSettings();
    settings.mail_server = post.address;
    KXPutSystemSettings(settings);
    // Drops the existing accounts, because the mails go to the users in the first file of this
    // type.
    KXDeleteDBFile(KXGetFirstDBFileId(TYPE_USERACCOUNT));
    // Only root asked for crashes. A mail to anna would show that the event isn't checked.
    KXPutNewDBFile<TYPE_USERACCOUNT>(
        "Users", {{.name = "root", .email = "chief@example.com", .events = {NOTIFY_SERVER_CRASH}},
                  {.uid = 1, .name = "anna", .email = "anna@example.com", .events = {NOTIFY_JOB_PRINTED}}});
    open();
    ASSERT_TRUE(waitForStart());
    QElapsedTimer since_crash;
    since_crash.start();
    ::kill(daemonProcess(), SIGKILL);
    // This is the pause of ten seconds, not a final stop.
    ASSERT_TRUE(waitForEnd());
    EXPECT_EQ(window->statusBar()->currentMessage(), "Unexpected image server shutdown restarting it in 10 seconds");
    ASSERT_TRUE(waitForStart());
    // Measured from before the kill, so the restart cannot have come early.
    EXPECT_GE(since_crash.elapsed(), 10'000);
    EXPECT_EQ(window->statusBar()->currentMessage(), "");
    EXPECT_EQ(dialogs, "Unexpected image server shutdown\n");
    ::kill(daemonProcess(), SIGKILL);  // soon again, so nobody gets a second mail
    ASSERT_TRUE(waitForEnd());
    ASSERT_TRUE(waitForStart());
    const std::string host = machineName().toStdString(), mails = post.take(1);
    EXPECT_THAT(mails, testing::StartsWith(
                           "chief@example.com: Kelvaro Orvane on " + host +
                           " has crashed\nThe Kelvaro Orvane 9.1 server running on " + host +
                           " has crashed and will automatically be restarted in 10 seconds\n\nYou are receiving"));
    // The word comes once in the signature of a mail, so a second mail would make it two.
    EXPECT_EQ(countOf(mails, "Regards"), 1u);
}

TEST_F(Window, leavesAnotherProgramsServerAlone)
{
    // Started by the test and not by the window, which must therefore leave it alone.
    installation.start();
    open();
    EXPECT_THAT(label("info_label"), HasSubstr("already been started by another program"));
    EXPECT_FALSE(button().isEnabled());
    action("Backup Server...").trigger();
    window->processFiles({"server.kxb"});
    // One refusal for the backup and one for the file that was handed over.
    EXPECT_EQ(countOf(dialogs, "already been started by another program"), 2u);
    EXPECT_EQ(window->pendingRestore(), "");
    EXPECT_THAT(installation.client("server"), HasSubstr("Kelvaro Orvane"));

    // The window's timer must notice that the other server has gone and, after the next start,
    // that one is back.
    installation.end(SIGTERM);
    ASSERT_TRUE(runUntil([&] { return button().isEnabled(); }));
    EXPECT_THAT(label("info_label"), testing::Not(HasSubstr("another program")));
    installation.start();
    ASSERT_TRUE(runUntil([&] { return !button().isEnabled(); }));
}

TEST_F(Window, tellsWhyABackupOrARestoreHasFailed)
{
    window.emplace();
    // No file can be created in /proc, so the backup fails at its first step.
    chosen_file = "/proc/monday.kxb";
    action("Backup Server...").trigger();
    EXPECT_EQ(dialogs, "Backup failed\n");
    EXPECT_THAT(details, HasSubstr("Cannot create /proc/monday.kxb.part: No such file or directory"));
    // restore() expects the main window to be gone.
    window.reset();
    OpenDocumentsService later_starts;
    // A text file, which isn't recognised as an archive at all.
    restore("etc/kx.conf", later_starts).show();
    // The first 9000 bytes still look like an archive, but its end is missing, which gives the
    // other message.
    ASSERT_EQ(shell("tar cz lib/icc | head -c 9000 >cut.kxb").status, 0);
    restore("cut.kxb", later_starts).show();
    EXPECT_EQ(dialogs, "Backup failed\nRestore failed\nRestore failed\n");
    EXPECT_THAT(details, HasSubstr("Cannot read etc/kx.conf: Unrecognized archive format"));
    EXPECT_THAT(details, HasSubstr("Cannot read cut.kxb: it is damaged or incomplete"));
}

TEST_F(Window, aBackupTellsOfOlderSettingsThatItHadToTakeBack)
{
    window.emplace();
    // The store must be closed before its file is changed behind its back.
    KXCloseDB();
    std::fstream store("lib/defaultkx.dbd/items.sqlite", std::ios::in | std::ios::out | std::ios::binary);
    // Overwrites bytes 4096 to 12287 and leaves the start of the file, with SQLite's header,
    // intact.
    store.seekp(4096) << std::string(8192, '?') << std::flush;
    chosen_file = QDir::current().filePath("monday");
    action("Backup Server...").trigger();
    EXPECT_EQ(dialogs, "Backup finished\n");
    EXPECT_THAT(details, HasSubstr("The item store is damaged"));
}

TEST_F(Window, answersALaterStartDuringARestore)
{
    // Opening a FIFO for reading blocks until somebody opens it for writing, which holds the
    // restore up for as long as the test needs.
    ASSERT_EQ(::mkfifo("slow.kxb", 0600), 0);
    OpenDocumentsService later_starts;
    // Plays the later start from a second thread. If the restore didn't answer, the call would
    // give up after 60 seconds and return false, and the FIFO would still be opened, so the test
    // fails instead of hanging.
    std::future<bool> answered = std::async(std::launch::async, [] {
        const bool result = handToRunningManager({});
        std::ofstream("slow.kxb").flush();  // the restore has waited for this, and fails
        return result;
    });
    restore("slow.kxb", later_starts);
    EXPECT_TRUE(answered.get());
}

TEST_F(Window, showsAMessageOnceWhileItIsOpen)
{
    window.emplace();
    // All four are logged before an event is handled, so the first box is still open when its text
    // comes again.
    for (const char* text : {"the same", "the same", "another", "the same"}) KXLOG(LOG_LEVEL_ERROR, "%s", text);
    EXPECT_TRUE(runUntil([&] { return dialogs == "the same\nanother\n"; })) << dialogs;
}

TEST_F(Window, takesOverAServerWhoseManagerWasKilled)
{
    // The daemon inherits the variable, which marks it as started by a server manager. It is unset
    // again before the window opens.
    qputenv(manager_variable, "1");
    installation.start();
    qunsetenv(manager_variable);
    open();
    // The button offers to stop a server that this window hasn't started.
    ASSERT_TRUE(serves());
    EXPECT_THAT(label("info_label"), testing::Not(HasSubstr("another program")));
    EXPECT_TRUE(runUntil([&] { return !label("kxmips_text").empty(); })) << "the speed";
    chosen_file = QDir::current().filePath("monday");
    action("Backup Server...").trigger();
    // A server that was taken over is stopped for a backup like one of its own.
    EXPECT_THAT(dialogs, testing::EndsWith("will be stopped\nBackup finished\n"));
    EXPECT_FALSE(isServerRunning());
    button().click();
    EXPECT_TRUE(waitForStart());
}

TEST_F(Window, readsLinesThatComeInPiecesAndTakesAnErrorForNoCrash)
{
    // The status line comes in two pieces, 0.2 seconds apart, and must be joined before it is
    // read. The script then waits up to 60 seconds for the file "go", and its last line has no
    // newline.
    replaceDaemonBy(R"(printf '<progress = 4>\n<progress = 12>\n<speed = 12.50>\n<warning = no port>\n<status = a > '
                       sleep 0.2; echo 'b>'; echo 'TIFFReadDirectory: Warning, hidden' >&2
                       for i in $(seq 600); do [ -e go ] || sleep 0.1; done
                       printf '<error = no database>\nlast words %%s')");
    open();
    // The inner > is dropped and both spaces around it stay.
    EXPECT_TRUE(runUntil([&] { return window->statusBar()->currentMessage() == "a  b"; }));
    // The 12 that follows doesn't move the bar.
    EXPECT_EQ(widget<QProgressBar>("init_progress").value(), 4);
    EXPECT_EQ(label("kxmips_text"), QLocale().toString(12.5).toStdString());
    EXPECT_THAT(label("info_label"), HasSubstr("no port"));
    // Lets the script report its error and end.
    std::ofstream("go").flush();
    ASSERT_TRUE(waitForEnd());
    EXPECT_TRUE(runUntil([&] { return !dialogs.empty(); }));
    window.reset();
    // The error alone: an end that the server has explained brings no message about a crash.
    EXPECT_EQ(dialogs, "no database\n");
    std::string relayed;
    for (const LOGMESSAGE& message : GetErrorMessagesWithBacklog(600))
        if (message.module == relayed_log_source) relayed += message.routine + ": " + message.text + '\n';
    // The %s must arrive as it is, which shows that relayed text isn't used as a format. The
    // unfinished line is passed on too.
    EXPECT_THAT(relayed, testing::EndsWith("stdout: last words %s\n"));
    EXPECT_THAT(relayed, testing::Not(HasSubstr("hidden")));
}

TEST_F(Window, remembersWhatTheServerMissesWhenBothEnd)
{
    // Names what it misses only when SIGTERM arrives, so the line comes while the program is
    // already ending.
    replaceDaemonBy(R"(trap 'echo "<installDownloadExtras = lib/canon/tables>"; exit' TERM
                       echo '<progress = -1>'; while :; do sleep 0.1; done)");
    open();
    ASSERT_TRUE(waitForStart());
    window->shutdown();
    // The request was read during shutdown and written to the file for a later update.
    EXPECT_THAT(contentOf("etc/productinfo.xml"), HasSubstr("lib/canon/tables"));
}

TEST_F(Window, passesTheServersOutputOnToItsLogAndListsItsClients)
{
    const unsigned port = INSTALLATION().port;  // somebody has changed it since the manager was started
    // Blanks before the key are accepted, and neither 70000, which is beyond the highest port
    // 65535, nor the comment line replaces the port.
    std::ofstream("etc/kx.conf", std::ios::app) << "  port=" << port << "\nport = 70000\n# port = 5000\n";
    open();
    ASSERT_TRUE(waitForStart());
    EXPECT_THAT(label("info_label"), testing::EndsWith("connections on port " + std::to_string(port)));
    EXPECT_EQ(dialogs, "") << "the server's log tells what is wrong with the file";
    // Opens the daemon's own stderr through /proc, so the line takes the path of a library's
    // output.
    std::ofstream("/proc/" + std::to_string(daemonProcess()) + "/fd/2") << "a library complains\n";
    // Exactly one, so the line isn't relayed a second time from the log.
    EXPECT_TRUE(runUntil(
        [&] { return countOf(installation.log(), "external task stderr 127.0.0.1: a library complains") == 1; }));

    // Stays open to the end of the test, so that there is a client to list.
    const SERVERCONNECTION client("127.0.0.1", port);
    action("About").trigger();
    widget<QTabWidget>("main_tab").setCurrentIndex(1);
    const QAbstractItemModel& drivers = *widget<QTreeView>("drivers_tree").model();
    EXPECT_FALSE(drivers.match(drivers.index(0, 0), Qt::DisplayRole, "P9500", 1, Qt::MatchContains).isEmpty());
    widget<QTabWidget>("main_tab").setCurrentIndex(3);
    const QAbstractItemModel& clients = *widget<QTreeView>("clients_tree").model();
    ASSERT_TRUE(runUntil([&] { return clients.rowCount() == 1; }));
    EXPECT_EQ(clients.index(0, 0).data(), "127.0.0.1");
    EXPECT_THAT(clients.index(0, 2).data().toString().toStdString(), testing::EndsWith("<->" + std::to_string(port)));
}

TEST_F(Window, stopsTheServerForABackupAndLeavesItWhenARestoreIsDeclined)
{
    open();
    ASSERT_TRUE(waitForStart());
    // No file is chosen yet, so the chooser is cancelled after the server has been stopped.
    action("Backup Server...").trigger();
    EXPECT_EQ(dialogs, "In order to perform a server backup, Kelvaro Orvane version 9.1 will be stopped\n"
                       "No backup was made\n");
    EXPECT_THAT(details, testing::EndsWith("The server is stopped. Choose \"Start server\" to start it again\n"));
    dialogs.clear();
    chosen_file = QDir::current().filePath("monday");
    action("Backup Server...").trigger();
    // No word about stopping this time, since the server was down already.
    EXPECT_EQ(dialogs, "Backup finished\n");
    EXPECT_EQ(shell("tar tzf monday.kxb etc/serverid").status, 0);
    EXPECT_FALSE(isServerRunning());

    dialogs.clear();
    answer = QMessageBox::No;
    // Two backups leave open which one is meant, so nothing is asked.
    window->processFiles({"a.kxb", "b.kxb"});
    EXPECT_EQ(dialogs, "");
    // Runs in the event loop of the question below, while the same file is already being offered.
    QTimer::singleShot(0, [&] { window->processFiles({"monday.kxb"}); });  // a double-click too many
    window->processFiles({"monday.kxb", "notes.txt"});
    QElapsedTimer since_answer;
    since_answer.start();
    // Longer than the window's one-second timer, so a restart or a second question would have
    // shown by then.
    runUntil([&] { return since_answer.elapsed() > 1500; });
    EXPECT_EQ(countOf(dialogs, "from a backup will erase all existing data"), 1u);
    EXPECT_EQ(window->pendingRestore(), "");
    EXPECT_FALSE(isServerRunning()) << "it was stopped on purpose";
    // The answer is still No, so the second argument is called and starts the server.
    window->processFiles({"monday.kxb"}, [&] { window->startOnLaunch(); });
    EXPECT_TRUE(waitForStart()) << "the question came up while the program was started";
}

TEST_F(Window, refusesABackupThatWouldLackTheItemStore)
{
    // Adds the setting and enters the installation again, so that it takes effect.
    const auto keepItemsIn = [&](const char* place) {
        std::ofstream("etc/kx.conf", std::ios::app) << "item_database = " << place << '\n';
        enter(installation);
    };
    keepItemsIn("lib/elsewhere");
    window.emplace();
    chosen_file = QDir::current().filePath("monday");
    action("Backup Server...").trigger();
    window->processFiles({"monday.kxb"});
    // Both the backup and the restore are refused.
    EXPECT_EQ(countOf(dialogs, "not in its usual place"), 2u);
    EXPECT_FALSE(fs::exists("monday.kxb"));
    EXPECT_EQ(window->pendingRestore(), "");
    keepItemsIn("lib/defaultkx");  // the variable outlives this installation
}

TEST_F(Window, storesThePlacesOfAllWindowsWhenItIsQuit)
{
    window.emplace();
    window->show();
    // Opens a second window that keeps its place in the same registry.
    action("easteregg").trigger();
    QApplication::closeAllWindows();
    // Saves once more, which catches places stored after the main window's own save.
    window->shutdown();
    KXRegistry settings;
    // The file with the product's key in its name, the one that saving uses.
    settings.open(KXRegistry::getregname("bin", "ovserver_manager_orvane"));
    EXPECT_TRUE(settings.exists("ledwindow", "geometry"));
    EXPECT_TRUE(settings.exists("ServerControl", "theme"));
}

TEST(Uptime, countsDaysApart)
{
    // 86399 is one second short of a day and shows none; 93784 is 86400 + 2 * 3600 + 3 * 60 + 4;
    // 172800 is two full days and takes the plural.
    const std::pair<qint64, std::string> cases[] = {
        {86399, "23:59:59"}, {93784, "1 day 02:03:04"}, {172800, "2 days 00:00:00"}};
    for (const auto& [seconds, text] : cases) EXPECT_EQ(ServerPanel::uptimeText(seconds).toStdString(), text);
}
