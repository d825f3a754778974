/*
 * Sets up an installation for a test and drives the server process in it. The constructor installs
 * the built tree into a scratch directory, picks a block of ten ports and writes them into the
 * configuration; start() forks the server, and end() or the destructor stops it. Changes to the
 * installed program belong between construction and start(). A test follows the server through its
 * first output, its log file and the client program.
 */
#include "tests/support/installation.h"

#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sstream>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Keeps other tests off these ports for as long as this process lives, also while its server doesn't listen.
bool reserve(unsigned port)
{
    sockaddr_un name{.sun_family = AF_UNIX};
    std::snprintf(name.sun_path + 1, sizeof name.sun_path - 1, "orvane test ports %u", port);  // abstract: no file
    const int socket = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    // On success the socket stays open on purpose, because the name is free again once it is
    // closed. SOCK_CLOEXEC keeps a started server from inheriting it.
    if (::bind(socket, reinterpret_cast<sockaddr*>(&name), sizeof name) == 0) return true;
    ::close(socket);
    return false;
}

// Ten ports that nothing uses now.
unsigned freePorts()
{
    // Process 12345 begins at 22000 + 645 * 10 = 28450, so test programs that run side by side
    // tend to begin at different blocks.
    static unsigned next = 22000 + static_cast<unsigned>(getpid()) % 900 * 10;
    for (;;) {
        const unsigned port = next;
        next = port > 31000 ? 22000 : port + 10;
        bool free = reserve(port);
        for (unsigned i = 0; free && i < 10; ++i) {
            const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
            sockaddr_in address{};
            address.sin_family = AF_INET;
            address.sin_port = htons(static_cast<std::uint16_t>(port + i));
            free = ::bind(socket, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
            ::close(socket);
        }
        if (free) return port;
    }
}

// Needs a running test, whose name becomes part of the path. From the second call in a process a
// count follows: "812_Prints", then "812_Prints_2".
fs::path scratchDirectory()
{
    static int made = 0;
    const std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    return fs::path(KX_TREE).parent_path() / "scratch" /
           (std::to_string(getpid()) + '_' + test + (made++ ? '_' + std::to_string(made) : ""));
}

void install(const fs::path& root, const std::string& options)
{
    const std::string command = "cmake --install '" + fs::path(KX_TREE).parent_path().string() + "' --prefix '" +
                                root.string() + "' " + options + " >/dev/null";
    if (std::system(command.c_str()) != 0) throw std::runtime_error("cannot install");
}

}  // namespace

INSTALLATION::INSTALLATION(const std::string& items, const std::string& program)
    : program(program), root(scratchDirectory()), port(freePorts())
{
    // A directory that a failed test left behind can have the same name if the process id comes
    // round again.
    fs::remove_all(root);
    install(root, "");
    fs::create_directories(root / "etc");
    std::ofstream(root / "etc/kx.conf") << "port = " << port << "\nhttp_port = " << port + 5
                                        << "\nipp_port = " << port + 6 << '\n';
    if (!items.empty()) std::ofstream(root / "lib/defaults/items.json") << items;
}

INSTALLATION::~INSTALLATION()
{
    // Without a server process_ is -1, and kill() with -1 would signal every process that it may.
    if (process_ > 0) end(SIGKILL);
    if (!testing::Test::HasFailure()) fs::remove_all(root);
}

void INSTALLATION::addStandIns() const { install(root, "--component standins"); }

void INSTALLATION::useTestClock() const
{
    fs::copy_file(fs::path(KX_TREE).parent_path() / "tests/test_clock_server", root / "bin" / program,
                  fs::copy_options::overwrite_existing);
}

