#include "programs/ovserver/queues/spool.h"

#include "kxlib/items/input.h"
#include "kxlib/net/socket.h"
#include "kxlib/system/process.h"
#include "shared/render/testing/installation.h"

#include <sys/socket.h>

class Spool : public Installation {
protected:
    // A source on this machine; false: there is no FTP server to be had.
    bool serve(const std::filesystem::path& source)
    {
        KXLISTENER listener;
        listener.open(0, 1);
        const unsigned port = listener.port();
        listener.close();
        std::filesystem::permissions(root, std::filesystem::perms(0755));
        std::filesystem::create_directories(root / "empty");
        std::ofstream("vsftpd.conf") << "listen=YES\nbackground=NO\nlisten_address=127.0.0.1\nlisten_port=" << port
            << "\nanonymous_enable=YES\nlocal_enable=NO\nseccomp_sandbox=NO\nisolate=NO\nisolate_network=NO\nanon_root=" << source.string()
            << "\nsecure_chroot_dir=" << (root / "empty").string() << (::getuid() == 0 ? "\n" : "\nrun_as_launching_user=YES\n");
        server = KXCHILD::start({.path = "/usr/sbin/vsftpd", .arguments = {root / "vsftpd.conf"}});
        address = "127.0.0.1:" + std::to_string(port);
        for (int i = 0; server && i < 200 && !server->wait(std::chrono::milliseconds(50), nullptr); ++i) {
            int socket = KX_connect("127.0.0.1", port, SOCK_STREAM, std::chrono::seconds(5));
            if (socket < 0) continue;
            KX_closesocket(socket);
            return true;
        }
        return false;
    }
    std::unique_ptr<KXCHILD> server;
    std::string address;
};

TEST_F(Spool, fetchesWholeJobsOrNothing)
{
    std::filesystem::create_directories(root / "source/my jobs");
    std::ofstream("source/my jobs/poster.tif") << "poster";
    if (!serve(root / "source")) GTEST_SKIP() << "no FTP server: vsftpd";
    const KXKEYTO<TYPE_INPUTFILTER> source = KXPutNewDBFile<TYPE_INPUTFILTER>("source", {.address = address})->key;
    const struct { const char *what, *further; JOBSTATUS status; KXQUEUE queue; } cases[] = {
        {"whole", "", JOBSTATUS_WAITING, QUEUE_AUTODETECT},
        {"a file is missing", "/my jobs/missing.tif", JOBSTATUS_FAILED, QUEUE_SPOOL},
        {"a path leaves the directory", "/my jobs/../../../etc/passwd", JOBSTATUS_FAILED, QUEUE_SPOOL},
    };
    unsigned id = 0;
    for (const auto& c : cases) {
        KXJOB job{.name = c.what, .id = ++id, .status = JOBSTATUS_WAITING, .queue = QUEUE_SPOOL, .pagesetup_key = pagesetups.at("contone"), .inputfilter_key = source};
        RIPJOBPAGE& page = job.input_pages.emplace_back();
        page.received_files.push_back({.path = "/my jobs/poster.tif", .size = 6});
        if (*c.further) page.further_files.push_back({.path = c.further, .size = 6});
        ASSERT_EQ(KXJobAddToQueue(job), 0);
        EXPECT_EQ(spoolNextJob(QUEUE_SPOOL), 1);
        const auto after = KXJobFindByJobIDReadonly(id);
        EXPECT_EQ(after->status, c.status) << c.what;
        EXPECT_EQ(after->queue, c.queue) << c.what;
        const std::string path = after->input_pages[0].received_files[0].path;
        EXPECT_EQ(path.starts_with("spool/ripjob"), c.queue == QUEUE_AUTODETECT) << path;
        EXPECT_EQ(path.ends_with("my_jobs/poster.tif"), c.queue == QUEUE_AUTODETECT) << path;
        EXPECT_EQ(after->log.empty(), c.status == JOBSTATUS_WAITING);
    }
    std::size_t directories = 0;
    for (const auto& entry : std::filesystem::directory_iterator("spool")) directories += entry.is_directory();
    EXPECT_EQ(directories, 1u) << "what a failed job had fetched is gone";
}
