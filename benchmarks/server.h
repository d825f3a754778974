/*
 * Installs the built tree into a directory of its own under /dev/shm, writes the configuration and
 * default items there, starts the server as a child process and connects to it. The constructor
 * returns only once a connection stands. The destructor goes the other way: it drops the
 * connection, ends the process, waits for it and only then deletes the directory.
 */
#pragma once
// The installed server in memory, with a client connected to it.

#include "programs/kxclient/connection.h"

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <unistd.h>

class BENCHSERVER {
public:
    // items: its default items as JSON. It takes the port and the six after it.
    BENCHSERVER(const char* items, unsigned port) : port(port)
    {
        const std::string build = std::filesystem::path(KX_TREE).parent_path();
        run("cmake --install '" + build + "' --prefix '" + root.string() + "' >/dev/null");
        std::filesystem::create_directories(root / "etc");
        std::ofstream(root / "etc/kx.conf")
            << "port = " << port << "\nhttp_port = " << port + 5 << "\nipp_port = " << port + 6 << '\n';
        std::ofstream(root / "lib/defaults/items.json") << items;
        // The child enters the installation first, since the program and its configuration are
        // given as relative paths. If anything fails it leaves by _exit, which skips the parent's
        // exit handlers.
        process = ::fork();
        if (process == 0) {
            std::filesystem::current_path(root);
            if (!std::freopen("/dev/null", "w", stdout) || !std::freopen("/dev/null", "w", stderr)) ::_exit(98);
            ::execl("bin/ovserver", "ovserver", "etc/kx.conf", nullptr);
            ::_exit(99);
        }
        // Tries every 100 ms; after about 30 seconds the last error goes to the caller.
        for (int tries = 0; !connection; ++tries) {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            try {
                connection = std::make_unique<SERVERCONNECTION>("127.0.0.1", port);
            } catch (const SERVERERROR&) {
                if (tries > 300) throw;
            }
        }
        std::this_thread::sleep_for(std::chrono::seconds(2));  // the queues start after the client port
    }
    ~BENCHSERVER()
    {
        connection.reset();
        ::kill(process, SIGTERM);
        // An ended child that nobody has waited for remains as a zombie, and kill -0 still
        // succeeds on it. So state Z in /proc counts as ended too.
        run("while kill -0 " + std::to_string(process) + " 2>/dev/null && ! grep -q ') Z' /proc/" +
            std::to_string(process) + "/stat; do sleep 0.1; done");
        std::filesystem::remove_all(root);
    }
    BENCHSERVER(const BENCHSERVER&) = delete;

    static void run(const std::string& command)
    {
        if (std::system(command.c_str()) != 0) throw SERVERERROR("failed: " + command);
    }

    const unsigned port;
    const std::filesystem::path root = "/dev/shm/orvane-bench-" + std::to_string(::getpid());
    int process = -1;
    std::unique_ptr<SERVERCONNECTION> connection;
};
