// The life of the daemon: how it starts, what it tells the server manager, and how it ends.
#include "tests/support/client_load.h"
#include "tests/support/installation.h"
#include "tests/support/requests.h"

#include "kxlib/net/socket.h"

#include <csignal>
#include <fstream>
#include <gmock/gmock.h>
#include <regex>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// Starts the daemon in several ways and checks the lines it writes while starting, its exit code
// and the files it leaves. A table of progress rows is turned into the exact lines of a start,
// which are compared with those that start() has returned. The tests make an INSTALLATION, spoil
// it or occupy a port where the case needs it, and only then start the daemon. After that they ask
// it over a client connection or the command line, and end() gives the exit code. What a start
// does to the lock file and the server id is read from the installation's own files.
struct PROGRESS {
    int step;
    const char* status;
    bool in_safe_mode = true;
};
// The order is that of the output. A step may fill several rows, and each repeats its progress
// line. Rows marked false are left out of a start in safe mode.
constexpr PROGRESS progress[] = {
    {0, "Initialisation started"},
    {1, nullptr},
    {2, "Trimming log file"},
    {3, "Calculating server speed", false},
    {4, "Initialising CMS engine"},
    {4, "Getting list of available printer drivers"},
    {5, "Getting list of available input drivers"},
    {5, "Getting list of available book drivers"},
    {6, "Getting list of available destination drivers"},
    {7, "Getting list of available rendering effect drivers"},
    {8, "Verifying database integrity"},
    {9, "Initialising rendering engine"},
    {9, "Initialising job scheduler"},
    {9, "Initialising print server", false},
    {9, "Initialising SQL subsystem", false},
    {9, "Initialising web server", false},
    {9, "Starting inputs", false},
    {9, "Starting outputs", false},
    {10, "Initialisation complete"},
    {-1, nullptr},
};

// Gives the lines of a complete start. Row 3, for example, becomes "<progress = 3>" and "<status =
// Calculating server speed>", or nothing at all if safe is set.
std::vector<std::string> linesOfAStart(bool safe, double speed)
{
    std::vector<std::string> lines;
    char speed_line[40];
    std::snprintf(speed_line, sizeof speed_line, "<speed = %.2f>", speed);
    for (const PROGRESS& row : progress) {
        if (safe && !row.in_safe_mode) continue;
        // The speed stands just before the last step, in safe mode too, since that row is never
        // skipped.
        if (row.step == 10) lines.push_back(speed_line);
        lines.push_back("<progress = " + std::to_string(row.step) + '>');
        // Steps 1 and -1 have no status; adding their null pointer to a string would be undefined.
        if (row.status) lines.push_back(std::string("<status = ") + row.status + '>');
    }
    return lines;
}

bool listens(unsigned port)
{
    int socket = KX_connect("127.0.0.1", port, 1, 10s);
    const bool connected = socket >= 0;
    KX_closesocket(socket);
    return connected;
}

}  // namespace

