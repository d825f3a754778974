/*
 * Checks the packet format end to end over pairs of connected local sockets: what one end writes
 * must come back equal at the other, while damaged packets, floods of tiny items and lengths
 * without content must be refused. KXPacketBytes supplies well-formed bytes, which the tests then
 * alter or cut. The last test rests on a replaced operator new, which notes the largest single
 * request made by the calling thread.
 */
#include "kxlib/files/membuf.h"
#include "kxlib/items/client.h"
#include "kxlib/net/commands.h"
#include "kxlib/net/packet.h"
#include "kxlib/net/socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

// One value for each thread, so operator new needs no lock here and requests of other threads
// don't count.
static thread_local std::size_t largest_allocation = 0;

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)  // they bring their own
[[gnu::noinline]] void* operator new(std::size_t size)
{
    largest_allocation = std::max(largest_allocation, size);
    if (void* const memory = std::malloc(size)) return memory;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* memory) noexcept { std::free(memory); }
[[gnu::noinline]] void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
#endif

class Packet : public testing::Test {
protected:
    void SetUp() override { ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0); }
    void TearDown() override
    {
        KX_closesocket(ends[0]);
        KX_closesocket(ends[1]);
    }
    int ends[2];
    ABORTFLAG abort = 0;
};

TEST_F(Packet, carriesItemsAndAFile)
{
    KXPACKET sent{.request_id = 7, .header_word = 9, .command = KXLP_SUBMIT_JOB};
    sent.items.push_back(PACKETITEM::make<TYPE_JOBREQUEST>({.name = "poster.pdf", .copies = 3}));
    sent.file_size = 5;
    ASSERT_EQ(KXWritePacket(ends[0], sent, abort), 0);
    // The packet only announces the file's five bytes; the caller sends them itself, after the
    // packet.
    ASSERT_EQ(KX_send(ends[0], "bytes", 5, std::chrono::seconds(5)), 0);
    KXPACKET got;
    ASSERT_EQ(KXReadPacket(ends[1], got, 1 << 20, abort), 0);
    EXPECT_EQ(got.request_id, 7u);
    EXPECT_EQ(got.header_word, 9u);
    EXPECT_EQ(got.items, sent.items);
    ASSERT_EQ(got.file_size, 5u);
    char text[6] = {};
    FILE* const memory = ::fmemopen(text, sizeof text, "w");
    EXPECT_EQ(KXReadPacketFile(ends[1], 5, memory, abort), 0);
    // Closing flushes the stream, so `text` is complete only from here on.
    std::fclose(memory);
    EXPECT_STREQ(text, "bytes");
}

TEST_F(Packet, whatIsNoPacketIsRefused)
{
    const std::vector<unsigned char> good =
        KXPacketBytes({.request_id = 1, .command = 4, .items = {PACKETITEM::make<TYPE_DBREQUEST>({.name = "x"})}});
    // Bytes 16 to 23 hold the body's length, 24 to 27 the item's type and 28 to 35 its length,
    // lowest byte last. A 1 at offset 29 thus means 2^48 bytes, and a 3 at offset 23 leaves less
    // than the 12 bytes of an item's head.
    const struct {
        const char* what;
        std::size_t at;
        unsigned char value;
    } cases[] = {
        {"magic", 0, 'x'},
        {"body shorter than its item", 23, 20},
        {"item longer than the body", 35, 255},
        {"item of many gigabytes", 29, 1},
        {"unknown type", 27, 200},
        {"body shorter than an item's head", 23, 3},
    };
    for (const auto& c : cases) {
        int pair[2];
        ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
        std::vector<unsigned char> bad = good;
        bad[c.at] = c.value;
        // Both ends stay open during the read, so the refusal has to come from the bytes
        // themselves and not from the end of the stream.
        KX_send(pair[0], bad.data(), bad.size(), std::chrono::seconds(5));
        KXPACKET got;
        EXPECT_EQ(KXReadPacket(pair[1], got, 1 << 20, abort), KX_FAILED) << c.what;
        KX_closesocket(pair[0]);
        KX_closesocket(pair[1]);
    }
    KXPACKET got;
    KX_send(ends[0], good.data(), good.size(), std::chrono::seconds(5));
    EXPECT_EQ(KXReadPacket(ends[1], got, 16, abort), KX_FAILED) << "beyond the limit";
}

TEST_F(Packet, manySmallItemsTakeNoMoreMemoryThanOneLargeOne)
{
    // A job without fields has 16 bytes on the wire and takes many hundreds.
    constexpr std::uint32_t amount = 4000;
    KXMEMBUF flood;
    flood.append(KXPacketBytes({.request_id = 1, .command = 4}).data(), 16);
    // 4000 items of 16 bytes make a body of 64000, far below the limit of 1 MiB, so it is the
    // memory of the decoded items that must end the read.
    flood.putULongLong(16 * amount);
    for (std::uint32_t i = 0; i < amount; ++i)
        for (const std::uint32_t word : {std::uint32_t{TYPE_KXJOB}, 0u, 4u, 0u}) flood.putULong(word);
    ASSERT_EQ(KX_send(ends[0], flood.ptr(), flood.size(), std::chrono::seconds(5)), 0);
    KXPACKET got;
    EXPECT_EQ(KXReadPacket(ends[1], got, 1 << 20, abort), KX_FAILED);
    EXPECT_GT(got.items.size(), 100u);
}

TEST_F(Packet, aLengthAloneTakesNoMemory)
{
    KXMEMBUF promise;
    promise.append(KXPacketBytes({.request_id = 1, .command = 4}).data(), 16);
    // 60 MiB is within the limit of 64 MiB, and the item's length leaves out its own head of 12
    // bytes: the numbers agree, only the content is missing.
    promise.putULongLong(60 << 20);
    promise.putULong(TYPE_DBREQUEST);
    promise.putULongLong((60 << 20) - 12);
    ASSERT_EQ(KX_send(ends[0], promise.ptr(), promise.size(), std::chrono::seconds(5)), 0);
    ::shutdown(ends[0], SHUT_WR);
    KXPACKET got;
    // Reset after the setup, so that the buffers built above don't count.
    largest_allocation = 0;
    EXPECT_EQ(KXReadPacket(ends[1], got, 64 << 20, abort), KX_CLOSED);
    EXPECT_LE(largest_allocation, 4096u);
}
