// Printing by the programs that shops use: each is the real one from Debian, and started here.
#include "installation.h"

#include "kxlib/net/socket.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

constexpr const char* document = "%!PS\n<</PageSize[72 72]>>setpagedevice 0 0 1 0 setcmykcolor 9 9 54 54 rectfill showpage\n";

std::string items(const std::string& options)
{
    return R"([
      {"class": "OEMINFO", "name": "Product", "item": {"maker": "Kelvaro", "product": "Orvane", "product_key": "orvane", "product_line": "Orvane"}},
      {"class": "SYSTEMSETTINGS", "name": "System settings", "item": {}},
      {"class": "PRINTER", "name": "Printer", "item": {"driver_file_name": "drv-epson-sc-p9500.so"}},
      {"class": "MEDIASETUP", "name": "Paper", "item": {"driver_file_name": "drv-epson-sc-p9500.so", "x_resolution": 300, "y_resolution": 300, "colourspace": 2,
        "output_profile": "printers/printer.icc", "screening_method": 7}},
      {"class": "PAGESETUP", "name": "Proof A3", "item": {"printer_key": "Printer", "media_key": "Paper", "x_resolution": 300, "y_resolution": 300,
        "colourspace": 2, "press_profile": "match/cmyk.icc", "options2": )" + options + "}}]";
}

int run(const std::string& command, std::string& output)
{
    FILE* const program = ::popen((command + " 2>&1").c_str(), "r");
    output.clear();
    for (int c; (c = std::fgetc(program)) != EOF;) output += static_cast<char>(c);
    return ::pclose(program);
}

bool installed(const char* program)
{
    std::string output;
    return run(std::string("command -v ") + program, output) == 0;
}
#define NEEDS(PROGRAM) if (!installed(PROGRAM)) GTEST_SKIP() << PROGRAM " isn't installed"

// Rendered jobs: their printer is off, so they stay in the print queue.
unsigned printed(const INSTALLATION& server)
{
    const std::string jobs = server.client("jobs print");
    return static_cast<unsigned>(std::count(jobs.begin(), jobs.end(), '\n'));
}

}  // namespace

TEST(Inputs, ippAnswersItsOwnTestsAndPrints)
{
    NEEDS("ipptool");
    INSTALLATION server(items("2"));
    server.start();
    std::ofstream(server.root / "page.ps") << document;
    const std::string uri = "ipp://127.0.0.1:" + std::to_string(server.port + 6) + "/printers/Proof_A3";
    ASSERT_TRUE(waitUntil([&] { return server.client("classes").size() > 0 && fs::exists(server.root / "drop/Proof A3"); }));
    for (const std::string test : {"get-printer-attributes", "validate-job", "print-job", "get-job-attributes"}) {
        std::string output;
        EXPECT_EQ(run("ipptool -tf " + (server.root / "page.ps").string() + ' ' + uri + ' ' + test + ".test", output), 0) << output;
    }
    std::string output;
    run("echo 'not a printer' | timeout 20 ipptool -t ipp://127.0.0.1:" + std::to_string(server.port + 6) + "/printers/Nobody get-printer-attributes.test", output);
    EXPECT_NE(server.log().find("Non existent printer Nobody requested"), std::string::npos);
    EXPECT_TRUE(waitUntil([&] { return printed(server) == 1; })) << server.log();
    run("curl -s http://127.0.0.1:" + std::to_string(server.port + 6) + "/printers/Proof_A3.ppd", output);
    EXPECT_EQ(output.find("*PPD-Adobe"), 0u);
}