TEST(Daemon, startsInEachMode)
{
    INSTALLATION server;
    const fs::path lock = server.root / "lock/ovserver.lock";
    const struct {
        const char* what;
        std::vector<std::string> arguments;
        bool managed, safe;
        int signal;
    } modes[] = {
        {"by the server manager", {"etc/kx.conf"}, true, false, SIGTERM},
        {"in safe mode by the server manager", {"-safe", "etc/kx.conf"}, true, true, SIGINT},
        {"by hand", {}, false, false, SIGHUP},
        {"in safe mode by hand", {"-safe"}, false, true, SIGTERM},
        {"the option counts only in front", {"etc/kx.conf", "-safe"}, false, false, SIGTERM},
    };
    std::string id;
    for (const auto& mode : modes) {
        SCOPED_TRACE(mode.what);
        const std::vector<std::string> lines = server.start(mode.arguments);
        SERVERCONNECTION client("localhost", server.port);
        // The speed that the server reports also goes into the expected lines below, so a measured
        // value needn't be known beforehand, but both have to agree to two decimals.
        const double speed = client.askFor<TYPE_PRODUCTINFO>(KXLP_GET_PRODUCT_INFO).at(0).speed;
        // Only a managed start outside safe mode measures. By hand the figure is 20; in safe mode
        // clients are told 0, though the start's own line says 20.00.
        if (mode.safe || !mode.managed) {
            EXPECT_EQ(speed, mode.safe ? 0 : 20);
        } else {
            EXPECT_NE(speed, 20);
        }
        EXPECT_EQ(lines, mode.managed ? linesOfAStart(mode.safe, mode.safe ? 20 : speed) : std::vector<std::string>());
        EXPECT_EQ(listens(server.port + 6), !mode.safe) << "IPP";
        EXPECT_EQ(contentOf(lock), std::to_string(server.process()) + '\n');
        // The first round reads the id and the later ones compare with it, so it has to survive
        // four restarts.
        if (id.empty()) id = contentOf(server.root / "etc/serverid");
        EXPECT_EQ(client.askFor<TYPE_PATHENTRY>(KXLP_GET_SERVER_ID).path, id);
        EXPECT_EQ(server.end(mode.signal), 0);
        EXPECT_FALSE(fs::exists(lock));
    }
    EXPECT_TRUE(std::regex_match(id, std::regex("[0-9a-fA-F]{16}"))) << id;
}

TEST(Daemon, outlivesItsTerminalWhereNohupHasStartedIt)
{
    INSTALLATION server;
    // An ignored signal stays ignored across fork and exec, which is how nohup works. So SIGHUP
    // must be ignored while start() runs, and the test's own setting is put back right after it.
    const auto before = std::signal(SIGHUP, SIG_IGN);
    server.start();
    std::signal(SIGHUP, before);
    ::kill(server.process(), SIGHUP);
    EXPECT_THAT(server.client("print --test welcome.pdf"), testing::HasSubstr("is printed"));
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Daemon, refusesASecondStartAndOutlivesACrash)
{
    INSTALLATION server;
    const fs::path lock = server.root / "lock/ovserver.lock";
    server.start();
    // It runs from /, so the relative path of the configuration doesn't lead into the installation
    // from there.
    FILE* const second =
        ::popen(("cd / && '" + (server.root / "bin/ovserver").string() + "' etc/kx.conf").c_str(), "r");
    char line[200] = "";
    EXPECT_TRUE(std::fgets(line, sizeof line, second));
    EXPECT_STREQ(line, "<error = server already running, exiting>\n");
    EXPECT_EQ(WEXITSTATUS(::pclose(second)), 1);
    const std::string first = std::to_string(server.process()) + '\n';
    // The refused start must leave the first daemon's number in the lock.
    EXPECT_EQ(contentOf(lock), first);

    // SIGKILL can't be caught, so the lock stays behind, and the next start has to get past it.
    // The code is 128 + 9 = 137.
    EXPECT_EQ(server.end(SIGKILL), 128 + SIGKILL);
    EXPECT_EQ(contentOf(lock), first) << "it tells of the crash";
    std::ofstream(server.root / "etc/serverid") << "123456789abcdef";  // a digit is missing
    EXPECT_EQ(server.start().back(), "<progress = -1>");
    EXPECT_EQ(contentOf(server.root / "etc/serverid").size(), 16u);
    EXPECT_EQ(server.end(SIGTERM), 0);
}

