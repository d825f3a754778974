// An installation as it is laid out and updated, whose it is, and how it keeps its disk usable.
#include "tests/support/installation.h"
#include "tests/support/peers.h"

#include "kxlib/plugins/loader.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <sys/mount.h>
#include <utility>

namespace fs = std::filesystem;
using namespace std::string_literals;
using testing::HasSubstr;
using testing::Not;

namespace {

std::string printWelcome(const INSTALLATION& server)  // what the client says once it is delivered
{
    return server.client("print '" + (server.root / "lib/testprints/welcome.pdf").string() + "'");
}

// The command that its server was started with after the update.
std::string update(const INSTALLATION& installation)
{
    // The preset is the name of the folder that holds KX_TREE: a tree in build/release/tree gives
    // "release".
    const std::string preset = fs::path(KX_TREE).parent_path().filename();
    const SHELLRESULT update = shell("preset=" + preset + " timeout --foreground 300 " + KX_SOURCE + "/run update " +
                                     KXShellWord(installation.root));
    EXPECT_EQ(update.status, 0) << update.output;
    // stoi drops the line end after the number, which would otherwise end up in the middle of the
    // /proc path. It throws when the lock file is empty or missing a number, so the test fails
    // here rather than on a strange path.
    const std::string process = std::to_string(std::stoi(contentOf(installation.root / "lock/ovserver.lock")));
    return contentOf("/proc/" + process + "/cmdline");
}

// A folder of sources that holds the scripts alone. It has the owner of the real one, who may own the way there.
fs::path scriptsBeside(const INSTALLATION& installation)
{
    // The folder lies beside the installation, not in it, so a search or chown through the
    // installation's root doesn't reach it. Each test that asks for one removes it itself.
    const fs::path folder = installation.root.string() + ".sources";
    fs::create_directories(folder / "build");
    fs::copy(KX_SOURCE "/run", folder);
    // Without the recursive option this takes the files directly in tools and no subfolders.
    fs::copy(KX_SOURCE "/tools", folder / "tools");
    fs::create_directory_symlink(KX_SOURCE "/install", folder / "install");
    // Without -R only the folder itself changes hands; what was copied into it still belongs to
    // the user who runs the test.
    EXPECT_EQ(shell("chown --reference=" + KXShellWord(KX_SOURCE) + " " + KXShellWord(folder)).status, 0);
    return folder;
}

// Ends a server that run has started, which is known only by the number in its lock file. The
// server has to remove that file as it ends, and its disappearance is what is waited for. The lock
// must still be there on entry: without it the kill does nothing and the wait is over at once.
void endUpdated(const INSTALLATION& installation)
{
    const fs::path lock = installation.root / "lock/ovserver.lock";
    shell("kill $(cat " + KXShellWord(lock) + ")");
    EXPECT_TRUE(waitUntil([&] { return !fs::exists(lock); }));
}

}  // namespace

// All three are started before the first one is ended, so they really share the machine. A change
// of name and a print are then made in the first and must not show in the second.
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
    // The first has printed by now and the second hasn't, so a job listed here would have come
    // from the first's data.
    EXPECT_EQ(second.client("jobs done"), "");
    EXPECT_THAT(printWelcome(second), HasSubstr("prints/welcome"));
    for (INSTALLATION* const one : {&first, &second, &node}) EXPECT_EQ(one->end(SIGTERM), 0) << one->program;
}

