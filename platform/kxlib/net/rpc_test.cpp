/*
 * Tests the RPC channel from both ends within one process, and the check of a peer's address
 * against the configured list. A socket pair takes the place of the network, so no port is needed.
 * Where one end has to wait for the other, it runs in a thread that is joined before the test
 * ends. The damaged frames go in as raw bytes, past the writing half of the channel.
 */
#include "kxlib/files/membuf.h"
#include "kxlib/items/client.h"
#include "kxlib/net/machine.h"
#include "kxlib/net/rpc.h"
#include "kxlib/system/start.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <thread>

namespace fs = std::filesystem;

class Rpc : public testing::Test {
protected:
    void SetUp() override
    {
        int ends[2];
        ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        server = std::make_unique<KXRPC>(KXPEER{ends[0], "client", 0}, abort);
        client = std::make_unique<KXRPC>(KXPEER{ends[1], "server", 0}, abort);
        fs::create_directories(directory);
    }
    void TearDown() override { fs::remove_all(directory); }
    std::string file(const std::string& name, std::size_t size)
    {
        std::ofstream(directory / name) << std::string(size, 'x');
        return directory / name;
    }
    // Declared before the two channels and so destroyed after them: they keep a reference to it.
    ABORTFLAG abort = 0;
    std::unique_ptr<KXRPC> server, client;
    // The process number keeps test runs that overlap out of each other's files.
    const fs::path directory = fs::temp_directory_path() / ("rpc_test_" + std::to_string(::getpid()));
};

TEST_F(Rpc, carriesACallAndItsAnswerWithAFile)
{
    const PACKETITEM item = PACKETITEM::make<TYPE_JOBREQUEST>({.name = "poster.pdf", .copies = 3});
    // "ü" has two bytes, so 511 of them make 1022. The client sends one more, 1024 bytes in all. A
    // plain cut at 1023 would halve the last character, so 1022 bytes must arrive.
    std::string longest;
    while (longest.size() < 1022) longest += "ü";
    std::thread called([&] {
        RPCHEADER header;
        unsigned number = 0;
        int less = 0;
        std::string text;
        KXKEY_ELEMENT key;
        // `none` starts out filled, which shows that reading an empty item clears what was there.
        PACKETITEM got, none = item;
        ASSERT_EQ(server->ReadHeader(header), 0);
        EXPECT_EQ(header.datatype, RPC_CALL);
        EXPECT_EQ(
            server->ReadULong(number) + server->ReadLong(less) + server->ReadString(text) + server->ReadKXKEY(key), 0);
        EXPECT_EQ(server->ReadPacketable(got) + server->ReadPacketable(none), 0);
        EXPECT_EQ(number, 20u);
        EXPECT_EQ(less, -5);
        EXPECT_EQ(text, longest);
        EXPECT_EQ(key, (KXKEY_ELEMENT{1, 2}));
        EXPECT_EQ(got, item);
        EXPECT_EQ(none.type(), 0u);
        EXPECT_EQ(server->ReadULong(number), -1) << "past the end";
        server->WriteRPC(RPC_OK);
        server->WriteFile(directory / "sent");
        // The client learns of this in place of a file: its GetFile() fails while the connection
        // lives on, and the 77 behind it still arrives.
        server->WriteFile(directory / "missing");
        server->WriteLong(77);  // a result after the file
        server->WriteFlush();
        // This opens call 99, whose string is left unread. The next ReadHeader() has to skip that
        // rest to find call 27.
        ASSERT_EQ(server->ReadHeader(header), 0);
        ASSERT_EQ(server->ReadHeader(header), 0) << "a call that nobody reads is passed over";
        EXPECT_EQ(server->ReadULong(number), 0);
        EXPECT_EQ(number, 27u);
    });
    // Written before the call is flushed. The other thread is held in ReadHeader() until then, so
    // it finds the file complete.
    file("sent", 3000000);
    client->WriteCall(20);
    client->WriteLong(-5);
    client->WriteString(longest + "ü");
    client->WriteKXKEY({1, 2});
    client->WritePacketable(item);
    client->WritePacketable({});
    ASSERT_EQ(client->WriteFlush(), 0);
    unsigned word = 0;
    int result = 0;
    // No ReadHeader() is needed for an answer: a read opens the next frame by itself. The same
    // happens at ReadLong() after the files.
    EXPECT_EQ(client->ReadULong(word), 0);
    EXPECT_EQ(word, RPC_OK);
    EXPECT_EQ(client->GetFile(directory / "got"), 0);
    EXPECT_EQ(fs::file_size(directory / "got"), 3000000u);
    EXPECT_EQ(client->GetFile(directory / "not"), -1);
    EXPECT_TRUE(client->alive() && !fs::exists(directory / "not"));
    EXPECT_EQ(client->ReadLong(result), 0);
    EXPECT_EQ(result, 77);
    client->WriteCall(99);
    client->WriteString("unknown");
    client->WriteFlush();
    client->WriteCall(27);
    client->WriteFlush();
    called.join();
}

