#pragma once
// A fresh installation in a scratch directory, with ports of its own and items that a test chooses, and the daemon in
// it.

#include "tests/support/sanitizer.h"

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>
#include <vector>

class INSTALLATION {
public:
    // items: the default items as JSON; empty: those that the system comes with.
    // program: "ovslave" makes it a render node.
    explicit INSTALLATION(const std::string& items = {}, const std::string& program = "ovserver");
    ~INSTALLATION();  // kills the server; keeps the directory when the test has failed
    INSTALLATION(const INSTALLATION&) = delete;

    const std::string program;
    const std::filesystem::path root;
    const unsigned port;  // the first of ten that are free

    // Adds the stand-ins of the makers' kits; the test program links standin_support, or depends on standins.
    void addStandIns() const;

    // The server then has the pauses that SHORTPAUSES sets; the test depends on test_clock_server.
    void useTestClock() const;

    // Starts the server as the server manager does and returns what it wrote until it was ready or ended.
    std::vector<std::string> start(const std::vector<std::string>& arguments = {"etc/kx.conf"});
    int end(int signal, std::chrono::seconds atMost = std::chrono::seconds(60));  // exit code, or 128 + signal
    int process() const { return process_; }

    std::string client(const std::string& arguments) const;  // what kxclient says
    void drop(const std::string& folder, const std::string& name, const std::string& content) const;
    std::string log() const;  // all that the server has logged

private:
    int process_ = -1;
};

std::string contentOf(const std::filesystem::path& file);
bool waitUntil(const std::function<bool()>& done,
               std::chrono::seconds atMost = std::chrono::seconds(has_sanitizer ? 1800 : 120));
unsigned testRounds(unsigned usual);  // of a test that repeats itself; KX_TEST_ROUNDS asks for more