// Makes a copy of a working plugin that differs in a single bit of its interface digest, so that
// nothing but the digest can be the reason for its refusal.
TEST(Installation, aPluginOfAnOlderBuildIsRefused)
{
    INSTALLATION server;
    std::string module = contentOf(server.root / "lib/destinations/folder.so");
    const std::size_t digest = module.find(kx_interface);
    // This has to stop the test, since npos as an index in the next step would reach far outside
    // the string.
    ASSERT_NE(digest, module.npos);
    // Flipping the lowest bit changes the byte whatever it holds, 0x61 to 0x60 for example, and
    // keeps the module's length and layout.
    module[digest] ^= 1;
    std::ofstream(server.root / "lib/destinations/leftover.so") << module;
    server.start();
    EXPECT_THAT(server.log(), HasSubstr("leftover.so was built for another version"));
    // The kernel lists each file that is mapped into the process here. That folder.so is found
    // shows that plugins do appear in the list, so the absence of leftover.so means something.
    const std::string loaded = contentOf("/proc/" + std::to_string(server.process()) + "/maps");
    EXPECT_THAT(loaded, HasSubstr("folder.so"));
    EXPECT_THAT(loaded, Not(HasSubstr("leftover.so")));
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Gives the installation to user 61234, then has root, another user and the owner start the server
// in turn. Started by root, it must run as the owner and leave no file of root's behind.
TEST(Installation, belongsToOneUserWhoeverStartsItsServer)
{
    if (::geteuid() != 0) GTEST_SKIP() << "only root can give files away";
    INSTALLATION server;
    const std::string root = KXShellWord(server.root), program = KXShellWord(server.root / "bin/ovserver");
    // Both users get the same group, 61234, so that user 61235 differs from the owner by user
    // number alone. The blank at the end lets a command follow directly.
    const auto as = [](int user) {
        return "setpriv --clear-groups --regid=61234 --reuid=" + std::to_string(user) + ' ';
    };
    ASSERT_EQ(shell("chown -R 61234:61234 " + root).status, 0);
    for (const char* const mode : {"-safe", "etc/kx.conf"}) {
        EXPECT_EQ(server.start({mode, "etc/kx.conf"}).back(), "<progress = -1>");
        // The four numbers are the real, effective, saved and file system IDs. A saved ID of 0
        // would let the process become root again, so each one has to be the owner's, with no
        // further groups and no permitted capabilities.
        EXPECT_THAT(contentOf("/proc/" + std::to_string(server.process()) + "/status"),
                    testing::AllOf(HasSubstr("Uid:\t61234\t61234\t61234\t61234\nGid:\t61234\t61234\t61234\t61234\n"),
                                   HasSubstr("\nGroups:\t \n"), HasSubstr("CapPrm:\t0000000000000000")));
        if (mode[0] != '-') {
            EXPECT_THAT(printWelcome(server), HasSubstr("prints/welcome"));
        }
        // SIGKILL leaves the server no chance to tidy up, so the search that follows sees the
        // files just as they were while it ran. The expected status is 128 + 9 = 137.
        EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);
        EXPECT_EQ(shell("find " + root + " ! -user 61234").output, "") << mode;
    }
    EXPECT_THAT(shell(as(61235) + program).output,
                HasSubstr(" belongs to 61234; only that user may start its server. Root can give it to another: "
                          "chown -R USER: " +
                          root));
    const std::string lock = KXShellWord(server.root / "lock/ovserver.lock");
    // The folder still belongs to 61234 but the lock file in it is now root's with mode 600, so
    // the owner's own start fails at opening it.
    ASSERT_EQ(shell("chown 0:0 " + lock + "; chmod 600 " + lock).status, 0);
    EXPECT_THAT(shell(as(61234) + program).output, HasSubstr("Cannot open lock/ovserver.lock: Permission denied"));

    const std::string list = KXShellWord(server.root / "etc/hot-folders");
    // The lock file goes first, or the next start would fail on it again. Then the list of hot
    // folders becomes unreadable to the server, which runs as 61234 even when root starts it.
    ASSERT_EQ(shell("rm " + lock + "; chown 0:0 " + list + "; chmod 600 " + list).status, 0);
    server.drop("SC-P9000", "poster.ps", "%!PS");
    server.start();
    EXPECT_TRUE(waitUntil([&] {
        return server.log().find("drop/SC-P9000 stay there: only etc/hot-folders tells whose they are") !=
               std::string::npos;
    }));
    // Without the list the server can't tell whose job the file would be, so it has to leave it
    // where it was dropped.
    EXPECT_TRUE(fs::exists(server.root / "drop/SC-P9000/poster.ps"));
}

