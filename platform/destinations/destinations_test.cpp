/*
 * Loads the built destination modules and delivers a job through them, to a listener on this
 * machine or into a folder. SetUp() writes the file to print into a folder that carries the
 * process id; a test then changes file, job or settings before it calls MODULE::print(). The
 * result 0 means delivered, 1 is expected where a later try may succeed, as with a printer that is
 * off, a full disk or a missing drive, and -1 where no folder was chosen.
 */
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/plugins/destination.h"
#include "kxlib/store/store.h"

#include <algorithm>
#include <atomic>
#include <csignal>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sched.h>
#include <set>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// Keeps a module loaded for the length of a test. The function is looked up by name and called
// with the type from the header, so the two must agree on the signature.
struct MODULE {
    void* const handle;
    explicit MODULE(const std::string& name) : handle(KXDllOpenFile(KX_TREE "/lib/destinations/" + name)) {}
    ~MODULE() { KXDllClose(handle); }
    int print(KXJOB& job, const DESTINATION& destination, const ABORTFLAG& abort) const
    {
        return KXDllSymbol<decltype(DestinationPrintJob)>(handle, "DestinationPrintJob")(1, job, &destination, abort);
    }
};

class Destinations : public testing::Test {
protected:
    void SetUp() override
    {
        fs::create_directories(folder);
        std::ofstream(folder + "/print.prn", std::ios::binary) << content;
        // The folder module must replace the colon and the slash: with the id, the file name
        // becomes 1_2_three_17.
        job.name = "1:2/three";
        job.id = 17;
        job.output_pages = {RIPJOBPAGE{.type = PAGE_PRINT, .files = {PAGEFILE{.path = folder + "/print.prn"}}}};
    }
    void TearDown() override { fs::remove_all(folder); }

    const std::string folder = "prints/destinations." + std::to_string(getpid());
    const std::string content = std::string(3'000'000, 'x') + "end";
    KXJOB job;
    ABORTFLAG abort{0};
};

}  // namespace

