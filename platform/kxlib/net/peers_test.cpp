// Mail and FTP against real servers, when they are installed.

#include "kxlib/files/files.h"
#include "kxlib/items/job.h"
#include "kxlib/log/log.h"
#include "kxlib/net/mail.h"
#include "kxlib/net/remote.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/process.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

class Peers : public testing::Test {
protected:
    void SetUp() override
    {
        KXLISTENER listener;
        listener.open(0, 1);
        port = std::to_string(listener.port());
        fs::create_directories(directory);
    }
    void TearDown() override
    {
        server.reset();
        fs::remove_all(directory);
    }
    // False: it isn't installed or doesn't come up.
    bool start(const std::string& path, std::vector<std::string> arguments)
    {
        server = KXCHILD::start({.path = path, .arguments = std::move(arguments)});
        for (int i = 0; server && i < 400; ++i) {
            if (server->wait(50ms, nullptr)) return false;
            int socket = KX_connect("127.0.0.1", static_cast<unsigned>(std::stoul(port)), SOCK_STREAM, 5s);
            const bool answers = socket >= 0;
            KX_closesocket(socket);
            if (answers) return true;
        }
        return false;
    }
    std::string port;
    std::unique_ptr<KXCHILD> server;
    const fs::path directory = fs::temp_directory_path() / ("peers_test_" + std::to_string(::getpid()));
};

static std::string content(const fs::path& path)
{
    std::ifstream in(path);
    return {std::istreambuf_iterator<char>(in), {}};
}

TEST_F(Peers, mailArrivesAsItWasWritten)
{
    const fs::path box = directory / "box";
    if (!start("/usr/bin/python3", {"-m", "aiosmtpd", "-n", "-l", "127.0.0.1:" + port, "-c", "aiosmtpd.handlers.Mailbox", box}))
        GTEST_SKIP() << "no mail server: python3-aiosmtpd";
    ASSERT_EQ(mailSend("127.0.0.1:" + port, "server@exam\r\nple.com", "operator@example.com", "Größe\r\nX-Injected: yes", "Zeile ü\n.\nend"), 0);
    ASSERT_FALSE(fs::is_empty(box / "new"));
    const std::string mail = content(fs::directory_iterator(box / "new")->path());
    for (const char* const part : {"From: <server@example.com>", "To: <operator@example.com>",
                                   "Subject: =?UTF-8?B?R3LDtsOfZVgtSW5qZWN0ZWQ6IHllcw==?=", "WmVpbGUgw7wKLgplbmQ="})
        EXPECT_NE(mail.find(part), mail.npos) << part << " in\n" << mail;
    EXPECT_EQ(mail.find("\nX-Injected"), mail.npos);
    server.reset();
    EXPECT_EQ(mailSend("127.0.0.1:" + port, "a@example.com", "b@example.com", "x", "y"), -1);
}

TEST_F(Peers, filesAreListedAndFetchedWhole)
{
    const fs::path source = directory / "source";
    fs::create_directories(source / "jobs today/empty");
    fs::create_directories(directory / "chroot");
    std::ofstream(source / "jobs today/poster #1 50%.tif") << std::string(300000, 'x');
    std::ofstream(source / "jobs today/old.tif") << "old";
    std::ofstream(source / "large.tif") << "";
    fs::resize_file(source / "large.tif", 50 << 20);
    fs::last_write_time(source / "jobs today/old.tif", fs::file_time_type::clock::now() - std::chrono::hours(24 * 400));
    fs::permissions(directory, fs::perms(0755));
    std::ofstream(directory / "vsftpd.conf") << "listen=YES\nbackground=NO\nlisten_address=127.0.0.1\nlisten_port=" << port
        << "\nanonymous_enable=YES\nlocal_enable=NO\nseccomp_sandbox=NO\nisolate=NO\nisolate_network=NO\nanon_root=" << source.string()
        << "\nsecure_chroot_dir=" << (directory / "chroot").string() << (::getuid() == 0 ? "\n" : "\nrun_as_launching_user=YES\n");
    if (!start("/usr/sbin/vsftpd", {directory / "vsftpd.conf"})) GTEST_SKIP() << "no FTP server: vsftpd";

    const auto session = FtpOpen("127.0.0.1:" + port, "", "");
    ASSERT_TRUE(session);
    std::vector<DIRENTRY> entries;
    ASSERT_EQ(session->list("/jobs today", entries), 0);
    std::ranges::sort(entries, {}, &DIRENTRY::name);
    ASSERT_EQ(entries.size(), 3u);
    EXPECT_TRUE(S_ISDIR(entries[0].mode) && entries[0].name == "empty");
    EXPECT_EQ(entries[1].name, "old.tif");
    EXPECT_EQ(entries[2].name, "poster #1 50%.tif");
    EXPECT_EQ(entries[2].size, 300000u);
    const std::int64_t now = std::time(nullptr);
    EXPECT_NEAR(static_cast<double>(entries[2].modified_time), static_cast<double>(now), 15 * 3600.0) << "in the server's zone";
    EXPECT_NEAR(static_cast<double>(entries[1].modified_time), static_cast<double>(now - 400 * 86400), 2 * 86400.0);
    EXPECT_EQ(session->list("jobs today/empty", entries), 0);
    EXPECT_TRUE(entries.empty());
    EXPECT_EQ(session->list("nowhere", entries), -1);

    const std::string target = directory / "got.tif";
    EXPECT_EQ(FtpGetFiles(*session, "/jobs today", directory, "poster #1 50%.tif", "got.tif", nullptr), 0);
    EXPECT_EQ(content(target), std::string(300000, 'x'));
    EXPECT_EQ(session->get("jobs today/missing.tif", directory / "missing.tif", nullptr), -1);
    EXPECT_FALSE(fs::exists(directory / "missing.tif") || fs::exists(directory / "missing.tif.part"));

    session->setNice(1 << 13);                         // a kilobyte a second
    ABORTFLAG abort = 0;
    std::thread stops([&] {
        std::this_thread::sleep_for(300ms);
        KXAbort(abort);
    });
    EXPECT_EQ(session->get("/large.tif", directory / "slow.tif", &abort), -1);
    stops.join();
    EXPECT_FALSE(fs::exists(directory / "slow.tif") || fs::exists(directory / "slow.tif.part"));
    session->setNice(0);
    EXPECT_EQ(session->get("jobs today/old.tif", directory / "old.tif", nullptr), 0) << "the session goes on";

    EXPECT_FALSE(FtpOpen("127.0.0.1:" + port, "operator", "secret"));
    for (const LOGMESSAGE& message : GetErrorMessagesWithBacklog(600)) EXPECT_EQ(message.text.find("secret"), std::string::npos);
}
