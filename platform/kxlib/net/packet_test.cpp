#include "kxlib/items/client.h"
#include "kxlib/net/commands.h"
#include "kxlib/net/packet.h"
#include "kxlib/net/socket.h"

#include <gtest/gtest.h>
#include <sys/socket.h>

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
    std::fclose(memory);
    EXPECT_STREQ(text, "bytes");
}

TEST_F(Packet, whatIsNoPacketIsRefused)
{
    const std::vector<unsigned char> good = KXPacketBytes({.request_id = 1, .command = 4, .items = {PACKETITEM::make<TYPE_DBREQUEST>({.name = "x"})}});
    const struct { const char* what; std::size_t at; unsigned char value; } cases[] = {
        {"magic", 0, 'x'}, {"body shorter than its item", 23, 20}, {"item longer than the body", 35, 255},
        {"item of many gigabytes", 29, 1}, {"unknown type", 27, 200}, {"body shorter than an item's head", 23, 3},
    };
    for (const auto& c : cases) {
        int pair[2];
        ASSERT_EQ(::socketpair(AF_UNIX, SOCK_STREAM, 0, pair), 0);
        std::vector<unsigned char> bad = good;
        bad[c.at] = c.value;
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