// Changes a running installation in ways an owner may have done, with folders moved behind links,
// a profile added and one removed, and a log with odd dates. The update must renew what it
// supplies and keep what is the owner's.
TEST(Installation, isUpdatedWithWhatItsOwnerHasThere)
{
    INSTALLATION server;
    // Run by root, the test gives everything to nobody. For another user it names that user, so
    // the same command works without rights to give files away.
    const std::string give = "chown -R "s + (::geteuid() == 0 ? "nobody " : "$(id -un) ") + KXShellWord(server.root);
    ASSERT_EQ(shell(give).status, 0);
    server.start({"-safe", "etc/kx.conf"});
    const std::string job = server.client("print --no-wait --test welcome.pdf");
    std::ofstream(server.root / "lib/icc/printers/printer.icc") << "the shop's own";
    std::ofstream(server.root / "lib/htdocs/index") << "old";
    std::ofstream(server.root / ".laid-out");  // a moment ago, from other sources
    std::ofstream(server.root / "lib/built_from") << "other sources";
    // The log is read before the next statement empties it. The second string is the rest of a log
    // line after its date, so that it can be put behind any date.
    const std::string log = server.log(), start = " 00:00:00 +0000 4 daemon outputProgress Initialisation complete\n";
    std::ofstream(server.root / "ovserver.log")                   // which the next start takes the first line from
        << "2000-01-01" << start << log << "2099-01-01" << start  // the machine's clock was wrong then
        << std::string(100, '\0');                                // which a power cut leaves
    fs::rename(server.root / "lib/htdocs", server.root / "elsewhere");
    // A relative link is resolved from the folder that holds it, so from lib this leads to
    // elsewhere in the root. The one for the printers starts in lib/icc and needs one step more.
    fs::create_directory_symlink("../elsewhere", server.root / "lib/htdocs");
    fs::rename(server.root / "lib/icc/printers", server.root / "profiles");
    fs::create_directory_symlink("../../profiles", server.root / "lib/icc/printers");
    fs::remove(server.root / "profiles/rgb.icc");
    fs::remove(server.root / "qt-plugins");
    fs::create_directory_symlink("elsewhere", server.root / "qt-plugins");  // an earlier version's led to the system's
    // The files written since the first time belong to whoever runs the test. They have to be the
    // owner's again, or the search for files of others below would find them.
    ASSERT_EQ(shell(give).status, 0);
    EXPECT_THAT(update(server), HasSubstr("/bin/ovserver"));
    // The update has already stopped the server that this test started, so no signal is given.
    // Status 0 shows that it ended in an orderly way; a kill would have given 128 plus the
    // signal's number.
    EXPECT_EQ(server.end(0), 0);
    EXPECT_EQ(
        shell("find " + KXShellWord(server.root) + " ! -user $(stat -c %U " + KXShellWord(server.root) + ")").output,
        "");
    // The new index has arrived behind the link, and the link itself is still there rather than
    // replaced by a folder.
    EXPECT_NE(contentOf(server.root / "elsewhere/index"), "old");
    EXPECT_TRUE(fs::is_symlink(server.root / "lib/htdocs"));
    EXPECT_EQ(contentOf(server.root / "profiles/printer.icc"), "the shop's own");
    EXPECT_TRUE(fs::exists(server.root / "profiles/rgb.icc")) << "new profiles come in behind a link, too";
    EXPECT_THAT(contentOf(server.root / "share/applications/orvane-servercontrol.desktop"),
                HasSubstr("Exec=\"" + (server.root / "bin/servercontrol").string() + '"'));
    EXPECT_THAT(server.client("jobs"), HasSubstr("welcome")) << job;
    EXPECT_EQ(fs::canonical(server.root / "qt-plugins"), fs::canonical(server.root) / "lib/qt")
        << "\"rm -rf installation/*/\" empties what it leads to";
    endUpdated(server);
}

// An update that took any start line with a recent time for the new server's would be misled by
// this log, as each coming second already has one.
TEST(Installation, isSeenToStartWhateverItsLogHolds)
{
    INSTALLATION server;
    server.start();
    server.client("set system log_level=2");
    EXPECT_EQ(server.end(SIGTERM), 0);
    const std::string log = KXShellWord(server.root / "ovserver.log");  // has a start in each second that may come
    // seq gives 601 lines from "now + 0 sec" to "now + 600 sec", and date turns each into a log
    // line. Ten minutes outlast the 300 seconds that the update may take.
    shell("seq -f 'now + %g sec' 0 600 | date -f - '+%F %T %z 4 daemon outputProgress Initialisation complete' >" +
          log);
    EXPECT_THAT(update(server), HasSubstr("/bin/ovserver"));
    endUpdated(server);
}

// The same update is tried twice against an occupied port, first held by another installation,
// whose folder can be named, then by a plain listener, which can only be called another program.
TEST(Installation, namesTheOneThatHasItsPort)
{
    INSTALLATION first;
    const INSTALLATION second;
    first.start();
    std::ofstream(second.root / "etc/kx.conf", std::ios::app) << "port = " << first.port << '\n';
    const std::string preset = fs::path(KX_TREE).parent_path().filename();
    // The command is built here, since the update function above expects status 0 and a running
    // server, and this update has to fail.
    const std::string update = "preset=" + preset + " " KX_SOURCE "/run update " + KXShellWord(second.root);
    EXPECT_THAT(shell(update).output, HasSubstr("since the one in " + first.root.string() + " uses port"));
    EXPECT_EQ(first.end(SIGTERM), 0);
    KXLISTENER other;
    other.open(first.port, 1);
    EXPECT_THAT(shell(update).output, HasSubstr("since another program uses port"));
}

TEST(Installation, isLeftAsItIsWhereAnUpdateIsInterrupted)
{
    const INSTALLATION server;
    const fs::path trap = server.root / "trap";  // the update asks df for the disk's room, and Ctrl-C reaches all of it
    ASSERT_TRUE(fs::create_directory(trap));
    // Signal to process 0 goes to the whole process group of the caller, just as Ctrl-C on a
    // terminal does.
    std::ofstream(trap / "df") << "#!/bin/sh\nkill -INT 0\n";
    ASSERT_EQ(shell("chmod 755 " + KXShellWord(trap / "df")).status, 0);
    const std::string preset = fs::path(KX_TREE).parent_path().filename();
    // setsid puts the update in a process group of its own; without it the signal from the trap
    // would hit the test as well. With -w it waits and passes on the exit status. The trap comes
    // first in PATH so that its df is found before the system's.
    const SHELLRESULT update = shell("setsid -w env PATH=" + KXShellWord(trap) + ":$PATH preset=" + preset + ' ' +
                                     KX_SOURCE + "/run update " + KXShellWord(server.root));
    EXPECT_NE(update.status, 0);
    EXPECT_THAT(update.output, HasSubstr("Broken off. The server isn't running"));
    EXPECT_FALSE(fs::exists(server.root / "lock/ovserver.lock")) << update.output;
}