TEST(Daemon, saysWhyItCannotStart)
{
    // Declared outside the loop, but opened only by the last case, because the port is known once
    // that case has its installation.
    KXLISTENER other_program;
    const struct {
        const char* error;
        std::function<void(const INSTALLATION&)> spoil;
    } cases[] = {
        {"Cannot open lock/ovserver.lock: Is a directory",
         [](const INSTALLATION& s) { fs::create_directories(s.root / "lock/ovserver.lock"); }},
        {"cannot start without the configuration: Cannot read configuration etc/kx.conf: No such file or directory",
         [](const INSTALLATION& s) {
             // The link's name exists but its target doesn't, so opening it still gives "No such
             // file or directory".
             fs::remove(s.root / "etc/kx.conf");
             fs::create_symlink("away", s.root / "etc/kx.conf");
         }},
        {"cannot change to installation directory",
         [](const INSTALLATION& s) { std::ofstream(s.root / "etc/kx.conf") << "installation_root = /dev/null/x\n"; }},
        {"error initialising database",
         [](const INSTALLATION& s) { std::ofstream(s.root / "etc/kx.conf") << "item_database = /dev/null/x\n"; }},
        {"software distribution is damaged",
         [](const INSTALLATION& s) { std::ofstream(s.root / "lib/defaults/items.json") << "[]"; }},
        {"cannot initialise server id",
         [](const INSTALLATION& s) { fs::create_directories(s.root / "etc/serverid/x"); }},
        {"cannot initialise client protocol: Cannot listen for clients on port",
         [&](const INSTALLATION& s) { other_program.open(s.port, 1); }},
    };
    for (const auto& c : cases) {
        INSTALLATION server;
        c.spoil(server);
        EXPECT_THAT(server.start().back(), testing::StartsWith(std::string("<error = ") + c.error));
        // Signal 0 ends no process: the daemon has to give up by itself, with code 10.
        EXPECT_EQ(server.end(0, 20s), 10) << c.error;
        EXPECT_TRUE(fs::exists(server.root / "lock/ovserver.lock")) << c.error;
    }
}

TEST(Daemon, makesNoInstallationAroundAMisspeltConfiguration)
{
    INSTALLATION server;
    EXPECT_EQ(server.start({"start"}).back(),
              "<error = cannot start without the configuration: Cannot read configuration "
              "start: No such file or directory>");
    EXPECT_EQ(server.end(0, 20s), 10);
    EXPECT_FALSE(fs::exists(server.root / "start"));
}

TEST(Daemon, aServerGoesOnWithoutItsClusterPortAndSaysSoButANodeDoesNot)
{
    const std::pair<const char*, const char*> cases[] = {
        {"ovserver", "<warning = Cannot listen on port "},
        {"ovslave", "<error = cannot serve masters: Cannot listen on port "}};
    for (const auto& [program, said] : cases) {
        INSTALLATION server({}, program);
        KXLISTENER other_program;
        // The port must be taken before the start, or the case would test nothing.
        ASSERT_EQ(other_program.open(server.port + 3, 1), 0);
        EXPECT_THAT(server.start(), testing::Contains(testing::StartsWith(said)));
    }
}

// `./test --tsan daemon` runs this with a daemon that tells of every race, and then ends with another code.
// How long a stop takes is a figure of ./bench; here it mustn't be the timer that ends it.
TEST(Daemon, stopsCleanlyUnderLoad)
{
    INSTALLATION server;
    for (unsigned round = 0; round < testRounds(4); ++round) {
        SCOPED_TRACE("round " + std::to_string(round));
        server.start({});  // by hand: measuring the speed takes long under a sanitizer
        const CLIENTLOAD load(server.port, server.root);
        // Rounds 0 to 3 wait for 0, 3, 6 and 9 prints, and then it begins again.
        const unsigned prints = round % 4 * 3;  // the first stop meets a load that just begins
        ASSERT_TRUE(waitUntil([&] { return load.printed() >= prints; }, 300s)) << server.client("jobs");
        // This moves the moment of the stop: round 3 waits 111 ms, round 11 only 7 ms, as 407 is
        // taken modulo 400.
        std::this_thread::sleep_for(round * 37ms % 400ms);
        // The search below begins here, so the message of an earlier round can't pass for this
        // one's.
        const std::size_t logged = server.log().size();
        ASSERT_EQ(server.end(SIGTERM), 0);
        EXPECT_FALSE(fs::exists(server.root / "lock/ovserver.lock"));
        EXPECT_NE(server.log().find("successfully shutdown", logged), std::string::npos);
    }
    EXPECT_EQ(server.log().find("failed to"), std::string::npos) << "neither a stop nor a cancel fails a job";
}
