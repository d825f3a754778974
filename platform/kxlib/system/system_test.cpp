/*
 * Tries processes, configuration, text cleaning and crypto on the real system: shells run, and
 * folders are made below the test's temporary directory. Those folders carry the process number in
 * their names, so that runs side by side keep apart. The configuration tests share the one set of
 * variables behind KXGetVariables, so each reads a file of its own first.
 */
#include "kxlib/system/crypto.h"
#include "kxlib/system/plain_text.h"
#include "kxlib/system/process.h"
#include "kxlib/system/random.h"
#include "kxlib/system/start.h"
#include "kxlib/system/text.h"

#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sstream>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Ends when read gives 0, so only after every process that holds the writing end has closed it or
// ended. An error ends it too, with what came so far.
static std::string readAll(int descriptor)
{
    std::string text;
    char block[4096];
    ssize_t got;
    while ((got = ::read(descriptor, block, sizeof block)) > 0) text.append(block, static_cast<std::size_t>(got));
    return text;
}

TEST(Process, givesItsPipesAndItsExitCode)
{
    // Each echo goes to another stream, so that mixed-up pipes show. $COLOUR and pwd prove that
    // environment and directory arrived.
    const auto child =
        KXCHILD::start({.path = "sh",
                        .arguments = {"-c", "echo out $COLOUR; echo err >&2; echo pixels >&7; pwd; exit 3"},
                        .environment = {"COLOUR=cyan"},
                        .directory = "/usr",
                        .pixels = 7});
    ASSERT_TRUE(child);
    // Reading one pipe to its end before the next works as these few bytes fit into a pipe's
    // buffer. A child that filled a later one meanwhile would block, and this read with it.
    EXPECT_EQ(readAll(child->output()), "out cyan\n/usr\n");
    EXPECT_EQ(readAll(child->errors()), "err\n");
    EXPECT_EQ(readAll(child->pixels()), "pixels\n");
    EXPECT_EQ(child->wait(10s, nullptr), 3);
    EXPECT_FALSE(KXCHILD::start({.path = "/no/such/program"}));
}

TEST(Process, inheritsNoOtherDescriptor)
{
    // as a careless library opens them
    const int below = ::dup(STDERR_FILENO), above = ::fcntl(STDERR_FILENO, F_DUPFD, 40);
    // Neither copy is close-on-exec, as dup and F_DUPFD leave that off, and they lie on both sides
    // of 30. The "; true" keeps the shell from replacing itself by ls, whose own descriptor for
    // the folder would then be listed too.
    const auto child = KXCHILD::start({.path = "sh", .arguments = {"-c", "ls /proc/$$/fd; true"}, .pixels = 30});
    EXPECT_EQ(readAll(child->output()), "0\n1\n2\n30\n");
    ::close(below);
    ::close(above);
}

TEST(Process, stopEndsWhatTheProgramStartedToo)
{
    auto child = KXCHILD::start({.path = "sh", .arguments = {"-c", "sleep 1000 & echo $!; wait"}});
    char text[32] = {};
    // Once the number has arrived, the background sleep exists.
    ASSERT_GT(::read(child->output(), text, sizeof text - 1), 0);
    ABORTFLAG abort = 1;
    EXPECT_FALSE(child->wait(10s, &abort));
    // Must end the sleep as well: a background process would outlive a shell that is ended alone.
    child.reset();
    const fs::path grandchild = "/proc/" + std::to_string(std::atoi(text)) + "/stat";
    bool gone = false;
    for (int i = 0; i < 100 && !gone; ++i) {
        // stat begins with number, name in brackets and state. Without the file the state stays
        // empty; Z is a process that has ended but isn't collected yet.
        std::string pid, name, state;
        std::ifstream(grandchild) >> pid >> name >> state;
        gone = state.empty() || state == "Z";
        if (!gone) std::this_thread::sleep_for(20ms);
    }
    EXPECT_TRUE(gone);
}