// Calls lay_out on its own, without the rest of an update, on a complete installation, on one
// without lib and on one emptied while its server runs.
TEST(Installation, isLaidOutAgainWhereSomebodyHasEmptiedIt)
{
    INSTALLATION server;
    const std::string preset = fs::path(KX_TREE).parent_path().filename(), root = KXShellWord(server.root);
    // The single quotes leave $1 to the inner bash. Of the words after its script, ./run becomes
    // $0 and the root becomes $1.
    const std::string lay_out = "cd " KX_SOURCE " && preset=" + preset +
                                " bash -c '. tools/common.sh; use_installation \"$1\"; lay_out' ./run " + root;
    EXPECT_THAT(shell(lay_out).output, HasSubstr("Laying out"));
    EXPECT_EQ(shell(lay_out).output, "") << "nothing has changed";
    EXPECT_THAT(shell("rm -rf " + root + "/lib; " + lay_out).output, HasSubstr("Laying out"));
    server.start();
    // The pattern skips names that begin with a dot, so .laid-out survives and can't by itself
    // prove that the installation is complete. The lock file does go, so the running server has to
    // be found without it.
    EXPECT_THAT(shell("rm -rf " + root + "/*; " + lay_out).output, HasSubstr("Stopping the server"))
        << "it would keep its ports from the next one";
    EXPECT_EQ(server.end(0), 0);
    EXPECT_TRUE(fs::exists(server.root / "bin/ovserver"));
}

// The owner prepares a link, a process and a pipe that would make root write or run something if
// it believed them. The folder roots, outside the installation, shows by staying empty that
// nothing came of it.
TEST(Installation, canNotMakeRootWriteOrRunAnythingInAnUpdate)
{
    if (::geteuid() != 0) GTEST_SKIP() << "only root can do what the owner may not";
    const INSTALLATION server;
    const fs::path roots = server.root.string() + ".roots", program = server.root / "ovtrap";
    ASSERT_TRUE(fs::create_directory(roots));
    std::ofstream(program) << "#!/bin/sh\ntouch " << KXShellWord(roots / "run") << '\n';
    fs::copy_file("/bin/sleep", server.root / "ovsleep");
    // The link leads to a file that doesn't exist yet, so that a write through it as root would
    // create it and be noticed.
    fs::create_symlink(roots / "written", server.root / ".laid-out");
    fs::create_directory(server.root / "lock");
    // The process runs ovsleep but gives its name as ovtrap, so its command line names a program
    // that it isn't. Each exec keeps the process number, so $! in the lock file is that of the
    // sleep. chown needs -h to change the link instead of what it leads to.
    ASSERT_EQ(shell("cd " + KXShellWord(server.root) +
                    " && chmod 755 ovtrap && "
                    "{ (exec setpriv --reuid=nobody --clear-groups bash -c 'exec -a $PWD/ovtrap ./ovsleep 300') "
                    ">/dev/null 2>&1 & echo $! >lock/ovserver.lock; } && chown -hR nobody .")
                  .status,
              0);
    EXPECT_THAT(update(server), HasSubstr("/bin/ovserver"));
    EXPECT_TRUE(fs::is_empty(roots)) << shell("ls " + KXShellWord(roots)).output;
    endUpdated(server);

    const std::string stamp = KXShellWord(server.root / ".laid-out");
    // Opening a pipe normally waits until its other end is opened, too. An update that did so
    // would run into its limit of 300 seconds and fail.
    ASSERT_EQ(shell("rm " + stamp + " && mkfifo " + stamp + " && chown nobody " + stamp).status, 0);
    EXPECT_THAT(update(server), HasSubstr("/bin/ovserver")) << "a pipe holds nobody up";
    endUpdated(server);

    // An installation whose place another user could exchange
    const fs::path place = server.root.string() + ".place";
    ASSERT_TRUE(fs::create_directory(place));
    fs::rename(server.root, place / "installation");
    // Whoever owns the folder above can rename the installation and put another in its place, even
    // if everything in it belongs to nobody.
    ASSERT_EQ(shell("chown 61234 " + KXShellWord(place)).status, 0);
    EXPECT_THAT(shell(KX_SOURCE + "/run update "s + KXShellWord(place / "installation")).output,
                HasSubstr("belongs to nobody, and a folder or link on the way there to somebody else"));
    // The installation goes back to its own place, as the next part puts a link in it.
    fs::rename(place / "installation", server.root);
    fs::remove(place);

    // An installation that was exchanged for a link to a directory of root's
    ASSERT_TRUE(fs::create_directory(roots / "bin"));
    // An empty file is enough to make the folder look like an installation.
    std::ofstream(roots / "bin/ovserver");
    fs::create_directory_symlink(roots, server.root / "installation");
    // With -h the link belongs to nobody, while the folder it leads to stays root's. A lib in
    // there would show that the update had laid it out all the same.
    ASSERT_EQ(shell("chown -h nobody " + KXShellWord(server.root / "installation")).status, 0);
    EXPECT_THAT(shell(KX_SOURCE + "/run update "s + KXShellWord(server.root / "installation")).output,
                HasSubstr("belongs to root, and a folder or link on the way there to somebody else"));
    EXPECT_FALSE(fs::exists(roots / "lib"));
    fs::remove_all(roots);
}