TEST(Inputs, rawPortTakesWhatComesUntilTheClientCloses)
{
    INSTALLATION server(items("34"));
    server.start();
    unsigned port = 0;
    // On a free port: the one that the server chose is the one that its connections say.
    ASSERT_TRUE(waitUntil([&] { return fs::exists(server.root / "drop/Proof A3"); }));
    std::string output;
    ASSERT_TRUE(waitUntil([&] {
        run("ls -l /proc/" + std::to_string(server.process()) + "/fd | grep -o 'socket:\\[[0-9]*' | cut -c9- | sort > " + (server.root / "sockets").string() +
            "; awk '$4 == \"0A\" {print $10, $2}' /proc/net/tcp | sort | join - " + (server.root / "sockets").string() + " | cut -d: -f2", output);
        for (std::size_t at = 0; at + 4 <= output.size(); at = output.find('\n', at) + 1) {
            const unsigned listening = static_cast<unsigned>(std::stoul(output.substr(at, 4), nullptr, 16));
            if (listening < server.port || listening >= server.port + 10) port = listening;
            if (output.find('\n', at) == output.npos) break;
        }
        return port != 0;
    })) << output;

    const auto send = [&](const std::string& data) {
        int socket = KX_connect("127.0.0.1", port, 1, 10s);
        ASSERT_GE(socket, 0);
        const std::size_t half = data.size() / 2;
        EXPECT_EQ(KX_send(socket, data.data(), half, 10s), 0);
        std::this_thread::sleep_for(50ms);
        EXPECT_EQ(KX_send(socket, data.data() + half, data.size() - half, 10s), 0);
        KX_closesocket(socket);
    };
    send("");
    send("POST /printers/x HTTP/1.1\r\nHost: x\r\n\r\nPOST / HTTP/1.1\r\n\r\n");
    send(document);
    EXPECT_TRUE(waitUntil([&] { return printed(server) == 1; })) << server.log();
    EXPECT_EQ(server.client("jobs"), server.client("jobs print"));
}

TEST(Inputs, sharesAndAnnouncesItsPrinters)
{
    NEEDS("testparm");
    INSTALLATION server(items("226"));
    server.start();
    const fs::path shares = server.root / "lib/smb.conf";
    ASSERT_TRUE(waitUntil([&] { return contentOf(shares).find("[Proof_A3_]") != std::string::npos; }));
    std::string output;
    EXPECT_EQ(run("testparm -s '" + shares.string() + '\'', output), 0) << output;
    EXPECT_NE(output.find("printable = Yes"), std::string::npos) << output;
    if (installed("smbd") && installed("smbclient")) {
        const std::string own = server.root / "smb", port = std::to_string(server.port + 8);
        fs::create_directories(own + "/private");
        std::ofstream conf(own + "/smb.conf");
        conf << "[global]\nsmb ports = " << port << "\ninterfaces = lo\nbind interfaces only = yes\nmap to guest = Bad User\nguest account = nobody\n"
             << "printing = bsd\nprintcap name = /dev/null\nload printers = no\nlog file = " << own << "/log\ninclude = " << shares.string() << '\n';
        for (const char* const directory : {"lock directory", "state directory", "cache directory", "pid directory", "ncalrpc dir", "private dir"})
            conf << directory << " = " << own << "/private\n";
        conf.close();
        std::ofstream(server.root / "page.ps") << document;
        run("smbd -D -s " + own + "/smb.conf", output);
        const std::string print = "smbclient -N -p " + port + " //127.0.0.1/Proof_A3_ -c 'print " + (server.root / "page.ps").string() + '\'';
        EXPECT_TRUE(waitUntil([&] { return run(print, output) == 0; }, 20s)) << output;
        EXPECT_TRUE(waitUntil([&] { return printed(server) >= 1; })) << server.log();
        run("pkill -f " + own + "/smb.conf", output);
    }
    if (installed("avahi-browse") && run("avahi-browse -pt _ipp._tcp", output) == 0) {
        const auto seen = [&] { return run("avahi-browse -ptr _ipp._tcp | grep ';" + std::to_string(server.port + 6) + ";'", output) == 0; };
        EXPECT_TRUE(waitUntil(seen, 20s));
        EXPECT_EQ(server.end(SIGTERM), 0);
        EXPECT_TRUE(waitUntil([&] { return !seen(); }, 20s));
    }
}
