#include "kxlib/net/socket.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

TEST(Socket, bothFamiliesReachOneListener)
{
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 10), 0);
    ABORTFLAG abort = 0;
    for (const std::string host : {"127.0.0.1", "::1"}) {
        if (host == "::1" && !listener.ipv6()) continue;
        int client = KX_connect(host, listener.port(), 1, 5s);
        ASSERT_GE(client, 0) << host;
        auto peer = listener.accept(5s, abort);
        ASSERT_TRUE(peer);
        EXPECT_EQ(peer->address, host);
        EXPECT_EQ(KX_send(client, "page", 4, 5s), 0);
        char text[5] = {};
        EXPECT_EQ(KX_recvAll(peer->socket, text, 4, 5s), 0);
        EXPECT_STREQ(text, "page");
        EXPECT_EQ(KX_recv(peer->socket, text, 4, 10ms), 0);
        KX_closesocket(client);
        EXPECT_EQ(KX_recv(peer->socket, text, 4, 5s), KX_CLOSED);
        KX_closesocket(peer->socket);
    }
    EXPECT_FALSE(listener.accept(10ms, abort));
    EXPECT_LT(KX_connect("", 80, 1, 1s), 0);
    int named = KX_connect("localhost", listener.port(), 1, 1min);
    EXPECT_GE(named, 0);
    KX_closesocket(named);
}