TEST(Installation, ofAnotherUserPrintsAllFilesOfALoopUntilCtrlC)
{
    if (::geteuid() != 0) GTEST_SKIP() << "only root may print in another user's name";
    const INSTALLATION server;
    const fs::path folder = scriptsBeside(server), build = fs::path(KX_TREE).parent_path();
    fs::create_directory_symlink(build, folder / "build" / build.filename());
    fs::create_directory_symlink(server.root, folder / "installation");
    for (const char* const name : {"first.ps", "second.ps"}) std::ofstream(folder / name) << "%!PS\nshowpage\n";
    // Mode 700 leaves the folder to its owner and root, so nobody, to whom the installation
    // belongs, can't be counted on to open the documents by their path.
    ASSERT_EQ(shell("chown -R nobody " + KXShellWord(server.root) + "; chmod 700 " + KXShellWord(folder)).status, 0);

    std::ofstream(folder / "look") << ". tools/common.sh; use_installation installation\n"
                                      "as_owner bash -c '[ -t 0 ] || [ -t 1 ] || [ -t 2 ] || echo none'\n";
    const std::string begin = "cd " + KXShellWord(folder) +
                              " && already_built=yes preset=" + build.filename().string() +
                              " timeout --foreground 300 ";
    // script provides a terminal, so the three descriptors would be one if as_owner passed them on
    // unchanged. Only when none of them is does the inner bash say "none".
    EXPECT_THAT(shell(begin + "script -qec 'bash ./look' /dev/null").output, HasSubstr("none"))
        << "on root's terminal its programs could read what root types";
    // The run in the loop inherits the pipe with the file names as its input. If it read from
    // there it would swallow "second.ps", and the loop would end after the first file.
    const std::string loop =
        shell(begin + "script -qec 'ls *.ps | while read file; do ./run $file --to SC-P9000; done' /dev/null").output;
    EXPECT_THAT(loop, testing::AllOf(HasSubstr("first is printed"), HasSubstr("second is printed")));

    server.client("switch SC-P9000 off");
    // Waits for the line that mentions Ctrl-C and then interrupts the whole group, run included.
    // setsid in the next step keeps the test itself out of that group.
    const std::string press = "while read -r line; do [[ $line != *Ctrl-C* ]] || kill -INT 0; done";
    const SHELLRESULT broken_off = shell(begin + "setsid -w bash -c './run first.ps 2>&1 | " + press + "'");
    // The status is in the form that wait gives, so the exit code has to be taken out first: 128 +
    // 2 = 130.
    EXPECT_EQ(WEXITSTATUS(broken_off.status), 128 + SIGINT) << broken_off.output;
    endUpdated(server);
    fs::remove_all(folder);
}

TEST(Installation, thatIsSecureNamesTheCommandThatPrintsAfterALogin)
{
    INSTALLATION server;
    const fs::path folder = scriptsBeside(server), build = fs::path(KX_TREE).parent_path();
    fs::create_directory_symlink(build, folder / "build" / build.filename());
    fs::create_directory_symlink(server.root, folder / "installation");
    std::ofstream(folder / "first.ps") << "%!PS\nshowpage\n";
    server.start();
    // The password is passed twice, one line each. Secure mode is switched on only if the user
    // could be added.
    shell("cd " + KXShellWord(server.root) +
          " && printf 'secret\\nsecret\\n' | bin/kxclient adduser Anna --superuser && bin/kxclient secure on");
    // sed prints just the line in which it could put Anna for NAME, so the file holds the command
    // that run has suggested, and sh then runs it as it stands. If run suggested nothing, the file
    // would be empty and nothing printed.
    const std::string log_in =
        " ./run first.ps --to SC-P9000 | sed -n 's/NAME print/Anna print/p' >command; sh ./command";
    EXPECT_THAT(shell("cd " + KXShellWord(folder) + " && export KXCLIENT_PASSWORD=secret already_built=yes preset=" +
                      build.filename().string() + "; timeout 300" + log_in)
                    .output,
                HasSubstr("first is printed"));
    endUpdated(server);
    fs::remove_all(folder);
}