TEST_F(Rpc, damagedFramesEndItAndTakeNoMemory)
{
    // A head of two words, type and length, then the content. The length is written as given and
    // needn't match what follows: frame(8, 0xffffffff, {1}) promises 4 GB and carries four bytes.
    const auto frame = [](unsigned type, unsigned length, std::initializer_list<unsigned> words) {
        KXMEMBUF bytes;
        bytes.putULong(type);
        bytes.putULong(length);
        for (const unsigned word : words) bytes.putULong(word);
        return bytes;
    };
    const auto string = [](KXRPC& rpc) {
        std::string text;
        return rpc.ReadString(text);
    };
    const auto item = [](KXRPC& rpc) {
        PACKETITEM item;
        return rpc.ReadPacketable(item);
    };
    const auto number = [](KXRPC& rpc) {
        unsigned value;
        return rpc.ReadULong(value);
    };
    const auto getFile = [this](KXRPC& rpc) { return rpc.GetFile(directory / "got"); };
    // `alive` tells two kinds of damage apart. If the frame is whole and just its content is
    // wrong, the next frame can still be found and the connection stays. If the frame is cut, too
    // long or of the wrong type, it ends. A file's size is two words, the high one first: 0x40000
    // there means 2^18 * 2^32 = 2^50 bytes.
    const struct {
        const char* what;
        KXMEMBUF bytes;
        std::function<int(KXRPC&)> read;
        bool alive;
    } cases[] = {
        {"frame of 4 GB", frame(8, 0xffffffff, {1}), number, false},
        {"longest frame, cut", frame(8, 64 << 20, {1}), number, false},
        {"cut head",
         [] {
             KXMEMBUF bytes;
             bytes.putULong(8);
             return bytes;
         }(),
         number, false},
        {"string beyond the frame", frame(8, 8, {100, 0}), string, true},
        {"string of 4 GB", frame(8, 8, {0xffffffff, 0}), string, true},
        {"item of many gigabytes", frame(8, 16, {TYPE_JOBREQUEST, 0xffff, 0, 0}), item, true},
        {"item of no type", frame(8, 16, {200, 0, 4, 0}), item, true},
        {"item that is none", frame(8, 16, {TYPE_JOBREQUEST, 0, 4, 77}), item, true},
        {"file of a petabyte", frame(9, 8, {0x40000, 0}), getFile, false},
        {"file that ends early", frame(9, 8, {0, 5000, 1, 2}), getFile, false},
        {"answer where a file should be", frame(8, 8, {0, 5}), getFile, false},
        {"file without a size", frame(9, 4, {0}), getFile, false},
    };
    // ru_maxrss is a peak, so memory that was taken and given back between the two calls can still
    // show. The 64 MB promised by the second case would be 65536 kilobytes, well above the limit
    // of 20000.
    rusage before{}, after{};
    ::getrusage(RUSAGE_SELF, &before);
    for (const auto& c : cases) {
        int ends[2];
        ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
        KXRPC rpc({ends[0], "peer", 0}, abort);
        // The few bytes fit into the socket's buffer, so one thread can send first and read
        // afterwards. The shutdown behind them lets a cut frame show as an end at once, where the
        // reader would otherwise wait for its timeout.
        KX_send(ends[1], c.bytes.ptr(), c.bytes.size(), std::chrono::seconds(5));
        ::shutdown(ends[1], SHUT_WR);
        EXPECT_EQ(c.read(rpc), -1) << c.what;
        EXPECT_EQ(rpc.alive(), c.alive) << c.what;
        KX_closesocket(ends[1]);
    }
    EXPECT_TRUE(fs::is_empty(directory));
    ::getrusage(RUSAGE_SELF, &after);
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 20000) << "kilobytes";
}

TEST_F(Rpc, aStopEndsEachWait)
{
    RPCHEADER header;
    std::thread waits([&] { EXPECT_EQ(server->ReadHeader(header), -1); });
    // Gives the thread time to get into its wait. ReadHeader() has no time limit, so without the
    // stop the join would hang.
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    server->Abort();
    waits.join();
    EXPECT_FALSE(server->alive());

    int ends[2];
    ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    // A new channel, as the first has already ended. This time the shared flag ends the wait and
    // not the channel's own Abort().
    KXRPC other({ends[0], "peer", 0}, abort);
    std::thread waits_too([&] { EXPECT_EQ(other.ReadHeader(header), -1); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    KXAbort(abort);
    waits_too.join();
    KX_closesocket(ends[1]);
}

TEST(RpcPeers, onlyThoseOfTheListMayCall)
{
    // The variables belong to the whole process, so the list is emptied again at the end for the
    // tests that follow.
    auto& variables = const_cast<SERVERVARIABLES&>(*KXGetVariables());
    const struct {
        const char *list, *peer;
        bool allowed;
    } cases[] = {
        {"", "203.0.113.9", true},
        {"192.0.2.0/24 2001:db8::/32", "192.0.2.77", true},
        {"192.0.2.0/24 2001:db8::/32", "192.0.3.77", false},
        {"192.0.2.0/24 2001:db8::/32", "2001:db8:1::5", true},
        {"192.0.2.0/24 2001:db8::/32", "2001:db9::5", false},
        {"192.0.2.1", "192.0.2.1", true},
        {"192.0.2.1", "192.0.2.11", false},
        {"192.0.2.1", "127.0.0.1", true},
        {"192.0.2.1", "::1", true},
        {"nonsense 192.0.2.0/99", "192.0.2.1", false},
    };
    for (const auto& c : cases) {
        variables.rpc_peers = c.list;
        EXPECT_EQ(KXPeerAllowed({-1, c.peer, 0}), c.allowed) << c.list << " for " << c.peer;
    }
    variables.rpc_peers = "";
}
