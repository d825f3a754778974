/*
 * Runs the socket calls against a real listener on this machine, and host name look-ups against a
 * name server that stays silent. The first test takes one connection per address family through
 * connect, accept, send, receive and close. The second changes the routes, so it is skipped where
 * NETWORK doesn't work.
 */
#include "kxlib/net/socket.h"

#include "kxlib/files/unique_fd.h"
#include "tests/support/hosts.h"

#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <netinet/in.h>
#include <thread>

using namespace std::chrono_literals;

TEST(Socket, bothFamiliesReachOneListener)
{
    KXLISTENER listener;
    ASSERT_EQ(listener.open(0, 10), 0);
    ABORTFLAG abort = 0;
    for (const std::string host : {"127.0.0.1", "::1"}) {
        // A missing file and an empty one both give EOF here, so either leaves out the IPv6 round.
        if (host == "::1" && std::ifstream("/proc/net/if_inet6").peek() == EOF) continue;  // as in many containers
        int client = KX_connect(host, listener.port(), 1, 5s);
        ASSERT_GE(client, 0) << host;
        auto peer = listener.accept(5s, abort);
        ASSERT_TRUE(peer);
        EXPECT_EQ(peer->address, host);
        EXPECT_EQ(KX_send(client, "page", 4, 5s), 0);
        char text[5] = {};
        EXPECT_EQ(KX_recvAll(peer->socket, text, 4, 5s), 0);
        EXPECT_STREQ(text, "page");
        // An open but idle connection gives 0; once the other end has closed, the same call gives
        // KX_CLOSED.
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

TEST(Socket, aSilentNameServerCostsFewDescriptors)
{
    const NETWORK network;
    if (!network.works()) GTEST_SKIP() << NETWORK::missing;
    // Whatever address the name server has, it is this socket.
    ASSERT_EQ(std::system("PATH=$PATH:/usr/sbin:/sbin; ip route add local default dev lo"), 0);
    // Nothing reads from this socket, so a query that arrives gets no answer.
    const UniqueFd silent(::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    const sockaddr_in any{.sin_family = AF_INET, .sin_port = htons(53)};
    ASSERT_EQ(::bind(silent.get(), reinterpret_cast<const sockaddr*>(&any), sizeof any), 0);

    std::vector<std::jthread> peers;
    for (int i = 0; i < 200; ++i)
        peers.emplace_back([] { EXPECT_EQ(KXPeerHostName({.address = "192.0.2.7"}), "192.0.2.7"); });
    // Destroying a jthread joins it, so the count below sees what is still open after all 200
    // look-ups have returned.
    peers.clear();
    EXPECT_LT(std::distance(std::filesystem::directory_iterator("/proc/self/fd"), {}), 200);
}