// Uses small build and install scripts that leave a trace of who ran them: the build writes its
// user's name, and the installation shows its owner.
TEST(Installation, isBuiltAsTheUserWhoHasTheSourcesAlsoByRoot)
{
    if (::geteuid() != 0) GTEST_SKIP() << "only root can do what that user may not";
    const INSTALLATION server;
    const fs::path folder = scriptsBeside(server), build = folder / "build/release";
    fs::create_directory(build);
    std::ofstream(build / "build.ninja") << "rule user\n  command = id -un >$out\nbuild system: user\n";
    std::ofstream(folder / "build_it") << ". tools/common.sh; build_targets system\n";
    const std::string word = KXShellWord(folder);
    const SHELLRESULT built = shell("chown -R nobody " + word + " && cd " + word + " && bash ./build_it");
    EXPECT_EQ(contentOf(build / "system"), "nobody\n") << built.output;
    // ninja goes by times and commands, not by size, so it can take an empty result for finished.
    // The build has to notice this one and make it again.
    fs::resize_file(build / "system", 0);
    // This file is named in build.ninja as well and is empty, but no command makes it. Removing
    // each empty file that is listed there would therefore lose a source.
    std::ofstream(build / "build.ninja", std::ios::app)
        << "build " << (folder / "empty_source").string() << ": phony\n";
    std::ofstream(folder / "empty_source").close();
    shell("cd " + word + " && bash ./build_it");
    EXPECT_EQ(contentOf(build / "system"), "nobody\n") << "a power cut has left it empty";
    EXPECT_TRUE(fs::exists(folder / "empty_source"));

    fs::create_directories(build / "tree/bin");
    std::ofstream(build / "cmake_install.cmake")
        << "file(WRITE \"$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/bin/ovserver\" new)\n"
           "file(WRITE \"$ENV{DESTDIR}${CMAKE_INSTALL_PREFIX}/lib/icc/rgb.icc\" new)\n";
    std::ofstream(folder / "lay_it_out") << ". tools/common.sh; lay_out\n";
    const SHELLRESULT laid_out = shell("cd " + word + " && bash ./lay_it_out; stat -c %U installation/bin/ovserver");
    // The whole output is compared, so a further message, such as an error from the installation
    // step, fails the test as well.
    EXPECT_EQ(laid_out.output, "Laying out the installation in " + (folder / "installation").string() + "\nnobody\n");
    fs::remove_all(folder);
}

// Puts small scripts in front of the system's programs, so the check for the right system sees
// made-up answers and no package is really installed.
TEST(Installation, getsItsPackagesFromTheRightSystemOnly)
{
    const INSTALLATION server;
    const fs::path folder = scriptsBeside(server), programs = folder / "programs";
    fs::create_directory(programs);
    // Each call replaces the script of that name, so a program gives its last answer until it is
    // played again. The file is closed at the end of its statement, before it is made executable.
    const auto play = [&](const char* name, const std::string& script) {
        std::ofstream(programs / name) << "#!/bin/sh\n" << script << '\n';
        fs::permissions(programs / name, fs::perms::all);
    };
    play("sudo", "exec \"$@\"");
    // "apt-get update" fails with 100, while a call such as "apt-get install -y" says "installed".
    // So the packages must be fetched even when the lists couldn't be renewed.
    play("apt-get", "case \"$1 $2\" in update*) exit 100 ;; *-y) echo installed >&2 ;; esac");
    std::ofstream(folder / "get_them") << "PATH=$PWD/programs:$PATH; . tools/common.sh; install_packages run\n";
    const struct {
        const char *what, *version, *library, *architecture;
        // The version alone doesn't decide: 6.1 fits because its library has deb12 in its version,
        // and bookworm/sid doesn't because its library has not. The 32-bit case differs from the
        // first in its architecture only.
        bool fits;
    } cases[] = {
        {"Debian 12", "12.11", "2.36-9+deb12u10", "amd64", true},
        {"made from it, with a version of its own", "6.1", "2.36-9+rpt2+deb12u10", "arm64", true},
        {"32 bits", "12.11", "2.36-9+deb12u10", "armhf", false},
        {"Debian 13", "13.1", "2.41-12", "amd64", false},
        {"Ubuntu", "bookworm/sid", "2.35-0ubuntu3", "amd64", false},
    };
    for (const auto& one : cases) {
        play("cat", "echo "s + one.version);
        play("dpkg", "echo "s + one.architecture);
        // Only a query that ends in libc6 gets an answer. Any other gets none, so the packages
        // count as missing and have to be installed.
        play("dpkg-query", "case \"$*\" in *\\ libc6) echo "s + one.library + " ;; esac");
        const SHELLRESULT result = shell("cd " + KXShellWord(folder) + " && bash ./get_them");
        EXPECT_EQ(result.status == 0, one.fits) << one.what << ": " << result.output;
        EXPECT_THAT(result.output, HasSubstr(one.fits ? "\ninstalled\n" : "This system needs Debian 12")) << one.what;
    }
    // Now each package asked for is reported as installed, since printf repeats its format for
    // each name. cat and dpkg still answer as in the last case, Ubuntu, so silence means that an
    // unfit system is accepted when nothing is missing.
    play("dpkg-query", "shift 2; printf 'installed %s\\n' \"$@\"");
    EXPECT_EQ(shell("cd " + KXShellWord(folder) + " && bash ./get_them").output, "") << "what works isn't shut out";
    fs::remove_all(folder);
}