// The unread "status" is the difficulty: if a socket is closed while received bytes wait in it,
// TCP may reset the connection, and the printer can lose the end of the job.
TEST_F(Destinations, rawSocketDeliversEverythingOnce)
{
    const MODULE module("rawsocket.so");
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    std::string received;
    std::thread printer([&] {
        auto peer = listener.accept(std::chrono::seconds(60), abort);
        ASSERT_TRUE(peer);
        KX_send(peer->socket, "status", 6, std::chrono::seconds(10));  // an answer that nobody waits for
        std::string block(100'000, '\0');
        for (int size; (size = KX_recv(peer->socket, block.data(), block.size(), std::chrono::seconds(60))) > 0;)
            received.append(block, 0, std::size_t(size));
        KX_closesocket(peer->socket);
    });
    EXPECT_EQ(module.print(job, {.address = "127.0.0.1:" + std::to_string(listener.port())}, abort), 0);
    printer.join();
    EXPECT_TRUE(received == content) << received.size();
}

// A printer that closes with data unread resets the connection. The job counts as delivered all
// the same, and a warning tells of it. The complete round comes first, because warnings add up in
// the log: 0, then 1.
TEST_F(Destinations, rawSocketTellsWhenAPrinterBreaksOff)
{
    const MODULE module("rawsocket.so");
    std::ofstream(folder + "/print.prn", std::ios::binary) << std::string(50'000, 'x');
    const auto warnings = [] {
        return std::ranges::count_if(
            GetErrorMessagesOfLevelWithBacklog(LOG_LEVEL_WARNING, 60, 0),
            [](const auto& message) { return message.text.find("may be incomplete") != std::string::npos; });
    };
    for (const bool reads_all : {true, false}) {
        KXLISTENER listener;
        ASSERT_EQ(listener.open(0, 1), 0);
        std::thread printer([&] {
            auto peer = listener.accept(std::chrono::seconds(60), abort);
            ASSERT_TRUE(peer);
            std::string block(1000, '\0');
            // The read stands before `reads_all` in the condition, so the second printer still
            // takes one block, at most 1000 of the 50'000 bytes.
            while (KX_recv(peer->socket, block.data(), block.size(), std::chrono::seconds(60)) > 0 && reads_all) {}
            if (!reads_all) std::this_thread::sleep_for(std::chrono::milliseconds(300));  // the rest comes in
            KX_closesocket(peer->socket);
        });
        job.copies_printed = 0;
        EXPECT_EQ(module.print(job, {.address = "127.0.0.1:" + std::to_string(listener.port())}, abort), 0);
        EXPECT_EQ(job.copies_printed, 1u) << "it isn't sent again";
        EXPECT_EQ(warnings(), reads_all ? 0 : 1);
        printer.join();
    }
}

TEST_F(Destinations, rawSocketWaitsForAPrinterThatIsOff)
{
    const MODULE module("rawsocket.so");
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    const unsigned port = listener.port();
    // Leaves a port number at which nobody listens any more.
    listener.close();
    EXPECT_EQ(module.print(job, {.address = "localhost:" + std::to_string(port)}, abort), 1);
}

TEST_F(Destinations, rawSocketStopsInTheMiddle)
{
    const MODULE module("rawsocket.so");
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);  // never reads
    // The system completes the connection without accept() and takes data until its buffers are
    // full. This file is meant to be too large for them, so that print() is still waiting when the
    // abort comes.
    std::ofstream(folder + "/print.prn", std::ios::binary) << std::string(50'000'000, 'x');
    std::thread stopper([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
        KXAbort(abort);
    });
    EXPECT_NE(module.print(job, {.address = "127.0.0.1:" + std::to_string(listener.port())}, abort), 0);
    stopper.join();
}

// What waits in the system's buffers would be printed, and then once more after the next start.
TEST_F(Destinations, rawSocketLeavesNoWholePageBehindWhenItIsKilled)
{
    const MODULE module("rawsocket.so");
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 1), 0);
    const std::string page(500'000, 'x');
    std::ofstream(folder + "/print.prn", std::ios::binary) << page;
    // Only a process of its own can be killed in the middle of print(). Its _exit() skips the exit
    // handlers that it has inherited from the test program.
    const pid_t server = ::fork();
    if (server == 0) ::_exit(module.print(job, {.address = "127.0.0.1:" + std::to_string(listener.port())}, abort));
    auto peer = listener.accept(std::chrono::seconds(60), abort);
    ASSERT_TRUE(peer);
    std::this_thread::sleep_for(std::chrono::milliseconds(500));  // it prints another page, and reads nothing
    ::kill(server, SIGKILL);
    ::waitpid(server, nullptr, 0);
    std::string block(100'000, '\0');
    std::size_t received = 0;
    // What the killed process had handed to the system still arrives. Fewer than 500'000 bytes
    // show that the module held back part of the page while the printer read nothing.
    for (int size; (size = KX_recv(peer->socket, block.data(), block.size(), std::chrono::seconds(60))) > 0;)
        received += std::size_t(size);
    KX_closesocket(peer->socket);
    EXPECT_LT(received, page.size());
}

TEST_F(Destinations, folderKeepsOneFileForEachCopy)
{
    const MODULE module("folder.so");
    ASSERT_EQ(KXInitDB(folder + "/items", KXDB_OWNER, {}), 0);
    const auto stored = KXPutNewDBFile<TYPE_DESTINATION>("Prints", DESTINATION{.plugin_file_name = "folder.so"});
    ASSERT_TRUE(stored);
    EXPECT_EQ(module.print(job, *KXGetDBFileUsingId<TYPE_DESTINATION>(stored->id), abort), -1) << "no folder is chosen";

    auto settings =
        KXDllSymbol<decltype(DestinationGetCustomData)>(module.handle, "DestinationGetCustomData")(stored->id);
    ASSERT_TRUE(settings);
    settings->gadgets.at(0).text_value = folder + "/out";
    ASSERT_EQ(KXDllSymbol<decltype(DestinationPutCustomData)>(module.handle, "DestinationPutCustomData")(stored->id,
                                                                                                         *settings),
              0);
    // Fetched again, because the settings were stored after the item.
    const DESTINATION destination = *KXGetDBFileUsingId<TYPE_DESTINATION>(stored->id);
    EXPECT_EQ(module.print(job, destination, abort), 0);
    EXPECT_EQ(module.print(job, destination, abort), 0) << "delivered again after a kill";
    job.copies_printed = 1;
    for (const char* further : {"/print.bmp", "/second.prn"}) {
        std::ofstream(folder + further, std::ios::binary) << content;
        job.output_pages[0].files.push_back({.path = folder + further});
    }
    EXPECT_EQ(module.print(job, destination, abort), 0);
    std::set<std::string> names;
    for (const fs::directory_entry& entry : fs::directory_iterator(folder + "/out")) {
        names.insert(entry.path().filename());
        EXPECT_EQ(entry.file_size(), content.size());
    }
    // With copies_printed = 1 the last delivery is copy 2, hence _2. The third file, second.prn,
    // has the same extension as print.prn and is told apart by -3.
    EXPECT_EQ(names, (std::set<std::string>{"1_2_three_17.prn", "1_2_three_17_2.prn", "1_2_three_17_2.bmp",
                                            "1_2_three_17_2-3.prn"}));

    fs::remove_all(folder + "/out");
    std::ofstream(folder + "/print.prn", std::ios::binary) << std::string(content.size() + 1, 'x');
    rlimit usual, full;
    ::getrlimit(RLIMIT_FSIZE, &usual);
    // Two of the files have exactly this size, and print.prn is one byte longer, so only that one
    // fails. With SIGXFSZ ignored, the write gives an error instead of ending the process. The
    // hard limit stays, so that the usual one can be set again.
    full = {.rlim_cur = content.size(), .rlim_max = usual.rlim_max};
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &full);
    EXPECT_EQ(module.print(job, destination, abort), 1);
    ::setrlimit(RLIMIT_FSIZE, &usual);
    std::signal(SIGXFSZ, handler);
    EXPECT_TRUE(fs::is_empty(folder + "/out")) << "with each try, the files that fit would come again";

    // With 0733, user 65534 can create files in the folder but not list it, so the module mustn't
    // depend on a listing.
    fs::permissions(folder + "/out", fs::perms(0733));
    const uid_t root = ::geteuid();
    ::seteuid(65534);
    EXPECT_EQ(module.print(job, destination, abort), 0) << "a folder that takes files and lists none";
    ::seteuid(root);

    std::atomic<bool> was_open = false;
    const std::jthread watcher([&](const std::stop_token& stop) {
        while (!stop.stop_requested())
            for (const char* name : {"1_2_three_17_2.prn", ".1_2_three_17_2.prn.part"}) {  // he takes all that he sees
                const std::string path = folder + "/out/" + name;
                const UniqueFd file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
                // A read lease is refused with EAGAIN while somebody has the file open for
                // writing. `was_open` thus means that an unfinished file could be seen, under its
                // final or its hidden name.
                if (file && ::fcntl(file.get(), F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN) was_open = true;
                ::unlink(path.c_str());
            }
    });
    job.output_pages[0].files.resize(1);
    for (int i = 0; i < 100; ++i) ASSERT_EQ(module.print(job, destination, abort), 0) << "the file was taken at once";
    EXPECT_FALSE(was_open) << "who takes only what nobody writes any more would pass it over";
    KXCloseDB();
}

// The PC that drives the flatbed was off when this machine started. In a mount namespace of the thread's own.
TEST_F(Destinations, folderWaitsForItsNetworkDrive)
{
    const MODULE module("folder.so");
    ASSERT_EQ(KXInitDB(folder + "/items", KXDB_OWNER, {}), 0);
    const fs::path drive = fs::absolute(folder + "/drive"), fstab = folder + "/fstab";
    // The mount point ends with a slash here, and the module must recognise the folder below it
    // all the same.
    std::ofstream(fstab) << "//PC/flatbed " << drive.string() << "/ cifs nofail 0 0\n";
    const auto settings = KXPutNewDBFile<TYPE_USERGUI>(
        "Options", USERGUI{.gadgets = {{.kind = UG_TEXT, .id = 1, .text_value = drive / "jobs"}}});
    ASSERT_TRUE(settings);
    const DESTINATION destination{.plugin_file_name = "folder.so", .settings_key = settings->key};
    bool may_mount = false;
    std::thread([&] {
        // unshare() gives this thread mounts of its own, and MS_PRIVATE keeps them from spreading
        // to the system. The bind mount puts the test's fstab over /etc/fstab. All this ends with
        // the thread, before TearDown() removes the folder.
        may_mount = ::unshare(CLONE_NEWNS) == 0 && ::mount("none", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                    ::mount(fstab.c_str(), "/etc/fstab", nullptr, MS_BIND, nullptr) == 0;
        if (!may_mount) return;
        // The drive is listed in fstab but not mounted, so the module must put the job off and not
        // create the path.
        EXPECT_EQ(module.print(job, destination, abort), 1);
        EXPECT_FALSE(fs::exists(drive)) << "the drive would hide what lies there";
        fs::create_directory(drive);
        ASSERT_EQ(::mount("tmpfs", drive.c_str(), "tmpfs", 0, nullptr), 0);
        EXPECT_EQ(module.print(job, destination, abort), 0);
        EXPECT_FALSE(fs::is_empty(drive / "jobs"));
    }).join();
    KXCloseDB();
    if (!may_mount) GTEST_SKIP() << "no file system can be mounted here";
}
