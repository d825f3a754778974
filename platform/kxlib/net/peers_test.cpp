// Mail and FTP against real servers.

#include "kxlib/files/files.h"
#include "kxlib/items/job.h"
#include "kxlib/log/log.h"
#include "kxlib/net/mail.h"
#include "kxlib/net/remote.h"
#include "tests/support/peers.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// The process id in the name keeps test runs side by side apart. The servers are locals of the
// tests, so they are gone before TearDown removes the directory.
class Peers : public testing::Test {
protected:
    void TearDown() override { fs::remove_all(directory); }
    const fs::path directory = fs::temp_directory_path() / ("peers_test_" + std::to_string(::getpid()));
};

// A file that can't be opened reads as empty, so comparing with known text also proves that it
// exists.
static std::string content(const fs::path& path)
{
    std::ifstream in(path);
    return {std::istreambuf_iterator<char>(in), {}};
}

TEST_F(Peers, mailArrivesAsItWasWritten)
{
    MAILSERVER server(directory);
    const std::string long_text = std::string(1200, 'x');
    // `read` is what the server must have got: the subject, a line break, the body. Line breaks
    // within a subject vanish, so it can't begin another header; a lone "." must not end the mail;
    // text that looks like an encoded word stays literal; bytes that aren't UTF-8 become U+FFFD;
    // and 1200 characters exceed what SMTP allows in one line.
    const struct {
        std::string subject, body, read;
    } cases[] = {
        {"Größe\r\nX-Injected: yes", "Zeile ü\n.\nend", "GrößeX-Injected: yes\nZeile ü\n.\nend"},
        {"Плакат для весенней ярмарки, 春のポスター 🎨", "", "Плакат для весенней ярмарки, 春のポスター 🎨\n"},
        {"=?UTF-8?B?b3RoZXI=?=", "", "=?UTF-8?B?b3RoZXI=?=\n"},
        {"Latin \xe9!", "\xff", "Latin \ufffd!\n\ufffd"},
        {long_text, long_text, long_text + '\n' + long_text},
    };
    for (const auto& c : cases) {
        ASSERT_EQ(mailSend(server.address, "server@exam\r\nple.com", "operator@example.com", c.subject, c.body), 0);
        EXPECT_EQ(server.take(1), "operator@example.com: " + c.read + '\n');
    }
    // Of a recipient with a display name, only the part in angle brackets is used for delivery.
    ASSERT_EQ(mailSend(server.address, "server@example.com", "Ann Operator <ann@example.com>", "x", "y"), 0);
    EXPECT_EQ(server.take(1), "ann@example.com: x\ny\n");
    server.stop();
    EXPECT_EQ(mailSend(server.address, "a@example.com", "b@example.com", "x", "y"), -1);
}

TEST_F(Peers, filesAreListedAndFetchedWhole)
{
    const FTPSERVER server(directory);
    const fs::path source = server.files;
    fs::create_directories(source / "jobs today/empty");
    std::ofstream(source / "jobs today/poster #1 50%.tif") << std::string(300000, 'x');
    std::ofstream(source / "jobs today/old.tif") << "old";
    std::ofstream(source / "large.tif") << "";
    fs::resize_file(source / "large.tif", 50 << 20);
    // 400 days back, so that the server lists a date with a year instead of a time of day.
    fs::last_write_time(source / "jobs today/old.tif", fs::file_time_type::clock::now() - std::chrono::hours(24 * 400));

    const auto session = FtpOpen(server.address, "", "");
    ASSERT_TRUE(session);
    std::vector<DIRENTRY> entries;
    ASSERT_EQ(session->list("/jobs today", entries), 0);
    // A list comes in the server's order, which the checks by index below can't rely on.
    std::ranges::sort(entries, {}, &DIRENTRY::name);
    ASSERT_EQ(entries.size(), 3u);
    EXPECT_TRUE(S_ISDIR(entries[0].mode) && entries[0].name == "empty");
    EXPECT_EQ(entries[1].name, "old.tif");
    EXPECT_EQ(entries[2].name, "poster #1 50%.tif");
    EXPECT_EQ(entries[2].size, 300000u);
    // The list names no time zone, and zones lie up to 14 hours from UTC; hence 15 hours of
    // tolerance.
    const std::int64_t now = std::time(nullptr);
    EXPECT_NEAR(static_cast<double>(entries[2].modified_time), static_cast<double>(now), 15 * 3600.0)
        << "in the server's zone";
    EXPECT_NEAR(static_cast<double>(entries[1].modified_time), static_cast<double>(now - 400 * 86400), 2 * 86400.0);
    // An empty directory is a success that clears the entries of the list before; a missing one,
    // below, is a failure.
    EXPECT_EQ(session->list("jobs today/empty", entries), 0);
    EXPECT_TRUE(entries.empty());
    EXPECT_EQ(session->list("nowhere", entries), -1);

    const std::string target = directory / "got.tif";
    EXPECT_EQ(FtpGetFiles(*session, "/jobs today", directory, "poster #1 50%.tif", "got.tif", nullptr), 0);
    EXPECT_EQ(content(target), std::string(300000, 'x'));
    EXPECT_EQ(session->get("jobs today/missing.tif", directory / "missing.tif", nullptr), -1);
    EXPECT_FALSE(fs::exists(directory / "missing.tif") || fs::exists(directory / "missing.tif.part"));

    // 8 MiB / 8192 is 1024 bytes a second, so 50 MiB would take some 14 hours and the abort after
    // 300 ms surely falls within the transfer.
    session->setNice(1 << 13);  // a kilobyte a second
    ABORTFLAG abort = 0;
    std::thread stops([&] {
        std::this_thread::sleep_for(300ms);
        KXAbort(abort);
    });
    EXPECT_EQ(session->get("/large.tif", directory / "slow.tif", &abort), -1);
    stops.join();
    EXPECT_FALSE(fs::exists(directory / "slow.tif") || fs::exists(directory / "slow.tif.part"));
    // The speed limit stays with the session until it is set again.
    session->setNice(0);
    EXPECT_EQ(session->get("jobs today/old.tif", directory / "old.tif", nullptr), 0) << "the session goes on";

    EXPECT_FALSE(FtpOpen(server.address, "operator", "secret"));
    for (const LOGMESSAGE& message : GetErrorMessagesWithBacklog(600))
        EXPECT_EQ(message.text.find("secret"), std::string::npos);
}