// CMake keeps the absolute path of the sources in its build folder and refuses to use it from
// another. After a move the scripts have to configure again, but only once.
TEST(Installation, isBuiltAnewWhereTheSourcesHaveMoved)
{
    const INSTALLATION server;
    const fs::path folder = scriptsBeside(server), moved = folder.string() + ".moved";
    fs::copy(KX_SOURCE "/CMakePresets.json", folder);
    std::ofstream(folder / "CMakeLists.txt")
        << "cmake_minimum_required(VERSION 3.25)\nproject(moved NONE)\n"
           "add_custom_target(system ${CMAKE_COMMAND} -E touch ${CMAKE_SOURCE_DIR}/built)\n";
    std::ofstream(folder / "build_it") << ". tools/common.sh; build_targets system\n";
    const auto build = [](const fs::path& sources) {
        // The trace of the last build is removed first, so that finding it afterwards proves a new
        // build and not an old one.
        return shell("cd " + KXShellWord(sources) + " && rm -f built && bash ./build_it").output;
    };
    EXPECT_EQ(build(folder), "Configuring\n");
    fs::rename(folder, moved);
    EXPECT_EQ(build(moved), "Configuring\n");
    EXPECT_TRUE(fs::exists(moved / "built"));
    EXPECT_EQ(build(moved), "") << "it stays there";
    fs::resize_file(moved / "build/release/build.ninja", 0);
    EXPECT_EQ(build(moved), "Configuring\n") << "a power cut has left it empty";
    EXPECT_TRUE(fs::exists(moved / "built"));
    fs::remove_all(moved);
}

// The new sources have no installation of their own. After updating that of the old folder they
// must find it without being told where it is.
TEST(Installation, ofOlderSourcesIsThatOfTheNewOnesAfterAnUpdate)
{
    const INSTALLATION server;
    const fs::path folder = scriptsBeside(server), old = server.root.string() + ".old";
    const fs::path build = fs::path(KX_TREE).parent_path();
    fs::create_directory_symlink(build, folder / "build" / build.filename());
    fs::create_directory(old);
    fs::copy(KX_SOURCE "/run", old);
    fs::rename(server.root, old / "installation");
    // Where no package can be had, one that only the manual needs may be missing.
    fs::create_directory(folder / "programs");
    std::ofstream(folder / "programs/apt-get") << "#!/bin/sh\nexit 100\n";
    // Drops the line for jq, so that it seems to be missing, while apt-get can't supply it. The
    // full path is needed, as the plain name would find this script again and call it without end.
    std::ofstream(folder / "programs/dpkg-query") << "#!/bin/sh\n/usr/bin/dpkg-query \"$@\" | grep -v ' jq$'\n";
    shell("chmod +x " + KXShellWord(folder / "programs") + "/*");
    const std::string run = "PATH=" + KXShellWord(folder / "programs") +
                            ":$PATH already_built=yes preset=" + build.filename().string() + ' ' +
                            KXShellWord(folder / "run");
    fs::create_directory_symlink("installation/bin", old / "bin");  // as ./run makes it
    const std::string updated = shell(run + " update " + KXShellWord(old)).output;
    EXPECT_THAT(shell(run + " status").output, HasSubstr("The system is running")) << updated;
    EXPECT_THAT(shell(run + " stop").output, HasSubstr("Stopping the server"));
    fs::rename(old / "installation", server.root);
    // The installation has been moved away, so run has to say so instead of laying out a new one
    // in the old place.
    EXPECT_THAT(shell(run).output, HasSubstr("which isn't there")) << "no empty server takes its place";
    EXPECT_FALSE(fs::exists(old / "installation"));
    fs::remove_all(old);
    fs::remove_all(folder);
}

TEST(Installation, isDownWhenItsKilledServerIsStillListed)
{
    INSTALLATION server;
    const fs::path folder = scriptsBeside(server);
    fs::create_directory_symlink(server.root, folder / "installation");
    const std::string ask = KXShellWord(folder / "run") + " status";
    server.start();
    EXPECT_THAT(shell(ask).output, HasSubstr("The system is running"));
    ::kill(server.process(), SIGKILL);  // and nobody collects it, as in a container without an init process
    // A killed process that nobody has waited for keeps its number and its entry in /proc, and its
    // lock file is left, too. None of these may count as a running server.
    EXPECT_TRUE(waitUntil([&] { return shell(ask).output.find("isn't running") != std::string::npos; }));
    fs::remove_all(folder);
}