std::vector<std::string> INSTALLATION::start(const std::vector<std::string>& arguments)
{
    int output[2];
    if (::pipe2(output, O_CLOEXEC) != 0) throw std::runtime_error("cannot make a pipe");
    // The path and the arguments are made before the fork: a reader thread of an earlier start()
    // may be running, and the child of a process with threads should do no more than
    // async-signal-safe calls until execv().
    const std::string path = (root / "bin" / program).string();
    std::vector<char*> argv{const_cast<char*>(path.c_str())};
    for (const std::string& argument : arguments) argv.push_back(const_cast<char*>(argument.c_str()));
    argv.push_back(nullptr);
    // The log may hold the ready message of an earlier start; the search below begins after it.
    const std::size_t logged = log().size();
    process_ = ::fork();
    if (process_ == 0) {
        ::dup2(output[1], STDOUT_FILENO);
        ::execv(path.c_str(), argv.data());
        ::_exit(99);
    }
    ::close(output[1]);
    std::vector<std::string> lines(1);
    if (arguments.empty() || arguments.back().starts_with('-')) {  // without a server manager only the log tells
        EXPECT_TRUE(waitUntil([&] { return log().find("Initialisation complete", logged) != std::string::npos; }));
        ::fcntl(output[0], F_SETFL, O_NONBLOCK);
    }
    // Reading single bytes takes nothing beyond the line that ends the wait. That line stays in
    // the result; if the server ends first, the end of the pipe ends the loop.
    char c;
    while (::read(output[0], &c, 1) == 1) {
        if (c != '\n') {
            lines.back() += c;
            continue;
        }
        if (lines.back() == "<progress = -1>") break;
        lines.emplace_back();
    }
    // After a line end the next entry is already open: "a\nb\n" gives two lines, not a third empty
    // one.
    if (lines.back().empty()) lines.pop_back();
    // Later lines have a reader, too, or the server would be ended by what it writes.
    std::thread([from = output[0]] {
        char rest[256];
        while (::read(from, rest, sizeof rest) > 0) {}
        ::close(from);
    }).detach();
    return lines;
}

// Needs a server that was started and not yet waited for. With signal 0 it just waits for the
// server to end by itself.
int INSTALLATION::end(int signal, std::chrono::seconds atMost)
{
    if (signal) ::kill(process_, signal);
    int status = 0;
    const auto ended = [&] { return ::waitpid(process_, &status, WNOHANG) == process_; };
    if (!waitUntil(ended, atMost)) {
        ADD_FAILURE() << "the server doesn't end";
        ::kill(process_, SIGKILL);
        ::waitpid(process_, &status, 0);
    }
    process_ = -1;
    // A server killed by SIGKILL gives 128 + 9 = 137; 99 is what the child in start() exits with
    // when execv() fails.
    return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}

std::string INSTALLATION::client(const std::string& arguments) const
{
    FILE* const output = ::popen(("'" + (root / "bin/kxclient").string() + "' " + arguments + " 2>&1").c_str(), "r");
    std::string text;
    // `c` is an int so that a byte 0xFF isn't taken for EOF.
    for (int c; (c = std::fgetc(output)) != EOF;) text += static_cast<char>(c);
    ::pclose(output);
    return text;
}

void INSTALLATION::drop(const std::string& folder, const std::string& name, const std::string& content) const
{
    std::ofstream(root / "drop" / folder / name, std::ios::binary) << content;
}

std::string INSTALLATION::log() const { return contentOf(root / (program + ".log")); }

// A file that doesn't exist gives an empty text, so log() can be asked before the server has
// written anything.
std::string contentOf(const fs::path& file)
{
    std::ostringstream text;
    text << std::ifstream(file, std::ios::binary).rdbuf();
    return text.str();
}

bool waitUntil(const std::function<bool()>& done, std::chrono::seconds atMost)
{
    const auto end = std::chrono::steady_clock::now() + atMost;
    // The condition is asked before the clock, so it gets one more chance after the last sleep,
    // and is asked at least once even if `atMost` is zero.
    while (!done()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
    return true;
}

unsigned testRounds(unsigned usual)
{
    const char* const wanted = std::getenv("KX_TEST_ROUNDS");
    // "500" gives 500 rounds; "0", "-3" or a word leaves the usual number.
    return wanted && std::atoi(wanted) > 0 ? static_cast<unsigned>(std::atoi(wanted)) : usual;
}