TEST(Configuration, getsItsFoldersFromTheInstallationsOwnerOnly)
{
    if (::geteuid() != 0) GTEST_SKIP() << "only root can use the client of another user's installation";
    const fs::path root = fs::path(testing::TempDir()) / ("restored" + std::to_string(::getpid()));
    fs::create_directories(root / "etc");
    std::ofstream(root / "etc/kx.conf") << "port = 6100\n";
    // The foreign owner has to come first: a spool folder made in root's round would still be
    // there in the other.
    for (const uid_t owner : {65534, 0}) {
        ASSERT_EQ(::chown(root.c_str(), owner, gid_t(-1)), 0);
        ASSERT_EQ(KXReadConfiguration(root / "etc/kx.conf"), 0);
        EXPECT_EQ(fs::exists(root / "spool"), owner == 0);
    }
    fs::remove_all(root);
}

TEST(Configuration, keepsTheFileAndAddsWhatIsMissing)
{
    const fs::path root = fs::path(testing::TempDir()) / ("conf" + std::to_string(::getpid()));
    fs::create_directories(root / "etc");
    // One case a line: a comment, a plain value, spaces around name and value, a port above 65535,
    // an empty value, and a last line without a line break.
    std::ofstream(root / "etc/kx.conf")
        << "# ours\nport = 6100\n spool_directory=queue files \nhttp_port = 99999\ndrop_directory =\nfree_space_reserve = 2.5";
    ASSERT_EQ(KXReadConfiguration(root / "etc/kx.conf"), 0);
    const SERVERVARIABLES* const all = KXGetVariables();
    EXPECT_EQ(all->port, 6100);
    EXPECT_EQ(all->spool_dir, "queue files");
    EXPECT_EQ(all->http_port, 8080);
    EXPECT_EQ(all->drop_dir, "drop");
    EXPECT_EQ(all->free_space_reserve, 2.5);
    EXPECT_EQ(all->root, root);
    EXPECT_TRUE(fs::is_directory(root / "queue files"));
    std::stringstream text;
    text << std::ifstream(root / "etc/kx.conf").rdbuf();
    EXPECT_EQ(text.str().find("# ours\nport = 6100\n"), 0u);
    // The added text must begin on a line of its own, although the file ended right behind 2.5.
    EXPECT_NE(text.str().find("free_space_reserve = 2.5\n# Drawn pages and print files. They may lie on another disk.\n"
                              "print_directory = raster\n"),
              std::string::npos);
    fs::remove_all(root);
}

TEST(PlainText, hasNothingThatATerminalObeys)
{
    // Some literals are split because a hex escape takes every hex digit that follows: "\x9B2J"
    // would be read as \x9B2. U+009B starts a terminal command like ESC [, so it becomes one
    // space, both as the two bytes C2 9B and as a bare 9B.
    const struct {
        const char *what, *text, *plain;
    } cases[] = {
        {"ASCII", "a\x1b[2J\x7f", "a [2J "},
        {"UTF-8", "Süd – 日本 \xF0\x9F\x96\xA8", "Süd – 日本 \xF0\x9F\x96\xA8"},
        {"a control character in UTF-8",
         "a\xC2\x9B"
         "2J",
         "a 2J"},
        {"a bare byte",
         "a\x9B"
         "2J",
         "a 2J"},
        {"behind half a character",
         "\xE2\x9B"
         "2J",
         "\xE2 2J"},
        {"Latin-1 stays",
         "S\xFC"
         "d",
         "S\xFC"
         "d"},
    };
    for (const auto& c : cases) EXPECT_EQ(KXPlainText(c.text), c.plain) << c.what;
}

TEST(Crypto, knownDigestsAndPasswords)
{
    EXPECT_EQ(md5Hex("abc"), "900150983cd24fb0d6963f7d28e17f72");
    EXPECT_EQ(sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    const std::string sent = KXEncodePassword("geheim", 0x1234);
    EXPECT_EQ(KXDecodePassword(sent, 0x1234), "geheim");
    EXPECT_FALSE(KXDecodePassword(sent, 0x1235));
    EXPECT_FALSE(KXDecodePassword("short", 0x1234));
    EXPECT_NE(verifySignaturePEM("", "", "x"), 0);
    EXPECT_EQ(StringHash(""), 0u);
    // Pins the algorithm: with another one, hashes that are already stored would no longer match.
    EXPECT_EQ(StringHash("a"), 0xe40c292cu);
    EXPECT_EQ(KXHex64(0x1a), "000000000000001a");
}