TEST(Installation, leavesTheServerAloneOfWhichItIsACopy)
{
    INSTALLATION server;
    const fs::path folder = scriptsBeside(server);
    server.start();
    fs::create_directory(folder / "installation");
    // The copied lock file holds the number of a server that does run, but from another folder.
    // Believing the number alone, a stop here would end the original's server.
    fs::copy(server.root / "lock", folder / "installation/lock");
    EXPECT_THAT(shell(KXShellWord(folder / "run") + " status").output, HasSubstr("isn't running"));
    fs::remove_all(folder);
}

TEST(Installation, isLeftToTheManagerThatHasTakenItsServerOver)
{
    INSTALLATION server;
    const fs::path folder = scriptsBeside(server);
    fs::create_directory_symlink(server.root, folder / "installation");
    ::setenv("ORVANE_SERVER_MANAGER", "1", 1);  // which was killed
    // The server inherits the variable and keeps it for life, though the manager it speaks of
    // doesn't exist.
    server.start();
    ::unsetenv("ORVANE_SERVER_MANAGER");
    fs::copy_file("/bin/sh", server.root / "servercontrol");
    const std::string run = KXShellWord(folder / "run");
    // A copy of the shell under the manager's name starts run, so run has a living servercontrol
    // above it. The "true" at the end keeps that shell from being replaced by run as its last
    // command.
    EXPECT_THAT(shell("cd " + KXShellWord(server.root) + "; ./servercontrol -c '\"$0\" stop; true' " + run).output,
                HasSubstr("Quit the manager first"));
    // The same stop without a manager above it has to work, even though the server still carries
    // the variable.
    EXPECT_THAT(shell(run + " stop").output, HasSubstr("Stopping the server"));
    EXPECT_EQ(server.end(0), 0);
    fs::remove_all(folder);
}

// With the node stopped there is no process to ask which program it was, so the update has to
// learn from the installation that ovslave is to be started.
TEST(Installation, ofAStoppedRenderNodeStaysOneInAnUpdate)
{
    INSTALLATION node({}, "ovslave");
    node.start();
    EXPECT_EQ(node.end(SIGTERM), 0);
    EXPECT_THAT(update(node), HasSubstr("/bin/ovslave"));
    endUpdated(node);
}

// Needs a disk of its own, so only a test run by root sees it.
TEST(Installation, finishedJobsGiveWayAndPrintingGoesOn)
{
    struct DISK {
        const fs::path path;
        // MNT_DETACH takes the disk away even while a process still has files open on it.
        ~DISK() { ::umount2(path.c_str(), MNT_DETACH); }
    };
    INSTALLATION server;
    // Declared after the server, so it is destroyed before it: the disk is unmounted while the
    // folder below it still exists.
    const DISK disk{server.root / "disk"};
    fs::create_directories(disk.path);
    if (::mount("tmpfs", disk.path.c_str(), "tmpfs", 0, "size=280m") != 0) GTEST_SKIP() << "no right to mount a disk";
    std::ofstream(server.root / "etc/kx.conf", std::ios::app)
        << "spool_directory = disk/spool\nprint_directory = disk/raster\nitem_database = disk/kx\n";

    // Each job keeps its document, so together they need one and a half times the disk.
    fs::path document = server.root / "heavy.ps";
    std::ofstream file(document);
    // closefile ends the program there, so the zeros that follow are never interpreted. The flush
    // has to come before the file is resized, or the buffered text might not be in it yet.
    file << "%!PS\n<</PageSize [72 72]>> setpagedevice 10 10 50 50 rectfill showpage\ncurrentfile closefile\n"
         << std::flush;
    // 30 << 20 is 30 MiB. Fourteen documents make 420 MiB, against a disk of 280 MiB.
    fs::resize_file(document, 30 << 20);
    server.start();
    for (int number = 1; number <= 14; ++number) {
        const std::string name = "poster" + std::to_string(number);
        // One file is renamed from job to job instead of being written anew. The exchange gives
        // back the old path and stores the new one, so heavy.ps becomes poster1.ps, that
        // poster2.ps and so on.
        const fs::path before = std::exchange(document, server.root / (name + ".ps"));
        fs::rename(before, document);
        ASSERT_THAT(server.client("print '" + document.string() + "'"), HasSubstr("prints/" + name));
    }
    const std::string log = server.log();
    EXPECT_THAT(log, HasSubstr("Removed finished job poster2 to free disk space"));
    // The blank after the name keeps poster1 from matching poster10 to poster14. Were the first
    // line missing, find would give npos, the largest value, and the comparison would fail.
    EXPECT_LT(log.find("Removed finished job poster1 "), log.find("Removed finished job poster2 "))
        << "the oldest first";
    EXPECT_THAT(server.client("jobs done"), HasSubstr("poster14"));
    EXPECT_EQ(server.end(SIGTERM), 0);
}
